#pragma once

#include <string>
#include <string_view>

#include "engine/sql/text/token_list.h"

namespace nx {

// Fills an empty list with the tokens of its text. False when a character starts no token; the list
// then holds the tokens before it.
[[nodiscard]] bool Tokenize(TTokenList& tokens);

// The same for a text that needn't be SQL. Leaves out what is no token, and then gives false.
bool TokenizeAnything(TTokenList& tokens);

// What to tell the user after a failure: "Invalid token: error at line 1 pos 1. The text … has no
// …".
std::string InvalidTokenText(const TTokenList& tokens);

constexpr bool IsAsciiLetter(char c) { return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z'); }

// Digits too, with which no word begins.
bool IsInWord(char c);

// For texts that needn't be SQL, or not yet. Takes a word, a comment, something in quotes or one
// other character off the text. What isn't closed reaches to the end.
std::string_view TakePiece(std::string_view& text);

}  // namespace nx
