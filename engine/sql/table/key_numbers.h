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

// Numbers the different combinations of values that some columns have, from 0 and in the order in
// which it meets them. Goes by the stored bytes: what only a locale calls equal gets two numbers.
//
// The columns are no BLOBs, and outlive it.
class KeyNumbers {
 public:
  explicit KeyNumbers(std::span<TnxSqlFieldProxy* const> columns);

  // Sets the number of each of the rows. Returns those whose combination is new, listed in `room`.
  RowSet Assign(const RowBatch& batch, RowSet rows, std::span<uint32_t, kMostRows> numbers,
                std::span<RowNumber, kMostRows> room);

  [[nodiscard]] uint32_t Count() const { return count_; }
  // In bytes.
  [[nodiscard]] size_t Memory() const {
    return known_.capacity() * sizeof(Word) + slots_.size() * sizeof(Slot);
  }
  void Clear();

  // A key is a row of words: each value in its turn, filled up with zeros. This is the end of one
  // that is being written.
  using Word = uint64_t;
  struct KeyEnd {
    void Add(Word word) {
      *next++ = word;
      hash = (std::rotl(hash, 26) ^ word) * 0x9E3779B97F4A7C15;
    }

    Word* next;
    Word hash;  // its high bits are the good ones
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
  // The key's slot, or the free one where it belongs.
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
  std::vector<Word> keys_;              // of the batch, `most_words_` apart
  std::array<KeyEnd, kMostRows> ends_;  // of these
  LargeVector<Word> known_;             // each key behind a word with its size and its number
  LargeVector<Slot> slots_;             // a power of two, at most half of them in use
  uint32_t count_ = 0;
};

}  // namespace nx
