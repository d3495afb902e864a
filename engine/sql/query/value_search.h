#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "engine/sql/plan/access/key_bounds.h"
#include "engine/sql/plan/access/row_filter.h"

namespace nx {

class TnxSqlInSub;
class TnxSqlSELECT;

// Looks for single values in what a subquery returns, by an index of the subquery's table:
//
//   SELECT ... FROM pupils WHERE id = 7 AND id NOT IN (SELECT pupil FROM marks WHERE mark < 3)
//
// For a few values, that costs far less than reading all marks.
class ValueSearch {
 public:
  // Needs the comparer of the IN. Returns null unless the subquery just picks a column of one large
  // table that has an index on it. The operand must outlive the result.
  static std::unique_ptr<ValueSearch> Plan(TnxSqlContext& context, TnxSqlInSub& operand);
  ValueSearch(TnxSqlContext& context, TnxSqlInSub& operand, const KeyFactor& key,
              const IndexInfo& index);

  // True if searching for `values` more values pays. Once the searches of a run would cost more
  // than reading the whole subquery, the answer is false until the next run.
  bool Pays(TnxSqlContext& context, size_t values);
  // The value isn't NULL.
  bool Contains(TnxSqlContext& context, const Variant& value);

 private:
  TnxSqlInSub& operand_;
  TnxSqlTableProxy& table_;
  const std::string index_;
  KeyBounds bounds_;
  RowFilter filter_;
  Factors own_;       // of the subquery's WHERE, if that has no OR
  uint64_t run_ = 0;  // the run to which `cost_` and `most_` belong
  double cost_ = 0;   // of the searches in this run
  double most_ = 0;   // how many rows the subquery would read
};

}  // namespace nx
