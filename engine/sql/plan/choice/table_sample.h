#pragma once

#include <cstdint>
#include <unordered_map>
#include <vector>

#include "engine/sql/plan/access/row_filter.h"

namespace nx {

class TnxSqlFieldProxy;

// What some hundred rows of a table tell about all of them, since nothing is stored about values.
//
// They stand apart from each other, because what is entered in September differs from what is
// entered in June.
class TableSample {
 public:
  // Of the terms, which name no other table, only those factors are tried that can't fail and cost
  // little. Leaves the table as it was.
  TableSample(PlanRun& run, TnxSqlTableProxy& table, const std::vector<Factors>& terms,
              const std::vector<const TnxSqlFieldProxy*>& columns);

  // The part of all rows that passes the terms; more than 0.
  [[nodiscard]] double PassingShare() const { return passing_share_; }
  // How likely it is that two rows have the same value in one of the columns; more than 0.
  [[nodiscard]] double EqualShare(const TnxSqlFieldProxy& column) const {
    return equal_shares_.at(&column);
  }

 private:
  double passing_share_;
  std::unordered_map<const TnxSqlFieldProxy*, double> equal_shares_;
};

}  // namespace nx
