#include "engine/sql/change/assignment.h"

#include <fmt/format.h>

#include "engine/sql/expression/simple_expression.h"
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

// For a text where the column wants a date or a time.
std::string_view RightForm(TnxFieldType type) {
  switch (type) {
    case nxtDate:
      return ". A date is written so: DATE '2014-03-15'";
    case nxtTime:
      return ". A time is written so: TIME '12:30:00'";
    case nxtDateTime:
      return ". A timestamp is written so: TIMESTAMP '2014-03-15 12:30:00'";
    default:
      return "";
  }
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
  const bool is_written = IsCharacterFieldType(type) && !source.IsParameter();
  throw EnxInternalSQLException(
      fmt::format("Type mismatch: The source value type ({}) and the target site type (column: {}, "
                  "[{}]) are not assignment compatible{}",
                  SqlTypeName(type, source.GetDecimals(context)), target.GetName(),
                  SqlTypeName(target.GetType(), target.GetDecimals()),
                  is_written ? RightForm(target.GetType()) : ""));
}

}  // namespace nx
