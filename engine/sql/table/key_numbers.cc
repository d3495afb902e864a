#include "engine/sql/table/key_numbers.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <limits>
#include <utility>

#include "engine/base/thread/paced_growth.h"
#include "engine/sql/table/table_proxy.h"

namespace nx {
namespace {

using Word = uint64_t;

constexpr size_t kFirstSlots = 64;
// A hash table with up to this many slots fits into the processor's cache. It is kept sparse, so
// that few keys collide.
constexpr size_t kNearSlots = 4096;
// Marks NULL. No value's first word consists of this bit alone.
constexpr Word kNull = Word{1} << 63;

constexpr size_t MostWords(size_t field_length) { return field_length / sizeof(Word) + 2; }

// Reads no further than `size` bytes, and fills up with zeros.
inline Word LoadUpTo(const std::byte* bytes, size_t size) {
  if (size >= 8) return Load<Word>(bytes);
  if (size >= 4)
    return Load<uint32_t>(bytes) | Word{Load<uint32_t>(bytes + size - 4)} << 8 * (size - 4);
  if (size >= 2)
    return Load<uint16_t>(bytes) | Word{Load<uint16_t>(bytes + size - 2)} << 8 * (size - 2);
  return size == 1 ? Load<uint8_t>(bytes) : 0;
}

using KeyEnd = KeyNumbers::KeyEnd;

// The encoders don't branch on values, apart from the length of a long text. The processor couldn't
// predict such branches, and that would cost more than the words that they save. `open` is 0 for
// NULL, and has all bits set otherwise.

void EncodeBytes(const std::byte* field, size_t length, Word open, KeyEnd& key) {
  for (; length >= sizeof(Word); length -= sizeof(Word), field += sizeof(Word))
    key.Add(Load<Word>(field) & open);
  key.Add((LoadUpTo(field, length) & open) | (kNull & ~open));
}

// Encodes a text that ends with a zero, in pieces of 24 characters.
template <typename Unit>
void EncodeText(const std::byte* field, size_t length, Word open, KeyEnd& key) {
  constexpr size_t kPiece = 24 * sizeof(Unit);
  constexpr Word kLowBits = ~Word{0} / std::numeric_limits<Unit>::max();
  constexpr Word kHighBits = kLowBits << (8 * sizeof(Unit) - 1);
  Word null = kNull & ~open;
  for (size_t piece = 0;; piece += kPiece) {
#pragma GCC unroll 6
    for (size_t i = 0; i < kPiece; i += sizeof(Word)) {
      const size_t left = length - piece - i;
      const Word word = LoadUpTo(field + piece + i, left) & open;
      const Word zeros = (word - kLowBits) & ~word & kHighBits;  // the lowest one is right
      key.Add((word & (zeros ^ (zeros - 1))) | std::exchange(null, 0));
      if (left <= sizeof(Word)) return;
      open = zeros == 0 ? ~Word{0} : 0;
    }
    if (open == 0) return;
  }
}

void EncodeCountedText(const std::byte* field, size_t length, Word open, KeyEnd& key) {
  const size_t size = std::min<size_t>(Load<uint8_t>(field), length - 1) & open;
  key.Add(size | (kNull & ~open));
  for (size_t at = 0; at < size; at += sizeof(Word)) key.Add(LoadUpTo(field + 1 + at, size - at));
}

}  // namespace

KeyNumbers::KeyNumbers(std::span<TnxSqlFieldProxy* const> columns) : columns_(columns) {
  for (const TnxSqlFieldProxy* column : columns) most_words_ += MostWords(column->GetLength());
  Clear();
}

void KeyNumbers::Clear() {
  known_ = LargeVector<Word>(1);
  slots_ = LargeVector<Slot>(kFirstSlots);
  count_ = 0;
}

RowSet KeyNumbers::Assign(const RowBatch& batch, RowSet rows,
                          std::span<uint32_t, kMostRows> numbers,
                          std::span<RowNumber, kMostRows> room) {
  keys_.resize(std::max(keys_.size(), rows.size() * most_words_));
  for (size_t i = 0; i < rows.size(); ++i) ends_[i] = {&keys_[i * most_words_], 0};
  for (const TnxSqlFieldProxy* column : columns_) Encode(*column, batch, rows);

  size_t new_count = 0;
  const Word* start = keys_.data();
  for (size_t i = 0; i < rows.size(); ++i, start += most_words_) {
    if (slots_.size() > kNearSlots) LookAhead(i, rows.size());
    const std::span<const Word> key(start, ends_[i].next);
    const uint32_t hash = HashOf(i);
    Slot& slot = Find(key, hash);
    if (slot.start != 0) {
      numbers[rows[i]] = static_cast<uint32_t>(known_[slot.start - 1]);
    } else {
      numbers[rows[i]] = count_;
      room[new_count++] = rows[i];
      Add(key, hash, slot);
    }
  }
  return room.first(new_count);
}

void KeyNumbers::Encode(const TnxSqlFieldProxy& column, const RowBatch& batch, RowSet rows) {
  switch (column.GetType()) {
    case TnxFieldType::nxtShortString:
      return EncodeEach<EncodeCountedText>(column, batch, rows);
    case TnxFieldType::nxtNullString:
      return EncodeEach<EncodeText<uint8_t>>(column, batch, rows);
    case TnxFieldType::nxtWideString:
      return EncodeEach<EncodeText<uint16_t>>(column, batch, rows);
    default:
      return EncodeEach<EncodeBytes>(column, batch, rows);
  }
}

template <auto encode>
void KeyNumbers::EncodeEach(const TnxSqlFieldProxy& column, const RowBatch& batch, RowSet rows) {
  const FieldSlot slot = column.Slot();
  const std::byte* const* records = batch.RecordsOf(column.Row());
  for (size_t i = 0; i < rows.size(); ++i) {
    const std::byte* record = records != nullptr ? records[rows[i]] : column.Row().record;
    KeyEnd key = ends_[i];
    encode(record + slot.offset, slot.shape.length, Word{slot.IsNull(record)} - 1, key);
    ends_[i] = key;
  }
}

// Fetches the slot of a later key into the processor's cache, and for a nearer one the known key in
// its slot. Must be inlined: GCC drops the call of a function that does nothing else.
[[gnu::always_inline]] inline void KeyNumbers::LookAhead(size_t key, size_t keys) const {
  constexpr size_t kAhead = 16;
  if (key + 2 * kAhead < keys) __builtin_prefetch(&slots_[HomeOf(HashOf(key + 2 * kAhead))]);
  if (key + kAhead >= keys) return;
  const uint32_t hash = HashOf(key + kAhead);
  const size_t home = HomeOf(hash);
  const size_t start = slots_[(home + (slots_[home].hash != hash)) & (slots_.size() - 1)].start;
  __builtin_prefetch(&known_[std::max<size_t>(start, 1) - 1]);
  __builtin_prefetch(&known_[std::min(start + 2, known_.size() - 1)]);
}

inline KeyNumbers::Slot& KeyNumbers::Find(std::span<const Word> key, uint32_t hash) {
  for (size_t place = HomeOf(hash);; place = After(place)) {
    Slot& slot = slots_[place];
    if (slot.start == 0) return slot;
    if (slot.hash != hash) continue;
    const Word* known = &known_[slot.start];
    if (known[-1] >> 32 != key.size()) continue;
    size_t same = 0;
    while (same < key.size() && known[same] == key[same]) ++same;
    if (same == key.size()) return slot;
  }
}

void KeyNumbers::Add(std::span<const Word> key, uint32_t hash, Slot& slot) {
  ReservePaced(known_, known_.size() + 1 + key.size());
  known_.push_back(Word{key.size()} << 32 | count_);
  slot = {hash, static_cast<uint32_t>(known_.size())};
  known_.insert(known_.end(), key.begin(), key.end());
  if (++count_ > slots_.size() / (slots_.size() < kNearSlots ? 16 : 2)) Grow();
}

void KeyNumbers::Grow() {
  LargeVector<Slot> others;
  ResizePaced(others, 2 * slots_.size());
  others.swap(slots_);
  for (TimeoutPace pace; const Slot& slot : others) {
    pace.Step();
    if (slot.start == 0) continue;
    size_t place = HomeOf(slot.hash);
    while (slots_[place].start != 0) place = After(place);
    slots_[place] = slot;
  }
}

}  // namespace nx
