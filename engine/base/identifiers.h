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

// Tables go by names like "Orders:Lines": a table of its own, whose name may stand in angle
// brackets, then the path to a table inside it, in which "." stays and ".." goes up. These check
// the whole, the first part and the path, and answer kInvalidTableName as nxCheckIdentifier does.
// No table that must exist has an empty name: kTableDoesNotExist.
ErrorCode CheckTableName(std::string_view name, bool must_exist, bool allow_reserved);
ErrorCode CheckTableNamePart(std::string_view name, bool must_exist, bool allow_reserved);
ErrorCode CheckTableNamePath(std::string_view path);

// Cuts the name and puts "_" in place of all that nxCheckIdentifier refuses, except a leading "$".
std::string nxMakeValidIdentifier(std::string_view name);

// The name can be, or be part of, the name of a file: it isn't empty and has none of "*./:<>?\| and
// no zero, at which the system would end it.
bool nxIsValidNamePart(std::string_view name);

}  // namespace nx
