#pragma once

#include <memory>
#include <vector>

#include "engine/sql/query/query_node.h"

namespace nx {

class TnxSqlCondFactor;
class TnxSqlSELECT;

// The part of a condition above a SELECT that the SELECT can test by itself:
//
//   SELECT * FROM (SELECT class, COUNT(*) FROM pupils GROUP BY class) v WHERE class = 3 AND town =
//   7
//
// counts only the pupils of one class. The condition is also tested where it was written.
class Pushdown {
 public:
  // The SELECT must be bound and outlive this object.
  Pushdown(TnxSqlContext& context, TnxSqlSELECT& select, const LaterCondition& later);
  ~Pushdown();

  // Null when the SELECT can test nothing. The names in it mean columns of the SELECT's tables as
  // long as this object exists.
  [[nodiscard]] const TnxSqlCondExp* Part() const { return part_.get(); }
  // True if the SELECT tests all of this condition.
  [[nodiscard]] bool Covers(const TnxSqlCondExp& condition) const {
    return later_.condition == &condition && whole_;
  }

 private:
  class Names;

  [[nodiscard]] bool CanTest(TnxSqlCondFactor& factor) const;
  [[nodiscard]] bool CanTest(const TnxSqlFieldProxy& named, bool as_text) const;

  TnxSqlContext& context_;
  TnxSqlSELECT& select_;
  const LaterCondition later_;
  std::vector<TnxSqlFieldProxy*> group_columns_;
  std::vector<std::unique_ptr<Names>> names_;
  std::unique_ptr<TnxSqlCondExp> part_;
  bool whole_ = true;  // the part is all of the condition
};

}  // namespace nx
