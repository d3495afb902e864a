#pragma once

#include <string_view>

#include "engine/base/error.h"

namespace nx {

// What is wrong with an SQL text or a stored routine. Has no error code.
class EnxInternalSQLException : public EnxBaseException {
 public:
  explicit EnxInternalSQLException(std::string_view message) : EnxBaseException(message) {}
};

// "Error in statement: " and the detail. A `position` is what TextPosition::Text gives.
[[noreturn]] void RaiseStatementError(std::string_view detail);
// `name` may have its table before it and its position behind it.
[[noreturn]] void RaiseUnknownColumn(std::string_view name);
[[noreturn]] void RaiseUnresolvedIdentifier(std::string_view table, std::string_view column,
                                            std::string_view position);
[[noreturn]] void RaiseTableOpenError(std::string_view table, std::string_view reason = {});
[[noreturn]] void RaiseInvalidColumnReference(std::string_view detail = {});

}  // namespace nx
