#include "engine/sql/plan/choice/filter_range.h"

#include <algorithm>
#include <string>

#include "engine/sql/condition/condition.h"
#include "engine/sql/plan/access/costs.h"
#include "engine/sql/table/active_index.h"

namespace nx {
namespace {

template <typename Test>
std::optional<KeyFactor> FindKey(std::span<const KeyFactor> keys, int32_t field, Test test) {
  const auto found = std::ranges::find_if(
      keys, [&](const KeyFactor& key) { return key.column->Number() == field && test(key); });
  return found == keys.end() ? std::nullopt : std::optional(*found);
}

// Makes a relation of as many segments of the index as there are keys for.
TnxSqlKeyRelation CoverIndex(StatementLog& log, const IndexInfo& index,
                             std::span<const KeyFactor> keys) {
  TnxSqlKeyRelation relation(index);
  const auto add = [&](std::string_view kind, KeyFactor primary,
                       std::optional<KeyFactor> secondary) {
    if (log.Verbose()) {
      log.Log("  Found {} expression for field {} : {}", kind, primary.column->GetName(),
              primary.argument->GetSqlText());
    }
    relation.segments.push_back({primary, secondary});
  };
  for (const TnxSqlIndexSegmentInfo& segment : index.segments) {
    const auto equal = FindKey(keys, segment.field, [](const KeyFactor& key) {
      return key.operation == SqlOperator::kEqual;
    });
    if (equal) {
      add("equal", *equal, std::nullopt);
      continue;
    }
    const auto low = FindKey(keys, segment.field, std::mem_fn(&KeyFactor::IsLowBound));
    const auto high = FindKey(keys, segment.field, std::mem_fn(&KeyFactor::IsHighBound));
    if (segment.ascending && (low || high)) add("non-equal", low ? *low : *high, low ? high : low);
    break;
  }
  return relation;
}

// The range for IN or for the beginning of a text that has the fewest rows, if those are fewer than
// `rows`. Then `rows` becomes their number. May change the active index.
std::optional<TnxSqlKeyRelation> FindListedRange(PlanRun& run, TnxSqlTableProxy& table,
                                                 const Factors& filters, uint32_t& rows) {
  std::optional<TnxSqlKeyRelation> best;
  for (TnxSqlCondFactor* filter : filters) {
    const auto key = KeyFactor::Of(run.context, *filter, table);
    if (!key || (key->operation != SqlOperator::kIn && key->operation != SqlOperator::kStartsWith))
      continue;
    const std::vector<const IndexInfo*> indices =
        GetIndexNamesForColumn(*key->column, {.ignore_case = !key->same_case});
    if (indices.empty()) continue;
    TnxSqlKeyRelation relation(*indices.front());
    relation.segments.push_back({*key});
    const uint32_t found = TnxSqlRowRange(run.context, table, relation).Estimate(run);
    if (found >= rows) continue;
    rows = found;
    best = std::move(relation);
  }
  return best;
}

void LogCandidate(StatementLog& log, const TnxSqlTableProxy& table, const IndexInfo& index) {
  if (!log.Verbose()) return;
  std::string segments;
  for (const TnxSqlIndexSegmentInfo& segment : index.segments) {
    segments += fmt::format("{} [{}]", table.GetField(segment.field).GetName(),
                            NullBehaviourText(segment.null_behaviour));
  }
  log.Log("  possible candidate key:{} ( {})", index.name, segments);
}

void LogRange(StatementLog& log, const TnxSqlKeyRelation& relation) {
  const auto& [primary, secondary] = relation.segments.back();
  const size_t depth = relation.segments.size();
  const SqlOperator upper = secondary.value_or(primary).operation;
  log.LogVerbose("Best key:{} depth:{}", relation.index_name, depth);
  log.LogVerbose("Applying filter index range using index{}", relation.index_name);
  log.LogVerbose(" range - low depth:{} high depth:{} ilo:{} ihi:{}",
                 primary.IsHighBound() ? depth - 1 : depth,
                 primary.IsLowBound() && !secondary ? depth - 1 : depth,
                 primary.operation == SqlOperator::kGreater ? "No" : "Yes",
                 upper == SqlOperator::kLess ? "No" : "Yes");
  log.LogVerbose("");
}

}  // namespace

std::optional<TnxSqlKeyRelation> FindFilterRange(TnxSqlContext& context, StatementLog& log,
                                                 const TnxSqlTableProxy& table,
                                                 const Factors& filters) {
  if (filters.empty()) return std::nullopt;
  log.LogVerbose("");
  if (log.Verbose()) log.Log("Applying join filter range for {}", TableDisplayName(table));
  std::vector<KeyFactor> keys;
  for (TnxSqlCondFactor* filter : filters) {
    if (const auto key = KeyFactor::Of(context, *filter, table)) keys.push_back(*key);
  }
  std::optional<TnxSqlKeyRelation> best;
  for (const IndexInfo& index : table.Indices()) {
    if (!HoldsAllRows(index)) continue;
    LogCandidate(log, table, index);
    TnxSqlKeyRelation relation = CoverIndex(log, index, keys);
    if (relation.segments.size() > (best ? best->segments.size() : 0)) best = std::move(relation);
  }
  if (best) {
    LogRange(log, *best);
  } else {
    log.LogVerbose("No suitable index found");
  }
  return best;
}

uint32_t EstimateRange(PlanRun& run, TnxSqlTableProxy& table, const Factors& filters) {
  if (filters.empty()) return table.GetRecordCount(/*estimate=*/true);
  const KeepsActiveIndex keeps(table);
  uint32_t rows =
      TnxSqlRowRange(run.context, table, FindFilterRange(run.context, run.log, table, filters))
          .Estimate(run);
  FindListedRange(run, table, filters, rows);
  return rows;
}

uint32_t EstimateRange(TnxSqlContext& context, TnxSqlTableProxy& table,
                       const std::vector<Factors>& terms) {
  StatementLog silent;
  PlanRun run{context, silent};
  uint64_t rows = 0;
  for (const Factors& filters : terms) rows += EstimateRange(run, table, filters);
  return static_cast<uint32_t>(std::min<uint64_t>(rows, table.GetRecordCount(/*estimate=*/true)));
}

TnxSqlRowRange FilteredRange(PlanRun& run, TnxSqlTableProxy& table, const Factors& filters) {
  std::optional<TnxSqlKeyRelation> relation = FindFilterRange(run.context, run.log, table, filters);
  if (!relation) {
    const KeepsActiveIndex keeps(table);
    const uint32_t all = table.GetRecordCount(/*estimate=*/true);
    uint32_t rows = all;
    relation = FindListedRange(run, table, filters, rows);
    if (!IsFarCheaper(kCostOfFoundRow * rows, all)) relation.reset();
  }
  return {run.context, table, std::move(relation)};
}

}  // namespace nx
