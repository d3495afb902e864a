#pragma once

#include <cstdint>

#include "engine/storage/index/index_tree.h"

namespace nx {

// About how many entries lie between two that stand in different leaves. Reads only the pages on
// the ways from the root to both.
uint32_t EstimateEntries(const IndexTree& tree, const TnxBaseTransaction* transaction,
                         IndexPlace first, IndexPlace last);

}  // namespace nx
