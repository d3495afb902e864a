#pragma once

#include <memory>
#include <vector>

#include "engine/storage/index/index_engine.h"
#include "engine/storage/index/index_sorter.h"

namespace nx {

// Fills empty indices: takes all records of the table in any order, sorts their keys and builds the
// trees from the leaves up. Much faster than inserting one key after the other.
//
// Lives within one transaction, whose level must be rolled back when something is thrown.
class TnxBaseBulkBuilder {
 public:
  // Before the first record. Throws kIndexNotEmpty.
  void AddIndex(const TnxBaseTransaction& transaction, TnxStaticKeyBstarTreeIndexEngine& index);

  // Returns what keeps a key from being built.
  ErrorCode InsertKey(RefNr ref, const std::byte* record);
  // Throws kKeyViolation when an index can't hold all keys.
  void Finalize(TnxBaseTransaction& transaction);

 private:
  struct Index {
    Index(TnxStaticKeyBstarTreeIndexEngine& index, BlockCache& cache)
        : engine(index), sorter(index.KeyEngine(), index.Tree().Layout(), cache) {}

    TnxStaticKeyBstarTreeIndexEngine& engine;
    IndexSorter sorter;
  };
  std::vector<std::unique_ptr<Index>> indices_;
};

}  // namespace nx
