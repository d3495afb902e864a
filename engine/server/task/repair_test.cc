/*
 * Builds small tables on a disk kept in memory and checks what index rebuilds, record counts,
 * recoveries and backups make of them. Most tests stop the engine, overwrite bytes in a copy of
 * its files and start an engine on that copy, because an open engine could still hold the old
 * content. Others leave the files alone and put recovery next to fresh commits, a rollback or a
 * lock. Tasks run on their own threads, so a test awaits or closes each one it starts.
 */
#include <gmock/gmock.h>

#include <algorithm>
#include <optional>
#include <thread>

#include "engine/base/error_testing.h"
#include "engine/dictionary/descriptor/storage_descriptors.h"
#include "engine/server/pairs_testing.h"
#include "engine/server/table/lock_wait.h"
#include "engine/server/tables_testing.h"
#include "engine/storage/disk/file_system_testing.h"
#include "engine/storage/file/buffer_manager.h"
#include "engine/storage/file/table_header.h"
#include "engine/storage/index/index_page.h"
#include "engine/storage/journal/journal.h"

// Rebuilding an index and recovering a table, on files that were damaged behind the engine's back.

namespace nx {
namespace {

using enum ErrorCode;
using enum TnxFieldType;
using testing::ElementsAre;
using testing::IsEmpty;

// The content of a file from the first place that has the text.
std::byte* Find(Disk& disk, std::string_view path, std::string_view text) {
  std::vector<std::byte>& file = disk.at(std::string(path));
  // If the text is missing, find returns npos and at throws, so a test can't go on to change some
  // other place.
  return &file.at(
      std::string_view(reinterpret_cast<const char*>(file.data()), file.size()).find(text));
}

class RepairThreadsTest : public testing::Test {
 protected:
  // The main file is number 0, so the two files added here are 1 for the indices and 2 for the
  // BLOBs. Both indices refuse duplicates, which lets a changed name collide. The inner table
  // Marks shows whether nested records are treated as well.
  RepairThreadsTest() {
    TestLayout layout(
        {{"ID", {nxtAutoInc}}, {"Name", {nxtNullString, 10, 0, true}}, {"Note", {nxtBlobMemo}}});
    layout.FilesDescriptor().AddFile("idx", TnxBlockSize::nxbs4k, "");
    layout.FilesDescriptor().AddFile("blb", TnxBlockSize::nxbs4k, "");
    layout.Index({"ID"}, TnxIndexDups::idNone).SetFileNumber(1);
    layout.Index({"Name"}, TnxIndexDups::idNone).SetFileNumber(1);
    layout.BlobDescriptor()->SetFileNumber(2);
    TestLayout::Add(layout.TablesDescriptor().AddTable("Marks"), {{"Mark", {nxtByte}}});
    system_.emplace(Disk{{"/db/", {}}, {"/backup/", {}}, {"/tmp/", {}}});
    tables_.emplace("/db");
    tables_->Build("T", layout, {"1|Adam|a", "2|Bara|b", "3|Cyril|c", "4|Dana|NULL"});
    EXPECT_EQ(tables_->Insert("T:Marks", "5"), kSuccess);
  }

  // Stops the engine, changes the disk, and starts it.
  void Damage(FunctionRef<void(Disk& disk)> change) {
    // The engine goes first, so that what it writes on closing is in the copy. The copy is taken
    // before emplace destroys the old file system.
    tables_.reset();
    Disk disk = system_->Now();
    change(disk);
    system_.emplace(std::move(disk));
    tables_.emplace("/db");
  }
  // Changes the main file from the first place that has the name.
  void Damage(std::string_view name, FunctionRef<void(std::byte* place)> change) {
    Damage([&](Disk& disk) { change(Find(disk, "/db/T.nx1", name)); });
  }
  // Of the index on ID, which comes behind the one that every table has.
  void SetCounter(size_t array, uint32_t value) {
    Damage([&](Disk& disk) {
      std::vector<std::byte>& file = disk.at("/db/T.idx");
      // The step is the 4 KB block size that the index file was given in the constructor.
      for (size_t at = 0; at < file.size(); at += 4096)
        if (Load<uint32_t>(file, at) == kIndexSignature &&
            index_page::Type(&file[at]) == IndexPageType::kCounters)
          index_counters::Set(&file[at], array, 1, value);
    });
  }
  // Overwrites bytes in place, so the new name must be as long as the old one. The index on Name
  // isn't touched and keeps the old key.
  void Rename(std::string_view name, std::string_view to) {
    Damage(name, [&](std::byte* place) { std::ranges::copy(std::as_bytes(std::span(to)), place); });
  }

  // Lets the record of this name lead to a BLOB that doesn't exist.
  void LoseNote(std::string_view name) {
    // Ten characters and the closing zero: the reference to the note starts 11 bytes behind the
    // start of the name.
    constexpr size_t kNameLength = 11;
    Damage(name, [](std::byte* place) { Store<int64_t>(place + kNameLength, int64_t{1} << 40); });
  }

  // Returns the code with which the task ended, or that of the call if no task could be started.
  ErrorCode Rebuild(std::string_view index) {
    TestTables::Task task;
    return TestTables::Await(tables_->Database().TableRebuildIndex("T", "", index, 0, task), task)
        .tsErrorCode;
  }

  std::optional<RecordingFileSystem> system_;
  std::optional<TestTables> tables_;
};

TEST_F(RepairThreadsTest, ARebuildMendsAnIndexOrLeavesTheOldOne) {
  EXPECT_EQ(Rebuild("Missing"), kIndexDoesNotExist);
  Rename("Adam", "Zita");
  EXPECT_EQ(Rebuild("Name"), kSuccess);
  // Record 1 has moved from the first place to the last, so its key was built from the changed
  // record and not taken from the old index.
  EXPECT_THAT(tables_->Read("T", "Name"),
              ElementsAre("2|Bara|b", "3|Cyril|c", "4|Dana|NULL", "1|Zita|a"));
  Rename("Zita", "Bara");
  EXPECT_EQ(Rebuild("Name"), kKeyViolation);
  // Record 1 now has the same name as record 2, and the rebuild fails. It is still read last,
  // because the old index with its key Zita is in place.
  EXPECT_THAT(tables_->Read("T", "Name"),
              ElementsAre("2|Bara|b", "3|Cyril|c", "4|Dana|NULL", "1|Bara|a"));
}

// An index that counts keys and has no root is damaged, not empty.
TEST_F(RepairThreadsTest, AnIndexThatHasLostItsRootCanBeRebuilt) {
  // The key count stays at 4, which contradicts the missing root. Reading and inserting must both
  // report this instead of taking the index for a new one.
  SetCounter(index_counters::kRoots, kNoBlock);
  EXPECT_EQ(CodeOf([&] { (void)tables_->Read("T", "ID"); }), kNotAnIndexBlock);
  EXPECT_EQ(tables_->Insert("T", "5|Eva|e"), kNotAnIndexBlock);
  EXPECT_EQ(Rebuild("ID"), kSuccess);
  // The IDs were given out in the order of insertion, so both ways of reading must give the same
  // rows.
  EXPECT_EQ(tables_->Read("T", "ID"), tables_->Read("T"));
}

TEST_F(RepairThreadsTest, RecordsAreCountedAnewWhereTableAndIndexDisagree) {
  // The index on ID now claims 3 keys while the table holds 4 records. The exact count must be 4
  // whichever index the cursor uses.
  SetCounter(index_counters::kKeyCounts, 3);
  for (const char* index : {"", "ID", "Name"}) {
    uint32_t records = 0;
    EXPECT_EQ(tables_->Open("T", index)->GetRecordCount(records, /*estimate=*/false), kSuccess);
    EXPECT_EQ(records, 4U) << index;
  }
}

TEST_F(RepairThreadsTest, RecoverySetsAsideWhatTheTableWouldRefuse) {
  // Record 2 now repeats the name of record 1. Recovery meets record 1 first, which takes the
  // unique key, so record 2 is refused.
  Rename("Bara", "Adam");
  LoseNote("Cyril");

  TestTables::Task task;
  const TnxTaskStatus status =
      TestTables::Await(tables_->Database().TableRecover("T", "", task), task);
  EXPECT_EQ(status.tsErrorCode, kSuccess) << status.tsErrorMessage;
  EXPECT_EQ(status.tsPercentDone, 100);
  // Reading through each index shows that the refused records left no keys behind.
  for (const char* index : {"", "ID", "Name"})
    EXPECT_THAT(tables_->Read("T_Recovered", index), ElementsAre("1|Adam|a", "4|Dana|NULL"));
  // Record 2 is whole and keeps its note. Record 3 has lost its BLOB, so the field is null in the
  // copy.
  EXPECT_THAT(tables_->Read("T_Failed"), ElementsAre("2|Adam|b", "3|Cyril|NULL"));
  EXPECT_THAT(tables_->Read("T_Recovered:Marks"), ElementsAre("5"));
  // The null ID asks for the next number. The counter was carried over at 4, so Eva gets 5 and
  // doesn't collide with Dana.
  EXPECT_EQ(tables_->Insert("T_Recovered", "NULL|Eva|NULL"), kSuccess);
  EXPECT_EQ(tables_->Read("T_Recovered", "ID").back(), "5|Eva|NULL");
}

TEST_F(RepairThreadsTest, ABackupThatFailsLeavesNoTable) {
  // Recovery would set this record aside, but a backup must fail as a whole and take back the file
  // it began.
  LoseNote("Cyril");
  const auto folder = tables_->OpenDatabase("/backup");
  TestTables::Task task;
  EXPECT_NE(
      TestTables::Await(tables_->Database().TableBackup("T", "", *folder, task), task).tsErrorCode,
      kSuccess);
  EXPECT_FALSE(system_->Now().contains("/backup/T.nx1"));
}

// In servers and embedded engines, the last commits are only in a journal and in memory for a
// moment.
TEST(RecoveryTest, FindsWhatWasCommittedJustBefore) {
  Tnx1xJournalEngine::SetJournalEngineClass("Tnx1xCommitJournalEngine");
  const RecordingFileSystem system(Disk{{"/db/", {}}, {"/tmp/", {}}});
  const TestTables tables("/db");
  tables.Build("T", TestLayout({{"ID", {nxtInt32}}}), {"1", "2", "3"});
  ASSERT_EQ(tables.Delete("T", "1"), kSuccess);
  ASSERT_EQ(tables.Modify("T", "2", "5"), kSuccess);
  ASSERT_EQ(tables.Insert("T", "4"), kSuccess);
  TestTables::Task task;
  EXPECT_EQ(TestTables::Await(tables.Database().TableRecover("T", "", task), task).tsErrorCode,
            kSuccess);
  // The setting is static and doesn't end with these tables, so it is changed back for later
  // tests.
  Tnx1xJournalEngine::SetJournalEngineClass("Tnx1xRollbackJournalEngine");
  // T holds 3, 4 and 5 by now. A recovery that read outdated blocks would bring back 1 or 2.
  EXPECT_EQ(tables.Read("T_Recovered"), tables.Read("T"));
}

// A large transaction writes new blocks before it is committed.
using RecoveryOfPairs = ServerTest;
TEST_F(RecoveryOfPairs, LeavesOutWhatWasRolledBack) {
  BuildPairs(*database, "T");
  Pairs(*database, "T").Put(0, 1);
  // With a small cache, blocks of the open transaction have to be written out before the rollback.
  engine.BufferManager().Cache().SetBudget(1 << 20);
  ASSERT_EQ(database->TransactionStart(false, false), kSuccess);
  {
    Pairs pairs(*database, "T");
    for (int id = 1; id < 20'000; ++id) pairs.Put(id, 2);
  }
  ASSERT_EQ(database->TransactionRollback(), kSuccess);
  TestTables::Task task;
  EXPECT_EQ(TestTables::Await(database->TableRecover("T", "", task), task).tsErrorCode, kSuccess);
  // The rolled-back records may still stand behind the used blocks, but no used block leads there,
  // so recovery passes over them.
  EXPECT_EQ(Pairs(*database, "T_Recovered").Walk(), (Pairs::Map{{0, 1}}));
}

TEST_F(RecoveryOfPairs, GoesOnWhereTheNumberOfUsedBlocksIsDamaged) {
  BuildPairs(*database, "T");
  Pairs::Map rows;
  {
    Pairs pairs(*database, "T");
    for (int id = 0; id < 2000; ++id) pairs.Put(id, rows[id] = id);
  }
  // Closing comes before the copy, so that the copied files hold all 2000 pairs.
  engine.Close();
  Disk content = disk.Now();
  std::vector<std::byte>& file = content.at("/db/T.nx1");
  size_t last = file.size() - 4096;
  while (Load<uint32_t>(file, last) != BlockSignature("NXDH")) last -= 4096;
  // The last data block becomes the first one behind the used blocks. If it is block 20, the
  // header now says 20, which covers blocks 0 to 19. Recovery must still read block 20, because a
  // used data block names it as the next.
  Store<uint32_t>(file, table_header::kUsedBlocks, static_cast<uint32_t>(last / 4096));

  TestServer next(content);
  const auto recovering = next.Connect();
  TestTables::Task task;
  EXPECT_EQ(TestTables::Await(recovering->TableRecover("T", "", task), task).tsErrorCode, kSuccess);
  EXPECT_EQ(Pairs(*recovering, "T_Recovered").Walk(), rows);
}

TEST(RecoveryTest, RecordsOfAnyLengthAreFoundAndSetAsideWhenTheyAreCutShort) {
  for (const char* const compression : {"Null", "Smart"}) {
    SCOPED_TRACE(compression);
    const auto recover = [](const TestTables& tables) {
      TestTables::Task task;
      return TestTables::Await(tables.Database().TableRecover("T", "", task), task).tsErrorCode;
    };
    TestLayout layout(
        {{"ID", {nxtInt32}}, {"Name", {nxtShortString, 20}}, {"Note", {nxtBlobMemo}}});
    auto& records = static_cast<TnxHeapRecordDescriptor&>(
        layout.AddRecordDescriptor(TnxHeapRecordDescriptor::kClass));
    records.AddRecordCompressionDescriptor().SetRecordCompressionEngine(compression);
    records.SetRecordEngine("Variable");
    const TestTables::Rows rows = {"1|Adam|" + std::string(300, 'a'), "2|Bara|b",
                                   "3|Cyril|" + std::string(5000, 'c')};
    Disk disk{{"/db/", {}}, {"/tmp/", {}}};
    {
      const RecordingFileSystem system(disk);
      const TestTables tables("/db");
      tables.Build("T", layout, rows);
      ASSERT_EQ(recover(tables), kSuccess);
      EXPECT_EQ(tables.Read("T_Recovered"), rows);
      EXPECT_THAT(tables.Read("T_Failed"), IsEmpty());
      disk = system.Now();
    }
    // The segment of Bara's record ends behind her name: its size stands before its flags.
    std::byte* const name = Find(disk, "/db/T.nx1", "\4Bara");
    // The number of bytes between the flags and the length byte of the name, which depends on the
    // compression.
    const size_t before = std::string_view(compression) == "Null" ? 4 : 5;
    // The size covers one byte of flags, the bytes before the name, and five for the name with its
    // length byte: 1 + 4 + 5 = 10 for Null and 11 for Smart. It stands two bytes before the flags.
    Store<uint16_t>(name - before - 1 - sizeof(uint16_t), static_cast<uint16_t>(1 + before + 5));
    const RecordingFileSystem system(disk);
    const TestTables tables("/db");
    // The copied disk has the tables of the first recovery, whose names the second one needs.
    for (const char* const table : {"T_Recovered", "T_Failed"})
      ASSERT_EQ(tables.Database().TableDelete(table, ""), kSuccess);
    ASSERT_EQ(recover(tables), kSuccess);
    // The record behind the cut one is still found, so a cut record doesn't end the reading of the
    // others.
    EXPECT_THAT(tables.Read("T_Recovered"), ElementsAre(rows[0], rows[2]));
    EXPECT_THAT(tables.Read("T_Failed"), ElementsAre(testing::StartsWith("2|")));
  }
}

TEST_F(RepairThreadsTest, ARecoveryThatWaitsForATableCanBeClosed) {
  TnxAbstractDatabase& database = tables_->Database();
  ASSERT_EQ(database.TransactionStart(false, false), kSuccess);
  ASSERT_EQ(tables_->Insert("T", "9|Eva|NULL"), kSuccess);
  // Read before the task starts, so that the loop below can't miss the moment when the recovery
  // begins to wait for the open transaction.
  const uint64_t waits = LockWait::Begun();
  TestTables::Task task;
  ASSERT_EQ(database.TableRecover("T", "", task), kSuccess);
  while (LockWait::Begun() == waits) std::this_thread::yield();
  // Close has to end the wait by cancelling, since the transaction that holds the lock is rolled
  // back only afterwards.
  EXPECT_EQ(task->Close(), kSuccess);
  EXPECT_EQ(database.TransactionRollback(), kSuccess);
}

TEST_F(RepairThreadsTest, NoTableHasChecksumsToVerify) {
  TestTables::Task task;
  EXPECT_EQ(tables_->Database().TableVerifyChecksum("T", "", false, false, task), kNotSupported);
  EXPECT_EQ(task, nullptr);
}

}  // namespace
}  // namespace nx
