#pragma once

#include <array>
#include <cstdint>

#include "engine/storage/file/block_access.h"
#include "engine/storage/table/block_heap_engine.h"
#include "engine/storage/table/heap_block_list.h"
#include "engine/storage/table/sub_engine.h"

namespace nx {

class TnxBaseHeapDescriptor;

// An owner that chains the data blocks of its heap, and is told of each new one. Its blocks stay
// when they are emptied, since a walk may stand in them.
class TnxHeapHeaderHandler {
 public:
  virtual void DataBlockAdded(TnxBaseTransaction& transaction, TnxBlockNumber number,
                              MutableBytes block) = 0;

 protected:
  ~TnxHeapHeaderHandler() = default;
};

// Byte strings of any length up to a block's, each found again by its reference.
//
// Before a transaction puts anything into a block, or changes a segment there, the block's
// directory is compared with all its segments. A damaged block takes nothing: new segments go
// elsewhere, and a change throws. Its other segments can still be read and freed.
//
// Owned by the engine whose records or BLOBs it keeps. Data blocks come with the segments in them
// and, where there is no handler, go with them; docs/format/record_format.md draws one. Pointers to
// segments don't outlive a change of their block, be it by way of another segment. A segment or
// block that can't be found or read throws.
class TnxCachedHeapEngine {
 public:
  static constexpr BlockKind kDataBlock = {BlockSignature("NXHD"), ErrorCode::kNotAHeapBlock,
                                           "heap"};

  // The owner keeps `data_block_header` bytes at the start of each data block, and the number of
  // the first management block at `first_management_block` in the table's header.
  TnxCachedHeapEngine(const TnxBaseHeapDescriptor& descriptor, TnxBlockAccess& file,
                      uint32_t data_block_header, uint16_t first_management_block,
                      TnxHeapHeaderHandler* handler = nullptr);

  // Refuses a descriptor that names an engine nobody has or lacks a part.
  static void CheckValidDescriptor(const TnxBaseHeapDescriptor& descriptor);

  // The owner of the heap's blocks.
  [[nodiscard]] int32_t ID() const { return id_; }
  [[nodiscard]] uint32_t MaxSegmentSize() const { return block_heap_.MaxSegmentSize(); }

  struct Segment {
    RefNr ref = 0;  // 0: there is none
    MutableBytes bytes;
  };
  // How large a segment shall be where less is welcome too.
  struct Sizes {
    uint64_t wanted;
    uint32_t minimum;   // at most what is wanted, and at least the base
    uint32_t base = 0;  // the size is this and a multiple of the granularity
    uint32_t granularity = 1;
    bool whole_only = false;  // shares a block only when it gets all it wants there
  };

  // A new segment holds whatever was there. Throws kRecordTooLong for more than a block takes.
  Segment AllocSegment(TnxBaseTransaction& transaction, uint32_t size) {
    return AllocSegmentEx(transaction, {.wanted = size, .minimum = size});
  }
  Segment AllocSegmentEx(TnxBaseTransaction& transaction, const Sizes& sizes);
  // Both keep the old content as far as it fits. The first one returns nothing, and changes
  // nothing, when the segment's own block has no room; the second one moves the segment then.
  Segment ReAllocSegment(TnxBaseTransaction& transaction, RefNr ref, uint64_t size);
  Segment ReAllocSegmentEx(TnxBaseTransaction& transaction, RefNr ref, const Sizes& sizes);
  void FreeSegment(TnxBaseTransaction& transaction, RefNr ref);

  [[nodiscard]] Bytes GetSegment(const TnxBaseTransaction* transaction, RefNr ref) const;
  MutableBytes DirtySegment(TnxBaseTransaction& transaction, RefNr ref);

  // A data block, for walks over its segments.
  [[nodiscard]] Bytes ReadBlockHeap(const TnxBaseTransaction* transaction,
                                    TnxBlockNumber number) const;
  MutableBytes DirtyBlockHeap(TnxBaseTransaction& transaction, TnxBlockNumber number);
  [[nodiscard]] const TnxNonfragmentingBlockHeapEngine& BlockHeap() const { return block_heap_; }

  // The transaction or a level of it was rolled back.
  void Rollback(const TnxBaseTransaction& transaction) {
    with_room_.Rollback(transaction);
    checked_by_ = 0;  // a block may be damaged again
  }

 private:
  [[noreturn]] void RaiseInvalid(TnxBlockNumber number) const;
  [[nodiscard]] bool IsWhole(const TnxBaseTransaction& transaction, TnxBlockNumber number);
  void RememberWhole(const TnxBaseTransaction& transaction, TnxBlockNumber number);
  MutableBytes DirtyWholeBlock(TnxBaseTransaction& transaction, TnxBlockNumber number);

  TnxBlockNumber NewDataBlock(TnxBaseTransaction& transaction);
  Segment AllocIn(TnxBaseTransaction& transaction, TnxBlockNumber number, uint32_t size);
  void BlockHeapChanged(TnxBaseTransaction& transaction, TnxBlockNumber number, MutableBytes block);

  TnxBlockAccess& file_;
  TnxHeapHeaderHandler* handler_;
  TnxNonfragmentingBlockHeapEngine block_heap_;
  int32_t id_;
  HeapBlockList with_room_;
  // Blocks that the transaction has found whole, each at the place that its number gives.
  TnxLSN checked_by_ = 0;
  std::array<TnxBlockNumber, 64> whole_{};
};

}  // namespace nx
