#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "engine/sql/plan/access/row_filter.h"
#include "engine/sql/plan/access/row_range.h"
#include "engine/sql/plan/join/buffered_rows.h"

namespace nx {

// Lets a large inner table and the few rows outside it change places, if the order of the rows
// doesn't matter.
//
// It gathers the outer rows first, and doesn't look for their partners yet. Then it knows how much
// of the table the searches would read. If that is a lot, it reads the table once, as it is stored,
// and finds the outer rows for each of its rows by a hash table.
class DeferredJoin {
 public:
  // For an inner join by one term; the key is made of some of its factors. `same_range` means that
  // the table's range doesn't depend on the outer rows. Returns null unless the key comes from a
  // single outer table. The range must outlive the result.
  static std::unique_ptr<DeferredJoin> Plan(TnxSqlContext& context, TnxSqlRowRange& range,
                                            bool same_range, const Factors& factors,
                                            const JoinKey& key);
  DeferredJoin(TnxSqlContext& context, TnxSqlRowRange& range, bool same_range,
               const Factors& factors, const JoinKey& key);

  // Takes the rows. Takes none and returns false when they become too many for the memory, or too
  // many in comparison with the table.
  [[nodiscard]] bool Gather(const PlanRun& run, const RowBatch& outer, RowSet rows);
  // Joins the gathered rows, and forgets them. If one scan of the table costs less than a search
  // for each row, `next` gets the combinations. Otherwise `search` gets the gathered rows and joins
  // them itself. Returns false when the one that was called has enough.
  //
  // `keeps` means that `search` reads the table into memory once it gets many rows. If
  // Gather has refused rows as too many, the table will be kept for these anyway. So `search` then
  // gets the gathered rows too.
  bool Finish(PlanRun& run, bool keeps, RowSink search, RowSink next);
  void Forget();
  // How many rows are gathered.
  [[nodiscard]] uint32_t Count() const { return gathered_ ? gathered_->Count() : 0; }

 private:
  bool IsScanCheaper(PlanRun& run);
  double CostOfPairs();
  bool ScanAndProbe(PlanRun& run, RowSink next);

  TnxSqlRowRange& range_;
  const bool same_range_;
  bool narrower_search_;  // the range uses more than the key
  JoinKey key_;           // as the outer table sees it
  // Factors that can't fail are tested first, and all others only for rows that a search would
  // find.
  RowFilter before_probe_;
  RowFilter after_probe_;

  std::optional<BufferedRows> gathered_;
  uint32_t table_rows_ = 0;
  bool outgrown_ = false;  // Gather has refused rows, as too many for this table
};

}  // namespace nx
