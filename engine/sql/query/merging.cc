#include "engine/sql/query/merging.h"

#include <algorithm>
#include <optional>
#include <span>
#include <utility>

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

// `readers` are all queries that may name columns of the item.
bool OnlyPicks(TnxSqlContext& context, std::span<const TnxSqlSELECT* const> readers,
               TnxSqlTableRef& item, TnxSqlSELECT& query) {
  if (query.distinct || query.top_count.IsWritten() || query.order_by || !query.into.Empty() ||
      query.IsGrouped() || query.IsCorrelated(context))
    return false;
  return std::ranges::all_of(item.Columns(), [&, i = size_t{0}](const FromColumn& column) mutable {
    const TnxSqlFieldProxy* source = query.SourceOf(i++);
    return (source != nullptr && query.Owns(*source)) ||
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

// The query of a view or derived table, if it can be merged into the first reader; else null.
TnxSqlSELECT* FindMergeableQuery(TnxSqlContext& context,
                                 std::span<const TnxSqlSELECT* const> readers,
                                 TnxSqlTableRef& item) {
  const TnxSqlSELECT& select = *readers.front();
  auto* query = dynamic_cast<TnxSqlSELECT*>(item.Query());
  if (query == nullptr || !OnlyPicks(context, readers, item, *query)) return nullptr;
  TnxSqlCondExp* condition = query->WholeCondition();
  if (condition != nullptr && !CanJoinConditions(context, select, *condition)) return nullptr;
  // A subquery may run for each row around it. If the view is copied, that is done only once.
  const bool is_table = query->OnlyTable() != nullptr && condition == nullptr;
  return select.IsSubqueryOperand() && !is_table && !IsSearched(select, item, *query) ? nullptr
                                                                                      : query;
}

using Restriction = FromParts::Restriction;
using Restrictions = FromParts::Restrictions;
using Tables = std::vector<TnxSqlTableRef*>;

bool HasTable(const Tables& tables, const TnxSqlFieldProxy* column) {
  return column != nullptr && std::ranges::any_of(tables, [&](const TnxSqlTableRef* one) {
           return &one->Table() == &column->Table();
         });
}

void Append(auto& list, const auto& more) { list.insert(list.end(), more.begin(), more.end()); }

void Append(FromParts& parts, const FromParts& more) {
  Append(parts.sources, more.sources);
  Append(parts.conditions, more.conditions);
  Append(parts.outer, more.outer);
}

// Takes one FROM item apart.
class Parting {
 public:
  // With `joins`, also takes joins apart.
  Parting(TnxSqlContext& context, const TnxSqlSELECT& select, bool joins)
      : context_(context), readers_({&select}), joins_(joins) {}

  FromParts Part(TnxSqlTableRef& item);

  [[nodiscard]] bool HasJoin() const {
    return std::ranges::any_of(opened_, [](const Opened& one) { return one.join != nullptr; });
  }
  // The column of a part from which a column of the item, or of one inside it, comes.
  [[nodiscard]] TnxSqlFieldProxy* SourceOf(TnxSqlFieldProxy* column) const;
  // The same for a name in the SELECT; null for anything but a column of the item.
  [[nodiscard]] const TnxSqlFieldProxy* SourceOf(TnxSqlTableRef& item,
                                                 TnxSqlSimpleExpression& side) const;
  // Replaces the columns of the item and of those inside it by columns of the parts.
  void ShowParts(TnxSqlTableRef& item) const;

 private:
  // A query or join whose result isn't needed.
  struct Opened {
    const TnxSqlTableProxy* result;
    const TnxSqlSELECT* query;
    const TnxSqlJoinTableExp* join;
  };

  std::optional<FromParts> PartJoin(TnxSqlJoinTableExp& join);
  bool AddOuterJoin(TnxSqlJoinTableExp& join, const FromParts& missing, FromParts& parts);
  bool NeedsRowOf(const Restrictions& conditions, const Tables& tables) const;
  bool Names(const Restrictions& conditions, const Tables& tables) const;

  TnxSqlContext& context_;
  std::vector<const TnxSqlSELECT*> readers_;  // the SELECT, and the queries that are merged into it
  const bool joins_;
  std::vector<Opened> opened_;
};

FromParts Parting::Part(TnxSqlTableRef& item) {
  if (TnxSqlSELECT* query = FindMergeableQuery(context_, readers_, item)) {
    opened_.push_back({&item.Table(), query, nullptr});
    readers_.push_back(query);
    FromParts parts;
    for (TnxSqlTableRef* source : query->Sources()) Append(parts, Part(*source));
    for (const auto& [tables, on] : query->OuterSources())
      parts.outer.push_back({tables, {{on, nullptr}}});
    if (query->WholeCondition() != nullptr)
      parts.conditions.push_back({query->WholeCondition(), query});
    return parts;
  }
  if (TnxSqlJoinTableExp* join = joins_ ? item.Join() : nullptr) {
    const size_t before = opened_.size();
    opened_.push_back({&item.Table(), nullptr, join});
    if (auto parts = PartJoin(*join)) return *std::move(parts);
    opened_.resize(before);
  }
  return {.sources = {&item}};
}

std::optional<FromParts> Parting::PartJoin(TnxSqlJoinTableExp& join) {
  using Kind = TnxSqlJoinTableExp::Kind;
  if (join.natural || join.using_list || join.kind == Kind::kFull) return std::nullopt;
  if (join.kind == Kind::kLeft || join.kind == Kind::kRight) {
    const bool left = join.kind == Kind::kLeft;
    FromParts parts = Part(left ? *join.left : *join.right);
    TnxSqlTableRef& side = left ? *join.right : *join.left;
    const size_t before = opened_.size();
    if (AddOuterJoin(join, Part(side), parts)) return parts;
    opened_.resize(before);
    parts.outer.push_back({{&side}, {{&*join.on, &join}}});
    return parts;
  }
  FromParts parts = Part(*join.left);
  Append(parts, Part(*join.right));
  if (!join.on) return parts;
  if (join.on->terms.Count() > 1) return std::nullopt;
  parts.conditions.push_back({&*join.on, &join});
  return parts;
}

// In "a LEFT JOIN (b LEFT JOIN c ON q) ON p", the table c can also be joined after b, if q refuses
// the missing rows of b. If p refuses the missing rows of c, then b and c are joined by an inner
// join. Returns false if neither holds.
bool Parting::AddOuterJoin(TnxSqlJoinTableExp& join, const FromParts& missing, FromParts& parts) {
  FromParts::Outer whole = {missing.sources, missing.conditions};
  whole.on.push_back({&*join.on, &join});
  std::vector<FromParts::Outer> later = missing.outer;
  for (size_t i = later.size(); i-- > 0;) {
    if (NeedsRowOf(whole.on, later[i].tables)) {
      Append(whole.tables, later[i].tables);
      Append(whole.on, later[i].on);
      later.erase(later.begin() + static_cast<ptrdiff_t>(i));
    } else if (Names(whole.on, later[i].tables)) {
      return false;
    }
  }
  const auto has_or = [](const Restriction& one) { return one.condition->terms.Count() > 1; };
  if (whole.tables.size() > 1 && std::ranges::any_of(whole.on, has_or)) return false;
  Tables before = whole.tables;
  parts.outer.push_back(std::move(whole));
  for (FromParts::Outer& one : later) {
    if (!NeedsRowOf(one.on, before)) return parts.outer.pop_back(), false;
    Append(before, one.tables);
  }
  Append(parts.outer, later);
  return true;
}

bool Parting::NeedsRowOf(const Restrictions& conditions, const Tables& tables) const {
  return std::ranges::any_of(conditions, [&](const Restriction& one) {
    return NeedsRow(*one.condition, [&](TnxSqlSimpleExpression& side) {
      return HasTable(tables, SourceOf(side.GetFieldProxy(context_)));
    });
  });
}

bool Parting::Names(const Restrictions& conditions, const Tables& tables) const {
  bool found = false;
  for (const Restriction& one : conditions) {
    const_cast<TnxSqlCondExp*>(one.condition)->ForEach<TnxSqlFieldRef>([&](TnxSqlFieldRef& name) {
      found = found || (!name.IsAllColumns() && HasTable(tables, SourceOf(name.Column(context_))));
    });
  }
  return found;
}

TnxSqlFieldProxy* Parting::SourceOf(TnxSqlFieldProxy* column) const {
  while (column != nullptr) {
    const auto opened = std::ranges::find(opened_, &column->Table(), &Opened::result);
    if (opened == opened_.end()) break;
    const auto number = static_cast<size_t>(column->Number());
    column =
        opened->join != nullptr ? opened->join->SourceOf(number) : opened->query->SourceOf(number);
  }
  return column;
}

const TnxSqlFieldProxy* Parting::SourceOf(TnxSqlTableRef& item,
                                          TnxSqlSimpleExpression& side) const {
  const TnxSqlFieldRef* name = PlainName(side);
  if (name == nullptr) return nullptr;
  const auto column = std::ranges::find_if(item.Columns(), [&](const FromColumn& one) {
    return one.Is(name->table.Text(), name->name.Text());
  });
  return column != item.Columns().end() ? SourceOf(column->field) : nullptr;
}

void Parting::ShowParts(TnxSqlTableRef& item) const {
  // It isn't known which columns of a join inside another one will be named.
  const bool reads_all = HasJoin() && item.Join() != nullptr &&
                         std::ranges::count(opened_, &item.Table(), &Opened::result) == 0;
  for (FromColumn& column : item.Columns()) {
    column.field = SourceOf(column.field);
    column.used |= reads_all;
  }
  if (TnxSqlJoinTableExp* join = item.Join()) {
    ShowParts(*join->left);
    ShowParts(*join->right);
  }
  if (auto* query = dynamic_cast<TnxSqlSELECT*>(item.Query())) {
    for (const auto& inner : query->from->items) ShowParts(*inner);
  }
}

// True if the factor finds few rows, because its column begins an index of one of the tables.
bool IsSearch(const TnxSqlCondFactor& factor, const Tables& tables,
              FunctionRef<const TnxSqlFieldProxy*(TnxSqlSimpleExpression&)> source_of) {
  const auto has_index = [&](TnxSqlSimpleExpression& side) {
    const TnxSqlFieldProxy* column = source_of(side);
    return HasTable(tables, column) && !GetIndexNamesForColumn(*column, {}).empty();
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

// True if the SELECT wants few rows of the item's joins, or if copying them would cost more for
// another reason: an OR in an ON, a condition that makes an outer join an inner one, or a name from
// outside, for which the join would be copied again and again.
bool PaysToPartJoins(TnxSqlContext& context, const TnxSqlSELECT& select, TnxSqlTableRef& item,
                     const FromParts& parts, const Parting& parting) {
  const auto source_of = [&](TnxSqlSimpleExpression& side) { return parting.SourceOf(item, side); };
  const auto is_system = [](const TnxSqlTableRef* table) { return table->Table().IsSystemTable(); };
  const auto has_system = [&](const FromParts::Outer& outer) {
    return std::ranges::any_of(outer.tables, is_system);
  };
  if (std::ranges::any_of(parts.sources, is_system) || std::ranges::any_of(parts.outer, has_system))
    return false;

  const auto is_search = [&](const auto& factor) {
    return IsSearch(*factor, parts.sources, source_of);
  };
  const auto searches = [&](const auto& term) {
    return std::ranges::any_of(term->factors, is_search);
  };
  const bool wants_first = select.top_count.IsWritten() && !select.top_percent &&
                           !select.distinct && !select.IsGrouped();
  if (wants_first || (select.where && std::ranges::all_of(select.where->terms, searches)))
    return true;

  const auto has_or = [](const Restriction& one) { return one.condition->terms.Count() > 1; };
  const auto is_inner = [&](const FromParts::Outer& outer) {
    return select.where && NeedsRow(*select.where, [&](TnxSqlSimpleExpression& side) {
             return HasTable(outer.tables, source_of(side));
           });
  };
  return std::ranges::any_of(parts.outer,
                             [&](const FromParts::Outer& outer) {
                               return std::ranges::any_of(outer.on, has_or) || is_inner(outer);
                             }) ||
         (item.Join() != nullptr && item.Join()->IsCorrelated(context));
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

FromParts TakeApart(TnxSqlContext& context, const TnxSqlSELECT& select, TnxSqlTableRef& item) {
  TnxSqlNode& whole = const_cast<TnxSqlSELECT&>(select);
  // UPDATE and DELETE change rows while they run. A view must show them the rows as they were.
  if (!context.optimize || item.Query() == nullptr ||
      select.IsInside({"TnxSqlUPDATE", "TnxSqlDELETE"}) || Has<TnxSqlCPContains>(whole) ||
      CallsUnsteadyFunction(context, whole))
    return {.sources = {&item}};
  std::optional<Parting> parting(std::in_place, context, select, /*joins=*/true);
  FromParts parts = parting->Part(item);
  if (parting->HasJoin() && !PaysToPartJoins(context, select, item, parts, *parting)) {
    parting.emplace(context, select, /*joins=*/false);
    parts = parting->Part(item);
  }
  parting->ShowParts(item);
  return parts;
}

}  // namespace nx
