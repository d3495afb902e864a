#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "engine/sql/text/grammar.h"
#include "engine/sql/text/token_list.h"

namespace nx {

// What the message says of the word that is probably wrong, if the grammar stops at a later one:
// ". "SELCT" at line 1, pos 1 begins no statement".
inline constexpr std::string_view kBeginsNoStatement = " begins no statement";
inline constexpr std::string_view kIsReservedWord =
    " is a reserved word. As a name, it needs double quotes";

// What a message shows of a token, which may be megabytes long, may be a password, and may hold
// what looks like the marks of the engine's messages.
std::string QuotedToken(TTokenRecord token);

// The furthest token that the grammar reaches in such a text; their count if the text is a script.
using Reach = size_t(const TTokenList& tokens);

// What is probably wrong if the grammar stops at `found`, where it expected other tokens: a
// sentence for the end of the message, or nothing.
std::string ProbableCause(TTokenRecord found, const TokenSet& expected, Reach* reach);

}  // namespace nx
