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
  // The name itself unless it is taken, else the first one that isn't of name_2, name_3 and so on.
  const std::string& Add(std::string_view name);
  // Its place in the order.
  [[nodiscard]] std::optional<size_t> Find(std::string_view name) const;

 private:
  struct Entry {
    size_t place;
    int next_number = 2;  // for the next one that would like to have the name
  };
  std::map<std::string, Entry, LessIgnoringAsciiCase> names_;
};

}  // namespace nx
