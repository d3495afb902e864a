#include "engine/storage/file/flush_list.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "engine/storage/disk/file_system_testing.h"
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
    TestTable table(manager, "/db/t.nx1", {.attributes = nxfaTransWriteThrough});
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
