#include "engine/sql/plan/access/contradictions.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "engine/sql/condition/comparison.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/table/field_proxy.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

// "column = value", with a value that is the same for all rows and can be computed at any time.
struct Equality {
  const TnxSqlFieldProxy* column;
  TnxSqlSimpleExpression* value;
  Comparer comparer;
};

std::optional<Equality> EqualityIn(TnxSqlContext& context, TnxSqlCondFactor& factor) {
  TnxSqlCPSimple* const comparison = factor.Comparison();
  if (comparison == nullptr || comparison->operation != SqlOperator::kEqual) return std::nullopt;
  const TnxSqlFieldProxy* column = comparison->left->GetFieldProxy(context);
  const bool column_first = column != nullptr;
  if (!column_first) column = comparison->right->GetFieldProxy(context);
  TnxSqlSimpleExpression& value = column_first ? *comparison->right : *comparison->left;
  if (column == nullptr || value.GetSteadiness(context) == Steadiness::kRow || value.MayFail())
    return std::nullopt;
  // Floating numbers, and whatever is compared with them, may equal two different ones.
  const TnxFieldType type = column->GetType();
  const TnxFieldType other = value.GetType(context);
  const bool exact = (IsIntegerFieldType(type) && IsIntegerFieldType(other)) ||
                     (IsCharacterFieldType(type) && IsCharacterFieldType(other)) ||
                     (type == TnxFieldType::nxtDate && other == type);
  if (!exact) return std::nullopt;
  comparison->BindTypes(context);
  const Comparer& comparer = comparison->GetComparer();
  return Equality{column, &value, column_first ? comparer : comparer.Swapped()};
}

}  // namespace

Contradictions::Contradictions(TnxSqlContext& context, const std::vector<Factors>& terms) {
  for (const Factors& term : terms) {
    std::vector<Pair> pairs = FindPairs(context, term);
    if (pairs.empty()) {
      pairs_.clear();
      return;
    }
    pairs_.push_back(std::move(pairs));
  }
}

std::vector<Contradictions::Pair> Contradictions::FindPairs(TnxSqlContext& context,
                                                            const Factors& term) {
  std::vector<Equality> known;
  std::vector<Pair> pairs;
  for (TnxSqlCondFactor* factor : term) {
    const std::optional<Equality> next = EqualityIn(context, *factor);
    if (!next) continue;
    const auto same = std::ranges::find(known, next->column, &Equality::column);
    if (same == known.end()) {
      known.push_back(*next);
    } else if (same->comparer == next->comparer) {
      pairs.push_back({same->value, next->value, next->comparer.order, next->comparer.trim_right});
    }
  }
  return pairs;
}

bool Contradictions::RefuseAllRows(TnxSqlContext& context) const {
  const auto differ = [&](const Pair& pair) {
    const Variant first = pair.first->GetValue(context);
    const Variant second = pair.second->GetValue(context);
    return !pair.order.SqlCompareValues(SqlOperator::kEqual, first, second, pair.trim, pair.trim);
  };
  return !pairs_.empty() && std::ranges::all_of(pairs_, [&](const std::vector<Pair>& of_term) {
    return std::ranges::any_of(of_term, differ);
  });
}

}  // namespace nx
