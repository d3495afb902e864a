#pragma once

#include <cstdint>
#include <vector>

#include "engine/storage/index/index_tree.h"

namespace nx {

// Makes the pages of an empty tree from its entries in their order.
//
// Pages become four fifths full and all about equally so; the entries of a leaf stand in its
// middle. Later insertions seldom have to split one.
class IndexTreeBuilder {
 public:
  IndexTreeBuilder(TnxBaseTransaction& transaction, IndexTree& tree, uint64_t count);

  // False when the index can't hold both this entry and the one before it.
  [[nodiscard]] bool Add(const std::byte* entry);
  // Called when as many entries were added as the constructor was told.
  void Finish();

 private:
  // Pages of one level, the last of which is open.
  struct Level {
    double planned_keys = 0;  // in a page
    TnxBlockNumber page = kNoBlock;
    uint64_t pages = 0;
    uint64_t keys = 0;

    [[nodiscard]] double KeysPerPage() const {
      return static_cast<double>(keys) / static_cast<double>(pages);
    }
  };

  void AddLeaf();
  void AddAbove(size_t level, TnxBlockNumber left, TnxBlockNumber right,
                const std::byte* separator);

  TnxBaseTransaction& transaction_;
  IndexTree& tree_;
  BlockScope scope_;
  const uint32_t leaf_target_;
  const uint32_t node_target_;
  Level leaves_;
  std::vector<Level> nodes_;  // the lowest level first
  std::byte* leaf_ = nullptr;
};

}  // namespace nx
