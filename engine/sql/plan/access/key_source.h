#pragma once

#include "engine/base/function_ref.h"
#include "engine/base/value/variant.h"

namespace nx {

class TnxLocaleDescriptor;
class TnxSqlContext;

// A query behind IN whose values are looked up in an index, as in "id IN (SELECT pupil FROM
// marks)". The node that TnxSqlIn::GetKeySource returns for such a query also derives from this
// class. Its DependsOnTable tells which columns it takes from outside.
class KeySourceQuery {
 public:
  // Calls `take` with the values of the query's column, for the rows on which the tables stand.
  // They ascend unless they are large objects, or the query has an order of its own and `ascending`
  // is false. NULLs and repeated values are allowed.
  virtual void ForEachKeyValue(TnxSqlContext& context, bool ascending,
                               FunctionRef<void(Variant)> take) = 0;
  // The locale of the query's column, or null.
  virtual const TnxLocaleDescriptor* GetResultLocale(TnxSqlContext& context) = 0;

 protected:
  ~KeySourceQuery() = default;
};

}  // namespace nx
