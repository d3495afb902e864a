#pragma once

#include <memory>

#include "engine/sql/table/table_proxy.h"
#include "engine/sql/tree/root_node.h"

namespace nx {

// The rows of a routine that is called in place of a table. Its columns are known only after a
// call. So the first call is made while the query is bound. The rows of each call are copied into
// the same result.
class CalledTable {
 public:
  // Leaves the routine's cursor in the result, or throws.
  using Call = FunctionRef<void(StatementResult&)>;

  // If arguments come from rows, there is none yet, and the first call only tells the columns. What
  // a routine changes in it must be undone.
  CalledTable(TnxSqlContext& context, bool undone, Call call);

  [[nodiscard]] TnxSqlTableProxy& Table() const { return *table_; }
  // Calls the routine again, unless it was called in this run with the same arguments. Throws when
  // the number of columns has changed.
  void Refresh(TnxSqlContext& context, bool same_arguments, Call call);

 private:
  std::unique_ptr<TnxSqlTableProxy> table_;
  std::unique_ptr<TnxSqlTableProxy> first_rows_;  // until they are asked for
  uint64_t run_;                                  // of the last call
};

}  // namespace nx
