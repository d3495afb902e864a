#include "engine/sql/plan/join/spilled_rows.h"

#include <algorithm>
#include <array>
#include <utility>

#include "engine/base/thread/thread_context.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/storage/rows/sort_engine.h"

namespace nx {
namespace {

constexpr uint32_t kNone = UINT32_MAX;
// In place of a chain's key: the chain has all entries, since the outer row may have any key.
constexpr size_t kEachEntry = SIZE_MAX;
// An entry begins with these two numbers for each key.
constexpr size_t kLinkSize = 2 * sizeof(uint32_t);
constexpr size_t NextOffset(size_t key) { return key * kLinkSize; }
constexpr size_t LastOffset(size_t key) { return key * kLinkSize + sizeof(uint32_t); }
constexpr size_t kBatchBytes = 64 << 10;

// A chain only has rows with the same hash, so there is nothing to compare.
bool AnyChain(uint64_t /*first*/) { return true; }

}  // namespace

SpilledRows::SpilledRows(TnxSqlTableProxy& table, UsedBytes used, std::span<const JoinKey> keys,
                         Order order)
    : table_(table),
      used_(std::move(used)),
      keys_(keys),
      order_(order),
      entries_(table.Database().Cache()),
      ref_offset_(NextOffset(keys.size())),
      record_offset_(ref_offset_ + sizeof(RefNr)),
      entry_((record_offset_ + table.RecordLength() + 3) / 4 * 4),
      record_(&entry_[record_offset_]) {
  for (size_t key = 0; key < keys.size(); ++key) firsts_.emplace_back(table.Database().Cache());
}

std::optional<uint64_t> SpilledRows::Hashed::Take(RowNumber row) {
  if (left.empty() || left.front() != row) return std::nullopt;
  left = left.subspan(1);
  return hashes[row];
}

std::vector<SpilledRows::Hashed> SpilledRows::Hash(JoinKey::Side side, const RowBatch& batch,
                                                   RowSet rows) {
  std::vector<Hashed> hashed(keys_.size());
  for (size_t key = 0; key < keys_.size(); ++key) {
    Hashed& by = hashed[key];
    by.left = keys_[key].Hash(side, batch, rows, by.hashes, by.room);
  }
  return hashed;
}

void SpilledRows::Add(const RowBatch& batch, RowSet rows) {
  std::vector<Hashed> hashed = Hash(JoinKey::Side::kOwn, batch, rows);
  const RowBatch::Source& from = batch.sources.front();
  for (const RowNumber row : rows) {
    for (size_t key = 0; key < keys_.size(); ++key) {
      const std::optional<uint64_t> hash = hashed[key].Take(row);
      Store<uint32_t>(&entry_[NextOffset(key)], hash ? Link(key, *hash) : kNone);
      Store<uint32_t>(&entry_[LastOffset(key)], count_);
    }
    Store<RefNr>(&entry_[ref_offset_], from.refs[row]);
    used_.Copy(from.records[row], &entry_[record_offset_]);
    entries_.Write(PlaceOf(count_++), entry_);
  }
}

uint32_t SpilledRows::Link(size_t key, uint64_t hash) {
  const std::optional<uint64_t> first = firsts_[key].FindOrAdd(hash, count_, AnyChain);
  if (!first) return kNone;
  std::byte* const last = entries_.ForWriting(PlaceOf(*first) + LastOffset(key));
  const uint32_t before = Load<uint32_t>(last);
  if (order_ == Order::kAsAdded) Store<uint32_t>(last, count_);
  std::byte* const next = entries_.ForWriting(PlaceOf(before) + NextOffset(key));
  const uint32_t behind = Load<uint32_t>(next);
  Store<uint32_t>(next, count_);
  return behind;
}

void SpilledRows::Sort(const RowOrder& order) {
  const uint32_t length = table_.RecordLength();
  RowStore sorted(entries_.Cache(), length + sizeof(RefNr));
  Scan([&](const RowBatch& batch, RowSet rows) {
    const RowBatch::Source& from = batch.sources.front();
    for (const RowNumber row : rows) {
      std::byte* const to = sorted.Append();
      std::copy_n(from.records[row], length, to);
      Store<RefNr>(to + length, from.refs[row]);
    }
    return true;
  });
  TnxMergeSortEngine(order).Sort(sorted);
  entries_.Clear();
  for (ScratchHashTable& firsts : firsts_) firsts.Clear();
  RowStore::Reader reader(sorted);
  std::array<const std::byte*, kMostRows> records;
  std::array<RefNr, kMostRows> refs;
  const RowBatch::Source source{&table_, records.data(), refs.data()};
  for (count_ = 0; count_ < sorted.Count();) {
    CheckThreadTimeout();
    const RowBatch batch{{&source, 1}, reader.Read(count_, /*forward=*/true, records)};
    for (const RowNumber row : batch.Rows()) refs[row] = Load<RefNr>(records[row] + length);
    Add(batch, batch.Rows());
  }
}

RowBatch::Source SpilledRows::Row(uint32_t number) {
  entries_.Read(PlaceOf(number), entry_);
  ref_ = Load<RefNr>(&entry_[ref_offset_]);
  return {&table_, &record_, &ref_};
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
      records[row] = &entries[PlaceOf(row) + record_offset_];
      refs[row] = Load<RefNr>(&entries[PlaceOf(row) + ref_offset_]);
    }
    if (!take(batch, batch.Rows())) return false;
  }
  return true;
}

bool SpilledRows::ForEachRow(const RowBatch& batch, RowSet rows,
                             FunctionRef<bool(RowNumber row, std::span<Chain> chains)> probe) {
  std::vector<Hashed> hashed = Hash(JoinKey::Side::kOther, batch, rows);
  std::vector<Chain> chains;
  return std::ranges::all_of(rows, [&](RowNumber row) {
    chains.clear();
    for (size_t key = 0; key < keys_.size(); ++key) {
      const std::optional<uint64_t> hash = hashed[key].Take(row);
      if (!hash) continue;
      const bool has_values = keys_[key].HasValues();
      const bool any_key = has_values && *hash == JoinKey::kAnyKey;
      chains.push_back(any_key ? Chain{kEachEntry, count_ > 0 ? 0 : kNone} : ChainOf(key, *hash));
      if (has_values && !any_key) chains.push_back(ChainOf(key, JoinKey::kAnyKey));
    }
    return probe(row, chains);
  });
}

SpilledRows::Chain SpilledRows::ChainOf(size_t key, uint64_t hash) {
  return {key, static_cast<uint32_t>(firsts_[key].Find(hash, AnyChain).value_or(kNone))};
}

bool SpilledRows::Probe(std::span<Chain> chains, const RowBatch& batch, RowNumber row,
                        Fits partner) {
  // With several keys, `partner` tests them all.
  const bool compares = keys_.size() == 1 && !keys_.front().HashDecides();
  while (true) {
    uint32_t number = kNone;
    for (const Chain& chain : chains) number = std::min(number, chain.next);
    if (number == kNone) return true;
    Row(number);
    for (auto& [key, next] : chains) {
      if (next != number) continue;
      next = key != kEachEntry     ? Load<uint32_t>(&entry_[NextOffset(key)])
             : number + 1 < count_ ? number + 1
                                   : kNone;
    }
    if ((!compares || keys_.front().Equal(record_, batch, row)) && !partner(row, number))
      return false;
  }
}

bool SpilledRows::AddPartners(const RowBatch& batch, RowSet rows, Combinations& joined, Fits fits) {
  const auto add = [&](RowNumber row, uint32_t number) {
    return !fits(row, number) || joined.AddCopy(row, record_, ref_);
  };
  return ForEachRow(batch, rows, [&](RowNumber row, std::span<Chain> chains) {
    return Probe(chains, batch, row, add) && joined.EndRow(row);
  });
}

void SpilledRows::FindAny(const RowBatch& batch, RowSet rows, Fits fits, std::span<bool> found) {
  const auto differs = [&](RowNumber row, uint32_t number) { return !fits(row, number); };
  ForEachRow(batch, rows, [&](RowNumber row, std::span<Chain> chains) {
    found[row] = !Probe(chains, batch, row, differs);
    return true;
  });
}

}  // namespace nx
