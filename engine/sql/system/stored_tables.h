#pragma once

#include <cstddef>
#include <memory>
#include <string>
#include <string_view>

#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/sql/system/system_table.h"

namespace nx {

// A table of the database, as the system tables go through them.
struct StoredTable {
  TnxSqlDatabaseProxy& database;
  std::string name;
  std::string schema;                             // the database's alias
  size_t position;                                // among all tables
  bool narrowed;                                  // it was asked for by its name
  std::unique_ptr<TnxDataDictionary> dictionary;  // null when it can't be read
};

std::unique_ptr<TnxDataDictionary> ReadDictionary(TnxSqlDatabaseProxy& database,
                                                  std::string_view table);
void ForEachTable(const SystemQuery& query, EachRow<StoredTable> visit);
// Visits only the tables whose dictionary can be read.
void ForEachReadableTable(const SystemQuery& query, EachRow<StoredTable> visit);

// The SQL text of a field's default value; null when it has none.
Variant DefaultValueText(const TnxFieldDescriptor& field);

}  // namespace nx
