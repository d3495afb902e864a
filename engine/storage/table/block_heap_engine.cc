/*
 * Keeps numbered segments inside one block: the segments grow from the front, their directory
 * grows from the back, and a single free area lies between. AllocSegment cuts from the front of
 * that area, FreeSegment only marks a slot and notes the bytes as recoverable, and CompactBlock
 * closes the gaps once the area is too small. Nothing about a block is kept between calls, the
 * scratch buffer for compaction aside, so one engine can serve many blocks of the same size.
 * Looking up a segment checks its offset and size against the directory, while changes rely on a
 * block that WholeBlock would accept.
 */
#include "engine/storage/table/block_heap_engine.h"

#include <algorithm>
#include <array>

namespace nx {
namespace {

// Every number in a block is a word.
constexpr uint32_t kWord = sizeof(uint16_t);

// The last words of a block, counted from its end. The slots stand before them, and before these
// the word that leads to the free area: together the directory.
constexpr uint32_t kSlotCount = 1 * kWord;
// The number of the first slot that can be used again, or 0. CompactBlock builds the list and
// AllocSegment takes from its head.
constexpr uint32_t kFreeSlots = 2 * kWord;
// Bytes lost in gaps, which only compaction gives back.
constexpr uint32_t kRecoverable = 3 * kWord;
// Four words, 8 bytes: the three above and the word that leads to the free area.
constexpr uint32_t kEmptyDirectory = kRecoverable + kWord;

// Counted back from the first segment: the number of live ones, and a word that means nothing.
constexpr uint32_t kSegmentCount = 2 * kWord;

// Segments and the free area begin at multiples of this, with their size.
constexpr uint32_t kAlignment = 4;
constexpr uint32_t kSizeWord = kWord;
constexpr uint32_t kSlotSize = kWord;
// What the free area doesn't offer: its own size, and the slot of the segment that will take it.
constexpr uint32_t kKeptBack = kSizeWord + kSlotSize;
// So much of the gaps isn't promised, since their end has to be rounded and to become a free area.
constexpr uint32_t kUncertainGaps = kAlignment + kKeptBack;

// What a slot holds beside the two bits that say it: the segment's offset, the offset it had, or
// the next slot that can be used again.
enum SlotState : uint32_t { kLive = 0, kDeleted = 1, kFree = 2 };
// Segments begin at multiples of 4, so the two low bits of an offset are zero and can hold the
// state. A slot of 20 is a live segment at 20, 21 is the same one deleted, and 14 is a free slot
// followed by slot 3, since 3 << 2 | 2 = 14.
constexpr uint32_t kSlotStateWidth = 2;
constexpr uint32_t kSlotStateBits = (1 << kSlotStateWidth) - 1;

uint32_t Word(Bytes block, uint32_t offset) { return Load<uint16_t>(block, offset); }
// Keeps only the low 16 bits, so a value that may grow beyond them has to be capped first, as
// Recover does.
void SetWord(MutableBytes block, uint32_t offset, uint32_t value) {
  Store<uint16_t>(block, offset, static_cast<uint16_t>(value));
}

// A size word and 4 bytes make 6, and RoundUp(6) is RoundDown(9) = 8.
constexpr uint32_t RoundDown(uint32_t size) { return size / kAlignment * kAlignment; }
constexpr uint32_t RoundUp(uint32_t size) { return RoundDown(size + kAlignment - 1); }

// How many bytes of the block a segment of this size takes.
constexpr uint32_t Reserved(uint32_t size) { return RoundUp(kSizeWord + size); }

[[noreturn]] void RaiseInvalidSegment(uint32_t number) {
  throw EnxServerException(ErrorCode::kInvalidSegmentNumber,
                           fmt::format("invalid segment number ({})", number));
}

// Which parts of a block belong to a segment, in units of kAlignment bytes.
class TakenUnits {
 public:
  // Clears just the words this block needs and leaves the rest of the array uninitialized. The
  // extra word covers a block size that isn't a multiple of 256.
  explicit TakenUnits(uint32_t block_size) {
    std::fill_n(words_.begin(), block_size / kBytesInWord + 1, 0);
  }

  // False if a part of the range is taken already.
  bool Take(uint32_t begin, uint32_t end) {
    // One word stands for 256 bytes. Both ends must be multiples of 4: the range from 20 to 28 is
    // two units, so two bits shifted by 5.
    for (uint32_t size = 0; begin < end; begin += size) {
      // Stopping at the end of the word keeps the shift by 64 - size / 4 between 0 and 63; a shift
      // by 64 would be undefined.
      size = std::min(kBytesInWord - begin % kBytesInWord, end - begin);
      const uint64_t range = ~uint64_t{0} >> (64 - size / kAlignment)
                                                 << begin % kBytesInWord / kAlignment;
      uint64_t& word = words_[begin / kBytesInWord];
      // Earlier words of the range may be marked by now, so the map is of no further use after a
      // false.
      if ((word & range) != 0) return false;
      word |= range;
    }
    return true;
  }

 private:
  static constexpr uint32_t kBytesInWord = 64 * kAlignment;

  std::array<uint64_t, BlockSizeBytes(TnxBlockSize::nxbs64k) / kBytesInWord + 1> words_;
};

}  // namespace

// A decoded copy. It is out of date once the block changes, which is why AllocSegment reads it
// again after compaction.
struct TnxNonfragmentingBlockHeapEngine::Directory {
  uint32_t slot_count;
  uint32_t begin;      // where the segments' room ends, with the word that leads to the free area
  uint32_t free_area;  // 0: there is none
  uint32_t free_size;
  uint32_t recoverable;  // in gaps between the segments
};

// With 64 bytes and a header of 16, the first segment is at RoundUp(16 + 4) = 20 and the largest
// has 64 - 32 = 32 bytes. A block smaller than BlockSizeFor(0, header_size) would make the
// unsigned difference wrap.
TnxNonfragmentingBlockHeapEngine::TnxNonfragmentingBlockHeapEngine(uint32_t block_size,
                                                                   uint32_t header_size)
    : block_size_(block_size),
      first_segment_(RoundUp(header_size + kSegmentCount)),
      max_segment_size_(block_size - BlockSizeFor(0, header_size)) {}

// For 32 bytes behind a header of 16 this is 20 + 32 + 4 + 8 = 64.
uint32_t TnxNonfragmentingBlockHeapEngine::BlockSizeFor(uint32_t segment_size,
                                                        uint32_t header_size) {
  return RoundUp(header_size + kSegmentCount) + segment_size + kKeptBack + kEmptyDirectory;
}

// Numbers start at 1 and run towards the front: in a block of 64 bytes slot 1 is at 56 and slot 2
// at 54.
uint32_t TnxNonfragmentingBlockHeapEngine::SlotPosition(uint32_t number) const {
  return block_size_ - kRecoverable - kSlotSize * number;
}

uint32_t TnxNonfragmentingBlockHeapEngine::DirectoryPosition(uint32_t slot_count) const {
  return SlotPosition(slot_count) - kWord;
}

// Capped so that a damaged count can't place the directory before the first segment. With 64 bytes
// and the first segment at 20, at most (64 - 20 - 8) / 2 = 18 slots are believed.
uint32_t TnxNonfragmentingBlockHeapEngine::SlotCount(Bytes block) const {
  return std::min(Word(block, block_size_ - kSlotCount),
                  (block_size_ - first_segment_ - kEmptyDirectory) / kSlotSize);
}

bool TnxNonfragmentingBlockHeapEngine::ValidBlock(Bytes block) const {
  const uint32_t slot_count = SlotCount(block);
  const uint32_t directory = DirectoryPosition(slot_count);
  const uint32_t free_area = Word(block, directory);
  // SlotCount has capped the count, so a difference means that the stored one was too large. The
  // last condition keeps free_size in ReadDirectory from wrapping below zero.
  return slot_count == Word(block, block_size_ - kSlotCount) &&
         (free_area == 0 || (free_area % kAlignment == 0 && free_area >= first_segment_ &&
                             free_area + kKeptBack <= directory));
}

bool TnxNonfragmentingBlockHeapEngine::WholeBlock(Bytes block) const {
  if (!ValidBlock(block)) return false;
  const Directory directory = ReadDirectory(block);
  // Segments are cut from the front of the free area, so no live one may reach past its start.
  const uint32_t end = directory.free_area != 0 ? directory.free_area : directory.begin;
  const bool alone = directory.slot_count == 1;
  // A lone slot has no other to overlap with, so no map is needed.
  TakenUnits taken(alone ? 0 : block_size_);
  uint32_t live = 0;
  uint32_t free = 0;
  for (uint32_t number = directory.slot_count; number > 0; --number) {
    const uint32_t slot = Word(block, SlotPosition(number));
    switch (slot & kSlotStateBits) {
      case kLive: {
        // The state bits of a live slot are zero, so the word is the offset as it stands.
        if (slot < first_segment_ || slot + kSizeWord > end) return false;
        const uint32_t size = Word(block, slot);
        if (slot + kSizeWord + size > end) return false;
        if (!alone && !taken.Take(slot, slot + Reserved(size))) return false;
        ++live;
        break;
      }
      case kDeleted:
        break;
      case kFree:
        ++free;
        break;
      default:
        return false;
    }
  }
  uint32_t next = Word(block, block_size_ - kFreeSlots);
  // Takes at most as many steps as there are free slots, so a list that runs in a circle ends too.
  // One that is too long leaves `next` set, one that is too short leaves `free` above 0.
  for (; next != 0 && free != 0; --free) {
    // A number past the directory gives 0, which reads as a live slot and is refused below.
    const uint32_t slot = next <= directory.slot_count ? Word(block, SlotPosition(next)) : 0;
    if ((slot & kSlotStateBits) != kFree) return false;
    next = slot >> kSlotStateWidth;
  }
  return next == 0 && free == 0 && live == SegmentCount(block);
}

// The free area runs up to the directory.
TnxNonfragmentingBlockHeapEngine::Directory TnxNonfragmentingBlockHeapEngine::ReadDirectory(
    Bytes block) const {
  Directory directory{};
  directory.slot_count = SlotCount(block);
  directory.begin = DirectoryPosition(directory.slot_count);
  directory.free_area = Word(block, directory.begin);
  // With the directory at 56 and the area at 20 this is 56 - 20 - 4 = 32, the size of a segment
  // that still needs a new slot.
  if (directory.free_area != 0)
    directory.free_size = directory.begin - directory.free_area - kKeptBack;
  directory.recoverable = Word(block, block_size_ - kRecoverable);
  return directory;
}

// Offset 0 records that there is no free area. For any other, at least kKeptBack bytes must lie
// between it and the directory, or the size written wraps.
void TnxNonfragmentingBlockHeapEngine::WriteFreeArea(MutableBytes block, uint32_t slot_count,
                                                     uint32_t offset) const {
  const uint32_t directory = DirectoryPosition(slot_count);
  SetWord(block, directory, offset);
  if (offset != 0) SetWord(block, offset, directory - offset - kKeptBack);
}

uint32_t TnxNonfragmentingBlockHeapEngine::SegmentCount(Bytes block) const {
  return Word(block, first_segment_ - kSegmentCount);
}

uint32_t TnxNonfragmentingBlockHeapEngine::CountSegments(Bytes block) const {
  const uint32_t slot_count = SlotCount(block);
  // The slots lie in one run with the highest number first, and for a count their order doesn't
  // matter.
  const std::byte* const slots = block.data() + SlotPosition(slot_count);
  uint32_t count = 0;
  for (uint32_t i = 0; i < slot_count; ++i)
    count += (Load<uint16_t>(slots + i * kSlotSize) & kSlotStateBits) == kLive ? 1 : 0;
  return count;
}

void TnxNonfragmentingBlockHeapEngine::AddToCount(MutableBytes block, int change) const {
  // A change of -1 becomes the largest uint32_t, and the unsigned sum wraps round to one less.
  SetWord(block, first_segment_ - kSegmentCount,
          SegmentCount(block) + static_cast<uint32_t>(change));
}

uint32_t TnxNonfragmentingBlockHeapEngine::GetFreespace(Bytes block) const {
  const Directory directory = ReadDirectory(block);
  // With 16 bytes free and 8 in gaps it promises 16 + 8 - 8 = 16, though compaction may yield
  // more. The minimum keeps gaps of less than 8 bytes from pushing the result below the free size.
  const uint32_t promised =
      directory.free_size + directory.recoverable - std::min(kUncertainGaps, directory.recoverable);
  return std::min(promised, max_segment_size_);  // a damaged block may promise more
}

// Writes only the engine's own words; the user's header stays as it is.
void TnxNonfragmentingBlockHeapEngine::InitBlock(MutableBytes block) const {
  SetWord(block, first_segment_ - kSegmentCount, 0);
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
  const uint32_t directory = DirectoryPosition(slot_count);
  // The size word itself must lie before the directory; only then can the subtraction below not
  // wrap.
  if ((slot & kSlotStateBits) != kLive || slot < first_segment_ || slot + kSizeWord > directory)
    return {};
  const uint32_t size = Word(block, slot);
  if (size > directory - slot - kSizeWord) return {};
  return {number, block.subspan(slot + kSizeWord, size)};
}

// Only a slot marked deleted raises kSegmentDeleted. Number 0, a number too high, a free slot and
// a live slot with a bad offset or size count as invalid numbers.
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

// Goes through the const overload and turns its pointer back into an offset, so the checks stand
// in one place.
MutableBytes TnxNonfragmentingBlockHeapEngine::GetSegment(MutableBytes block,
                                                          uint32_t number) const {
  const Bytes segment = GetSegment(Bytes(block), number);
  return block.subspan(static_cast<size_t>(segment.data() - block.data()), segment.size());
}

TnxNonfragmentingBlockHeapEngine::Segment TnxNonfragmentingBlockHeapEngine::GetNextSegment(
    Bytes block, uint32_t number) const {
  const uint32_t slot_count = SlotCount(block);
  while (number++ < slot_count) {
    // A live slot with a damaged offset or size makes GetSegment throw instead of being passed
    // over.
    if ((Word(block, SlotPosition(number)) & kSlotStateBits) == kLive)
      return {number, GetSegment(block, number)};
  }
  return {};
}

TnxNonfragmentingBlockHeapEngine::Segment TnxNonfragmentingBlockHeapEngine::GetPrevSegment(
    Bytes block, uint32_t number) const {
  // A number beyond the end becomes one past the last slot, so the search starts with the last
  // slot itself.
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
    // A cheap test before compaction, which copies the whole block. free_size already leaves out
    // the size word and is compared with `size`; without a free area the gaps must hold the full
    // reserved size. CompactBlock has the final say.
    const bool hopeless = directory.free_area == 0
                              ? directory.recoverable < reserved
                              : directory.free_size + directory.recoverable < size;
    if (hopeless || !CompactBlock(block, size)) return {};
    directory = ReadDirectory(block);
  }

  const uint32_t segment = directory.free_area;
  // The rest stays a free area only if it can offer at least one byte. Smaller rests are given up
  // until the next compaction.
  uint32_t rest = directory.free_size > reserved ? segment + reserved : 0;
  uint32_t number = Word(block, block_size_ - kFreeSlots);
  if (number != 0) {
    const uint32_t slot = number <= directory.slot_count ? Word(block, SlotPosition(number)) : 0;
    // Checked before the list or the slot is written, so a bad head can't overwrite the slot of a
    // live segment.
    if ((slot & kSlotStateBits) != kFree) RaiseInvalidSegment(number);
    SetWord(block, block_size_ - kFreeSlots, slot >> kSlotStateWidth);
  } else {
    // The new slot takes the word that led to the free area, and that word moves down.
    number = ++directory.slot_count;
    SetWord(block, block_size_ - kSlotCount, number);
    // The directory has grown by 2 bytes: with a free_size of 10 and 8 reserved, the rest would
    // offer 10 - 8 - 2 = 0.
    if (directory.free_size <= reserved + kSlotSize) rest = 0;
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

// The slot keeps its offset and its number stays taken until compaction. A free area right behind
// the segment isn't enlarged; the bytes count as a gap.
void TnxNonfragmentingBlockHeapEngine::FreeSegment(MutableBytes block, uint32_t number) const {
  const Segment segment = FindSegment(block, number);
  if (segment.number == 0) RaiseNoSegment(block, number, "segment already deleted");
  const auto size = static_cast<uint32_t>(segment.bytes.size());
  const uint32_t slot = Word(block, SlotPosition(number));
  // What is rounded up may reach into the directory.
  const bool overlaps = slot + Reserved(size) > ReadDirectory(block).begin;
  // A segment of 32 bytes at 20 reserves 36 and would end at 56, but in a block of 64 the
  // directory then begins at 54. So only 32 bytes are counted.
  Recover(block, Reserved(size) - (overlaps ? kAlignment : 0));
  SetWord(block, SlotPosition(number), slot | kDeleted);
  AddToCount(block, -1);
}

// Tries the cheapest way first: shrink in place, use the rounding bytes, grow into a free area
// right behind, move to the free area, compact. The number stays the same; only the offset in the
// slot may change.
TnxNonfragmentingBlockHeapEngine::MutableSegment TnxNonfragmentingBlockHeapEngine::ReAllocSegment(
    MutableBytes block, uint32_t number, uint32_t size) {
  const auto old_size = static_cast<uint32_t>(GetSegment(Bytes(block), number).size());
  const uint32_t segment = Word(block, SlotPosition(number));
  const Directory directory = ReadDirectory(block);
  // A segment that grows has its slot already.
  const uint32_t free_to_grow = directory.free_area == 0 ? 0 : directory.free_size + kSlotSize;
  const uint32_t room = directory.begin - segment;
  const uint32_t old_reserved = std::min(Reserved(old_size), room);
  const uint32_t reserved = Reserved(size);

  if (size <= old_size) {
    // The bytes given up become a gap. Going from 20 to 4 bytes recovers 24 - 8 = 16.
    const uint32_t kept = RoundDown(old_reserved);
    if (kept > reserved) Recover(block, kept - reserved);
  } else if (reserved == old_reserved || (Reserved(old_size) >= room && kSizeWord + size <= room)) {
    // The bytes that the old size was rounded up by are enough.
  } else if (directory.free_area == segment + old_reserved &&
             reserved - old_reserved <= free_to_grow) {
    // A segment of 2 bytes at 28, before an area at 32 that offers 16, grows to 10 bytes: 12 are
    // reserved instead of 4, and the area moves to 40 and offers 8.
    const uint32_t growth = reserved - old_reserved;
    WriteFreeArea(block, directory.slot_count,
                  growth < directory.free_size ? directory.free_area + growth : 0);
  } else if (directory.free_area != 0 && reserved <= directory.free_size) {
    // This copies the old size word along with the bytes; the new size replaces it at the end.
    std::memmove(&block[directory.free_area], &block[segment], old_reserved);
    SetWord(block, SlotPosition(number), directory.free_area);
    WriteFreeArea(block, directory.slot_count, directory.free_area + reserved);
    Recover(block, old_reserved);
  } else {
    // The segment's old place counts as regained, since compaction lays it out anew in its new
    // size.
    const uint32_t regained = directory.recoverable + old_reserved + free_to_grow;
    if (regained < reserved || !CompactBlock(block, 0, number, size)) return {};
  }
  // The offset is read from the slot again because the segment may have moved.
  SetWord(block, Word(block, SlotPosition(number)), size);
  return {number, GetSegment(block, number)};
}

// Moves the live segments together in the order of their numbers, and lets the slots of the others
// be used again. False, and the block unchanged, when that leaves no free area of the needed size.
bool TnxNonfragmentingBlockHeapEngine::CompactBlock(MutableBytes block, uint32_t needed_area,
                                                    uint32_t resized, uint32_t new_size) {
  // Slots at the end that aren't live are dropped, and each gives 2 bytes back to the segments'
  // room.
  uint32_t slot_count = SlotCount(block);
  while (slot_count > 0 && !IsLive(block, slot_count)) --slot_count;
  const uint32_t directory = DirectoryPosition(slot_count);

  // Building in the scratch buffer leaves the block untouched if there is no room or GetSegment
  // throws. The zeros also reset the recoverable bytes.
  rebuilt_.assign(block_size_, std::byte{0});
  // Brings along the user's header and the number of live segments, which compaction doesn't
  // change.
  std::copy_n(block.begin(), first_segment_, rebuilt_.begin());
  uint32_t end = first_segment_;
  for (uint32_t number = 1; number <= slot_count; ++number) {
    if (!IsLive(block, number)) continue;
    const Bytes segment = GetSegment(Bytes(block), number);
    const auto size = number == resized ? new_size : static_cast<uint32_t>(segment.size());
    if (!Fits(end, kSizeWord + size, directory)) return false;
    SetWord(rebuilt_, SlotPosition(number), end);
    SetWord(rebuilt_, end, size);
    std::copy_n(segment.begin(), std::min<size_t>(size, segment.size()),
                rebuilt_.begin() + end + kSizeWord);
    end += Reserved(size);
  }
  // Rounding may have carried `end` past the directory, so this adds instead of subtracting, which
  // would wrap.
  const bool has_area = end + kKeptBack + kSizeWord < directory;
  if (needed_area > (has_area ? directory - end - kKeptBack : 0)) return false;

  uint32_t free_slots = 0;
  // From the highest number down, so that the list starts with the lowest. If 1 and 3 are free,
  // slot 3 gets 2, slot 1 gets 14, and the head is 1.
  for (uint32_t number = slot_count; number > 0; --number) {
    if (IsLive(block, number)) continue;
    SetWord(rebuilt_, SlotPosition(number), free_slots << kSlotStateWidth | kFree);
    free_slots = number;
  }
  SetWord(rebuilt_, block_size_ - kSlotCount, slot_count);
  SetWord(rebuilt_, block_size_ - kFreeSlots, free_slots);
  WriteFreeArea(rebuilt_, slot_count, has_area ? end : 0);
  std::ranges::copy(rebuilt_, block.begin());
  return true;
}

}  // namespace nx
