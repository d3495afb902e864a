#pragma once

#include <memory>

#include "engine/sql/table/table_proxy.h"
#include "engine/sql/tree/root_node.h"

namespace nx {

// The rows of a routine that stands in place of a table. Only a call tells what columns they have,
// so the first one is made while the query is bound; each call's rows are copied into one result.
class CalledTable {
 public:
  // Leaves the routine's cursor in the result, or throws.
  using Call = FunctionRef<void(StatementResult&)>;

  CalledTable(TnxSqlContext& context, Call call);

  [[nodiscard]] TnxSqlTableProxy& Table() const { return *table_; }
  // Calls again, unless the last call was in this run and `same_arguments`. Throws when the
  // routine gives another number of columns than at first.
  void Refresh(TnxSqlContext& context, bool same_arguments, Call call);

 private:
  std::unique_ptr<TnxSqlTableProxy> table_;
  std::unique_ptr<TnxSqlTableProxy> first_rows_;  // until they are asked for
  uint64_t run_;                                  // of the last call
};

}  // namespace nx
