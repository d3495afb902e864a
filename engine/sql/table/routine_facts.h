#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "engine/base/value/field_types.h"

namespace nx {

// What the system tables show of a stored routine's tree.
struct RoutineFacts {
  struct Parameter {
    std::string name;
    TnxFieldType type = TnxFieldType::nxtBoolean;
    int32_t units = 0;
    int32_t decimals = 0;
    TnxParamType kind = TnxParamType::nxptInput;
  };
  // Of procedures and functions.
  std::vector<Parameter> parameters;

  // Of functions. The result has no name.
  Parameter result{.name = {}, .kind = TnxParamType::nxptResult};
  bool returns_table = false;

  // Of triggers; the first two as SQL text.
  std::optional<std::string> condition;
  std::optional<std::string> update_columns;
  bool after = false;
  bool on_insert = false;
  bool on_update = false;
  bool on_delete = false;
  std::string new_name;
  std::string old_name;
};

// A base of the statements that create procedures, functions and triggers.
class DescribedRoutine {
 public:
  [[nodiscard]] virtual RoutineFacts Describe() = 0;

 protected:
  ~DescribedRoutine() = default;
};

}  // namespace nx
