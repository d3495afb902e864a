#pragma once

#include <memory>
#include <vector>

#include "engine/sql/expression/expr_node.h"
#include "engine/sql/table/field_def_list.h"

namespace nx {

class TnxServerBaseCursor;
class TnxSqlTableProxy;

// A column of a live result: the table's column of that name, or one that is calculated.
struct LiveColumn {
  TnxSqlColumnDef definition;  // but for its name, only calculated columns need it
  std::unique_ptr<TnxSqlExprNode> expression = nullptr;  // null for one of the table's
};

// A cursor that shows the table's rows through the columns and writes through to the table. It has
// the proxy's index and range, and only the rows for which the condition is true, if there is one.
// Key fields that aren't among the columns are added, hidden from clients.
//
// Condition and expressions are copies that nobody has bound. They keep the values that parameters
// and the session's state have in the run, and their errors are those of the cursor. Throws when
// one can't be bound to the table alone.
std::shared_ptr<TnxServerBaseCursor> CreateLiveMapping(TnxSqlContext& run,
                                                       std::unique_ptr<TnxSqlTableProxy> table,
                                                       std::unique_ptr<TnxSqlExprNode> condition,
                                                       std::vector<LiveColumn> columns);

}  // namespace nx
