#pragma once

#include <string_view>

#include "engine/base/error.h"

namespace nx {

// What is wrong with an SQL text or a stored routine. Has no error code.
class EnxInternalSQLException : public EnxBaseException {
 public:
  explicit EnxInternalSQLException(std::string_view message) : EnxBaseException(message) {}
};

enum class SyntaxErrorForm {
  kShort,           // "Syntax error at line 1 pos 8: INTO expected"
  kWithFoundToken,  // "Syntax error at line 1 pos 8: INTO expected: t"
};

}  // namespace nx
