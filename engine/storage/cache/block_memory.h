#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <mutex>
#include <vector>

#include "engine/storage/disk/block_types.h"

namespace nx {

// Memory for blocks, taken from the system in large pieces.
//
// Fresh memory costs a visit to the system for each page at its first touch, which takes longer
// than all else that happens to a new block; large pages and memory that is used again spare most
// of it. Any thread may call.
class BlockMemory {
 public:
  BlockMemory() = default;
  ~BlockMemory();
  BlockMemory(const BlockMemory&) = delete;
  BlockMemory& operator=(const BlockMemory&) = delete;

  // Memory up to this amount stays here when blocks are freed. The rest goes back to the system.
  void SetBudget(uint64_t bytes) { budget_ = bytes; }
  [[nodiscard]] uint64_t Taken() const { return taken_; }

  // The memory isn't cleared. It begins at a cache line.
  std::byte* Allocate(TnxBlockSize size);
  // Whether the next block needs fresh memory.
  [[nodiscard]] bool UsedUp(TnxBlockSize size);
  void Free(std::byte* block);

 private:
  struct Piece;
  void TakePiece(TnxBlockSize size);
  void GivePiece(Piece& piece);

  std::atomic<uint64_t> budget_ = 0;
  std::atomic<uint64_t> taken_ = 0;

  std::mutex mutex_;  // guards what follows
  // By block size: how many pieces there are, and those with room for more blocks.
  std::array<size_t, kFileBlockSizes> pieces_{};
  std::array<std::vector<Piece*>, kFileBlockSizes> with_room_;
  std::vector<Piece*> empty_;
};

}  // namespace nx
