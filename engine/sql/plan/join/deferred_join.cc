/*
 * Joins by keeping outer rows and choosing late between a search for each of them and one scan of
 * the inner table. Plan decides whether this is possible, Gather collects rows until they become
 * too many, and Finish compares the costs and empties the buffer. In a scan, inner rows pass
 * `before_probe_`, meet their partners in the hash table, and the pairs then pass `after_probe_`.
 */
#include "engine/sql/plan/join/deferred_join.h"

#include <algorithm>
#include <vector>

#include "engine/base/scope_exit.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/plan/access/costs.h"
#include "engine/sql/plan/choice/table_filters.h"
#include "engine/sql/plan/join/combinations.h"

namespace nx {
namespace {

constexpr uint32_t kMostSamples = 16;

}  // namespace

std::unique_ptr<DeferredJoin> DeferredJoin::Plan(TnxSqlContext& context, TnxSqlRowRange& range,
                                                 bool same_range, const Factors& factors,
                                                 const JoinKey& key) {
  const auto in_first_table = [&](const JoinRelation& relation) {
    return &relation.other->Table() == &key.Relations().front().other->Table();
  };
  // The test for an empty key comes first, since the lambda takes the front relation. A range that
  // depends on the outer rows is refused if its first segment is an IN.
  if (key.Relations().empty() || !std::ranges::all_of(key.Relations(), in_first_table) ||
      (!same_range && range.Relation()->segments.front().primary.operation == SqlOperator::kIn))
    return nullptr;
  return std::make_unique<DeferredJoin>(context, range, same_range, factors, key);
}

DeferredJoin::DeferredJoin(TnxSqlContext& context, TnxSqlRowRange& range, bool same_range,
                           const Factors& factors, const JoinKey& key)
    : range_(range), same_range_(same_range) {
  // The gathered outer rows are the kept side here, so each relation is turned round.
  for (const JoinRelation& relation : key.Relations()) key_.Add(relation.Swapped());
  Factors before;
  Factors after;
  // With the key b.x = a.x, that factor is dropped as the hash decides it. A test such as b.y > 3
  // can go before the probe if it can't fail, while b.day > a.day needs both rows and goes after
  // it.
  for (TnxSqlCondFactor* factor : factors) {
    if (key.Decides(*factor)) continue;
    const bool harmless = RestrictsTable(context, *factor, range.Table()) && !factor->MayFail();
    (harmless ? before : after).push_back(factor);
  }
  // Factors that the range uses move to the front, so a look at the first one tells whether there
  // are any.
  std::stable_partition(after.begin(), after.end(), [&](const TnxSqlCondFactor* factor) {
    return range.Relation() && range.Relation()->Has(*factor);
  });
  narrower_search_ = !after.empty() && range.Relation() && range.Relation()->Has(*after.front());
  before_probe_ = RowFilter({std::move(before)});
  after_probe_ = RowFilter({std::move(after)});
}

bool DeferredJoin::Gather(const PlanRun& run, const RowBatch& outer, RowSet rows) {
  if (!gathered_) {
    std::vector<TnxSqlTableProxy*> tables;
    for (const RowBatch::Source& source : outer.sources)
      tables.push_back(static_cast<TnxSqlTableProxy*>(source.table));
    gathered_.emplace(run, tables, std::span(&key_, 1));
    table_rows_ = range_.Table().GetRecordCount(/*estimate=*/true);
  }
  // Weighs keeping the outer rows and scanning the table against the reverse. `outgrown_` stays
  // false when it is the buffer that refuses the rows, and Finish relies on this difference.
  const auto gathered = static_cast<double>(Count() + rows.size());
  outgrown_ =
      !IsFarCheaper(CostOfKeeping(gathered) + table_rows_, gathered + CostOfKeeping(table_rows_));
  return !outgrown_ && gathered_->Add(outer, rows);
}

bool DeferredJoin::Finish(PlanRun& run, bool keeps, RowSink search, RowSink next) {
  // Runs on every way out, also when a sink throws, so the next Gather starts afresh.
  const ScopeExit forget([this] { Forget(); });
  if (Count() == 0) return true;
  return (outgrown_ && keeps) || !IsScanCheaper(run) ? gathered_->Scan(search)
                                                     : ScanAndProbe(run, next);
}

void DeferredJoin::Forget() {
  gathered_.reset();
  outgrown_ = false;
}

// Asks the index how many rows it has for a sample of the outer rows.
bool DeferredJoin::IsScanCheaper(PlanRun& run) {
  if (same_range_ || !range_.HasOwnIndex()) return true;
  const uint32_t count = Count();
  const double searches = count * kCostOfSearch;
  const double scan = table_rows_ + CostOfPairs();
  if (IsFarCheaper(scan, searches)) return true;
  // 5 rows give 1 sample, 100 give 7, and 240 or more give 16.
  const uint32_t samples = std::min(1 + count / kMostSamples, kMostSamples);
  double found = 0;
  for (uint64_t i = 0; i < samples; ++i) {
    // Takes the middle of each of `samples` equal parts: for 100 rows and 7 samples, the rows 7,
    // 21, 35 and so on up to 92. The 64-bit `i` keeps the product from overflowing.
    const auto middle = static_cast<uint32_t>((2 * i + 1) * count / (2 * samples));
    gathered_->Show(middle, 1, [&](const RowBatch& batch, RowSet /*one*/) {
      batch.StandOn(0);
      found += range_.Estimate(run);
      return true;
    });
  }
  return IsFarCheaper(scan, searches + found * count / samples * kCostOfFoundRow);
}

// In "b.x = a.x AND b.day > a.day" the hash finds all rows with the same x, but an index on (x,
// day) only those that are wanted. Where some x has very many rows, that makes all the difference.
double DeferredJoin::CostOfPairs() {
  // With 5 partners on average, 4 surplus pairs are charged for each row of the table.
  if (!narrower_search_) return 0;
  gathered_->BuildHashTable();
  return (gathered_->MeanPartners() - 1) * kCostOfPair * table_rows_;
}

bool DeferredJoin::ScanAndProbe(PlanRun& run, RowSink next) {
  gathered_->BuildHashTable();
  Combinations joined(gathered_->Tables());
  joined.Begin(run);
  const auto filter_pairs = [&](const RowBatch& batch, RowSet rows) {
    return after_probe_.Pass(run, batch, rows, next);
  };
  const auto fits = [](RowNumber /*row*/, uint32_t /*number*/) { return true; };
  const auto probe = [&](const RowBatch& batch, RowSet rows) {
    return joined.Join(batch, filter_pairs,
                       [&] { return gathered_->AddPartners(batch, rows, joined, fits); });
  };
  const auto filter = [&](const RowBatch& batch, RowSet rows, bool /*exact*/) {
    return before_probe_.Pass(run, batch, rows, probe);
  };
  return same_range_ && range_.HasOwnIndex() ? range_.Scan(run, filter)
                                             : range_.ScanAsStored(run, filter);
}

}  // namespace nx
