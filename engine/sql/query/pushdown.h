#pragma once

#include <memory>
#include <vector>

#include "engine/sql/query/query_node.h"

namespace nx {

struct ColumnSource;
class TnxSqlCondFactor;
class TnxSqlExprNode;
class TnxSqlSELECT;

// The part of a condition above a SELECT that the SELECT can test by itself:
//
//   SELECT * FROM (SELECT class, COUNT(*) FROM pupils GROUP BY class) v
//     WHERE class = 3
//
// counts only the pupils of one class. Unless the SELECT tests all of the condition, that is also
// tested where it was written.
class Pushdown {
 public:
  // The SELECT must be bound and outlive this object.
  Pushdown(TnxSqlContext& context, TnxSqlSELECT& select, const LaterCondition& later);
  ~Pushdown();

  // Null when the SELECT can test nothing. The names in it mean columns of the SELECT's tables as
  // long as this object exists.
  [[nodiscard]] const TnxSqlCondExp* Part() const { return part_.get(); }
  // False if what the SELECT shows in each row fails the condition, as in
  //
  //   SELECT * FROM (SELECT id, 1 AS kind FROM pupils UNION ALL SELECT id, 2 FROM parents) p
  //     WHERE kind = 2
  [[nodiscard]] bool MayPass();
  [[nodiscard]] bool KnowsValues() const { return knows_values_; }
  // True if the SELECT tests all of this condition.
  [[nodiscard]] bool Covers(const TnxSqlCondExp& condition) const {
    return later_.condition == &condition && whole_;
  }

 private:
  class Names;

  [[nodiscard]] bool CanTest(TnxSqlCondFactor& factor) const;
  [[nodiscard]] bool NamesOnlyConstants(TnxSqlCondFactor& factor) const;
  // What the SELECT shows where the condition names this column; empty if that isn't its own.
  [[nodiscard]] ColumnSource SourceOf(const TnxSqlFieldProxy& named) const;
  // The constant that the SELECT shows in this column; else null.
  [[nodiscard]] TnxSqlExprNode* ConstantIn(const TnxSqlFieldProxy& named) const;
  [[nodiscard]] bool CanTest(const TnxSqlFieldProxy& named, bool as_text) const;
  // False if equal rows are merged before the condition is tested, and the factor may tell them
  // apart by this column.
  [[nodiscard]] bool TreatsEqualsAlike(const TnxSqlFieldProxy& column, bool as_text) const;

  TnxSqlContext& context_;
  TnxSqlSELECT& select_;
  const LaterCondition later_;
  std::vector<TnxSqlFieldProxy*> group_columns_;
  std::vector<std::unique_ptr<Names>> names_;
  std::unique_ptr<TnxSqlCondExp> part_;
  bool whole_ = true;  // the SELECT tests all of the condition
  bool knows_values_ = false;
};

}  // namespace nx
