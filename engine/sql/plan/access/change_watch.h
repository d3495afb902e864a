#pragma once

#include <cstdint>

namespace nx {

class TnxSqlContext;
class TnxSqlTableProxy;

// Tells whoever keeps copies of a table's rows when they must go: in another run of the statement,
// and once the statement itself has changed the table, as an UPDATE does between two runs of its
// subquery. What others commit meanwhile may wait for the next run; else a busy table would be
// copied again and again.
class ChangeWatch {
 public:
  // Since the last call, which was for the same table.
  [[nodiscard]] bool NoticesChange(const TnxSqlContext& context, const TnxSqlTableProxy& table);

 private:
  uint64_t run_ = 0;
  uint64_t rows_version_ = 0;
  uint64_t own_changes_ = 0;  // of any table
};

}  // namespace nx
