#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "engine/storage/cache/large_vector.h"
#include "engine/storage/disk/temp_storage.h"

namespace nx {

class BlockCache;

// Rows of one length that belong to no table: results, and what sorts, groups and joins put aside.
//
// The first few rows stand in a small piece of their own, further ones in blocks of the cache. Once
// all stores together hold half of the cache, each block that fills up goes to the temporary
// storage. No transaction and no BlockScope is needed. Used by one thread at a time; the cache
// outlives it. Making an empty one takes no memory.
class RowStore {
 public:
  // A row has at least one byte. Rows stand at any address.
  RowStore(BlockCache& cache, uint32_t row_length);
  ~RowStore() { Clear(); }
  RowStore(const RowStore&) = delete;
  RowStore& operator=(const RowStore&) = delete;

  [[nodiscard]] BlockCache& Cache() const { return cache_; }
  [[nodiscard]] uint32_t RowLength() const { return row_length_; }
  [[nodiscard]] uint32_t Count() const { return count_; }
  // As long as this holds, every row stays at its address. Afterwards an address is good until the
  // next row is appended.
  [[nodiscard]] bool InMemory() const { return stored_.empty(); }

  // Room for one more row, not cleared, to be filled before the next one is appended. Throws what
  // the temporary storage throws, and kTableFull; the store is as it was then.
  std::byte* Append() {
    if (room_ == room_end_) Grow();
    ++count_;
    std::byte* const row = room_;
    room_ += row_length_;
    return row;
  }
  // Whole rows, one behind the other. When it throws, some of them may be there.
  void AppendAll(std::span<const std::byte> rows);
  // Takes back the Append that came last.
  void RemoveLast() {
    --count_;
    room_ -= row_length_;
  }
  // Gives everything back but the small piece.
  void Clear() noexcept;

  // From now on the rows are read in this order, which has the address of each of them once. Only
  // while the store is InMemory.
  void Reorder(LargeVector<const std::byte*> order) noexcept;
  // With a store of the same cache and row length.
  void Swap(RowStore& other) noexcept;

  // Finds rows by their number, from 0. Any number of readers may read a store, also while it grows
  // or after it was cleared. What one hands out is good until its next call, and longer while the
  // store is InMemory.
  class Reader {
   public:
    explicit Reader(const RowStore& store) : store_(&store) {}

    const std::byte* Row(uint32_t number) {
      if (number < store_->order_.size()) return store_->OrderedRow(number);
      if (number - first_ >= capacity_ || version_ != store_->version_) Find(number);
      return rows_ + size_t{number - first_} * store_->row_length_;
    }
    // Rows from the given one on, in either direction: at least one, at most as many as `rows`
    // takes. Returns how many.
    uint32_t Read(uint32_t number, bool forward, std::span<const std::byte*> rows);

   private:
    void Find(uint32_t number);

    const RowStore* store_;
    // The piece that was read last.
    const std::byte* rows_ = nullptr;
    uint32_t first_ = 0;
    uint32_t capacity_ = 0;
    uint64_t version_ = 0;
    std::unique_ptr<std::byte[]> buffer_;  // for pieces from the temporary storage
  };

 private:
  [[nodiscard]] const std::byte* OrderedRow(size_t number) const {
    constexpr size_t kAhead = 24;
    if (number + kAhead < order_.size()) {
      __builtin_prefetch(order_[number + kAhead]);
      __builtin_prefetch(order_[number + kAhead] + row_length_ - 1);
    }
    return order_[number];
  }

  [[nodiscard]] size_t PieceBytes() const;
  [[nodiscard]] uint32_t PieceRows() const;
  void Grow();
  [[nodiscard]] bool MustStore() const;
  void AddPiece();
  void StoreLastPiece();
  void ReleaseStored(size_t keep) noexcept;

  BlockCache& cache_;
  const uint32_t row_length_;
  const uint32_t small_rows_;
  uint32_t count_ = 0;
  std::byte* room_ = nullptr;  // in the piece that is being filled
  std::byte* room_end_ = nullptr;
  // The rows stand in the small piece, in all but the last of `pieces_`, in the stored blocks, and
  // in the last of `pieces_`, in this order.
  std::unique_ptr<std::byte[]> small_;
  std::vector<std::byte*> pieces_;
  std::vector<TnxBlockTmpNum> stored_;
  LargeVector<const std::byte*> order_;  // of the first rows; the others are read as they came
  uint64_t version_ = 1;                 // counts up when rows move
};

}  // namespace nx
