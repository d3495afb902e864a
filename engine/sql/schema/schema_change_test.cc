#include <fmt/format.h>
#include <gtest/gtest.h>

#include <atomic>
#include <cstdlib>
#include <string>
#include <thread>
#include <vector>

#include "engine/dictionary/rules/ref_integrity_descriptor.h"
#include "engine/host/query.h"
#include "engine/sql/sql_engine.h"
#include "engine/sql/table/proxy_testing.h"
#include "engine/sql/table/routine_dictionary.h"
#include "engine/sql/table/schema_changes.h"
#include "engine/sql/table/table_indices.h"

namespace nx {
namespace {

// An engine with SQL on a disk in memory.
struct School {
  explicit School(Disk content = {}) : server(std::move(content), seoForceFailSafe, &sql) {}

  void Run(std::string_view text) const { Query(*database, text).Execute(); }

  TnxSqlEngine sql;
  TestServer server;
  std::shared_ptr<TnxServerDatabase> database = server.Connect(60'000);
};

std::string Describe(TnxSqlTableProxy& table) {
  std::string text = "\ntable " + table.Name();
  for (const TnxSqlFieldProxy& field : table.Fields())
    text += fmt::format(" {}({}){}", field.GetName(), field.GetLength(),
                        field.Descriptor().Required() ? "!" : "");
  for (const IndexInfo& index : table.Indices()) text += fmt::format("\n  index {}", index.name);
  const TnxRefIntegrityDescriptor* references = nxFindRefIntegrityDescriptor(table.Descriptor());
  for (int32_t i = 0; references != nullptr && i < references->ReferenceCount(); ++i) {
    const TnxReferenceDescriptor& to = references->Reference(i);
    text += fmt::format("\n  to {} {}", to.TargetCursor().ReferencedTableName(), to.TargetIndex);
  }
  return fmt::format("{}\n  by {}: {}", text, GetDefaultIndexName(table),
                     fmt::join(RowsOf(table), " "));
}

// All tables with their rows and further files, the triggers and the views, as a new connection
// finds them.
std::string SchemaOf(TestServer& server) {
  const Owned<TnxServerDatabase> database = server.Connect();
  TnxSqlDatabaseProxy& proxy = ProxyOf(*database);
  std::string text = fmt::format("{} / {} / {}", fmt::join(database->sdTableGetList(true), " "),
                                 fmt::join(proxy.Routines().GetNames(RoutineKind::kTrigger), " "),
                                 fmt::join(proxy.Routines().GetNames(RoutineKind::kView), " "));
  for (const std::string& name : proxy.TableNames()) text += Describe(*proxy.OpenTable(name));
  for (const auto& [path, content] : server.disk.Now()) text += path.ends_with(".idx") ? path : "";
  return text;
}

void MoveIndicesToAFile(TnxServerDatabase& database, std::string_view name) {
  const auto table = ProxyOf(database).OpenTable(name, {.kind = OpenKind::kExclusive});
  Restructure(*table, [](TnxDataDictionary& dictionary) {
    dictionary.FilesDescriptor().AddFile("idx", TnxBlockSize::nxbs4k, "");
    TnxMainIndicesDescriptor& indices = *dictionary.IndicesDescriptor();
    for (int32_t i = 0; i < indices.IndexCount(); ++i) indices.IndexDescriptor(i).SetFileNumber(1);
  });
}

// Each statement starts from the same small school, in which two tables have two files.
class SchemaChangeTest : public testing::TestWithParam<const char*> {
 protected:
  SchemaChangeTest() {
    School school;
    school.Run(
        "CREATE TABLE classes (id INT PRIMARY KEY); CREATE TABLE rooms (id INT PRIMARY KEY);"
        "CREATE TABLE pupils (id INT, class INT CONSTRAINT member REFERENCES classes,"
        "  room INT REFERENCES rooms, name VARCHAR(5));"
        "CREATE TRIGGER noted AFTER INSERT ON pupils SELECT 1; CREATE TABLE menus (id INT);"
        "INSERT INTO classes VALUES (1); INSERT INTO pupils VALUES (1, 1, NULL, 'Jan')");
    for (const char* table : {"classes", "pupils"}) MoveIndicesToAFile(*school.database, table);
    old_schema_ = SchemaOf(school.server);
    school.server.engine.Close();
    disk_ = school.server.disk.Now();
  }

  // Every step on demand; else a sample, which is another one for each way to lose data.
  static size_t Stride() { return std::getenv("NX_LONG_TESTS") != nullptr ? 1 : 9; }

  Disk disk_;
  std::string old_schema_;
};
INSTANTIATE_TEST_SUITE_P(
    Statements, SchemaChangeTest,
    testing::Values("CREATE TABLE marks (a INT REFERENCES classes, b INT REFERENCES rooms)",
                    "CREATE TABLE copy AS (SELECT * FROM pupils) WITH DATA",
                    "CREATE VIEW names AS SELECT name FROM pupils",
                    "CREATE INDEX by_name ON pupils (name)",
                    "ALTER TABLE pupils ADD PRIMARY KEY (id)",
                    "ALTER TABLE pupils ADD seat INT UNIQUE REFERENCES rooms",
                    "ALTER TABLE pupils DROP CONSTRAINT member",
                    "ALTER TABLE pupils RENAME TO children IGNORE", "DROP TABLE pupils",
                    "DROP TABLE menus", "SELECT * INTO pupils FROM classes"));

TEST_P(SchemaChangeTest, APowerCutLeavesTheOldSchemaOrTheNewOne) {
  using enum RecordingFileSystem::Unsynced;
  std::vector<Disk> cuts;
  Disk reported;
  std::string new_schema;
  {
    School school(disk_);
    const RecordingFileSystem& disk = school.server.disk;
    Query statement(*school.database, GetParam());
    const size_t first = disk.Steps();
    statement.Execute();
    for (size_t offset = 0; const auto unsynced : {kKept, kLost, kTorn}) {
      for (size_t step = first + offset++ * (Stride() / 3); step < disk.Steps(); step += Stride())
        cuts.push_back(disk.CutPower(step, unsynced, step));
    }
    reported = disk.CutPower(disk.Steps(), kLost);
    new_schema = SchemaOf(school.server);
  }
  const auto restarted = [](const Disk& disk) {
    School school(disk);
    return SchemaOf(school.server);
  };
  ASSERT_NE(new_schema, old_schema_);
  ASSERT_EQ(restarted(reported), new_schema);
  for (size_t i = 0; i < cuts.size(); ++i) {
    if (const std::string schema = restarted(cuts[i]); schema != old_schema_) {
      ASSERT_EQ(schema, new_schema) << "cut " << i << " of " << cuts.size();
    }
  }
}

TEST_P(SchemaChangeTest, AFailingDiskLeavesTheOldSchemaOrTheNewOne) {
  std::string new_schema;
  size_t steps = 0;
  {
    School school(disk_);
    Query statement(*school.database, GetParam());
    const size_t first = school.server.disk.Steps();
    statement.Execute();
    steps = school.server.disk.Steps() - first;
    new_schema = SchemaOf(school.server);
  }
  for (size_t step = 0; step < steps; step += Stride()) {
    School school(disk_);
    std::string failure;
    {
      Query statement(*school.database, GetParam());
      school.server.disk.FailStep(school.server.disk.Steps() + step);
      failure = MessageOf([&] { statement.Execute(); });
    }
    school.server.disk.FailStep(SIZE_MAX);
    school.server.engine.Close();
    school.server.engine.Open();
    ASSERT_EQ(SchemaOf(school.server), failure.empty() ? new_schema : old_schema_)
        << "step " << step << " of " << steps << ": " << failure;
  }
}

// SQL has no words for such rules, but a host can set them.
TEST(SchemaChanges, ADefaultKeepsItsRulesWhenItsColumnGetsAnotherType) {
  School school;
  school.Run("CREATE TABLE loans (id INT, state INT DEFAULT 7); INSERT INTO loans VALUES (1, 1)");
  TnxSqlDatabaseProxy& proxy = ProxyOf(*school.database);
  Restructure(*proxy.OpenTable("loans", {.kind = OpenKind::kExclusive}),
              [](TnxDataDictionary& dictionary) {
                dictionary.FieldsDescriptor().FieldDescriptor(1).DefaultValue()->SetRules(
                    {.ApplyOnModify = true, .OverwriteNonNull = true});
              });
  school.Run("ALTER TABLE loans ALTER state CAST AS BIGINT RESTRICT; UPDATE loans SET id = 2");
  EXPECT_EQ(RowsOf(*proxy.OpenTable("loans")), TextRows({"2,7"}));
}

// A table that is being changed can't be opened, and one that is being read can't be changed.
bool IsBusy(std::string_view message) {
  return message.find("Unable to open") != message.npos ||
         message.find("/10253]") != message.npos || message.find("/10031]") != message.npos;
}

TEST(SchemaThreadsTest, AnUpgradeRunsWhileReadersWork) {
  constexpr int kTables = 20;
  School school;
  school.Run(
      "CREATE TABLE t0 (id INT PRIMARY KEY, name VARCHAR(5), spare INT);"
      "DECLARE i INT DEFAULT 0; START TRANSACTION;"
      "WHILE i < 100 DO SET i = i + 1; INSERT INTO t0 VALUES (i, 'Jan', i); END WHILE; COMMIT");
  for (int i = 1; i < kTables; ++i)
    school.Run(fmt::format(
        "CREATE TABLE t{0} (LIKE t0, PRIMARY KEY (id)); INSERT INTO t{0} SELECT * FROM t0", i));

  std::atomic<int> reads = 0;
  const auto read = [&](const std::stop_token& stop, int start) {
    const Owned<TnxServerDatabase> database = school.server.Connect(60'000);
    std::vector<std::unique_ptr<Query>> sums(kTables);  // stay prepared through all changes
    for (int i = start; !stop.stop_requested(); i = (i + 1) % kTables) {
      const std::string failure = MessageOf([&, &sum = sums[static_cast<size_t>(i)]] {
        if (!sum)
          sum = std::make_unique<Query>(
              *database, fmt::format("SELECT SUM(id) FROM t{} WHERE name = 'Jan'", i));
        sum->Execute();
        ASSERT_TRUE(sum->Next());
        EXPECT_EQ(FullText(sum->Value(0), sum->Columns()[0].type), "5050");
        ++reads;
      });
      EXPECT_TRUE(failure.empty() || IsBusy(failure)) << failure;
    }
  };
  {
    const std::jthread first(read, 0), second(read, kTables / 2);
    for (int i = 1; i < kTables; ++i) {
      for (const char* change :
           {"ALTER TABLE t{} ADD parent INT DEFAULT 1 CONSTRAINT up REFERENCES t0",
            "ALTER TABLE t{} ALTER name CAST NVARCHAR(40) RESTRICT",
            "CREATE INDEX by_name ON t{} (name)", "ALTER TABLE t{} DROP spare",
            "ALTER TABLE t{} DROP CONSTRAINT up"}) {
        std::string failure;
        do {
          failure = MessageOf([&] { school.Run(fmt::format(fmt::runtime(change), i)); });
        } while (IsBusy(failure));
        ASSERT_EQ(failure, "") << change;
      }
    }
  }
  EXPECT_GT(reads, 0);
  const std::string schema = SchemaOf(school.server);
  EXPECT_EQ(schema.find("\n  to "), schema.npos);
  EXPECT_EQ(schema.find("$CHANGE$"), schema.npos);
  EXPECT_NE(schema.find("table t19 id(4)! name(82) parent(4)\n"), schema.npos);
}

}  // namespace
}  // namespace nx
