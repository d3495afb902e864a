#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "engine/sql/plan/access/change_watch.h"
#include "engine/sql/plan/access/row_filter.h"
#include "engine/sql/plan/access/row_range.h"
#include "engine/sql/plan/join/buffered_rows.h"
#include "engine/sql/plan/join/combinations.h"
#include "engine/sql/plan/join/equal_values.h"

namespace nx {

// Reads the table of a correlated subquery when no index has the columns that must equal values of
// the outer row, as in (SELECT ... FROM b WHERE b.v = a.v + 1).
//
// After some scans in one run of the statement it keeps the rows in memory, hashed by those
// columns. If they are too many, it gives the table a temporary index. It begins anew when
// ChangeWatch notices a change. The rows come in the order of a scan; some that the factors refuse
// may be missing.
class RepeatedScan {
 public:
  // Null unless the range stays the same in a run, and some factors have that form. They must not
  // name another table of their query.
  static std::unique_ptr<RepeatedScan> Plan(TnxSqlContext& context, const TnxSqlRowRange& range,
                                            const Factors& factors);
  explicit RepeatedScan(TnxSqlTableProxy& table);
  ~RepeatedScan() { ForgetRows(); }
  RepeatedScan(const RepeatedScan&) = delete;
  RepeatedScan& operator=(const RepeatedScan&) = delete;

  // Replaces the range's own Scan. The order of the rows is the same each time.
  bool Scan(PlanRun& run, TnxSqlRowRange& range, TnxSqlRowRange::Take take);

 private:
  using Rows = std::optional<BufferedRows>;
  enum class Stage : uint8_t { kScanning, kKept, kTooLarge, kIndexed };

  void BeginAnew();
  void ForgetRows();
  void Advance(PlanRun& run, TnxSqlRowRange& range);
  bool Keep(PlanRun& run, TnxSqlRowRange& range);
  bool Probe(PlanRun& run, TnxSqlRowRange::Take take);

  TnxSqlTableProxy& table_;
  EqualValues wanted_;
  Combinations found_;

  ChangeWatch watch_;  // for all that follows
  Stage stage_ = Stage::kScanning;
  uint64_t scans_ = 0;
  uint64_t rows_scanned_ = 0;
  uint64_t range_rows_ = 0;
  std::weak_ptr<Rows> rows_;  // the context has them until the run ends
  std::optional<TnxSqlRowRange> by_index_;
};

}  // namespace nx
