/*
 * Pins the checksum to fixed results, because stored bookmarks depend on it.
 */
#include "engine/base/hash.h"

#include <gtest/gtest.h>

#include <string_view>

namespace nx {
namespace {

uint32_t Hash(std::string_view text) { return nxHashBytes(std::as_bytes(std::span(text))); }

TEST(HashTest, IsTheOneOfStoredBookmarks) {
  EXPECT_EQ(Hash(""), 0u);
  // 0x61, then 0x610 + 0x62 = 0x672, then 0x6720 + 0x63 = 0x6783.
  EXPECT_EQ(Hash("abc"), 0x6783u);
  EXPECT_EQ(Hash("a longer text, whose top bits come back"), 0x702F7EBu);
}

}  // namespace
}  // namespace nx
