#include "engine/sql/condition/listed_values.h"

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_set>
#include <utility>

#include "engine/sql/condition/comparison.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/condition/distribution.h"
#include "engine/sql/condition/in_predicate.h"
#include "engine/sql/expression/factors.h"

namespace nx {
namespace {

struct ListedValue {
  TnxSqlSimpleExpression* column;
  TnxSqlSimpleExpression* value;
};

// The class of the literal, if the whole expression is one. Empty for NULL, which equals nothing,
// and for truth values, since IN takes them for fewer columns than "=" does.
std::string_view ClassOfLiteral(TnxSqlSimpleExpression& expression) {
  auto* factor = expression.As<TnxSqlFacLit>();
  if (factor == nullptr || FastCast<TnxSqlNullLiteral>(&*factor->operand) != nullptr ||
      FastCast<TnxSqlBooleanLiteral>(&*factor->operand) != nullptr)
    return {};
  return factor->operand->ClassName();
}

// Nothing unless the term is only "column = literal".
std::optional<ListedValue> ValueListedIn(const TnxSqlCondTerm& term) {
  const TnxSqlCPSimple* equality =
      term.factors.Count() == 1 ? term.factors[0].Comparison() : nullptr;
  if (equality == nullptr || equality->operation != SqlOperator::kEqual) return std::nullopt;
  ListedValue listed{&*equality->left, &*equality->right};
  if (PlainName(*listed.column) == nullptr) std::swap(listed.column, listed.value);
  if (PlainName(*listed.column) == nullptr || ClassOfLiteral(*listed.value).empty())
    return std::nullopt;
  return listed;
}

}  // namespace

bool ListValues(TnxSqlContext& context, TnxSqlCondExp& condition) {
  const std::optional<ListedValue> first = ValueListedIn(condition.terms[0]);
  if (condition.terms.Count() == 1 || !first) return false;
  TnxSqlCondFactor& factor = condition.terms[0].factors[0];
  auto list = std::make_unique<TnxSqlSimpleExpressionList>();
  std::unordered_set<std::string> texts;
  for (const auto& term : condition.terms) {
    const std::optional<ListedValue> next = ValueListedIn(*term);
    if (!next || !next->column->Equals(*first->column) || term->factors[0].scope != factor.scope ||
        ClassOfLiteral(*next->value) != ClassOfLiteral(*first->value))
      return false;
    if (texts.insert(next->value->GetSqlText()).second) list->items.Add(Clone(*next->value));
  }
  // The name may be that of a function.
  if (!MayRepeat(context, *first->column)) return false;
  if (list->items.Count() > 1) {
    auto in = std::make_unique<TnxSqlCPIn>();
    in->tested = Clone(*first->column);
    auto values = std::make_unique<TnxSqlInSimple>();
    values->list = std::move(list);
    values->of_equalities = true;
    in->operand = std::move(values);
    factor.predicate = std::move(in);
  }
  while (condition.terms.Count() > 1) condition.terms.Take(condition.terms.Count() - 1);
  return true;
}

}  // namespace nx
