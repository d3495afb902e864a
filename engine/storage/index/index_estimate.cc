#include "engine/storage/index/index_estimate.h"

#include <algorithm>
#include <cmath>
#include <vector>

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

// The passages on the way to a place, from the leaf up to the root.
std::vector<Passage> WayTo(const IndexTree& tree, const TnxBaseTransaction* transaction,
                           IndexPlace place) {
  const std::byte* entry = tree.Layout().Entry(tree.ReadPage(transaction, place.page), place.slot);
  IndexTree::Way way;
  const IndexWalk leaf =
      tree.Descend(transaction, {.key = entry, .ref = tree.Layout().Ref(entry)}, &way);
  std::vector<Passage> passages = {
      {leaf.LeafNumber(), 1.0 * leaf.LeftInLeaf(kToStart), 1.0 * leaf.LeftInLeaf(kToEnd)}};
  while (way.depth > 0) {
    const IndexTree::Way::Step& step = way.steps[--way.depth];
    const std::byte* page = tree.ReadPage(transaction, step.page);
    passages.push_back(
        {step.page, 1.0 * step.child - FirstItem(page), 1.0 * EndItem(page) - step.child});
  }
  return passages;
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
                         IndexPlace first, IndexPlace last) {
  const std::vector<Passage> from = WayTo(tree, transaction, first);
  const std::vector<Passage> to = WayTo(tree, transaction, last);
  const auto depth = static_cast<uint32_t>(from.size() - 1);
  if (from.size() != to.size() || depth == 0) return 0;

  const IndexPageLayout& layout = tree.Layout();
  const double keys = tree.Counter(transaction, index_counters::kKeyCounts);
  const double fill =
      AverageFill(layout, depth, keys, tree.Counter(transaction, index_counters::kPageCounts),
                  from.back().before + 1 + from.back().behind);
  double inside = 0;
  double outside = 0;
  double weight = 1;
  for (uint32_t level = 0; level <= depth; ++level) {
    const Passage& left = from[level];
    const Passage& right = to[level];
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
