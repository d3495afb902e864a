#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "engine/base/bytes.h"
#include "engine/base/function_ref.h"
#include "engine/storage/cache/large_vector.h"
#include "engine/storage/disk/block_types.h"

namespace nx {

class TokenKeyEngine;
struct Tokens;

// Numbers different tokens, from 0 in the order in which they first come.
class TokenNumbers {
 public:
  // The token fits into a key.
  uint32_t NumberOf(std::u16string_view token);
  [[nodiscard]] uint32_t Count() const { return static_cast<uint32_t>(starts_.size()); }
  // Forgets this token and all later ones.
  void CutAt(uint32_t number);

  // The token's length and its units, in the form in which a key begins.
  [[nodiscard]] Bytes Token(uint32_t number) const;
  // About how much memory this token and all later ones take.
  [[nodiscard]] size_t BytesFrom(uint32_t number) const;

 private:
  static constexpr uint32_t kFree = UINT32_MAX;
  struct Slot {
    uint32_t hash = 0;
    uint32_t number = kFree;
  };

  [[nodiscard]] std::u16string_view Units(uint32_t number) const;
  // The token's own, or the free one that it would get.
  Slot& SlotOf(std::u16string_view token, uint32_t hash);
  void Grow();

  LargeVector<char16_t> text_;  // each token behind its length
  LargeVector<size_t> starts_;  // by number
  // A power of two, at most half of them used. Filled in the order of the numbers, so that the last
  // token is in no other one's way and can simply be taken out.
  LargeVector<Slot> slots_;
};

// The tokens of some records. Most are the same few words, so that each is only a number here, and
// only different spellings are ever compared.
class TokenNotes {
 public:
  // Cuts tokens as the keys do.
  void Add(const Tokens& tokens, const TokenKeyEngine& keys, RefNr ref, uint32_t location);
  [[nodiscard]] size_t RecordCount() const { return records_.size(); }

  // These three concern the records from `first` on, counted from 0 as they came.
  void CutAt(size_t first);
  [[nodiscard]] size_t BytesFrom(size_t first) const;
  // In the order of the index. Of the equal tokens of a record only the first one is given.
  using Taker = FunctionRef<void(Bytes token, RefNr ref, uint32_t location)>;
  void InOrder(size_t first, const TokenKeyEngine& keys, Taker take);

 private:
  struct Record {
    RefNr ref;
    uint32_t location;
    uint32_t spellings_before;
    size_t first_token;
  };
  struct Entry {
    uint32_t spelling;
    uint32_t record;
  };

  uint32_t RankSpellings(size_t first_token, const TokenKeyEngine& keys);
  void TakeWord(std::span<Entry> entries, Taker take) const;

  TokenNumbers spellings_;
  LargeVector<uint32_t> tokens_;  // the numbers of their spellings
  LargeVector<Record> records_;
  LargeVector<uint32_t> ranks_;  // by spelling; mean something only while tokens are put in order
};

}  // namespace nx
