/*
 * Allocates, resizes and frees segments in the data blocks of a heap, where a reference joins a
 * block number and a place in that block. Allocation asks with_room_ for the roomiest block and
 * makes a new one if that won't do. Successful changes of segments end in BlockHeapChanged, which
 * corrects the list and deals with blocks that became empty. Before a block is used for
 * allocating, resizing or handing out writable bytes, it must pass a full check, whose result is
 * cached for the transaction.
 */
#include "engine/storage/table/heap_engine.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/dictionary/descriptor/storage_descriptors.h"
#include "engine/storage/file/transaction.h"

namespace nx {
namespace {

// The size of a new segment in a block that has `room` bytes left.
uint32_t SizeIn(uint32_t room, const TnxCachedHeapEngine::Sizes& sizes) {
  // Both the wanted size and the room must reach the base, as the subtraction is unsigned. With
  // base 10, granularity 8, 100 wanted and room for 60, the 50 above the base shrink to 48, which
  // gives 58.
  const uint32_t size = static_cast<uint32_t>(std::min<uint64_t>(sizes.wanted, room)) - sizes.base;
  return sizes.base + size / sizes.granularity * sizes.granularity;
}

// Finds a segment in a block of the file, and names the file if the segment isn't there.
template <typename Find>
auto NamingFile(const TnxBlockAccess& file, Find find) {
  try {
    return find();
  } catch (const EnxServerException& error) {
    throw EnxServerException(error.Code(),
                             fmt::format("{} [{}]", error.ErrorString(), file.FileName()));
  }
}

}  // namespace

void TnxCachedHeapEngine::CheckValidDescriptor(const TnxBaseHeapDescriptor& descriptor) {
  CheckDefaultEngine("Heap", descriptor.HeapEngine());
  if (descriptor.BlockHeapDescriptor() == nullptr)
    throw EnxServerException(ErrorCode::kInvalidDescriptor, "A block heap descriptor is required");
  CheckDefaultEngine("BlockHeap", descriptor.BlockHeapDescriptor()->BlockHeapEngine());
}

// with_room_ is built from id_, so id_ must be declared ahead of it.
TnxCachedHeapEngine::TnxCachedHeapEngine(const TnxBaseHeapDescriptor& descriptor,
                                         TnxBlockAccess& file, uint32_t data_block_header,
                                         uint16_t first_management_block,
                                         TnxHeapHeaderHandler* handler)
    : file_(file),
      handler_(handler),
      block_heap_(file.UsableBlockSize(), data_block_header),
      id_(descriptor.ID()),
      with_room_(file, id_, first_management_block) {
  CheckValidDescriptor(descriptor);
}

void TnxCachedHeapEngine::RaiseInvalid(TnxBlockNumber number) const {
  RaiseInvalidBlock(file_, kDataBlock, number);
}

// A number has one slot, chosen by its remainder. Two numbers with the same slot push each other
// out, which costs only another check. A change of transaction empties all slots, as blocks may
// have changed in between.
void TnxCachedHeapEngine::RememberWhole(const TnxBaseTransaction& transaction,
                                        TnxBlockNumber number) {
  if (checked_by_ != transaction.LSN()) whole_ = {};
  checked_by_ = transaction.LSN();
  whole_[number % whole_.size()] = number;
}

// True if the number is that of a data block of this heap whose directory and segments agree.
bool TnxCachedHeapEngine::IsWhole(const TnxBaseTransaction& transaction, TnxBlockNumber number) {
  if (checked_by_ == transaction.LSN() && whole_[number % whole_.size()] == number) return true;
  const Bytes block = file_.FindBlock(&transaction, number, id_);
  // A block that doesn't fit gives false instead of an error, which lets AllocIn pass it over.
  if (block.empty() || !HasSignature(block, kDataBlock.signature, number) ||
      !block_heap_.WholeBlock(block))
    return false;
  RememberWhole(transaction, number);
  return true;
}

Bytes TnxCachedHeapEngine::ReadBlockHeap(const TnxBaseTransaction* transaction,
                                         TnxBlockNumber number) const {
  const Bytes block = ReadBlock(file_, transaction, number, id_, kDataBlock);
  if (!block_heap_.ValidBlock(block)) RaiseInvalid(number);
  return block;
}

MutableBytes TnxCachedHeapEngine::DirtyBlockHeap(TnxBaseTransaction& transaction,
                                                 TnxBlockNumber number) {
  const MutableBytes block = ChangeBlock(file_, transaction, number, id_, kDataBlock);
  if (!block_heap_.ValidBlock(block)) RaiseInvalid(number);
  return block;
}

MutableBytes TnxCachedHeapEngine::DirtyWholeBlock(TnxBaseTransaction& transaction,
                                                  TnxBlockNumber number) {
  // The check comes before DirtyBlock, so a block that fails it isn't marked as changed here.
  if (!IsWhole(transaction, number)) {
    (void)ReadBlockHeap(&transaction, number);  // may know better what is wrong
    RaiseInvalid(number);
  }
  return file_.DirtyBlock(transaction, number, id_);
}

Bytes TnxCachedHeapEngine::GetSegment(const TnxBaseTransaction* transaction, RefNr ref) const {
  const Bytes block = ReadBlockHeap(transaction, RefBlock(ref));
  return NamingFile(file_, [&] { return block_heap_.GetSegment(block, RefPlace(ref)); });
}

MutableBytes TnxCachedHeapEngine::DirtySegment(TnxBaseTransaction& transaction, RefNr ref) {
  const MutableBytes block = DirtyWholeBlock(transaction, RefBlock(ref));
  return NamingFile(file_, [&] { return block_heap_.GetSegment(block, RefPlace(ref)); });
}

TnxCachedHeapEngine::Segment TnxCachedHeapEngine::AllocSegmentEx(TnxBaseTransaction& transaction,
                                                                 const Sizes& sizes) {
  const std::optional<HeapBlockList::Entry> roomiest = with_room_.Roomiest(transaction);
  // If the roomiest block is too small, so are the others. With 500 wanted, a minimum of 100 and
  // 300 free, whole_only leads to a new block, while otherwise a segment of up to 300 is tried
  // here.
  if (roomiest && sizes.wanted <= MaxSegmentSize() &&
      roomiest->free_space >= (sizes.whole_only ? sizes.wanted : sizes.minimum)) {
    const Segment segment =
        AllocIn(transaction, roomiest->block, SizeIn(roomiest->free_space, sizes));
    if (segment.ref != 0) return segment;
  }
  // Only the minimum must fit: SizeIn cuts a larger wish down to the largest segment. Thrown
  // before NewDataBlock, so that no block is added in vain.
  if (sizes.minimum > MaxSegmentSize()) throw EnxServerException(ErrorCode::kRecordTooLong);
  return AllocIn(transaction, NewDataBlock(transaction), SizeIn(MaxSegmentSize(), sizes));
}

TnxCachedHeapEngine::Segment TnxCachedHeapEngine::AllocIn(TnxBaseTransaction& transaction,
                                                          TnxBlockNumber number, uint32_t size) {
  if (!IsWhole(transaction, number)) {
    // The block leaves the list, since 0 is below the cutoff, and AllocSegmentEx turns to a new
    // one.
    with_room_.Set(transaction, {0, number});
    return {};
  }
  const MutableBytes block = file_.DirtyBlock(transaction, number, id_);
  const auto [place, bytes] = block_heap_.AllocSegment(block, size);
  if (place == 0) block_heap_.Compact(block);  // it promised too much, and would do so again
  BlockHeapChanged(transaction, number, block);
  if (place == 0) return {};
  return {MakeRef(number, place), bytes};
}

TnxCachedHeapEngine::Segment TnxCachedHeapEngine::ReAllocSegment(TnxBaseTransaction& transaction,
                                                                 RefNr ref, uint64_t size) {
  if (size > MaxSegmentSize()) return {};
  const MutableBytes block = DirtyWholeBlock(transaction, RefBlock(ref));
  const auto [place, bytes] =
      block_heap_.ReAllocSegment(block, RefPlace(ref), static_cast<uint32_t>(size));
  if (place == 0) return {};
  BlockHeapChanged(transaction, RefBlock(ref), block);
  return {ref, bytes};
}

TnxCachedHeapEngine::Segment TnxCachedHeapEngine::ReAllocSegmentEx(TnxBaseTransaction& transaction,
                                                                   RefNr ref, const Sizes& sizes) {
  const Segment resized = ReAllocSegment(transaction, ref, SizeIn(MaxSegmentSize(), sizes));
  if (resized.ref != 0) return resized;
  const Segment moved = AllocSegmentEx(transaction, sizes);
  // Looked up only now, because the allocation may have picked and changed this same block.
  const Bytes old = GetSegment(&transaction, ref);
  std::copy_n(old.begin(), std::min(old.size(), moved.bytes.size()), moved.bytes.begin());
  // Freed last, since the copy needs the old bytes. The caller must go on with the new reference.
  FreeSegment(transaction, ref);
  return moved;
}

void TnxCachedHeapEngine::FreeSegment(TnxBaseTransaction& transaction, RefNr ref) {
  const MutableBytes block = DirtyBlockHeap(transaction, RefBlock(ref));
  block_heap_.FreeSegment(block, RefPlace(ref));
  BlockHeapChanged(transaction, RefBlock(ref), block);
}

TnxBlockNumber TnxCachedHeapEngine::NewDataBlock(TnxBaseTransaction& transaction) {
  const auto [number, block] = file_.GetNewBlock(transaction, id_, kDataBlock.signature);
  block_heap_.InitBlock(block);
  // The block was just set up, so AllocIn needs no full check of it. It enters the list only
  // through BlockHeapChanged, after its first allocation.
  RememberWhole(transaction, number);
  if (handler_ != nullptr) handler_->DataBlockAdded(transaction, number, block);
  return number;
}

// Follows every change of a data block's segments. With its last one the block is deleted, or
// begins anew.
void TnxCachedHeapEngine::BlockHeapChanged(TnxBaseTransaction& transaction, TnxBlockNumber number,
                                           MutableBytes block) {
  const bool empty = block_heap_.SegmentCount(block) == 0 && block_heap_.CountSegments(block) == 0;
  if (empty && handler_ == nullptr) {
    with_room_.Set(transaction, {0, number});
    // A block that later gets this number must be checked anew.
    whole_[number % whole_.size()] = 0;
    file_.DeleteBlock(transaction, number);
    return;
  }
  // A heap with a handler keeps its empty blocks, so this one is listed again with the room of a
  // fresh block.
  if (empty) block_heap_.InitBlock(block);
  with_room_.Set(transaction, {block_heap_.GetFreespace(block), number});
}

}  // namespace nx
