#include "engine/sql/plan/choice/plan_choices.h"

#include <algorithm>

#include "engine/sql/plan/choice/table_filters.h"
#include "engine/sql/table/table_proxy.h"

namespace nx {
namespace {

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

bool StartsWithFixedValues(TnxSqlContext& context, const TnxSqlKeyRelation& relation) {
  TnxSqlNode& argument = *relation.segments.front().primary.argument;
  if (auto* expression = dynamic_cast<TnxSqlSimpleExpression*>(&argument))
    return expression->IsConstant(context) || expression->IsParameter();
  // A query behind IN doesn't depend on outer rows.
  auto* list = dynamic_cast<TnxSqlSimpleExpressionList*>(&argument);
  return list == nullptr || std::ranges::all_of(list->items, [&](const auto& item) {
           return item->IsConstant(context) || item->IsParameter();
         });
}

Verdict Compare(TnxSqlContext& context, const TnxSqlKeyRelation& fresh,
                const TnxSqlKeyRelation& current) {
  const bool same_depth = fresh.segments.size() == current.segments.size();
  const Verdict by_depth = fresh.segments.size() > current.segments.size()
                               ? Verdict{true, "new is deeper"}
                               : Verdict{false, "old is deeper"};
  if (BeginAlike(fresh, current))
    return same_depth ? Verdict{true, "old and new are same, chose new."} : by_depth;

  const bool closed = fresh.LastSegmentIsClosed();
  if (closed != current.LastSegmentIsClosed())
    return {closed, closed ? "new is closed" : "old is closed"};
  if (closed && fresh.EqualKeyDepth() != current.EqualKeyDepth()) {
    const bool deeper = fresh.EqualKeyDepth() > current.EqualKeyDepth();
    return {deeper, deeper ? "new has deeper equal depth" : "old has deeper equal depth"};
  }
  if (closed && !same_depth) return by_depth;

  const bool equality = fresh.LastSegmentIsEquality();
  if (equality != current.LastSegmentIsEquality())
    return {equality, equality ? "new is unique value" : "new is not unique value but best is"};
  const bool fixed = StartsWithFixedValues(context, fresh);
  if (fixed != StartsWithFixedValues(context, current))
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

}  // namespace

bool IsBetterKeyRelation(PlanRun& run, const TnxSqlKeyRelation& fresh,
                         const TnxSqlKeyRelation& current) {
  const Verdict verdict = Compare(run.context, fresh, current);
  run.log.LogVerbose("{}", verdict.rule);
  if (!verdict.fresh_wins) return false;
  run.log.LogVerbose("New best key relation");
  if (const std::string_view advantage = Advantage(fresh, current); !advantage.empty())
    run.log.LogVerbose("{} TRUE", advantage);
  return true;
}

bool ChooseBetterTable(PlanRun& run, const Contender& first, const Contender& second) {
  StatementLog& log = run.log;
  if (log.Verbose()) {
    log.Log("Deciding on better table for resolving relation between {} and {}",
            TableDisplayName(first.table), TableDisplayName(second.table));
    log.Log("Estimating participating keys ...");
  }
  for (const Contender* one : {&first, &second}) {
    if (!one->estimate || log.Verbose())
      one->estimate = EstimateRange(run, one->table, one->filters);
  }
  const auto [fewer, more] = std::minmax(*first.estimate, *second.estimate);
  const bool decided_by_key = first.relation != nullptr && second.relation != nullptr &&
                              first.relation->unique != second.relation->unique &&
                              (fewer + 1.0) / (more + 1.0) > 0.1;
  const bool second_drives =
      decided_by_key ? first.relation->unique : *first.estimate > *second.estimate;
  if (!log.Verbose()) return second_drives;

  for (const Contender* one : {&first, &second}) {
    log.Log("{} has 0 filters", TableDisplayName(one->table));  // where SQL sets none
    log.Log("{} has {} estimated keys", TableDisplayName(one->table), *one->estimate);
  }
  if (decided_by_key) log.Log("{} is better, unique relation key", second_drives ? 2 : 1);
  log.Log("Picked {} as better table", TableDisplayName((second_drives ? second : first).table));
  return second_drives;
}

}  // namespace nx
