/*
 * Keeps rows of one length in memory and moves full pieces to the temporary storage when memory
 * gets short. Append fills the current piece, and Grow provides the next one, either by adding a
 * piece or by storing the last one and filling its memory again. Readers turn a row number into a
 * piece and remember that piece. The version tells them when rows have moved and they must look
 * again.
 */
#include "engine/storage/rows/row_store.h"

#include <algorithm>
#include <cassert>
#include <limits>

#include "engine/storage/cache/block_cache.h"

namespace nx {
namespace {

constexpr uint32_t kSmallPiece = 1024;
constexpr TnxBlockSize kBlockSize = TnxBlockSize::nxbs64k;
constexpr size_t kBlockBytes = BlockSizeBytes(kBlockSize);

}  // namespace

// Rows of 100 bytes give 10 small rows; a row longer than 1024 bytes still gets one.
RowStore::RowStore(BlockCache& cache, uint32_t row_length)
    : cache_(cache), row_length_(row_length), small_rows_(std::max(kSmallPiece / row_length, 1U)) {}

// A row that is longer than a block has a piece of several blocks' length to itself.
size_t RowStore::PieceBytes() const {
  // Rounds up to whole blocks: a row of 70000 bytes takes two, 131072 bytes. Rows of 100 bytes
  // take one block, which holds 655 of them and leaves 36 bytes unused.
  return (row_length_ + kBlockBytes - 1) / kBlockBytes * kBlockBytes;
}

uint32_t RowStore::PieceRows() const { return static_cast<uint32_t>(PieceBytes() / row_length_); }

void RowStore::AppendAll(std::span<const std::byte> rows) {
  while (!rows.empty()) {
    if (room_ == room_end_) Grow();
    // The room left is a whole number of rows, so whole rows in the input are never split between
    // pieces.
    const size_t size = std::min(rows.size(), static_cast<size_t>(room_end_ - room_));
    room_ = std::copy_n(rows.data(), size, room_);
    count_ += static_cast<uint32_t>(size / row_length_);
    rows = rows.subspan(size);
  }
}

void RowStore::Grow() {
  // Also reached by the first append after Clear, which left the small piece allocated.
  if (count_ == 0) {
    const size_t size = size_t{small_rows_} * row_length_;
    if (small_ == nullptr) small_ = std::make_unique_for_overwrite<std::byte[]>(size);
    room_ = small_.get();
    room_end_ = room_ + size;
    return;
  }
  // Asks for room for a whole further piece, so count_ can't overflow while that piece fills.
  if (count_ > std::numeric_limits<uint32_t>::max() - PieceRows())
    throw EnxServerException(ErrorCode::kTableFull);
  MustStore() ? StoreLastPiece() : AddPiece();
  room_ = pieces_.back();
  room_end_ = room_ + size_t{PieceRows()} * row_length_;
}

// A piece must stay in memory when the order refers to its rows by address.
bool RowStore::MustStore() const {
  // Once one piece is stored, all later ones must follow, since Find expects the stored pieces
  // directly before the last one in memory.
  if (!InMemory()) return true;
  // Grow comes here only with a full last piece, so count_ - PieceRows() is the number of its
  // first row. No ordered row may lie at or behind it.
  return !pieces_.empty() && !cache_.CanLend() && count_ - PieceRows() >= order_.size() &&
         cache_.TempStorage().HasSpaceFor(kBlockSize);
}

void RowStore::AddPiece() {
  // Reserved before the allocation, so that push_back can't throw and lose the new piece.
  if (pieces_.size() == pieces_.capacity()) pieces_.reserve(2 * pieces_.size() + 8);
  const size_t size = PieceBytes();
  pieces_.push_back(size == kBlockBytes ? cache_.Allocate(kBlockSize)
                                        : std::allocator<std::byte>().allocate(size));
  cache_.CountLent(static_cast<int64_t>(size));
}

void RowStore::StoreLastPiece() {
  const size_t before = stored_.size();
  const size_t blocks = PieceBytes() / kBlockBytes;
  // Likewise, no block that was just written can be lost because the list fails to grow.
  if (before + blocks > stored_.capacity()) stored_.reserve(2 * before + blocks);
  std::fill(room_end_, pieces_.back() + PieceBytes(), std::byte{0});  // may have held anything
  try {
    for (size_t i = 0; i < blocks; ++i)
      stored_.push_back(
          cache_.TempStorage().WriteBlock({pieces_.back() + i * kBlockBytes, kBlockBytes}));
  } catch (...) {
    // Drops the blocks of a half-written piece, so stored_ keeps holding whole pieces only.
    ReleaseStored(before);
    throw;
  }
  // The memory of this piece is about to be filled with new rows, so readers that point into it
  // must find their rows again.
  ++version_;
}

void RowStore::ReleaseStored(size_t keep) noexcept {
  for (; stored_.size() > keep; stored_.pop_back())
    cache_.TempStorage().ReleaseBlock(stored_.back(), kBlockSize);
}

void RowStore::Clear() noexcept {
  ReleaseStored(0);
  for (std::byte* const piece : pieces_) {
    const size_t size = PieceBytes();
    size == kBlockBytes ? cache_.Free(piece, kBlockSize)
                        : std::allocator<std::byte>().deallocate(piece, size);
    cache_.CountLent(-static_cast<int64_t>(size));
  }
  pieces_.clear();
  if (!order_.empty()) Reorder({});
  count_ = 0;
  room_ = room_end_ = nullptr;
  ++version_;
}

void RowStore::Reorder(LargeVector<const std::byte*> order) noexcept {
  // Signed, because a shorter order gives memory back to the count.
  cache_.CountLent((std::ssize(order) - std::ssize(order_)) * int64_t{sizeof(order[0])});
  order_ = std::move(order);
}

void RowStore::Swap(RowStore& other) noexcept {
  assert(&cache_ == &other.cache_ && row_length_ == other.row_length_);
  std::swap(count_, other.count_);
  std::swap(room_, other.room_);
  std::swap(room_end_, other.room_end_);
  small_.swap(other.small_);
  pieces_.swap(other.pieces_);
  stored_.swap(other.stored_);
  order_.swap(other.order_);
  // Readers stay with their store, whose rows are now others, so both versions change.
  ++version_;
  ++other.version_;
}

void RowStore::Reader::Find(uint32_t number) {
  const RowStore& store = *store_;
  assert(number < store.count_);
  version_ = store.version_;
  if (number < store.small_rows_) {
    rows_ = store.small_.get();
    first_ = 0;
    capacity_ = store.small_rows_;
    return;
  }
  // With 100-byte rows, number 700 gives (700 - 10) / 655 = piece 1, which begins at row 665.
  const uint32_t piece = (number - store.small_rows_) / store.PieceRows();
  const size_t blocks = store.PieceBytes() / kBlockBytes;
  const size_t before_stored = store.pieces_.size() - 1;
  // If reading a block throws, a capacity of 0 makes the next Row call search again instead of
  // using a half-filled buffer.
  capacity_ = 0;  // until the piece is there
  if (piece < before_stored) {
    rows_ = store.pieces_[piece];
  } else if (const size_t block = (piece - before_stored) * blocks; block < store.stored_.size()) {
    if (buffer_ == nullptr)
      buffer_ = std::make_unique_for_overwrite<std::byte[]>(store.PieceBytes());
    for (size_t i = 0; i < blocks; ++i)
      store.cache_.TempStorage().PeekBlock(store.stored_[block + i],
                                           {buffer_.get() + i * kBlockBytes, kBlockBytes});
    rows_ = buffer_.get();
  } else {
    rows_ = store.pieces_.back();
  }
  // The full capacity, even for a piece still being filled: rows appended to it later are found
  // without another search.
  capacity_ = store.PieceRows();
  first_ = store.small_rows_ + piece * capacity_;
}

uint32_t RowStore::Reader::Read(uint32_t number, bool forward, std::span<const std::byte*> rows) {
  const auto ordered = static_cast<uint32_t>(store_->order_.size());
  const auto most = static_cast<uint32_t>(rows.size());
  if (number < ordered) {
    const uint32_t count = std::min(forward ? ordered - number : number + 1, most);
    for (uint32_t i = 0; i < count; ++i) {
      rows[i] = store_->order_[forward ? number + i : number - i];
      __builtin_prefetch(rows[i]);
    }
    return count;
  }
  // Must come first, as it sets first_ and capacity_ for the piece that holds the row.
  const std::byte* const row = Row(number);
  // Stays within one piece. For row 700 in the piece from 665 on, with 1000 rows in all, 300 are
  // left forward and 36 backward. Going backward also stops at the ordered rows, which are read
  // through order_.
  const uint32_t left = forward ? std::min(first_ + capacity_, store_->count_) - number
                                : number - std::max(first_, ordered) + 1;
  const uint32_t count = std::min(left, most);
  const ptrdiff_t step = forward ? store_->row_length_ : -ptrdiff_t{store_->row_length_};
  for (uint32_t i = 0; i < count; ++i) rows[i] = row + i * step;
  return count;
}

}  // namespace nx
