#include "engine/sql/query/few_rows.h"

#include <algorithm>
#include <utility>

#include "engine/sql/condition/comparison.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/condition/in_predicate.h"
#include "engine/sql/condition/like_predicate.h"
#include "engine/sql/expression/parameter.h"
#include "engine/sql/plan/access/costs.h"
#include "engine/sql/plan/access/key_relation.h"
#include "engine/sql/plan/access/row_range.h"
#include "engine/sql/query/merging.h"
#include "engine/sql/query/query_node.h"
#include "engine/sql/table/table_indices.h"
#include "engine/sql/table/table_proxy.h"

namespace nx {
namespace {

using FindColumn = FunctionRef<TnxSqlFieldProxy*(TnxSqlSimpleExpression&)>;

bool IsSearch(const TnxSqlCondFactor& factor, FindColumn indexed) {
  if (factor.negated) return false;
  if (const TnxSqlCPSimple* comparison = factor.Comparison()) {
    const bool finds_few = comparison->operation == SqlOperator::kEqual ||
                           comparison->operation == SqlOperator::kStartsWith;
    return finds_few && (indexed(*comparison->left) || indexed(*comparison->right));
  }
  if (auto* in = dynamic_cast<TnxSqlCPIn*>(&*factor.predicate)) return indexed(*in->tested);
  auto* like = dynamic_cast<TnxSqlCPLike*>(&*factor.predicate);
  return like != nullptr && indexed(*like->tested);
}

// For a comparison like "id < 20".
std::optional<KeyFactor> BoundIn(TnxSqlCondFactor& factor, FindColumn indexed) {
  const TnxSqlCPSimple* comparison = factor.Comparison();
  if (comparison == nullptr) return std::nullopt;
  TnxSqlFieldProxy* const left = indexed(*comparison->left);
  TnxSqlFieldProxy* const column = left != nullptr ? left : indexed(*comparison->right);
  TnxSqlSimpleExpression& value = left != nullptr ? *comparison->right : *comparison->left;
  if (column == nullptr || value.Holds<TnxSqlFieldRef>() || value.Holds<QueryNode>() ||
      value.Holds<TnxSqlFacParm>())
    return std::nullopt;
  const SqlOperator operation =
      left != nullptr ? comparison->operation : Mirrored(comparison->operation);
  const KeyFactor bound{{column, operation, &value}, &factor};
  return bound.IsLowBound() || bound.IsHighBound() ? std::optional(bound) : std::nullopt;
}

bool HasNarrowRange(TnxSqlContext& context, const TnxSqlCondTerm& term, FindColumn indexed) {
  std::vector<KeyFactor> bounds;
  for (const auto& factor : term.factors) {
    if (const auto bound = BoundIn(*factor, indexed)) bounds.push_back(*bound);
  }
  return std::ranges::any_of(bounds, [&](const KeyFactor& bound) {
    TnxSqlTableProxy& table = bound.column->Table();
    TnxSqlKeyRelation relation(*GetIndexNamesForColumn(*bound.column, {}).front());
    const auto other = std::ranges::find_if(bounds, [&](const KeyFactor& one) {
      return one.column == bound.column && one.IsLowBound() != bound.IsLowBound();
    });
    relation.segments.push_back(
        {bound, other != bounds.end() ? std::optional(*other) : std::nullopt});
    StatementLog silent;
    PlanRun run{context, silent};
    const uint32_t rows = TnxSqlRowRange(context, table, std::move(relation)).Estimate(run);
    table.SetIndex({});
    // Their partners are searched. Otherwise everything is copied.
    return IsFarCheaper(rows * (kCostOfFoundRow + kCostOfSearch),
                        CostOfKeeping(table.GetRecordCount(/*estimate=*/true)));
  });
}

}  // namespace

bool FindsByIndex(TnxSqlContext& context, TnxSqlCondFactor& factor, const TnxSqlTableProxy& table) {
  const auto key = KeyFactor::Of(context, factor, table);
  return key && key->IsEquality() && !GetIndexNamesForColumn(*key->column, {}).empty();
}

bool WantsFewRows(TnxSqlContext& context, const TnxSqlCondExp& where, FindColumn column_of) {
  const auto indexed = [&](TnxSqlSimpleExpression& side) -> TnxSqlFieldProxy* {
    TnxSqlFieldProxy* column = column_of(side);
    const bool has_index = column != nullptr && !GetIndexNamesForColumn(*column, {}).empty();
    return has_index ? column : nullptr;
  };
  return std::ranges::all_of(where.terms, [&](const auto& term) {
    return std::ranges::any_of(term->factors,
                               [&](const auto& factor) { return IsSearch(*factor, indexed); }) ||
           HasNarrowRange(context, *term, indexed);
  });
}

}  // namespace nx
