#include "engine/sql/expression/factors.h"

#include "engine/sql/expression/wrong_type.h"
#include "engine/sql/value/type_rules.h"

namespace nx {

void TnxSqlSimpleFunc::CheckResultType(TnxSqlContext& context, TnxFieldType expected) {
  const TnxFieldType type = GetType(context);
  if (type != expected && !AreOfOneKind(type, expected)) RaiseWrongType(*this, expected);
}

std::unique_ptr<TnxSqlSimpleExpression> LiteralExpression(std::unique_ptr<TnxSqlLiteral> literal) {
  return TnxSqlSimpleExpression::Of(MakeFactor<TnxSqlFacLit>(std::move(literal)));
}

std::unique_ptr<TnxSqlSimpleExpression> ColumnExpression(std::string_view table,
                                                         std::string_view column) {
  auto name = std::make_unique<TnxSqlFieldRef>();
  name->RenameColumn(table, column);
  return TnxSqlSimpleExpression::Of(MakeFactor<TnxSqlFacColumn>(std::move(name)));
}

}  // namespace nx
