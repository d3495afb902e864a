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
class Contradictions {
 public:
  // The terms are joined by OR, and outlive the object.
  Contradictions(TnxSqlContext& context, const std::vector<Factors>& terms);

  // Depends on the present values of variables and parameters.
  [[nodiscard]] bool RefuseAllRows(TnxSqlContext& context) const;

 private:
  // Two values that one column must equal.
  struct Pair {
    TnxSqlSimpleExpression* first;
    TnxSqlSimpleExpression* second;
    ValueOrder order;
    bool trim;
  };
  static std::vector<Pair> FindPairs(TnxSqlContext& context, const Factors& term);

  std::vector<std::vector<Pair>> pairs_;  // of each term; empty if some term has none
};

}  // namespace nx
