#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "engine/sql/table/field_proxy.h"

namespace nx {

class TnxSqlContext;

// The values that a correlated query has taken from the rows around it. As long as they stay the
// same, so does its result. In this example, "c" is read once for each row of "a", and not for each
// row of "b":
//
//   SELECT ... FROM a WHERE EXISTS
//     (SELECT * FROM b WHERE b.x = a.x AND b.y > (SELECT AVG(y) FROM c WHERE c.z = a.z))
class OuterValues {
 public:
  // True if the columns have the same values as at the last call. That call must have been in this
  // run, and this thread must not have changed any table since.
  [[nodiscard]] bool AreSame(const TnxSqlContext& context,
                             std::span<const TnxSqlFieldProxy* const> columns);

 private:
  uint64_t run_ = 0;
  uint64_t own_changes_ = 0;
  std::vector<std::byte> values_;  // each has a byte before it that tells whether it is NULL
  std::vector<std::byte> now_;
};

}  // namespace nx
