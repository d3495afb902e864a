#include "engine/sql/plan/choice/relation_search.h"

#include <algorithm>

#include "engine/base/thread/thread_context.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/plan/access/costs.h"
#include "engine/sql/plan/access/row_range.h"
#include "engine/sql/plan/choice/planner_log.h"
#include "engine/sql/table/active_index.h"
#include "engine/sql/table/table_proxy.h"

namespace nx {
namespace {

using Key = JoinTerm::Key;
using Keys = JoinTerm::Keys;
using Found = RelationSearch::Found;

// True if an IN may take part in a relation of several segments, since it has few values.
bool ListsFewValues(const Key& key) {
  constexpr size_t kFewValues = 8;
  const auto* list = dynamic_cast<TnxSqlSimpleExpressionList*>(key.argument);
  return list != nullptr && list->items.Count() <= kFewValues;
}

// One segment may have an IN, as in "class = 7 AND kind IN (1, 2)", unless an outer row gives the
// other values: a hash can't find the partners of many rows then.
TnxSqlKeyRelation BuildRelation(const Keys& keys, const Key& first, const IndexInfo& index,
                                RelationSearch::FollowTest may_follow) {
  const auto find_next = [&](int32_t field, const KeyFactor& taken) {
    const auto found = std::ranges::find_if(keys, [&](const Key& key) {
      return key.column->Number() == field && key.factor != taken.factor && may_follow(first, key);
    });
    return found == keys.end() ? nullptr : &*found;
  };
  TnxSqlKeyRelation relation(index);
  relation.segments.push_back({first});
  bool has_list = first.operation == SqlOperator::kIn;
  bool names_outer_row = first.NamesOuterRow();
  while (relation.segments.back().primary.IsEquality()) {
    if (relation.segments.size() == index.segments.size()) return relation;
    const TnxSqlIndexSegmentInfo& segment = index.segments[relation.segments.size()];
    const Key* next = find_next(segment.field, first);
    if (next == nullptr || (!next->same_case && !segment.ignore_case)) return relation;
    const bool lists = next->operation == SqlOperator::kIn;
    if (lists && (has_list || !ListsFewValues(*next))) return relation;
    has_list |= lists;
    names_outer_row |= next->NamesOuterRow();
    if (has_list && names_outer_row) return relation;
    relation.segments.push_back({*next});
  }
  TnxSqlKeyRelationSegmentData& last = relation.segments.back();
  if (const Key* other = find_next(last.primary.column->Number(), last.primary))
    last.secondary = *other;
  return relation;
}

// True if the column lies between two values of the same outer row, as in "b.day BETWEEN a.day AND
// a.day + 3".
bool IsBetweenOuterValues(const Keys& keys, const Key& bound) {
  return std::ranges::any_of(keys, [&](const Key& other) {
    return other.column == bound.column && other.source->tables == bound.source->tables &&
           ((bound.IsLowBound() && other.IsHighBound()) ||
            (bound.IsHighBound() && other.IsLowBound()));
  });
}

struct Verdict {
  bool fresh_wins;
  std::string_view rule;
};

bool SameKey(const KeyFactor& a, const KeyFactor& b) {
  return a.column == b.column && a.operation == b.operation && a.same_case == b.same_case &&
         a.matches_null == b.matches_null && a.argument->Equals(*b.argument);
}

// Compares the segments that both relations have.
bool BeginAlike(const TnxSqlKeyRelation& a, const TnxSqlKeyRelation& b) {
  for (size_t i = 0; i < std::min(a.segments.size(), b.segments.size()); ++i) {
    const auto& [primary, secondary] = a.segments[i];
    const TnxSqlKeyRelationSegmentData& other = b.segments[i];
    if (!SameKey(primary, other.primary) || secondary.has_value() != other.secondary.has_value() ||
        (secondary && !SameKey(*secondary, *other.secondary)) ||
        a.key[i].ascending != b.key[i].ascending || a.key[i].ignore_case != b.key[i].ignore_case)
      return false;
  }
  return true;
}

bool StartsWithFixedValues(TnxSqlContext& context, const Key& first) {
  if (first.NamesOther()) return false;
  TnxSqlNode& argument = *first.argument;
  if (auto* expression = dynamic_cast<TnxSqlSimpleExpression*>(&argument))
    return expression->IsConstant(context) || expression->IsParameter();
  // A query behind IN doesn't depend on outer rows.
  auto* list = dynamic_cast<TnxSqlSimpleExpressionList*>(&argument);
  return list == nullptr || std::ranges::all_of(list->items, [&](const auto& item) {
           return item->IsConstant(context) || item->IsParameter();
         });
}

Verdict Compare(TnxSqlContext& context, const Found& new_one, const Found& old_one) {
  const TnxSqlKeyRelation& fresh = *new_one.relation;
  const TnxSqlKeyRelation& current = *old_one.relation;
  const bool same_depth = fresh.segments.size() == current.segments.size();
  const Verdict by_depth = fresh.segments.size() > current.segments.size()
                               ? Verdict{true, "new is deeper"}
                               : Verdict{false, "old is deeper"};
  if (new_one.first->source->tables == old_one.first->source->tables && BeginAlike(fresh, current))
    return same_depth ? Verdict{true, "old and new are same, chose new."} : by_depth;

  const bool closed = fresh.LastSegmentIsClosed();
  if (closed != current.LastSegmentIsClosed())
    return {closed, closed ? "new is closed" : "old is closed"};
  // Also of two open ranges: "kind = 3 AND day < ?" finds fewer rows than "day < ?".
  if (fresh.EqualKeyDepth() != current.EqualKeyDepth()) {
    const bool deeper = fresh.EqualKeyDepth() > current.EqualKeyDepth();
    return {deeper, deeper ? "new has deeper equal depth" : "old has deeper equal depth"};
  }
  if (closed && !same_depth) return by_depth;

  const bool equality = fresh.LastSegmentIsEquality();
  if (equality != current.LastSegmentIsEquality())
    return {equality, equality ? "new is unique value" : "new is not unique value but best is"};
  const bool fixed = StartsWithFixedValues(context, *new_one.first);
  if (fixed != StartsWithFixedValues(context, *old_one.first))
    return {!fixed, fixed ? "new is literal" : "old is literal"};
  if (fresh.unique != current.unique)
    return {fresh.unique,
            fresh.unique ? "new is unique relation key" : "old is unique relation key"};
  return {false, "relations have similar properties"};
}

// Why the new relation is better; empty if it isn't.
std::string_view Advantage(const TnxSqlKeyRelation& fresh, const TnxSqlKeyRelation& current) {
  const bool closed = fresh.LastSegmentIsClosed();
  if (fresh.LastSegmentIsEquality() && !current.LastSegmentIsEquality()) return "New key is unique";
  if (closed && !current.LastSegmentIsClosed()) return "New key is a closed interval";
  if (closed && fresh.EqualKeyDepth() > current.EqualKeyDepth())
    return "New key has more equal segments";
  if (closed && fresh.segments.size() > current.segments.size()) return "New key has more segments";
  return fresh.unique && !current.unique ? "New key is unique" : "";
}

bool FindsOneRow(const TnxSqlKeyRelation& relation) {
  // A unique index may still have many NULLs.
  return relation.unique && relation.FindsEqualKeys() &&
         std::ranges::none_of(relation.segments,
                              [](const auto& segment) { return segment.primary.matches_null; });
}

// Whether the new relation is to replace the current one, by the rules that look at the index only.
// Tells the log the reason.
bool IsBetterKeyRelation(PlanRun& run, const Found& fresh, const Found& current) {
  const Verdict verdict = Compare(run.context, fresh, current);
  run.log.LogVerbose("{}", verdict.rule);
  if (!verdict.fresh_wins) return false;
  run.log.LogVerbose("New best key relation");
  if (const std::string_view advantage = Advantage(*fresh.relation, *current.relation);
      !advantage.empty())
    run.log.LogVerbose("{} TRUE", advantage);
  return true;
}

}  // namespace

Found RelationSearch::Find(const JoinTerm::Table& table, BeginTest may_begin,
                           FollowTest may_follow) {
  CheckThreadTimeout();
  Found best;
  // The partners by an equality are found by a hash without an index. That beats the index for
  // "a.id < b.id" beside it, but maybe not one for a range with two ends
  // (InnerPlan::Way::kCompare).
  const auto loses_to_hash = [&](const Key& key) {
    return !table.hashed.empty() && key.NamesOuterRow() && !key.IsEquality() &&
           !IsBetweenOuterValues(table.keys, key);
  };
  for (const Key& key : table.keys) {
    if (loses_to_hash(key) || !may_begin(key)) continue;
    const std::vector<const IndexInfo*> indices = automatic_.Serving(key);
    LogKeyFactor(run_.log, key, indices);
    if (!indices.empty()) ++best.count;
    for (const IndexInfo* index : indices) {
      // Only a unique index can replace one that finds a single row.
      if (index->dups == TnxIndexDups::idAll && !run_.log.Verbose() && best.relation &&
          best.first != &key && FindsOneRow(*best.relation))
        continue;
      Found fresh{BuildRelation(table.keys, key, *index, may_follow), &key, best.count};
      run_.log.LogVerbose("{}", best.relation ? "Comparing key relations" : "Initial key relation");
      LogRelation(run_.log, *fresh.relation);
      if (best.relation) LogRelation(run_.log, *best.relation);
      if (!best.relation || IsBetter(table, fresh, best)) best = std::move(fresh);
    }
  }
  return best;
}

// The rules for relations don't know how many rows an index finds. They would search by "m.pupil =
// p.id" even beside "m.id = 7", which finds one row. Where no other table has to be read first,
// they are also overruled if the other index finds far fewer rows:
//
//   SELECT ... FROM pupils WHERE town = 'Praha' AND born = DATE'2011-03-05'
bool RelationSearch::IsBetter(const JoinTerm::Table& table, const Found& new_one,
                              const Found& old_one) {
  const bool better = IsBetterKeyRelation(run_, new_one, old_one);
  const TnxSqlKeyRelation& fresh = *new_one.relation;
  const TnxSqlKeyRelation& current = *old_one.relation;
  const TnxSqlKeyRelation& chosen = better ? fresh : current;
  const TnxSqlKeyRelation& refused = better ? current : fresh;
  if (fresh.SourceFactor() == current.SourceFactor() || FindsOneRow(chosen)) return better;
  if (FindsOneRow(refused)) {
    run_.log.LogVerbose("{} finds one row", better ? "old" : "new");
    return !better;
  }
  if (fresh.automatic || current.automatic || table.DependsOnOther(fresh) ||
      table.DependsOnOther(current))
    return better;
  const auto cost_of = [&](const TnxSqlKeyRelation& relation) {
    return kCostOfSearch + kCostOfFoundRow * RowsFoundBy(*table.proxy, relation);
  };
  const double cost = cost_of(chosen);
  if (!IsFarCheaper(kCostOfEstimate, cost) || !IsFarCheaper(cost_of(refused), cost)) return better;
  run_.log.LogVerbose("{} finds far fewer rows", better ? "old" : "new");
  return !better;
}

double RelationSearch::RowsFoundBy(TnxSqlTableProxy& table, const TnxSqlKeyRelation& relation) {
  const auto is_steady = [&](const KeyFactor& key) {
    auto* argument = dynamic_cast<TnxSqlSimpleExpression*>(key.argument);
    return argument == nullptr || argument->GetSteadiness(run_.context) != Steadiness::kRow;
  };
  std::vector<const TnxSqlFieldProxy*> columns;
  bool steady = true;
  for (const auto& [primary, secondary] : relation.segments) {
    steady = steady && is_steady(primary) && (!secondary || is_steady(*secondary));
    if (primary.operation == SqlOperator::kEqual) columns.push_back(primary.column);
  }
  const KeepsActiveIndex keeps(table);
  if (steady) return TnxSqlRowRange(run_.context, table, relation).Estimate(run_);
  // The present value of the outer row may be an unusual one.
  SampledRows& sample = samples_.Of(table);
  double rows = table.GetRecordCount(/*estimate=*/true);
  for (const TnxSqlFieldProxy* column : columns) rows *= sample.EqualShare(*column);
  return rows;
}

}  // namespace nx
