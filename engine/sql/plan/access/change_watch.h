#pragma once

#include <cstdint>

namespace nx {

class TnxSqlContext;
class TnxSqlTableProxy;

// Tells who keeps copies of a table's rows when they are out of date: in another run of the
// statement, and after the statement itself has changed the table. An UPDATE does that between two
// runs of its subquery. What others commit meanwhile counts from the next run on; otherwise a busy
// table would be copied again and again.
class ChangeWatch {
 public:
  // True if the table may have changed since the last call. Always call it for the same table.
  [[nodiscard]] bool NoticesChange(const TnxSqlContext& context, const TnxSqlTableProxy& table);

 private:
  uint64_t run_ = 0;
  uint64_t rows_version_ = 0;
  uint64_t own_changes_ = 0;  // of any table
};

}  // namespace nx
