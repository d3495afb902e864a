#include "engine/sql/query/merging.h"

#include <algorithm>

#include "engine/sql/condition/comparison.h"
#include "engine/sql/condition/contains_predicate.h"
#include "engine/sql/condition/distribution.h"
#include "engine/sql/condition/in_predicate.h"
#include "engine/sql/condition/like_predicate.h"
#include "engine/sql/expression/builtin_functions.h"
#include "engine/sql/query/join.h"
#include "engine/sql/query/rewriting.h"
#include "engine/sql/query/select.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/routine_dictionary.h"
#include "engine/sql/table/table_indices.h"
#include "engine/sql/table/table_proxy.h"

namespace nx {
namespace {

template <typename T>
bool Has(TnxSqlNode& node) {
  bool found = false;
  node.ForEach<T>([&](T&) { found = true; });
  return found;
}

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

bool OnlyPicks(TnxSqlContext& context, const TnxSqlSELECT& select, TnxSqlTableRef& item,
               TnxSqlSELECT& query) {
  if (query.distinct || query.top_count.IsWritten() || query.order_by || !query.into.Empty() ||
      query.IsGrouped() || query.IsCorrelated(context))
    return false;
  return std::ranges::all_of(item.Columns(), [&, i = size_t{0}](const FromColumn& column) mutable {
    const TnxSqlFieldProxy* source = query.SourceOf(i++);
    return (source != nullptr && query.Owns(*source)) || !Mentions(select, column.name);
  });
}

// True if an index finds every row of the view that the SELECT wants.
bool IsSearched(const TnxSqlSELECT& select, TnxSqlTableRef& item, const TnxSqlSELECT& query) {
  const auto has_index = [&](TnxSqlSimpleExpression& side) {
    const TnxSqlFieldRef* name = PlainName(side);
    for (size_t i = 0; name != nullptr && i < item.Columns().size(); ++i) {
      if (item.Columns()[i].Is(name->table.Text(), name->name.Text()))
        return !GetIndexNamesForColumn(*query.SourceOf(i), {}).empty();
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

// Knows which part of a join a name in the SELECT means.
class PartNames {
 public:
  // The SELECT knows the columns of the item by these names.
  PartNames(const JoinParts& parts, TnxSqlTableRef& item, std::span<const FromColumn> names)
      : parts_(parts), item_(item), names_(names) {}

  struct Meaning {
    const TnxSqlTableRef* part = nullptr;  // null for anything but a column of the join
    const TnxSqlFieldProxy* column = nullptr;
  };
  [[nodiscard]] Meaning Of(TnxSqlSimpleExpression& side) const {
    const TnxSqlFieldRef* name = PlainName(side);
    if (name == nullptr) return {};
    for (const FromColumn& one : names_) {
      if (one.Is(name->table.Text(), name->name.Text()) && one.field != nullptr &&
          &one.field->Table() == &item_.Table())
        return Follow(item_, *one.field);
    }
    return {};
  }

 private:
  [[nodiscard]] Meaning Follow(TnxSqlTableRef& item, const TnxSqlFieldProxy& column) const {
    if (std::ranges::count(parts_.sources, &item) > 0 ||
        std::ranges::count(parts_.outer, &item, &JoinParts::Outer::table) > 0)
      return {&item, &column};
    const TnxSqlJoinTableExp& join = *item.Join();
    const TnxSqlFieldProxy& source = *join.SourceOf(static_cast<size_t>(column.Number()));
    return Follow(&join.left->Table() == &source.Table() ? *join.left : *join.right, source);
  }

  const JoinParts& parts_;
  TnxSqlTableRef& item_;
  std::span<const FromColumn> names_;
};

// True if the factor finds few rows, because its column begins an index of the join's first tables.
bool IsSearch(const JoinParts& parts, const PartNames& names, const TnxSqlCondFactor& factor) {
  const auto has_index = [&](TnxSqlSimpleExpression& side) {
    const auto [part, column] = names.Of(side);
    return std::ranges::count(parts.sources, part) > 0 &&
           !GetIndexNamesForColumn(*column, {}).empty();
  };
  if (factor.negated) return false;
  if (const TnxSqlCPSimple* comparison = factor.Comparison()) {
    const bool finds_few = comparison->operation == SqlOperator::kEqual ||
                           comparison->operation == SqlOperator::kStartsWith;
    return finds_few && (has_index(*comparison->left) || has_index(*comparison->right));
  }
  if (auto* in = dynamic_cast<TnxSqlCPIn*>(&*factor.predicate)) return has_index(*in->tested);
  auto* like = dynamic_cast<TnxSqlCPLike*>(&*factor.predicate);
  return like != nullptr && has_index(*like->tested);
}

// True if the WHERE refuses the missing rows of some outer part. Then the SELECT makes that join an
// inner one, which may begin with either table.
bool IsInner(const TnxSqlSELECT& select, const JoinParts& parts, const PartNames& names) {
  return select.where && std::ranges::any_of(parts.outer, [&](const JoinParts::Outer& outer) {
           return NeedsRow(*select.where, [&](TnxSqlSimpleExpression& side) {
             return names.Of(side).part == outer.table;
           });
         });
}

bool WantsFewRows(const TnxSqlSELECT& select, const JoinParts& parts, const PartNames& names) {
  if (select.top_count.IsWritten() && !select.top_percent && !select.distinct &&
      !select.IsGrouped())
    return true;
  const auto is_search = [&](const auto& factor) { return IsSearch(parts, names, *factor); };
  return select.where && std::ranges::all_of(select.where->terms, [&](const auto& term) {
           return std::ranges::any_of(term->factors, is_search);
         });
}

// An item that can't be taken apart is a source itself.
void CollectParts(TnxSqlTableRef& item, JoinParts& parts) {
  using Kind = TnxSqlJoinTableExp::Kind;
  TnxSqlJoinTableExp* join = item.Join();
  const size_t outer_before = parts.outer.size();
  const JoinParts before = parts;
  if (join == nullptr || join->natural || join->using_list || join->kind == Kind::kFull)
    return parts.sources.push_back(&item);
  if (join->kind == Kind::kLeft || join->kind == Kind::kRight) {
    const bool left = join->kind == Kind::kLeft;
    CollectParts(left ? *join->left : *join->right, parts);
    return parts.outer.push_back({left ? &*join->right : &*join->left, join});
  }
  CollectParts(*join->left, parts);
  CollectParts(*join->right, parts);
  if (join->on) parts.inner.push_back(join);
  if (parts.outer.size() == outer_before && (!join->on || join->on->terms.Count() == 1)) return;
  parts = before;
  parts.sources.push_back(&item);
}

// Replaces the columns of each join by those from which they are copied.
void ShowColumnsOfParts(TnxSqlTableRef& item, const JoinParts& parts) {
  const auto is_item = [&](const JoinParts::Outer& outer) { return outer.table == &item; };
  TnxSqlJoinTableExp* join = item.Join();
  if (std::ranges::count(parts.sources, &item) > 0 || std::ranges::any_of(parts.outer, is_item)) {
    // It isn't known which of these columns will be named, so all count as used.
    for (FromColumn& column : item.Columns()) column.used |= join != nullptr;
    return;
  }
  ShowColumnsOfParts(*join->left, parts);
  ShowColumnsOfParts(*join->right, parts);
  for (size_t i = 0; FromColumn & column : item.Columns()) column.field = join->SourceOf(i++);
}

// True if both conditions can become a single one.
bool CanJoinConditions(TnxSqlContext& context, const TnxSqlSELECT& select, TnxSqlCondExp& inner) {
  if (inner.IsConstant(context) || Has<TnxSqlCPContains>(inner) ||
      CallsUnsteadyFunction(context, inner))
    return false;
  const size_t terms = select.where ? select.where->terms.Count() : 1;
  if (terms > 1 && inner.HasExpensiveFactor(context)) return false;
  // Each term gets nested loops of its own.
  return inner.terms.Count() == 1 || (select.from->items.Count() == 1 && !inner.MayFail() &&
                                      terms * inner.terms.Count() <= kMostSimplifiedTerms);
}

}  // namespace

bool CallsUnsteadyFunction(TnxSqlContext& context, TnxSqlNode& tree) {
  TnxSqlDatabaseProxy& database = context.Database();
  TnxSqlPSMDictionary& routines = database.GetDatabase(database.current_database_name).Routines();
  bool found = false;
  tree.ForEach<TnxSqlFieldRef>([&](TnxSqlFieldRef& name) {
    if (found || !name.table.Empty() || name.name.Quoted()) return;
    const TnxSqlBuiltinFunc* builtin = FindBuiltinFunction(name.name.Text());
    found = builtin != nullptr ? builtin->Is(TnxSqlBuiltinFunc::kVolatile)
                               : routines.Exists(RoutineKind::kFunction, name.name.Text());
  });
  return found;
}

TnxSqlSELECT* FindMergeableQuery(TnxSqlContext& context, const TnxSqlSELECT& select,
                                 TnxSqlTableRef& item) {
  // UPDATE and DELETE change rows while they run. A view must show them the rows as they were.
  if (!context.optimize || select.IsInside({"TnxSqlUPDATE", "TnxSqlDELETE"})) return nullptr;
  auto* query = dynamic_cast<TnxSqlSELECT*>(item.Query());
  if (query == nullptr || !OnlyPicks(context, select, item, *query)) return nullptr;
  if (!query->OuterSources().empty()) return nullptr;
  TnxSqlCondExp* condition = query->Condition();
  if (condition != nullptr && !CanJoinConditions(context, select, *condition)) return nullptr;
  // A subquery may run for each row around it. If the view is copied, that is done only once.
  if (select.IsSubqueryOperand() && (condition != nullptr || query->OnlyTable() == nullptr) &&
      !IsSearched(select, item, *query))
    return nullptr;
  TnxSqlNode& whole = const_cast<TnxSqlSELECT&>(select);
  return Has<TnxSqlCPContains>(whole) || CallsUnsteadyFunction(context, whole) ? nullptr : query;
}

std::optional<JoinParts> TakeJoinApart(TnxSqlContext& context, const TnxSqlSELECT& select,
                                       TnxSqlTableRef& item, std::span<const FromColumn> names) {
  if (item.Join() == nullptr || !context.optimize ||
      select.IsInside({"TnxSqlUPDATE", "TnxSqlDELETE"}))
    return std::nullopt;
  JoinParts parts;
  CollectParts(item, parts);
  const auto has_or = [](const JoinParts::Outer& outer) {
    return outer.join->on->terms.Count() > 1;
  };
  const auto is_system = [](const TnxSqlTableRef* table) { return table->Table().IsSystemTable(); };
  if (parts.outer.empty() || std::ranges::any_of(parts.sources, is_system) ||
      std::ranges::any_of(parts.outer, is_system, &JoinParts::Outer::table))
    return std::nullopt;
  const PartNames meanings(parts, item, names);
  if (!WantsFewRows(select, parts, meanings) && !IsInner(select, parts, meanings) &&
      !item.Join()->IsCorrelated(context) && std::ranges::none_of(parts.outer, has_or))
    return std::nullopt;
  TnxSqlNode& whole = const_cast<TnxSqlSELECT&>(select);
  if (Has<TnxSqlCPContains>(whole) || CallsUnsteadyFunction(context, whole)) return std::nullopt;
  ShowColumnsOfParts(item, parts);
  return parts;
}

}  // namespace nx
