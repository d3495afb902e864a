#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "engine/sql/plan/access/join_key.h"
#include "engine/sql/plan/access/row_request.h"
#include "engine/storage/rows/scratch_hash_table.h"

namespace nx {

// The rows of a hash join's driving table, when they are too many for BufferedRows: the same, but
// in scratch memory. Of rows with equal keys the first one is found first, and then the latest.
class SpilledRows {
 public:
  // The record lasts until the call returns.
  using Partner = FunctionRef<bool(RowNumber row, uint32_t number, const std::byte* record, RefNr)>;

  // The key isn't empty. It and the table outlive the rows.
  SpilledRows(TnxSqlTableProxy& table, const JoinKey& key);

  // Of a batch of the table alone.
  void Add(const RowBatch& batch, RowSet rows);

  [[nodiscard]] uint32_t Count() const { return count_; }
  // All rows, in batches, until `take` says false.
  bool Scan(RowSink take);
  // For each of the rows in their order: `partner` for each of its own with an equal key, then
  // `done`. Ends with the first false of either.
  bool Probe(const RowBatch& batch, RowSet rows, Partner partner,
             FunctionRef<bool(RowNumber)> done);

 private:
  [[nodiscard]] uint64_t PlaceOf(uint64_t number) const { return number * entry_.size(); }

  TnxSqlTableProxy& table_;
  const JoinKey& key_;
  // Each has the number of the next one with the same hash, a reference number and a record, and is
  // filled up to a multiple of 4 bytes.
  ScratchMemory entries_;
  ScratchHashTable firsts_;
  std::vector<std::byte> entry_;  // room for one
  uint32_t count_ = 0;
};

}  // namespace nx
