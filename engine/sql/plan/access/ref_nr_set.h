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
  // Keeps those that the other one contains, or those that it doesn't.
  void Filter(const TnxSqlRefNrSet& other, bool remove_contained);

  // In the order in which a search gives its rows: by their remainder of a prime, and of those with
  // the same one the latest first. Until the visitor says false. Minds the thread's deadline.
  void ForEach(FunctionRef<bool(RefNr)> visit) const;

 private:
  struct Members;
  std::unique_ptr<Members> members_;
};

}  // namespace nx
