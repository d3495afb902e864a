/*
 * Cuts aligned pieces of 2 MB into blocks of one size each and hands them out from a stack of free
 * indexes in the piece's header. A piece with room stands in the list of its size; a full one
 * stands in no list and is found again from the address of a freed block. An emptied piece, unless
 * it is the only one listed for its size, goes to a pool that serves all sizes, or back to the
 * system when more is taken than the budget.
 */
#include "engine/storage/cache/block_memory.h"

#include <sys/mman.h>

#include <cassert>
#include <new>

#if defined(__SANITIZE_ADDRESS__)
#include <sanitizer/asan_interface.h>
#else
#define ASAN_POISON_MEMORY_REGION(address, size) ((void)(address), (void)(size))
#define ASAN_UNPOISON_MEMORY_REGION(address, size) ((void)(address), (void)(size))
#endif

#include "engine/storage/cache/large_pages.h"

namespace nx {
namespace {

// The size of a large page of the system.
constexpr size_t kPieceSize = size_t{2} << 20;
constexpr size_t kMostBlocks = kPieceSize / BlockSizeBytes(TnxBlockSize::nxbs4k);
constexpr size_t kCacheLine = 64;

// Blocks that all began at the same place of a page would drive each other out of the processor's
// cache.
constexpr size_t Stride(TnxBlockSize size) { return BlockSizeBytes(size) + kCacheLine; }

// Aligned like a large page, so that it can be one.
void* MapPiece() {
  void* const mapped = mmap(nullptr, 2 * kPieceSize, PROT_READ | PROT_WRITE,
                            MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  if (mapped == MAP_FAILED) throw std::bad_alloc();
  auto* const begin = static_cast<std::byte*>(mapped);
  // Twice the size is mapped, so an aligned piece lies inside wherever the mapping begins. If it
  // begins at 5 MB, 1 MB is cut off in front, 6 to 8 MB stay, and the last 1 MB goes back.
  const size_t before = -reinterpret_cast<uintptr_t>(begin) % kPieceSize;
  if (before != 0) munmap(begin, before);
  munmap(begin + before + kPieceSize, kPieceSize - before);
  PreferLargePages(begin + before, kPieceSize);
  return begin + before;
}

void UnmapPiece(void* piece) {
  ASAN_UNPOISON_MEMORY_REGION(piece, kPieceSize);
  munmap(piece, kPieceSize);
}

}  // namespace

// Describes a piece of memory, and stands at its beginning.
struct alignas(kCacheLine) BlockMemory::Piece {
  TnxBlockSize size;
  uint16_t free_count;
  size_t place;                            // in its list of with_room_, while it has room
  std::array<uint16_t, kMostBlocks> free;  // the next one last

  // The header uses up part of the piece. Blocks of 32 KB have a stride of 32832 bytes, so 63 of
  // them fit and not 64.
  [[nodiscard]] uint16_t Capacity() const {
    return static_cast<uint16_t>((kPieceSize - sizeof(Piece)) / Stride(size));
  }
  std::byte* Block(size_t index) {
    return reinterpret_cast<std::byte*>(this + 1) + index * Stride(size);
  }
  // Clearing the low 21 bits of a block's address gives its header, because pieces are aligned to
  // their own size of 2 MB.
  static Piece& Of(std::byte* block) {
    return *reinterpret_cast<Piece*>(reinterpret_cast<uintptr_t>(block) & ~(kPieceSize - 1));
  }
};

BlockMemory::~BlockMemory() {
  for (size_t size = 0; size < with_room_.size(); ++size) {
    assert(with_room_[size].size() == pieces_[size]);  // else a block wasn't given back
    for (Piece* const piece : with_room_[size]) UnmapPiece(piece);
  }
  for (Piece* const piece : empty_) UnmapPiece(piece);
}

std::byte* BlockMemory::Allocate(TnxBlockSize size) {
  const std::lock_guard lock(mutex_);
  std::vector<Piece*>& pieces = with_room_[static_cast<size_t>(size)];
  if (pieces.empty()) TakePiece(size);
  Piece& piece = *pieces.back();
  std::byte* const block = piece.Block(piece.free[--piece.free_count]);
  if (piece.free_count == 0) pieces.pop_back();
  ASAN_UNPOISON_MEMORY_REGION(block, BlockSizeBytes(size));
  return block;
}

bool BlockMemory::UsedUp(TnxBlockSize size) {
  const std::lock_guard lock(mutex_);
  return with_room_[static_cast<size_t>(size)].empty() && empty_.empty();
}

void BlockMemory::TakePiece(TnxBlockSize size) {
  std::vector<Piece*>& pieces = with_room_[static_cast<size_t>(size)];
  pieces.reserve(pieces_[static_cast<size_t>(size)] + 1);  // so that Free can't fail
  Piece* piece;
  if (empty_.empty()) {
    // Room for all mapped pieces and the new one, so that GivePiece never has to allocate. It
    // comes before the mapping, so a failure here loses no piece.
    empty_.reserve(taken_ / kPieceSize + 1);
    piece = static_cast<Piece*>(MapPiece());
    taken_ += kPieceSize;
  } else {
    piece = empty_.back();
    empty_.pop_back();
  }
  ++pieces_[static_cast<size_t>(size)];
  piece->size = size;
  piece->free_count = piece->Capacity();
  // Filled backwards, so that blocks go out from the front: with 63 of them, free[62] holds 0 and
  // is taken first.
  for (uint16_t i = 0; i < piece->free_count; ++i)
    piece->free[i] = static_cast<uint16_t>(piece->free_count - 1 - i);
  ASAN_POISON_MEMORY_REGION(piece + 1, kPieceSize - sizeof(Piece));
  piece->place = pieces.size();
  pieces.push_back(piece);
}

void BlockMemory::Free(std::byte* block) {
  Piece& piece = Piece::Of(block);
  const auto index =
      static_cast<size_t>(block - reinterpret_cast<std::byte*>(&piece + 1)) / Stride(piece.size);
  // Marked before the index goes back on the stack. After that another thread may get the block,
  // and a late mark would hit its new owner.
  ASAN_POISON_MEMORY_REGION(block, BlockSizeBytes(piece.size));
  const std::lock_guard lock(mutex_);
  std::vector<Piece*>& pieces = with_room_[static_cast<size_t>(piece.size)];
  if (piece.free_count == 0) {
    piece.place = pieces.size();
    pieces.push_back(&piece);
  }
  piece.free[piece.free_count++] = static_cast<uint16_t>(index);
  // The last one stays for the next block.
  if (piece.free_count == piece.Capacity() && pieces.size() > 1) GivePiece(piece);
}

void BlockMemory::GivePiece(Piece& piece) {
  std::vector<Piece*>& pieces = with_room_[static_cast<size_t>(piece.size)];
  // The last piece moves into the gap and learns its new place, so removal needs no search. The
  // caller holds mutex_.
  pieces[piece.place] = pieces.back();
  pieces[piece.place]->place = piece.place;
  pieces.pop_back();
  --pieces_[static_cast<size_t>(piece.size)];
  if (taken_ <= budget_) {
    empty_.push_back(&piece);
  } else {
    taken_ -= kPieceSize;
    UnmapPiece(&piece);
  }
}

}  // namespace nx
