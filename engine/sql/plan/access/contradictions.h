#pragma once

#include <vector>

#include "engine/sql/plan/access/row_filter.h"
#include "engine/sql/value/value_order.h"

namespace nx {

class TnxSqlSimpleExpression;

// Conditions that no row can pass, whatever the tables hold, as when a view and its reader want
// different things:
//
//   SELECT ... FROM (SELECT * FROM marks WHERE subject = 'art') m WHERE m.subject = 'maths'
//   SELECT ... FROM marks WHERE grade = 1 AND grade > 3
//   SELECT ... FROM marks m, teachers t WHERE m.teacher = t.id AND m.teacher IS NULL
class Contradictions {
 public:
  // The terms are joined by OR, and outlive the object.
  Contradictions(TnxSqlContext& context, const std::vector<Factors>& terms);

  // Depends on the present values of variables and parameters.
  [[nodiscard]] bool RefuseAllRows(TnxSqlContext& context) const;

 private:
  // "column = value" and "column operation other". No row passes both unless "value operation
  // other" holds.
  struct Pair {
    TnxSqlSimpleExpression* value;
    SqlOperator operation;
    TnxSqlSimpleExpression* other;
    ValueOrder order;
    bool trim;
  };
  static std::vector<Pair> FindPairs(TnxSqlContext& context, const Factors& term);

  // Of each term, but for those that no row passes by any values.
  std::vector<std::vector<Pair>> pairs_;
  bool may_refuse_ = true;  // false if some term has no pairs
};

}  // namespace nx
