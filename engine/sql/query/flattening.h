#pragma once

#include <memory>

namespace nx {

class TnxSqlContext;
class TnxSqlSELECT;
class TnxSqlTableRef;

// Makes a join of a subquery that only asks whether a table has a value, in two steps:
//
//   SELECT n FROM a t WHERE EXISTS (SELECT * FROM b WHERE b.y = t.x)
//   SELECT t.n FROM a t WHERE t.x IN (SELECT DISTINCT y FROM b)
//   SELECT t.n FROM a t, (SELECT DISTINCT y FROM b) AS flattened_in_table_1
//     WHERE flattened_in_table_1.y = t.x
//
// Whether the rows stay the same depends on the types of the two columns. A text is simplified
// before those are known, so its steps are only a forecast: each binding goes back to the clauses
// as they were, and takes the steps that suit. Part of its SELECT, and copied with it.
class Flattening {
 public:
  // One step by the names alone; false when there is none. All else has been simplified.
  bool Forecast(TnxSqlSELECT& select);
  // Before the SELECT binds its clauses. Replaces selection and WHERE, and may add a FROM item or
  // take it away. Unless the log or the order of the rows would show it, leaves out what is slower.
  void Settle(TnxSqlContext& context, TnxSqlSELECT& select);

  // The item is the added one, whose column a name without a table must not find.
  [[nodiscard]] bool HasAdded(const TnxSqlSELECT& select, const TnxSqlTableRef& item) const;

 private:
  std::shared_ptr<const TnxSqlSELECT> before_;  // null when there is no step to take
  bool settled_ = false;
};

}  // namespace nx
