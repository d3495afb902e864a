#pragma once

#include <cstdint>

#include "engine/storage/disk/block_types.h"

namespace nx {

class TnxBaseFile;
class TnxBaseTransaction;

// Which blocks of a file are free.
//
// Format 2 lists up to 20 of them in block 0 and the others in free-block map blocks, which are
// free themselves once they are empty:
//
//    0  16  block header, "FBMH"
//   16   4  next map block, or kNoBlock
//   20   4  capacity, (U - 28) / 4
//   24   4  number of entries
//   28      numbers of free blocks
//
// Format 1 chains them: "DEAD" and, at 16, the next free block. What a list on the disk says is
// believed only where the blocks agree; else kCorruptHeader or kCorruptFile is thrown.

// A block for the owner: the one freed last, or a new one at the end of the file. All zero but for
// its number and owner. Throws kTableFull.
TnxBlockNumber GetNewBlock(TnxBaseFile& file, TnxBaseTransaction& transaction, int32_t owner);
void DeleteBlock(TnxBaseFile& file, TnxBaseTransaction& transaction, TnxBlockNumber number);

}  // namespace nx
