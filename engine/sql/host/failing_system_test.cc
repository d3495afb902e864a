// What a server owes its clients when the system fails for a moment, or files change under it.

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <sys/resource.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "engine/base/failing_memory_testing.h"
#include "engine/server/tables_testing.h"
#include "engine/sql/host/sql_testing.h"
#include "engine/storage/disk/failing_looks_testing.h"
#include "engine/storage/journal/journal.h"

namespace nx {
namespace {

// The base with the SQL engine comes first because bases are made in this order, and TestServer is
// given the address of `sql_engine`. At the end the order is reversed: `database` goes first, then
// the server, and the SQL engine last.
struct SqlServer : WithSqlEngine, TestServer {
  explicit SqlServer(Disk content = {})
      : TestServer(std::move(content), seoForceFailSafe, &sql_engine) {}

  std::string Sql(std::string_view text) { return RunSql(*database, text); }
  std::string ErrorOf(std::string_view text) { return ErrorOfSql(*database, text); }

  std::shared_ptr<TnxServerDatabase> database = Connect();
};

// What the texts have left, without its journals.
Disk DiskAfter(std::initializer_list<std::string_view> texts) {
  SqlServer server;
  for (const std::string_view text : texts) server.Sql(text);
  server.engine.Close();
  return server.disk.Now();
}

class FailingSystemThreadsTest : public testing::Test {
 protected:
  // The class of journal is one setting for the whole process, so a test that chose another would
  // change those that run after it.
  ~FailingSystemThreadsTest() override {
    Tnx1xJournalEngine::SetJournalEngineClass("Tnx1xRollbackJournalEngine");
  }
};

// Each opening, look-up and read fails once. What was reported is what a restart finds, and nothing
// stays read-only.
TEST_F(FailingSystemThreadsTest, AFailedLookIsNoAnswer) {
  const Disk start = DiskAfter({"CREATE TABLE pupils (id INT); INSERT INTO pupils VALUES (1)",
                                "CREATE VIEW v AS SELECT id FROM pupils"});
  const auto rows = [](SqlServer& server) {
    return server.Sql("SELECT COUNT(*) FROM #tables WHERE TABLE_NAME = 'pupils'") == "0"
               ? "none"
               : server.Sql("SELECT id FROM v");
  };
  const struct {
    std::string_view text;
    std::string_view before;  // empty for a statement that never succeeds
    std::string_view after;
  } kCases[] = {{"CREATE TABLE Pupils (other INT)", "1", ""},
                {"INSERT INTO pupils VALUES (2)", "1", "1; 2"},
                {"DROP VIEW v; DROP TABLE IF EXISTS Pupils", "1", "none"}};
  for (const auto& c : kCases) {
    for (size_t look = 0;; ++look) {
      SCOPED_TRACE(fmt::format("{}, look {}", c.text, look));
      SqlServer server(start);
      FailingLooks looks;
      looks.Fail(look);
      const std::string error = server.ErrorOf(c.text);
      // If the statement took no more looks than `look`, the failure never came and there is
      // nothing further to try. This has to be asked before the checks below, which may look as
      // well.
      const bool was_last = looks.Looks() <= look;
      looks.Fail(SIZE_MAX);
      // CREATE TABLE Pupils has an empty `after`, which the rows never equal: success there would
      // fail the test, as the name differs from the existing one only in case.
      const std::string_view expected = error.empty() ? c.after : c.before;
      if (expected != "none") {
        // Inserting over a second connection and deleting over the first shows that the table can
        // still be written by both, and leaves the rows as they were for the check after the
        // restart.
        EXPECT_EQ(ErrorOfSql(*server.Connect(), "INSERT INTO pupils VALUES (3)"), "");
        EXPECT_EQ(server.ErrorOf("DELETE FROM pupils WHERE id = 3"), "");
      }
      server.engine.Close();
      if (was_last) break;
      SqlServer next(server.disk.Now());
      if (c.after != "none") {
        ASSERT_EQ(rows(next), expected) << error;
      } else {
        // The text drops the view before the table, so after an error the view may be missing and
        // `rows` can't be used. What must hold is that a reported success left no table.
        ASSERT_TRUE(!error.empty() || !next.database->sdTableExists("pupils"));
      }
    }
  }
}

// Each allocation fails once.
TEST_F(FailingSystemThreadsTest, WithoutMemoryAStatementStillUndoesItsChangesAndFreesItsTable) {
  SqlServer server;
  for (size_t allocation = 0;; ++allocation) {
    server.Sql("CREATE TABLE t (id INT, memo CLOB); INSERT INTO t VALUES (1, 'one'), (2, 'two')");
    std::string error;
    {
      const FailingMemory memory(allocation);
      error = server.ErrorOf(
          "START TRANSACTION; UPDATE t SET memo = 'new'; DELETE FROM t WHERE id = 1; ROLLBACK");
    }
    // The failure may have come before the ROLLBACK in the text was reached, which leaves the
    // transaction open. Where none is open this gives an error that doesn't matter.
    if (!error.empty()) (void)server.ErrorOf("ROLLBACK");
    EXPECT_EQ(server.Sql("SELECT id, memo FROM t"), "1,one; 2,two") << allocation << error;
    ASSERT_EQ(server.ErrorOf("DROP TABLE t"), "") << allocation << error;
    // No allocation failed, so the statements need no more than `allocation` of them, and each has
    // had its turn.
    if (!FailingMemory::HasFailed()) break;
  }
}

class OnRealDiskTest : public testing::Test {
 protected:
  // In an engine of its own. Gives the rows.
  std::string Once(std::string_view text) {
    EmbeddedEngine engine;
    return RunSql(Connection(engine.Server(), folder_ / "").Database(), text);
  }

  const TestFolder folder_;
};

// While this lives the process may take so many bytes more.
class FewAddresses {
 public:
  explicit FewAddresses(rlim_t more) {
    getrlimit(RLIMIT_AS, &before_);
    rlim_t pages = 0;
    // The first number in statm is the size of the address space in pages. 50,000 pages of 4,096
    // bytes would make 204.8 million bytes, to which `more` is added. Only the soft limit is
    // lowered, since a process without privileges can't raise the hard one again.
    std::ifstream("/proc/self/statm") >> pages;
    const rlimit few{pages * static_cast<rlim_t>(getpagesize()) + more, before_.rlim_max};
    setrlimit(RLIMIT_AS, &few);
  }
  ~FewAddresses() { setrlimit(RLIMIT_AS, &before_); }

 private:
  rlimit before_;
};

// While this lives the process may have so many files open.
class FewDescriptors {
 public:
  explicit FewDescriptors(rlim_t count) {
    getrlimit(RLIMIT_NOFILE, &before_);
    // The limit is compared with the number of a new descriptor, not with a count, so files that
    // are already open stay usable even with a limit of 0.
    const rlimit few{count, before_.rlim_max};
    setrlimit(RLIMIT_NOFILE, &few);
  }
  ~FewDescriptors() { setrlimit(RLIMIT_NOFILE, &before_); }

 private:
  rlimit before_;
};

TEST_F(OnRealDiskTest, WhenDescriptorsRunOutIdleTablesAreClosedAndJournalsFreed) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP()
      << "The sanitizer checks the types of objects through a pipe, which needs descriptors";
#endif
  for (int i = 0; i < 8; ++i) Once(fmt::format("CREATE TABLE t{} (id INT)", i));
  EmbeddedEngine engine;
  const Connection connection(engine.Server(), folder_ / "");
  const auto error_of = [&](std::string_view text) {
    return ErrorOfSql(connection.Database(), text);
  };
  // Opens seven of the tables, which then lie idle with their descriptors. t0 isn't among them and
  // needs a new one below.
  for (int i = 1; i < 8; ++i) EXPECT_EQ(error_of(fmt::format("SELECT id FROM t{}", i)), "");
  // dup takes the lowest free number, so all below `next` are in use. With that as the limit, a
  // file can be opened only after another one is closed.
  const int next = dup(STDERR_FILENO);
  close(next);
  {
    const FewDescriptors no_more(static_cast<rlim_t>(next));
    for (int i = 0; i < 20; ++i) EXPECT_EQ(error_of("INSERT INTO t0 VALUES (1)"), "");
  }
  const FewDescriptors none(0);
  // With a limit of 0 closing idle tables doesn't help, and the error must give the system's
  // reason. This counts on t1 having been closed to make room for t0.
  EXPECT_THAT(error_of("SELECT id FROM t1"), testing::HasSubstr("Too many open files"));
}

TEST_F(OnRealDiskTest, WhenMemoryRunsOutTheCacheMakesDoWithLess) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "The sanitizer needs more addresses than any limit leaves";
#endif
  Once("CREATE TABLE t (id INT PRIMARY KEY, name VARCHAR(2000)); INSERT INTO t VALUES (0, '')");
  // Each round doubles the rows. `id + rows` keeps the keys unique, as 0 to 3 become 4 to 7 when
  // there are four, and fourteen rounds give 16,384 rows.
  for (int rows = 1; rows < 16'384; rows *= 2)  // 64 MB
    Once(fmt::format("INSERT INTO t SELECT id + {}, CAST('{}' AS VARCHAR(2000)) FROM t", rows,
                     std::string(1900, 'x')));
  EmbeddedEngine engine;
  const Connection connection(engine.Server(), folder_ / "");
  constexpr std::string_view kReadAll = "SELECT COUNT(*) FROM t WHERE name LIKE '%x'";
  EXPECT_EQ(ErrorOfSql(connection.Database(), "SELECT id FROM t WHERE id = 1"), "");
  const FewAddresses few(24 << 20);
  // The statement that meets the limit may fail.
  (void)ErrorOfSql(connection.Database(), kReadAll);
  EXPECT_EQ(ErrorOfSql(connection.Database(), kReadAll), "");
}

TEST_F(OnRealDiskTest, ADamagedTableTellsItAndKeepsOnlyMastersFromBeingDropped) {
  Once("CREATE TABLE pupils (id INT); CREATE TABLE plain (a INT)");
  Once("CREATE TABLE keyed (a INT UNIQUE)");
  // Overwrites the first seven bytes and keeps the rest, since without `trunc` the stream doesn't
  // empty the file.
  std::fstream(folder_ / "pupils.nx1", std::ios::in | std::ios::out) << "nothing";
  EmbeddedEngine engine;
  const Connection connection(engine.Server(), folder_ / "");
  // The unique key makes `keyed` a possible master of a foreign key, and whether the damaged table
  // has one that refers to it can't be read. So the drop is refused with the name of that file,
  // while `plain`, which has no key, can go.
  for (const auto& [text, error] : {std::pair{"SELECT * FROM pupils", "is not a VuzovIZ formatted"},
                                    {"DROP TABLE IF EXISTS pupils", "is not a VuzovIZ formatted"},
                                    {"DROP TABLE keyed", "pupils.nx1"}})
    EXPECT_THAT(ErrorOfSql(connection.Database(), text), testing::HasSubstr(error)) << text;
  EXPECT_EQ(RunSql(connection.Database(), "DROP TABLE plain; SELECT TABLE_NAME FROM #TABLES"),
            "keyed; pupils");
}

TEST_F(OnRealDiskTest, ABackupThatTakesTheTablesPlaceWhileNobodyUsesItIsNoticed) {
  namespace fs = std::filesystem;
  const fs::path table = folder_ / "pupils.nx1";
  const fs::path backup = folder_ / "backup";
  Once("CREATE TABLE pupils (id INT); INSERT INTO pupils VALUES (1)");
  fs::copy_file(table, backup);
  {
    EmbeddedEngine engine;
    // Each call has a connection of its own that ends with it, so between the calls nobody uses
    // the table while the engine lives on.
    const auto run = [&](std::string_view text) {
      return RunSql(Connection(engine.Server(), folder_ / "").Database(), text);
    };
    run("INSERT INTO pupils VALUES (2)");
    // The rename puts another file under the name, and a descriptor that is still open would go on
    // reading and writing the old one. Row 2 is only in the old file, so it has to vanish.
    fs::rename(backup, table);
    EXPECT_EQ(run("INSERT INTO pupils VALUES (3); SELECT id FROM pupils"), "1; 3");
  }
  EXPECT_EQ(Once("SELECT id FROM pupils"), "1; 3");
}

TEST_F(OnRealDiskTest, ABackupThatIsCopiedOverTheTableWhileNobodyUsesItIsNoticed) {
  namespace fs = std::filesystem;
  const fs::path table = folder_ / "pupils.nx1";
  const fs::path backup = folder_ / "backup";
  Once("CREATE TABLE pupils (id INT); INSERT INTO pupils VALUES (1)");
  fs::copy_file(table, backup);
  Once("INSERT INTO pupils VALUES (2)");
  EmbeddedEngine engine;
  const auto run = [&](std::string_view text) {
    return RunSql(Connection(engine.Server(), folder_ / "").Database(), text);
  };
  EXPECT_EQ(run("SELECT id FROM pupils"), "1; 2");
  std::this_thread::sleep_for(std::chrono::milliseconds(20));  // a tick of the system's clock
  // Unlike a rename this keeps the file and replaces its content, so an open descriptor sees the
  // new bytes while blocks read earlier are out of date.
  fs::copy_file(backup, table, fs::copy_options::overwrite_existing);
  EXPECT_EQ(run("INSERT INTO pupils VALUES (3); SELECT id FROM pupils"), "1; 3");
}

// Every SQL connection has used the tables of routines.
TEST_F(FailingSystemThreadsTest, IdleSqlConnectionsDoNotKeepTablesFromRecovery) {
  Tnx1xJournalEngine::SetJournalEngineClass("Tnx1xCommitJournalEngine");
  for (size_t step = 0; step < 16 && !HasFailure(); ++step) {
    SqlServer server;
    server.Sql("CREATE TABLE t (a INT); INSERT INTO t VALUES (0)");
    server.Sql("CREATE VIEW v AS SELECT a FROM t");
    server.disk.FailStep(server.disk.Steps() + step);
    server.ErrorOf("INSERT INTO t VALUES (1)");
    server.disk.FailStep(SIZE_MAX);
    std::string error = server.ErrorOf("INSERT INTO t VALUES (2)");
    // Recovery may take a while: 500 tries with 20 ms between them wait about ten seconds before
    // the test gives up.
    for (int tries = 0; tries < 500 && !error.empty(); ++tries) {
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
      error = server.ErrorOf("INSERT INTO t VALUES (2)");
    }
    EXPECT_EQ(error, "") << step;
  }
}

TEST_F(FailingSystemThreadsTest, AMasterTakesChangesAfterAFailedChangeOfItsDetail) {
  const Disk start =
      DiskAfter({"CREATE TABLE m (id INT PRIMARY KEY)", "CREATE TABLE k (a INT REFERENCES m (id))",
                 "INSERT INTO m VALUES (1)"});
  for (const std::string_view text : {"DROP TABLE k", "ALTER TABLE k RENAME TO l RESTRICT"}) {
    for (size_t step = 0; !HasFailure(); ++step) {
      SqlServer server(start);
      server.Sql("SELECT id FROM m");
      const size_t failing = server.disk.Steps() + step;
      server.disk.FailStep(failing);
      const std::string error = server.ErrorOf(text);
      if (server.disk.Steps() <= failing) break;
      server.disk.FailStep(SIZE_MAX);
      // `k` has no rows, so its reference can't hinder the deletion, whether the change of `k`
      // took place or not.
      EXPECT_EQ(server.ErrorOf("DELETE FROM m"), "") << text << ", " << step << ": " << error;
    }
  }
}

// Small ones share a journal of the second kind, large ones have their own.
TEST_F(FailingSystemThreadsTest, ACommitThatIsReportedAsFailedDoesNotHappenLater) {
  const Disk start = DiskAfter({"CREATE TABLE t (a INT, b CLOB); INSERT INTO t VALUES (0, NULL)"});
  constexpr size_t kSmall = 10;
  constexpr size_t kLarge = 1'200'000;
  const struct {
    const char* journal;
    size_t size;
  } kCases[] = {{"Tnx1xRollbackJournalEngine", kSmall},
                {"Tnx1xCommitJournalEngine", kSmall},
                {"Tnx1xCommitJournalEngine", kLarge},
                {"Tnx1xJournalEngine", kSmall}};
  for (const auto& c : kCases) {
    Tnx1xJournalEngine::SetJournalEngineClass(c.journal);
    for (const size_t failures : {1, 3}) {
      for (size_t step = 0; !HasFailure(); ++step) {
        SCOPED_TRACE(
            fmt::format("{}, {} bytes, {} steps from {}", c.journal, c.size, failures, step));
        Disk after;
        bool failed;
        {
          SqlServer server(start);
          server.Sql("START TRANSACTION");
          RunSql(*server.database, "INSERT INTO t VALUES (1, ?)",
                 {Variant(std::u16string(c.size, u'x'))});
          const size_t failing = server.disk.Steps() + step;
          server.disk.FailSteps(failing, failures);
          const std::string error = server.ErrorOf("COMMIT");
          if (server.disk.Steps() <= failing) break;
          failed = !error.empty();
          if (failed) server.ErrorOf("ROLLBACK");
          ASSERT_EQ(server.Sql("SELECT a FROM t"), failed ? "0" : "0; 1");
          after = server.disk.Now();
          // Here the error says itself that the outcome is open, so a restart may find the row or
          // not.
          if (error.find("in doubt") != std::string::npos) continue;
        }
        ASSERT_EQ(SqlServer(after).Sql("SELECT a FROM t"), failed ? "0" : "0; 1");
      }
    }
  }
}

TEST_F(FailingSystemThreadsTest, ATableOfSeveralFilesKeepsTheNameUnderWhichItTookACommit) {
  TestLayout layout({{"Id", {TnxFieldType::nxtInt32}}});
  layout.FilesDescriptor().AddFile("ix1", TnxBlockSize::nxbs4k, "");
  for (const size_t failures : {size_t{1}, SIZE_MAX}) {
    for (size_t step = 0; step < 16; ++step) {
      Disk after;
      std::string name = "b";
      {
        SqlServer server;
        nxCheckErrorCode(server.database->TableBuild(false, "a", "", layout,
                                                     TnxTableScope::tsPersistent, false));
        server.disk.FailSteps(server.disk.Steps() + step, failures);
        const bool renamed = server.database->TableRename("a", "b", "") == ErrorCode::kSuccess;
        server.disk.FailStep(SIZE_MAX);
        // An error may say that the table has its new name all the same, if the disk fails for
        // long.
        if (!renamed && (failures == 1 || !server.database->sdTableExists("b"))) name = "a";
        // The table must take a commit under the name that the outcome of the rename promises,
        // which is the old one when a single failure was reported.
        ASSERT_EQ(server.ErrorOf(fmt::format("INSERT INTO {} VALUES (1)", name)), "") << step;
        after = server.disk.Now();
      }
      EXPECT_EQ(SqlServer(after).Sql(fmt::format("SELECT id FROM {}", name)), "1") << step;
    }
  }
}

}  // namespace
}  // namespace nx
