#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/dictionary/descriptor/block_size.h"
#include "engine/dictionary/descriptor/index_descriptor.h"
#include "engine/sql/table/field_def_list.h"
#include "engine/sql/table/foreign_keys.h"

namespace nx {

class TnxSqlCheckValidationDescriptor;

// A primary key, a unique key or a plain index of a new table.
struct KeyDef {
  struct Column {
    int32_t field;
    bool descending = false;
    friend bool operator==(const Column&, const Column&) = default;
  };
  std::vector<Column> columns;
  std::string name = {};  // of the index and of the constraint; empty for one that is made up
  TnxIndexDups dups = TnxIndexDups::idNull;
  bool primary = false;
};

struct CheckDef {
  std::string name;  // empty for one that is made up
  std::string condition;
};

// All that CREATE TABLE says about a table.
struct TableDef {
  std::string name;
  TnxSqlFieldDefList columns;
  std::vector<KeyDef> keys;
  std::vector<TnxSqlForeignKeyConstraint> foreign_keys;
  std::vector<CheckDef> checks;

  std::string description;
  LocaleDef locale = {.locale = 0};  // the table has none if this says nothing
  TnxBlockSize block_size = TnxBlockSize::nxbs4k;
  int32_t initial_size = 4;  // in blocks
  int32_t grow_size = 1;
  std::string record_engine;
  std::string encryption_engine;
  std::string password;
};

// Makes the table and tells the masters of its foreign keys about it. If it throws, there is no new
// table and the masters are unchanged.
void CreateTable(TnxSqlDatabaseProxy& database, const TableDef& table);

// Names in a table's description that later changes need too.
inline constexpr std::string_view kPrimaryIndexPrefix = "$SQL$PRIMARYKEY$INDEX#";
inline constexpr std::string_view kUniqueIndexPrefix = "$SQL$UNIQUE$INDEX#";
inline constexpr std::string_view kDefaultCheckName = "$SQL$DEFAULTCHECK";
TnxDictionaryItem& AddCheckTo(TnxDataDictionary& dictionary, std::string_view name,
                              std::string_view condition);
TnxIndexDescriptor& AddKeyTo(TnxDataDictionary& dictionary, std::string_view name,
                             TnxIndexDups dups, std::span<const KeyDef::Column> columns);
std::vector<const TnxSqlCheckValidationDescriptor*> ChecksOf(const TnxBaseTableDescriptor& table);
[[noreturn]] void RaiseLargeObjectInKey(std::string_view column);

}  // namespace nx
