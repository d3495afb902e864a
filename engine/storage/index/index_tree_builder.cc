#include "engine/storage/index/index_tree_builder.h"

namespace nx {

using namespace index_page;

IndexTreeBuilder::IndexTreeBuilder(TnxBaseTransaction& transaction, IndexTree& tree, uint64_t count)
    : transaction_(transaction),
      tree_(tree),
      leaf_target_(WellFilled(tree.Layout().max_leaf_keys)),
      node_target_(WellFilled(tree.Layout().max_node_keys)) {
  uint64_t pages = (count + leaf_target_ - 1) / leaf_target_;
  leaves_.planned_keys = static_cast<double>(count) / static_cast<double>(pages);
  while (pages > 1) {
    const uint64_t above = (pages + node_target_) / (node_target_ + 1);
    nodes_.push_back({static_cast<double>(pages - above) / static_cast<double>(above)});
    pages = above;
  }
}

bool IndexTreeBuilder::Add(const std::byte* entry) {
  const IndexPageLayout& layout = tree_.Layout();
  if (leaves_.keys > 0 &&
      tree_.Excludes(layout.Entry(leaf_, EndItem(leaf_) - 1), entry, layout.Ref(entry)))
    return false;
  if (leaves_.keys == 0 || KeyCount(leaf_) == leaf_target_ ||
      leaves_.KeysPerPage() >= leaves_.planned_keys)
    AddLeaf();
  std::memcpy(layout.Entry(leaf_, EndItem(leaf_)), entry, layout.entry_size);
  SetWindow(leaf_, FirstItem(leaf_), KeyCount(leaf_) + 1);
  ++leaves_.keys;
  return true;
}

void IndexTreeBuilder::AddLeaf() {
  const IndexPageLayout& layout = tree_.Layout();
  const TnxBlockNumber left = leaves_.page;
  const IndexTree::Page right = tree_.AddPage(transaction_, IndexPageType::kLeaf);
  SetWindow(right.bytes, (layout.max_leaf_keys - leaf_target_) / 2, 0);
  leaves_.page = right.number;
  ++leaves_.pages;
  if (left != kNoBlock) {
    Store<TnxBlockNumber>(leaf_ + kNextPage, right.number);
    Store<TnxBlockNumber>(right.bytes + kPrevPage, left);
    AddAbove(0, left, right.number, layout.Entry(leaf_, EndItem(leaf_) - 1));
  }
  scope_.Renew();
  leaf_ = tree_.DirtyPage(transaction_, right.number);
}

// Adds the key between two pages to the open page of the level above them. If that has enough keys,
// the key goes one level further up, and the right page begins a new page here.
void IndexTreeBuilder::AddAbove(size_t level, TnxBlockNumber left, TnxBlockNumber right,
                                const std::byte* separator) {
  const IndexPageLayout& layout = tree_.Layout();
  Level& nodes = nodes_[level];
  const bool is_first = nodes.page == kNoBlock;
  std::byte* page = is_first ? nullptr : tree_.DirtyPage(transaction_, nodes.page);
  if (is_first || KeyCount(page) == node_target_ || nodes.KeysPerPage() > nodes.planned_keys) {
    const TnxBlockNumber full = nodes.page;
    const IndexTree::Page next = tree_.AddPage(transaction_, IndexPageType::kInternal);
    Store<TnxBlockNumber>(layout.Child(next.bytes, 0), is_first ? left : right);
    nodes.page = next.number;
    ++nodes.pages;
    if (!is_first) return AddAbove(level + 1, full, next.number, separator);
    page = next.bytes;
  }
  InsertIntoNode(layout, page, KeyCount(page), separator, right);
  ++nodes.keys;
}

void IndexTreeBuilder::Finish() {
  tree_.SetCounter(transaction_, index_counters::kRoots,
                   nodes_.empty() ? leaves_.page : nodes_.back().page);
  tree_.SetCounter(transaction_, index_counters::kKeyCounts, static_cast<uint32_t>(leaves_.keys));
}

}  // namespace nx
