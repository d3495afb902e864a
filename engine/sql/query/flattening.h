#pragma once

#include <memory>
#include <optional>
#include <string>

namespace nx {

class TnxSqlContext;
class TnxSqlSELECT;
class TnxSqlTableRef;

// Turns a subquery that only asks whether a table has a value into a join, in two steps:
//
//   SELECT n FROM a t WHERE EXISTS (SELECT * FROM b WHERE b.y = t.x)
//   SELECT t.n FROM a t WHERE t.x IN (SELECT DISTINCT y FROM b)
//   SELECT t.n FROM a t, (SELECT DISTINCT y FROM b) AS flattened_in_table_1
//     WHERE flattened_in_table_1.y = t.x
// Whether the rows stay the same depends on the types of the two columns. But a text is simplified
// and logged before the types are known. So Forecast only predicts the steps, and the SELECT prints
// as if they had been taken. Each binding then starts from the original clauses and takes the steps
// that are possible. Part of its SELECT, and copied with it.
class Flattening {
 public:
  // The text of the clauses after the steps, judged by the names alone.
  struct Texts {
    std::string selection;
    std::string added_item;  // with its comma; empty without the second step
    std::string where;
  };

  // Called when everything else was simplified. Returns false when no step is possible, or when
  // this was called before.
  bool Forecast(TnxSqlContext& context, const TnxSqlSELECT& select);
  // Called before the SELECT binds its clauses. Replaces the selection and the WHERE, and may add
  // or remove a FROM item. Skips a step that makes the query slower, unless the log or the order of
  // the rows would show the difference.
  void Settle(TnxSqlContext& context, TnxSqlSELECT& select);

  // Null without a forecast, and after the SELECT was bound.
  [[nodiscard]] const Texts* Expected() const {
    return forecast_ && !before_ ? &*forecast_ : nullptr;
  }
  [[nodiscard]] bool MayJoin() const { return forecast_ && !forecast_->added_item.empty(); }
  // True if the item was added by the second step. A name without a table must not find its column.
  [[nodiscard]] bool HasAdded(const TnxSqlSELECT& select, const TnxSqlTableRef& item) const;

 private:
  std::optional<Texts> forecast_;
  std::shared_ptr<const TnxSqlSELECT> before_;  // since the first binding
  bool joined_ = false;
};

}  // namespace nx
