#pragma once

#include <memory>

#include "engine/base/function_ref.h"
#include "engine/storage/disk/block_types.h"

namespace nx {

class BlockCache;

// Rows of one table, by their reference numbers, in scratch memory. Used by one thread at a time.
class TnxSqlRefNrSet {
 public:
  explicit TnxSqlRefNrSet(BlockCache& cache);
  TnxSqlRefNrSet(TnxSqlRefNrSet&&) noexcept;
  ~TnxSqlRefNrSet();

  void Add(RefNr ref);
  [[nodiscard]] bool Contains(RefNr ref) const;
  void UnionWith(const TnxSqlRefNrSet& other);
  // Keeps the rows that the other set contains or, with `remove_contained`, those that it doesn't.
  void Filter(const TnxSqlRefNrSet& other, bool remove_contained);

  // Visits the rows in the order in which a full-text search must return them: by the remainder of
  // their number, and the latest first among equal ones. Ends when the visitor returns false.
  // Checks the thread's deadline.
  void ForEach(FunctionRef<bool(RefNr)> visit) const;

 private:
  struct Members;
  std::unique_ptr<Members> members_;
};

}  // namespace nx
