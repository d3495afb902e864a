#pragma once

#include <string_view>

#include "engine/base/value/field_types.h"
#include "engine/sql/tree/node.h"

namespace nx {

// "Type mismatch at line 1, pos 30 ['x']: INTEGER expected". The position is what
// TextPosition::Text returns, where it is known.
[[noreturn]] void RaiseWrongType(const TnxSqlNode& node, TnxFieldType expected,
                                 std::string_view position = {});

}  // namespace nx
