/*
 * Checks the position rules of both memory streams: what a write behind the end does, what a fixed
 * block takes, and that extreme seeks never make a read or write leave the memory.
 */
#include "engine/base/stream/stream.h"

#include <gtest/gtest.h>

#include <array>

#include "engine/base/error_testing.h"

namespace nx {
namespace {

using Origin = TnxStream::Origin;

constexpr std::array kFive = {std::byte{1}, std::byte{2}, std::byte{3}, std::byte{4}, std::byte{5}};

TEST(StreamTest, MemoryGrowsOverGaps) {
  TnxMemoryStream stream;
  stream.Seek(10, Origin::kStart);
  EXPECT_EQ(stream.Write(kFive), 5u);
  EXPECT_EQ(stream.Size(), 15);
  EXPECT_EQ(stream.Memory()[9], std::byte{0});
  EXPECT_EQ(stream.Memory()[10], std::byte{1});

  // Position 13 holds the fourth of the five bytes, so a read of four finds only the values 4 and
  // 5.
  EXPECT_EQ(stream.Seek(-2, Origin::kEnd), 13);
  std::array<std::byte, 4> read;
  EXPECT_EQ(stream.Read(read), 2u);
  EXPECT_EQ(read[0], std::byte{4});
  stream.SetSize(3);
  EXPECT_EQ(stream.Position(), 3);
}

TEST(StreamTest, StaticMemoryTakesWhatFits) {
  std::array<std::byte, 8> memory{};
  TnxStaticMemoryStream stream(memory);
  stream.Seek(6, Origin::kStart);
  EXPECT_EQ(stream.Write(kFive), 2u);
  EXPECT_EQ(stream.Position(), 8);
  EXPECT_EQ(stream.Write(kFive), 0u);
}

TEST(StreamTest, NoSeekLeadsOutOfMemory) {
  std::array<std::byte, 8> memory{};
  TnxStaticMemoryStream fixed(memory);
  TnxMemoryStream growing;
  growing.Write(kFive);
  for (TnxStream* stream : {static_cast<TnxStream*>(&fixed), static_cast<TnxStream*>(&growing)}) {
    for (const int64_t offset : {INT64_MIN, int64_t{-1}, INT64_MAX}) {
      for (const Origin origin : {Origin::kStart, Origin::kCurrent, Origin::kEnd}) {
        // The first seek puts the position at an extreme, so that the second, from the current
        // position, has to add INT64_MAX to INT64_MAX or INT64_MIN to INT64_MIN.
        stream->Seek(offset, Origin::kStart);
        stream->Seek(offset, origin);
        std::array<std::byte, 1> byte;
        EXPECT_EQ(stream->Read(byte), offset == -1 && origin == Origin::kEnd ? 1u : 0u);
        stream->Seek(offset, origin);
        const ErrorCode failure = CodeOf([&] { stream->Write(byte); });
        EXPECT_TRUE(failure == ErrorCode::kSuccess || failure == ErrorCode::kOutOfMemory);
      }
    }
  }
  // The only writes that succeeded replaced the last byte in place.
  EXPECT_EQ(growing.Size(), 5);
}

}  // namespace
}  // namespace nx
