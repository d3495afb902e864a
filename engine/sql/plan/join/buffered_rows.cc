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

BufferedRows::BufferedRows(const PlanRun& run, const std::vector<TnxSqlTableProxy*>& tables,
                           std::span<const JoinKey> keys, Order order)
    : keys_(keys), order_(order), share_(tables.front()->Database().Cache()) {
  for (TnxSqlTableProxy* table : tables) {
    columns_.push_back({table, UsedBytes(run, *table, sizeof(RefNr))});
    sources_.push_back({table, nullptr, nullptr});
  }
  if (keys.size() > 1) Spill();
}

bool BufferedRows::Add(const RowBatch& batch, RowSet rows) {
  if (spilled_) {
    spilled_->Add(batch, rows);
    count_ = spilled_->Count();
    return true;
  }
  constexpr size_t kBesideRecord = sizeof(std::byte*) + 2 * sizeof(RefNr);
  constexpr size_t kInHashTable = sizeof(uint32_t) + 4 * sizeof(Slot);
  size_t row_size = 0;
  for (const Column& column : columns_) row_size += column.used.Stride();
  const size_t count = count_ + rows.size();
  if (!share_.Reserve(count * (row_size + columns_.size() * kBesideRecord + kInHashTable)))
    return false;
  for (size_t i = 0; i < columns_.size(); ++i) {
    auto& [table, used, room, records, refs] = columns_[i];
    const RowBatch::Source& from =
        *std::ranges::find(batch.sources, table, &RowBatch::Source::table);
    const size_t length = table->RecordLength();
    ReservePaced(records, count);
    ReservePaced(refs, count);
    for (const RowNumber row : rows) {
      std::byte* const copy = TakeRoom(columns_[i]);
      used.Copy(from.records[row], copy);
      Store<RefNr>(copy + length, from.refs[row]);
      records.push_back(copy);
      refs.push_back(from.refs[row]);
    }
    sources_[i] = {table, records.data(), refs.data()};
  }
  count_ += static_cast<uint32_t>(rows.size());
  return true;
}

void BufferedRows::AddOrSpill(const RowBatch& batch, RowSet rows) {
  if (Add(batch, rows)) return;
  Spill();
  (void)Add(batch, rows);
}

void BufferedRows::Spill() {
  auto spilled =
      std::make_unique<SpilledRows>(*columns_.front().table, columns_.front().used, keys_, order_);
  Scan([&](const RowBatch& before, RowSet all) {
    spilled->Add(before, all);
    return true;
  });
  spilled_ = std::move(spilled);
  columns_.clear();
  pieces_.clear();
  share_.Release();
}

std::byte* BufferedRows::TakeRoom(Column& column) {
  const size_t size = column.table->RecordLength() + sizeof(RefNr);
  const size_t stride = column.used.Stride();
  if (column.room.size() < size) {
    const size_t wanted = size + stride * std::max<size_t>(column.records.size(), 3);
    const size_t piece = std::min(wanted, std::max(kLargePiece, size + stride * kMostRows));
    auto* const memory = static_cast<std::byte*>(TakeLargeMemory(piece));
    pieces_.push_back(Piece(memory, {piece}));
    column.room = {memory, piece};
  }
  std::byte* const taken = column.room.data();
  column.room = column.room.subspan(stride);
  return taken;
}

void BufferedRows::Sort(const RowOrder& order) {
  if (spilled_) return spilled_->Sort(order);
  auto& [table, used, room, records, refs] = columns_.front();
  std::vector<SortEntry> entries(count_);
  for (uint32_t number = 0; number < count_; ++number) entries[number].row = records[number];
  SortByHeads(entries, order);
  for (uint32_t number = 0; number < count_; ++number) {
    records[number] = entries[number].row;
    refs[number] = Load<RefNr>(records[number] + table->RecordLength());
  }
}

std::vector<TnxSqlTableProxy*> BufferedRows::Tables() const {
  std::vector<TnxSqlTableProxy*> tables;
  for (const Column& column : columns_) tables.push_back(column.table);
  return tables;
}

bool BufferedRows::Show(uint32_t first, uint32_t count, RowSink take) const {
  std::vector<RowBatch::Source> sources = sources_;
  for (RowBatch::Source& source : sources) {
    source.records += first;
    source.refs += first;
  }
  return take({sources, count}, FirstRows(count));
}

bool BufferedRows::Scan(RowSink take) {
  if (spilled_) return spilled_->Scan(take);
  for (uint32_t first = 0; first < count_; first += kMostRows) {
    CheckThreadTimeout();
    if (!Show(first, std::min(count_ - first, kMostRows), take)) return false;
  }
  return true;
}

void BufferedRows::BuildHashTable() {
  if (spilled_ || !slots_.empty()) return;
  ResizePaced(slots_, std::bit_ceil(2 * size_t{Count()} + 2));
  shift_ = 64 - std::countr_zero(slots_.size());
  const JoinKey& key = keys_.front();
  // Calculated values are never those of several tables.
  const auto keyed =
      key.Relations().empty()
          ? columns_.begin()
          : std::ranges::find(columns_, &key.Relations().front().own->Table(), &Column::table);
  key_records_ = keyed->records.data();
  next_.assign(Count(), kNone);
  uint32_t first = 0;
  Scan([&](const RowBatch& batch, RowSet rows) {
    JoinKey::Hashes hashes;
    RowList room;
    for (const RowNumber row : key.Hash(JoinKey::Side::kOwn, batch, rows, hashes, room))
      Link(first + row, hashes[row]);
    first += batch.count;
    return true;
  });
  if (key.HasValues()) any_key_ = slots_[Find(JoinKey::kAnyKey)].first;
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

void BufferedRows::Link(uint32_t number, uint64_t hash) {
  Slot& slot = slots_[Find(hash)];
  if (slot.first == kNone) {
    slot = {hash, number, number};
    return;
  }
  next_[number] = std::exchange(next_[slot.last], number);
  if (order_ == Order::kAsAdded) slot.last = number;
}

void BufferedRows::FindFirsts(const RowBatch& batch, RowSet rows, Firsts& firsts) const {
  JoinKey::Hashes hashes;
  RowList room;
  const JoinKey& key = keys_.front();
  const RowSet keyed = key.Hash(JoinKey::Side::kOther, batch, rows, hashes, room);
  if (keyed.size() < rows.size()) std::fill_n(firsts.begin(), batch.count, kNone);
  for (const RowNumber row : keyed) {
    firsts[row] = key.HasValues() && hashes[row] == JoinKey::kAnyKey
                      ? kEach
                      : slots_[Find(hashes[row])].first;
  }
}

BufferedRows& RowsOfStatement::Begin(const PlanRun& run, TnxSqlTableProxy& table,
                                     std::span<const JoinKey> keys) {
  std::shared_ptr<std::optional<BufferedRows>> rows = rows_.lock();
  if (rows == nullptr) {
    rows_ = rows = std::make_shared<std::optional<BufferedRows>>();
    run.context.KeepForRun(rows);
  }
  return rows->emplace(run, std::vector{&table}, keys);
}

void RowsOfStatement::Forget() {
  if (const auto rows = rows_.lock()) rows->reset();
}

}  // namespace nx
