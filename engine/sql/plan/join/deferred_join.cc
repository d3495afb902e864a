#include "engine/sql/plan/join/deferred_join.h"

#include <algorithm>
#include <array>
#include <utility>
#include <vector>

#include "engine/base/scope_exit.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/plan/access/costs.h"
#include "engine/sql/plan/choice/table_filters.h"

namespace nx {
namespace {

// The table must have at least so many times as many rows as were gathered.
constexpr uint64_t kLeastRatio = 3;
constexpr uint32_t kMostSamples = 16;

// Makes batches of rows of the inner table, each combined with a gathered row.
class Pairs {
 public:
  Pairs(const std::deque<BufferedRows>& gathered, RowSink next)
      : gathered_(gathered),
        next_(next),
        columns_(1 + gathered.size()),
        sources_(columns_.size()) {}

  bool Add(const RowBatch& inner, RowNumber row, uint32_t number) {
    rows_[count_] = row;
    numbers_[count_] = number;
    return ++count_ < kMostRows || Flush(inner);
  }

  bool Flush(const RowBatch& inner) {
    if (count_ == 0) return true;
    CheckThreadTimeout();
    Pick(0, inner.sources.front(), rows_);
    for (size_t table = 1; const BufferedRows& rows : gathered_)
      Pick(table++, rows.From(0), numbers_);
    const RowBatch batch{sources_, std::exchange(count_, 0)};
    return next_(batch, batch.Rows());
  }

 private:
  struct Column {
    std::array<const std::byte*, kMostRows> records;
    std::array<RefNr, kMostRows> refs;
  };

  void Pick(size_t table, RowBatch::Source from, const std::array<uint32_t, kMostRows>& places) {
    Column& to = columns_[table];
    for (uint32_t i = 0, count = count_; i < count; ++i) {
      to.records[i] = from.records[places[i]];
      to.refs[i] = from.refs[places[i]];
    }
    sources_[table] = {from.table, to.records.data(), to.refs.data()};
  }

  const std::deque<BufferedRows>& gathered_;
  RowSink next_;
  uint32_t count_ = 0;
  std::array<uint32_t, kMostRows> rows_;
  std::array<uint32_t, kMostRows> numbers_;
  std::vector<Column> columns_;
  std::vector<RowBatch::Source> sources_;
};

}  // namespace

std::unique_ptr<DeferredJoin> DeferredJoin::Plan(TnxSqlContext& context, TnxSqlRowRange& range,
                                                 bool same_range, const Factors& factors,
                                                 const JoinKey& key) {
  const auto in_first_table = [&](const JoinRelation& relation) {
    return &relation.other->Table() == &key.First().other->Table();
  };
  if (key.Empty() || !std::ranges::all_of(key.Relations(), in_first_table) ||
      (!same_range && range.Relation()->segments.front().primary.operation == SqlOperator::kIn))
    return nullptr;
  return std::make_unique<DeferredJoin>(context, range, same_range, factors, key);
}

DeferredJoin::DeferredJoin(TnxSqlContext& context, TnxSqlRowRange& range, bool same_range,
                           const Factors& factors, const JoinKey& key)
    : range_(range), same_range_(same_range) {
  for (const JoinRelation& relation : key.Relations()) key_.Add(relation.Swapped());
  Factors before;
  Factors after;
  for (TnxSqlCondFactor* factor : factors) {
    if (key.Has(*factor)) continue;
    const bool harmless = RestrictsTable(context, *factor, range.Table()) && !factor->MayFail();
    (harmless ? before : after).push_back(factor);
  }
  std::stable_partition(after.begin(), after.end(), [&](const TnxSqlCondFactor* factor) {
    return range.Relation() && range.Relation()->Has(*factor);
  });
  narrower_search_ = !after.empty() && range.Relation() && range.Relation()->Has(*after.front());
  before_probe_ = RowFilter({std::move(before)});
  after_probe_ = RowFilter({std::move(after)});
}

bool DeferredJoin::Gather(const RowBatch& outer, RowSet rows) {
  if (count_ == 0) table_rows_ = range_.Table().GetRecordCount(/*estimate=*/true);
  if ((count_ + rows.size()) * kLeastRatio > table_rows_) {
    outgrown_ = true;
    return false;
  }
  for (size_t i = 0; const RowBatch::Source& source : outer.sources) {
    if (i == gathered_.size()) {
      auto& table = static_cast<TnxSqlTableProxy&>(*source.table);
      const bool has_key = &table == &key_.First().own->Table();
      gathered_.emplace_back(table, has_key ? key_ : no_key_);
      if (has_key) keyed_ = &gathered_.back();
    }
    if (!gathered_[i++].Add({{&source, 1}, outer.count}, rows)) return false;
  }
  count_ += static_cast<uint32_t>(rows.size());
  return true;
}

bool DeferredJoin::Finish(PlanRun& run, bool keeps, RowSink search, RowSink next) {
  const ScopeExit forget([this] { Forget(); });
  if (count_ > 0 && !(outgrown_ && keeps) && IsScanCheaper(run)) return ScanAndProbe(run, next);
  for (uint32_t first = 0; first < count_; first += kMostRows) {
    if (!ShowGathered(first, std::min(count_ - first, kMostRows), search)) return false;
  }
  return true;
}

void DeferredJoin::Forget() {
  gathered_.clear();
  count_ = 0;
  outgrown_ = false;
}

// Asks the index how many rows it has for a sample of the outer rows.
bool DeferredJoin::IsScanCheaper(PlanRun& run) {
  if (same_range_ || !range_.HasOwnIndex()) return true;
  const double searches = count_ * kCostOfSearch;
  const double scan = table_rows_ + CostOfPairs();
  if (searches > scan) return true;
  const uint32_t samples = std::min(1 + count_ / kMostSamples, kMostSamples);
  double found = 0;
  for (uint64_t i = 0; i < samples; ++i) {
    const auto middle = static_cast<uint32_t>((2 * i + 1) * count_ / (2 * samples));
    ShowGathered(middle, 1, [&](const RowBatch& batch, RowSet /*one*/) {
      batch.StandOn(0);
      found += range_.Estimate(run);
      return true;
    });
  }
  return searches + found * count_ / samples * kCostOfFoundRow > scan;
}

// In "b.x = a.x AND b.day > a.day" the hash finds all rows with the same x, but an index on (x,
// day) only those that are wanted. Where some x has very many rows, that makes all the difference.
double DeferredJoin::CostOfPairs() {
  if (!narrower_search_) return 0;
  keyed_->BuildHashTable(BufferedRows::Order::kAsAdded);
  return (keyed_->MeanPartners() - 1) * kCostOfPair * table_rows_;
}

bool DeferredJoin::ShowGathered(uint32_t first, uint32_t count, RowSink take) const {
  std::vector<RowBatch::Source> sources;
  for (const BufferedRows& rows : gathered_) sources.push_back(rows.From(first));
  return take({sources, count}, FirstRows(count));
}

bool DeferredJoin::ScanAndProbe(PlanRun& run, RowSink next) {
  if (!keyed_->HasHashTable()) keyed_->BuildHashTable(BufferedRows::Order::kAsAdded);
  const auto filter_pairs = [&](const RowBatch& batch, RowSet rows) {
    return after_probe_.Pass(run, batch, rows, next);
  };
  Pairs pairs(gathered_, filter_pairs);
  const auto probe = [&](const RowBatch& batch, RowSet rows) {
    // Rows behind the count are incomplete: another table had no memory for its part.
    const auto add = [&, count = count_](RowNumber row, uint32_t number) {
      return number >= count || pairs.Add(batch, row, number);
    };
    return keyed_->Probe(batch, rows, add, [](RowNumber) { return true; }) && pairs.Flush(batch);
  };
  const auto filter = [&](const RowBatch& batch, RowSet rows, bool /*exact*/) {
    return before_probe_.Pass(run, batch, rows, probe);
  };
  return same_range_ && range_.HasOwnIndex() ? range_.Scan(run, filter)
                                             : range_.ScanAsStored(run, filter);
}

}  // namespace nx
