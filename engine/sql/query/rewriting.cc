#include "engine/sql/query/rewriting.h"

#include <algorithm>
#include <memory>
#include <span>
#include <utility>
#include <vector>

#include "engine/sql/condition/in_predicate.h"
#include "engine/sql/condition/is_predicate.h"
#include "engine/sql/condition/like_predicate.h"
#include "engine/sql/condition/listed_values.h"
#include "engine/sql/expression/aggregate.h"
#include "engine/sql/expression/builtin_functions.h"
#include "engine/sql/expression/cast.h"
#include "engine/sql/expression/factors.h"
#include "engine/sql/expression/keyword_functions.h"
#include "engine/sql/query/join.h"
#include "engine/sql/query/subqueries.h"

namespace nx {
namespace {

using Kind = TnxSqlJoinTableExp::Kind;
using IsNull = FunctionRef<bool(TnxSqlSimpleExpression&)>;

// True if the factor compares something that is NULL, also by IN or LIKE.
bool ComparesNull(const TnxSqlCondFactor& factor, IsNull is_null) {
  if (const TnxSqlCPSimple* comparison = factor.Comparison())
    return is_null(*comparison->left) || is_null(*comparison->right);
  if (auto* in = dynamic_cast<TnxSqlCPIn*>(&*factor.predicate)) return is_null(*in->tested);
  auto* like = dynamic_cast<TnxSqlCPLike*>(&*factor.predicate);
  return like != nullptr && is_null(*like->tested);
}

// True if something that is NULL fails the factor because of IS NOT NULL or its like.
bool FailsIsNotNull(const TnxSqlCondFactor& factor, IsNull is_null) {
  auto* is = dynamic_cast<TnxSqlCPIs*>(&*factor.predicate);
  if (is == nullptr || !is_null(*is->tested)) return false;
  const bool asks_for_null =
      is->kind == TnxSqlCPIs::Kind::kNull || is->kind == TnxSqlCPIs::Kind::kUnknown;
  return asks_for_null == (is->negated != factor.negated);
}

bool EachTermHas(const TnxSqlCondExp& condition,
                 FunctionRef<bool(const TnxSqlCondFactor&)> wanted) {
  return std::ranges::all_of(condition.terms, [&](const auto& term) {
    return std::ranges::any_of(term->factors, [&](const auto& factor) { return wanted(*factor); });
  });
}

// The join that an item consists of, unless it stands in brackets or has an alias.
TnxSqlJoinTableExp* BareJoin(const TnxSqlTableRef& item) {
  return item.query && item.query->join && item.alias.Empty() ? item.Join() : nullptr;
}

// Adds the factors of some ONs to each term of the WHERE. They come after the WHERE's own factors,
// but before any that may fail, since an ON may keep such rows away.
void AddToEachTerm(TnxSqlSELECT& select,
                   std::span<const std::unique_ptr<TnxSqlCondExp>> conditions) {
  if (!select.where) (select.where = std::make_unique<TnxSqlCondExp>())->terms.Add();
  for (const auto& term : select.where->terms) {
    size_t place = 0;
    for (const auto& on : conditions) {
      while (place < term->factors.Count() && !term->factors[place].MayFail()) ++place;
      for (size_t i = 0; const auto& factor : on->terms[0].factors)
        term->factors.Insert(place + i++, Clone(*factor));
    }
  }
}

bool IsFlat(const TnxSqlJoinTableExp* join) {
  if (join == nullptr || join->natural || join->using_list) return true;
  if (join->kind == Kind::kCross && !join->on) return false;
  return join->kind != Kind::kInner || !join->on || join->on->terms.Count() > 1;
}

// Puts the two sides of each simple join in its place, and its condition into the WHERE.
bool FlattenJoins(TnxSqlContext& context, TnxSqlSELECT& select) {
  Children<TnxSqlTableRef>& items = select.from->items;
  std::vector<std::unique_ptr<TnxSqlCondExp>> conditions;
  bool changed = false;
  for (size_t i = 0; i < items.Count();) {
    TnxSqlJoinTableExp* join = BareJoin(items[i]);
    if (IsFlat(join)) {
      ++i;
      continue;
    }
    if (!changed) select.ClearBinding();
    changed = true;
    const std::unique_ptr<TnxSqlTableRef> item = items.Take(i);
    items.Insert(i, join->right.Take());
    items.Insert(i, join->left.Take());
    if (join->on) conditions.push_back(join->on.Take());
  }
  if (conditions.empty()) return changed;
  if (select.where) ListValues(context, *select.where);
  AddToEachTerm(select, conditions);
  return changed;
}

// Also changes joins to the left of this one, as in "a LEFT JOIN b ON p LEFT JOIN c ON q WHERE b.x
// = 1". IS NOT NULL changes no text; the parts of the join are joined accordingly all the same.
bool MakeJoinInner(const TnxSqlTableRef& item, const TnxSqlCondExp& where) {
  TnxSqlJoinTableExp* join = BareJoin(item);
  if (join == nullptr || (join->kind != Kind::kLeft && join->kind != Kind::kRight)) return false;
  const TnxSqlTableRef& outer = join->kind == Kind::kLeft ? *join->left : *join->right;
  const TnxSqlTableRef& missing = join->kind == Kind::kLeft ? *join->right : *join->left;
  const auto is_missing = [&](TnxSqlSimpleExpression& side) {
    return ColumnOfTable(side, missing.VisibleName()) != nullptr;
  };
  const auto compares_missing = [&](const TnxSqlCondFactor& factor) {
    return ComparesNull(factor, is_missing);
  };
  if (!EachTermHas(where, compares_missing)) return MakeJoinInner(outer, where);
  join->kind = Kind::kInner;
  return true;
}

bool IsNested(const TnxSqlSELECT& select) {
  return select.IsInside(
      {"TnxSqlSELECT", "TnxSqlINSERT", "TnxSqlUPDATE", "TnxSqlDELETE", "TnxSqlCREATETRIGGER"});
}

// True for an equality of two columns of which exactly one is written with this table.
bool IsJoinEqualityFor(const TnxSqlCondFactor& factor, const WrittenText& table) {
  const TnxSqlCPSimple* equality = factor.Comparison();
  if (equality == nullptr || equality->operation != SqlOperator::kEqual) return false;
  const TnxSqlFieldRef* left = PlainName(*equality->left);
  const TnxSqlFieldRef* right = PlainName(*equality->right);
  return left != nullptr && right != nullptr && (left->table == table) != (right->table == table);
}

bool WrapTable(const TnxSqlSELECT& select) {
  TnxSqlTableRef& item = select.from->items[0];
  const auto joins = [&](const auto& one) { return IsJoinEqualityFor(*one, item.VisibleName()); };
  if (select.from->items.Count() > 1 || select.flattening.MayJoin() || item.table.Empty() ||
      item.wrapped || !item.database.Empty() ||
      !std::ranges::any_of(select.where->terms[0].factors, joins) || !IsNested(select) ||
      select.IsInside({"TnxSqlUPDATE"}) ||
      dynamic_cast<TnxSqlCPExists*>(select.Parent()) != nullptr)
    return false;
  return item.wrapped = true;
}

}  // namespace

bool Rewrite(TnxSqlContext& context, TnxSqlSELECT& select) {
  bool changed = select.selection->Simplify(context);
  changed |= FlattenJoins(context, select) || select.from->Simplify(context);
  changed |= select.where && select.where->Simplify(context);
  changed |= select.having && select.having->Simplify(context);
  if (changed || !select.where) return changed;
  for (const auto& item : select.from->items) {
    if (MakeJoinInner(*item, *select.where)) return true;
  }
  return select.where->terms.Count() == 1 &&
         (select.flattening.Forecast(context, select) || WrapTable(select));
}

bool NeedsRow(const TnxSqlCondExp& condition, FunctionRef<bool(TnxSqlSimpleExpression&)> is_null) {
  return EachTermHas(condition, [&](const TnxSqlCondFactor& factor) {
    return ComparesNull(factor, is_null) || FailsIsNotNull(factor, is_null);
  });
}

bool IsNullWith(TnxSqlExprNode& expression, FunctionRef<bool(TnxSqlFieldRef&)> is_column) {
  const auto is_null = [&](const auto& operand) { return IsNullWith(*operand, is_column); };
  if (TnxSqlExprNode* only = expression.OnlyOperand()) return is_null(only);
  if (auto* sum = FastCast<TnxSqlSimpleExpression>(&expression))
    return std::ranges::any_of(sum->terms, is_null);
  if (auto* product = FastCast<TnxSqlTerm>(&expression))
    return std::ranges::any_of(product->factors, is_null);
  if (auto* name = FastCast<TnxSqlFieldRef>(&expression)) {
    if (name->IsPlainName()) return is_column(*name);
    const TnxSqlBuiltinFunc* function = name->CalledBuiltin();
    return function != nullptr && !function->Is(TnxSqlBuiltinFunc::kTakesNull) &&
           std::ranges::any_of(name->arguments, is_null);
  }
  if (auto* part = FastCast<TnxSqlsfSubString>(&expression)) return is_null(part->source);
  if (auto* trim = FastCast<TnxSqlsfTrim>(&expression))
    return is_null(trim->first) || (trim->from && is_null(trim->from));
  if (auto* cast = FastCast<TnxSqlsfCast>(&expression)) return cast->value && is_null(cast->value);
  auto* extract = FastCast<TnxSqlsfExtract>(&expression);
  return extract != nullptr && is_null(extract->argument);
}

bool ShowsOrderOfReading(const TnxSqlSELECT& select) {
  bool lists = false;
  select.selection->ForEach<TnxSqlAggregate>(
      [&](TnxSqlAggregate& one) { lists |= one.kind == TnxSqlAggregate::Kind::kList; });
  if (lists) return true;
  if (select.order_by || select.distinct || select.IsGrouped()) return false;
  // The result of ALL depends on whether a NULL comes before the first value that fails.
  const auto* quantifier = dynamic_cast<TnxSqlAllOrAnyClause*>(select.Parent());
  return !select.IsSubqueryOperand() || select.top_count.IsWritten() ||
         (quantifier != nullptr && quantifier->all);
}

TnxSqlFieldRef* ColumnOfTable(TnxSqlSimpleExpression& expression, const WrittenText& table) {
  TnxSqlFieldRef* name = PlainName(expression);
  const bool fits =
      name != nullptr && !name->IsAllColumns() && !table.Empty() && name->table == table;
  return fits ? name : nullptr;
}

}  // namespace nx
