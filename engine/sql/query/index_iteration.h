#pragma once

#include <memory>
#include <span>
#include <vector>

#include "engine/sql/expression/aggregate.h"
#include "engine/sql/query/key_groups.h"
#include "engine/sql/query/result_columns.h"

namespace nx {

// Decides whether a SELECT with DISTINCT or GROUP BY can take its rows from the keys of an index,
// and tells the log. It can if it reads all rows of a single table and shows nothing but these keys
// and their counts.
class IndexIteration {
 public:
  // `keys` are the columns of the GROUP BY or, without one, the selected columns. Null stands for
  // an expression.
  IndexIteration(TnxSqlContext& context, const TnxSqlSELECT& select, const ResultColumns& columns,
                 const std::vector<TnxSqlFieldProxy*>& keys,
                 std::span<TnxSqlAggregate* const> aggregates);

  // Null if the table has no such index.
  [[nodiscard]] KeyGroups* Groups() const { return groups_.get(); }
  void Log(StatementLog& log) const;

 private:
  enum class Outcome : uint8_t { kNotAsked, kOtherColumns, kNoIndex, kIndex };

  bool grouped_;
  Outcome outcome_ = Outcome::kNotAsked;
  std::unique_ptr<KeyGroups> groups_;
};

}  // namespace nx
