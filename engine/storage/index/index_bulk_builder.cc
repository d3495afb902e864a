/*
 * Gathers the keys of a table's records in one sorter per index, then hands each sorter's entries
 * in order to a tree builder. AddIndex, InsertKey for each record and Finalize must be called in
 * this order, since a record reaches only the indices that were added before it.
 */
#include "engine/storage/index/index_bulk_builder.h"

#include "engine/storage/file/buffer_manager.h"
#include "engine/storage/file/transaction.h"
#include "engine/storage/index/index_tree_builder.h"

namespace nx {

void TnxBaseBulkBuilder::AddIndex(const TnxBaseTransaction& transaction,
                                  TnxStaticKeyBstarTreeIndexEngine& index) {
  const BlockScope scope;
  const IndexTree& tree = index.Tree();
  if (tree.Counter(&transaction, index_counters::kRoots) != kNoBlock ||
      tree.Counter(&transaction, index_counters::kPageCounts) != 0 ||
      tree.Counter(&transaction, index_counters::kKeyCounts) != 0)
    throw EnxBaseException(ErrorCode::kIndexNotEmpty);
  indices_.push_back(std::make_unique<Index>(index, transaction.TransBufferManager().Cache()));
}

ErrorCode TnxBaseBulkBuilder::InsertKey(RefNr ref, const std::byte* record) {
  for (const auto& index : indices_) {
    // Add follows only when the key was built and completed with its number, so a record that the
    // index leaves out (kNotIndexed) adds nothing.
    std::byte* entry = index->sorter.Room();
    const ErrorCode built = index->engine.KeyEngine().BuildKey(record, ref, entry);
    if (built == kNotIndexed) continue;
    if (built != ErrorCode::kSuccess) return built;
    index->engine.Tree().CompleteEntry(entry, ref);
    index->sorter.Add();
  }
  return ErrorCode::kSuccess;
}

void TnxBaseBulkBuilder::Finalize(TnxBaseTransaction& transaction) {
  for (const auto& index : indices_) {
    // An index that got no keys keeps its empty tree.
    if (index->sorter.Count() == 0) continue;
    IndexTree& tree = index->engine.Tree();
    IndexTreeBuilder builder(transaction, tree, index->sorter.Count());
    TimeoutPace pace;
    index->sorter.Finish([&](const std::byte* entry) {
      pace.Step();
      // A refusal shows up only here, when the sorted entries arrive, and the first one ends the
      // build.
      if (builder.Add(entry)) return;
      throw EnxBaseException(index->engine.GetKeyError(TnxKeyErrorType::etBulkCreate, entry,
                                                       tree.Layout().Ref(entry)));
    });
    builder.Finish();
  }
}

}  // namespace nx
