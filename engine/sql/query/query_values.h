#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

#include "engine/sql/condition/in_predicate.h"
#include "engine/storage/rows/row_order.h"
#include "engine/storage/rows/scratch_memory.h"

namespace nx {

class TnxSqlSELECT;

// How the values of an expression are compared with those of a query's first column.
Comparer ComparerWithQuery(TnxSqlContext& context, TnxSqlSimpleExpression& tested,
                           TnxSqlSELECT& select);

// The values of a query's first column, among which IN and MATCH look for others, which aren't
// NULL. A correlated query is run and read for each. Any other runs once in a run; its values are
// then kept in memory or, if they are too many for that, searched in its sorted result.
class QueryValues {
 public:
  // Both outlive it.
  QueryValues(TnxSqlContext& context, TnxSqlSimpleExpression& tested, TnxSqlSELECT& select);

  [[nodiscard]] const Comparer& GetComparer() const { return comparer_; }
  // Null unless they are in memory.
  const ValueSet* AsSet(TnxSqlContext& context);
  bool Contains(TnxSqlContext& context, const Variant& value);
  // How many rows have the value, but at most so many.
  size_t Count(TnxSqlContext& context, const Variant& value, size_t most);

 private:
  [[nodiscard]] std::optional<ManyValues> ReadValues(const TnxSqlTableProxy& result);
  void CopySorted(TnxSqlContext& context);

  TnxSqlSELECT& select_;
  Comparer comparer_;
  bool searchable_;  // the order agrees with the comparer
  RowOrder order_;
  ValueSet set_;
  uint64_t set_run_ = 0;
  bool has_set_ = false;
  MemoryShare share_;  // for the set
  // The sorted rows of a result that isn't in memory, whose own blocks are too large for a search.
  ScratchMemory sorted_;
  uint64_t sorted_run_ = 0;
};

}  // namespace nx
