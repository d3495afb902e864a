#pragma once

#include <string_view>

#include "engine/base/value/field_types.h"
#include "engine/sql/tree/node.h"

namespace nx {

// "Type mismatch at line 1, pos 30 ['x']: INTEGER expected". The position is what
// TextPosition::Text returns, where it is known.
[[noreturn]] void RaiseWrongType(const TnxSqlNode& node, TnxFieldType expected,
                                 std::string_view position = {});

// For the end of a message about a value that should be a truth value, a date, a time or a
// timestamp: ". A date is written so: DATE '2014-03-15', and 14 days so: INTERVAL '14' DAY". Empty
// for other types.
std::string_view HintToForm(TnxFieldType expected);

}  // namespace nx
