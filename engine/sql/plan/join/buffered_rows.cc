#include "engine/sql/plan/join/buffered_rows.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "engine/base/thread/paced_growth.h"
#include "engine/base/thread/thread_context.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/storage/rows/head_sort.h"

namespace nx {
namespace {

constexpr size_t kLargePiece = 512 << 10;

}  // namespace

BufferedRows::BufferedRows(TnxSqlTableProxy& table, const JoinKey& key)
    : table_(table), key_(key), share_(table.Database().Cache()) {}

bool BufferedRows::Add(const RowBatch& batch, RowSet rows) {
  const RowBatch::Source& from = batch.sources.front();
  const size_t length = table_.RecordLength();
  const size_t beside =
      sizeof(std::byte*) + 2 * sizeof(RefNr) + sizeof(uint32_t) + 4 * sizeof(Slot);
  if (!share_.Reserve((Count() + rows.size()) * (length + beside))) return false;
  ReservePaced(records_, Count() + rows.size());
  ReservePaced(refs_, Count() + rows.size());
  for (const RowNumber row : rows) {
    if (room_.empty()) {
      const size_t row_size = length + sizeof(RefNr);
      const size_t most = std::max<size_t>(kMostRows, kLargePiece / row_size);
      const size_t size = row_size * std::clamp<size_t>(records_.size(), 4, most);
      auto* const memory = static_cast<std::byte*>(TakeLargeMemory(size));
      pieces_.push_back(Piece(memory, {size}));
      room_ = {memory, size};
    }
    std::memcpy(room_.data(), from.records[row], length);
    Store<RefNr>(room_.data() + length, from.refs[row]);
    records_.push_back(room_.data());
    refs_.push_back(from.refs[row]);
    room_ = room_.subspan(length + sizeof(RefNr));
  }
  return true;
}

void BufferedRows::Sort(const RowOrder& order) {
  std::vector<SortEntry> entries(Count());
  for (uint32_t number = 0; number < Count(); ++number) entries[number].row = records_[number];
  SortByHeads(entries, order);
  for (uint32_t number = 0; number < Count(); ++number) {
    records_[number] = entries[number].row;
    refs_[number] = Load<RefNr>(records_[number] + table_.RecordLength());
  }
}

RowBatch::Source BufferedRows::From(uint32_t number) const {
  return {&table_, records_.data() + number, refs_.data() + number};
}

bool BufferedRows::Scan(RowSink take) const {
  for (uint32_t first = 0; first < Count(); first += kMostRows) {
    CheckThreadTimeout();
    const RowBatch::Source source = From(first);
    const RowBatch batch{{&source, 1}, std::min(Count() - first, kMostRows)};
    if (!take(batch, batch.Rows())) return false;
  }
  return true;
}

void BufferedRows::BuildHashTable(Order order) {
  ResizePaced(slots_, std::bit_ceil(2 * size_t{Count()} + 2));
  shift_ = 64 - std::countr_zero(slots_.size());
  next_.assign(Count(), kNone);
  uint32_t first = 0;
  Scan([&](const RowBatch& batch, RowSet rows) {
    JoinKey::Hashes hashes;
    RowList room;
    for (const RowNumber row : key_.Hash(&JoinRelation::own, batch, rows, hashes, room))
      Link(first + row, hashes[row], order);
    first += batch.count;
    return true;
  });
}

uint32_t BufferedRows::MeanPartners() const {
  constexpr uint64_t kMostSamples = 256;
  constexpr uint64_t kMostSteps = 4096;  // for each sample
  const uint64_t samples = std::min<uint64_t>(Count(), kMostSamples);
  uint64_t behind = 0;
  for (uint64_t i = 0; i < samples; ++i) {
    uint32_t number = next_[i * Count() / samples];
    for (uint64_t steps = 0; number != kNone && steps < kMostSteps; ++steps, ++behind)
      number = next_[number];
  }
  // On average, half of the others stand behind a row.
  return samples == 0 ? 1 : static_cast<uint32_t>(1 + 2 * behind / samples);
}

size_t BufferedRows::Find(uint64_t hash) const {
  size_t at = hash >> shift_;
  while (slots_[at].hash != hash && slots_[at].first != kNone) at = (at + 1) & (slots_.size() - 1);
  return at;
}

void BufferedRows::Link(uint32_t number, uint64_t hash, Order order) {
  Slot& slot = slots_[Find(hash)];
  if (slot.first == kNone) {
    slot = {hash, number, number};
    return;
  }
  next_[number] = std::exchange(next_[slot.last], number);
  if (order == Order::kAsAdded) slot.last = number;
}

void BufferedRows::FindFirsts(const RowBatch& batch, RowSet rows, Firsts& firsts) const {
  JoinKey::Hashes hashes;
  RowList room;
  const RowSet keyed = key_.Hash(&JoinRelation::other, batch, rows, hashes, room);
  if (keyed.size() < rows.size()) std::fill_n(firsts.begin(), batch.count, kNone);
  for (const RowNumber row : keyed) firsts[row] = slots_[Find(hashes[row])].first;
}

BufferedRows& RowsOfStatement::Begin(TnxSqlContext& context, TnxSqlTableProxy& table,
                                     const JoinKey& key) {
  std::shared_ptr<std::optional<BufferedRows>> rows = rows_.lock();
  if (rows == nullptr) {
    rows_ = rows = std::make_shared<std::optional<BufferedRows>>();
    context.KeepForRun(rows);
  }
  return rows->emplace(table, key);
}

void RowsOfStatement::Forget() {
  if (const auto rows = rows_.lock()) rows->reset();
}

}  // namespace nx
