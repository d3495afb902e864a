#include "engine/sql/change/literal_row.h"

#include <array>
#include <optional>
#include <utility>

#include "engine/base/value/date_time.h"
#include "engine/sql/expression/factors.h"
#include "engine/sql/expression/literal_values.h"
#include "engine/sql/tree/position_behind.h"

namespace nx {
namespace {

template <typename Literal>
std::unique_ptr<TnxSqlLiteral> Written(WrittenText text) {
  auto literal = std::make_unique<Literal>();
  literal->text = std::move(text);
  return literal;
}

}  // namespace

Variant LiteralRow::ValueOf(size_t i) const {
  const Value& value = values_[i];
  const auto point_in_time = [&](auto read) {
    const std::optional<VariantDate> date = read(ToUtf16(TextOf(value)));
    if (!date) throw EnxInternalSQLException("Syntax error in literal");
    return Variant(*date);
  };
  switch (value.kind) {
    case Kind::kInteger:
      return Variant(value.number);
    case Kind::kFloat: {
      const double number = ValueOfFloatLiteral(TextOf(value));
      return Variant(value.negated ? 0 - number : number);
    }
    case Kind::kText:
      return Variant(ValueOfStringLiteral(TextOf(value)));
    case Kind::kDate:
      return point_in_time(nxSqlDateToDate);
    case Kind::kTime:
      return point_in_time(nxSqlTimeToTime);
    case Kind::kTimestamp:
      return point_in_time(nxSqlTimestampToDateTime);
    case Kind::kDefault:
    case Kind::kNull:
      break;
  }
  return Variant::Null();
}

std::unique_ptr<TnxSqlSimpleExpression> LiteralRow::ExpressionOf(size_t i) const {
  const Value& value = values_[i];
  if (value.kind <= Kind::kNull) return nullptr;
  if (value.kind == Kind::kInteger) {
    const bool negated = value.number < 0 && value.number != INT64_MIN;
    auto factor = MakeFactor<TnxSqlFacLit>(
        std::make_unique<TnxSqlIntegerLiteral>(negated ? -value.number : value.number));
    factor->negated = negated;
    return TnxSqlSimpleExpression::Of(std::move(factor));
  }
  const auto start = static_cast<size_t>(value.number);
  const TextPosition position =
      PositionBehind(position_, std::string_view(source_).substr(0, start));
  WrittenText text(std::string(TextOf(value)), value.kind == Kind::kText, position);
  constexpr std::array kMake = {Written<TnxSqlFloatLiteral>, Written<TnxSQLStringLiteral>,
                                Written<TnxSqlDateLiteral>, Written<TnxSqlTimeLiteral>,
                                Written<TnxSqlTimestampLiteral>};
  const size_t make = static_cast<size_t>(value.kind) - static_cast<size_t>(Kind::kFloat);
  auto factor = MakeFactor<TnxSqlFacLit>(kMake[make](std::move(text)));
  factor->negated = value.negated;
  return TnxSqlSimpleExpression::Of(std::move(factor));
}

}  // namespace nx
