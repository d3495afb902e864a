#pragma once

#include <cstdint>
#include <vector>

#include "engine/base/bytes.h"
#include "engine/storage/table/sub_engine.h"

namespace nx {

// The segments inside one block: byte strings of any length, each found again by the number it got,
// from 1.
//
// A directory at the end of the block leads to the segments. Freed space is regained by moving the
// live segments together, which happens only when an allocation needs it; pointers into the block
// don't outlive a change of it. docs/format/record_format.md draws the layout.
//
// Works on blocks in memory, whoever owns them. They may be damaged: no number in them leads
// outside the block when it is read, but only a whole block may be changed. A segment that isn't
// there throws kInvalidSegmentNumber or kSegmentDeleted.
class TnxNonfragmentingBlockHeapEngine {
 public:
  // Blocks of `block_size` bytes, of which the first `header_size` belong to the block's user.
  TnxNonfragmentingBlockHeapEngine(uint32_t block_size, uint32_t header_size);

  // The smallest block that takes a segment of the size.
  static uint32_t BlockSizeFor(uint32_t segment_size, uint32_t header_size);
  // The largest segment that an empty block takes.
  [[nodiscard]] uint32_t MaxSegmentSize() const { return max_segment_size_; }

  void InitBlock(MutableBytes block) const;
  // The directory's own words agree with the block's size; asked for every block read from disk.
  [[nodiscard]] bool ValidBlock(Bytes block) const;
  // The segments, too, are what the directory says: as many, each in its own place, none in the
  // free area. So this engine has made the block, and none whose header is of another size. Looks
  // at all segments.
  [[nodiscard]] bool WholeBlock(Bytes block) const;

  template <typename Span>
  struct Numbered {
    uint32_t number = 0;  // 0: there is none
    Span bytes;
  };
  using Segment = Numbered<Bytes>;
  using MutableSegment = Numbered<MutableBytes>;

  // These need a whole block, except that FreeSegment does no harm in any valid one. Nothing, and
  // the block unchanged, when there is no room.
  MutableSegment AllocSegment(MutableBytes block, uint32_t size);
  // Keeps as many of the old bytes as fit; the others are undefined. Nothing, and the block
  // unchanged, when there is no room.
  MutableSegment ReAllocSegment(MutableBytes block, uint32_t number, uint32_t size);
  void FreeSegment(MutableBytes block, uint32_t number) const;
  // Closes the gaps, after which the free space is exact, whatever the block said before.
  void Compact(MutableBytes block) { CompactBlock(block, 0); }

  // The segment was allocated and not freed since. It may be damaged all the same.
  [[nodiscard]] bool IsLive(Bytes block, uint32_t number) const;
  // Nothing when there is no such segment, whatever the block is.
  [[nodiscard]] Segment FindSegment(Bytes block, uint32_t number) const;
  [[nodiscard]] Bytes GetSegment(Bytes block, uint32_t number) const;
  [[nodiscard]] MutableBytes GetSegment(MutableBytes block, uint32_t number) const;
  // The neighbours among the live segments. The given number may be any.
  [[nodiscard]] Segment GetNextSegment(Bytes block, uint32_t number) const;
  [[nodiscard]] Segment GetPrevSegment(Bytes block, uint32_t number) const;

  // The highest number that a segment may have.
  [[nodiscard]] uint32_t SlotCount(Bytes block) const;
  [[nodiscard]] uint32_t SegmentCount(Bytes block) const;
  // The live ones found in the directory. Different from SegmentCount in a damaged block.
  [[nodiscard]] uint32_t CountSegments(Bytes block) const;
  // What the block can take in one more segment.
  [[nodiscard]] uint32_t GetFreespace(Bytes block) const;

 private:
  struct Directory;

  [[nodiscard]] uint32_t SlotPosition(uint32_t number) const;
  [[nodiscard]] uint32_t DirectoryPosition(uint32_t slot_count) const;
  [[noreturn]] void RaiseNoSegment(Bytes block, uint32_t number, std::string_view deleted) const;
  [[nodiscard]] Directory ReadDirectory(Bytes block) const;
  void WriteFreeArea(MutableBytes block, uint32_t slot_count, uint32_t offset) const;
  void AddToCount(MutableBytes block, int change) const;
  void Recover(MutableBytes block, uint32_t size) const;
  bool CompactBlock(MutableBytes block, uint32_t needed_area, uint32_t resized = 0,
                    uint32_t new_size = 0);

  uint32_t block_size_;
  uint32_t first_segment_;
  uint32_t max_segment_size_;
  std::vector<std::byte> rebuilt_;  // for compaction
};

}  // namespace nx
