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
constexpr uint32_t kEach = kNone - 1;  // a row that may have any key is tested with each entry
// Where the parts of an entry stand, behind the number of the next one.
constexpr size_t kLastOffset = sizeof(uint32_t);
constexpr size_t kRefOffset = kLastOffset + sizeof(uint32_t);
constexpr size_t kRecordOffset = kRefOffset + sizeof(RefNr);
constexpr size_t kBatchBytes = 64 << 10;

// A chain only has rows with the same hash, so there is nothing to compare.
bool AnyChain(uint64_t /*first*/) { return true; }

}  // namespace

SpilledRows::SpilledRows(TnxSqlTableProxy& table, UsedBytes used, const JoinKey& key, Order order)
    : table_(table),
      used_(std::move(used)),
      key_(key),
      order_(order),
      entries_(table.Database().Cache()),
      firsts_(table.Database().Cache()),
      entry_((kRecordOffset + table.RecordLength() + 3) / 4 * 4),
      record_(&entry_[kRecordOffset]) {}

void SpilledRows::Add(const RowBatch& batch, RowSet rows) {
  JoinKey::Hashes hashes;
  RowList room;
  RowSet keyed;
  if (!key_.Empty()) keyed = key_.Hash(JoinKey::Side::kOwn, batch, rows, hashes, room);
  const RowBatch::Source& from = batch.sources.front();
  for (const RowNumber row : rows) {
    uint32_t next = kNone;
    if (!keyed.empty() && keyed.front() == row) {
      keyed = keyed.subspan(1);
      next = Link(hashes[row]);
    }
    Store<uint32_t>(entry_.data(), next);
    Store<uint32_t>(&entry_[kLastOffset], count_);
    Store<RefNr>(&entry_[kRefOffset], from.refs[row]);
    used_.Copy(from.records[row], &entry_[kRecordOffset]);
    entries_.Write(PlaceOf(count_++), entry_);
  }
}

uint32_t SpilledRows::Link(uint64_t hash) {
  const std::optional<uint64_t> first = firsts_.FindOrAdd(hash, count_, AnyChain);
  if (!first) return kNone;
  std::byte* const last = entries_.ForWriting(PlaceOf(*first) + kLastOffset);
  const uint32_t before = Load<uint32_t>(last);
  if (order_ == Order::kAsAdded) Store<uint32_t>(last, count_);
  std::byte* const next = entries_.ForWriting(PlaceOf(before));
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
  firsts_.Clear();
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
  ref_ = Load<RefNr>(&entry_[kRefOffset]);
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
      records[row] = &entries[PlaceOf(row) + kRecordOffset];
      refs[row] = Load<RefNr>(&entries[PlaceOf(row) + kRefOffset]);
    }
    if (!take(batch, batch.Rows())) return false;
  }
  return true;
}

bool SpilledRows::ForEachFirst(const RowBatch& batch, RowSet rows, Fits probe) {
  JoinKey::Hashes hashes;
  RowList room;
  RowSet keyed = key_.Hash(JoinKey::Side::kOther, batch, rows, hashes, room);
  return std::ranges::all_of(rows, [&](RowNumber row) {
    if (keyed.empty() || keyed.front() != row) return probe(row, kNone);
    keyed = keyed.subspan(1);
    const bool any_key = key_.HasValues() && hashes[row] == JoinKey::kAnyKey;
    return probe(row, any_key ? kEach : FirstWith(hashes[row]));
  });
}

uint32_t SpilledRows::FirstWith(uint64_t hash) {
  return static_cast<uint32_t>(firsts_.Find(hash, AnyChain).value_or(kNone));
}

bool SpilledRows::ProbeFrom(uint32_t number, const RowBatch& batch, RowNumber row, Fits partner) {
  const auto goes_on = [&](uint32_t one) {
    return (!key_.HashDecides() && !key_.Equal(record_, batch, row)) || partner(row, one);
  };
  if (number == kEach) {
    for (uint32_t each = 0; each < count_; ++each) {
      Row(each);
      if (!goes_on(each)) return false;
    }
    return true;
  }
  for (uint32_t any = key_.HasValues() ? FirstWith(JoinKey::kAnyKey) : kNone; number != any;) {
    uint32_t& chain = number < any ? number : any;
    const uint32_t one = chain;
    Row(one);
    chain = Load<uint32_t>(entry_.data());
    if (!goes_on(one)) return false;
  }
  return true;
}

bool SpilledRows::AddPartners(const RowBatch& batch, RowSet rows, Combinations& joined, Fits fits) {
  const auto add = [&](RowNumber row, uint32_t number) {
    return !fits(row, number) || joined.AddCopy(row, record_, ref_);
  };
  return ForEachFirst(batch, rows, [&](RowNumber row, uint32_t first) {
    return ProbeFrom(first, batch, row, add) && joined.EndRow(row);
  });
}

void SpilledRows::FindAny(const RowBatch& batch, RowSet rows, Fits fits, std::span<bool> found) {
  const auto differs = [&](RowNumber row, uint32_t number) { return !fits(row, number); };
  ForEachFirst(batch, rows, [&](RowNumber row, uint32_t first) {
    found[row] = !ProbeFrom(first, batch, row, differs);
    return true;
  });
}

}  // namespace nx
