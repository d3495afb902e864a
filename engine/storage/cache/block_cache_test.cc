/*
 * Checks that a thread asking for much memory is held up while another thread is still making
 * room. A fake Replaceable reports through one promise that the search has begun, then waits up to
 * 300 ms on a second one, which the test sets after its own allocations.
 */
#include "engine/storage/cache/block_cache.h"

#include <gtest/gtest.h>

#include <chrono>
#include <future>
#include <utility>
#include <vector>

namespace nx {
namespace {

constexpr TnxBlockSize kSize = TnxBlockSize::nxbs32k;
constexpr size_t kMany = (24 << 20) / (32 << 10);

// Blocks that leave memory slowly. The first call sees whether another thread takes 24 MB
// meanwhile.
class SlowBlocks final : public Replaceable {
 public:
  bool Replace(BlockCache& /*cache*/, int64_t /*wanted*/) override {
    if (!std::exchange(called_, true)) {
      makes_room.set_value();
      overtaken = all_taken.get_future().wait_for(std::chrono::milliseconds(300)) ==
                  std::future_status::ready;
    }
    return false;
  }

  std::promise<void> makes_room;
  std::promise<void> all_taken;
  bool overtaken = false;

 private:
  bool called_ = false;
};

TEST(BlockCacheTest, NobodyTakesMuchMemoryWhileAnotherThreadMakesRoom) {
  BlockCache cache(std::make_unique<TnxNullTempStorage>());
  cache.SetBudget(1 << 20);
  SlowBlocks blocks;
  cache.Add(blocks);
  const auto take = [&](size_t count) {
    std::vector<std::byte*> taken(count);
    for (std::byte*& block : taken) block = cache.Allocate(kSize);
    return taken;
  };
  // These 64 blocks of 32 KB come to 2 MB, past the budget of 1 MB, so this thread is the one that
  // starts the search.
  auto first = std::async(std::launch::async, take, 64);
  blocks.makes_room.get_future().wait();
  std::vector<std::byte*> taken = take(kMany);
  blocks.all_taken.set_value();
  // get() also waits until the other thread has finished, so overtaken can be read below without a
  // race.
  for (std::byte* const block : first.get()) cache.Free(block, kSize);
  for (std::byte* const block : taken) cache.Free(block, kSize);
  EXPECT_FALSE(blocks.overtaken);
  cache.Remove(blocks);
}

}  // namespace
}  // namespace nx
