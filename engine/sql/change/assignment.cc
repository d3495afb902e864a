#include "engine/sql/change/assignment.h"

#include <fmt/format.h>

#include "engine/sql/expression/simple_expression.h"
#include "engine/sql/expression/wrong_type.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

using enum TnxFieldType;

bool IsLooselyAssignable(TnxFieldType source, TnxFieldType target) {
  if (IsBinaryFieldType(source))
    return target == nxtChar || target == nxtWideChar ||
           (target >= nxtBlob && target <= nxtWideString);
  return !IsBlobType(source) || IsCharacterFieldType(target);
}

// Clients have no parameters of some types, and send these instead. Midnight comes as a DATE.
bool StandsInFor(TnxFieldType parameter, TnxFieldType target) {
  if (parameter == nxtDate) return target == nxtDateTime;
  return IsDateTimeFieldType(target) ? parameter == nxtDateTime
                                     : target == nxtGuid && IsCharacterFieldType(parameter);
}

}  // namespace

bool IsAssignable(TnxFieldType source, TnxFieldType target) {
  if (IsNumericFieldType(target)) return IsNumericFieldType(source);
  if (IsBinaryFieldType(target)) return IsBinaryFieldType(source);
  return IsCharacterFieldType(target) ? IsCharacterFieldType(source) : source == target;
}

bool CheckAssignment(TnxSqlContext& context, TnxSqlSimpleExpression& source,
                     const TnxSqlFieldProxy& target) {
  const TnxFieldType type = source.GetType(context);
  if (IsAssignable(type, target.GetType())) return true;
  if (target.Table().IsNonStrictAssignment()) {
    if (IsLooselyAssignable(type, target.GetType())) return true;
  } else if (source.IsParameter()) {
    if (StandsInFor(type, target.GetType())) return true;
    if (source.IsNull(context)) return false;
  }
  const bool may_be_written_wrong = !IsDateTimeFieldType(type) && !source.IsParameter();
  throw EnxInternalSQLException(
      fmt::format("Type mismatch: The source value type ({}) and the target site type (column: {}, "
                  "[{}]) are not assignment compatible{}",
                  SqlTypeName(type, source.GetDecimals(context)), target.GetName(),
                  SqlTypeName(target.GetType(), target.GetDecimals()),
                  may_be_written_wrong ? HintToForm(target.GetType()) : ""));
}

}  // namespace nx
