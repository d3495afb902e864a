/*
 * Checks the block layout word by word on a block of 64 bytes, then compares the engine with a map
 * through thousands of random changes. The fixture's tests count on exact offsets, so a change of
 * the layout or of the rounding breaks them. The model test knows no offsets and holds for any
 * layout that keeps the engine's promises.
 */
#include "engine/storage/table/block_heap_engine.h"

#include <gmock/gmock.h>

#include <map>
#include <random>

namespace nx {
namespace {

using testing::ElementsAre;
using BlockHeap = TnxNonfragmentingBlockHeapEngine;

std::vector<std::byte> Fill(size_t size, uint8_t value) {
  return std::vector<std::byte>(size, std::byte{value});
}

class BlockHeapTest : public testing::Test {
 protected:
  BlockHeapTest() { heap_.InitBlock(block_); }

  // Returns 0 when there is no room; the span is empty then and nothing is filled.
  uint32_t Add(uint32_t size, uint8_t value = 0) {
    const auto [number, bytes] = heap_.AllocSegment(block_, size);
    std::ranges::fill(bytes, std::byte{value});
    return number;
  }

  std::vector<int> Words(size_t begin, size_t end) const {
    std::vector<int> words;
    for (size_t i = begin; i < end; i += 2) words.push_back(Load<uint16_t>(Bytes(block_), i));
    return words;
  }

  // 64 bytes of which the first 16 are the user's.
  BlockHeap heap_{64, 16};
  std::vector<std::byte> block_ = Fill(64, 0);
};

TEST_F(BlockHeapTest, StoresSegmentsFromTheFrontAndTheirDirectoryFromTheBack) {
  // No segments, the word without meaning, and at 20 the free area's size: 56 - 20 - 4 = 32.
  EXPECT_THAT(Words(16, 22), ElementsAre(0, 0, 32));
  // From the left: the way to the free area, the recoverable bytes, the first free slot and the
  // slot count. Each new slot adds a word on the left.
  EXPECT_THAT(Words(56, 64), ElementsAre(20, 0, 0, 0));

  EXPECT_EQ(Add(4, 0x11), 1U);
  EXPECT_EQ(Add(2, 0x22), 2U);
  // The segment of 4 bytes takes 8 with its size word, so the second begins at 28 and the free
  // area at 32.
  EXPECT_THAT(Words(16, 34), ElementsAre(2, 0, 4, 0x1111, 0x1111, 0, 2, 0x2222, 16));
  EXPECT_THAT(Words(52, 64), ElementsAre(32, 28, 20, 0, 0, 2));

  heap_.FreeSegment(block_, 1);
  // 21 is offset 20 with the deleted bit, and 8 is what the segment had reserved.
  EXPECT_THAT(Words(52, 64), ElementsAre(32, 28, 21, 8, 0, 2));
  EXPECT_THAT(Words(16, 18), ElementsAre(1));

  // Only compaction has room for this one, and lets the slot be used again.
  EXPECT_EQ(Add(20, 0x33), 1U);
  EXPECT_THAT(Words(20, 28), ElementsAre(2, 0x2222, 20, 0x3333));
  // The new segment reserves RoundUp(22) = 24 bytes, all that compaction freed, so no free area is
  // left.
  EXPECT_THAT(Words(52, 64), ElementsAre(0, 20, 24, 0, 0, 2));
}

TEST_F(BlockHeapTest, AnEmptyBlockTakesOneSegmentOfTheLargestSize) {
  EXPECT_EQ(Add(heap_.MaxSegmentSize() + 1), 0U);
  EXPECT_EQ(Add(heap_.MaxSegmentSize()), 1U);
  EXPECT_EQ(heap_.GetFreespace(block_), 0U);
}

TEST_F(BlockHeapTest, SlotsAreUsedAgainAfterCompactionTheLowestFirst) {
  for (uint32_t number = 1; number <= 4; ++number) EXPECT_EQ(Add(2), number);
  heap_.FreeSegment(block_, 3);
  heap_.FreeSegment(block_, 1);
  // Slots 1 and 3 are only deleted so far, and the free area still has room, so a new slot is
  // added.
  EXPECT_EQ(Add(2), 5U);
  heap_.FreeSegment(block_, 5);
  // Compaction drops slot 5 at the end and lists 1 before 3.
  EXPECT_EQ(Add(10), 1U);
  EXPECT_EQ(Add(1), 3U);
}

TEST_F(BlockHeapTest, RefusesNumbersThatNameNoSegment) {
  Add(2);
  Add(2);
  heap_.FreeSegment(block_, 1);
  const auto code = [&](uint32_t number) {
    try {
      static_cast<void>(heap_.GetSegment(Bytes(block_), number));
    } catch (const EnxBaseException& error) {
      return error.Code();
    }
    return ErrorCode::kSuccess;
  };
  EXPECT_EQ(code(0), ErrorCode::kInvalidSegmentNumber);
  EXPECT_EQ(code(1), ErrorCode::kSegmentDeleted);
  EXPECT_EQ(code(2), ErrorCode::kSuccess);
  EXPECT_EQ(code(3), ErrorCode::kInvalidSegmentNumber);
  // The first segment takes 4 bytes from 20, so the second has its size word at 24. At most 52 -
  // 24 - 2 = 26 bytes would fit there.
  Store<uint16_t>(block_, 24, 60);  // a size that leads into the directory
  EXPECT_EQ(code(2), ErrorCode::kInvalidSegmentNumber);
}

// What a block holds always equals a plain map, and it takes what it promises to take.
TEST(BlockHeapModelTest, KeepsSegmentsThroughAnyChanges) {
  for (const uint32_t block_size : {64U, 200U, 4092U, 65532U}) {
    // A fixed seed for each block size makes a failure repeatable.
    std::mt19937 random(block_size);
    const auto pick = [&](uint32_t bound) { return static_cast<uint32_t>(random()) % bound; };
    BlockHeap heap(block_size, 24);
    std::vector<std::byte> block = Fill(block_size, 0);
    heap.InitBlock(block);
    std::map<uint32_t, std::vector<std::byte>> model;
    for (int step = 0; step < 20'000; ++step) {
      const auto value = static_cast<uint8_t>(step);
      const uint32_t free = heap.GetFreespace(block);
      // About one size in four is drawn from up to 20 bytes more than the promised space, so
      // refusals are tried as well.
      const uint32_t size = 1 + pick(pick(4) == 0 ? free + 20 : 40);
      const auto known = model.empty() ? model.end() : std::next(model.begin(), pick(model.size()));
      BlockHeap::MutableSegment changed;
      if (known == model.end() || pick(3) == 0) {
        changed = heap.AllocSegment(block, size);
        // A refusal is right only for a size beyond what GetFreespace promised.
        ASSERT_TRUE(changed.number != 0 || size > free) << step;
        ASSERT_FALSE(model.contains(changed.number)) << step;
      } else if (pick(2) == 0) {
        changed = heap.ReAllocSegment(block, known->first, size);
        // Compared before the segment is filled anew below, while it must still hold the old
        // bytes.
        const size_t kept = std::min<size_t>(size, known->second.size());
        ASSERT_TRUE(changed.number == 0 ||
                    std::ranges::equal(Bytes(known->second).first(kept), changed.bytes.first(kept)))
            << step;
      } else {
        heap.FreeSegment(block, known->first);
        model.erase(known);
      }
      if (changed.number != 0) {
        ASSERT_EQ(changed.bytes.size(), size);
        std::ranges::fill(changed.bytes, std::byte{value});
        model[changed.number] = Fill(size, value);
      }
      ASSERT_TRUE(heap.WholeBlock(block)) << step;
      ASSERT_EQ(heap.SegmentCount(block), model.size());
      if (step % 16 != 0) continue;
      BlockHeap::Segment segment;
      for (const auto& [number, bytes] : model) {
        // Starts from number 0 and must meet the map's numbers in order, so a segment too many
        // shows up as well as one missing.
        segment = heap.GetNextSegment(block, segment.number);
        ASSERT_EQ(segment.number, number) << step;
        ASSERT_TRUE(std::ranges::equal(segment.bytes, bytes)) << step;
      }
      ASSERT_EQ(heap.GetNextSegment(block, segment.number).number, 0U);
    }
  }
}

}  // namespace
}  // namespace nx
