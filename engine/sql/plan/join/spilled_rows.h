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

// Takes over from BufferedRows when a table doesn't fit into memory: rows and hash table are in
// scratch memory, which can go to the disk.
class SpilledRows {
 public:
  // In which order rows with equal keys are found.
  enum class Order : uint8_t { kAsAdded, kFirstThenLatest };
  using Fits = FunctionRef<bool(RowNumber row, uint32_t number)>;

  // The key may be empty. Key and table must outlive this object.
  SpilledRows(TnxSqlTableProxy& table, UsedBytes used, const JoinKey& key, Order order);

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
  [[nodiscard]] uint64_t PlaceOf(uint64_t number) const { return number * entry_.size(); }
  // Adds the next entry to those with this hash. Returns the number of the one that follows it.
  uint32_t Link(uint64_t hash);
  // Calls `probe` for each row, with the number of the first entry that has its hash, or kNone.
  bool ForEachFirst(const RowBatch& batch, RowSet rows, Fits probe);
  [[nodiscard]] uint32_t FirstWith(uint64_t hash);
  // Gives the numbers of the entries that have the row's key, from `number` on.
  bool ProbeFrom(uint32_t number, const RowBatch& batch, RowNumber row, Fits partner);

  TnxSqlTableProxy& table_;
  const UsedBytes used_;
  const JoinKey& key_;
  const Order order_;
  // An entry has the number of the next one with the same hash, the number of the last one of them
  // (only the first one's is right), a reference number and a record, padded to a multiple of 4
  // bytes.
  ScratchMemory entries_;
  ScratchHashTable firsts_;
  uint32_t count_ = 0;
  // The entry that was read last.
  std::vector<std::byte> entry_;
  const std::byte* record_;
  RefNr ref_ = 0;
};

}  // namespace nx
