#include "engine/sql/expression/wrong_type.h"

#include <fmt/format.h>

namespace nx {

void RaiseWrongType(const TnxSqlNode& node, TnxFieldType expected, std::string_view position) {
  RaiseStatementError(fmt::format("Type mismatch{} [{}]: {} expected", position, node.GetSqlText(),
                                  nxFieldTypeSqlName(expected)));
}

}  // namespace nx
