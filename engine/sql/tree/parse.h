#pragma once

#include <memory>
#include <string_view>

#include "engine/sql/text/syntax_error.h"
#include "engine/sql/tree/node.h"

namespace nx {

// For nodes and proxies that parse SQL text while they run. Implemented by the builder. The trees
// don't need their texts afterwards. Throws EnxInternalSQLException for a wrong text.

class TnxSqlBlock;

// A statement text with its switches.
std::unique_ptr<TnxSqlBlock> ParseSqlText(std::string_view text, SyntaxErrorForm form);

// The condition of a filter or a CHECK, or the expression of a calculated column: a TnxSqlCondExp
// without a parent. Positions count as if "SELECT * FROM x WHERE " stood before it.
std::unique_ptr<TnxSqlNode> ParseSqlCondition(std::string_view text);

}  // namespace nx
