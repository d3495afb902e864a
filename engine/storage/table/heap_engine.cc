#include "engine/storage/table/heap_engine.h"

#include <algorithm>
#include <unordered_set>

#include "engine/dictionary/storage_descriptors.h"

namespace nx {
namespace {

constexpr BlockKind kManagement = {BlockSignature("NXHM"), ErrorCode::kNotAHeapBlock, "heap"};

// A management block leads to the next one and lists data blocks with their free space.
constexpr size_t kNext = 16;
constexpr size_t kEntryCount = 20;
constexpr size_t kEntries = 22;
constexpr size_t kFreeSpaceInEntry = 4;
constexpr size_t kEntrySize = 6;

// Blocks with less room aren't listed.
constexpr uint32_t kCutoffSize = 40;

constexpr size_t EntryOffset(size_t position) { return kEntries + position * kEntrySize; }

// What a segment gets where there is so much room.
uint32_t SizeIn(uint32_t room, const TnxCachedHeapEngine::Sizes& sizes) {
  const uint32_t size = static_cast<uint32_t>(std::min<uint64_t>(sizes.wanted, room)) - sizes.base;
  return sizes.base + size / sizes.granularity * sizes.granularity;
}

}  // namespace

void TnxCachedHeapEngine::CheckValidDescriptor(const TnxBaseHeapDescriptor& descriptor) {
  CheckDefaultEngine("Heap", descriptor.HeapEngine());
  if (descriptor.BlockHeapDescriptor() == nullptr)
    throw EnxServerException(ErrorCode::kInvalidDescriptor, "A block heap descriptor is required");
  CheckDefaultEngine("BlockHeap", descriptor.BlockHeapDescriptor()->BlockHeapEngine());
}

TnxCachedHeapEngine::TnxCachedHeapEngine(const TnxBaseHeapDescriptor& descriptor,
                                         TnxBlockAccess& file, uint32_t data_block_header,
                                         uint16_t first_management_block,
                                         TnxHeapHeaderHandler* handler)
    : file_(file),
      handler_(handler),
      block_heap_(file.UsableBlockSize(), data_block_header),
      id_(descriptor.ID()),
      max_entries_((file.UsableBlockSize() - kEntries) / kEntrySize),
      first_management_block_(first_management_block) {
  CheckValidDescriptor(descriptor);
}

void TnxCachedHeapEngine::RaiseInvalid(TnxBlockNumber number) const {
  RaiseInvalidBlock(file_, kDataBlock, number);
}

Bytes TnxCachedHeapEngine::ReadBlockHeap(const TnxBaseTransaction* transaction,
                                         TnxBlockNumber number) const {
  const Bytes block = ReadBlock(file_, transaction, number, id_, kDataBlock);
  if (!block_heap_.ValidBlock(block)) RaiseInvalid(number);
  return block;
}

MutableBytes TnxCachedHeapEngine::DirtyBlockHeap(TnxBaseTransaction& transaction,
                                                 TnxBlockNumber number) {
  changed_by_ = &transaction;
  const MutableBytes block = ChangeBlock(file_, transaction, number, id_, kDataBlock);
  if (!block_heap_.ValidBlock(block)) RaiseInvalid(number);
  return block;
}

Bytes TnxCachedHeapEngine::GetSegment(const TnxBaseTransaction* transaction, RefNr ref) const {
  return block_heap_.GetSegment(ReadBlockHeap(transaction, RefBlock(ref)), RefPlace(ref));
}

MutableBytes TnxCachedHeapEngine::DirtySegment(TnxBaseTransaction& transaction, RefNr ref) {
  return block_heap_.GetSegment(DirtyBlockHeap(transaction, RefBlock(ref)), RefPlace(ref));
}

TnxCachedHeapEngine::Segment TnxCachedHeapEngine::AllocSegmentEx(TnxBaseTransaction& transaction,
                                                                 const Sizes& sizes) {
  LoadManagementBlocks(transaction);
  if (sizes.wanted <= MaxSegmentSize() && !by_free_space_.empty()) {
    const auto [free_space, number] = *by_free_space_.rbegin();
    if (free_space >= (sizes.whole_only ? sizes.wanted : sizes.minimum)) {
      const Segment segment = AllocIn(transaction, number, SizeIn(free_space, sizes));
      if (segment.ref != 0) return segment;
    }
  }
  if (sizes.minimum > MaxSegmentSize()) throw EnxServerException(ErrorCode::kRecordTooLong);
  return AllocIn(transaction, NewDataBlock(transaction), SizeIn(MaxSegmentSize(), sizes));
}

TnxCachedHeapEngine::Segment TnxCachedHeapEngine::AllocIn(TnxBaseTransaction& transaction,
                                                          TnxBlockNumber number, uint32_t size) {
  const MutableBytes block = DirtyBlockHeap(transaction, number);
  const auto [place, bytes] = block_heap_.AllocSegment(block, size);
  BlockHeapChanged(transaction, number, block);
  if (place == 0) return {};
  return {MakeRef(number, place), bytes};
}

TnxCachedHeapEngine::Segment TnxCachedHeapEngine::ReAllocSegment(TnxBaseTransaction& transaction,
                                                                 RefNr ref, uint64_t size) {
  if (size > MaxSegmentSize()) return {};
  const MutableBytes block = DirtyBlockHeap(transaction, RefBlock(ref));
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
  const Bytes old = DirtySegment(transaction, ref);
  std::copy_n(old.begin(), std::min(old.size(), moved.bytes.size()), moved.bytes.begin());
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
  if (handler_ != nullptr) handler_->DataBlockAdded(transaction, number, block);
  return number;
}

// Follows every change of a data block's segments: lists the block as long as it has room. With its
// last segment it is deleted, or begins anew.
void TnxCachedHeapEngine::BlockHeapChanged(TnxBaseTransaction& transaction, TnxBlockNumber number,
                                           MutableBytes block) {
  LoadManagementBlocks(transaction);
  const bool empty = block_heap_.SegmentCount(block) == 0;
  const bool stays = !empty || handler_ != nullptr;
  if (empty && stays) block_heap_.InitBlock(block);
  const uint32_t free_space = block_heap_.GetFreespace(block);
  const bool has_room = stays && free_space >= kCutoffSize;
  const auto listed = entries_.find(number);
  if (listed == entries_.end()) {
    if (has_room) AddEntry(transaction, number, free_space);
  } else if (has_room) {
    ChangeEntry(transaction, *listed, free_space);
  } else {
    RemoveEntry(transaction, number);
  }
  if (!stays) file_.DeleteBlock(transaction, number);
}

MutableBytes TnxCachedHeapEngine::DirtyManagementBlock(TnxBaseTransaction& transaction,
                                                       size_t index) {
  return ChangeBlock(file_, transaction, management_[index].number, id_, kManagement);
}

void TnxCachedHeapEngine::ChangeEntry(TnxBaseTransaction& transaction, Entries::value_type& listed,
                                      uint32_t free_space) {
  auto& [number, entry] = listed;
  if (entry.free_space == free_space) return;
  Store<uint16_t>(DirtyManagementBlock(transaction, entry.management),
                  EntryOffset(entry.position) + kFreeSpaceInEntry,
                  static_cast<uint16_t>(free_space));
  auto node = by_free_space_.extract({entry.free_space, number});
  node.value().first = free_space;
  by_free_space_.insert(std::move(node));
  entry.free_space = free_space;
}

void TnxCachedHeapEngine::AddEntry(TnxBaseTransaction& transaction, TnxBlockNumber number,
                                   uint32_t free_space) {
  while (with_room_ < management_.size() && management_[with_room_].entry_count == max_entries_)
    ++with_room_;
  if (with_room_ == management_.size()) {
    const TnxBlockNumber added = file_.GetNewBlock(transaction, id_, kManagement.signature).number;
    LinkManagementBlock(transaction, added);
    management_.push_back({added, 0});
  }

  const MutableBytes block = DirtyManagementBlock(transaction, with_room_);
  const uint32_t position = management_[with_room_].entry_count++;
  Store<uint16_t>(block, kEntryCount, static_cast<uint16_t>(position + 1));
  Store<TnxBlockNumber>(block, EntryOffset(position), number);
  Store<uint16_t>(block, EntryOffset(position) + kFreeSpaceInEntry,
                  static_cast<uint16_t>(free_space));
  entries_[number] = {static_cast<uint32_t>(with_room_), position, free_space};
  by_free_space_.emplace(free_space, number);
}

// The last entry of the management block moves into the gap.
void TnxCachedHeapEngine::RemoveEntry(TnxBaseTransaction& transaction, TnxBlockNumber number) {
  const Entry entry = entries_.at(number);
  const MutableBytes block = DirtyManagementBlock(transaction, entry.management);
  const uint32_t last = --management_[entry.management].entry_count;
  const MutableBytes last_entry = block.subspan(EntryOffset(last), kEntrySize);
  entries_.at(Load<TnxBlockNumber>(last_entry)).position = entry.position;
  std::ranges::copy(last_entry, block.begin() + EntryOffset(entry.position));
  std::ranges::fill(last_entry, std::byte{0});
  Store<uint16_t>(block, kEntryCount, static_cast<uint16_t>(last));
  entries_.erase(number);
  by_free_space_.erase({entry.free_space, number});
  with_room_ = std::min<size_t>(with_room_, entry.management);

  while (!management_.empty() && management_.back().entry_count == 0) {
    file_.DeleteBlock(transaction, management_.back().number);
    management_.pop_back();
    LinkManagementBlock(transaction, 0);
  }
}

// Puts a block, or none, behind the last management block.
void TnxCachedHeapEngine::LinkManagementBlock(TnxBaseTransaction& transaction,
                                              TnxBlockNumber next) {
  if (management_.empty()) {
    Store<TnxBlockNumber>(file_.DirtyHeader(transaction), first_management_block_, next);
  } else {
    Store<TnxBlockNumber>(DirtyManagementBlock(transaction, management_.size() - 1), kNext, next);
  }
}

void TnxCachedHeapEngine::LoadManagementBlocks(const TnxBaseTransaction& transaction) {
  if (loaded_) return;
  management_.clear();
  entries_.clear();
  by_free_space_.clear();
  with_room_ = 0;
  std::unordered_set<TnxBlockNumber> seen;
  auto number = Load<TnxBlockNumber>(file_.Header(&transaction), first_management_block_);
  while (number != 0) {
    const Bytes block = ReadBlock(file_, &transaction, number, id_, kManagement);
    const uint32_t entry_count = Load<uint16_t>(block, kEntryCount);
    if (entry_count > max_entries_ || !seen.insert(number).second) RaiseInvalid(number);
    for (uint32_t position = 0; position < entry_count; ++position) {
      const auto data_block = Load<TnxBlockNumber>(block, EntryOffset(position));
      const uint32_t free_space = Load<uint16_t>(block, EntryOffset(position) + kFreeSpaceInEntry);
      const Entry entry = {static_cast<uint32_t>(management_.size()), position, free_space};
      if (!entries_.emplace(data_block, entry).second) RaiseInvalid(number);
      by_free_space_.emplace(free_space, data_block);
    }
    management_.push_back({number, entry_count});
    number = Load<TnxBlockNumber>(block, kNext);
  }
  loaded_ = true;
}

void TnxCachedHeapEngine::Rollback(const TnxBaseTransaction& transaction) {
  if (&transaction == changed_by_) loaded_ = false;
}

}  // namespace nx
