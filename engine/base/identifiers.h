#pragma once

#include <string>
#include <string_view>

#include "engine/base/error_code.h"

namespace nx {

// The rules for names of tables, fields, indices and aliases. Their length counts UTF-16 units.

inline constexpr size_t kLongestIdentifier = 128;

// Success, or the given code, for which the reason then waits as the thread's message (see
// nxSetMessage). A leading "$" is reserved for the engine's own names.
ErrorCode nxCheckIdentifier(std::string_view name, ErrorCode error, bool allow_empty = false,
                            bool allow_reserved = false);

// Cuts the name and puts "_" in place of all that nxCheckIdentifier refuses, except a leading "$".
std::string nxMakeValidIdentifier(std::string_view name);

// The name can be, or be part of, the name of a file: it isn't empty and has none of "*./:<>?\| and
// no zero, at which the system would end it.
bool nxIsValidNamePart(std::string_view name);

}  // namespace nx
