#pragma once

#include <cstdint>
#include <unordered_map>
#include <vector>

#include "engine/sql/plan/access/row_filter.h"

namespace nx {

class TnxSqlFieldProxy;

// What some hundred rows tell about all rows of a table, since no statistics are stored.
//
// The rows are taken from different places of the table, because what is entered in September
// differs from what is entered in June.
class TableSample {
 public:
  // The terms name no other table. Only those of their factors are tried that can't fail and cost
  // little. Leaves the table as it was.
  TableSample(PlanRun& run, TnxSqlTableProxy& table, const std::vector<Factors>& terms,
              const std::vector<const TnxSqlFieldProxy*>& columns);

  // The share of all rows that pass the terms; always above 0.
  [[nodiscard]] double PassingShare() const { return passing_share_; }
  // The probability that two rows have the same value in this column; always above 0.
  [[nodiscard]] double EqualShare(const TnxSqlFieldProxy& column) const {
    return equal_shares_.at(&column);
  }

 private:
  double passing_share_;
  std::unordered_map<const TnxSqlFieldProxy*, double> equal_shares_;
};

}  // namespace nx
