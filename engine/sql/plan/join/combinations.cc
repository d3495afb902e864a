/*
 * Collects combinations as record pointers and refs, with one stretch of `capacity_` slots for
 * each table, and hands them on in batches. Join keeps the outer batch and the sink while `add`
 * runs, and the methods that add rows call Flush when a batch is full. Flush fills in the outer
 * tables' slots from the noted row numbers, so Add itself writes only those of the inner tables.
 */
#include "engine/sql/plan/join/combinations.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "engine/base/thread/thread_context.h"
#include "engine/sql/table/table_proxy.h"

namespace nx {
namespace {

constexpr uint32_t kMostCopiedBytes = 1 << 20;

template <typename T>
void Enlarge(std::vector<T>& items, size_t size) {
  if (items.size() < size) items.resize(size);
}

}  // namespace

void Combinations::Begin(const PlanRun& run) {
  count_ = 0;
  capacity_ = 1;
  // With records of 3000 bytes the quotient is 349, and kMostRows may lower it. A record longer
  // than 1 MiB gives 0, which the clamp raises to 1.
  most_ = run.one_by_one
              ? 1
              : std::clamp(kMostCopiedBytes / inner_.front()->RecordLength(), 1U, kMostRows);
}

bool Combinations::Join(const RowBatch& outer, RowSink next, FunctionRef<bool()> add) {
  outer_ = &outer;
  next_ = &next;
  matched_ = false;
  MakeRoom();
  try {
    if (!add()) return false;
  } catch (const EnxBaseException& error) {
    if (StopsOperation(error) || Flush()) throw;
    return false;
  }
  return Flush();
}

bool Combinations::AddCopy(RowNumber outer_row, const std::byte* record, RefNr ref) {
  const size_t length = inner_.front()->RecordLength();
  Enlarge(copies_, capacity_ * length);  // the capacity grows only between batches
  std::byte* const copy = &copies_[count_ * length];
  std::memcpy(copy, record, length);
  record = copy;
  const RowBatch::Source row{inner_.front(), &record, &ref};
  return Add(outer_row, {&row, 1}, 0);
}

bool Combinations::AddUnmatched(RowNumber outer_row) {
  TnxSqlTableProxy& inner = *inner_.front();
  inner.SetNullRow();
  const RowBatch::Source null_row{&inner, &inner.record, &inner.ref};
  return Add(outer_row, {&null_row, 1}, 0);
}

void Combinations::MakeRoom() {
  const size_t tables = inner_.size() + outer_->sources.size();
  sources_.resize(tables);
  Enlarge(outer_rows_, capacity_);
  Enlarge(records_, tables * capacity_);
  Enlarge(refs_, tables * capacity_);
}

bool Combinations::Flush() {
  // Cleared first, so that the batch is empty even if the sink throws or has enough.
  const uint32_t count = std::exchange(count_, 0);
  if (count == 0) return true;
  CheckThreadTimeout();
  const size_t inner = inner_.size();
  for (size_t table = 0; table < inner; ++table)
    sources_[table] = {inner_[table], &records_[table * capacity_], &refs_[table * capacity_]};
  for (size_t table = inner; table < sources_.size(); ++table) {
    const RowBatch::Source from = outer_->sources[table - inner];
    const std::byte** const records = &records_[table * capacity_];
    RefNr* const refs = &refs_[table * capacity_];
    for (uint32_t row = 0; row < count; ++row) {
      const RowNumber outer_row = outer_rows_[row];
      records[row] = from.records[outer_row];
      refs[row] = from.refs[outer_row];
    }
    sources_[table] = {from.table, records, refs};
  }
  if (!(*next_)(RowBatch{sources_, count}, FirstRows(count))) return false;
  outer_->StandOn(outer_rows_[count - 1]);
  // Slots are found by `table * capacity_`, so the capacity may change only while no row is
  // pending. Full batches raise it from 1 to 4, 16 and so on up to `most_`; one that is flushed
  // early leaves it alone.
  if (count == capacity_ && capacity_ < most_) {
    capacity_ = std::min(4 * capacity_, most_);
    MakeRoom();
  }
  return true;
}

}  // namespace nx
