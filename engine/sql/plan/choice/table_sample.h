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
  std::unordered_map<const TnxSqlFieldProxy*, double> equal_shares = {};  // that are known

  // Hands them out in batches. May leave the table on one of them.
  void ForEachBatch(TnxSqlTableProxy& table, FunctionRef<void(const RowBatch&)> take) const;
  // The probability that two rows of the table have the same value in this column; always above 0.
  double EqualShare(const TnxSqlFieldProxy& column);
};

// The samples for one choice of a plan. Each table is read once, when it is first asked for.
class SampledTables {
 public:
  // Leaves the table as it was.
  SampledRows& Of(TnxSqlTableProxy& table);

 private:
  std::unordered_map<const TnxSqlTableProxy*, SampledRows> tables_;
};

// The share of a table's rows that pass the terms, as some hundred rows tell; always above 0. The
// terms name no other table. Only those of their factors are tried that can't fail and cost little.
double PassingShare(PlanRun& run, TnxSqlTableProxy& table, const SampledRows& rows,
                    const std::vector<Factors>& terms);

}  // namespace nx
