#include "engine/storage/disk/temp_storage.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <thread>

#include "engine/base/error_testing.h"
#include "engine/base/failing_memory_testing.h"
#include "engine/storage/disk/file_system_testing.h"

namespace nx {
namespace {

using enum TnxBlockSize;

constexpr uint64_t kChunk = 4 << 20;

std::vector<std::byte> Block(TnxBlockSize size, uint64_t content) {
  std::vector<std::byte> block(BlockSizeBytes(size));
  for (size_t at = 0; at < block.size(); at += 512) Store<uint64_t>(block, at, content + at);
  return block;
}

class TempStorageTest : public testing::Test {
 protected:
  TnxBlockTmpNum Write(TnxBlockSize size) { return storage_.WriteBlock(Block(size, 1)); }

  TestFolder folder_;
  TnxChunkedTempStorage storage_{folder_ / ""};
};

TEST_F(TempStorageTest, ChunksHoldBlocksOfOneSizeAndGoWhenEmpty) {
  EXPECT_EQ(Write(nxbs4k), 0u);
  EXPECT_EQ(Write(nxbs4k), 1u);
  EXPECT_EQ(Write(nxbs8k), 1024u);
  EXPECT_EQ(Write(nxbs8k), 1026u);
  EXPECT_EQ(Write(nxbs4M), 2048u);
  EXPECT_EQ(Write(nxbs64k), 3072u);
  EXPECT_EQ(storage_.Size(), 4 * kChunk);

  storage_.ReleaseBlock(0, nxbs4k);
  EXPECT_EQ(Write(nxbs4k), 0u);
  // An empty chunk inside the file serves any size; those at the end are cut off.
  storage_.ReleaseBlock(2048, nxbs4M);
  EXPECT_EQ(Write(nxbs16k), 2048u);
  storage_.ReleaseBlock(2048, nxbs16k);
  storage_.ReleaseBlock(3072, nxbs64k);
  EXPECT_EQ(storage_.Size(), 2 * kChunk);
  EXPECT_EQ(storage_.InUse(), 2 * 4096u + 2 * 8192u);
}

TEST_F(TempStorageTest, ThreadsGiveBackNoSpaceThatIsInUseAgain) {
  std::vector<std::byte> read(kChunk);
  for (uint64_t round = 0; round < 2; ++round) {
    const std::vector<std::byte> block = Block(nxbs4M, round + 1);
    std::vector<TnxBlockTmpNum> numbers;
    while (numbers.size() < 18) numbers.push_back(storage_.WriteBlock(block));
    for (TnxBlockTmpNum& number : numbers) {
      storage_.ReleaseBlock(number, nxbs4M);
      number = storage_.WriteBlock(block);
    }
    for (const TnxBlockTmpNum number : numbers) {
      storage_.PeekBlock(number, read);
      ASSERT_EQ(std::memcmp(read.data(), block.data(), kChunk), 0);
      storage_.ReleaseBlock(number, nxbs4M);
    }
    EXPECT_EQ(storage_.Size(), 0u);
  }
}

TEST_F(TempStorageTest, RefusesNumbersThatNameNoSuchBlock) {
  Write(nxbs8k);
  const struct {
    TnxBlockTmpNum number;
    TnxBlockSize size;
  } cases[] = {{0, nxbs4k}, {0, nxbs16k}, {1, nxbs8k}, {2, nxbs8k}, {1024, nxbs8k}};
  for (const auto& c : cases) {
    EXPECT_EQ(CodeOf([&] { storage_.ReleaseBlock(c.number, c.size); }),
              ErrorCode::kTempStorageInvalidBlock);
    std::vector<std::byte> block(BlockSizeBytes(c.size));
    EXPECT_EQ(CodeOf([&] { storage_.PeekBlock(c.number, block); }),
              ErrorCode::kTempStorageInvalidBlock);
  }
}

TEST_F(TempStorageTest, ReportsWhatItHolds) {
  std::vector<std::byte> block = Block(nxbs4M, 1);
  storage_.PeekBlock(storage_.WriteBlock(block), block);
  Write(nxbs4k);
  TnxBaseTempStorage::Statistics lines;
  storage_.AddStatistics(lines);
  EXPECT_EQ(lines, (TnxBaseTempStorage::Statistics{
                       {"Temporary Storage Total Size", "8192 kbyte"},
                       {"Temporary Storage Used Size", "4100 kbyte"},
                       {"Temporary Storage Total Written", "4,100 kbyte"},
                       {"Temporary Storage Total Read", "4,096 kbyte"},
                   }));
}

TEST(TempStorageFailureTest, AWriteThatFailsTakesNoPlace) {
  RecordingFileSystem system(Disk{{"/tmp/", {}}});
  TnxChunkedTempStorage storage("/tmp");
  system.FailStep(system.Steps());
  EXPECT_EQ(CodeOf([&] { storage.WriteBlock(Block(nxbs4k, 1)); }), ErrorCode::kOsError);
  EXPECT_EQ(storage.InUse(), 0u);
  EXPECT_EQ(storage.WriteBlock(Block(nxbs4k, 1)), 0u);
}

// Whoever releases blocks is often on its way out because memory has run out.
TEST_F(TempStorageTest, ReleasesBlocksWithoutMemory) {
  for (int i = 0; i < 16; ++i) Write(nxbs4M);
  for (size_t allocation = 0;; ++allocation) {
    const TnxBlockTmpNum number = Write(nxbs4M);
    {
      const FailingMemory memory(allocation);
      EXPECT_NO_THROW(storage_.ReleaseBlock(number, nxbs4M));
    }
    EXPECT_EQ(storage_.Size(), 16 * kChunk);
    if (!FailingMemory::HasFailed()) break;
  }
}

TEST_F(TempStorageTest, AWriteThatFindsNoMemoryTakesNoPlace) {
  storage_.Encrypt();
  const std::vector<std::byte> block = Block(nxbs4k, 1);
  for (size_t allocation = 0;; ++allocation) {
    try {
      const FailingMemory memory(allocation);
      storage_.ReleaseBlock(storage_.WriteBlock(block), nxbs4k);
    } catch (const std::bad_alloc&) {
    }
    if (!FailingMemory::HasFailed()) break;
    const TnxBlockTmpNum other = Write(nxbs8k);
    storage_.ReleaseBlock(other, nxbs8k);
    EXPECT_EQ(storage_.Size(), 0u);
    storage_.ReleaseBlock(Write(nxbs4k), nxbs4k);
  }
}

TEST(TempStorageThreadsTest, ThreadsFindTheirBlocksAgain) {
  const TestFolder folder;
  TnxChunkedTempStorage storage(folder / "");
  const auto work = [&](uint64_t seed) {
    std::mt19937_64 random(seed);
    struct Kept {
      TnxBlockSize size;
      uint64_t content;
      TnxBlockTmpNum number;
    };
    std::vector<Kept> kept;
    for (int i = 0; i < 2000; ++i) {
      if (kept.size() < 40 && random() % 2 == 0) {
        const auto size = static_cast<TnxBlockSize>(random() % kFileBlockSizes);
        const uint64_t content = random();
        kept.push_back({size, content, storage.WriteBlock(Block(size, content))});
      } else if (!kept.empty()) {
        std::swap(kept[random() % kept.size()], kept.back());
        const Kept& last = kept.back();
        std::vector<std::byte> block(BlockSizeBytes(last.size));
        storage.PeekBlock(last.number, block);
        ASSERT_EQ(block, Block(last.size, last.content));
        storage.ReleaseBlock(last.number, last.size);
        kept.pop_back();
      }
    }
    for (const Kept& rest : kept) storage.ReleaseBlock(rest.number, rest.size);
  };
  std::vector<std::jthread> threads;
  for (uint64_t seed = 0; seed < 4; ++seed) threads.emplace_back(work, seed);
  threads.clear();
  EXPECT_EQ(storage.Size(), 0u);
}

}  // namespace
}  // namespace nx
