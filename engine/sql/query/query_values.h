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

// The first column of a subquery, in which IN and MATCH look for a tested value, as in
// "x IN (SELECT y ...)". NULL is never looked for.
//
// A correlated subquery runs again for each tested value. Any other one runs once for each run of
// the statement. Its values are kept in memory. If they are too many, its result is sorted, and
// searched there.
class QueryValues {
 public:
  // Select and expression must outlive this object.
  QueryValues(TnxSqlContext& context, TnxSqlSimpleExpression& tested, TnxSqlSELECT& select);

  [[nodiscard]] const Comparer& GetComparer() const { return comparer_; }
  // The set of values if they are in memory, else null.
  const ValueSet* AsSet(TnxSqlContext& context);
  bool Contains(TnxSqlContext& context, const Variant& value);
  // How many rows have the value. Stops counting at `most`.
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
  // A sorted copy of a result that isn't in memory. The blocks of the result itself are too large
  // for a binary search.
  ScratchMemory sorted_;
  uint64_t sorted_run_ = 0;
};

}  // namespace nx
