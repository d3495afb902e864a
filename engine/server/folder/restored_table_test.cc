#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <optional>
#include <sstream>

#include "engine/base/error_testing.h"
#include "engine/server/pairs_testing.h"
#include "engine/server/tables_testing.h"
#include "engine/storage/journal/journal.h"

namespace nx {
namespace {

using enum ErrorCode;

// As in servers and embedded engines: for a moment a committed block is only in a journal.
class LastCommitTest : public testing::Test {
 protected:
  LastCommitTest() { Tnx1xJournalEngine::SetJournalEngineClass("Tnx1xCommitJournalEngine"); }
  ~LastCommitTest() override {
    Tnx1xJournalEngine::SetJournalEngineClass("Tnx1xRollbackJournalEngine");
  }

  // Enough for several blocks.
  static void PutRows(TnxAbstractDatabase& database, int32_t value) {
    Pairs pairs(database, "T");
    nxCheckErrorCode(database.TransactionStart(false, false));
    for (int32_t id = 0; id < 2000; id += value) pairs.Put(id, value);
    nxCheckErrorCode(database.TransactionCommit());
  }
  static void ExpectFirstRows(TnxAbstractDatabase& database) {
    const Pairs::Map rows = Pairs(database, "T").Walk();
    EXPECT_EQ(rows.size(), 2000U);
    for (const auto& [id, value] : rows) ASSERT_EQ(value, 1) << id;
  }
};

// It was moved over the table's name, or the engine had ended before.
TEST_F(LastCommitTest, StaysOutOfATableThatWasRestoredAfterACrash) {
  TestServer server;
  BuildPairs(*server.Connect(), "T");
  PutRows(*server.Connect(), 1);
  server.engine.Close();
  const std::vector<std::byte> backup = server.disk.Now().at("/db/T.nx1");
  server.engine.Open();
  PutRows(*server.Connect(), 2);
  server.engine.Close();
  server.engine.Open();
  Pairs(*server.Connect(), "T").Put(1000, 3);

  Disk disk = server.disk.Now();  // as a crash leaves it
  disk.at("/db/T.nx1") = backup;
  TestServer next(disk);
  ExpectFirstRows(*next.Connect());
}

// The table is used again at once, while the engine still has the former one open.
TEST_F(LastCommitTest, StaysOutOfATableThatWasCopiedOverItsFile) {
  const TestFolder folder;
  const std::string path = folder / "T.nx1";
  std::optional<TestTables> tables(folder / "");
  BuildPairs(tables->Database(), "T");
  PutRows(tables->Database(), 1);
  tables.reset();
  std::stringstream backup;
  backup << std::ifstream(path, std::ios::binary).rdbuf();

  tables.emplace(folder / "");
  PutRows(tables->Database(), 2);
  tables.reset();
  tables.emplace(folder / "");
  Pairs(tables->Database(), "T").Put(1000, 3);
  std::ofstream(path, std::ios::binary) << backup.rdbuf();
  ExpectFirstRows(tables->Database());
  Pairs(tables->Database(), "T").Put(1000, 4);
  tables.reset();

  tables.emplace(folder / "");
  EXPECT_EQ(Pairs(tables->Database(), "T").Get(1000), 4);
  EXPECT_EQ(Pairs(tables->Database(), "T").Walk().size(), 2000U);
}

// It was moved over the name of the file while a transaction uses the table.
TEST_F(LastCommitTest, IsRefusedWhereNobodyWouldSeeIt) {
  TestServer server;
  const auto database = server.Connect();
  BuildPairs(*database, "T");
  const std::vector<std::byte> backup = server.disk.Now().at("/db/T.nx1");
  {
    Pairs pairs(*database, "T");
    pairs.Put(1, 1);
    nxCheckErrorCode(database->TransactionStart(false, false));
    pairs.Put(2, 2);
    server.disk.Open("/db/copy", {.create = true})->WriteAt(0, backup);
    server.disk.ReplaceFileOrRaise("/db/copy", "/db/T.nx1");
    EXPECT_EQ(database->TransactionCommit(), kCannotAccessFile);
    nxCheckErrorCode(database->TransactionRollback());
  }
  EXPECT_EQ(Pairs(*server.Connect(), "T").Walk(), Pairs::Map());
}

// As when the engine was started before the disk with the tables was mounted there.
TEST_F(LastCommitTest, IsFinishedInAFolderThatTakesThePlaceOfAnOpenOne) {
  Disk crashed;
  {
    TestServer server;
    BuildPairs(*server.Connect(), "T");
    Pairs(*server.Connect(), "T").Put(1, 1);
    crashed = server.disk.Now();
  }
  TestServer server;
  const auto early = server.Connect();
  server.disk.RenameFileOrRaise("/db/nxTrans.cfg", "/hidden");
  for (const auto& [path, content] : crashed)
    if (!path.ends_with('/')) server.disk.Open(path, {.create = true})->WriteAt(0, content);

  EXPECT_EQ(CodeOf([&] { OpenCursor(*early, "T"); }), kCannotAccessFile);
  EXPECT_EQ(early->Close(), kSuccess);
  EXPECT_EQ(Pairs(*server.Connect(), "T").Walk(), (Pairs::Map{{1, 1}}));
}

// A new date, another name and another mode make no other table of a file.
TEST_F(LastCommitTest, StaysInATableWhoseFileWasOnlyTouched) {
  const TestFolder folder;
  const std::string path = folder / "T.nx1";
  std::optional<TestTables> tables(folder / "");
  BuildPairs(tables->Database(), "T");
  Pairs(tables->Database(), "T").Put(1, 1);
  std::filesystem::create_hard_link(path, folder / "copy");
  std::filesystem::permissions(path, std::filesystem::perms::owner_all);
  std::filesystem::last_write_time(path, std::filesystem::file_time_type::clock::now());
  std::filesystem::rename(folder / "copy", path);
  EXPECT_EQ(Pairs(tables->Database(), "T").Get(1), 1);
  Pairs(tables->Database(), "T").Put(2, 2);
  tables.reset();
  tables.emplace(folder / "");
  EXPECT_EQ(Pairs(tables->Database(), "T").Walk(), (Pairs::Map{{1, 1}, {2, 2}}));
}

// A power cut right behind a commit leaves its blocks in a journal alone.
TEST_F(LastCommitTest, SurvivesAFlippedBitInTheSignatureOfItsJournal) {
  TestServer server;
  const auto database = server.Connect();
  BuildPairs(*database, "T");
  Pairs(*database, "T").Put(1, 1);
  Pairs(*database, "T").Put(2, 2);
  Disk disk = server.disk.CutPower(server.disk.Steps(), RecordingFileSystem::Unsynced::kLost);
  for (auto& [path, content] : disk)
    if (path.ends_with(".n$2") && !content.empty()) content[0] ^= std::byte{1};
  TestServer next(disk);
  EXPECT_EQ(Pairs(*next.Connect(), "T").Walk(), (Pairs::Map{{1, 1}, {2, 2}}));
}

}  // namespace
}  // namespace nx
