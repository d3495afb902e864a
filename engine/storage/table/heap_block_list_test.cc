/*
 * Checks the list against a plain map of free space through random changes and nested
 * transactions, and counts what a rollback makes it reread.
 */
#include "engine/storage/table/heap_block_list.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

#include "engine/storage/file/storage_testing.h"

namespace nx {
namespace {

class HeapBlockListTest : public testing::Test {
 protected:
  void Set(TnxBlockNumber block, uint32_t free_space) {
    list_.Set(Transaction(), {free_space, block});
  }
  TnxBaseTransaction& Transaction() { return *storage_.transaction; }

  // Members are initialised in this order, and each needs those before it: anchor_ is a section
  // made in storage_, and list_ is told where that stands.
  MemoryStorage storage_;
  const uint16_t anchor_ = storage_.access.AddHeaderSection(Transaction(), "Heap", 4);
  HeapBlockList list_{storage_.access, 1, anchor_};
};

// A management block takes 678 entries: the chain grows to four blocks and shrinks to none.
TEST_F(HeapBlockListTest, HoldsWhatAPlainMapHoldsThroughRollbacks) {
  std::mt19937 random(1);
  std::vector<std::map<TnxBlockNumber, uint32_t>> levels(1);
  for (int round = 0; round < 120; ++round) {
    if (levels.size() == 1 || (levels.size() < 4 && random() % 2 == 0)) {
      Transaction().StartNested(true);
      levels.push_back(levels.back());
    }
    const bool fills = random() % 2 == 0;
    const auto from = static_cast<TnxBlockNumber>(1 + random() % 2500 * (round % 3));
    // Up to 4096 blocks are set, more than the 2500 there are, so the longest runs set some twice.
    for (TnxBlockNumber i = 0, count = 1U << random() % 13; i < count; ++i) {
      const TnxBlockNumber block = 1 + (from + i) % 2500;
      // 39 is just below the cutoff, so such a round takes blocks off the list.
      levels.back()[block] = fills ? static_cast<uint32_t>(40 + random() % 4000) : 39;
      Set(block, levels.back()[block]);
    }
    while (levels.size() > 1 && random() % 2 == 0) {
      if (random() % 2 == 0) {
        Transaction().Commit();
        // A commit hands the inner level's map to its parent, so the parent's own goes.
        levels.erase(levels.end() - 2);
      } else {
        list_.Rollback(Transaction());
        Transaction().Rollback();
        levels.pop_back();
      }
    }
    HeapBlockList::Entry most{39, kNoBlock};
    for (const auto& [block, free_space] : levels.back())
      most = std::max(most, {free_space, block});
    const auto expected = most.block == kNoBlock ? std::nullopt : std::optional(most);
    ASSERT_EQ(list_.Roomiest(Transaction()), expected) << round;
    // A new list knows only the file, so this checks that what is stored agrees with what is in
    // memory.
    ASSERT_EQ(HeapBlockList(storage_.access, 1, anchor_).Roomiest(Transaction()), expected)
        << round;
  }
}

TEST_F(HeapBlockListTest, ARollbackReadsOnlyWhatWasChanged) {
  for (TnxBlockNumber block = 1; block <= 10'000; ++block) Set(block, 100);
  storage_.Commit();
  // Changes only the eighth management block, which lists blocks 4747 to 5424.
  Set(5000, 200);
  list_.Rollback(Transaction());
  storage_.Rollback();
  const uint64_t hits = BlockScope::Hits();
  EXPECT_EQ(list_.Roomiest(Transaction())->block, 10'000U);
  EXPECT_EQ(BlockScope::Hits() - hits, 2U);  // the header and one of fifteen management blocks
}

}  // namespace
}  // namespace nx
