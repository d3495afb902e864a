#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "engine/sql/plan/access/join_key.h"
#include "engine/sql/plan/access/row_request.h"
#include "engine/sql/plan/join/combinations.h"
#include "engine/storage/rows/scratch_hash_table.h"

namespace nx {

// Takes over from BufferedRows when a table doesn't fit into memory: rows and hash table are in
// scratch memory, which can go to the disk. Among rows with equal keys the first one is found
// first, and then the others from the latest on.
class SpilledRows {
 public:
  // The key must not be empty. Key and table must outlive this object.
  SpilledRows(TnxSqlTableProxy& table, const JoinKey& key);

  // The batch must have only this table.
  void Add(const RowBatch& batch, RowSet rows);

  [[nodiscard]] uint32_t Count() const { return count_; }
  // All rows, in batches, until `take` says false.
  bool Scan(RowSink take);
  // As in BufferedRows.
  bool AddPartners(const RowBatch& batch, RowSet rows, Combinations& joined,
                   FunctionRef<bool(RowNumber row, uint32_t number)> fits);

 private:
  [[nodiscard]] uint64_t PlaceOf(uint64_t number) const { return number * entry_.size(); }

  TnxSqlTableProxy& table_;
  const JoinKey& key_;
  // An entry has the number of the next one with the same hash, a reference number and a record,
  // padded to a multiple of 4 bytes.
  ScratchMemory entries_;
  ScratchHashTable firsts_;
  std::vector<std::byte> entry_;  // room for one
  uint32_t count_ = 0;
};

}  // namespace nx
