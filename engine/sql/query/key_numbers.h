#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "engine/sql/tree/row_batch.h"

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

 private:
  // A key is a row of words. A value of up to 4 bytes takes one, with a 1 above it; a longer one
  // its length plus 1, and then its bytes filled up with zeros. NULL is one word of zeros.
  using Word = uint64_t;
  struct Slot {
    uint32_t hash = 0;
    uint32_t start = 0;  // of the key in `known_`; 0 when the slot is free
  };

  void Encode(const TnxSqlFieldProxy& column, const RowBatch& batch, RowSet rows);
  uint32_t NumberOf(std::span<const Word> key, uint32_t hash);
  void Grow();

  std::span<TnxSqlFieldProxy* const> columns_;
  size_t most_words_ = 0;                  // of a key
  std::vector<Word> keys_;                 // of the batch, `most_words_` apart
  std::array<uint32_t, kMostRows> sizes_;  // of these
  std::vector<Word> known_;                // each key behind a word with its size and its number
  std::vector<Slot> slots_;                // a power of two, at most half of them in use
  uint32_t count_ = 0;
};

}  // namespace nx
