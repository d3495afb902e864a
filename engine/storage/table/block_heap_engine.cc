#include "engine/storage/table/block_heap_engine.h"

#include <algorithm>

namespace nx {
namespace {

// The last words of a block; the directory's slots stand before them.
constexpr uint32_t kSlotCount = 2;
constexpr uint32_t kFreeSlots = 4;
constexpr uint32_t kRecoverable = 6;

// What a slot holds beside the two bits that say it: the segment's offset, the offset it had, or
// the next slot that can be used again.
enum SlotState : uint32_t { kLive = 0, kDeleted = 1, kFree = 2 };
constexpr uint32_t kSlotStateBits = 3;

constexpr uint32_t kSizeWord = 2;

uint32_t Word(Bytes block, uint32_t offset) { return Load<uint16_t>(block, offset); }
void SetWord(MutableBytes block, uint32_t offset, uint32_t value) {
  Store<uint16_t>(block, offset, static_cast<uint16_t>(value));
}

constexpr uint32_t RoundUp4(uint32_t size) { return (size + 3) & ~3U; }

// What a segment takes from the block.
constexpr uint32_t Reserved(uint32_t size) { return RoundUp4(kSizeWord + size); }

[[noreturn]] void RaiseInvalidSegment(uint32_t number) {
  throw EnxServerException(ErrorCode::kInvalidSegmentNumber,
                           fmt::format("invalid segment number ({})", number));
}

}  // namespace

struct TnxNonfragmentingBlockHeapEngine::Directory {
  uint32_t slot_count;
  uint32_t begin;      // where the segments' room ends, with the word that leads to the free area
  uint32_t free_area;  // 0: there is none
  uint32_t free_size;
  uint32_t recoverable;  // in gaps between the segments
};

TnxNonfragmentingBlockHeapEngine::TnxNonfragmentingBlockHeapEngine(uint32_t block_size,
                                                                   uint32_t header_size)
    : block_size_(block_size), first_segment_(RoundUp4(header_size + 4)) {}

uint32_t TnxNonfragmentingBlockHeapEngine::SlotCount(Bytes block) const {
  return std::min(Word(block, block_size_ - kSlotCount), (block_size_ - first_segment_ - 8) / 2);
}

bool TnxNonfragmentingBlockHeapEngine::ValidBlock(Bytes block) const {
  const uint32_t slot_count = SlotCount(block);
  const uint32_t directory = SlotPosition(slot_count + 1);
  const uint32_t free_area = Word(block, directory);
  return slot_count == Word(block, block_size_ - kSlotCount) &&
         (free_area == 0 || (free_area % 4 == 0 && free_area >= first_segment_ &&
                             free_area + kSizeWord + 2 <= directory));
}

// The free area runs up to the directory. Two of its bytes hold its size, two are kept back for one
// more slot.
TnxNonfragmentingBlockHeapEngine::Directory TnxNonfragmentingBlockHeapEngine::ReadDirectory(
    Bytes block) const {
  Directory directory{};
  directory.slot_count = SlotCount(block);
  directory.begin = SlotPosition(directory.slot_count + 1);
  directory.free_area = Word(block, directory.begin);
  if (directory.free_area != 0) directory.free_size = directory.begin - directory.free_area - 4;
  directory.recoverable = Word(block, block_size_ - kRecoverable);
  return directory;
}

void TnxNonfragmentingBlockHeapEngine::WriteFreeArea(MutableBytes block, uint32_t slot_count,
                                                     uint32_t offset) const {
  const uint32_t directory = SlotPosition(slot_count + 1);
  SetWord(block, directory, offset);
  if (offset != 0) SetWord(block, offset, directory - offset - 4);
}

uint32_t TnxNonfragmentingBlockHeapEngine::SegmentCount(Bytes block) const {
  return Word(block, first_segment_ - 4);
}

void TnxNonfragmentingBlockHeapEngine::AddToCount(MutableBytes block, int change) const {
  SetWord(block, first_segment_ - 4, SegmentCount(block) + static_cast<uint32_t>(change));
}

uint32_t TnxNonfragmentingBlockHeapEngine::GetFreespace(Bytes block) const {
  const Directory directory = ReadDirectory(block);
  return directory.free_size + directory.recoverable - std::min(8U, directory.recoverable);
}

void TnxNonfragmentingBlockHeapEngine::InitBlock(MutableBytes block) const {
  SetWord(block, first_segment_ - 4, 0);
  SetWord(block, block_size_ - kSlotCount, 0);
  SetWord(block, block_size_ - kFreeSlots, 0);
  SetWord(block, block_size_ - kRecoverable, 0);
  WriteFreeArea(block, 0, first_segment_);
}

bool TnxNonfragmentingBlockHeapEngine::IsLive(Bytes block, uint32_t number) const {
  return number != 0 && number <= SlotCount(block) &&
         (Word(block, SlotPosition(number)) & kSlotStateBits) == kLive;
}

TnxNonfragmentingBlockHeapEngine::Segment TnxNonfragmentingBlockHeapEngine::FindSegment(
    Bytes block, uint32_t number) const {
  const uint32_t slot_count = SlotCount(block);
  if (number == 0 || number > slot_count) return {};
  const uint32_t slot = Word(block, SlotPosition(number));
  const uint32_t directory = SlotPosition(slot_count + 1);
  if ((slot & kSlotStateBits) != kLive || slot < first_segment_ || slot + kSizeWord > directory)
    return {};
  const uint32_t size = Word(block, slot);
  if (size > directory - slot - kSizeWord) return {};
  return {number, block.subspan(slot + kSizeWord, size)};
}

void TnxNonfragmentingBlockHeapEngine::RaiseNoSegment(Bytes block, uint32_t number,
                                                      std::string_view deleted) const {
  if (number != 0 && number <= SlotCount(block) &&
      (Word(block, SlotPosition(number)) & kSlotStateBits) == kDeleted)
    throw EnxServerException(ErrorCode::kSegmentDeleted, fmt::format("{} ({})", deleted, number));
  RaiseInvalidSegment(number);
}

Bytes TnxNonfragmentingBlockHeapEngine::GetSegment(Bytes block, uint32_t number) const {
  const Segment segment = FindSegment(block, number);
  if (segment.number == 0) RaiseNoSegment(block, number, "segment deleted");
  return segment.bytes;
}

MutableBytes TnxNonfragmentingBlockHeapEngine::GetSegment(MutableBytes block,
                                                          uint32_t number) const {
  const Bytes segment = GetSegment(Bytes(block), number);
  return block.subspan(static_cast<size_t>(segment.data() - block.data()), segment.size());
}

TnxNonfragmentingBlockHeapEngine::Segment TnxNonfragmentingBlockHeapEngine::GetNextSegment(
    Bytes block, uint32_t number) const {
  const uint32_t slot_count = SlotCount(block);
  while (number++ < slot_count) {
    if ((Word(block, SlotPosition(number)) & kSlotStateBits) == kLive)
      return {number, GetSegment(block, number)};
  }
  return {};
}

TnxNonfragmentingBlockHeapEngine::Segment TnxNonfragmentingBlockHeapEngine::GetPrevSegment(
    Bytes block, uint32_t number) const {
  number = std::min(number, SlotCount(block) + 1);
  while (number > 1) {
    if ((Word(block, SlotPosition(--number)) & kSlotStateBits) == kLive)
      return {number, GetSegment(block, number)};
  }
  return {};
}

TnxNonfragmentingBlockHeapEngine::MutableSegment TnxNonfragmentingBlockHeapEngine::AllocSegment(
    MutableBytes block, uint32_t size) {
  const uint32_t reserved = Reserved(size);
  Directory directory = ReadDirectory(block);
  if (directory.free_area == 0 || directory.free_size < size) {
    const bool hopeless = directory.free_area == 0
                              ? directory.recoverable < reserved
                              : directory.free_size + directory.recoverable < size;
    if (hopeless || !CompactBlock(block, size)) return {};
    directory = ReadDirectory(block);
  }

  const uint32_t segment = directory.free_area;
  uint32_t rest = directory.free_size > reserved ? segment + reserved : 0;
  uint32_t number = Word(block, block_size_ - kFreeSlots);
  if (number != 0) {
    const uint32_t slot = number <= directory.slot_count ? Word(block, SlotPosition(number)) : 0;
    if ((slot & kSlotStateBits) != kFree) RaiseInvalidSegment(number);
    SetWord(block, block_size_ - kFreeSlots, slot >> 2);
  } else {
    // The new slot takes the word that led to the free area, and that word moves down.
    number = ++directory.slot_count;
    SetWord(block, block_size_ - kSlotCount, number);
    if (directory.free_size <= reserved + 2) rest = 0;
  }
  SetWord(block, SlotPosition(number), segment);
  WriteFreeArea(block, directory.slot_count, rest);
  SetWord(block, segment, size);
  AddToCount(block, 1);
  return {number, block.subspan(segment + kSizeWord, size)};
}

void TnxNonfragmentingBlockHeapEngine::Recover(MutableBytes block, uint32_t size) const {
  const uint32_t recoverable = Word(block, block_size_ - kRecoverable) + size;
  SetWord(block, block_size_ - kRecoverable, std::min<uint32_t>(recoverable, UINT16_MAX));
}

void TnxNonfragmentingBlockHeapEngine::FreeSegment(MutableBytes block, uint32_t number) const {
  const Segment segment = FindSegment(block, number);
  if (segment.number == 0) RaiseNoSegment(block, number, "segment already deleted");
  const auto size = static_cast<uint32_t>(segment.bytes.size());
  const uint32_t slot = Word(block, SlotPosition(number));
  // What is rounded up may reach into the directory.
  const bool overlaps = slot + Reserved(size) > ReadDirectory(block).begin;
  Recover(block, Reserved(size) - (overlaps ? 4 : 0));
  SetWord(block, SlotPosition(number), slot | kDeleted);
  AddToCount(block, -1);
}

TnxNonfragmentingBlockHeapEngine::MutableSegment TnxNonfragmentingBlockHeapEngine::ReAllocSegment(
    MutableBytes block, uint32_t number, uint32_t size) {
  const auto old_size = static_cast<uint32_t>(GetSegment(Bytes(block), number).size());
  const uint32_t segment = Word(block, SlotPosition(number));
  const Directory directory = ReadDirectory(block);
  const uint32_t room = directory.begin - segment;
  const uint32_t old_reserved = std::min(Reserved(old_size), room);
  const uint32_t reserved = Reserved(size);

  if (size <= old_size) {
    const uint32_t kept = old_reserved & ~3U;
    if (kept > reserved) Recover(block, kept - reserved);
  } else if (reserved == old_reserved || (Reserved(old_size) >= room && kSizeWord + size <= room)) {
    // The bytes that the old size was rounded up by are enough.
  } else if (directory.free_area == segment + old_reserved &&
             reserved - old_reserved <= directory.free_size + 2) {
    const uint32_t growth = reserved - old_reserved;
    WriteFreeArea(block, directory.slot_count,
                  growth < directory.free_size ? directory.free_area + growth : 0);
  } else if (directory.free_area != 0 && reserved <= directory.free_size) {
    std::memmove(&block[directory.free_area], &block[segment], old_reserved);
    SetWord(block, SlotPosition(number), directory.free_area);
    WriteFreeArea(block, directory.slot_count, directory.free_area + reserved);
    Recover(block, old_reserved);
  } else {
    const uint32_t regained = directory.recoverable + old_reserved +
                              (directory.free_area == 0 ? 0 : directory.free_size + 2);
    if (regained < reserved || !CompactBlock(block, 0, number, size)) return {};
  }
  SetWord(block, Word(block, SlotPosition(number)), size);
  return {number, GetSegment(block, number)};
}

// Moves the live segments together in the order of their numbers, and lets the slots of the others
// be used again. False, and the block unchanged, when that leaves no free area of the needed size.
bool TnxNonfragmentingBlockHeapEngine::CompactBlock(MutableBytes block, uint32_t needed_area,
                                                    uint32_t resized, uint32_t new_size) {
  const auto is_live = [&](uint32_t number) {
    return (Word(block, SlotPosition(number)) & kSlotStateBits) == kLive;
  };
  uint32_t slot_count = SlotCount(block);
  while (slot_count > 0 && !is_live(slot_count)) --slot_count;
  const uint32_t directory = SlotPosition(slot_count + 1);

  rebuilt_.assign(block_size_, std::byte{0});
  std::copy_n(block.begin(), first_segment_, rebuilt_.begin());
  uint32_t end = first_segment_;
  for (uint32_t number = 1; number <= slot_count; ++number) {
    if (!is_live(number)) continue;
    const Bytes segment = GetSegment(Bytes(block), number);
    const auto size = number == resized ? new_size : static_cast<uint32_t>(segment.size());
    if (!Fits(end, kSizeWord + size, directory)) return false;
    SetWord(rebuilt_, SlotPosition(number), end);
    SetWord(rebuilt_, end, size);
    std::copy_n(segment.begin(), std::min<size_t>(size, segment.size()),
                rebuilt_.begin() + end + kSizeWord);
    end += Reserved(size);
  }
  const bool has_area = end + 6 < directory;
  if (needed_area > (has_area ? directory - end - 4 : 0)) return false;

  uint32_t free_slots = 0;
  for (uint32_t number = slot_count; number > 0; --number) {
    if (is_live(number)) continue;
    SetWord(rebuilt_, SlotPosition(number), free_slots << 2 | kFree);
    free_slots = number;
  }
  SetWord(rebuilt_, block_size_ - kSlotCount, slot_count);
  SetWord(rebuilt_, block_size_ - kFreeSlots, free_slots);
  WriteFreeArea(rebuilt_, slot_count, has_area ? end : 0);
  std::ranges::copy(rebuilt_, block.begin());
  return true;
}

}  // namespace nx
