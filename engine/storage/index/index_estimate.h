#pragma once

#include <cstdint>

#include "engine/storage/index/index_tree.h"

namespace nx {

// An entry, and the way on which the search for it left the root. The search may have ended in the
// leaf beside the entry's.
struct FoundEntry {
  IndexPlace place;
  IndexTree::Way way;
};

// About how many entries lie between two that stand in different leaves. Reads only the pages on
// the ways from the root to both.
uint32_t EstimateEntries(const IndexTree& tree, const TnxBaseTransaction* transaction,
                         FoundEntry first, FoundEntry last);

}  // namespace nx
