/*
 * Checks with a toy compressor when a body is packed and when it travels as it is, and that
 * unpacking restores it or throws. The table of compressors belongs to the process, so 200 stays
 * registered after the test, and 201 must stay free for the cases of an unknown type.
 */
#include "engine/protocol/wire/compressors.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "engine/base/error_testing.h"

namespace nx {
namespace {

// Packs bodies of equal bytes: the packed form is that byte.
class RunCompressor final : public Compressor {
 public:
  std::optional<size_t> Compress(Bytes plain, MutableBytes packed) const override {
    // Reading plain[0] needs a body that isn't empty; PackedBody returns before it would pass an
    // empty one.
    if (std::ranges::count(plain, plain[0]) != std::ssize(plain)) return std::nullopt;
    packed[0] = plain[0];
    return 1;
  }
  bool Decompress(Bytes packed, MutableBytes plain) const override {
    if (packed.size() != 1) return false;
    std::ranges::fill(plain, packed[0]);
    return true;
  }
};

TEST(Compressors, PackOnlyWhatBecomesShorter) {
  // Static, because the table keeps only its address.
  static const RunCompressor compressor;
  RegisterCompressor(200, compressor);
  const std::vector<std::byte> equal(513, std::byte{7});
  std::vector<std::byte> different = equal;
  different[5] = {};

  const PackedBody packed(equal, 200, 512);
  EXPECT_EQ(packed.Content().size(), 1u);
  EXPECT_EQ(packed.UncompressedLength(), 513u);
  // In turn: 513 bytes don't exceed the limit of 513, nobody has registered 201, type 0 never
  // packs, and unequal bytes make Compress give up.
  for (const PackedBody& plain : {PackedBody(equal, 200, 513), PackedBody(equal, 201, 512),
                                  PackedBody(equal, 0, 0), PackedBody(different, 200, 512)}) {
    EXPECT_EQ(plain.Content().size(), 513u);
    EXPECT_EQ(plain.UncompressedLength(), 0u);
  }

  const auto unpack = [](uint8_t type, uint32_t length, Bytes body) {
    const UnpackedBody plain({.CompressType = type, .UncompressedLength = length}, body, 1000);
    // Copied, since the content may lie in memory that ends with `plain`.
    return std::vector(plain.Content().begin(), plain.Content().end());
  };
  EXPECT_EQ(unpack(200, 513, packed.Content()), equal);
  EXPECT_EQ(unpack(200, 0, equal), equal);
  EXPECT_EQ(unpack(0, 513, equal), equal);
  EXPECT_THROW(unpack(201, 513, equal), EnxBaseException);
  // 1001 is just over the 1000 allowed above. In the next case the length is fine, but Decompress
  // wants one byte and gets 513.
  EXPECT_EQ(CodeOf([&] { unpack(200, 1001, packed.Content()); }), ErrorCode::kCommunicationLost);
  EXPECT_EQ(CodeOf([&] { unpack(200, 513, equal); }), ErrorCode::kCommunicationLost);
}

}  // namespace
}  // namespace nx
