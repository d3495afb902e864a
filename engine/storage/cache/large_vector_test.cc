/*
 * Checks that large memory which was given back serves a later request of similar size, never
 * while it is in use, and is freed once unused.
 */
#include "engine/storage/cache/large_vector.h"

#include <gtest/gtest.h>

#include "engine/storage/cache/spare_memory.h"

namespace nx {
namespace {

TEST(LargeVector, GetsTheMemoryOfAnEarlierOneButNeverOfALivingOne) {
  LargeVector<char> earlier(1'000'000, 'a');
  const void* const first = earlier.data();
  earlier = LargeVector<char>();
  // 1,000,000 and 1,010,000 bytes both round up to 1,048,576, so the kept piece fits.
  const LargeVector<char> second(1'010'000);
  EXPECT_EQ(second.data(), first);
  EXPECT_EQ(second.front(), 0);
  EXPECT_NE(LargeVector<char>(1'010'000).data(), first);

  // More of the smallest than are kept, and one that is too large.
  std::vector<LargeVector<char>> many(600);
  // 600 pieces of 128 KB make 75 MB, more than the 64 MB that are kept.
  for (LargeVector<char>& one : many) one.reserve(128 << 10);
  many.emplace_back().reserve(65 << 20);
}

TEST(LargeVector, IsFreedOnceNobodyHasWantedItForLong) {
  const Ticks start = NowTicks();
  LargeVector<char>(1'000'000);
  FreeSparePieces(start);
  EXPECT_TRUE(FreeSparePieces(NowTicks() + 1));
  EXPECT_FALSE(FreeSparePieces(NowTicks() + 1));
}

}  // namespace
}  // namespace nx
