#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "engine/sql/tree/row_batch.h"
#include "engine/storage/cache/large_vector.h"

namespace nx {

class TnxSqlFieldProxy;

// Numbers the different combinations of values in some columns: from 0, in the order in which they
// first appear. Compares the stored bytes, so two texts that are equal only in a locale get two
// numbers.
//
// The columns must be no BLOBs, and must outlive it.
class KeyNumbers {
 public:
  explicit KeyNumbers(std::span<TnxSqlFieldProxy* const> columns);

  // Sets the number of each row. Returns the rows whose combination is new, listed in `room`.
  RowSet Assign(const RowBatch& batch, RowSet rows, std::span<uint32_t, kMostRows> numbers,
                std::span<RowNumber, kMostRows> room);

  [[nodiscard]] uint32_t Count() const { return count_; }
  // In bytes.
  [[nodiscard]] size_t Memory() const {
    return known_.capacity() * sizeof(Word) + slots_.size() * sizeof(Slot);
  }
  void Clear();

  // A key is written as words: one value after the other, each filled up with zeros. KeyEnd is the
  // place behind the last word of a key that is being written.
  using Word = uint64_t;
  struct KeyEnd {
    void Add(Word word) {
      *next++ = word;
      hash = (std::rotl(hash, 26) ^ word) * 0x9E3779B97F4A7C15;
    }

    Word* next;
    Word hash;  // its high bits are the best mixed ones
  };

 private:
  struct Slot {
    uint32_t hash = 0;
    uint32_t start = 0;  // of the key in `known_`; 0 when the slot is free
  };

  void Encode(const TnxSqlFieldProxy& column, const RowBatch& batch, RowSet rows);
  template <auto encode>
  void EncodeEach(const TnxSqlFieldProxy& column, const RowBatch& batch, RowSet rows);
  void LookAhead(size_t key, size_t keys) const;
  // Returns the slot of the key or, for a new key, the free slot where it belongs.
  Slot& Find(std::span<const Word> key, uint32_t hash);
  void Add(std::span<const Word> key, uint32_t hash, Slot& slot);
  void Grow();

  [[nodiscard]] uint32_t HashOf(size_t key) const {
    return static_cast<uint32_t>(ends_[key].hash >> 32);
  }
  [[nodiscard]] size_t HomeOf(uint32_t hash) const { return hash * slots_.size() >> 32; }
  [[nodiscard]] size_t After(size_t place) const { return (place + 1) & (slots_.size() - 1); }

  std::span<TnxSqlFieldProxy* const> columns_;
  size_t most_words_ = 0;               // of a key
  std::vector<Word> keys_;              // the keys of the batch, one every `most_words_`
  std::array<KeyEnd, kMostRows> ends_;  // of the keys in `keys_`
  LargeVector<Word> known_;  // the known keys, each behind a word with its size and its number
  LargeVector<Slot> slots_;  // their number is a power of two, and at most half of them are in use
  uint32_t count_ = 0;
};

}  // namespace nx
