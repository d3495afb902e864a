#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/setting_testing.h"
#include "engine/sql/host/embedded_engine.h"
#include "engine/sql/host/query.h"
#include "engine/sql/proxy_testing.h"

namespace nx {

// The rest of a query's rows, with commas between their values and "-" for null.
TextRows RowsOf(Query& query);

// An empty database on a disk in memory, with SQL.
class QueryTest : public ::testing::Test {
 protected:
  QueryTest();

  // Those of the last statement; none for one that gives no rows.
  TextRows Sql(std::string_view text);
  // Of a text that begins with #L+ or #V+, without the times and blanks before its lines.
  std::string LogOf(std::string_view text);

  TnxSqlEngine sql_;
  TestServer server_;
  std::shared_ptr<TnxServerDatabase> database_;
};

// Makes a table of the integers from 0 below a power of ten, in a column "n".
std::string NumbersSql(std::string_view table, int digits);

}  // namespace nx
