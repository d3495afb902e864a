#include "engine/sql/query/merging.h"

#include <algorithm>

#include "engine/sql/condition/comparison.h"
#include "engine/sql/condition/contains_predicate.h"
#include "engine/sql/condition/distribution.h"
#include "engine/sql/expression/function_call.h"
#include "engine/sql/query/row_writer.h"
#include "engine/sql/query/select.h"
#include "engine/sql/query/subqueries.h"
#include "engine/sql/table/table_indices.h"
#include "engine/sql/table/table_proxy.h"

namespace nx {
namespace {

bool Mentions(const TnxSqlSELECT& select, std::string_view column) {
  bool found = false;
  const_cast<TnxSqlSELECT&>(select).ForEachNode(
      [&](TnxSqlNode& node) {
        if (const auto* name = dynamic_cast<TnxSqlFieldRef*>(&node))
          found = found || name->IsAllColumns() || name->name.Is(column);
        if (const auto* listed = dynamic_cast<ListedColumn*>(&node))
          found = found || listed->column.Is(column);
      },
      /*enter_queries=*/true);
  return found;
}

// `readers` are all queries that may name columns of the item.
bool OnlyPicks(TnxSqlContext& context, std::span<const TnxSqlSELECT* const> readers,
               TnxSqlTableRef& item, TnxSqlSELECT& query) {
  if (query.distinct || query.top_count.IsWritten() || query.order_by || !query.into.Empty() ||
      query.IsGrouped() || query.IsCorrelated(context))
    return false;
  return std::ranges::all_of(item.Columns(), [&, i = size_t{0}](const FromColumn& column) mutable {
    const TnxSqlFieldProxy* source = query.SourceOf(i++).field;
    return (source != nullptr && query.Sources().Owns(*source)) ||
           std::ranges::none_of(readers,
                                [&](const auto* reader) { return Mentions(*reader, column.name); });
  });
}

// True if an index finds every row of the view that the SELECT wants.
bool IsSearched(const TnxSqlSELECT& select, TnxSqlTableRef& item, const TnxSqlSELECT& query) {
  const auto has_index = [&](TnxSqlSimpleExpression& side) {
    const TnxSqlFieldRef* name = PlainName(side);
    for (size_t i = 0; name != nullptr && i < item.Columns().size(); ++i) {
      if (item.Columns()[i].Is(name->table.Text(), name->name.Text()))
        return !GetIndexNamesForColumn(*query.SourceOf(i).field, {}).empty();
    }
    return false;
  };
  const auto searches = [&](const auto& factor) {
    const TnxSqlCPSimple* equality = factor->Comparison();
    return equality != nullptr && equality->operation == SqlOperator::kEqual &&
           (has_index(*equality->left) || has_index(*equality->right));
  };
  return select.where && std::ranges::all_of(select.where->terms, [&](const auto& term) {
           return std::ranges::any_of(term->factors, searches);
         });
}

}  // namespace

TnxSqlSELECT* FindMergeableQuery(TnxSqlContext& context,
                                 std::span<const TnxSqlSELECT* const> readers, TnxSqlTableRef& item,
                                 size_t terms) {
  const TnxSqlSELECT& select = *readers.front();
  auto* query = dynamic_cast<TnxSqlSELECT*>(item.Query());
  if (query == nullptr || !OnlyPicks(context, readers, item, *query)) return nullptr;
  TnxSqlCondExp* condition = query->Sources().WholeCondition();
  if (condition != nullptr && !CanJoinConditions(context, terms, *condition)) return nullptr;
  // A subquery may run for each row around it. If the view is copied, that is done only once.
  const bool is_table = query->Sources().OnlyTable() != nullptr && condition == nullptr;
  const bool may_repeat = select.IsSubqueryOperand() && !AsksOnceForRow(select);
  return may_repeat && !is_table && !IsSearched(select, item, *query) ? nullptr : query;
}

bool CanJoinConditions(TnxSqlContext& context, size_t terms, TnxSqlCondExp& inner) {
  if (inner.IsConstant(context) || inner.Holds<TnxSqlCPContains>() ||
      CallsUnsteadyFunction(context, inner))
    return false;
  if (terms > 1 && inner.HasExpensiveFactor(context)) return false;
  return inner.terms.Count() == 1 ||
         (!inner.MayFail() && terms * inner.terms.Count() <= kMostSimplifiedTerms);
}

bool AsksOnceForRow(const TnxSqlSELECT& select) {
  return !select.where && !select.IsGrouped() &&
         dynamic_cast<const TnxSqlCPExists*>(select.Parent()) != nullptr;
}

bool CallsUnsteadyFunction(TnxSqlContext& context, TnxSqlNode& tree) {
  bool found = false;
  tree.ForEach<TnxSqlFieldRef>([&](TnxSqlFieldRef& name) {
    if (found || !name.table.Empty() || name.name.Quoted()) return;
    const TnxSqlBuiltinFunc* builtin = name.CalledBuiltin();
    found = builtin != nullptr ? builtin->Is(TnxSqlBuiltinFunc::kVolatile)
                               : FunctionCall::IsStored(context, name);
  });
  return found;
}

}  // namespace nx
