// How a table proxy chooses its index and range, and reads its rows.

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <cstring>

#include "engine/dictionary/descriptor/table_descriptor.h"
#include "engine/dictionary/fulltext/token_key_engine.h"
#include "engine/server/cursor/table_cursor.h"
#include "engine/sql/table/key_interval.h"
#include "engine/sql/table/page_scan.h"
#include "engine/sql/table/proxy_cursor.h"
#include "engine/sql/table/table_indices.h"
#include "engine/sql/table/table_proxy.h"

namespace nx {
namespace {

static_assert(RecordBatch::kMostRecords <= kMostRows);

// Lives during a scan, and notes that this is the thread's innermost scan.
class Scanning {
 public:
  explicit Scanning(TnxSqlTableProxy& table) : table_(table), outer_(innermost_) {
    if (outer_ != nullptr) outer_->detach_batches = true;
    innermost_ = &table;
  }
  ~Scanning() {
    innermost_ = outer_;
    table_.SetNullRow();
  }
  Scanning(const Scanning&) = delete;
  Scanning& operator=(const Scanning&) = delete;

 private:
  static inline thread_local TnxSqlTableProxy* innermost_ = nullptr;
  TnxSqlTableProxy& table_;
  TnxSqlTableProxy* outer_;
};

// Sets a range of a full-text index. Its ends are given as keys, since no record contains a token.
void SetTokenRange(TnxServerTableCursor& cursor, const KeyInterval& interval) {
  const auto& tokens =
      static_cast<const TnxMainIndexTokenKeyEngine&>(cursor.IndexPath().IndexEngine()->KeyEngine());
  const auto end = [&](const Variant& token) {
    TnxRangeInfo info{.riKey = std::vector<std::byte>(tokens.KeyLength()), .riValid = true};
    tokens.InternalBuildKey(token.ToText(), 0, info.riKey.data());
    return info;
  };
  cursor.stcRangeSet(end(interval.low), end(interval.high));
}

}  // namespace

// Index and range

std::span<const IndexInfo> TnxSqlTableProxy::Indices() const {
  const TnxBaseTableDescriptor& table = Descriptor();
  if (indices_of_ == &table) return indices_;
  indices_.clear();
  const TnxMainIndicesDescriptor* indices = table.IndicesDescriptor();
  // After an upgrade of the system, text may sort differently. An index of such text can't be used
  // before the table is packed. It is taken for one with a filter, which queries pass over too.
  const auto may_be_outdated = [this] {
    return !cursor_->IsOpen() || cursor_->Get().Table().IndicesEngine()->NLSVersionChanged();
  };
  for (int32_t i = 0; indices != nullptr && i < indices->IndexCount(); ++i) {
    const TnxIndexDescriptor& index = indices->IndexDescriptor(i);
    indices_.push_back(IndexInfo::Of(index));
    if (IsStored() && may_be_outdated() && index.RequiresPack()) indices_.back().has_filter = true;
  }
  for (const auto& temporary : temporary_indices_) {
    IndexInfo& index = indices_.emplace_back(temporary->Indices().front());
    index.descriptor = nullptr;
    for (TnxSqlIndexSegmentInfo& segment : index.segments)
      segment.field = FieldByName(temporary->GetField(segment.field).GetName())->Number();
  }
  indices_of_ = &table;
  return indices_;
}

const IndexInfo* TnxSqlTableProxy::ActiveIndex() const {
  if (active_temporary_ != nullptr)
    return GetIndexInfo(*this, active_temporary_->ActiveIndex()->name);
  const int32_t number = Cursor().sbcGetIndexID();
  return number < 0 ? nullptr : &Indices()[static_cast<size_t>(number)];
}

void TnxSqlTableProxy::SetIndex(std::string_view name) {
  std::string_view active;
  if (active_temporary_ != nullptr) {
    active = active_temporary_->ActiveIndex()->name;
  } else if (const auto* index = Cursor().IndexPath().IndexEngine()) {
    active = index->IndexName();
  }
  if (active == name) return;
  for (const auto& temporary : temporary_indices_) {
    if (!IndexNameExists(*temporary, name)) continue;
    active_temporary_ = temporary.get();
    return ResetRange();
  }
  const std::span<const IndexInfo> indices = Indices();
  const auto found = std::ranges::find(indices, name, &IndexInfo::name);
  const ErrorCode code =
      found == indices.end()
          ? Cursor().sbcSwitchToIndex(name, -1, /*stay_on_record=*/false)
          : Cursor().sbcSwitchToIndex({}, static_cast<int32_t>(found - indices.begin()),
                                      /*stay_on_record=*/false);
  if (code != ErrorCode::kSuccess) {
    throw EnxBaseException(
        code, fmt::format("Unable to set active index to \"{}\" on table \"{}\". Reason: {}",
                          BreakMarks(name), BreakMarks(name_), kStandardMessageMark));
  }
  active_temporary_ = nullptr;
}

bool TnxSqlTableProxy::KeysHold(const TnxSqlFieldProxy& column) const {
  const auto* index = active_temporary_ == nullptr ? Cursor().IndexPath().IndexEngine() : nullptr;
  return index != nullptr && index->KeyEngine().HoldsField(column.Number());
}

void TnxSqlTableProxy::SetRange(std::span<const Variant> first, const KeyInterval& next) {
  if (active_temporary_ != nullptr) return active_temporary_->SetRange(first, next);
  const IndexInfo* index = ActiveIndex();
  if (index == nullptr) throw EnxBaseException(ErrorCode::kNoAssociatedIndex);
  if (index->HoldsTokens()) return SetTokenRange(Cursor(), next);

  // The cursor makes the keys from records, whose other fields don't matter.
  const auto key = [&](const Variant& value, std::byte* into) -> KeyValue {
    const size_t count = first.size() + (value.IsEmpty() ? 0 : 1);
    if (count == 0) return {};
    for (size_t i = 0; i < count; ++i) {
      GetField(index->segments[i].field)
          .SetValueIn(into, i < first.size() ? first[i] : value, {.non_strict = true});
    }
    const bool whole = value.IsEmpty() || next.prefix_length == 0;
    return {.data = {into, record_length_},
            .field_count = static_cast<uint32_t>(whole ? count : count - 1),
            .partial_length = whole ? 0 : next.prefix_length};
  };
  std::byte* const low_record = buffer_ + 2 * size_t{record_length_};
  RangeEnd start{key(next.low, low_record), next.low_inclusive || next.low.IsEmpty()};
  RangeEnd end{next.low == next.high ? start.key : key(next.high, low_record + record_length_),
               next.high_inclusive || next.high.IsEmpty()};
  if (first.size() < index->segments.size() && !index->segments[first.size()].ascending)
    std::swap(start, end);
  nxCheckErrorCode(Cursor().sbcRangeSet(start, end));
}

void TnxSqlTableProxy::SetRangeToValue(const Variant& value) { SetRange({&value, 1}, {}); }

void TnxSqlTableProxy::ResetRange() { Ranged().Cursor().sbcRangeReset(); }

// Many rows

// An exact count may read a damaged table as a whole. Only that of an empty one is asked for.
bool TnxSqlTableProxy::IsEmpty() {
  const auto count = [&](bool estimate) {
    uint32_t rows = 0;
    nxCheckErrorCode(
        Cursor().sbcGetRecordCount(TnxRecordCountOption::rcoTotalRecordCount, rows, estimate));
    return rows;
  };
  return count(/*estimate=*/true) == 0 && count(/*estimate=*/false) == 0;
}

uint32_t TnxSqlTableProxy::GetRecordCount(bool estimate) {
  uint32_t count = 0;
  nxCheckErrorCode(Ranged().Cursor().sbcGetRecordCount(
      TnxRecordCountOption::rcoClientFilteredKeyCount, count, estimate));
  return count;
}

uint64_t TnxSqlTableProxy::RowsVersion() const {
  const TableUse* use = Cursor().UsedTable();
  return times_emptied_ + (use != nullptr ? use->Root().Changes() : 0);
}

bool TnxSqlTableProxy::Scan(FunctionRef<bool(const RowBatch&)> take, Direction direction,
                            WalkNeeds needs) {
  const Scanning scanning(*this);
  return active_temporary_ != nullptr ? WalkTemporaryIndex(take, direction)
                                      : Walk(take, direction, needs);
}

bool TnxSqlTableProxy::Walk(FunctionRef<bool(const RowBatch&)> take, Direction direction,
                            WalkNeeds needs) {
  const auto take_records = [&](RecordBatch& records) {
    if (detach_batches) records.Detach();
    const RowBatch::Source source{this, records.Records().data(), records.Refs().data()};
    return take(RowBatch{{&source, 1}, records.Count()});
  };
  return Cursor().stcWalk(direction == Direction::kForward, take_records, needs);
}

bool ScanPage(TnxSqlTableProxy& table, FunctionRef<bool(const RowBatch&)> take, Direction direction,
              WalkNeeds needs, RowPage& page) {
  const IndexInfo* index = table.ActiveIndex();
  const bool temporary = index != nullptr && index->descriptor == nullptr;
  if (temporary) return table.Scan(take, direction, needs);

  const Scanning scanning(table);
  const auto take_records = [&](RecordBatch& records) {
    if (table.detach_batches) records.Detach();
    const RowBatch::Source source{&table, records.Records().data(), records.Refs().data()};
    if (!take(RowBatch{{&source, 1}, records.Count()})) return false;
    constexpr uint64_t kMost = RecordBatch::kMostRecords;
    records.Expect(static_cast<uint32_t>(std::min(page.skip, kMost) + std::min(page.limit, kMost)));
    return true;
  };
  TnxServerTableCursor& cursor = table.Cursor();
  const bool forward = direction == Direction::kForward;
  if (page.skip > 0 && std::in_range<uint32_t>(page.skip) &&
      !IsError(cursor.sbcRecNoSet(static_cast<uint32_t>(page.skip), /*flip_order=*/!forward))) {
    page.skip = 0;
    return cursor.stcWalkOn(forward, take_records);
  }
  return cursor.stcWalk(forward, take_records, needs);
}

RefNr TnxSqlTableProxy::IndexedRef(const std::byte* entry) const {
  return Load<RefNr>(entry + active_temporary_->fields_.back().Slot().offset);
}

bool TnxSqlTableProxy::WalkTemporaryIndex(FunctionRef<bool(const RowBatch&)> take,
                                          Direction direction) {
  std::array<const std::byte*, kMostRows> records;
  std::array<RefNr, kMostRows> refs;
  const RowBatch::Source source{this, records.data(), refs.data()};
  const auto fetch = [&](const RowBatch& entries) {
    fetched_rows_.resize(std::max(fetched_rows_.size(), size_t{entries.count} * record_length_));
    uint32_t count = 0;
    for (const std::byte* entry : std::span(entries.sources.front().records, entries.count)) {
      if (!ReadRecordByRefNr(IndexedRef(entry))) continue;
      std::byte* const copy = &fetched_rows_[size_t{count} * record_length_];
      std::memcpy(copy, buffer_, record_length_);
      records[count] = copy;
      refs[count++] = ref;
    }
    return count == 0 || take(RowBatch{{&source, 1}, count});
  };
  active_temporary_->detach_batches = detach_batches;
  return active_temporary_->Walk(fetch, direction);
}

bool TnxSqlTableProxy::Iterate(FunctionRef<bool()> visit, Direction direction) {
  const auto each_row = [&](const RowBatch& batch) {
    return std::ranges::all_of(batch.Rows(), [&](RowNumber row) {
      batch.StandOn(row);
      return visit();
    });
  };
  return Scan(each_row, direction);
}

void TnxSqlTableProxy::IterateRefNrs(FunctionRef<void(std::span<const RefNr>)> take) {
  const auto take_batch = [&](const RowBatch& batch) {
    take({batch.sources.front().refs, batch.count});
    return true;
  };
  Scan(take_batch, Direction::kForward, {.keys_only = true});
}

// One row

bool TnxSqlTableProxy::First() {
  Ranged().Cursor().sbcSetToBegin();
  return Next();
}

bool TnxSqlTableProxy::Last() {
  Ranged().Cursor().sbcSetToEnd();
  return GetPriorRecord();
}

bool TnxSqlTableProxy::Next() { return Move(Direction::kForward); }
bool TnxSqlTableProxy::GetPriorRecord() { return Move(Direction::kBackward); }

bool TnxSqlTableProxy::Move(Direction direction) {
  if (active_temporary_ != nullptr) {
    while (active_temporary_->Move(direction)) {
      if (ReadRecordByRefNr(IndexedRef(active_temporary_->record))) return true;
    }
    SetNullRow();
    return false;
  }
  SetNullRow();
  TnxServerTableCursor& cursor = Cursor();
  if (!cursor.stcRecordGetNeighbour(direction == Direction::kForward, buffer_)) return false;
  static_cast<CurrentRow&>(*this) = {buffer_, cursor.IndexPath().RefNr()};
  return true;
}

bool TnxSqlTableProxy::ReadRecordByRefNr(RefNr wanted) {
  return ReadByRefNr(wanted, /*lock=*/false);
}

bool TnxSqlTableProxy::ReadByRefNr(RefNr wanted, bool lock) {
  SetNullRow();
  const TnxLockType type = lock ? TnxLockType::nxltWriteLock : TnxLockType::nxltNoLock;
  if (!Cursor().stcRecordGetByRef(wanted, type, buffer_)) return false;
  static_cast<CurrentRow&>(*this) = {buffer_, wanted};
  return true;
}

}  // namespace nx
