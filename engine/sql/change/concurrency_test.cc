#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <string>
#include <thread>
#include <vector>

#include "engine/interface/abstract_task_info.h"
#include "engine/server/table/waiting_testing.h"
#include "engine/sql/host/sql_testing.h"

namespace nx {
namespace {

using testing::HasSubstr;
using testing::Values;

// All time-outs are long, so a wait that nobody ends shows as a test that doesn't end.
constexpr uint32_t kTimeout = 100'000;

class ConcurrencyTest : public SqlTest {
 protected:
  // The first error of either text, each run so many times in a session of its own.
  std::string FirstError(int rounds, const std::string& one, const std::string& other) {
    const auto run = [rounds](TnxAbstractDatabase& on, const std::string& text) {
      std::string error;
      for (int i = 0; i < rounds && error.empty(); ++i) error = ErrorOfSql(on, text);
      return error;
    };
    const auto second = Connect(kTimeout);
    auto beside = std::async(std::launch::async, [&] { return run(*second, other); });
    std::string error = run(*Connect(kTimeout), one);
    return error + beside.get();
  }
};

TEST_F(ConcurrencyTest, ThreadsThatBeginWithAChangeTakeTurns) {
  Sql("CREATE TABLE t (id INT PRIMARY KEY, n INT); INSERT INTO t VALUES (1, 0)");
  const std::string add = "START TRANSACTION; UPDATE t SET n = n + 1 WHERE id = 1; COMMIT";
  EXPECT_EQ(FirstError(300, add, add), "");
  EXPECT_EQ(Sql("SELECT n FROM t"), "600");
}

// Each call reads before it writes, or before it calls a function that writes.
TEST_F(ConcurrencyTest, ThreadsWhoseQueriesCallAChangingFunctionTakeTurns) {
  Sql("CREATE TABLE courses (places INT); INSERT INTO courses VALUES (0); CREATE TABLE taken (n "
      "INT);"
      "CREATE TABLE wishes (n INT); INSERT INTO wishes VALUES (1);"
      "CREATE FUNCTION enrol(n INT) RETURNS BOOLEAN MODIFIES SQL DATA BEGIN"
      " IF (SELECT places FROM courses) = 0 THEN RETURN FALSE; END IF;"
      " INSERT INTO taken VALUES (n); UPDATE courses SET places = places - 1; RETURN TRUE; END;"
      "CREATE FUNCTION take(n INT) RETURNS BOOLEAN MODIFIES SQL DATA BEGIN"
      " INSERT INTO taken VALUES (n); UPDATE courses SET places = places - 1; RETURN TRUE; END;"
      "CREATE FUNCTION ask(n INT) RETURNS BOOLEAN READS SQL DATA BEGIN"
      " IF (SELECT places FROM courses) = 0 THEN RETURN FALSE; END IF; RETURN take(n); END");
  for (const char* query :
       {"SELECT n FROM wishes WHERE enrol(n)", "SELECT n FROM wishes WHERE ask(n)"}) {
    Sql("UPDATE courses SET places = 500; DELETE FROM taken");
    EXPECT_EQ(FirstError(300, query, query), "") << query;
    EXPECT_EQ(Sql("SELECT places, (SELECT COUNT(*) FROM taken) FROM courses"), "0,500") << query;
  }
}

TEST_F(ConcurrencyTest, AFunctionWaitsBeforeItReadsWhatDecidesAboutACallThatChanges) {
  Sql("CREATE TABLE courses (places INT); INSERT INTO courses VALUES (1);"
      "CREATE TABLE wishes (n INT); INSERT INTO wishes VALUES (1);"
      "CREATE FUNCTION take() RETURNS BOOLEAN MODIFIES SQL DATA"
      " BEGIN UPDATE courses SET places = places - 1; RETURN TRUE; END;"
      "CREATE FUNCTION ask() RETURNS BOOLEAN READS SQL DATA BEGIN"
      " IF (SELECT places FROM courses) = 0 THEN RETURN FALSE; END IF; RETURN take(); END");
  const auto faster = Connect(kTimeout);
  const auto slower = Connect(kTimeout);
  RunSql(*faster, "START TRANSACTION; UPDATE courses SET places = 0");
  auto waited = StartWaiting([&] { return RunSql(*slower, "SELECT n FROM wishes WHERE ask()"); });
  RunSql(*faster, "COMMIT");
  EXPECT_EQ(waited.get(), "");
  EXPECT_EQ(Sql("SELECT places FROM courses"), "0");
}

TEST_F(ConcurrencyTest, AQueryWithAChangingFunctionMeetsAllRowsOfTheCommitThatItWaitedFor) {
  Sql("CREATE TABLE cards (id INT); INSERT INTO cards VALUES (1); CREATE TABLE seen (id INT);"
      "CREATE FUNCTION see(id INT) RETURNS BOOLEAN MODIFIES SQL DATA"
      " BEGIN INSERT INTO seen VALUES (id); RETURN TRUE; END");
  const auto faster = Connect(kTimeout);
  const auto slower = Connect(kTimeout);
  RunSql(*faster, "START TRANSACTION; UPDATE cards SET id = 2");
  auto waited = StartWaiting(
      [&] { return RunSql(*slower, "START TRANSACTION; SELECT id FROM cards WHERE see(id)"); });
  RunSql(*faster, "DELETE FROM cards; INSERT INTO cards VALUES (3); COMMIT");
  EXPECT_EQ(waited.get(), "3");
}

TEST_F(ConcurrencyTest, ThreadsOutsideTransactionsMayChangeMasterAndDetail) {
  Sql("CREATE TABLE master (id INT PRIMARY KEY);"
      "CREATE TABLE detail (id INT, CONSTRAINT its_master FOREIGN KEY (id) REFERENCES master (id));"
      "INSERT INTO master VALUES (1)");
  EXPECT_EQ(FirstError(300, "INSERT INTO detail VALUES (1)", "DELETE FROM master WHERE id = 2"),
            "");
  EXPECT_EQ(Sql("SELECT COUNT(*) FROM detail"), "300");
}

TEST_F(ConcurrencyTest, OfThreadsThatWaitForEachOthersTablesTheLastOneGivesWay) {
  Sql("CREATE TABLE a (n INT); CREATE TABLE b (n INT)");
  const auto first = Connect(kTimeout);
  const auto second = Connect(kTimeout);
  RunSql(*first, "START TRANSACTION; INSERT INTO a VALUES (1)");
  RunSql(*second, "START TRANSACTION; INSERT INTO b VALUES (2)");
  auto waited = StartWaiting([&] { return ErrorOfSql(*first, "SELECT n FROM b; COMMIT"); });
  EXPECT_THAT(ErrorOfSql(*second, "SELECT n FROM a"),
              HasSubstr("could not be granted due to a conflicting exclusive transaction lock"));
  (void)second->TransactionRollback();
  EXPECT_EQ(waited.get(), "");
}

TEST_F(ConcurrencyTest, OfThreadsThatReadBeforeTheyWriteTheSecondGivesWay) {
  Sql("CREATE TABLE t (id INT PRIMARY KEY, n INT); INSERT INTO t VALUES (1, 0)");
  const std::vector both = {Connect(kTimeout), Connect(kTimeout)};
  for (const auto& one : both) RunSql(*one, "START TRANSACTION; SELECT n FROM t");
  const std::string change = "UPDATE t SET n = n + 1; COMMIT";
  auto waited = StartWaiting([&] { return ErrorOfSql(*both[0], change); });
  EXPECT_THAT(ErrorOfSql(*both[1], change), HasSubstr("deadlock"));
  EXPECT_EQ(waited.get(), "");
  EXPECT_EQ(Sql("SELECT n FROM t"), "1");
}

// The other session begins first each time, and is the first to want what both of them use.
TEST_F(ConcurrencyTest, WhoLosesAgainstThreadsWinsWhenHeRepeats) {
  Sql("CREATE TABLE a (n INT); CREATE TABLE b (n INT);"
      "CREATE TABLE master (id INT PRIMARY KEY); CREATE TABLE detail (id INT, CONSTRAINT its_master"
      " FOREIGN KEY (id) REFERENCES master (id) ON DELETE CASCADE);"
      "INSERT INTO a VALUES (0); INSERT INTO b VALUES (0); INSERT INTO master VALUES (1), (2)");
  const struct {
    const char* begin;
    const char* end;
    const char* begin_of_other;
    const char* end_of_other;
  } kCases[] = {
      {"SELECT n FROM a", "UPDATE a SET n = 1", "SELECT n FROM a", "UPDATE a SET n = 2"},
      {"SELECT n FROM a", "UPDATE b SET n = 1", "SELECT n FROM b", "UPDATE a SET n = 2"},
      {"UPDATE a SET n = 1", "UPDATE b SET n = 1", "UPDATE b SET n = 2", "UPDATE a SET n = 2"},
      {"SELECT id FROM detail", "DELETE FROM master WHERE id = 1", "SELECT id FROM master",
       "INSERT INTO detail VALUES (2)"},
  };
  std::vector<std::shared_ptr<TnxAbstractDatabase>> sessions;
  for (const auto& [begin, end, begin_of_other, end_of_other] : kCases) {
    const auto one = sessions.emplace_back(Connect(kTimeout));
    const auto other = sessions.emplace_back(Connect(kTimeout));
    for (const bool repeated : {false, true}) {
      RunSql(*other, fmt::format("START TRANSACTION; {}", begin_of_other));
      RunSql(*one, fmt::format("START TRANSACTION; {}", begin));
      auto waited = StartWaiting([&] {
        std::string error = ErrorOfSql(*other, fmt::format("{}; COMMIT", end_of_other));
        (void)other->TransactionRollback();
        return error;
      });
      EXPECT_EQ(ErrorOfSql(*one, fmt::format("{}; COMMIT", end)).empty(), repeated) << end;
      (void)one->TransactionRollback();
      EXPECT_EQ(waited.get().empty(), !repeated) << end;
    }
  }
}

// Running the INSERT again wouldn't help: the cursor keeps its lock.
TEST_F(ConcurrencyTest, AChangeIsRefusedWhileOthersWaitForACursorOfItsSession) {
  Sql("CREATE TABLE a (n INT); CREATE TABLE b (n INT)");
  const auto first = Connect(kTimeout);
  const auto second = Connect(kTimeout);
  RunSql(*first, "START TRANSACTION; INSERT INTO a VALUES (1)");
  const auto wanting = OpenCursor(*first, "b");
  const auto having = OpenCursor(*second, "b");
  constexpr auto kLock = TnxLockType::nxltWriteLock;
  ASSERT_EQ(having->TableLockAcquire(kLock), ErrorCode::kSuccess);
  auto waited = StartWaiting([&] { return wanting->TableLockAcquire(kLock); });
  EXPECT_THAT(ErrorOfSql(*second, "INSERT INTO a VALUES (2)"), HasSubstr("could not be granted"));
  ASSERT_EQ(having->TableLockRelease(kLock, true), ErrorCode::kSuccess);
  EXPECT_EQ(waited.get(), ErrorCode::kSuccess);
}

// After a deadlock sessions take turns. Here they have the record's lock before their transaction
// begins, so whoever waits for his turn is in the way of the one whose turn it is.
TEST_F(ConcurrencyTest, WhoWaitsForATurnKeepsNobodyWaiting) {
  Sql("CREATE TABLE t (id INT PRIMARY KEY); INSERT INTO t VALUES (1)");
  constexpr int kRounds = 200;
  std::atomic<int> changes = 0;
  const auto change = [&](bool in_transaction) {
    const auto on = Connect(kTimeout);
    const auto cursor = OpenCursor(*on, "t");
    std::vector<std::byte> record = cursor->RecordBufferAlloc();
    for (int i = 0; i < kRounds; ++i) {
      if (in_transaction) (void)on->TransactionStart(false, false);
      (void)cursor->SetToBegin();
      const bool done =
          cursor->RecordGetNext(TnxLockType::nxltWriteLock, record) == ErrorCode::kSuccess &&
          cursor->RecordModify(record, /*release_lock=*/true) == ErrorCode::kSuccess;
      if (done) ++changes;
      if (!done) (void)cursor->RecordLockRelease(/*all_locks=*/true);
      if (in_transaction) (void)(done ? on->TransactionCommit() : on->TransactionRollback());
    }
  };
  {
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i) threads.emplace_back(change, i % 2 == 0);
  }
  EXPECT_GT(changes, kRounds / 2);  // many are refused, since each side wants what the other has
}

TEST_F(ConcurrencyTest, ASchemaChangeDoesNotWaitForItsOwnSession) {
  Sql("CREATE TABLE t (id INT PRIMARY KEY); CREATE PROCEDURE upgrade() MODIFIES SQL DATA "
      "BEGIN INSERT INTO t (id) VALUES (1); ALTER TABLE t ADD a INT; END");
  for (const char* text : {"TRY CALL upgrade(); CATCH FALSE END",
                           "START TRANSACTION; INSERT INTO t (id) VALUES (2);"
                           "IF TRUE THEN ALTER TABLE t ADD b INT; END IF; COMMIT"}) {
    EXPECT_THAT(ErrorOfSql(*Connect(kTimeout), text), HasSubstr("Conflicting lock in this session"))
        << text;
  }
}

// Beside a thread that commits changes of several rows and tables without a pause.
TEST_F(ConcurrencyTest, ThreadsSeeACommitWholeOrNotAtAll) {
  Sql(NumbersSql("numbers", 4));
  Sql("CREATE TABLE a (id INT PRIMARY KEY, v INT); CREATE TABLE b (id INT PRIMARY KEY, v INT);"
      "INSERT INTO a SELECT n, 0 FROM numbers; INSERT INTO b VALUES (0, 0);"
      "CREATE VIEW pairs AS SELECT a.v AS x, b.v AS y FROM a, b WHERE a.id = b.id;"
      "CREATE VIEW differing AS SELECT id FROM b WHERE v <> (SELECT v FROM a WHERE id = 0);"
      "CREATE FUNCTION other() RETURNS INT READS SQL DATA BEGIN RETURN (SELECT v FROM b); END");
  const auto writer = Connect(kTimeout);
  const auto reader = Connect(kTimeout);
  const std::jthread transfers([&](const std::stop_token& stop) {
    while (!stop.stop_requested()) {
      RunSql(*writer,
             "START TRANSACTION; UPDATE a SET v = v + 1 WHERE id = 0;"
             "UPDATE a SET v = v - 1 WHERE id = 9999; UPDATE b SET v = v + 1; COMMIT");
    }
  });
  const struct {
    const char* query;
    const char* rows;
  } kCases[] = {
      {"SELECT a.v - b.v FROM a JOIN b ON a.id = b.id", "0"},
      {"SELECT x - y FROM pairs", "0"},
      {"SELECT SUM(v) FROM a WHERE id IN (0, 9999)", "0"},
      {"SELECT id FROM b WHERE v <> (SELECT v FROM a WHERE id = 0)", ""},
      {"SELECT id FROM differing", ""},
      {"SELECT id FROM a WHERE id = 0 AND v <> other()", ""},
      {"SELECT id FROM a WHERE id = 0 AND v = (SELECT v FROM b)", "0"},
      {"SELECT COUNT(*) FROM (SELECT v FROM b UNION SELECT v FROM a WHERE id = 0) AS u", "1"},
      {"SELECT COUNT(*) FROM (SELECT v FROM a WHERE id = 0 UNION SELECT v FROM b) AS u", "1"},
  };
  for (const auto& [query, rows] : kCases) {
    Query prepared(*reader, query);
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(250);
    for (int run = 0; std::chrono::steady_clock::now() < end; ++run) {
      prepared.Execute();
      ASSERT_EQ(RowsText(prepared), rows) << "run " << run << " of " << query;
    }
  }
}

// Others have committed to both tables when the snapshot has seen only one, and then somebody wants
// the other table closed or for himself. He may be refused.
class SnapshotViewTest : public SqlTest, public testing::WithParamInterface<std::string_view> {};

TEST_P(SnapshotViewTest, OutlivesWhatOthersDoToATable) {
  Sql("CREATE TABLE a (n INT); CREATE TABLE b (n INT);"
      "INSERT INTO a VALUES (100); INSERT INTO b VALUES (0)");
  const auto other = Connect();
  Sql("START TRANSACTION SNAPSHOT; SELECT n FROM a");
  RunSql(*other, "START TRANSACTION; UPDATE a SET n = 0; UPDATE b SET n = 100; COMMIT");

  if (GetParam() == "close") (void)other->Session().CloseInactiveTables();
  if (GetParam() == "drop") (void)other->TableDelete("b", "");
  if (GetParam() == "alter") (void)ErrorOfSql(*other, "ALTER TABLE b ADD more INT");
  if (TnxAbstractDatabase::Task task;
      GetParam() == "pack" && other->TablePack("b", "", task) == ErrorCode::kSuccess) {
    TnxTaskStatus status;
    for (bool done = false; !done;) ASSERT_EQ(task->GetStatus(done, status), ErrorCode::kSuccess);
    ASSERT_EQ(task->Close(), ErrorCode::kSuccess);
  }
  EXPECT_EQ(Sql("SELECT a.n, b.n FROM a, b"), "100,0");
  Sql("COMMIT");
  EXPECT_EQ(ErrorOf("ALTER TABLE b ADD more INT"), "");
}
INSTANTIATE_TEST_SUITE_P(Others, SnapshotViewTest, Values("close", "drop", "alter", "pack"));

}  // namespace
}  // namespace nx
