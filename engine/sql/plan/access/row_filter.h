#pragma once

#include <vector>

#include "engine/sql/expression/values.h"
#include "engine/sql/plan/access/plan_run.h"

namespace nx {

class TnxSqlCondFactor;

// Some factors of one term, joined by AND.
using Factors = std::vector<TnxSqlCondFactor*>;

bool HoldsQuery(const TnxSqlNode& node);
// True if the factor compares a column with another one, or with a value that stays while rows are
// read. Most factors do. They hold no subquery and call no stored function. Needs bound names.
bool IsPlain(TnxSqlContext& context, const TnxSqlCondFactor& factor);

// The terms of a condition. Without a condition, one term without factors.
std::vector<Factors> TermsOf(TnxSqlCondExp* condition);
// The terms in the order in which rows are tested: subqueries come last, since they cost most. But
// a factor that may fail stays behind those that may guard it, as in "z <> 0 AND a / z > 1".
std::vector<Factors> TestedTermsOf(const PlanRun& run, TnxSqlCondExp* condition);
// The same terms, each with only those of its factors that are wanted.
std::vector<Factors> Having(const std::vector<Factors>& terms,
                            FunctionRef<bool(TnxSqlCondFactor&)> wanted);
// True if each term has a factor that is equal to this one.
bool IsInAll(const std::vector<Factors>& terms, const TnxSqlCondFactor& factor);
// The factors of the first term that are in all of them.
Factors CommonFactors(const std::vector<Factors>& terms);

// The part of a condition that is tested in one place of a plan. Only points to the factors.
class RowFilter {
 public:
  // A filter without terms lets all rows pass, and so does one with a term that has no factors.
  RowFilter() = default;
  explicit RowFilter(std::vector<Factors> terms);

  [[nodiscard]] bool PassesAll() const { return terms_.empty(); }

  // Gives the rows that pass to `next` and returns its answer. When an error occurs, the batch is
  // tested again row by row. So the error is that of the first row, or there is none if `next` has
  // enough rows before it.
  bool Pass(const PlanRun& run, const RowBatch& batch, RowSet rows, RowSink next) const;

 private:
  bool PassAtOnce(const PlanRun& run, const RowBatch& batch, RowSet rows, RowSink next) const;
  RowSet Select(TnxSqlContext& context, const RowBatch& batch, RowSet rows,
                Values::RowList& room) const;

  std::vector<Factors> terms_;
};

}  // namespace nx
