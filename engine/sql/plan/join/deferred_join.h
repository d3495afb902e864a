#pragma once

#include <cstdint>
#include <deque>
#include <memory>

#include "engine/sql/plan/access/row_filter.h"
#include "engine/sql/plan/access/row_range.h"
#include "engine/sql/plan/join/buffered_rows.h"

namespace nx {

// Lets a large inner table and the few rows outside it change places, where nobody minds the order
// of the rows.
//
// It gathers the outer rows instead of looking for their partners at once. Then it knows how much
// of the table their searches would read. If that is much, it reads the table once as it is stored,
// and each of its rows finds the outer ones by a hash table.
class DeferredJoin {
 public:
  // For an inner join by one term, some of whose factors are the key. `same_range`: the table's
  // range doesn't depend on the outer rows. Null unless the key comes from one outer table. The
  // range outlives it.
  static std::unique_ptr<DeferredJoin> Plan(TnxSqlContext& context, TnxSqlRowRange& range,
                                            bool same_range, const Factors& factors,
                                            const JoinKey& key);
  DeferredJoin(TnxSqlContext& context, TnxSqlRowRange& range, bool same_range,
               const Factors& factors, const JoinKey& key);

  // False, and none is taken, when they become too many for the memory or beside the table's rows.
  [[nodiscard]] bool Gather(const RowBatch& outer, RowSet rows);
  // Gives the combinations to `next`, or else the gathered rows to `search`, which joins them as
  // planned. False when that has enough. Forgets the rows in any case. `keeps`: for many outer
  // rows, `search` keeps the table in memory. It then gets the gathered rows too if they became too
  // many.
  bool Finish(PlanRun& run, bool keeps, RowSink search, RowSink next);
  void Forget();

 private:
  bool IsScanCheaper(PlanRun& run);
  bool ShowGathered(uint32_t first, uint32_t count, RowSink take) const;
  bool ScanAndProbe(PlanRun& run, RowSink next);

  TnxSqlRowRange& range_;
  const bool same_range_;
  JoinKey key_;  // seen from the outer table
  const JoinKey no_key_;
  // What can't fail is tested first, and all else only for the rows that a search would find.
  RowFilter before_probe_;
  RowFilter after_probe_;

  std::deque<BufferedRows>
      gathered_;                   // one for each outer table, in the order of a batch's sources
  BufferedRows* keyed_ = nullptr;  // among them
  uint32_t count_ = 0;
  uint32_t table_rows_ = 0;
  bool outgrown_ = false;  // the rows became too many beside the table's
};

}  // namespace nx
