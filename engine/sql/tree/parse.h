#pragma once

#include <memory>
#include <string_view>

#include "engine/sql/text/syntax_error.h"
#include "engine/sql/tree/node.h"

namespace nx {

// For nodes and proxies that meet SQL text while they run. The builder implements these. The trees
// don't need their texts any more; what is wrong with a text is thrown as EnxInternalSQLException.

class TnxSqlBlock;

// A statement text with its switches.
std::unique_ptr<TnxSqlBlock> ParseSqlText(std::string_view text, SyntaxErrorForm form);

// The condition of a filter or a CHECK, or the expression of a calculated column: a TnxSqlCondExp
// without a parent. Positions count as if "SELECT * FROM x WHERE " stood before it.
std::unique_ptr<TnxSqlNode> ParseSqlCondition(std::string_view text);

}  // namespace nx
