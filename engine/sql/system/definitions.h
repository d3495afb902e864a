#pragma once

#include "engine/sql/system/system_table.h"

namespace nx {

// One function for each system table.

// structure_tables.cc
SystemTableDef TablesTable(TnxSqlDatabaseProxy& database);  // whose longest name is a width
SystemTableDef FieldsTable();
SystemTableDef IndicesTable();
SystemTableDef IndexFieldsTable();
SystemTableDef FilesTable();

// constraint_tables.cc
SystemTableDef ChecksTable();
SystemTableDef ReferencesTable();
SystemTableDef ForeignKeysTable();
SystemTableDef ReferencingColumnsTable();
SystemTableDef ReferencedColumnsTable();

// routine_tables.cc
SystemTableDef FunctionsTable();
SystemTableDef ProceduresTable();
SystemTableDef ViewsTable();
SystemTableDef TriggersTable();
SystemTableDef FunctionArgumentsTable();
SystemTableDef ProcedureArgumentsTable();
SystemTableDef AssembliesTable();
SystemTableDef AssemblyFunctionsTable();

// server_tables.cc
SystemTableDef DummyTable();
SystemTableDef CollationsTable();
SystemTableDef CodePagesTable();
SystemTableDef SchemasTable();
SystemTableDef ServerSettingsTable();

}  // namespace nx
