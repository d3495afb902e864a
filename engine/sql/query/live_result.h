#pragma once

#include <memory>
#include <vector>

#include "engine/sql/expression/expr_node.h"
#include "engine/sql/table/field_def_list.h"

namespace nx {

class TnxServerBaseCursor;
class TnxSqlTableProxy;

// A column of a live result: one of the table's, maybe under another name, or a calculated one.
struct LiveColumn {
  TnxSqlColumnDef definition;  // but for its name, only calculated columns need it
  std::unique_ptr<TnxSqlExprNode> expression = nullptr;  // null for one of the table's
  int32_t field = -1;                                    // the number of that one
};

// Makes a cursor that shows the table's rows through these columns and writes changes to the table.
// It keeps the proxy's index and range. If there is a condition, it only shows rows for which that
// is true. Key fields that aren't among the columns are added, hidden from clients.
//
// Condition and expressions must be unbound copies. Parameters and functions of the session keep
// the values that they have in the run. Errors of the expressions are errors of the cursor. Throws
// when one of them can't be bound to this table alone.
std::shared_ptr<TnxServerBaseCursor> CreateLiveMapping(TnxSqlContext& run,
                                                       std::unique_ptr<TnxSqlTableProxy> table,
                                                       std::unique_ptr<TnxSqlExprNode> condition,
                                                       std::vector<LiveColumn> columns);

}  // namespace nx
