#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "engine/sql/plan/access/join_key.h"
#include "engine/sql/plan/access/row_request.h"
#include "engine/sql/plan/join/combinations.h"
#include "engine/sql/plan/join/used_bytes.h"
#include "engine/storage/rows/scratch_hash_table.h"

namespace nx {

class RowOrder;

// Takes over from BufferedRows when a table doesn't fit into memory, or has several keys: rows and
// hash tables are in scratch memory, which can go to the disk.
class SpilledRows {
 public:
  // In which order rows with equal keys are found.
  enum class Order : uint8_t { kAsAdded, kFirstThenLatest };
  using Fits = FunctionRef<bool(RowNumber row, uint32_t number)>;

  // Keys and table must outlive this object. Several keys need Order::kAsAdded.
  SpilledRows(TnxSqlTableProxy& table, UsedBytes used, std::span<const JoinKey> keys, Order order);

  // The batch must have only this table.
  void Add(const RowBatch& batch, RowSet rows);
  // Equal rows stay as they came.
  void Sort(const RowOrder& order);

  [[nodiscard]] uint32_t Count() const { return count_; }
  // One row, until another one is read.
  RowBatch::Source Row(uint32_t number);
  // All rows, in batches, until `take` says false.
  bool Scan(RowSink take);
  // As in BufferedRows.
  bool AddPartners(const RowBatch& batch, RowSet rows, Combinations& joined, Fits fits);
  void FindAny(const RowBatch& batch, RowSet rows, Fits fits, std::span<bool> found);

 private:
  // The entries from this one on that have the same hash by one of the keys.
  struct Chain {
    size_t key;
    uint32_t next;
  };
  // A batch, hashed by one of the keys.
  struct Hashed {
    JoinKey::Hashes hashes;
    RowList room;
    RowSet left;  // the rows without NULL, from the one that comes next on

    // Called for one row after the other.
    [[nodiscard]] std::optional<uint64_t> Take(RowNumber row);
  };

  [[nodiscard]] uint64_t PlaceOf(uint64_t number) const { return number * entry_.size(); }
  [[nodiscard]] std::vector<Hashed> Hash(JoinKey::Side side, const RowBatch& batch, RowSet rows);
  // Adds the next entry to those with this hash. Returns the number of the one that follows it.
  uint32_t Link(size_t key, uint64_t hash);
  // Gives each row to `probe`, with the chains in which its partners are.
  bool ForEachRow(const RowBatch& batch, RowSet rows,
                  FunctionRef<bool(RowNumber row, std::span<Chain> chains)> probe);
  [[nodiscard]] Chain ChainOf(size_t key, uint64_t hash);
  // Gives the entries of the chains that have the row's key, each once.
  bool Probe(std::span<Chain> chains, const RowBatch& batch, RowNumber row, Fits partner);

  TnxSqlTableProxy& table_;
  const UsedBytes used_;
  const std::span<const JoinKey> keys_;
  const Order order_;
  // An entry has, for each key, the number of the next one with the same hash and the number of the
  // last one of them (only the first one's is right). A reference number and a record follow,
  // padded to a multiple of 4 bytes.
  ScratchMemory entries_;
  std::vector<ScratchHashTable> firsts_;  // one for each key
  const size_t ref_offset_;
  const size_t record_offset_;
  uint32_t count_ = 0;
  // The entry that was read last.
  std::vector<std::byte> entry_;
  const std::byte* record_;
  RefNr ref_ = 0;
};

}  // namespace nx
