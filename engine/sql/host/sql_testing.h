#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <string_view>

#include "engine/base/setting_testing.h"
#include "engine/base/thread/thread_context.h"
#include "engine/host/connection.h"
#include "engine/host/query.h"
#include "engine/server/server_testing.h"
#include "engine/sql/host/embedded_engine.h"
#include "engine/sql/sql_engine.h"
#include "engine/sql/table/proxy_testing.h"
#include "engine/sql/tree/node.h"

namespace nx {

// The rest of a query's rows, with commas between their values and "-" for null.
TextRows RowsOf(Query& query);

// Runs a text. Gives its rows with "," between values, "; " between rows and "-" for null.
std::string RunSql(TnxAbstractDatabase& database, std::string_view text,
                   const Query::Parameters& parameters = {});
std::string RowsText(Query& query);

// The message of what the text throws; empty when it doesn't.
std::string ErrorOfSql(TnxAbstractDatabase& database, std::string_view text);

// While this lives, the thread's deadline passes at its look with this number, or never with 0.
class DeadlineAtLook {
 public:
  explicit DeadlineAtLook(int look) : left_(look) {}
  ~DeadlineAtLook() { ForceThreadTimeout(0); }
  DeadlineAtLook(const DeadlineAtLook&) = delete;
  DeadlineAtLook& operator=(const DeadlineAtLook&) = delete;

 private:
  void Count() {
    if (--left_ == 0) ForceThreadTimeout(1);
  }

  int left_;
  ThreadProgress looks_{[this] { Count(); }, 0};
};

struct WithSqlEngine {
  TnxSqlEngine sql_engine;
};

// A server with SQL on a disk in memory, and an empty database.
class SqlTest : protected WithSqlEngine, public ServerTest {
 protected:
  SqlTest() : ServerTest(seoForceFailSafe, &sql_engine) {}

  std::string Sql(std::string_view text, const Query::Parameters& parameters = {}) {
    return RunSql(*database, text, parameters);
  }
  std::string ErrorOf(std::string_view text) { return ErrorOfSql(*database, text); }
  // Those of the last statement; none for one that gives no rows.
  TextRows Rows(std::string_view text);
  // Of a text that begins with #L+ or #V+, without the times and blanks before its lines.
  std::string LogOf(std::string_view text);
};

// Makes a table of the integers from 0 below a power of ten, in a column "n".
std::string NumbersSql(std::string_view table, int digits);

// A tree in its stored form and back.
std::string Stored(TnxSqlNode& node);
std::unique_ptr<TnxSqlNode> Loaded(std::string_view code);

// For stored forms that are written by hand: a small number, and what a node begins with.
std::string StoredInt(char number);
std::string StoredNode(const std::string& name, char version = 1);

}  // namespace nx
