#pragma once

namespace nx {

class TnxBaseTableDescriptor;

// Checks every engine that the table and its nested tables name, before the table is built. Engines
// may adjust the description: raise a block size, add a heap.
void CheckValidAll(TnxBaseTableDescriptor& table);

}  // namespace nx
