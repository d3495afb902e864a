#pragma once

#include <cstddef>
#include <cstdint>

#include "engine/storage/index/index_tree.h"

namespace nx {

// For parameters called `forward`: towards the end of the index, or its start.
inline constexpr bool kToEnd = true;
inline constexpr bool kToStart = false;

// Goes through the entries of an index in their order. Stands between two entries, or nowhere in an
// empty index. Lives within one BlockScope and while the index doesn't change.
class IndexWalk {
 public:
  explicit IndexWalk(const IndexTree& tree, const TnxBaseTransaction* transaction)
      : tree_(&tree), transaction_(transaction) {}
  // Before the slot.
  IndexWalk(const IndexTree& tree, const TnxBaseTransaction* transaction, TnxBlockNumber number,
            const std::byte* leaf, uint32_t slot)
      : tree_(&tree),
        transaction_(transaction),
        start_(number),
        number_(number),
        leaf_(leaf),
        slot_(slot) {}

  // Steps over the next entry and returns it; null when there is none.
  const std::byte* Next() {
    if (!ToEntries(kToEnd)) return nullptr;
    entry_slot_ = slot_++;
    return Entry();
  }
  const std::byte* Prev() {
    if (!ToEntries(kToStart)) return nullptr;
    entry_slot_ = --slot_;
    return Entry();
  }
  const std::byte* Step(bool forward) { return forward ? Next() : Prev(); }

  // The entry that was stepped over last.
  [[nodiscard]] const std::byte* Entry() const { return tree_->Layout().Entry(leaf_, entry_slot_); }
  [[nodiscard]] IndexPlace EntryPlace() const { return {number_, entry_slot_}; }

  // The leaf in which the walk stands, and the slot behind it; no leaf in an empty index.
  [[nodiscard]] TnxBlockNumber LeafNumber() const { return number_; }
  [[nodiscard]] const std::byte* Leaf() const { return leaf_; }
  [[nodiscard]] uint32_t Slot() const { return slot_; }

  // The entries that the leaf still has in a direction: their number, the one at an index from 0,
  // and a step over several.
  [[nodiscard]] uint32_t LeftInLeaf(bool forward) const {
    return forward ? index_page::EndItem(leaf_) - slot_ : slot_ - index_page::FirstItem(leaf_);
  }
  [[nodiscard]] const std::byte* Ahead(uint32_t index, bool forward) const {
    return tree_->Layout().Entry(leaf_, forward ? slot_ + index : slot_ - 1 - index);
  }
  void Skip(uint32_t count, bool forward) { forward ? slot_ += count : slot_ -= count; }

  // Steps to the neighbouring leaf and renews the given scope in between. Returns false and stays
  // when there is none.
  bool ToLeaf(bool forward, BlockScope* renewed = nullptr);
  // Steps to the next leaf that has entries, unless this one has some left. False when there is
  // none.
  bool ToEntries(bool forward) {
    if (leaf_ == nullptr) return false;
    while (LeftInLeaf(forward) == 0)
      if (!ToLeaf(forward)) return false;
    return true;
  }

 private:
  const IndexTree* tree_;
  const TnxBaseTransaction* transaction_;
  TnxBlockNumber start_ = kNoBlock;  // the first leaf: meeting it again means that leaves go round
  TnxBlockNumber number_ = kNoBlock;
  const std::byte* leaf_ = nullptr;
  uint32_t slot_ = 0;
  uint32_t entry_slot_ = 0;
};

}  // namespace nx
