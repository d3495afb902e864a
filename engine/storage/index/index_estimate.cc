#include "engine/storage/index/index_estimate.h"

#include <algorithm>
#include <cmath>

#include "engine/storage/index/index_walk.h"

namespace nx {
namespace {

using namespace index_page;

// A page on the way from the root to an entry: how many of its entries or children lie on either
// side of the way.
struct Passage {
  TnxBlockNumber page;
  double before;
  double behind;
};

// Corrects the way if it leads to another leaf than the entry's.
void LeadToLeafOf(FoundEntry& entry, const IndexTree& tree, const TnxBaseTransaction* transaction) {
  IndexTree::Way& way = entry.way;
  if (way.depth == 0) return;
  const IndexTree::Way::Step& above = way.steps[way.depth - 1];
  const std::byte* parent = tree.ReadPage(transaction, above.page);
  if (tree.Layout().ChildNumber(parent, above.child) == entry.place.page) return;
  const std::byte* leaf = tree.ReadPage(transaction, entry.place.page);
  const std::byte* key = tree.Layout().Entry(leaf, entry.place.slot);
  way.depth = 0;
  (void)tree.At(transaction, {.key = key, .ref = tree.Layout().Ref(key)}, &way);
}

// Levels count from the leaf up.
Passage PassageOf(const FoundEntry& entry, uint32_t level, const IndexTree& tree,
                  const TnxBaseTransaction* transaction) {
  const auto [number, item] = level == 0 ? IndexTree::Way::Step{entry.place.page, entry.place.slot}
                                         : entry.way.steps[entry.way.depth - level];
  const std::byte* page = tree.ReadPage(transaction, number);
  return {number, 1.0 * item - FirstItem(page), 1.0 * EndItem(page) - item};
}

// How full the leaves are on average, estimated from the number of pages. Between the root's
// children and the leaves there may be levels of unknown size. Their pages are assumed to be
// equally full; the loop finds the value that gives the right number of pages in all.
double AverageFill(const IndexPageLayout& layout, uint32_t depth, double keys, double pages,
                   double root_children) {
  const double max_children = layout.max_node_keys + 1.0;
  double leaves = 0;
  double fill = 0.5;
  for (int round = 0; round < 100; ++round) {
    double level_pages = root_children;
    double above = depth == 1 ? 1 : 1 + root_children;
    for (uint32_t level = 2; level < depth; ++level) {
      level_pages *= fill * max_children;
      above += level_pages;
    }
    leaves = std::max(pages - above, 1.0);
    if (depth <= 2) break;
    const double better = std::pow(leaves / root_children, 1.0 / (depth - 1)) / max_children;
    const bool settled = std::abs(better - fill) < 0.0001;
    fill = better;
    if (settled) break;
  }
  return keys / (leaves * layout.max_leaf_keys);
}

}  // namespace

// The ways from the root to both entries divide the tree into an inner part between them and an
// outer part. Each child beside a way counts as many keys as such a child has on average. The
// result is the inner part's share of all keys.
uint32_t EstimateEntries(const IndexTree& tree, const TnxBaseTransaction* transaction,
                         FoundEntry first, FoundEntry last) {
  LeadToLeafOf(first, tree, transaction);
  LeadToLeafOf(last, tree, transaction);
  const uint32_t depth = first.way.depth;
  if (last.way.depth != depth || depth == 0) return 0;

  const IndexPageLayout& layout = tree.Layout();
  const double keys = tree.Counter(transaction, index_counters::kKeyCounts);
  const Passage root = PassageOf(first, depth, tree, transaction);
  const double fill =
      AverageFill(layout, depth, keys, tree.Counter(transaction, index_counters::kPageCounts),
                  root.before + 1 + root.behind);
  double inside = 0;
  double outside = 0;
  double weight = 1;
  for (uint32_t level = 0; level <= depth; ++level) {
    const Passage left = PassageOf(first, level, tree, transaction);
    const Passage right = PassageOf(last, level, tree, transaction);
    const double passed = level == 0 ? 0 : 1;  // the child through which a way leads
    inside += weight * (left.page == right.page ? right.before - left.before
                                                : left.behind + passed + right.before);
    outside += weight * (left.before + passed + right.behind);
    weight *= fill * (level == 0 ? layout.max_leaf_keys : layout.max_node_keys);
  }
  const double estimate = inside * keys / (inside + outside);
  return estimate > 0 ? static_cast<uint32_t>(std::min(estimate, keys)) : 0;
}

}  // namespace nx
