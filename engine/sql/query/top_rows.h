#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "engine/sql/query/ordering.h"

namespace nx {

// Keeps the first rows of an ORDER BY with TOP, while the rows of a SELECT come into its result.
//
// The result is sorted and cut now and then. A row that sorts after the last one kept can't reach
// the TOP and is skipped. Where an index gives the order of the first columns, nothing is needed
// from the row on at which they change behind the last one kept.
class TopRows {
 public:
  // `order` begins with that of the ORDER BY. All arguments outlive the object.
  TopRows(TnxSqlTableProxy& result, const Ordering& ordering, const RowOrder& order,
          uint64_t needed);

  // Where the row builder tells by how many keys the rows come in order.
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
  RowOrder sorted_by_;           // by those keys
  std::vector<std::byte> last_;  // of the rows kept; empty before the first cut
  bool ended_ = false;
};

}  // namespace nx
