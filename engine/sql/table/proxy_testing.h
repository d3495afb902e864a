#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

#include "engine/server/server_testing.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/table_definition.h"
#include "engine/sql/table/table_proxy.h"

namespace nx {

using TextRows = std::vector<std::string>;

// The current row, with commas between its values and "-" for null.
std::string RowText(const TnxSqlTableProxy& table);
TextRows RowsOf(TnxSqlTableProxy& table, Direction direction = Direction::kForward);
// Takes rows in the same form.
void InsertRows(TnxSqlTableProxy& table, const TextRows& rows);
TnxSqlFieldDefList ColumnsOf(std::vector<TnxSqlColumnDef> columns);

// What an operation throws; empty when it doesn't.
template <typename Operation>
std::string MessageOf(Operation operation) {
  try {
    operation();
  } catch (const std::exception& error) {
    return error.what();
  }
  return {};
}

// An empty database with its proxy.
class ProxyTest : public ::testing::Test {
 protected:
  ProxyTest();
  // That of another session, on the same folder.
  TnxSqlDatabaseProxy& Connect(const SqlSettings& settings = {});

  // Pupils(id INT PRIMARY KEY, name VARCHAR(10), grade INT, notes CLOB)
  static TableDef Pupils();
  std::unique_ptr<TnxSqlTableProxy> Create(const TableDef& table, const TextRows& rows = {});
  std::unique_ptr<TnxSqlTableProxy> Open(std::string_view name,
                                         OpenKind kind = OpenKind::kExclusive);
  std::unique_ptr<TnxSqlTableProxy> Result(std::vector<TnxSqlColumnDef> columns,
                                           const TextRows& rows = {});

  TestServer server_;
  TnxSqlDatabaseProxy& database_;
};

}  // namespace nx
