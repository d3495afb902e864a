#pragma once

#include <algorithm>
#include <cstdint>

#include "engine/base/bytes.h"
#include "engine/storage/disk/block_types.h"

namespace nx {

// The pages of a B*-tree index as functions on their bytes: no file, no transaction, no order of
// keys. docs/format/index_format.md draws them.
//
// A leaf holds a window of used slots that can grow at both ends. An internal page holds n keys and
// n + 1 children; key i is the largest entry below child i. Slots count from the start of the page,
// not of the window. Pages given here have passed `Valid`.

inline constexpr uint32_t kIndexSignature = BlockSignature("NXIH");

enum class IndexPageType : uint8_t { kCounters = 0, kInternal = 1, kLeaf = 2 };

// Where the fields of a page stand, behind the header that every block has.
namespace index_page {
inline constexpr size_t kChangeCounter = 16;
inline constexpr size_t kPrevPage = 24;
inline constexpr size_t kNextPage = 28;
inline constexpr size_t kFirstItem = 32;
inline constexpr size_t kKeyCount = 34;
inline constexpr size_t kType = 36;
inline constexpr size_t kIndexNumber = 37;
inline constexpr size_t kBody = 40;

inline uint64_t ChangeCounter(const std::byte* page) {
  return Load<uint64_t>(page + kChangeCounter);
}
// The upper half of the change counter. It never changes while the page exists, and differs from
// that of any page of another index that has had the same block.
inline uint32_t Mark(const std::byte* page) {
  return static_cast<uint32_t>(ChangeCounter(page) >> 32);
}
inline TnxBlockNumber PrevPage(const std::byte* page) { return Load<uint32_t>(page + kPrevPage); }
inline TnxBlockNumber NextPage(const std::byte* page) { return Load<uint32_t>(page + kNextPage); }
inline uint32_t FirstItem(const std::byte* page) { return Load<uint16_t>(page + kFirstItem); }
inline uint32_t KeyCount(const std::byte* page) { return Load<uint16_t>(page + kKeyCount); }
// The slot behind the last used one.
inline uint32_t EndItem(const std::byte* page) { return FirstItem(page) + KeyCount(page); }
inline IndexPageType Type(const std::byte* page) { return Load<IndexPageType>(page + kType); }

inline void SetWindow(std::byte* page, uint32_t first, uint32_t count) {
  Store<uint16_t>(page + kFirstItem, static_cast<uint16_t>(first));
  Store<uint16_t>(page + kKeyCount, static_cast<uint16_t>(count));
}
}  // namespace index_page

// The counters of up to 256 indices of a file stand together in a block of their own, which has the
// signature of an index page and the type kCounters.
namespace index_counters {
inline constexpr uint32_t kCapacity = 256;
inline constexpr size_t kKeyLengths = index_page::kBody;
inline constexpr size_t kKeyCounts = kKeyLengths + kCapacity * sizeof(uint16_t);
inline constexpr size_t kRoots = kKeyCounts + kCapacity * sizeof(uint32_t);
inline constexpr size_t kPageCounts = kRoots + kCapacity * sizeof(uint32_t);

// `array` is one of the last three.
inline uint32_t Get(const std::byte* block, size_t array, uint32_t index) {
  return Load<uint32_t>(block + array + index * sizeof(uint32_t));
}
inline void Set(std::byte* block, size_t array, uint32_t index, uint32_t value) {
  Store<uint32_t>(block + array + index * sizeof(uint32_t), value);
}
inline uint32_t KeyLength(const std::byte* block, uint32_t index) {
  return Load<uint16_t>(block + kKeyLengths + index * sizeof(uint16_t));
}
inline void SetKeyLength(std::byte* block, uint32_t index, uint32_t length) {
  Store<uint16_t>(block + kKeyLengths + index * sizeof(uint16_t), static_cast<uint16_t>(length));
}

// Of a new block: no index has a page.
void Initialize(std::byte* block);
// Removes the counters of an index. Those of all later indices move down by one place.
void Remove(std::byte* block, uint32_t index);
}  // namespace index_counters

// The sizes that all pages of one index share.
struct IndexPageLayout {
  // `key_size` as the dictionary gives it. `keys_are_refs`: the key is itself the record's number,
  // which then isn't stored again behind it.
  IndexPageLayout(uint64_t key_size, bool keys_are_refs, bool duplicates, uint32_t usable_size);

  // The least usable size of a block that can hold such an index.
  static uint64_t SmallestBlock(uint64_t key_size, bool keys_are_refs, bool duplicates);

  [[nodiscard]] bool Valid(const std::byte* page) const {
    switch (index_page::Type(page)) {
      case IndexPageType::kLeaf:
        return index_page::EndItem(page) <= max_leaf_keys;
      case IndexPageType::kInternal:
        return index_page::EndItem(page) <= max_node_keys;
      default:
        return false;
    }
  }

  template <typename Byte>
  Byte* Entry(Byte* leaf, uint32_t slot) const {
    return leaf + index_page::kBody + size_t{slot} * entry_size;
  }
  template <typename Byte>
  Byte* Separator(Byte* node, uint32_t index) const {
    return Child(node, index) + sizeof(TnxBlockNumber);
  }
  template <typename Byte>
  Byte* Child(Byte* node, uint32_t index) const {
    return node + index_page::kBody + size_t{index} * (separator_size + sizeof(TnxBlockNumber));
  }
  [[nodiscard]] TnxBlockNumber ChildNumber(const std::byte* node, uint32_t index) const {
    return Load<TnxBlockNumber>(Child(node, index));
  }
  // The record's number in a leaf's entry, and in a separator that carries one.
  [[nodiscard]] RefNr Ref(const std::byte* entry) const { return Load<RefNr>(entry + ref_offset); }

  uint32_t key_size;        // as stored: above 32 bytes rounded up to a multiple of 4
  uint32_t ref_offset;      // of the record's number in an entry: 0 where it is the key
  uint32_t entry_size;      // of a leaf: the key with the record's number
  uint32_t separator_size;  // the part of an entry that makes it unique
  uint32_t max_leaf_keys;
  uint32_t max_node_keys;
};

// The keys of a page that is filled in one go: four fifths, but more than half and not all.
constexpr uint32_t WellFilled(uint32_t max_keys) {
  return std::clamp(max_keys * 4 / 5, max_keys / 2 + 1, max_keys - 1);
}

// Leaves.

// Makes room for more entries before the slot, or behind the last one, and returns the slot where
// the first is to be written. The leaf has that room.
uint32_t OpenLeafSlot(const IndexPageLayout& layout, std::byte* leaf, uint32_t slot,
                      uint32_t more = 1);
void RemoveFromLeaf(const IndexPageLayout& layout, std::byte* leaf, uint32_t slot);

struct LeafPlace {
  bool in_right;
  uint32_t slot;
};
// Moves the upper half of a full leaf into an empty one. Returns where an entry that was to be
// inserted at the slot has its place now.
LeafPlace SplitLeaf(const IndexPageLayout& layout, std::byte* left, std::byte* right,
                    uint32_t slot);

// Shares the entries of a leaf, with more of them before the slot, evenly with an empty one.
void SplitLeafWith(const IndexPageLayout& layout, std::byte* left, std::byte* right, uint32_t slot,
                   Bytes more);

// These move entries between neighbours that have room for them.
void MergeLeaves(const IndexPageLayout& layout, std::byte* left, const std::byte* right);
void MoveToLeftLeaf(const IndexPageLayout& layout, std::byte* left, std::byte* right,
                    uint32_t count);
void MoveToRightLeaf(const IndexPageLayout& layout, std::byte* left, std::byte* right,
                     uint32_t count);

// Internal pages.

// Inserts a child to the right of child `index`, and the key between the two. The page isn't full.
void InsertIntoNode(const IndexPageLayout& layout, std::byte* node, uint32_t index,
                    const std::byte* separator, TnxBlockNumber right_child);
// Like InsertIntoNode for a full page, whose upper half moves into an empty one. `separator` then
// receives the key between the two pages.
void SplitNode(const IndexPageLayout& layout, std::byte* left, std::byte* right, uint32_t index,
               std::byte* separator, TnxBlockNumber right_child);
// Drops key `index` and the child behind it.
void RemoveFromNode(const IndexPageLayout& layout, std::byte* node, uint32_t index);

// These move keys and children between neighbours, by way of the key that separates the two pages
// in their parent.
void RotateToLeftNode(const IndexPageLayout& layout, std::byte* left, std::byte* right,
                      std::byte* separator);
void RotateToRightNode(const IndexPageLayout& layout, std::byte* left, std::byte* right,
                       std::byte* separator);
void MergeNodes(const IndexPageLayout& layout, std::byte* left, const std::byte* right,
                const std::byte* separator);

}  // namespace nx
