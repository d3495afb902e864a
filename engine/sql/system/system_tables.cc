/*
 * Keeps the list of system tables and opens them by name. RegisterSystemTables hands over two
 * functions: Exists tells whether a name is in kTables, and Open makes the table from that entry's
 * definition. #META lists kTables itself.
 */
#include "engine/sql/system/system_tables.h"

#include <algorithm>
#include <array>

#include "engine/sql/system/definitions.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/table_proxy.h"

namespace nx {
namespace {

// `define` takes the database even if the columns don't depend on it, so that the entries share
// one signature.
struct NamedTable {
  std::string_view name;
  std::string_view description;
  SystemTableDef (*define)(TnxSqlDatabaseProxy& database);
};

// For the tables whose columns are the same in every database.
template <SystemTableDef (*kDefine)()>
SystemTableDef Fixed(TnxSqlDatabaseProxy& /*database*/) {
  // Built on first use and then shared by all databases. Each kDefine has its own, so #INDICES and
  // #INDEXES, which name the same function, share one.
  static const SystemTableDef definition = kDefine();
  return definition;
}

// Declared ahead because kTables names it and its body reads kTables.
SystemTableDef MetaTable();

// The size has to grow with the list: an entry that isn't filled in would have an empty name and a
// null `define`.
constexpr std::array<NamedTable, 25> kTables{{
    {"#META", "This table", Fixed<MetaTable>},
    {"#TABLES", "Base tables", TablesTable},
    {"#FIELDS", "Fields", Fixed<FieldsTable>},
    {"#INDICES", "Indices", Fixed<IndicesTable>},
    {"#INDEXES", "Indexes", Fixed<IndicesTable>},
    {"#INDEXFIELDS", "Index segments", Fixed<IndexFieldsTable>},
    {"#FILES", "Physical files", Fixed<FilesTable>},
    {"#DUMMY", "Virtual test table with NULL as only row/column", Fixed<DummyTable>},
    {"#FUNCTIONS", "User-defined functions", Fixed<FunctionsTable>},
    {"#PROCEDURES", "Stored procedures", Fixed<ProceduresTable>},
    {"#PROCEDURE_ARGUMENTS", "Stored procedure arguments", Fixed<ProcedureArgumentsTable>},
    {"#TRIGGERS", "Triggers", Fixed<TriggersTable>},
    {"#VIEWS", "Views", Fixed<ViewsTable>},
    {"#COLLATIONS", "Supported collations", Fixed<CollationsTable>},
    {"#CODEPAGES", "Supported code pages", Fixed<CodePagesTable>},
    {"#CHECK_CONSTRAINTS", "Check constraints", Fixed<ChecksTable>},
    {"#REFERENCES", "Referential constraints", Fixed<ReferencesTable>},
    {"#FUNCTION_ARGUMENTS", "Stored function arguments", Fixed<FunctionArgumentsTable>},
    {"#SCHEMAS", "Known database aliases", Fixed<SchemasTable>},
    {"#FOREIGNKEY_CONSTRAINTS", "Foreign Key Constraints", Fixed<ForeignKeysTable>},
    {"#FOREIGNKEY_CONSTRAINTS_REFERENCING_COLUMNS", "Foreign Key Constraints Referencing Columns",
     Fixed<ReferencingColumnsTable>},
    {"#FOREIGNKEY_CONSTRAINTS_REFERENCED_COLUMNS", "Foreign Key Constraints Referenced Columns",
     Fixed<ReferencedColumnsTable>},
    {"#ASSEMBLIES", "Known assemblies", Fixed<AssembliesTable>},
    {"#ASSEMBLYFUNCTIONS", "Functions of an Assembly", Fixed<AssemblyFunctionsTable>},
    {"#SERVER_SETTINGS", "ServerSettings", Fixed<ServerSettingsTable>},
}};

SystemTableDef MetaTable() {
  // The rows are places in kTables, so changing the order of the entries changes METATABLE_INDEX.
  SystemTable<size_t> t([](const SystemQuery&, EachRow<size_t> add) {
    for (size_t i = 0; i < kTables.size(); ++i) add(i);
  });
  t.Number("METATABLE_INDEX", [](size_t i) { return i; });
  t.Text("METATABLE_NAME", [](size_t i) { return kTables[i].name; });
  t.Text("METATABLE_DESCRIPTION", 256, [](size_t i) { return kTables[i].description; });
  return t.Done();
}

// Letter case doesn't matter, so "#tables" finds "#TABLES". The result points into kTables and
// stays valid.
const NamedTable* Find(std::string_view name) {
  const auto found = std::ranges::find_if(
      kTables, [&](const NamedTable& table) { return EqualIgnoringAsciiCase(table.name, name); });
  return found == kTables.end() ? nullptr : &*found;
}

bool Exists(std::string_view name) { return Find(name) != nullptr; }

std::unique_ptr<TnxSqlTableProxy> Open(TnxSqlDatabaseProxy& database, std::string_view name) {
  // The name must be one that Exists accepts, as Find gives null for others.
  const NamedTable& table = *Find(name);
  // Passes on the name as kTables spells it, not as the caller did.
  return SystemColumns::Open(table.define(database), database, table.name);
}

}  // namespace

void RegisterSystemTables() { InstallSystemTables({Exists, Open}); }

}  // namespace nx
