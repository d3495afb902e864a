#pragma once

#include "engine/sql/query/table_exp.h"
#include "engine/sql/tree/node_list.h"

namespace nx {

class TnxSqlDatabaseProxy;

// A stored view, for the table reference that names it. Each reference loads a copy of its own from
// the routine dictionary, simplifies it and reads its query.
class ViewDefinition : public TnxSqlRootNode {
 public:
  // Names inside a view never mean columns of the statement that reads it.
  TnxSqlFieldProxy* ResolveColumn(TnxSqlContext& /*context*/, ColumnQuestion& /*question*/) final {
    return nullptr;
  }
  [[nodiscard]] TnxSqlDatabaseProxy* HomeOfView() const final { return home; }

  // The derived class lists these two among its members.
  OptionalChild<TnxSqlNodeList> column_names{this};  // of TnxSqlInsertItem
  Child<TnxSqlTableExp> query{this};

  // The database from which the view was loaded. Tables and functions that it names without a
  // database are there.
  TnxSqlDatabaseProxy* home = nullptr;
};

}  // namespace nx
