#pragma once

#include <string>
#include <string_view>

#include "engine/base/error_code.h"

namespace nx {

// The rules for names of tables, fields, indices and aliases. Their length counts UTF-16 units.

inline constexpr size_t kLongestIdentifier = 128;

enum class EmptyNames : bool { kRefuse, kAllow };
// Names that begin with "$" are reserved for the engine's own use.
enum class SystemNames : bool { kRefuse, kAllow };
// Whether a name must be that of something that exists, and so mustn't be empty.
enum class Existence : bool { kOptional, kRequired };

// Success, or the given code, for which the reason then waits as the thread's message (see
// nxSetMessage).
ErrorCode nxCheckIdentifier(std::string_view name, ErrorCode error,
                            EmptyNames empty_names = EmptyNames::kRefuse,
                            SystemNames system_names = SystemNames::kRefuse);

// Tables go by names like "Orders:Lines": a table of its own, whose name may stand in angle
// brackets, then the path to a table inside it, in which "." stays and ".." goes up. These check
// the whole, the first part and the path, and answer kInvalidTableName as nxCheckIdentifier does.
// An empty name of a table that must exist is kTableDoesNotExist.
ErrorCode CheckTableName(std::string_view name, Existence existence, SystemNames system_names);
ErrorCode CheckTableNamePart(std::string_view name, Existence existence, SystemNames system_names);
ErrorCode CheckTableNamePath(std::string_view path);

// Cuts the name and puts "_" in place of all that nxCheckIdentifier refuses, except a leading "$".
std::string nxMakeValidIdentifier(std::string_view name);

// The name can be, or be part of, the name of a file: it isn't empty and has none of "*./:<>?\| and
// no zero, at which the system would end it.
bool nxIsValidNamePart(std::string_view name);

}  // namespace nx
