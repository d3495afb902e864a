#include "engine/server/folder/server_folder.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <filesystem>

#include "engine/server/folder/open_folders.h"
#include "engine/server/pairs_testing.h"
#include "engine/server/tables_testing.h"
#include "engine/storage/file/buffer_manager.h"

namespace nx {
namespace {

using enum ErrorCode;
using enum TnxOpenMode;
using enum TnxShareMode;
using testing::ElementsAre;
using testing::IsEmpty;

// Pairs, with their index in the last one of the further files.
ErrorCode Build(TnxAbstractDatabase& database, std::string_view table,
                const TnxStrings& extensions = {}, bool overwrite = false) {
  TnxDataDictionary dictionary;
  DescribePairs(dictionary);
  for (const std::string& extension : extensions)
    dictionary.FilesDescriptor().AddFile(extension, TnxBlockSize::nxbs4k, "");
  dictionary.IndicesDescriptor()
      ->IndexDescriptor(dictionary.GetIndexFromName("ById"))
      .SetFileNumber(static_cast<int32_t>(extensions.size()));
  return database.TableBuild(overwrite, table, "", dictionary, TnxTableScope::tsPersistent, false);
}

// Without journals and the folder's own file.
TnxStrings FilesIn(const RecordingFileSystem& disk) {
  TnxStrings files;
  for (const auto& [path, content] : disk.Now())
    if (path.starts_with("/db/") && path != "/db/" && !path.ends_with("n$2") &&
        !path.ends_with("cfg"))
      files.push_back(path.substr(4));
  return files;
}

using FolderTest = ServerTest;

TEST_F(FolderTest, NamesSayWhoSeesATable) {
  for (const char* const table : {"Disk", "$Hidden", "##Own", "###All", "<All>"})
    BuildPairs(*database, table);
  EXPECT_THAT(database->sdTableGetList(false), ElementsAre("###All", "##Own", "<All>", "Disk"));
  EXPECT_THAT(Connect()->sdTableGetList(true), ElementsAre("###All", "$Hidden", "<All>", "Disk"));
  EXPECT_THAT(FilesIn(disk), ElementsAre("$Hidden.nx1", "Disk.nx1"));
  EXPECT_TRUE(database->sdTableExists("DISK.nx1"));
  EXPECT_FALSE(database->sdTableExists("Disk:Inner"));
  EXPECT_FALSE(database->sdTableExists("../db/Disk"));
  EXPECT_EQ(Build(*database, "a.b"), kInvalidTableName);
  disk.RenameFileOrRaise("/db/$Hidden.nx1", "/db/a.b.nx1");
  EXPECT_THAT(Connect()->sdTableGetList(false), ElementsAre("###All", "<All>", "Disk"));

  const auto in_memory = OpenDatabase(*session, "#Store");
  BuildPairs(*in_memory, "T");
  EXPECT_TRUE(OpenDatabase(*session, "#STORE")->sdTableExists("t"));
}

TEST_F(FolderTest, TablesOfEveryScopeAreEmptiedRenamedAndDeleted) {
  for (const std::string table : {"T", "##T", "###T"}) {
    SCOPED_TRACE(table);
    const std::string renamed = table + "2";
    BuildPairs(*database, table);
    const uint32_t generation = database->GetStructureGeneration();
    EXPECT_EQ(Build(*database, table), kTableExists);
    {
      Pairs pairs(*database, table);
      pairs.Put(1, 1);
      EXPECT_EQ(Build(*database, table, {}, true), kTableOpen);
      EXPECT_EQ(database->TableEmpty(table, ""), kTableOpen);
      EXPECT_EQ(database->TableDelete(table, ""), kTableOpen);
      EXPECT_NE(database->TableRename(table, renamed, ""), kSuccess);
    }
    EXPECT_EQ(database->TableRename(table, renamed, ""), kSuccess);
    EXPECT_NE(database->GetStructureGeneration(), generation);
    EXPECT_EQ(Pairs(*database, renamed)->FileDescription()->BaseName(), renamed);
    EXPECT_EQ(Pairs(*database, renamed).Get(1), 1);
    EXPECT_EQ(database->TableEmpty(renamed, ""), kSuccess);
    EXPECT_THAT(Pairs(*database, renamed).Walk(), IsEmpty());
    EXPECT_EQ(database->TableDelete(renamed, ""), kSuccess);
    EXPECT_EQ(database->TableDelete(renamed, ""), kTableDoesNotExist);
  }
  EXPECT_THAT(FilesIn(disk), IsEmpty());
  EXPECT_EQ(engine.TableCount(), 0);
}

TEST_F(FolderTest, NoFileOfAnotherOneIsWrittenOver) {
  ASSERT_EQ(Build(*database, "T", {"a", "b"}), kSuccess);
  disk.Open("/db/U.b", {.create = true});
  EXPECT_EQ(database->TableRename("T", "U", ""), kFileRenameFailed);
  EXPECT_EQ(Build(*database, "U", {"b"}), kCannotAccessFile);
  EXPECT_THAT(FilesIn(disk), ElementsAre("T.a", "T.b", "T.nx1", "U.b"));
}

TEST_F(FolderTest, OfATableThatCannotBeReadTheMainFileIsDeleted) {
  ASSERT_EQ(Build(*database, "T", {"a"}), kSuccess);
  disk.Open("/db/T.nx1", {})->SetSize(100);
  EXPECT_EQ(database->TableDelete("T", ""), kSuccess);
  EXPECT_THAT(FilesIn(disk), ElementsAre("T.a"));
  EXPECT_EQ(Build(*database, "T", {"a"}), kSuccess) << "What is left doesn't block the name";
}

TEST_F(FolderTest, NoFileOfATableLooksLikeOneOfTheFolder) {
  for (const char* const extension : {"n$r", "N$2", "a.n$r", "nx1", "a.nx1"})
    EXPECT_EQ(Build(*database, "T", {extension}), kInvalidFileExtension) << extension;
  EXPECT_NO_THROW(Restart());
}

// The plan of a move that nobody can follow.
TEST_F(FolderTest, ABadPlanCostsNoMoreThanItsTable) {
  ASSERT_EQ(Build(*database, "T", {"a.b"}), kSuccess);
  ASSERT_EQ(Build(*database, "U"), kSuccess);
  const std::string_view plan = "../U\n+nx1\n";
  disk.Open("/db/T.n$r", {.create = true})->WriteAt(0, std::as_bytes(std::span(plan)));
  Restart();
  EXPECT_NO_THROW(Pairs(*database, "U").Put(1, 1));
  EXPECT_EQ(CodeOf([&] { Pairs(*database, "T"); }), kCorruptFile);
  disk.DeleteFileOrRaise("/db/T.n$r");
  EXPECT_NO_THROW(Pairs(*database, "T").Put(1, 1));
}

TEST(FolderOnRealDiskTest, AFileNameThatIsTooLongIsRefusedBeforeAnythingIsMoved) {
  const TestFolder folder;
  TestLayout layout({{"Id", {TnxFieldType::nxtInt32}}});
  layout.FilesDescriptor().AddFile(std::string(128, 'e'), TnxBlockSize::nxbs4k, "");
  const std::string name(128, 'n');
  const auto build = [&](const std::string& table) {
    return TestTables(folder / "").Database().TableBuild(false, table, "", layout, {}, false);
  };
  EXPECT_EQ(build(name), kCannotAccessFile);
  EXPECT_EQ(build("t"), kSuccess);
  EXPECT_EQ(TestTables(folder / "").Database().TableRename("t", name, ""), kCannotAccessFile);
  EXPECT_THAT(TestTables(folder / "").Read("t"), IsEmpty());
}

TEST_F(FolderTest, ABadDescriptionIsRefusedBeforeAnythingIsTouched) {
  BuildPairs(*database, "##T");
  const TnxDataDictionary without_fields;
  EXPECT_NE(
      database->TableBuild(true, "##T", "", without_fields, TnxTableScope::tsTempGlobal, false),
      kSuccess);
  EXPECT_TRUE(database->sdTableExists("##T"));
}

TEST_F(FolderTest, ATableKeepsItsPasswordThroughRollbacksAndEmptying) {
  TnxDataDictionary dictionary;
  DescribePairs(dictionary);
  ASSERT_EQ(database->TableBuild(false, "T", "one", dictionary, TnxTableScope::tsPersistent, false),
            kSuccess);
  const auto open_with = [&](std::string_view password) {
    return CodeOf([&] { (void)database->sdUseTable({.table = "T", .password = password}); });
  };
  ASSERT_EQ(database->TransactionStart(false, false), kSuccess);
  ASSERT_EQ(database->TableChangePassword("T", "one", "two"), kSuccess);
  EXPECT_EQ(open_with("two"), kInvalidPassword);  // it counts from the commit on
  ASSERT_EQ(database->TransactionRollback(), kSuccess);
  EXPECT_EQ(open_with("two"), kInvalidPassword);

  ASSERT_EQ(database->TableEmpty("T", "one"), kSuccess);
  EXPECT_EQ(database->TableRename("T", "U", "two"), kInvalidPassword);
  EXPECT_EQ(open_with(""), kInvalidPassword);
  ASSERT_EQ(session->PasswordAdd("one"), kSuccess);
  EXPECT_EQ(open_with(""), kSuccess);
}

TEST_F(FolderTest, CursorsShareATableByTheirModes) {
  BuildPairs(*database, "T");
  using Mode = std::pair<TnxOpenMode, TnxShareMode>;
  const std::tuple<Mode, Mode, bool> kCases[] = {
      {{omReadWrite, smShared}, {omReadWrite, smShared}, true},
      {{omReadOnly, smShared}, {omReadOnly, smExclusive}, false},
      {{omReadOnly, smExclusive}, {omReadOnly, smShared}, false},
      {{omReadOnly, smShareRead}, {omReadWrite, smShared}, false},
      {{omReadWrite, smShareRead}, {omReadOnly, smShared}, true},
      {{omReadWrite, smShared}, {omReadOnly, smShareRead}, false},
      {{omReadOnly, smShareRead}, {omReadOnly, smShareRead}, true}};
  for (const auto& [first, second, together] : kCases) {
    const auto use = [&](const Mode& mode) {
      return database->sdUseTable(
          {.table = "T", .open_mode = mode.first, .share_mode = mode.second});
    };
    const auto held = use(first);
    const Mode& next = second;
    EXPECT_EQ(CodeOf([&] { (void)use(next); }), together ? kSuccess : kExclusiveUseRefused);
  }
}

TEST_F(FolderTest, ATableCanBeChangedOnceItsFileCanBe) {
  BuildPairs(*database, "T");
  const auto put = [&] { return CodeOf([&] { Pairs(*database, "T").Put(1, 1); }); };
  auto reader = disk.Open("/db/T.nx1", {.mode = omReadOnly, .share = smShareRead});
  EXPECT_EQ(put(), kTableReadOnly);
  auto use = database->sdUseTable({.table = "T", .open_mode = omReadOnly});
  reader.reset();
  EXPECT_EQ(put(), kTableReadOnly);
  use.reset();
  EXPECT_EQ(put(), kSuccess);
}

TEST_F(FolderTest, AKeptCursorGivesWayUnlessItIsTaken) {
  BuildPairs(*database, "T");
  Owned cursor = OpenCursor(*database, "T");
  TableUse& use = *dynamic_cast<InxTableCursor&>(*cursor).UsedTable();
  KeptCursor<TnxAbstractCursor> kept;
  kept.Keep(std::move(cursor), use);
  cursor = kept.Take();
  const auto other = Connect();
  EXPECT_EQ(CodeOf([&] { OpenCursor(*other, "T", smExclusive); }), kExclusiveUseRefused);
  kept.KeepAgain(std::move(cursor));
  EXPECT_EQ(CodeOf([&] { OpenCursor(*other, "T", smExclusive); }), kSuccess);
  EXPECT_FALSE(kept.Take());
}

TEST_F(FolderTest, ClosesWhatIsUnusedForLongOrTooMuch) {
  constexpr Ticks kHour = 3'600'000;
  for (const char* const table : {"Idle", "Used", "<Memory>"}) BuildPairs(*database, table);
  (void)database->sdUseTable({.table = "Idle"});
  const auto used = database->sdUseTable({.table = "Used"});
  {
    const Owned keeper = OpenDatabase(*session, "#Kept");
    BuildPairs(*keeper, "T");
  }
  for (int i = 0; i < 18; ++i) (void)OpenDatabase(*session, fmt::format("#{}", i))->Close();

  const auto open_after = [&](Ticks hours) {
    engine.Folders().CloseOldest(NowTicks() + hours * kHour);
    return std::pair(engine.FolderCount(), engine.TableCount());
  };
  EXPECT_EQ(open_after(15), std::pair(18, 4));
  EXPECT_EQ(open_after(19), std::pair(2, 4));
  EXPECT_EQ(open_after(21), std::pair(2, 3));
}

// Otherwise nobody could unmount the disk for hours.
TEST_F(FolderTest, ClosesAnUnusedFolderOnceItsAliasIsGone) {
  BuildPairs(*Owned(OpenDatabase(*session, "/other/")), "T");
  const auto open_after = [&](auto change) {
    EXPECT_EQ(session->AliasAdd("stick", "/other/", false), kSuccess);
    const auto other = OpenDatabase(*session, "/other/");
    (void)other->sdUseTable({.table = "T"});
    EXPECT_EQ(change(), kSuccess);
    engine.Folders().CloseOldest(NowTicks());
    const auto while_used = engine.FolderCount();
    (void)other->Close();
    engine.Folders().CloseOldest(NowTicks());
    return std::pair(while_used, engine.FolderCount());
  };
  const auto remove = [&] { return session->AliasDelete("stick"); };
  EXPECT_EQ(open_after([] { return kSuccess; }), std::pair(2, 2));
  EXPECT_EQ(remove(), kSuccess);
  EXPECT_EQ(open_after([&] { return session->AliasModify("stick", "", "/db/", false); }),
            std::pair(2, 1));
  EXPECT_EQ(remove(), kSuccess);
  EXPECT_EQ(open_after(remove), std::pair(2, 1));
}

// As when somebody cleans up. What is open would keep its disk space.
TEST_F(FolderTest, ClosesWhatWasRemovedOnceNobodyUsesIt) {
  for (const char* const table : {"Kept", "Removed", "Used"}) {
    BuildPairs(*database, table);
    Pairs(*database, table).Put(1, 1);
  }
  (void)OpenDatabase(*session, "/other/")->Close();
  auto used = database->sdUseTable({.table = "Used"});
  KeptCursor<TnxAbstractCursor> resting;
  Owned cursor = OpenCursor(*database, "Removed");
  TableUse& resting_use = *dynamic_cast<InxTableCursor&>(*cursor).UsedTable();
  resting.Keep(std::move(cursor), resting_use);
  for (const char* const file : {"/db/Removed.nx1", "/db/Used.nx1", "/other/nxTrans.cfg"})
    disk.DeleteFileOrRaise(file);
  const uint32_t generation = database->GetStructureGeneration();

  engine.Folders().CloseReplaced();
  EXPECT_EQ(std::pair(engine.FolderCount(), engine.TableCount()), std::pair(1, 2));
  EXPECT_NE(database->GetStructureGeneration(), generation);
  used.reset();
  engine.Folders().CloseReplaced();
  EXPECT_EQ(engine.TableCount(), 1);
  TestServer next(disk.Now());  // as a crash leaves it
  EXPECT_EQ(Pairs(*next.Connect(), "Kept").Get(1), 1);
}

// As after a mount has gone.
TEST(FolderOnRealDiskTest, AFolderOutOfReachKeepsNoOtherOneOpen) {
  const TestFolder disk;
  TestServer server;
  FileSystem* const memory = FileSystem::Replace(nullptr);
  for (const char* const folder : {"a", "b"}) {
    std::filesystem::create_directory(disk / folder);
    (void)TestServer::OpenDatabase(*server.OpenSession(), disk / folder)->Close();
    std::filesystem::remove_all(disk / folder);
  }
  std::filesystem::create_symlink("a", disk / "a");  // leads nowhere but to itself
  server.engine.Folders().CloseReplaced();
  EXPECT_EQ(server.engine.FolderCount(), 1);
  FileSystem::Replace(memory);
}

TEST(FolderOnDiskTest, TransactionsAreNumberedAboveAllThatTheFolderHasSeen) {
  Disk crashed;
  TnxLSN last = 0;
  {
    TestServer server;
    const auto database = server.Connect();
    server.engine.BufferManager().RaiseCurrentLSN(5000);
    BuildPairs(*database, "T");
    crashed = server.disk.Now();
    server.engine.BufferManager().RaiseCurrentLSN(9000);
    server.engine.Close();
    last = Load<TnxLSN>(server.disk.Now().at("/db/nxTrans.cfg").data());
  }
  EXPECT_EQ(last, 9000);
  crashed["/db/nxTrans.cfg"].resize(9);
  TestServer server(crashed);
  server.Connect();
  const auto file = server.disk.Now().at("/db/nxTrans.cfg");
  ASSERT_EQ(file.size(), 8u);
  EXPECT_GT(Load<TnxLSN>(file.data()), 5000);
}

TEST(FolderOnDiskTest, RefusesAFolderThatAnotherProgramHasOpen) {
  TestServer server(Disk{{"/db/nxTrans.cfg", {}}});
  const auto other = server.disk.Open("/db/nxTrans.cfg", {});
  EXPECT_THAT([&] { server.Connect(); },
              testing::ThrowsMessage<EnxBaseException>(
                  testing::HasSubstr("Another program has the folder open [/db")));
}

TEST(FolderOnDiskTest, OptionsGuardItsTables) {
  Disk content;
  {
    TestServer server;
    const auto database = server.Connect();
    BuildPairs(*database, "Old");
    ASSERT_EQ(database->TableRename("Old", "T", ""), kSuccess);
    server.engine.Close();
    content = server.disk.Now();
  }
  content["/db/Copy.nx1"] = content["/db/T.nx1"];
  TestServer server(content, seoReadOnly | seoVerifyTableNames);
  const auto database = server.Connect();
  EXPECT_EQ(CodeOf([&] { OpenCursor(*database, "t", smShared, omReadOnly); }), kSuccess);
  EXPECT_EQ(CodeOf([&] { OpenCursor(*database, "Copy", smShared, omReadOnly); }),
            kInvalidTableName);
  EXPECT_EQ(CodeOf([&] { OpenCursor(*database, "T"); }), kDatabaseReadOnly);
  EXPECT_EQ(database->TableDelete("Copy", ""), kDatabaseReadOnly);
  EXPECT_EQ(server.disk.Now(), content);
}

// The old table has a row and the file "old", the new one neither.
class ReplacedTableTest : public testing::TestWithParam<bool> {
 protected:
  ReplacedTableTest() {
    TestServer server;
    const auto database = server.Connect();
    nxCheckErrorCode(Build(*database, "T", GetParam() ? TnxStrings{"old", "ix"} : TnxStrings{}));
    Pairs(*database, "T").Put(1, 1);
    server.engine.Close();
    start_ = server.disk.Now();
  }

  static ErrorCode Replace(TnxAbstractDatabase& database) {
    return Build(database, "T", GetParam() ? TnxStrings{"ix"} : TnxStrings{}, true);
  }
  static bool IsNew(TnxAbstractDatabase& database) {
    Pairs pairs(database, "T");
    uint32_t records = 0;
    nxCheckErrorCode(
        pairs->GetRecordCountEx(TnxRecordCountOption::rcoTotalRecordCount, records, false));
    EXPECT_EQ(pairs.Walk().size(), records);
    return records == 0;
  }

  Disk start_;
};

TEST_P(ReplacedTableTest, IsWholeAfterAnyPowerCut) {
  std::vector<std::pair<Disk, bool>> cuts;  // and whether it was reported as done
  {
    TestServer server(start_);
    ASSERT_EQ(Replace(*server.Connect()), kSuccess);
    const size_t end = server.disk.Steps();
    for (size_t step = 0; step <= end; ++step)
      for (const uint64_t seed : {1, 2, 3})
        cuts.emplace_back(server.disk.CutPower(step, RecordingFileSystem::Unsynced::kTorn, seed),
                          step == end);
  }
  for (const auto& entry : cuts) {
    const Disk& cut = entry.first;
    if (cut.contains("/db/T.n$r")) {
      EXPECT_EQ(CodeOf([&] { TestServer(cut, seoReadOnly).Connect(); }), kCannotAccessFile);
    }
    TestServer server(cut);
    const bool is_new = IsNew(*server.Connect());
    EXPECT_TRUE(is_new || !entry.second);
    EXPECT_EQ(FilesIn(server.disk).size(), !GetParam() ? 1u : is_new ? 2u : 3u);
  }
}

TEST_P(ReplacedTableTest, IsWholeAfterAnyFailureOfTheDisk) {
  for (size_t step = 0;; ++step) {
    TestServer server(start_);
    const auto database = server.Connect();
    const size_t failing = server.disk.Steps() + step;
    server.disk.FailStep(failing);
    const bool done = Replace(*database) == kSuccess;
    if (server.disk.Steps() <= failing) break;
    EXPECT_TRUE(IsNew(*database) || !done) << step;
  }
}

INSTANTIATE_TEST_SUITE_P(OneFileOrMore, ReplacedTableTest, testing::Bool());

}  // namespace
}  // namespace nx
