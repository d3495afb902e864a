#include <gtest/gtest.h>

#include <future>
#include <string>
#include <tuple>

#include "engine/sql/host/sql_testing.h"

namespace nx {
namespace {

using enum ErrorCode;

class RoutineTest : public SqlTest {
 protected:
  RoutineTest() { Sql("CREATE TABLE t (k INT PRIMARY KEY, n INT); INSERT INTO t VALUES (1, 0)"); }
};

TEST_F(RoutineTest, AProcedureThatAClientRunsLeavesNoTransactionBehind) {
  Sql("CREATE PROCEDURE p() MODIFIES SQL DATA "
      "BEGIN START TRANSACTION; DELETE FROM t; SIGNAL 'Oh'; COMMIT; END");
  std::shared_ptr<TnxAbstractStatement> statement;
  std::shared_ptr<TnxAbstractCursor> cursor;
  TnxMemoryStream reply;
  ASSERT_EQ(database->StatementAlloc(statement, 0), kSuccess);
  ASSERT_EQ(statement->Prepare(TnxStatementType::stStoredProcedure, "p", &reply), kSuccess);
  EXPECT_EQ(statement->Exec(cursor, TnxOpenMode::omReadOnly, &reply), kSignalRaised);
  EXPECT_EQ(database->Transaction(), nullptr);
  EXPECT_EQ(Sql("SELECT k FROM t"), "1");
}

TEST_F(RoutineTest, APreparedCallFollowsWhatAnotherSessionChanges) {
  const auto other = Connect();
  RunSql(*other, "CREATE PROCEDURE bump() MODIFIES SQL DATA UPDATE t SET n = n + 1");
  Query query(*database, "CALL bump(); SELECT * FROM t");
  query.Execute();
  RunSql(*other, "CALL bump(); ALTER TABLE t ADD more INT");
  query.Execute();
  EXPECT_EQ(RowsText(query), "1,3,-");
  RunSql(*other,
         "DROP PROCEDURE bump; CREATE PROCEDURE bump() MODIFIES SQL DATA UPDATE t SET more = n");
  query.Execute();
  EXPECT_EQ(RowsText(query), "1,3,3");
}

TEST_F(RoutineTest, SchemasCanBeChangedSideBySide) {
  constexpr auto kDropView = "DROP VIEW IF EXISTS v; CREATE VIEW v AS SELECT * FROM t";
  for (const auto& [mine, theirs, expected] : {
           std::tuple{"DROP TABLE IF EXISTS mine; CREATE TABLE mine (a INT)",
                      "CREATE TABLE ###theirs (a INT); DROP TABLE ###theirs", ""},
           {kDropView, kDropView, "View already exists"},
           {"SELECT * FROM #VIEWS", kDropView, ""},
       }) {
    const auto repeat = [&](const char* text) {
      const auto connection = Connect(10'000);
      for (int i = 0; i < 100; ++i) {
        const std::string error = ErrorOfSql(*connection, text);
        if (!error.empty() && (*expected == '\0' || error.find(expected) == error.npos))
          return error;
      }
      return std::string();
    };
    auto other = std::async(std::launch::async, repeat, theirs);
    EXPECT_EQ(repeat(mine), "") << mine;
    EXPECT_EQ(other.get(), "") << theirs;
  }
}

TEST_F(RoutineTest, TwoSessionsTakeTurnsOnOneTable) {
  const auto other = Connect();
  Sql("START TRANSACTION; UPDATE t SET n = n + 1");
  EXPECT_NE(ErrorOfSql(*other, "#T 20 UPDATE t SET n = n + 10"), "");
  EXPECT_EQ(RunSql(*other, "START TRANSACTION SNAPSHOT; SELECT n FROM t"), "0");
  Sql("COMMIT");
  EXPECT_EQ(RunSql(*other, "SELECT n FROM t"), "0");
  EXPECT_EQ(RunSql(*other, "COMMIT; UPDATE t SET n = n + 10; SELECT n FROM t"), "11");
}

}  // namespace
}  // namespace nx
