#pragma once

#include "engine/base/function_ref.h"
#include "engine/base/value/variant.h"

namespace nx {

class TnxLocaleDescriptor;
class TnxSqlContext;

// A query behind IN whose values are looked up in an index. The node that TnxSqlIn::GetKeySource
// gives for it derives from this as well, and its DependsOnTable knows the columns that it takes
// from outside.
class KeySourceQuery {
 public:
  // The values of its column for the rows on which the tables stand. They ascend, unless they are
  // large objects or the query has an order of its own and `ascending` is false. NULLs and values
  // that come twice do no harm.
  virtual void ForEachKeyValue(TnxSqlContext& context, bool ascending,
                               FunctionRef<void(Variant)> take) = 0;
  // Of its column; null when that has none.
  virtual const TnxLocaleDescriptor* GetResultLocale(TnxSqlContext& context) = 0;

 protected:
  ~KeySourceQuery() = default;
};

}  // namespace nx
