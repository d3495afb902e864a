#pragma once

#include <cstddef>
#include <cstdint>

#include "engine/sql/condition/in_predicate.h"
#include "engine/storage/rows/row_order.h"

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

  // Null unless they are in memory.
  const ValueSet* AsSet(TnxSqlContext& context);
  bool Contains(TnxSqlContext& context, const Variant& value);
  // How many rows have the value, but at most so many.
  size_t Count(TnxSqlContext& context, const Variant& value, size_t most);

 private:
  TnxSqlSELECT& select_;
  Comparer comparer_;
  bool searchable_;  // the order agrees with the comparer
  RowOrder order_;
  ValueSet set_;
  uint64_t set_run_ = 0;
  bool has_set_ = false;
};

}  // namespace nx
