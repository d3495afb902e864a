#pragma once

#include <cstdint>

#include "engine/storage/disk/block_types.h"

namespace nx {

class TnxBaseTransaction;
class TnxBlockAccess;

// Where nested tables have their header blocks. The first are listed in the section "SubHeaders" of
// block 0, 253 bytes:
//
//     0      up to 31 entries: ID of the table, number of its header block (4 bytes each)
//   248   4  first overflow block, or 0
//   252   1  number of entries
//
// the others in overflow blocks:
//
//     0  16  block header, "CHOF"
//    16   4  next overflow block, or 0
//    20   2  capacity, (U - 24) / 8
//    22   2  number of entries
//    24      entries
//
// IDs ascend through the section and all overflow blocks. `main` is the access of the main table.

// kNoBlock when the table has none yet.
TnxBlockNumber FindChildHeader(const TnxBlockAccess& main, const TnxBaseTransaction* transaction,
                               int32_t id);
// Makes the header block of a table that has none yet.
TnxBlockNumber AddChildHeader(TnxBlockAccess& main, TnxBaseTransaction& transaction, int32_t id);

}  // namespace nx
