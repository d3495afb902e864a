/*
 * Edits the raw bytes of B*-tree pages: it opens and closes gaps, splits full pages and evens out
 * or merges neighbours. A leaf's entries form one contiguous window with free slots at either end,
 * while an internal page is packed from slot 0 as child, key, child. Addresses in both come from
 * an IndexPageLayout, and byte ranges from the first slot and count stored in the page, so the
 * order of copying and SetWindow matters. Nothing here checks for room or for a valid slot;
 * callers compare counts with the layout's maxima first. Separators pass to and from the parent
 * through the caller's buffer.
 */
#include "engine/storage/index/index_page.h"

#include <algorithm>
#include <cstring>
#include <vector>

namespace nx {

using namespace index_page;

namespace {

// Keys up to 32 bytes keep their size, longer ones round up to a multiple of 4: 10 stays 10, 33
// becomes 36.
constexpr uint64_t StoredKeySize(uint64_t key_size) {
  return key_size > 32 ? (key_size + 3) / 4 * 4 : key_size;
}

// Moves the window so that it starts at another slot.
void MoveWindow(const IndexPageLayout& layout, std::byte* leaf, uint32_t first) {
  // Old and new window can overlap, hence memmove. It must run before SetWindow, which overwrites
  // the first slot that the source address is read from.
  std::memmove(layout.Entry(leaf, first), layout.Entry(leaf, FirstItem(leaf)),
               size_t{KeyCount(leaf)} * layout.entry_size);
  SetWindow(leaf, first, KeyCount(leaf));
}

// Copies the first entries of the right leaf behind those of the left one.
void Append(const IndexPageLayout& layout, std::byte* left, const std::byte* right,
            uint32_t count) {
  const uint32_t held = KeyCount(left);
  // Without enough free slots behind the window, it moves so that the free space left after the
  // append is split between both ends. With 8 slots, 2 held at slot 6 and 2 to come, it starts at
  // (8 - 2 - 2) / 2 = 2. Both counts together must fit the leaf, or the unsigned subtraction
  // wraps.
  if (EndItem(left) + count > layout.max_leaf_keys)
    MoveWindow(layout, left, (layout.max_leaf_keys - held - count) / 2);
  std::memcpy(layout.Entry(left, EndItem(left)), layout.Entry(right, FirstItem(right)),
              size_t{count} * layout.entry_size);
  SetWindow(left, FirstItem(left), held + count);
}

// Everything from child `from` on, with the keys between the children.
size_t TailSize(const IndexPageLayout& layout, const std::byte* node, uint32_t from) {
  // The separator position behind the last key is also the end of the last child, so it marks the
  // end of the used bytes.
  return layout.Separator(node, KeyCount(node)) - layout.Child(node, from);
}

}  // namespace

// The members are initialized in the order of their declaration, and each size builds on earlier
// ones. An internal page has one child more than keys, so that child is taken off before dividing
// by the size of a pair.
IndexPageLayout::IndexPageLayout(uint64_t size, bool keys_are_refs, bool duplicates,
                                 uint32_t usable_size)
    : key_size(static_cast<uint32_t>(StoredKeySize(size))),
      ref_offset(keys_are_refs ? 0 : key_size),
      entry_size(ref_offset + sizeof(RefNr)),
      separator_size(duplicates ? entry_size : key_size),
      max_leaf_keys((usable_size - kBody) / entry_size),
      max_node_keys((usable_size - kBody - sizeof(TnxBlockNumber)) /
                    (separator_size + sizeof(TnxBlockNumber))) {}

// Leaves room for four keys with five children and for three leaf entries. Either can decide: a
// unique 1-byte key with a separate record number needs max(24, 27) bytes behind the header, a
// repeating one max(56, 27). The sums are 64 bits wide, so a large key size isn't cut off before
// the caller can compare.
uint64_t IndexPageLayout::SmallestBlock(uint64_t size, bool keys_are_refs, bool duplicates) {
  const uint64_t entry = StoredKeySize(size) + (keys_are_refs ? 0 : sizeof(RefNr));
  const uint64_t separator = duplicates ? entry : StoredKeySize(size);
  const uint64_t child = sizeof(TnxBlockNumber);
  return kBody + std::max(child + 4 * (separator + child), 3 * entry);
}

// The window grows by `more` at one end or is centred anew, and the entries before and behind the
// slot move separately to leave the gap. In "....abcd", opening slot 7 finds no room behind d: the
// window goes to (8 - 4 - 1) / 2 = 1, the gap to slot 4, giving ".abc_d..". The new entries' bytes
// are left for the caller to write, though the window already counts them.
uint32_t OpenLeafSlot(const IndexPageLayout& layout, std::byte* leaf, uint32_t slot,
                      uint32_t more) {
  const uint32_t first = FirstItem(leaf);
  const uint32_t count = KeyCount(leaf);
  const uint32_t centred = (layout.max_leaf_keys - count - more) / 2;
  // The shorter half moves, towards the end of the page that it touches; where that is reached, the
  // window returns to the middle.
  uint32_t new_first;
  if (slot <= first + count / 2) {
    new_first = first >= more ? first - more : centred;
  } else {
    new_first = first + count + more <= layout.max_leaf_keys ? first : centred;
  }
  const uint32_t new_slot = new_first + (slot - first);
  const auto move = [&](uint32_t begin, uint32_t end, uint32_t to) {
    if (to == begin) return;
    std::memmove(layout.Entry(leaf, to), layout.Entry(leaf, begin),
                 size_t{end - begin} * layout.entry_size);
  };
  // The part that moves away from the other goes first. When the window shifts down, the rear part
  // may land on slots the front part still occupies; when it shifts up, the front part may land on
  // those of the rear.
  if (new_first < first) move(first, slot, new_first);
  move(slot, first + count, new_slot + more);
  if (new_first > first) move(first, slot, new_first);
  SetWindow(leaf, new_first, count + more);
  return new_slot;
}

void RemoveFromLeaf(const IndexPageLayout& layout, std::byte* leaf, uint32_t slot) {
  const uint32_t first = FirstItem(leaf);
  const uint32_t count = KeyCount(leaf);
  // The shorter side closes the gap. If the front moves up, the window starts one slot later;
  // otherwise its start stays. The last entry of a leaf takes the second branch and leaves a count
  // of 0.
  if (slot < first + count / 2) {
    std::memmove(layout.Entry(leaf, first + 1), layout.Entry(leaf, first),
                 size_t{slot - first} * layout.entry_size);
    SetWindow(leaf, first + 1, count - 1);
  } else {
    std::memmove(layout.Entry(leaf, slot), layout.Entry(leaf, slot + 1),
                 size_t{first + count - slot - 1} * layout.entry_size);
    SetWindow(leaf, first, count - 1);
  }
}

LeafPlace SplitLeaf(const IndexPageLayout& layout, std::byte* left, std::byte* right,
                    uint32_t slot) {
  const uint32_t max = layout.max_leaf_keys;  // a full leaf's window starts at slot 0
  uint32_t kept = max / 2;
  // With an odd maximum, the side that won't receive the new entry gets the larger half, so both
  // are equal after the insertion. Of 7 entries, slot 3 leaves 3 on the left and slot 4 leaves 4.
  if (max % 2 != 0 && slot > kept) ++kept;
  const uint32_t moved = max - kept;
  // The right leaf has `kept` free slots; half of them go in front of its window.
  const uint32_t right_first = kept / 2;
  std::memcpy(layout.Entry(right, right_first), layout.Entry(left, kept),
              size_t{moved} * layout.entry_size);
  SetWindow(left, 0, kept);
  SetWindow(right, right_first, moved);
  // A slot exactly on the border fits either page. It goes to the left one only if that holds
  // fewer entries.
  const bool in_right = slot > kept || (slot == kept && kept >= moved);
  return {in_right, in_right ? right_first + slot - kept : slot};
}

void SplitLeafWith(const IndexPageLayout& layout, std::byte* left, std::byte* right, uint32_t slot,
                   Bytes more) {
  // The merged sequence is built aside, because filling the left leaf overwrites entries that are
  // still needed.
  std::vector<std::byte> all;
  all.reserve(size_t{KeyCount(left)} * layout.entry_size + more.size());
  all.insert(all.end(), layout.Entry(left, FirstItem(left)), layout.Entry(left, slot));
  all.insert(all.end(), more.begin(), more.end());
  all.insert(all.end(), layout.Entry(left, slot), layout.Entry(left, EndItem(left)));
  const auto fill = [&](std::byte* leaf, Bytes entries) {
    const auto count = static_cast<uint32_t>(entries.size() / layout.entry_size);
    SetWindow(leaf, (layout.max_leaf_keys - count) / 2, count);
    std::ranges::copy(entries, layout.Entry(leaf, FirstItem(leaf)));
  };
  // A byte count, rounded down to whole entries: of 7 entries 3 go left and 4 right. Each part
  // must fit a leaf.
  const size_t half = all.size() / layout.entry_size / 2 * layout.entry_size;
  fill(left, Bytes(all).first(half));
  fill(right, Bytes(all).subspan(half));
}

void MergeLeaves(const IndexPageLayout& layout, std::byte* left, const std::byte* right) {
  Append(layout, left, right, KeyCount(right));
}

void MoveToLeftLeaf(const IndexPageLayout& layout, std::byte* left, std::byte* right,
                    uint32_t count) {
  Append(layout, left, right, count);
  // The entries given away are dropped by advancing the window; no bytes move.
  SetWindow(right, FirstItem(right) + count, KeyCount(right) - count);
}

void MoveToRightLeaf(const IndexPageLayout& layout, std::byte* left, std::byte* right,
                     uint32_t count) {
  // The moved entries go directly in front of the window, which needs `count` free slots there. A
  // window at slot 1 that receives 2 entries first moves to slot 2.
  if (FirstItem(right) < count) MoveWindow(layout, right, count);
  const uint32_t first = FirstItem(right) - count;
  std::memcpy(layout.Entry(right, first), layout.Entry(left, EndItem(left) - count),
              size_t{count} * layout.entry_size);
  SetWindow(right, first, KeyCount(right) + count);
  SetWindow(left, FirstItem(left), KeyCount(left) - count);
}

void InsertIntoNode(const IndexPageLayout& layout, std::byte* node, uint32_t index,
                    const std::byte* separator, TnxBlockNumber right_child) {
  // Shifts the keys from `index` on, each with the child to its right. Behind the last key, the
  // range is empty.
  std::memmove(layout.Separator(node, index + 1), layout.Separator(node, index),
               layout.Separator(node, KeyCount(node)) - layout.Separator(node, index));
  std::memcpy(layout.Separator(node, index), separator, layout.separator_size);
  Store<TnxBlockNumber>(layout.Child(node, index + 1), right_child);
  SetWindow(node, 0, KeyCount(node) + 1);
}

void SplitNode(const IndexPageLayout& layout, std::byte* left, std::byte* right, uint32_t index,
               std::byte* separator, TnxBlockNumber right_child) {
  const uint32_t count = KeyCount(left);
  const uint32_t kept = count / 2;
  if (index == kept) {
    // The new key itself goes up, between the child that stays and the new one.
    std::memcpy(layout.Separator(right, 0), layout.Separator(left, kept),
                layout.Separator(left, count) - layout.Separator(left, kept));
    // The new child becomes the leftmost of the right page, so no key of either page has to rise.
    Store<TnxBlockNumber>(layout.Child(right, 0), right_child);
    SetWindow(left, 0, kept);
    SetWindow(right, 0, count - kept);
    return;
  }
  // Picks the rising key so that the sizes don't depend on the side of the insertion: of 5 keys,
  // key 1 or key 2 rises, and the pages end with 2 and 3.
  const uint32_t rising = index < kept ? kept - 1 : kept;
  // Kept aside because an insertion on the left overwrites its place, while `separator` still
  // holds the new key until that is inserted.
  const std::vector<std::byte> rising_key(layout.Separator(left, rising),
                                          layout.Separator(left, rising) + layout.separator_size);
  std::memcpy(layout.Child(right, 0), layout.Child(left, rising + 1),
              TailSize(layout, left, rising + 1));
  SetWindow(left, 0, rising);
  SetWindow(right, 0, count - rising - 1);
  if (index < kept) {
    InsertIntoNode(layout, left, index, separator, right_child);
  } else {
    InsertIntoNode(layout, right, index - rising - 1, separator, right_child);
  }
  std::ranges::copy(rising_key, separator);
}

void RemoveFromNode(const IndexPageLayout& layout, std::byte* node, uint32_t index) {
  std::memmove(layout.Separator(node, index), layout.Separator(node, index + 1),
               layout.Separator(node, KeyCount(node)) - layout.Separator(node, index + 1));
  SetWindow(node, 0, KeyCount(node) - 1);
}

void RotateToLeftNode(const IndexPageLayout& layout, std::byte* left, std::byte* right,
                      std::byte* separator) {
  // The parent's key comes down with the right page's first child. Only then may `separator` take
  // the right page's first key, which goes up.
  InsertIntoNode(layout, left, KeyCount(left), separator, layout.ChildNumber(right, 0));
  std::memcpy(separator, layout.Separator(right, 0), layout.separator_size);
  std::memmove(layout.Child(right, 0), layout.Child(right, 1), TailSize(layout, right, 1));
  SetWindow(right, 0, KeyCount(right) - 1);
}

void RotateToRightNode(const IndexPageLayout& layout, std::byte* left, std::byte* right,
                       std::byte* separator) {
  // The left page must have a key to give. Its last child moves over, the old separator goes
  // behind it, and its last key rises.
  const uint32_t last = KeyCount(left) - 1;
  std::memmove(layout.Child(right, 1), layout.Child(right, 0), TailSize(layout, right, 0));
  std::memcpy(layout.Separator(right, 0), separator, layout.separator_size);
  Store<TnxBlockNumber>(layout.Child(right, 0), layout.ChildNumber(left, last + 1));
  SetWindow(right, 0, KeyCount(right) + 1);
  std::memcpy(separator, layout.Separator(left, last), layout.separator_size);
  SetWindow(left, 0, last);
}

void MergeNodes(const IndexPageLayout& layout, std::byte* left, const std::byte* right,
                const std::byte* separator) {
  const uint32_t count = KeyCount(left);
  std::memcpy(layout.Separator(left, count), separator, layout.separator_size);
  std::memcpy(layout.Child(left, count + 1), layout.Child(right, 0), TailSize(layout, right, 0));
  // The separator comes down between the two pages, so the sum of both counts plus one must fit.
  SetWindow(left, 0, count + 1 + KeyCount(right));
}

namespace index_counters {

void Initialize(std::byte* block) {
  // A root with all bits set stands for no page; Remove leaves the same value in the place it
  // frees. Only the roots are written here.
  std::memset(block + kRoots, 0xFF, kCapacity * sizeof(TnxBlockNumber));
}

void Remove(std::byte* block, uint32_t index) {
  // Closes the gap in one array and resets its last place. For index 255 nothing moves and only
  // the reset remains. The four arrays must shift alike, since one index number addresses them
  // all.
  const auto close_gap = [&](size_t array, size_t size, int empty) {
    std::byte* gap = block + array + index * size;
    std::byte* last = block + array + (kCapacity - 1) * size;
    std::memmove(gap, gap + size, static_cast<size_t>(last - gap));
    std::memset(last, empty, size);
  };
  close_gap(kKeyLengths, sizeof(uint16_t), 0);
  close_gap(kKeyCounts, sizeof(uint32_t), 0);
  close_gap(kRoots, sizeof(TnxBlockNumber), 0xFF);
  close_gap(kPageCounts, sizeof(uint32_t), 0);
}

}  // namespace index_counters

}  // namespace nx
