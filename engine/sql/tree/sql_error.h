#pragma once

#include <string_view>

#include "engine/sql/text/syntax_error.h"

namespace nx {

class WrittenText;

// "Error in statement: " and the detail. A `position` is what TextPosition::Text gives.
[[noreturn]] void RaiseStatementError(std::string_view detail);
// `name` may have its table before it and its position behind it.
[[noreturn]] void RaiseUnknownColumn(std::string_view name);
// Says where the name is written or, in a stored routine, which table doesn't have it.
[[noreturn]] void RaiseUnknownColumnOf(std::string_view table, const WrittenText& name);
[[noreturn]] void RaiseUnresolvedIdentifier(std::string_view table, std::string_view column,
                                            std::string_view position);
[[noreturn]] void RaiseTableOpenError(std::string_view table, std::string_view reason = {});
[[noreturn]] void RaiseInvalidColumnReference(std::string_view detail = {});
[[noreturn]] void RaiseNoStandAloneCondition(std::string_view text);

// For whatever goes on into another tree: a routine, a view, a text that is run. Throws before the
// stack ends.
void CheckNesting();

}  // namespace nx
