#pragma once

#include <cstddef>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/text.h"

namespace nx {

// The names of a result's columns, in their order. No two are alike, whatever their letter case.
class UniqueNames {
 public:
  // Adds the name or, if it is taken, the first free one of name_2, name_3 and so on. Returns it.
  const std::string& Add(std::string_view name);
  // The place of the column with this name, from 0.
  [[nodiscard]] std::optional<size_t> Find(std::string_view name) const;

 private:
  struct Entry {
    size_t place;
    int next_number = 2;  // for the next one that would like to have the name
  };
  std::map<std::string, Entry, LessIgnoringAsciiCase> names_;
};

}  // namespace nx
