/*
 * Runs whole tables on a recorded in-memory disk to check which files a fail-safe commit leaves
 * behind and what a second buffer manager finds after it.
 */
#include "engine/storage/flush_list.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/storage/file_system_testing.h"
#include "engine/storage/storage_testing.h"

namespace nx {
namespace {

constexpr uint32_t kSignature = BlockSignature("TEST");

// The manager gets no TnxBaseTransactionMgr here, so the table's own file must be the sole one in
// its folder.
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
    // The inner scope destroys table and manager, so the later reads can't be served from their
    // memory.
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
  // The different case is intended: the name check below expects the spelling that the file was
  // created with.
  TestTable table(manager, "/db/T.nx1", {.transactions = &transactions});
  const BlockScope scope;
  EXPECT_EQ(Load<uint32_t>(table.access.GetBlock(nullptr, number, 5), 100), 42u);
  // The block was allocated for owner 5, so asking as owner 6 must fail.
  EXPECT_THROW(table.access.GetBlock(nullptr, number, 6), EnxServerException);
  EXPECT_EQ(table.file.Name(), "/db/t.nx1");
  EXPECT_EQ(manager.CurrentLSN(), 2);
}

}  // namespace
}  // namespace nx
