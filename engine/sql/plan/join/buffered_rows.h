#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "engine/sql/plan/access/join_key.h"
#include "engine/sql/plan/access/row_request.h"
#include "engine/storage/cache/memory_share.h"

namespace nx {

class RowOrder;

// Copies of rows of one table, in memory and in the order in which they came, that a join reads
// many times; with a key, it finds the partners of a row among them by a hash table.
class BufferedRows {
 public:
  // In which order rows with equal keys are found.
  enum class Order : uint8_t { kAsAdded, kFirstThenLatest };

  // The key may be empty. It and the table outlive the rows.
  BufferedRows(TnxSqlTableProxy& table, const JoinKey& key);

  // Of a batch of the table alone. False, and none is added, when the memory for them and their
  // part of the hash table is refused.
  [[nodiscard]] bool Add(const RowBatch& batch, RowSet rows);
  // After the last row. Equal ones stay as they came.
  void Sort(const RowOrder& order);
  // Last of all, if there is a key.
  void BuildHashTable(Order order);

  [[nodiscard]] uint32_t Count() const { return static_cast<uint32_t>(records_.size()); }
  [[nodiscard]] const std::byte* Record(uint32_t number) const { return records_[number]; }
  [[nodiscard]] RefNr Ref(uint32_t number) const { return refs_[number]; }
  // The rows from this one on.
  [[nodiscard]] RowBatch::Source From(uint32_t number) const;
  // All rows, in batches, until `take` says false.
  bool Scan(RowSink take) const;

  // For each of the rows in their order: `partner(row, number)` for each kept row with an equal
  // key, then `done(row)`. Ends with the first false of either.
  template <typename Partner, typename Done>
  bool Probe(const RowBatch& batch, RowSet rows, Partner partner, Done done) const {
    Firsts firsts;
    FindFirsts(batch, rows, firsts);
    const bool hash_decides = key_.HashDecides();
    for (const RowNumber row : rows) {
      for (uint32_t number = firsts[row]; number != kNone; number = next_[number]) {
        if ((hash_decides || key_.Equal(records_[number], batch, row)) && !partner(row, number))
          return false;
      }
      if (!done(row)) return false;
    }
    return true;
  }

 private:
  static constexpr uint32_t kNone = UINT32_MAX;
  using Firsts = std::array<uint32_t, kMostRows>;
  struct Slot {
    uint64_t hash = 0;
    uint32_t first = kNone;
    uint32_t last = kNone;
  };

  // The slot that has the hash, or the free one where it belongs.
  [[nodiscard]] size_t Find(uint64_t hash) const;
  void Link(uint32_t number, uint64_t hash, Order order);
  void FindFirsts(const RowBatch& batch, RowSet rows, Firsts& firsts) const;

  TnxSqlTableProxy& table_;
  const JoinKey& key_;
  MemoryShare share_;
  std::vector<std::unique_ptr<std::byte[]>> pieces_;  // each record with its number behind it
  MutableBytes room_;                                 // in the last piece
  std::vector<const std::byte*> records_;
  std::vector<RefNr> refs_;
  std::vector<Slot> slots_;     // a power of two of them, at most half in use
  int shift_ = 0;               // leaves of a hash the number of its slot
  std::vector<uint32_t> next_;  // for each row, the next one with the same hash
};

}  // namespace nx
