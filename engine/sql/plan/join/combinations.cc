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
  most_ = run.one_by_one ? 1 : std::clamp(kMostCopiedBytes / inner_.RecordLength(), 1U, kMostRows);
}

bool Combinations::Join(const RowBatch& outer, RowSink next, FunctionRef<bool()> add) {
  outer_ = &outer;
  next_ = &next;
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
  const size_t length = inner_.RecordLength();
  Enlarge(copies_, capacity_ * length);  // the capacity grows only between batches
  std::byte* const copy = &copies_[count_ * length];
  std::memcpy(copy, record, length);
  return Add(outer_row, copy, ref);
}

bool Combinations::AddUnmatched(RowNumber outer_row) {
  inner_.SetNullRow();
  return Add(outer_row, inner_.record, inner_.ref);
}

void Combinations::MakeRoom() {
  const size_t tables = 1 + outer_->sources.size();
  sources_.resize(tables);
  Enlarge(outer_rows_, capacity_);
  Enlarge(records_, tables * capacity_);
  Enlarge(refs_, tables * capacity_);
}

bool Combinations::Flush() {
  const uint32_t count = std::exchange(count_, 0);
  if (count == 0) return true;
  CheckThreadTimeout();
  sources_.front() = {&inner_, records_.data(), refs_.data()};
  for (size_t table = 1; table < sources_.size(); ++table) {
    const RowBatch::Source from = outer_->sources[table - 1];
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
  if (count == capacity_ && capacity_ < most_) {
    capacity_ = std::min(4 * capacity_, most_);
    MakeRoom();
  }
  return true;
}

}  // namespace nx
