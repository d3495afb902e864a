#pragma once

#include <string>

#include "engine/sql/text/token_list.h"

namespace nx {

// Fills an empty list with the tokens of its text. False when a character starts no token; the list
// then holds the tokens before it.
[[nodiscard]] bool Tokenize(TTokenList& tokens);

// What to tell the user after that: "Invalid token: error at line 1 pos 1".
std::string InvalidTokenText(const TTokenList& tokens);

}  // namespace nx
