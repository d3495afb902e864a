#pragma once

#include "engine/base/function_ref.h"

namespace nx {

class TnxSqlCondExp;
class TnxSqlCondFactor;
class TnxSqlContext;
class TnxSqlFieldProxy;
class TnxSqlSimpleExpression;
class TnxSqlTableProxy;

// True if the factor is an equality, or IN, with which an index of the table begins.
bool FindsByIndex(TnxSqlContext& context, TnxSqlCondFactor& factor, const TnxSqlTableProxy& table);

// True if an index finds the rows that pass a WHERE, and finds few: by an equality, a prefix, or a
// range between constants. `column_of` tells the column that a name in the WHERE means, or null;
// the names needn't be bound.
bool WantsFewRows(TnxSqlContext& context, const TnxSqlCondExp& where,
                  FunctionRef<TnxSqlFieldProxy*(TnxSqlSimpleExpression&)> column_of);

}  // namespace nx
