/*
 * Tests how changes to blocks move through nested transaction levels and how freed blocks are
 * given out again. Both tests work on a MemoryStorage, whose Commit and Rollback end the outermost
 * transaction and leave a new one ready for use. Reading with a null transaction shows the
 * committed state, which is compared with what the transaction itself sees.
 */
#include "engine/storage/file/block_access.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/storage/file/storage_testing.h"

namespace nx {
namespace {

constexpr uint32_t kSignature = BlockSignature("TEST");
constexpr int32_t kOwner = 7;

TEST(BlockAccessTest, LevelsMergeOrVanish) {
  MemoryStorage storage;
  const TnxBlockNumber number =
      storage.access.GetNewBlock(*storage.transaction, kOwner, kSignature).number;
  // Calls DirtyBlock each time, since every level needs its own copy to be able to roll back.
  const auto change = [&](uint8_t value) {
    Store<uint8_t>(storage.access.DirtyBlock(*storage.transaction, number, kOwner), 100, value);
  };
  const auto seen = [&](const TnxBaseTransaction* transaction) {
    return Load<uint8_t>(storage.access.GetBlock(transaction, number, kOwner), 100);
  };
  change(1);
  storage.transaction->StartNested();
  change(2);
  storage.transaction->StartNested();
  change(3);
  // Merges 3 into the middle level. The rollback after it drops that level with both 2 and 3, and
  // the outer level's 1 is back.
  storage.transaction->Commit();
  EXPECT_EQ(seen(storage.transaction.get()), 3);
  storage.transaction->Rollback();
  EXPECT_EQ(seen(storage.transaction.get()), 1);
  storage.transaction->StartNested();
  change(4);
  storage.transaction->Commit();
  // The nested commit reached only the outer transaction, so the new block has no committed
  // version yet.
  EXPECT_ANY_THROW(seen(nullptr));
  storage.Commit();
  EXPECT_EQ(seen(nullptr), 4);

  change(5);
  EXPECT_EQ(seen(nullptr), 4);
  EXPECT_EQ(seen(storage.transaction.get()), 5);
  storage.Rollback();
  EXPECT_EQ(seen(storage.transaction.get()), 4);
}

TEST(BlockAccessTest, FreedBlocksComeBackLastFirstAndClean) {
  MemoryStorage storage;
  std::vector<TnxBlockNumber> blocks;
  for (int i = 0; i < 45; ++i) {
    blocks.push_back(storage.access.GetNewBlock(*storage.transaction, kOwner, kSignature).number);
    // Leaves a mark at byte 500, which must be zero again when the block is reused.
    Store<uint32_t>(storage.access.DirtyBlock(*storage.transaction, blocks.back(), kOwner), 500, 1);
  }
  EXPECT_THAT(blocks, testing::ElementsAreArray([] {
                std::vector<TnxBlockNumber> numbers;
                for (TnxBlockNumber n = 1; n <= 45; ++n) numbers.push_back(n);
                return numbers;
              }()));
  storage.Commit();
  for (const TnxBlockNumber block : blocks) storage.access.DeleteBlock(*storage.transaction, block);
  // The block is already free, and freeing it twice would let it be given out twice.
  EXPECT_ANY_THROW(storage.access.DeleteBlock(*storage.transaction, blocks.back()));
  storage.Commit();

  std::vector<TnxBlockNumber> again;
  // One more than was freed: 45 come from the free blocks and the last, number 46, from the end of
  // the file.
  for (int i = 0; i < 46; ++i) {
    const auto [number, bytes] =
        storage.access.GetNewBlock(*storage.transaction, kOwner, kSignature);
    again.push_back(number);
    EXPECT_EQ(Load<uint32_t>(bytes, 500), 0u);
  }
  EXPECT_EQ(again.front(), 45u);
  EXPECT_EQ(again.back(), 46u);
  std::ranges::sort(again);
  EXPECT_EQ(std::ranges::adjacent_find(again), again.end());
  storage.Rollback();
  // Block 45 is free at this point but still valid, as ValidBlock compares only with the number of
  // used blocks. Block 46 went with the rollback.
  EXPECT_TRUE(storage.access.ValidBlock(nullptr, 45));
  EXPECT_FALSE(storage.access.ValidBlock(nullptr, 46));
}

}  // namespace
}  // namespace nx
