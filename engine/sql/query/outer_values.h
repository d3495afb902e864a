#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "engine/sql/table/field_proxy.h"

namespace nx {

class TnxSqlContext;

// The values that a correlated query took from the rows around it. What it found holds while they
// stay. So this reads "c" once for each row of "a", and not for each of "b":
//
//   SELECT ... FROM a WHERE EXISTS
//     (SELECT * FROM b WHERE b.x = a.x AND b.y > (SELECT AVG(y) FROM c WHERE c.z = a.z))
class OuterValues {
 public:
  // Whether the columns have the values of the last call, that was in this run, and this thread has
  // changed no table since.
  [[nodiscard]] bool AreSame(const TnxSqlContext& context,
                             std::span<const TnxSqlFieldProxy* const> columns);

 private:
  uint64_t run_ = 0;
  uint64_t own_changes_ = 0;
  std::vector<std::byte> values_;  // each behind a byte that says whether it is NULL
  std::vector<std::byte> now_;
};

}  // namespace nx
