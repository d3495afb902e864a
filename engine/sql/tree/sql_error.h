#pragma once

#include <string_view>

#include "engine/sql/text/syntax_error.h"

namespace nx {

class WrittenText;

// The message is "Error in statement: " and the detail. A `position` is what TextPosition::Text
// returns.
[[noreturn]] void RaiseStatementError(std::string_view detail);
// `name` may have its table before it and its position behind it.
[[noreturn]] void RaiseUnknownColumn(std::string_view name);
// The message tells where the name is written or, in a stored routine, which table lacks it.
[[noreturn]] void RaiseUnknownColumnOf(std::string_view table, const WrittenText& name);
[[noreturn]] void RaiseUnresolvedIdentifier(std::string_view table, std::string_view column,
                                            std::string_view position);
[[noreturn]] void RaiseTableOpenError(std::string_view table, std::string_view reason = {});
[[noreturn]] void RaiseNoSuchTable(std::string_view table, std::string_view position = {});
[[noreturn]] void RaiseNoStandAloneCondition(std::string_view text);

// To be called before another tree is run: that of a routine, of a view or of a text. Throws before
// the stack is full.
void CheckNesting();

}  // namespace nx
