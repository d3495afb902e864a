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

// What the message says of the word that is probably wrong, if the grammar stops at a later one:
// ". "SELCT" at line 1, pos 1 begins no statement".
inline constexpr std::string_view kBeginsNoStatement = " begins no statement";
inline constexpr std::string_view kIsReservedWord =
    " is a reserved word. As a name, it needs double quotes";

}  // namespace nx
