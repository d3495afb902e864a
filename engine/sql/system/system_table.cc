/*
 * Turns a definition into a table that is filled on demand. Open sets up the fields and leaves a
 * function behind, which later runs Fill and stores its rows one by one.
 */
#include "engine/sql/system/system_table.h"

#include "engine/base/thread/thread_context.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/table_proxy.h"

namespace nx {

std::unique_ptr<TnxSqlTableProxy> SystemColumns::Open(SystemTableDef columns,
                                                      TnxSqlDatabaseProxy& database,
                                                      std::string_view name) {
  auto result = std::make_unique<TnxSqlTableProxy>(database, columns->definitions_);
  // Holds a share of the columns, which keeps them alive until the table is filled.
  result->MakeSystemTable(name, [columns](TnxSqlTableProxy& table, auto wanted) {
    // A pattern names no single table, so all are listed.
    if (wanted && wanted->find('%') != wanted->npos) wanted.reset();
    columns->Fill({table.Database(), wanted}, [&](FunctionRef<Variant(size_t)> value_of) {
      // Lets a long listing end in time.
      CheckThreadTimeout();
      std::byte* const row = table.NewRows(1);
      // Values are matched to fields by position.
      for (size_t column = 0; const TnxSqlFieldProxy& field : table.Fields())
        field.SetValueIn(row, value_of(column++), {.non_strict = true});
      table.InsertNewRows(1);
    });
  });
  return result;
}

}  // namespace nx
