#include "engine/storage/file/file_blocks.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <random>
#include <thread>

#include "engine/base/error_testing.h"
#include "engine/base/failing_memory_testing.h"
#include "engine/storage/disk/file_system_testing.h"
#include "engine/storage/file/storage_testing.h"

namespace nx {
namespace {

constexpr uint32_t kSignature = BlockSignature("TEST");
constexpr int32_t kOwner = 7;

// A table of blocks that hold one number each, on the disk or in memory.
class Numbers {
 public:
  Numbers(TnxBufferManager& manager, const std::string& name, TnxFileAttributes attributes)
      : table_(manager, name, {.attributes = attributes}) {}

  void Add(TestTransaction& transaction, uint32_t count, uint32_t value) {
    for (uint32_t i = 0; i < count; ++i)
      Store<uint32_t>(Access().GetNewBlock(transaction, kOwner, kSignature).bytes, 100, value);
  }
  void Set(TestTransaction& transaction, TnxBlockNumber number, uint32_t value) {
    Store<uint32_t>(Access().DirtyBlock(transaction, number, kOwner), 100, value);
  }
  uint32_t Get(const TnxBaseTransaction* transaction, TnxBlockNumber number) {
    return Load<uint32_t>(Access().GetBlock(transaction, number, kOwner), 100);
  }
  TnxBlockAccess& Access() { return table_.access; }

 private:
  TestTable table_;
};

class FileBlocksTest : public testing::TestWithParam<TnxFileAttributes> {
 protected:
  FileBlocksTest() {
    // 2560 blocks of memory at most.
    manager_.SetTempStoreSize(1);
  }

  TestFolder folder_;
  TnxBufferManager manager_{folder_ / ""};
};

TEST_P(FileBlocksTest, OnlyBlocksThatASnapshotSeesAreKept) {
  Numbers table(manager_, folder_ / "t.nx1", GetParam());
  const BlockScope scope;
  TestTransaction fill(manager_);
  table.Add(fill, 1, 0);
  fill.Commit();
  std::mt19937 random(1);
  struct Snapshot {
    std::unique_ptr<TestTransaction> transaction;
    uint32_t value = 0;
  } snapshots[4];
  for (uint32_t value = 0; value < 300; ++value) {
    Snapshot& renewed = snapshots[value == 0 ? 0 : 1 + random() % 3];  // the first one stays
    renewed.transaction.reset();
    renewed = {std::make_unique<TestTransaction>(manager_, TestTransaction::Kind{.snapshot = true}),
               value};
    for (const Snapshot& snapshot : snapshots) {
      if (snapshot.transaction == nullptr) continue;
      ASSERT_EQ(table.Get(snapshot.transaction.get(), 1), snapshot.value);
    }
    TestTransaction transaction(manager_);
    table.Set(transaction, 1, value + 1);
    transaction.Commit();
    ASSERT_LE(table.Access().File().Blocks().Snapshots().KeptBlocks(), 8u);  // with block 0
  }
}

TEST_P(FileBlocksTest, ACorruptedLevelIsNotCommitted) {
  Numbers table(manager_, folder_ / "t.nx1", GetParam());
  const BlockScope scope;
  TestTransaction transaction(manager_);
  transaction.StartNested();
  for (int level = 1; level >= 0; --level) {
    table.Add(transaction, 1, 0);
    transaction.TransLevel().MarkCorrupted();
    EXPECT_EQ(CodeOf([&] { transaction.Commit(); }), ErrorCode::kTransactionCorrupted);
    transaction.Rollback();
  }
  EXPECT_FALSE(table.Access().ValidBlock(nullptr, 1));
}

TEST_P(FileBlocksTest, SnapshotsSeeEachFileAsItWasAtTheFirstLook) {
  Numbers a(manager_, folder_ / "a.nx1", GetParam());
  Numbers b(manager_, folder_ / "b.nx1", GetParam());
  const BlockScope scope;
  const auto commit = [&](uint32_t value) {
    TestTransaction transaction(manager_);
    if (value == 0) {
      a.Add(transaction, 2, 0);
      b.Add(transaction, 2, 0);
    }
    a.Set(transaction, 1, value);
    b.Set(transaction, 1, value);
    transaction.Commit();
  };
  commit(0);
  TestTransaction early(manager_, {.snapshot = true});
  commit(1);
  EXPECT_EQ(a.Get(&early, 1), 1u);  // its first look
  TestTransaction middle(manager_, {.snapshot = true});
  commit(2);
  EXPECT_EQ(a.Get(&middle, 1), 2u);
  {
    TestTransaction transaction(manager_);
    a.Add(transaction, 1, 3);
    a.Access().DeleteBlock(transaction, 2);
    transaction.Commit();
  }
  commit(3);
  // One that has seen `a` sees `b` as it was then.
  const struct {
    const TnxBaseTransaction* transaction;
    uint32_t value;
  } cases[] = {{&early, 1}, {&middle, 2}, {nullptr, 3}};
  for (const auto& [transaction, value] : cases) {
    EXPECT_EQ(a.Get(transaction, 1), value);
    EXPECT_EQ(b.Get(transaction, 1), value);
    EXPECT_EQ(a.Access().ValidBlock(transaction, 3), transaction == nullptr);
  }
  EXPECT_EQ(a.Get(&middle, 2), 0u);
  EXPECT_EQ(CodeOf([&] { a.Get(&middle, 3); }), ErrorCode::kBlockNumberOutOfRange);
  EXPECT_EQ(CodeOf([&] { a.Get(nullptr, 2); }), ErrorCode::kCorruptFile);
  FileSnapshots& snapshots = a.Access().File().Blocks().Snapshots();
  EXPECT_GT(snapshots.KeptBlocks(), 0u);
  early.Rollback();
  EXPECT_EQ(a.Get(&middle, 1), 2u);
}

// Much more is changed than fits in memory, in levels that partly vanish, next to a snapshot.
TEST_P(FileBlocksTest, LargeTransactionsKeepWithinTheBudget) {
  Numbers table(manager_, folder_ / "t.nx1", GetParam());
  constexpr uint32_t kBlocks = 6000;
  {
    const BlockScope scope;
    TestTransaction transaction(manager_);
    table.Add(transaction, kBlocks, 0);
    transaction.Commit();
  }
  TestTransaction snapshot(manager_, {.snapshot = true});
  TestTransaction transaction(manager_, {.fail_safe = true});
  const auto change = [&](uint32_t from, uint32_t to, uint32_t value) {
    BlockScope scope;
    EXPECT_EQ(table.Get(&snapshot, 1), 0u);
    for (TnxBlockNumber number = from; number < to; ++number) {
      table.Set(transaction, number, value);
      if (number % 16 == 0) scope.Renew();
    }
  };
  change(1, kBlocks + 1, 1);
  EXPECT_LT(manager_.Cache().InUse(), 11u << 20);
  transaction.StartNested();
  {
    BlockScope scope;
    for (int i = 0; i < 300; ++i, scope.Renew()) table.Add(transaction, 10, 1);
  }
  change(1, 5000, 2);
  transaction.StartNested();
  change(1000, 4000, 3);
  change(kBlocks + 1, kBlocks + 3000, 3);
  transaction.Rollback();
  change(4000, 5000, 4);
  transaction.Commit();
  const auto check = [&](const TnxBaseTransaction* reader) {
    BlockScope scope;
    for (TnxBlockNumber number = 1; number <= kBlocks + 3000; ++number, scope.Renew())
      ASSERT_EQ(table.Get(reader, number), number >= 5000   ? 1u
                                           : number >= 4000 ? 4u
                                                            : 2u)
          << number;
  };
  check(&transaction);
  transaction.Commit();
  check(nullptr);
  EXPECT_LT(manager_.Cache().InUse(), 11u << 20);
  BlockScope scope;
  for (TnxBlockNumber number = 1; number <= kBlocks; ++number, scope.Renew())
    ASSERT_EQ(table.Get(&snapshot, number), 0u);
}

// Missing memory may be why the transaction ends.
TEST_P(FileBlocksTest, ARollbackTakesNoMemory) {
  constexpr TnxBlockNumber kBlocks = 64;
  Numbers table(manager_, folder_ / "t.nx1", GetParam());
  const BlockScope scope;
  TestTransaction fill(manager_);
  table.Add(fill, kBlocks, 0);
  fill.Commit();
  for (size_t allocation = 0;; ++allocation) {
    TestTransaction transaction(manager_);
    for (TnxBlockNumber number = 1; number <= kBlocks; ++number) table.Set(transaction, number, 1);
    {
      const FailingMemory memory(allocation);
      ASSERT_NO_THROW(transaction.Rollback());
    }
    for (TnxBlockNumber number = 1; number <= kBlocks; ++number)
      ASSERT_EQ(table.Get(nullptr, number), 0u);
    if (!FailingMemory::HasFailed()) break;
  }
}

// Later commits ask every snapshot that a file knows.
TEST_P(FileBlocksTest, ASnapshotThatFindsNoMemoryLeavesNoTrace) {
  Numbers table(manager_, folder_ / "t.nx1", GetParam());
  const BlockScope scope;
  TestTransaction fill(manager_);
  table.Add(fill, 1, 0);
  fill.Commit();
  for (size_t allocation = 0;; ++allocation) {
    {
      TestTransaction snapshot(manager_, {.snapshot = true});
      const FailingMemory memory(allocation);
      try {
        (void)table.Get(&snapshot, 1);
      } catch (const std::bad_alloc&) {
      }
    }
    ASSERT_TRUE(table.Access().File().Blocks().Snapshots().Links().empty());
    if (!FailingMemory::HasFailed()) break;
  }
}

// Two tables change together while a snapshot has seen one of them.
TEST_P(FileBlocksTest, MissingMemoryCostsASnapshotAndNotTheCommit) {
  Numbers a(manager_, folder_ / "a.nx1", GetParam());
  Numbers b(manager_, folder_ / "b.nx1", GetParam());
  const BlockScope scope;
  TestTransaction fill(manager_);
  for (Numbers* const table : {&a, &b}) table->Add(fill, 1, 0);
  fill.Commit();
  uint32_t value = 0;
  for (size_t allocation = 0;; ++allocation) {
    const uint32_t seen = value;
    TestTransaction snapshot(manager_, {.snapshot = true});
    ASSERT_EQ(a.Get(&snapshot, 1), seen);
    TestTransaction transaction(manager_);
    for (Numbers* const table : {&a, &b}) table->Set(transaction, 1, seen + 1);
    try {
      const FailingMemory memory(allocation);
      transaction.Commit();
      ++value;
    } catch (const std::bad_alloc&) {
      transaction.Rollback();
    }
    for (Numbers* const table : {&b, &a}) {
      ASSERT_EQ(table->Get(nullptr, 1), value);
      try {
        ASSERT_EQ(table->Get(&snapshot, 1), seen);
      } catch (const std::bad_alloc&) {
        ASSERT_TRUE(FailingMemory::HasFailed());
      }
    }
    if (!FailingMemory::HasFailed()) break;
  }
}

INSTANTIATE_TEST_SUITE_P(, FileBlocksTest,
                         testing::Values(TnxFileAttributes{0}, nxfaTemporary | nxfaMemTable),
                         [](const auto& test) { return test.param == 0 ? "Disk" : "Memory"; });

// Readers without a transaction, snapshots, commits, rollbacks and a memory that is far too small.
TEST(FileBlocksThreadsTest, EveryReaderSeesWholeCommits) {
  constexpr TnxBlockNumber kBlocks = 400;
  TestFolder folder;
  TnxBufferManager manager(folder / "");
  manager.SetTempStoreSize(1);
  manager.Cache().SetBudget(300 * 4096);
  Numbers disk(manager, folder / "t.nx1", 0);
  Numbers memory(manager, "/m", nxfaTemporary | nxfaMemTable);
  {
    const BlockScope scope;
    TestTransaction transaction(manager);
    disk.Add(transaction, kBlocks, 0);
    memory.Add(transaction, kBlocks, 0);
    transaction.Commit();
  }
  std::atomic<uint32_t> last = 0;
  std::atomic<bool> done = false;
  const auto read = [&](uint32_t seed) {
    std::minstd_rand random(seed);
    while (!done) {
      TestTransaction snapshot(manager, {.snapshot = true});
      const uint32_t before = last;
      uint32_t value = 0;
      for (int i = 0; i < 200; ++i) {
        const BlockScope scope;
        const TnxBlockNumber number = 1 + random() % kBlocks;
        const uint32_t found = (i % 2 == 0 ? disk : memory).Get(&snapshot, number);
        if (i == 0) value = found;
        ASSERT_EQ(found, value);
        ASSERT_GE((i % 3 == 0 ? disk : memory).Get(nullptr, number), before);
      }
      ASSERT_GE(value, before);
    }
  };
  std::vector<std::jthread> readers;
  for (uint32_t seed = 1; seed <= 3; ++seed) readers.emplace_back(read, seed);
  for (uint32_t value = 1; value <= 20; ++value) {
    for (const bool commit : {false, true}) {
      TestTransaction transaction(manager);
      for (TnxBlockNumber number = 1; number <= kBlocks; ++number) {
        const BlockScope scope;
        disk.Set(transaction, number, value + (commit ? 0 : 1000));
        memory.Set(transaction, number, value + (commit ? 0 : 1000));
      }
      if (!commit) continue;
      transaction.Commit();
      last = value;
    }
  }
  done = true;
}

}  // namespace
}  // namespace nx
