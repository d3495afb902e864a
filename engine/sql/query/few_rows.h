#pragma once

#include "engine/base/function_ref.h"

namespace nx {

class TnxSqlCondExp;
class TnxSqlContext;
class TnxSqlFieldProxy;
class TnxSqlSimpleExpression;

// True if an index finds the rows that pass a WHERE, and finds few: by an equality, a prefix, or a
// range between constants. `column_of` tells the column that a name in the WHERE means, or null;
// the names needn't be bound.
bool WantsFewRows(TnxSqlContext& context, const TnxSqlCondExp& where,
                  FunctionRef<TnxSqlFieldProxy*(TnxSqlSimpleExpression&)> column_of);

}  // namespace nx
