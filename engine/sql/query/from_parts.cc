#include "engine/sql/query/from_parts.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "engine/base/function_ref.h"
#include "engine/sql/condition/comparison.h"
#include "engine/sql/condition/contains_predicate.h"
#include "engine/sql/plan/access/costs.h"
#include "engine/sql/plan/access/row_filter.h"
#include "engine/sql/plan/choice/table_filters.h"
#include "engine/sql/query/few_rows.h"
#include "engine/sql/query/join.h"
#include "engine/sql/query/merging.h"
#include "engine/sql/query/rewriting.h"
#include "engine/sql/query/row_writer.h"
#include "engine/sql/query/select.h"
#include "engine/sql/table/table_indices.h"
#include "engine/sql/table/table_proxy.h"

namespace nx {
namespace {

using Restriction = FromParts::Restriction;
using Restrictions = FromParts::Restrictions;
using Tables = std::vector<TnxSqlTableRef*>;

void Append(auto& list, const auto& more) { list.insert(list.end(), more.begin(), more.end()); }

void Append(FromParts& parts, const FromParts& more) {
  Append(parts.tables, more.tables);
  Append(parts.conditions, more.conditions);
  Append(parts.outer, more.outer);
}

// Takes one FROM item apart.
class Parting {
 public:
  // With `joins`, also takes joins apart. The condition of the SELECT has so many `terms` by now.
  Parting(TnxSqlContext& context, const TnxSqlSELECT& select, TnxSqlTableRef& whole, size_t terms,
          bool joins)
      : context_(context), readers_({&select}), whole_(whole), terms_(terms), joins_(joins) {}

  FromParts Part() { return Part(whole_); }

  [[nodiscard]] bool HasJoin() const {
    return std::ranges::any_of(opened_, [](const Opened& one) { return one.join != nullptr; });
  }
  [[nodiscard]] std::vector<const TnxSqlSELECT*> Merged() const {
    return {readers_.begin() + 1, readers_.end()};
  }
  // The column of a part from which a column of the item, or of one inside it, comes.
  [[nodiscard]] TnxSqlFieldProxy* SourceOf(TnxSqlFieldProxy* column) const;
  // The column of a part that a name in the SELECT means; null if it is no column of the item.
  [[nodiscard]] TnxSqlFieldProxy* SourceOfName(const TnxSqlFieldRef& name) const;
  // True if the WHERE refuses the missing rows of these tables.
  [[nodiscard]] bool WhereNeedsRowOf(const Tables& tables) const;
  [[nodiscard]] bool Names(TnxSqlNode& tree, const Tables& tables) const;
  // True if the tree names columns of these tables, and of no others.
  [[nodiscard]] bool IsValueOf(TnxSqlNode& tree, const Tables& tables) const;
  // Replaces the columns of the item and of those inside it by columns of the parts.
  void ShowParts() const { ShowParts(whole_); }

 private:
  // A query or join whose result isn't needed.
  struct Opened {
    const TnxSqlTableProxy* result;
    const TnxSqlSELECT* query;
    const TnxSqlJoinTableExp* join;
  };

  FromParts Part(TnxSqlTableRef& item);
  std::optional<FromParts> PartJoin(TnxSqlJoinTableExp& join);
  // For an inner join whose ON has an OR.
  bool MayMultiplyOut(TnxSqlJoinTableExp& join, const FromParts& parts);
  void AddCondition(const TnxSqlCondExp& condition, TnxSqlNode& scope, FromParts& parts);
  [[nodiscard]] TnxSqlJoinTableExp::Kind KindOf(TnxSqlJoinTableExp& join) const;
  bool AddOuterJoin(TnxSqlJoinTableExp& join, const FromParts& missing, FromParts& parts);
  bool NeedsRowOf(const Restrictions& conditions, const Tables& tables) const;
  void ShowParts(TnxSqlTableRef& item) const;

  TnxSqlContext& context_;
  std::vector<const TnxSqlSELECT*> readers_;  // the SELECT, and the queries that are merged into it
  TnxSqlTableRef& whole_;
  size_t terms_;
  const bool joins_;
  std::vector<Opened> opened_;
};

FromParts Parting::Part(TnxSqlTableRef& item) {
  if (TnxSqlSELECT* query = FindMergeableQuery(context_, readers_, item, terms_)) {
    opened_.push_back({&item.Table(), query, nullptr});
    readers_.push_back(query);
    const SourceRows& sources = query->Sources();
    Append(readers_, sources.MergedQueries());
    FromParts parts;
    for (TnxSqlTableRef* table : sources.Tables()) Append(parts, Part(*table));
    for (const FromParts::Outer& outer : sources.OuterJoins())
      parts.outer.push_back({outer.tables, {{outer.condition, query}}, nullptr, outer.inner});
    if (sources.WholeCondition() != nullptr) AddCondition(*sources.WholeCondition(), *query, parts);
    return parts;
  }
  if (TnxSqlJoinTableExp* join = joins_ ? item.Join() : nullptr) {
    const size_t before = opened_.size();
    opened_.push_back({&item.Table(), nullptr, join});
    if (auto parts = PartJoin(*join)) return *std::move(parts);
    opened_.resize(before);
  }
  return {.tables = {&item}};
}

std::optional<FromParts> Parting::PartJoin(TnxSqlJoinTableExp& join) {
  using enum TnxSqlJoinTableExp::Kind;
  const auto kind = KindOf(join);
  if (join.natural || join.using_list || kind == kFull) return std::nullopt;
  if (kind == kLeft || kind == kRight) {
    const bool left = kind == kLeft;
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
  if (join.on->terms.Count() > 1 && !MayMultiplyOut(join, parts)) return std::nullopt;
  AddCondition(*join.on, join, parts);
  return parts;
}

// False if only a missing row tells whether the ON holds, since all of the ON would have to wait
// for the outer join. Nothing would connect "a" and "c" before:
//
//   a LEFT JOIN b ON b.x = a.x JOIN c ON c.id = COALESCE(b.y, 0) OR c.id = a.z
bool Parting::MayMultiplyOut(TnxSqlJoinTableExp& join, const FromParts& parts) {
  return CanJoinConditions(context_, terms_, *join.on) &&
         std::ranges::all_of(parts.outer, [&](const FromParts::Outer& outer) {
           return !Names(*join.on, outer.tables) || NeedsRowOf({{&*join.on, &join}}, outer.tables);
         });
}

void Parting::AddCondition(const TnxSqlCondExp& condition, TnxSqlNode& scope, FromParts& parts) {
  terms_ *= condition.terms.Count();
  parts.conditions.push_back({&condition, &scope});
}

// A FULL JOIN is a LEFT JOIN if the WHERE refuses the missing rows of its left side.
TnxSqlJoinTableExp::Kind Parting::KindOf(TnxSqlJoinTableExp& join) const {
  using enum TnxSqlJoinTableExp::Kind;
  if (join.kind != kFull) return join.kind;
  return WhereNeedsRowOf({&*join.left}) ? kLeft : WhereNeedsRowOf({&*join.right}) ? kRight : kFull;
}

// In "a LEFT JOIN (b LEFT JOIN c ON q) ON p", the table c can also be joined after b, if q refuses
// the missing rows of b. If p refuses the missing rows of c, then b and c are joined by an inner
// join. Returns false if neither holds.
bool Parting::AddOuterJoin(TnxSqlJoinTableExp& join, const FromParts& missing, FromParts& parts) {
  FromParts::Outer whole = {missing.tables, missing.conditions};
  whole.on.push_back({&*join.on, &join});
  std::vector<FromParts::Outer> later = missing.outer;
  const auto may_fail = [](const Restriction& one) {
    return const_cast<TnxSqlCondExp*>(one.condition)->MayFail();
  };
  const auto names = [&](const Restrictions& conditions, const Tables& tables) {
    return std::ranges::any_of(conditions, [&](const Restriction& one) {
      return Names(*const_cast<TnxSqlCondExp*>(one.condition), tables);
    });
  };
  for (size_t i = later.size(); i-- > 0;) {
    if (later[i].inner || NeedsRowOf(whole.on, later[i].tables)) {
      // Nothing tells which of the conditions keeps rows away from the others.
      if (std::ranges::any_of(whole.on, may_fail) && std::ranges::any_of(later[i].on, may_fail))
        return false;
      Append(whole.tables, later[i].tables);
      Append(whole.on, later[i].on);
      later.erase(later.begin() + static_cast<ptrdiff_t>(i));
    } else if (names(whole.on, later[i].tables)) {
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
  const auto is_column = [&](TnxSqlFieldRef& name) {
    return HasTable(tables, SourceOf(name.Column(context_)));
  };
  const auto is_null = [&](TnxSqlExprNode& side) { return IsNullWith(side, is_column); };
  return std::ranges::any_of(
      conditions, [&](const Restriction& one) { return NeedsRow(*one.condition, is_null); });
}

bool Parting::Names(TnxSqlNode& tree, const Tables& tables) const {
  bool found = false;
  tree.ForEach<TnxSqlFieldRef>([&](TnxSqlFieldRef& name) {
    found = found || (!name.IsAllColumns() && HasTable(tables, SourceOf(name.Column(context_))));
  });
  return found;
}

bool Parting::IsValueOf(TnxSqlNode& tree, const Tables& tables) const {
  if (HoldsQuery(tree)) return false;
  bool all = true;
  tree.ForEach<TnxSqlFieldRef>([&](TnxSqlFieldRef& name) {
    TnxSqlFieldProxy* column = name.Column(context_);
    all = all && (column == nullptr || HasTable(tables, SourceOf(column)));
  });
  return all && Names(tree, tables);
}

TnxSqlFieldProxy* Parting::SourceOf(TnxSqlFieldProxy* column) const {
  while (column != nullptr) {
    const auto opened = std::ranges::find(opened_, &column->Table(), &Opened::result);
    if (opened == opened_.end()) break;
    const auto number = static_cast<size_t>(column->Number());
    column = opened->join != nullptr ? opened->join->SourceOf(number)
                                     : opened->query->SourceOf(number).field;
  }
  return column;
}

TnxSqlFieldProxy* Parting::SourceOfName(const TnxSqlFieldRef& name) const {
  const auto column = std::ranges::find_if(whole_.Columns(), [&](const FromColumn& one) {
    return one.Is(name.table.Text(), name.name.Text());
  });
  return column != whole_.Columns().end() ? SourceOf(column->field) : nullptr;
}

bool Parting::WhereNeedsRowOf(const Tables& tables) const {
  const auto& where = readers_.front()->where;
  const auto is_column = [&](TnxSqlFieldRef& name) { return HasTable(tables, SourceOfName(name)); };
  const auto is_null = [&](TnxSqlExprNode& side) { return IsNullWith(side, is_column); };
  return where && NeedsRow(*where, is_null);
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
  // A query that wasn't merged has its own parts already. One that an inner query had merged before
  // isn't among those opened here, but its joins may be.
  auto* query = dynamic_cast<TnxSqlSELECT*>(item.Query());
  if (query == nullptr || std::ranges::count(readers_, query) == 0) return;
  for (const auto& inner : query->from->items) ShowParts(*inner);
}

// True if each table of the LEFT JOINs has an equality for which `finds` holds.
bool EachOuterTableHas(const FromParts& parts,
                       FunctionRef<bool(TnxSqlTableRef&, const TnxSqlCPSimple&)> finds) {
  const auto has_equality = [&](TnxSqlTableRef& table, const Restriction& one) {
    return one.condition->terms.Count() == 1 &&
           std::ranges::any_of(one.condition->terms[0].factors, [&](const auto& factor) {
             const TnxSqlCPSimple* comparison = factor->negated ? nullptr : factor->Comparison();
             return comparison != nullptr && comparison->operation == SqlOperator::kEqual &&
                    finds(table, *comparison);
           });
  };
  return std::ranges::all_of(parts.outer, [&](const FromParts::Outer& outer) {
    return std::ranges::all_of(outer.tables, [&](TnxSqlTableRef* table) {
      return std::ranges::any_of(outer.on,
                                 [&](const auto& one) { return has_equality(*table, one); });
    });
  });
}

// True if the rows of each LEFT JOIN are found by an equality with one of its columns: by an index,
// or by a hash of the whole table. Only a hash join can hash the other side, which may cost far
// less:
//
//   SELECT ... FROM a LEFT JOIN large ON large.without_index = a.x WHERE a.y > 3
bool FindsPartnersCheaply(TnxSqlContext& context, const FromParts& parts, const Parting& parting) {
  uint32_t largest = 0;
  for (const TnxSqlTableRef* table : parts.tables)
    largest = std::max(largest, table->Table().GetRecordCount(/*estimate=*/true));
  return EachOuterTableHas(parts, [&](TnxSqlTableRef& table, const TnxSqlCPSimple& equality) {
    const auto is_key = [&](TnxSqlSimpleExpression& side) {
      const TnxSqlFieldProxy* column = parting.SourceOf(side.GetFieldProxy(context));
      return HasTable({&table}, column) &&
             (!IsFarCheaper(CostOfKeeping(largest),
                            CostOfKeeping(table.Table().GetRecordCount(/*estimate=*/true))) ||
              !GetIndexNamesForColumn(*column, {}).empty());
    };
    return is_key(*equality.left) || is_key(*equality.right);
  });
}

// True if a hash of the whole table finds the rows of each LEFT JOIN.
bool FindsPartnersByHash(const FromParts& parts, const Parting& parting) {
  return EachOuterTableHas(parts, [&](TnxSqlTableRef& table, const TnxSqlCPSimple& equality) {
    const auto is_key = [&](TnxSqlSimpleExpression& side, TnxSqlSimpleExpression& other) {
      return parting.IsValueOf(side, {&table}) && !parting.Names(other, {&table});
    };
    return is_key(*equality.left, *equality.right) || is_key(*equality.right, *equality.left);
  });
}

// True if a join that is copied has rows that the SELECT leaves out only later: by its other FROM
// items, or by a condition that the copy can't test on one of its tables, such as "a.x + 0 = 3".
bool LeavesOutRowsOfCopy(TnxSqlContext& context, const TnxSqlSELECT& select,
                         const Parting& parting) {
  const auto is_steady = [&](TnxSqlNode& node) {
    bool names_column = false;
    node.ForEach<TnxSqlFieldRef>([&](TnxSqlFieldRef& name) {
      names_column = names_column || parting.SourceOfName(name) != nullptr;
    });
    return !names_column;
  };
  const auto is_tested_by_copy = [&](const auto& factor) {
    TnxSqlSimpleExpression* operand = OperandOfFilter(context, *factor, is_steady);
    return is_steady(*factor) || (operand != nullptr && PlainName(*operand) != nullptr);
  };
  return select.from->items.Count() > 1 ||
         (select.where &&
          (select.where->terms.Count() > 1 ||
           !std::ranges::all_of(select.where->terms[0].factors, is_tested_by_copy)));
}

bool HasSystemTable(const FromParts& parts) {
  const auto is_system = [](const TnxSqlTableRef* table) { return table->Table().IsSystemTable(); };
  return std::ranges::any_of(parts.tables, is_system) ||
         std::ranges::any_of(parts.outer, [&](const FromParts::Outer& outer) {
           return std::ranges::any_of(outer.tables, is_system);
         });
}

// True if the SELECT wants the first rows that are found, as with TOP.
bool WantsFirstRows(const TnxSqlSELECT& select) {
  return AsksOnceForRow(select) || (select.top_count.IsWritten() && !select.top_percent &&
                                    !select.distinct && !select.IsGrouped());
}

// True if an index finds the rows that pass this condition, which may be the WHERE of a view.
bool IsSearchedBy(TnxSqlContext& context, const Tables& tables, const TnxSqlCondExp& condition) {
  const auto searches = [&](const auto& factor) {
    return std::ranges::any_of(tables, [&](const TnxSqlTableRef* table) {
      return RestrictsTable(context, *factor, table->Table()) &&
             FindsByIndex(context, *factor, table->Table());
    });
  };
  return std::ranges::all_of(condition.terms, [&](const auto& term) {
    return std::ranges::any_of(term->factors, searches);
  });
}

// True if it costs less to search the partners of each row than to copy the rows of the joins, or
// if some needn't be made at all, since DISTINCT would only drop what they repeat.
bool PaysToPartJoins(TnxSqlContext& context, const TnxSqlSELECT& select, TnxSqlTableRef& item,
                     const FromParts& parts, const Parting& parting) {
  if (HasSystemTable(parts)) return false;
  if (WantsFirstRows(select)) return true;
  const auto source_column = [&](TnxSqlSimpleExpression& side) {
    const TnxSqlFieldRef* name = PlainName(side);
    TnxSqlFieldProxy* column = name != nullptr ? parting.SourceOfName(*name) : nullptr;
    return HasTable(parts.tables, column) ? column : nullptr;
  };
  const auto is_searched_by = [&](const Restriction& one) {
    return IsSearchedBy(context, parts.tables, *one.condition);
  };
  if ((select.where && WantsFewRows(context, *select.where, source_column)) ||
      std::ranges::any_of(parts.conditions, is_searched_by) ||
      FindsPartnersCheaply(context, parts, parting) ||
      ((select.distinct || LeavesOutRowsOfCopy(context, select, parting)) &&
       FindsPartnersByHash(parts, parting)))
    return true;

  // With an OR in its ON, a join is copied by plain loops. If the WHERE refuses the missing rows,
  // as in "a LEFT JOIN b ON p WHERE b.x > 3", the parts may be joined in any order.
  const auto has_or = [](const Restriction& one) { return one.condition->terms.Count() > 1; };
  const auto is_costly_to_copy = [&](const FromParts::Outer& outer) {
    return std::ranges::any_of(outer.on, has_or) || parting.WhereNeedsRowOf(outer.tables);
  };
  if (std::ranges::any_of(parts.outer, is_costly_to_copy)) return true;
  // If a join names the row around its query, it would be copied again for each such row.
  return item.Join() != nullptr && item.Join()->IsCorrelated(context);
}

}  // namespace

bool HasTable(const std::vector<TnxSqlTableRef*>& tables, const TnxSqlFieldProxy* column) {
  return column != nullptr && std::ranges::any_of(tables, [&](const TnxSqlTableRef* one) {
           return &one->Table() == &column->Table();
         });
}

void TakeApart(TnxSqlContext& context, const TnxSqlSELECT& select, TnxSqlTableRef& item,
               FromParts& parts) {
  TnxSqlNode& whole = const_cast<TnxSqlSELECT&>(select);
  // UPDATE and DELETE change rows while they run. A view must show them the rows as they were.
  if (!context.optimize || item.Query() == nullptr ||
      select.IsInside({"TnxSqlUPDATE", "TnxSqlDELETE"}) || whole.Holds<TnxSqlCPContains>() ||
      CallsUnsteadyFunction(context, whole)) {
    parts.tables.push_back(&item);
    return;
  }
  size_t terms = select.where ? select.where->terms.Count() : 1;
  for (const Restriction& one : parts.conditions) terms *= one.condition->terms.Count();
  std::optional<Parting> parting(std::in_place, context, select, item, terms, /*joins=*/true);
  FromParts own = parting->Part();
  if (parting->HasJoin() && !PaysToPartJoins(context, select, item, own, *parting)) {
    parting.emplace(context, select, item, terms, /*joins=*/false);
    own = parting->Part();
  }
  parting->ShowParts();
  Append(parts, own);
  Append(parts.merged, parting->Merged());
}

}  // namespace nx
