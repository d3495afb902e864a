#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "engine/sql/query/ordering.h"

namespace nx {

// Keeps the first rows of an ORDER BY with TOP, while the rows of a SELECT come into its result.
//
// The result is sorted and cut now and then. A row that sorts after the last one kept can't reach
// the TOP and is skipped.
//
// An index may give the order of the first columns only, as one on `day` does for "SELECT TOP 10
// ... ORDER BY day, name". Reading then ends at the first row with a later day than the tenth row
// kept.
class TopRows {
 public:
  // `order` begins with that of the ORDER BY. All arguments outlive the object.
  TopRows(TnxSqlTableProxy& result, const Ordering& ordering, const RowOrder& order,
          uint64_t needed);

  // Here the row builder stores by how many of the first ORDER BY columns its rows are sorted.
  [[nodiscard]] size_t* SortedKeys() { return &sorted_keys_; }

  // Whether a new record may be among the first ones.
  bool MayTake(const std::byte* record);
  // Called behind each batch. Returns false when no further row is needed.
  bool EndBatch();

 private:
  TnxSqlTableProxy& result_;
  const Ordering& ordering_;
  const RowOrder& order_;
  const uint64_t needed_;
  size_t sorted_keys_ = 0;
  RowOrder sorted_by_;           // by the first `sorted_keys_` columns
  std::vector<std::byte> last_;  // of the rows kept; empty before the first cut
  bool ended_ = false;
};

}  // namespace nx
