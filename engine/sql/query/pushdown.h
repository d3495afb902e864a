#pragma once

#include <memory>
#include <vector>

#include "engine/sql/query/query_node.h"

namespace nx {

class TnxSqlCondFactor;
class TnxSqlSELECT;

// What a SELECT can test of a condition that stands above it:
//
//   SELECT * FROM (SELECT class, COUNT(*) FROM pupils GROUP BY class) v WHERE class = 3 AND town =
//   7
//
// counts only the pupils of one class. The condition stays where it was, too.
class Pushdown {
 public:
  // The SELECT is bound and outlives it.
  Pushdown(TnxSqlContext& context, TnxSqlSELECT& select, const LaterCondition& later);
  ~Pushdown();

  // Null when there is nothing. The names in it mean columns of the SELECT's tables, as long as
  // this lives.
  [[nodiscard]] const TnxSqlCondExp* Part() const { return part_.get(); }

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
};

}  // namespace nx
