#include "engine/sql/plan/access/contradictions.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "engine/sql/condition/comparison.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/condition/is_predicate.h"
#include "engine/sql/table/field_proxy.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

// "column operation value", with a value that is the same for all rows.
struct Restriction {
  const TnxSqlFieldProxy* column;
  SqlOperator operation;
  TnxSqlSimpleExpression* value;
  TnxSqlCPSimple* comparison;
};

std::optional<Restriction> RestrictionIn(TnxSqlContext& context, TnxSqlCondFactor& factor) {
  TnxSqlCPSimple* const comparison = factor.Comparison();
  if (comparison == nullptr || comparison->operation > SqlOperator::kNotEqual) return std::nullopt;
  Restriction found{comparison->left->GetFieldProxy(context), comparison->operation,
                    &*comparison->right, comparison};
  if (found.column == nullptr) {
    found = {comparison->right->GetFieldProxy(context), Mirrored(comparison->operation),
             &*comparison->left, comparison};
  }
  if (found.column == nullptr || found.value->GetSteadiness(context) == Steadiness::kRow)
    return std::nullopt;
  return found;
}

// How the column is compared with the value. Nothing if the value can't be computed at any time, or
// if the column may equal two different values, as floating numbers do.
std::optional<Comparer> ExactComparer(TnxSqlContext& context, const Restriction& restriction) {
  const TnxFieldType type = restriction.column->GetType();
  const TnxFieldType other = restriction.value->GetType(context);
  const bool exact = (IsIntegerFieldType(type) && IsIntegerFieldType(other)) ||
                     (IsCharacterFieldType(type) && IsCharacterFieldType(other)) ||
                     (type == TnxFieldType::nxtDate && other == type);
  if (!exact || restriction.value->MayFail()) return std::nullopt;
  restriction.comparison->BindTypes(context);
  const Comparer& comparer = restriction.comparison->GetComparer();
  return restriction.value == &*restriction.comparison->right ? comparer : comparer.Swapped();
}

// Whether a column must be NULL and be compared with something, which NULL never passes.
bool ComparesNull(TnxSqlContext& context, const Factors& term) {
  std::vector<const TnxSqlFieldProxy*> nulls;
  for (const TnxSqlCondFactor* factor : term) {
    const auto* is = FastCast<TnxSqlCPIs>(&*factor->predicate);
    if (is != nullptr && is->kind == TnxSqlCPIs::Kind::kNull && is->negated == factor->negated)
      nulls.push_back(is->tested->GetFieldProxy(context));
  }
  const auto is_null = [&](TnxSqlSimpleExpression& side) {
    const TnxSqlFieldProxy* column = side.GetFieldProxy(context);
    return column != nullptr && std::ranges::find(nulls, column) != nulls.end();
  };
  return !nulls.empty() && std::ranges::any_of(term, [&](const TnxSqlCondFactor* factor) {
    const TnxSqlCPSimple* comparison = factor->Comparison();
    return comparison != nullptr && (is_null(*comparison->left) || is_null(*comparison->right));
  });
}

}  // namespace

Contradictions::Contradictions(TnxSqlContext& context, const std::vector<Factors>& terms) {
  for (const Factors& term : terms) {
    if (ComparesNull(context, term)) continue;
    pairs_.push_back(FindPairs(context, term));
    may_refuse_ = !pairs_.back().empty();
    if (!may_refuse_) return;
  }
}

std::vector<Contradictions::Pair> Contradictions::FindPairs(TnxSqlContext& context,
                                                            const Factors& term) {
  std::vector<Restriction> equalities;  // the first of each column
  std::vector<Restriction> others;
  const auto equality_of = [&](const Restriction& restriction) {
    return std::ranges::find(equalities, restriction.column, &Restriction::column);
  };
  for (TnxSqlCondFactor* factor : term) {
    const std::optional<Restriction> next = RestrictionIn(context, *factor);
    if (!next) continue;
    const bool first =
        next->operation == SqlOperator::kEqual && equality_of(*next) == equalities.end();
    (first ? equalities : others).push_back(*next);
  }
  std::vector<Pair> pairs;
  for (const Restriction& other : others) {
    const auto equality = equality_of(other);
    if (equality == equalities.end()) continue;
    const std::optional<Comparer> comparer = ExactComparer(context, *equality);
    if (comparer && comparer == ExactComparer(context, other)) {
      pairs.push_back(
          {equality->value, other.operation, other.value, comparer->order, comparer->trim_right});
    }
  }
  return pairs;
}

bool Contradictions::RefuseAllRows(TnxSqlContext& context) const {
  const auto contradict = [&](const Pair& pair) {
    const Variant value = pair.value->GetValue(context);
    const Variant other = pair.other->GetValue(context);
    return !pair.order.SqlCompareValues(pair.operation, value, other, pair.trim, pair.trim);
  };
  return may_refuse_ && std::ranges::all_of(pairs_, [&](const std::vector<Pair>& of_term) {
           return std::ranges::any_of(of_term, contradict);
         });
}

}  // namespace nx
