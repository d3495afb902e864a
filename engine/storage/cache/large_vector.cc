#include "engine/storage/cache/large_vector.h"

#include <algorithm>
#include <array>
#include <bit>
#include <mutex>

#include "engine/storage/cache/large_pages.h"
#include "engine/storage/cache/spare_memory.h"

namespace nx {
namespace {

constexpr size_t kLeastLarge = 128 << 10;
constexpr size_t kMostKept = 64 << 20;

// Rounds up to one of four sizes for each power of two, so that a piece can often be used again.
size_t PieceSize(size_t size) {
  const size_t step = std::bit_floor(size) / 4;
  return (size + step - 1) / step * step;
}

class KeptPieces {
 public:
  // Null when there is none of this size.
  void* Take(size_t size) {
    const std::lock_guard lock(mutex_);
    for (size_t i = count_; i-- > 0;)
      if (pieces_[i].size == size) return Remove(i);
    return nullptr;
  }

  void Keep(void* memory, size_t size) {
    const std::lock_guard lock(mutex_);
    while (bytes_ + size > kMostKept) ::operator delete(Remove(0));
    pieces_[count_++] = {memory, size};
    bytes_ += size;
    last_ = NowTicks();
  }

  bool FreeUnlessKeptSince(Ticks moment) {
    const std::lock_guard lock(mutex_);
    if (count_ == 0 || last_ >= moment) return false;
    while (count_ > 0) ::operator delete(Remove(count_ - 1));
    return true;
  }

 private:
  struct Piece {
    void* memory;
    size_t size;
  };

  void* Remove(size_t place) {
    const Piece piece = pieces_[place];
    std::shift_left(pieces_.begin() + place, pieces_.begin() + count_--, 1);
    bytes_ -= piece.size;
    return piece.memory;
  }

  std::mutex mutex_;                                     // guards what follows
  std::array<Piece, kMostKept / kLeastLarge> pieces_{};  // the oldest first
  size_t count_ = 0;
  size_t bytes_ = 0;
  Ticks last_ = 0;  // when a piece came
};

constinit KeptPieces kept;

}  // namespace

void* TakeLargeMemory(size_t size) {
  if (size < kLeastLarge) return ::operator new(size);
  size = PieceSize(size);
  if (void* const memory = kept.Take(size)) return memory;
  void* const memory = ::operator new(size);
  PreferLargePages(memory, size);
  return memory;
}

void GiveBackLargeMemory(void* memory, size_t size) noexcept {
  if (size < kLeastLarge || size > kMostKept) return ::operator delete(memory);
  kept.Keep(memory, PieceSize(size));
}

bool FreeSparePieces(Ticks unused_since) { return kept.FreeUnlessKeptSince(unused_since); }

}  // namespace nx
