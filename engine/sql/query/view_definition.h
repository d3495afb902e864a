#pragma once

#include "engine/sql/query/table_exp.h"
#include "engine/sql/tree/node_list.h"

namespace nx {

class TnxSqlDatabaseProxy;

// A stored view, as the table reference that names it sees it. That one loads a copy of its own
// from the routine dictionary, simplifies it and reads the query.
class ViewDefinition : public TnxSqlRootNode {
 public:
  // No name inside it means a column of those who read it.
  TnxSqlFieldProxy* ResolveColumn(TnxSqlContext& /*context*/, ColumnQuestion& /*question*/) final {
    return nullptr;
  }

  // The class that derives lists these two among its members.
  OptionalChild<TnxSqlNodeList> column_names{this};  // of TnxSqlInsertItem
  Child<TnxSqlTableExp> query{this};

  // Where it was loaded from, and so where the tables are that it names without a database.
  TnxSqlDatabaseProxy* home = nullptr;
};

}  // namespace nx
