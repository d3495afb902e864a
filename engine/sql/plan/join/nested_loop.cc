#include "engine/sql/plan/join/nested_loop.h"

#include <algorithm>
#include <utility>

#include "engine/base/scope_exit.h"
#include "engine/base/thread/stack_room.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/plan/choice/automatic_indices.h"
#include "engine/sql/plan/join/buffered_rows.h"
#include "engine/sql/plan/join/combinations.h"
#include "engine/sql/plan/join/deferred_join.h"
#include "engine/sql/plan/join/repeated_scan.h"
#include "engine/sql/tree/sql_error.h"
#include "engine/storage/rows/row_order.h"

namespace nx {
namespace {

using Terms = std::vector<Factors>;
using Tables = std::span<TnxSqlTableProxy* const>;

// A search in an index takes about as long as keeping so many rows.
constexpr uint64_t kRowsPerSearch = 8;
// So many searches cost too little to ask for the size of the table.
constexpr uint64_t kFewSearches = 4;

template <typename Wanted>
Terms Having(Terms terms, Wanted wanted) {
  for (Factors& term : terms)
    std::erase_if(term, [&](TnxSqlCondFactor* factor) { return !wanted(*factor); });
  return terms;
}

bool DependsOnAny(TnxSqlContext& context, TnxSqlNode& node, Tables tables) {
  CheckThreadTimeout();
  return std::ranges::any_of(
      tables, [&](const TnxSqlTableProxy* table) { return node.DependsOnTable(context, *table); });
}

// What is tested at a level. Of a single term, outer levels have tested their share already.
Terms TermsAt(TnxSqlContext& context, const Terms& terms, Tables tables, size_t level) {
  const bool outermost = level + 1 == tables.size();
  return Having(terms, [&](TnxSqlCondFactor& factor) {
    return !DependsOnAny(context, factor, tables.first(level)) &&
           (outermost || terms.size() > 1 || factor.DependsOnTable(context, *tables[level]));
  });
}

RowFilter Undecided(const Terms& terms, const TnxSqlRowRange& range) {
  return RowFilter(Having(terms, [&](TnxSqlCondFactor& factor) { return !range.Decides(factor); }));
}

bool IsInAll(const Terms& terms, const TnxSqlCondFactor& factor) {
  return std::ranges::all_of(terms, [&](const Factors& term) {
    return std::ranges::any_of(term,
                               [&](TnxSqlCondFactor* other) { return other->Equals(factor); });
  });
}

// Costs more than a look at the row, or may give another answer each time.
bool IsCostly(TnxSqlContext& context, TnxSqlCondFactor& factor) {
  return factor.HasCorrelatedSubquery(context) || !factor.IsRowIndependent(context, true);
}

// In which the rows of one range of the index stand, unless they are equal in it.
RowOrder OrderInRange(const TnxSqlTableProxy& table, const TnxSqlKeyRelation& relation) {
  std::vector<RowOrder::Field> fields;
  for (const auto& segment : std::span(relation.key).subspan(relation.EqualKeyDepth()))
    fields.push_back({segment.field});
  return {table.Descriptor(), fields};
}

}  // namespace

// One table inside others.
class TnxSqlRowRangeList::InnerLoop {
 public:
  InnerLoop(TnxSqlContext& context, TnxSqlRowRange range, const Terms& terms, Tables outer,
            bool outer_join);

  void Begin(const PlanRun& run);
  // The combinations go to `next` now or, where the run allows any order, by Finish at the latest.
  bool Join(PlanRun& run, const RowBatch& outer, RowSet rows, RowSink next);
  bool Finish(PlanRun& run, RowSink next);
  void End();

 private:
  void PlanKeeping(TnxSqlContext& context, const Terms& terms, Tables outer);
  [[nodiscard]] bool IsAutomatic() const {
    return range_.Relation() && range_.Relation()->automatic;
  }
  bool IsWorthKeeping();
  void Keep(PlanRun& run);
  void SearchByAutomaticIndex(TnxSqlContext& context);

  bool JoinNow(PlanRun& run, const RowBatch& outer, RowSet rows, RowSink next);
  bool JoinByScans(PlanRun& run, const RowBatch& outer, RowSet rows);
  bool JoinByKey(PlanRun& run, const RowBatch& outer, RowSet rows);
  bool AddFiltered(const PlanRun& run, const RowFilter& filter, RowNumber outer_row,
                   const RowBatch& batch, RowSet rows);
  // When all partners of an outer row were added.
  bool EndRow(RowNumber outer_row) {
    return std::exchange(matched_, false) || !outer_join_ || joined_.AddUnmatched(outer_row);
  }

  TnxSqlRowRange range_;
  const bool outer_join_;
  RowFilter filter_;
  RowFilter undecided_;
  Combinations joined_;
  bool matched_ = false;

  // The filter again, for kept rows: what they have passed, what finds them, and the rest.
  RowFilter own_filter_;
  JoinKey key_;
  RowFilter rest_;
  bool same_range_ = true;  // for all outer rows
  bool can_keep_ = true;

  bool may_keep_ = false;  // in this run, and it hasn't been tried yet
  uint64_t visits_ = 0;
  std::optional<uint32_t> table_rows_;
  std::optional<BufferedRows> kept_;

  std::unique_ptr<DeferredJoin> deferred_;  // may be null
  bool defers_ = false;                     // in this run, so far
};

TnxSqlRowRangeList::InnerLoop::InnerLoop(TnxSqlContext& context, TnxSqlRowRange range,
                                         const Terms& terms, Tables outer, bool outer_join)
    : range_(std::move(range)),
      outer_join_(outer_join),
      filter_(terms),
      undecided_(Undecided(terms, range_)),
      joined_(range_.Table()) {
  PlanKeeping(context, terms, outer);
  if (!outer_join && terms.size() == 1)
    deferred_ = DeferredJoin::Plan(context, range_, same_range_, terms.front(), key_);
}

void TnxSqlRowRangeList::InnerLoop::PlanKeeping(TnxSqlContext& context, const Terms& terms,
                                                Tables outer) {
  for (TnxSqlCondFactor* factor : terms.front()) {
    const auto relation = GetJoinRelation(context, *factor, range_.Table());
    if (!relation || !relation->IsStrict() || !DependsOnAny(context, *factor, outer) ||
        !IsInAll(terms, *factor))
      continue;
    key_.Add(*relation);
  }
  const auto is_own = [&](TnxSqlCondFactor& factor) {
    return !DependsOnAny(context, factor, outer) && !IsCostly(context, factor);
  };
  own_filter_ = RowFilter(Having(terms, is_own));
  rest_ = RowFilter(Having(terms, [&](TnxSqlCondFactor& factor) {
    return !key_.Has(factor) && (terms.size() > 1 || !is_own(factor));
  }));

  const std::optional<TnxSqlKeyRelation>& relation = range_.Relation();
  if (!relation) return;
  same_range_ = std::ranges::none_of(outer, [&](const TnxSqlTableProxy* table) {
    return relation->DependsOnTable(context, *table);
  });
  // Else the hash must find no more than the index would, and in its order.
  can_keep_ =
      same_range_ || std::ranges::all_of(relation->segments, [&](const auto& segment) {
        return key_.Has(*segment.primary.factor) ||
               (segment.primary.operation != SqlOperator::kIn && is_own(*segment.primary.factor));
      });
  can_keep_ = can_keep_ && (same_range_ || !key_.Empty());
}

void TnxSqlRowRangeList::InnerLoop::Begin(const PlanRun& run) {
  joined_.Begin(run);
  matched_ = false;
  may_keep_ = can_keep_ && !run.one_by_one;
  visits_ = 0;
  table_rows_.reset();
  defers_ = deferred_ != nullptr && run.any_order && !run.one_by_one;
}

void TnxSqlRowRangeList::InnerLoop::End() {
  kept_.reset();
  if (deferred_ != nullptr) deferred_->Forget();
}

bool TnxSqlRowRangeList::InnerLoop::Join(PlanRun& run, const RowBatch& outer, RowSet rows,
                                         RowSink next) {
  if (defers_ && (same_range_ || IsAutomatic() || visits_ + rows.size() > kFewSearches)) {
    if (deferred_->Gather(outer, rows)) return true;
    if (!Finish(run, next)) return false;
  }
  return JoinNow(run, outer, rows, next);
}

bool TnxSqlRowRangeList::InnerLoop::Finish(PlanRun& run, RowSink next) {
  const auto search = [&](const RowBatch& outer, RowSet rows) {
    return JoinNow(run, outer, rows, next);
  };
  return !std::exchange(defers_, false) || deferred_->Finish(run, search, next);
}

bool TnxSqlRowRangeList::InnerLoop::JoinNow(PlanRun& run, const RowBatch& outer, RowSet rows,
                                            RowSink next) {
  visits_ += rows.size();
  if (!kept_ && IsWorthKeeping()) Keep(run);
  if (!kept_ && visits_ > kScansPerIndex && !key_.Empty() && !range_.Relation() && !run.one_by_one)
    SearchByAutomaticIndex(run.context);
  if (!kept_ || key_.Empty())
    return joined_.Join(outer, next, [&] { return JoinByScans(run, outer, rows); });
  // Only an outer join must know of each row at once whether it passes.
  const auto filter = [&](const RowBatch& batch, RowSet all) {
    return rest_.Pass(run, batch, all, next);
  };
  return joined_.Join(outer, outer_join_ ? next : filter,
                      [&] { return JoinByKey(run, outer, rows); });
}

bool TnxSqlRowRangeList::InnerLoop::IsWorthKeeping() {
  if (!may_keep_) return false;
  if (IsAutomatic()) return true;
  if (same_range_) return visits_ > 1;
  if (visits_ <= kFewSearches) return false;
  if (!table_rows_) table_rows_ = range_.Table().GetRecordCount(/*estimate=*/true);
  return visits_ * kRowsPerSearch > *table_rows_;
}

void TnxSqlRowRangeList::InnerLoop::Keep(PlanRun& run) {
  may_keep_ = false;
  BufferedRows& kept = kept_.emplace(range_.Table(), key_);
  const auto add = [&](const RowBatch& batch, RowSet rows) { return kept.Add(batch, rows); };
  const auto filter = [&](const RowBatch& batch, RowSet rows, bool /*exact*/) {
    return own_filter_.Pass(run, batch, rows, add);
  };
  // Sorting the rows that pass costs far less than building an automatic index.
  const bool sorts = !same_range_ && IsAutomatic();
  bool complete = false;
  try {
    complete = same_range_ ? range_.Scan(run, filter)
               : sorts     ? range_.ScanAsStored(run, filter)
                           : range_.ScanWholeIndex(run, filter);
  } catch (const EnxBaseException& error) {
    // It may be that of a row which has no partner. If not, the loop will meet it again.
    if (StopsOperation(error)) throw;
  }
  if (!complete) return kept_.reset();
  if (sorts && range_.Relation()->EqualKeyDepth() < range_.Relation()->key.size())
    kept.Sort(OrderInRange(range_.Table(), *range_.Relation()));
  if (!key_.Empty()) kept.BuildHashTable(BufferedRows::Order::kAsAdded);
}

// For a table that is too large to be kept. The index lies in the temporary storage.
void TnxSqlRowRangeList::InnerLoop::SearchByAutomaticIndex(TnxSqlContext& context) {
  const std::optional<KeyFactor> key = KeyFactor::Of(context, *key_.First().factor, range_.Table());
  range_ = TnxSqlRowRange(context, range_.Table(), AutomaticRelation(*key));
  same_range_ = false;
}

bool TnxSqlRowRangeList::InnerLoop::JoinByScans(PlanRun& run, const RowBatch& outer, RowSet rows) {
  return std::ranges::all_of(rows, [&](RowNumber row) {
    CheckThreadTimeout();
    outer.StandOn(row);
    const auto take_kept = [&](const RowBatch& batch, RowSet inner) {
      run.rows_read += inner.size();
      return AddFiltered(run, rest_, row, batch, inner);
    };
    const auto take_read = [&](const RowBatch& batch, RowSet inner, bool exact) {
      return AddFiltered(run, exact ? undecided_ : filter_, row, batch, inner);
    };
    return (kept_ ? kept_->Scan(take_kept) : range_.Scan(run, take_read)) && EndRow(row);
  });
}

bool TnxSqlRowRangeList::InnerLoop::JoinByKey(PlanRun& run, const RowBatch& outer, RowSet rows) {
  const BufferedRows& kept = *kept_;
  const auto add = [&](RowNumber row, uint32_t number) {
    const std::byte* const record = kept.Record(number);
    const RefNr ref = kept.Ref(number);
    if (++run.rows_read % kMostRows == 0) CheckThreadTimeout();
    if (rest_.PassesAll() || !outer_join_) {
      matched_ = true;
      return joined_.Add(row, record, ref);
    }
    outer.StandOn(row);
    const RowBatch::Source source{&range_.Table(), &record, &ref};
    return AddFiltered(run, rest_, row, {{&source, 1}, 1}, FirstRows(1));
  };
  return kept.Probe(outer, rows, add, [&](RowNumber row) { return EndRow(row); });
}

bool TnxSqlRowRangeList::InnerLoop::AddFiltered(const PlanRun& run, const RowFilter& filter,
                                                RowNumber outer_row, const RowBatch& batch,
                                                RowSet rows) {
  return filter.Pass(run, batch, rows, [&](const RowBatch& /*same*/, RowSet passed) {
    const RowBatch::Source& source = batch.sources.front();
    matched_ = true;
    return std::ranges::all_of(passed, [&](RowNumber row) {
      return kept_ ? joined_.Add(outer_row, source.records[row], source.refs[row])
                   : joined_.AddCopy(outer_row, source.records[row], source.refs[row]);
    });
  });
}

TnxSqlRowRangeList::TnxSqlRowRangeList(TnxSqlContext& context, std::vector<TnxSqlRowRange> ranges,
                                       const Terms& terms, const Factors& filters,
                                       bool outer_join) {
  std::vector<TnxSqlTableProxy*> tables;
  for (const TnxSqlRowRange& range : ranges) tables.push_back(&range.Table());
  const auto terms_at = [&](size_t level) {
    Terms here = !outer_join  ? TermsAt(context, terms, tables, level)
                 : level == 0 ? terms
                              : Terms(1);
    for (TnxSqlCondFactor* filter : filters) {
      if (!filter->DependsOnTable(context, *tables[level])) continue;
      for (Factors& term : here) term.push_back(filter);
    }
    return here;
  };
  const size_t outermost = tables.size() - 1;
  for (size_t level = 0; level < outermost; ++level) {
    inner_.push_back(std::make_unique<InnerLoop>(context, std::move(ranges[level]), terms_at(level),
                                                 Tables(tables).subspan(level + 1), outer_join));
    tables[level + 1]->detach_batches = true;
  }
  outermost_.emplace(std::move(ranges.back()));
  const Terms own = terms_at(outermost);
  filter_ = RowFilter(own);
  undecided_ = Undecided(own, *outermost_);
  if (inner_.empty() && undecided_.PassesAll()) outermost_->LeadsToSink();
  if (!context.optimize) return;
  const Terms common = Having(
      own, [&](TnxSqlCondFactor& factor) { return own.size() == 1 || IsInAll(own, factor); });
  repeated_ = RepeatedScan::Plan(context, *outermost_, common.front());
}

TnxSqlRowRangeList::~TnxSqlRowRangeList() = default;
TnxSqlRowRangeList::TnxSqlRowRangeList(TnxSqlRowRangeList&&) noexcept = default;
TnxSqlRowRangeList& TnxSqlRowRangeList::operator=(TnxSqlRowRangeList&&) noexcept = default;

bool TnxSqlRowRangeList::Iterate(PlanRun& run, RowSink sink, std::optional<Direction> index_order) {
  const auto descend = [&](const RowBatch& batch, RowSet rows) {
    return Descend(run, inner_.size(), batch, rows, sink);
  };
  const auto filter = [&](const RowBatch& batch, RowSet rows, bool exact) {
    return (exact ? undecided_ : filter_).Pass(run, batch, rows, inner_.empty() ? sink : descend);
  };
  if (inner_.empty()) return ScanOutermost(run, filter, index_order);

  for (const auto& loop : inner_) loop->Begin(run);
  const ScopeExit end([&] {
    for (const auto& loop : inner_) loop->End();
  });
  if (!ScanOutermost(run, filter, index_order)) return false;
  for (size_t level = inner_.size(); level-- > 0;) {
    const auto next = [&](const RowBatch& batch, RowSet rows) {
      return Descend(run, level, batch, rows, sink);
    };
    if (!inner_[level]->Finish(run, next)) return false;
  }
  return true;
}

void TnxSqlRowRangeList::ReadOutermostEachTime() { repeated_.reset(); }

bool TnxSqlRowRangeList::ScanOutermost(PlanRun& run, TnxSqlRowRange::Take take,
                                       std::optional<Direction> index_order) {
  return repeated_ != nullptr && !run.one_by_one
             ? repeated_->Scan(run, *outermost_, take, index_order)
             : outermost_->Scan(run, take, index_order);
}

bool TnxSqlRowRangeList::Descend(PlanRun& run, size_t level, const RowBatch& batch, RowSet rows,
                                 RowSink sink) {
  if (level == 0) return sink(batch, rows);
  if (!HasStackRoom()) RaiseStatementError("Too many tables are joined");
  return inner_[level - 1]->Join(run, batch, rows, [&](const RowBatch& joined, RowSet all) {
    return Descend(run, level - 1, joined, all, sink);
  });
}

}  // namespace nx
