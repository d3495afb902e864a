#include "engine/sql/query/key_numbers.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "engine/sql/table/table_proxy.h"

namespace nx {
namespace {

constexpr size_t kFirstSlots = 64;
constexpr size_t kWordSize = sizeof(uint64_t);

constexpr size_t WordsFor(size_t bytes) { return (bytes + kWordSize - 1) / kWordSize; }

uint32_t HashOf(std::span<const uint64_t> key) {
  uint64_t hash = 0;
  for (const uint64_t word : key) {
    hash = (hash ^ word) * 0x9E3779B97F4A7C15;
    hash ^= hash >> 32;
  }
  return static_cast<uint32_t>(hash);
}

template <typename Stored>
size_t EncodeShort(const std::byte* value, uint64_t* words) {
  *words = uint64_t{1} << 32 | Load<Stored>(value);
  return 1;
}

size_t EncodeLong(Bytes value, uint64_t* words) {
  const size_t count = WordsFor(value.size());
  words[count] = 0;
  words[0] = value.size() + 1;
  std::memcpy(words + 1, value.data(), value.size());
  return count + 1;
}

}  // namespace

KeyNumbers::KeyNumbers(std::span<TnxSqlFieldProxy* const> columns) : columns_(columns) {
  for (const TnxSqlFieldProxy* column : columns) most_words_ += 1 + WordsFor(column->GetLength());
  Clear();
}

void KeyNumbers::Clear() {
  known_ = std::vector<Word>(1);
  slots_ = std::vector<Slot>(kFirstSlots);
  count_ = 0;
}

RowSet KeyNumbers::Assign(const RowBatch& batch, RowSet rows,
                          std::span<uint32_t, kMostRows> numbers,
                          std::span<RowNumber, kMostRows> room) {
  keys_.resize(std::max(keys_.size(), rows.size() * most_words_));
  std::fill_n(sizes_.begin(), rows.size(), 0);
  for (const TnxSqlFieldProxy* column : columns_) Encode(*column, batch, rows);

  const auto key = [&](size_t i) { return std::span(&keys_[i * most_words_], sizes_[i]); };
  std::array<uint32_t, kMostRows> hashes;
  for (size_t i = 0; i < rows.size(); ++i) {
    hashes[i] = HashOf(key(i));
    __builtin_prefetch(&slots_[hashes[i] & (slots_.size() - 1)]);
  }
  for (size_t i = 0; i < rows.size(); ++i)
    __builtin_prefetch(&known_[slots_[hashes[i] & (slots_.size() - 1)].start]);

  size_t new_count = 0;
  for (size_t i = 0; i < rows.size(); ++i) {
    const uint32_t next = count_;
    numbers[rows[i]] = NumberOf(key(i), hashes[i]);
    if (count_ != next) room[new_count++] = rows[i];
  }
  return room.first(new_count);
}

void KeyNumbers::Encode(const TnxSqlFieldProxy& column, const RowBatch& batch, RowSet rows) {
  const FieldSlot slot = column.Slot();
  const std::byte* const* records = batch.RecordsOf(column.Row());
  const auto each = [&](auto encode) {
    for (size_t i = 0; i < rows.size(); ++i) {
      const std::byte* record = records != nullptr ? records[rows[i]] : column.Row().record;
      Word* words = &keys_[i * most_words_ + sizes_[i]];
      *words = 0;
      sizes_[i] +=
          slot.IsNull(record) ? 1 : static_cast<uint32_t>(encode(record + slot.offset, words));
    }
  };
  const TnxFieldType type = slot.shape.type;
  const size_t length = slot.shape.length;
  if (type >= TnxFieldType::nxtShortString && type <= TnxFieldType::nxtWideString) {
    each([&](const std::byte* value, Word* words) {
      return EncodeLong(FieldText(type, {value, length}), words);
    });
  } else if (length == sizeof(uint32_t)) {
    each([](const std::byte* value, Word* words) { return EncodeShort<uint32_t>(value, words); });
  } else if (length == sizeof(uint16_t)) {
    each([](const std::byte* value, Word* words) { return EncodeShort<uint16_t>(value, words); });
  } else if (length == sizeof(uint8_t)) {
    each([](const std::byte* value, Word* words) { return EncodeShort<uint8_t>(value, words); });
  } else {
    each([&](const std::byte* value, Word* words) { return EncodeLong({value, length}, words); });
  }
}

inline uint32_t KeyNumbers::NumberOf(std::span<const Word> key, uint32_t hash) {
  for (size_t place = hash;; ++place) {
    Slot& slot = slots_[place & (slots_.size() - 1)];
    if (slot.start == 0) {
      known_.push_back(Word{key.size()} << 32 | count_);
      slot = {hash, static_cast<uint32_t>(known_.size())};
      known_.insert(known_.end(), key.begin(), key.end());
      if (2 * size_t{++count_} > slots_.size()) Grow();
      return count_ - 1;
    }
    if (slot.hash != hash) continue;
    const Word* known = &known_[slot.start];
    if (known[-1] >> 32 != key.size()) continue;
    Word difference = 0;
    for (size_t i = 0; i < key.size(); ++i) difference |= known[i] ^ key[i];
    if (difference == 0) return static_cast<uint32_t>(known[-1]);
  }
}

void KeyNumbers::Grow() {
  for (const Slot& slot : std::exchange(slots_, std::vector<Slot>(2 * slots_.size()))) {
    if (slot.start == 0) continue;
    size_t place = slot.hash;
    while (slots_[place & (slots_.size() - 1)].start != 0) ++place;
    slots_[place & (slots_.size() - 1)] = slot;
  }
}

}  // namespace nx
