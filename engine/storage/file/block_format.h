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

  // No engine has it: for blocks whose number is wrong.
  static constexpr int32_t kNobody = -1;
  [[nodiscard]] int32_t GetID(const std::byte* block, TnxBlockNumber number) const;
  void SetID(std::byte* block, int32_t id) const;

  // Both throw kCorruptFile. The first is asked by who reads a block, where the ID 0 leaves the
  // owner open, the second before a block is written.
  void VerifyID(const std::byte* block, TnxBlockNumber number, int32_t id) const;
  void ValidateBlock(const std::byte* block, TnxBlockNumber number) const;
};

}  // namespace nx
