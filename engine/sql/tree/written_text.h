#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

#include "engine/base/text.h"

namespace nx {

// Where something stood in an SQL text, for messages. Lines and UTF-16 units count from 1. Both are
// 0 for what was loaded from a stored routine.
struct TextPosition {
  int32_t line = 0;
  int32_t column = 0;

  // " at line 1, pos 8", or nothing.
  [[nodiscard]] std::string Text() const;
};

// A name or a literal as a node keeps it, without its quotes. Until it is changed, it remembers how
// and where it was written. Two that differ only in letter case are equal.
class WrittenText {
 public:
  WrittenText() = default;
  explicit WrittenText(std::string text, bool quoted = false, TextPosition position = {})
      : text_(std::move(text)), quoted_(quoted), position_(position) {}

  [[nodiscard]] const std::string& Text() const { return text_; }
  [[nodiscard]] bool Empty() const { return text_.empty(); }
  [[nodiscard]] bool Quoted() const { return quoted_; }
  [[nodiscard]] TextPosition Position() const { return position_; }
  [[nodiscard]] std::string PositionText() const { return position_.Text(); }

  void Set(std::string_view text) {
    if (text != text_) *this = WrittenText(std::string(text));
  }

  [[nodiscard]] bool Is(std::string_view name) const { return EqualIgnoringAsciiCase(text_, name); }
  friend bool operator==(const WrittenText& a, const WrittenText& b) { return a.Is(b.text_); }

 private:
  std::string text_;
  bool quoted_ = false;
  TextPosition position_;
};

// The database before the name of a table or a routine. Where none was written, a stored routine
// keeps the one that was current when it was made.
class DatabaseName : public WrittenText {
 public:
  DatabaseName& operator=(WrittenText name) {
    WrittenText::operator=(std::move(name));
    return *this;
  }
};

}  // namespace nx
