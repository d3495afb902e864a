#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

#include "engine/sql/tree/child.h"
#include "engine/sql/tree/written_text.h"

namespace nx {

// Builds an SQL text piece by piece, so that it can be parsed again: puts names into quotes where
// they need them, and a blank between words that would run together.
class SqlText {
 public:
  SqlText() { text_.reserve(128); }  // enough for most conditions

  SqlText& operator<<(std::string_view text);
  SqlText& operator<<(int64_t number) { return *this << std::to_string(number); }
  SqlText& operator<<(const WrittenText& name);
  // A missing child adds nothing.
  SqlText& operator<<(const ChildPlace& child);
  // "qualifier.name", or the name alone.
  SqlText& Qualified(const WrittenText& qualifier, const WrittenText& name);
  // In single quotes, with those inside it doubled.
  SqlText& Literal(std::string_view text);

  template <typename T>
  SqlText& List(const Children<T>& children, std::string_view separator) {
    std::string_view before;
    for (const auto& child : children) *this << std::exchange(before, separator) << child;
    return *this;
  }

  [[nodiscard]] std::string Take() { return std::move(text_); }

 private:
  std::string text_;
};

}  // namespace nx
