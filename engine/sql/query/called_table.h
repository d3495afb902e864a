#pragma once

#include <memory>

#include "engine/sql/table/table_proxy.h"
#include "engine/sql/tree/root_node.h"

namespace nx {

// The rows of a routine that is called in place of a table. Unless its columns are known
// beforehand, the first call is made while the query is bound. The rows of each call are copied
// into the same result.
class CalledTable {
 public:
  // Leaves the routine's cursor in the result, or throws.
  using Call = FunctionRef<void(StatementResult&)>;

  // `known` has the columns of the routine, or is null. If arguments come from rows, there is none
  // yet, so that the first call only tells the columns. What it changes must be `undone` then.
  CalledTable(TnxSqlContext& context, const TnxSqlTableProxy* known, bool undone, Call call);

  [[nodiscard]] TnxSqlTableProxy& Table() const { return *table_; }
  // Calls the routine again, unless it was called in this run with the same arguments. Throws when
  // the number of columns has changed.
  void Refresh(TnxSqlContext& context, bool same_arguments, Call call);

 private:
  std::unique_ptr<TnxSqlTableProxy> table_;
  std::unique_ptr<TnxSqlTableProxy> first_rows_;  // until they are asked for
  uint64_t run_ = 0;                              // of the last call
};

}  // namespace nx
