#pragma once

#include <cstddef>
#include <cstdint>
#include <unordered_map>
#include <vector>

#include "engine/sql/plan/access/row_filter.h"

namespace nx {

class TnxSqlFieldProxy;

// The share of rows that are taken to pass a factor which nobody has tried.
inline constexpr double kAssumedShare = 0.3;

// True if testing the factor for some rows can't fail and costs little.
bool CanBeTried(TnxSqlContext& context, TnxSqlCondFactor& factor);

// Rows from different places of a table, because what is entered in September differs from what is
// entered in June.
struct SampledRows {
  std::vector<std::byte> records;
  std::vector<RefNr> refs;
  std::vector<uint64_t> places;  // from which each of them was taken

  // Hands them out in batches. May leave the table on one of them.
  void ForEachBatch(TnxSqlTableProxy& table, FunctionRef<void(const RowBatch&)> take) const;
};

// The samples for one choice of a plan. Each table is read once, when it is first asked for.
class SampledTables {
 public:
  // Leaves the table as it was.
  const SampledRows& Of(TnxSqlTableProxy& table);

 private:
  std::unordered_map<const TnxSqlTableProxy*, SampledRows> tables_;
};

// What some hundred rows tell about all rows of a table, since no statistics are stored.
class TableSample {
 public:
  // The terms name no other table. Only those of their factors are tried that can't fail and cost
  // little. The rows must outlive the object.
  TableSample(PlanRun& run, TnxSqlTableProxy& table, const SampledRows& rows,
              const std::vector<Factors>& terms);

  // The share of all rows that pass the terms; always above 0.
  [[nodiscard]] double PassingShare() const { return passing_share_; }
  // The probability that two rows have the same value in this column of the table; always above 0.
  [[nodiscard]] double EqualShare(const TnxSqlFieldProxy& column);

 private:
  double passing_share_;
  double table_rows_;
  size_t record_length_;
  const SampledRows& rows_;
  std::unordered_map<const TnxSqlFieldProxy*, double> equal_shares_;
};

}  // namespace nx
