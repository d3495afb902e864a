#include "engine/storage/file/flush_list.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "engine/base/error_testing.h"
#include "engine/storage/disk/file_system_testing.h"
#include "engine/storage/file/disk_file.h"
#include "engine/storage/file/storage_testing.h"

namespace nx {
namespace {

constexpr uint32_t kSignature = BlockSignature("TEST");

TEST(FlushListTest, WithoutAFolderThereIsNoJournal) {
  RecordingFileSystem system(Disk{{"/db/", {}}});
  TnxBufferManager manager("/tmp");
  const TestTable table(manager, "/db/t.nx1");  // made in a fail-safe transaction
  EXPECT_THAT(system.ListFiles("/db/"), testing::ElementsAre("t.nx1"));
}

TEST(FlushListTest, CommitsAreThereWhenTheFileIsOpenedAgain) {
  RecordingFileSystem system(Disk{{"/db/", {}}});
  TnxBaseTransactionMgr transactions("/db/");
  TnxBlockNumber number = 0;
  {
    TnxBufferManager manager("/tmp");
    TestTable table(manager, "/db/t.nx1", {.transactions = &transactions});
    const BlockScope scope;
    TestTransaction transaction(manager, {.fail_safe = true});
    const auto [block, bytes] = table.access.GetNewBlock(transaction, 5, kSignature);
    number = block;
    Store<uint32_t>(bytes, 100, 42);
    transaction.Commit();
  }
  TnxBufferManager manager("/tmp");
  TestTable table(manager, "/db/T.nx1", {.transactions = &transactions});
  const BlockScope scope;
  EXPECT_EQ(Load<uint32_t>(table.access.GetBlock(nullptr, number, 5), 100), 42u);
  EXPECT_THROW(table.access.GetBlock(nullptr, number, 6), EnxServerException);
  EXPECT_EQ(table.file.Name(), "/db/t.nx1");
  EXPECT_EQ(manager.CurrentLSN(), 2);
}

// A repacked table takes the place of the only other copy as soon as it is closed.
TEST(FlushListTest, AClosedFileHasWhatWasCommitted) {
  RecordingFileSystem system(Disk{{"/db/", {}}});
  {
    TnxBufferManager manager("/tmp");
    TestTable table(manager, "/db/t.nx1");
    const BlockScope scope;
    TestTransaction transaction(manager);
    Store<uint32_t>(table.access.GetNewBlock(transaction, 5, kSignature).bytes, 100, 42);
    transaction.Commit();
    table.file.CloseFile();
  }
  const RecordingFileSystem next(
      system.CutPower(system.Steps(), RecordingFileSystem::Unsynced::kLost));
  TnxBufferManager manager("/tmp");
  TestTable table(manager, "/db/t.nx1");
  const BlockScope scope;
  EXPECT_EQ(Load<uint32_t>(table.access.GetBlock(nullptr, 1, 5), 100), 42u);
}

// A table with many more blocks than its memory holds.
class LargeTableTest : public testing::Test {
 protected:
  static constexpr uint32_t kBlocks = 400;

  LargeTableTest() {
    manager_.Cache().SetBudget(64 * 4096);
    BlockScope scope;
    TestTransaction transaction(manager_, {.fail_safe = true});
    for (uint32_t i = 0; i < kBlocks; ++i, scope.Renew())
      table_.access.GetNewBlock(transaction, 5, kSignature);
    transaction.Commit();
  }

  ErrorCode Change(TnxBlockNumber first, uint32_t count, bool fail_safe) {
    const BlockScope scope;
    TestTransaction transaction(manager_, {.fail_safe = fail_safe});
    for (TnxBlockNumber number = first; number < first + count; ++number)
      table_.access.DirtyBlock(transaction, number, 5);
    const ErrorCode code = CodeOf([&] { transaction.Commit(); });
    if (code != ErrorCode::kSuccess) transaction.Rollback();
    return code;
  }
  ErrorCode Read(TnxBlockNumber first, uint32_t count) {
    return CodeOf([&] {
      BlockScope scope;
      for (TnxBlockNumber number = first; number < first + count; ++number, scope.Renew())
        table_.access.GetBlock(nullptr, number, 5);
    });
  }
  // A power cut would take nothing from the table.
  bool Durable() {
    return system_.CutPower(system_.Steps(), RecordingFileSystem::Unsynced::kLost)
               .at("/db/t.nx1") == system_.Now().at("/db/t.nx1");
  }

  RecordingFileSystem system_{Disk{{"/db/", {}}}};
  TnxBaseTransactionMgr transactions_{"/db/"};
  TnxBufferManager manager_{"/tmp"};
  TestTable table_{manager_, "/db/t.nx1", {.transactions = &transactions_}};
};

TEST_F(LargeTableTest, ACommitWhoseJournalFailsLeavesTheMemoryToOthers) {
  system_.FailStep(system_.Steps(), true);
  EXPECT_EQ(Change(1, 200, true), ErrorCode::kWriteFailure);
  EXPECT_EQ(Read(1, kBlocks), ErrorCode::kSuccess);
  EXPECT_LT(manager_.Cache().InUse(), 2 * manager_.Cache().Budget());
}

TEST_F(LargeTableTest, WritesAreRepeatedAfterAFailedSync) {
  system_.FailStep(system_.Steps() + 2);  // the first sync behind two writes, whoever asks for it
  ASSERT_EQ(Change(10, 1, false), ErrorCode::kSuccess);
  IgnoreFailure([&] { table_.file.Blocks().Disk()->Sync(); });
  EXPECT_EQ(Read(11, kBlocks - 10), ErrorCode::kSuccess);
  EXPECT_EQ(Read(10, 1), ErrorCode::kSuccess);
  EXPECT_EQ(Change(20, 1, true), ErrorCode::kSuccess);
  EXPECT_TRUE(Durable());
}

TEST_F(LargeTableTest, BlocksThatAFailedSyncHasLostAreNotRead) {
  system_.ForgetWhatIsNotSynced();
  system_.FailStep(system_.Steps() + 2);
  ASSERT_EQ(Change(10, 1, false), ErrorCode::kSuccess);
  EXPECT_EQ(Change(20, 1, true), ErrorCode::kWriteFailure);
  EXPECT_EQ(Read(11, kBlocks - 10), ErrorCode::kSuccess);
  EXPECT_EQ(Read(10, 1), ErrorCode::kReadFailure);
  EXPECT_EQ(CodeOf([&] { table_.file.Blocks().Disk()->Sync(); }), ErrorCode::kWriteFailure);
  EXPECT_TRUE(table_.file.Blocks().Disk()->Refuses());
  EXPECT_EQ(CodeOf([&] { table_.file.CloseFile(); }), ErrorCode::kWriteFailure);
}

TEST_F(LargeTableTest, AFailedSyncCountsEvenWhereMemoryForItsErrorIsMissing) {
  system_.ForgetWhatIsNotSynced();
  system_.FailWithoutMemory();
  system_.FailStep(system_.Steps() + 2);
  ASSERT_EQ(Change(10, 1, false), ErrorCode::kSuccess);
  DiskFile& disk = *table_.file.Blocks().Disk();
  IgnoreFailure([&] { disk.Sync(); });
  EXPECT_EQ(CodeOf([&] { disk.Sync(); }), ErrorCode::kWriteFailure);
}

TEST_F(LargeTableTest, LostEarlyWritesSpoilOnlyTheirTransaction) {
  system_.ForgetWhatIsNotSynced();
  TestTransaction transaction(manager_, {.fail_safe = true});
  for (int i = 0; i < 100; ++i) {
    const BlockScope scope;
    table_.access.GetNewBlock(transaction, 5, kSignature);
  }
  system_.FailStep(system_.Steps());
  for (int tries = 0; tries < 3; ++tries)
    EXPECT_EQ(CodeOf([&] { transaction.Commit(); }), ErrorCode::kWriteFailure);
  transaction.Rollback();
  EXPECT_EQ(Change(20, 1, true), ErrorCode::kSuccess);
}

TEST_F(LargeTableTest, AnOrdinaryCommitThatCouldNotBeUndoneIsUndoneByTheClosing) {
  const auto before = system_.Now().at("/db/t.nx1");
  const auto close = [&](size_t failing_steps) {
    system_.FailStep(system_.Steps() + 2, true);
    EXPECT_EQ(Change(1, 200, false), ErrorCode::kWriteFailure);
    EXPECT_EQ(Read(1, kBlocks), ErrorCode::kSuccess);
    system_.FailSteps(system_.Steps(), failing_steps);
    table_.file.CloseFile();
  };
  close(0);
  EXPECT_TRUE(system_.Now().at("/db/t.nx1") == before);

  // The closing fails too. Then the next one to open the table finds it undone, in this process or
  // another one.
  const auto open = [&] {
    table_.file.OpenFile(TnxOpenMode::omReadWrite, TnxShareMode::smExclusive, false, false);
    table_.file.ReadHeader({});
  };
  open();
  EXPECT_EQ(CodeOf([&] { close(1); }), ErrorCode::kWriteFailure);
  EXPECT_FALSE(system_.Now().at("/db/t.nx1") == before);
  {
    const RecordingFileSystem next(system_.Now());
    Tnx1xJournalEngine::Check("/db/");
    EXPECT_TRUE(next.Now().at("/db/t.nx1") == before);
  }
  open();
  EXPECT_TRUE(system_.Now().at("/db/t.nx1") == before);

  EXPECT_THAT([&] { close(1000); },
              testing::ThrowsMessage<EnxBaseFileException>(testing::HasSubstr("is damaged")));
}

// Recovery may yet find that the failed commit stands, with these very blocks.
TEST_F(LargeTableTest, ATransactionWritesNothingEarlyOnceItsCommitIsInDoubt) {
  BlockScope scope;
  TestTransaction transaction(manager_, {.fail_safe = true});
  table_.access.GetNewBlock(transaction, 5, kSignature);
  for (size_t step = 0; !table_.file.Blocks().Disk()->Refuses(); ++step) {
    system_.FailStep(system_.Steps() + step, true);
    ASSERT_EQ(CodeOf([&] { transaction.Commit(); }), ErrorCode::kWriteFailure);
  }
  system_.FailStep(SIZE_MAX);
  const size_t steps = system_.Steps();
  for (int i = 0; i < 100; ++i, scope.Renew())
    table_.access.GetNewBlock(transaction, 5, kSignature);
  EXPECT_EQ(system_.Steps(), steps);
}

TEST_F(LargeTableTest, WhoIsRefusedAChangeLaterHearsTheFirstReason) {
  DiskFile& disk = *table_.file.Blocks().Disk();
  for (size_t step = 0; !disk.Refuses(); ++step) {
    system_.FailStep(system_.Steps() + step, true);
    ASSERT_EQ(Change(1, 1, true), ErrorCode::kWriteFailure);
  }
  system_.FailStep(SIZE_MAX);
  EXPECT_THAT([&] { disk.CheckWritable(); },
              testing::ThrowsMessage<EnxBaseFileException>(testing::HasSubstr("chosen to fail")));
}

// Each session changes a table of its own, some of them wait for the disk and some don't, while the
// flush thread syncs what it can.
TEST(FlushListThreadsTest, SessionsCommitSideBySide) {
  constexpr uint32_t kCommits = 60;
  RecordingFileSystem system(Disk{{"/db/", {}}});
  TnxBaseTransactionMgr transactions("/db/");
  TnxBufferManager manager("/tmp");
  const auto name = [](uint32_t session) { return fmt::format("/db/{}.nx1", session); };
  const auto work = [&](uint32_t session) {
    TestTable table(manager, name(session), {.transactions = &transactions});
    for (uint32_t i = 0; i < kCommits; ++i) {
      const BlockScope scope;
      TestTransaction transaction(manager, {.fail_safe = (i + session) % 3 == 0});
      table.access.GetNewBlock(transaction, 5, kSignature);
      Store<uint32_t>(table.access.DirtyBlock(transaction, 1, 5), 100, i);
      transaction.Commit();
    }
  };
  {
    std::vector<std::jthread> sessions;
    for (uint32_t session = 0; session < 4; ++session) sessions.emplace_back(work, session);
  }
  for (uint32_t session = 0; session < 4; ++session) {
    TestTable table(manager, name(session));
    const BlockScope scope;
    EXPECT_EQ(Load<uint32_t>(table.access.GetBlock(nullptr, 1, 5), 100), kCommits - 1);
    EXPECT_TRUE(table.access.ValidBlock(nullptr, kCommits));
  }
}

}  // namespace
}  // namespace nx
