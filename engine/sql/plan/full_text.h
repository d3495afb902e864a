#pragma once

#include <unordered_set>
#include <vector>

#include "engine/sql/plan/plan_run.h"

namespace nx {

class TnxSqlCPContains;

// Rows of one table, by their reference numbers.
class TnxSqlRefNrSet {
 public:
  void Add(RefNr ref);
  [[nodiscard]] bool Contains(RefNr ref) const { return members_.contains(ref); }
  void UnionWith(const TnxSqlRefNrSet& other);
  // Keeps those that the other one contains, or those that it doesn't.
  void Filter(const TnxSqlRefNrSet& other, bool remove_contained);

  // In the order in which a search gives its rows: by their remainder of a prime, and of those with
  // the same one the latest first.
  [[nodiscard]] std::vector<RefNr> InOrder() const;

 private:
  std::vector<RefNr> refs_;  // as they came
  std::unordered_set<RefNr> members_;
};

// Gives the rows that a CONTAINS finds in the table's full-text index to the sink, one by one.
void IterateFullText(PlanRun& run, TnxSqlTableProxy& table, TnxSqlCPContains& predicate,
                     RowSink sink);

}  // namespace nx
