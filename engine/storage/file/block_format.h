#pragma once

#include <cstdint>
#include <string>

#include "engine/base/bytes.h"
#include "engine/storage/disk/block_types.h"

namespace nx {

// Owners of blocks that belong to no engine. A freed block has the owner 0.
inline constexpr int32_t kFreeMapOwner = 0x7FFFFFFF;
inline constexpr int32_t kChildHeadersOwner = 0x7FFFFFFE;

// How a file lays out its blocks, and whether a block is what it should be.
//
// In format 2 the ID of its owner stands behind the usable bytes of every block but block 0.
struct BlockFormat {
  TnxBlockSize block_size = TnxBlockSize::nxbs4k;
  uint32_t usable = 0;
  bool owners = false;
  int32_t max_id = 0x7FFFFFFF;  // of the table's engines
  std::string file_name;        // for messages

  [[nodiscard]] uint32_t Size() const { return BlockSizeBytes(block_size); }

  // GetID returns this for a block that carries another number. No engine has this ID.
  static constexpr int32_t kNobody = -1;
  [[nodiscard]] int32_t GetID(const std::byte* block, TnxBlockNumber number) const;
  void SetID(std::byte* block, int32_t id) const;

  // Both throw kCorruptFile. VerifyID checks a block that was read; the ID 0 accepts any owner.
  // ValidateBlock checks a block before it is written.
  void VerifyID(const std::byte* block, TnxBlockNumber number, int32_t id) const;
  void ValidateBlock(const std::byte* block, TnxBlockNumber number) const;
};

}  // namespace nx
