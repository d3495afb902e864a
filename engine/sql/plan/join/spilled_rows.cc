#include "engine/sql/plan/join/spilled_rows.h"

#include <algorithm>
#include <array>

#include "engine/base/thread/thread_context.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/table_proxy.h"

namespace nx {
namespace {

constexpr uint32_t kNone = UINT32_MAX;
// Where the reference number and the record stand in an entry.
constexpr size_t kRefOffset = sizeof(uint32_t);
constexpr size_t kRecordOffset = kRefOffset + sizeof(RefNr);
constexpr size_t kBatchBytes = 64 << 10;

// A chain only has rows with the same hash, so there is nothing to compare.
bool AnyChain(uint64_t /*first*/) { return true; }

}  // namespace

SpilledRows::SpilledRows(TnxSqlTableProxy& table, const JoinKey& key)
    : table_(table),
      key_(key),
      entries_(table.Database().Cache()),
      firsts_(table.Database().Cache()),
      entry_((kRecordOffset + table.RecordLength() + 3) / 4 * 4) {}

void SpilledRows::Add(const RowBatch& batch, RowSet rows) {
  JoinKey::Hashes hashes;
  RowList room;
  RowSet keyed = key_.Hash(&JoinRelation::own, batch, rows, hashes, room);
  const RowBatch::Source& from = batch.sources.front();
  for (const RowNumber row : rows) {
    uint32_t next = kNone;
    if (!keyed.empty() && keyed.front() == row) {
      keyed = keyed.subspan(1);
      if (const std::optional<uint64_t> first = firsts_.FindOrAdd(hashes[row], count_, AnyChain)) {
        std::byte* const behind_first = entries_.ForWriting(PlaceOf(*first));
        next = Load<uint32_t>(behind_first);
        Store<uint32_t>(behind_first, count_);
      }
    }
    Store<uint32_t>(entry_.data(), next);
    Store<RefNr>(&entry_[kRefOffset], from.refs[row]);
    std::copy_n(from.records[row], table_.RecordLength(), &entry_[kRecordOffset]);
    entries_.Write(PlaceOf(count_++), entry_);
  }
}

bool SpilledRows::Scan(RowSink take) {
  const auto most =
      static_cast<uint32_t>(std::clamp<size_t>(kBatchBytes / entry_.size(), 1, kMostRows));
  std::vector<std::byte> entries(PlaceOf(most));
  std::array<const std::byte*, kMostRows> records;
  std::array<RefNr, kMostRows> refs;
  const RowBatch::Source source{&table_, records.data(), refs.data()};
  for (uint32_t first = 0; first < count_; first += most) {
    CheckThreadTimeout();
    const RowBatch batch{{&source, 1}, std::min(count_ - first, most)};
    entries_.Read(PlaceOf(first), std::span(entries).first(PlaceOf(batch.count)));
    for (const RowNumber row : batch.Rows()) {
      records[row] = &entries[PlaceOf(row) + kRecordOffset];
      refs[row] = Load<RefNr>(&entries[PlaceOf(row) + kRefOffset]);
    }
    if (!take(batch, batch.Rows())) return false;
  }
  return true;
}

bool SpilledRows::AddPartners(const RowBatch& batch, RowSet rows, Combinations& joined,
                              FunctionRef<bool(RowNumber row, uint32_t number)> fits) {
  JoinKey::Hashes hashes;
  RowList room;
  RowSet keyed = key_.Hash(&JoinRelation::other, batch, rows, hashes, room);
  const std::byte* const record = &entry_[kRecordOffset];
  for (const RowNumber row : rows) {
    uint32_t number = kNone;
    if (!keyed.empty() && keyed.front() == row) {
      keyed = keyed.subspan(1);
      number = static_cast<uint32_t>(firsts_.Find(hashes[row], AnyChain).value_or(kNone));
    }
    for (; number != kNone; number = Load<uint32_t>(entry_.data())) {
      entries_.Read(PlaceOf(number), entry_);
      if ((key_.HashDecides() || key_.Equal(record, batch, row)) && fits(row, number) &&
          !joined.AddCopy(row, record, Load<RefNr>(&entry_[kRefOffset])))
        return false;
    }
    if (!joined.EndRow(row)) return false;
  }
  return true;
}

}  // namespace nx
