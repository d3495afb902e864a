#include "engine/sql/plan/join/repeated_scan.h"

#include <algorithm>

#include "engine/base/scope_exit.h"
#include "engine/sql/plan/choice/automatic_indices.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

// Keeping the rows takes as long as about so many scans.
constexpr uint64_t kScansPerKeeping = 3;

bool IsSteady(TnxSqlContext& context, const KeyFactor& key) {
  auto* argument = dynamic_cast<TnxSqlSimpleExpression*>(key.argument);
  return argument != nullptr && argument->GetSteadiness(context) != Steadiness::kRow;
}

bool IsSameInRun(TnxSqlContext& context, const TnxSqlKeyRelation& relation) {
  return std::ranges::all_of(relation.segments, [&](const auto& segment) {
    return IsSteady(context, segment.primary) &&
           (!segment.secondary || IsSteady(context, *segment.secondary));
  });
}

bool EqualsOuterValue(TnxSqlContext& context, const KeyFactor& key) {
  return key.operation == SqlOperator::kEqual && key.same_case && !key.matches_null &&
         !IsSteady(context, key) && key.argument->IsRowIndependent(context, /*columns=*/true);
}

}  // namespace

std::unique_ptr<RepeatedScan> RepeatedScan::Plan(TnxSqlContext& context,
                                                 const TnxSqlRowRange& range,
                                                 const Factors& factors) {
  if (range.Relation() && !IsSameInRun(context, *range.Relation())) return nullptr;
  std::unique_ptr<RepeatedScan> scan;
  for (TnxSqlCondFactor* factor : factors) {
    const std::optional<KeyFactor> key = KeyFactor::Of(context, *factor, range.Table());
    if (!key || !EqualsOuterValue(context, *key)) continue;
    if (!scan) scan = std::make_unique<RepeatedScan>(range.Table());
    scan->wanted_.Add(context, *key);
  }
  return scan && !scan->wanted_.Empty() ? std::move(scan) : nullptr;
}

RepeatedScan::RepeatedScan(TnxSqlTableProxy& table)
    : table_(table), wanted_(table), found_(table) {}

bool RepeatedScan::Scan(PlanRun& run, TnxSqlRowRange& range, TnxSqlRowRange::Take take) {
  if (watch_.NoticesChange(run.context, table_)) BeginAnew();
  Advance(run, range);
  const bool can_search = stage_ == Stage::kKept || stage_ == Stage::kIndexed;
  const auto wanted = can_search ? wanted_.Evaluate(run.context) : EqualValues::Wanted::kUnknown;
  if (wanted == EqualValues::Wanted::kNothing) return true;
  if (wanted == EqualValues::Wanted::kOneKey && stage_ == Stage::kKept) return Probe(run, take);
  if (wanted == EqualValues::Wanted::kOneKey) {
    const ScopeExit as_stored([&] { table_.SetIndex({}); });
    return by_index_->Scan(run, [&](const RowBatch& batch, RowSet rows, bool /*exact*/) {
      return take(batch, rows, false);
    });
  }
  const ScopeExit count([&, before = run.rows_read] { rows_scanned_ += run.rows_read - before; });
  return range.Scan(run, take);
}

// Called when the row builder has dropped the temporary index.
void RepeatedScan::BeginAnew() {
  ForgetRows();
  stage_ = Stage::kScanning;
  scans_ = rows_scanned_ = 0;
}

void RepeatedScan::ForgetRows() {
  if (const std::shared_ptr<Rows> rows = rows_.lock()) rows->reset();
}

// Takes each step when the scans have already cost as much as the step will.
void RepeatedScan::Advance(PlanRun& run, TnxSqlRowRange& range) {
  if (++scans_ == kScansPerKeeping) range_rows_ = range.Estimate(run);
  if (scans_ < kScansPerKeeping) return;
  if (stage_ == Stage::kScanning && rows_scanned_ >= kScansPerKeeping * range_rows_) {
    stage_ = Keep(run, range) ? Stage::kKept : Stage::kTooLarge;
  } else if (stage_ == Stage::kTooLarge && rows_scanned_ >= kScansPerIndex * range_rows_ &&
             table_.ActiveIndex() == nullptr) {
    by_index_.emplace(run.context, table_, AutomaticRelation(wanted_.First()));
    stage_ = Stage::kIndexed;
  }
}

bool RepeatedScan::Keep(PlanRun& run, TnxSqlRowRange& range) {
  std::shared_ptr<Rows> place = rows_.lock();
  if (place == nullptr) {
    rows_ = place = std::make_shared<Rows>();
    run.context.KeepForRun(place);
  }
  BufferedRows& kept = place->emplace(table_, wanted_.Key());
  const auto add = [&](const RowBatch& batch, RowSet rows, bool /*exact*/) {
    return kept.Add(batch, rows);
  };
  const bool complete = range.Scan(run, add);
  complete ? kept.BuildHashTable(BufferedRows::Order::kAsAdded) : place->reset();
  return complete;
}

bool RepeatedScan::Probe(PlanRun& run, TnxSqlRowRange::Take take) {
  const std::shared_ptr<Rows> rows = rows_.lock();
  const BufferedRows& kept = **rows;
  const auto add = [&](uint32_t number) {
    ++run.rows_read;
    return found_.Add(0, kept.Record(number), kept.Ref(number));
  };
  const auto next = [&](const RowBatch& batch, RowSet all) { return take(batch, all, false); };
  const ScopeExit leave([&] { table_.SetNullRow(); });
  found_.Begin(run);
  return found_.Join(RowBatch{{}, 1}, next, [&] { return wanted_.Probe(kept, add); });
}

}  // namespace nx
