#pragma once

#include <memory>
#include <optional>
#include <string>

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
// Whether the rows stay the same depends on the types of the two columns. A text is simplified and
// logged before those are known, so the steps are first only forecast: the SELECT prints as if it
// had taken them. Each binding then starts from the clauses as they were, and takes the steps that
// suit. Part of its SELECT, and copied with it.
class Flattening {
 public:
  // What the steps would make of the clauses, by the names alone.
  struct Texts {
    std::string selection;
    std::string added_item;  // with its comma; empty without the second step
    std::string where;
  };

  // When all else has been simplified. False when there is no step, or was a forecast before.
  bool Forecast(TnxSqlContext& context, const TnxSqlSELECT& select);
  // Before the SELECT binds its clauses. Replaces selection and WHERE, and may add a FROM item or
  // take it away. Unless the log or the order of the rows would show it, leaves out what is slower.
  void Settle(TnxSqlContext& context, TnxSqlSELECT& select);

  // Null without a forecast, and once the SELECT has been bound.
  [[nodiscard]] const Texts* Expected() const {
    return forecast_ && !before_ ? &*forecast_ : nullptr;
  }
  [[nodiscard]] bool MayJoin() const { return forecast_ && !forecast_->added_item.empty(); }
  // The item is the added one, whose column a name without a table must not find.
  [[nodiscard]] bool HasAdded(const TnxSqlSELECT& select, const TnxSqlTableRef& item) const;

 private:
  std::optional<Texts> forecast_;
  std::shared_ptr<const TnxSqlSELECT> before_;  // since the first binding
  bool joined_ = false;
};

}  // namespace nx
