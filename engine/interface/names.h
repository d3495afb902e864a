#pragma once

#include <string_view>
#include <utility>

#include "engine/base/identifiers.h"

namespace nx {

// As CheckTableName, for the names of aliases. A leading "$" is allowed.
ErrorCode CheckAliasName(std::string_view name, Existence existence);

// "#name" belongs to the SQL of an open database, "##name" to an open database, "###name" and
// "<name>" to all databases of a folder.
bool IsTemporaryTableName(std::string_view name);
bool IsDatabaseTemporaryTableName(std::string_view name);
bool IsGlobalTemporaryTableName(std::string_view name);

// What stands before and behind the first separator; without one, the text and nothing.
std::pair<std::string_view, std::string_view> SplitAtFirst(std::string_view text, char separator);

}  // namespace nx
