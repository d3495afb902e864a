#pragma once

#include "engine/base/value/field_types.h"

namespace nx {

class TnxSqlContext;
class TnxSqlFieldProxy;
class TnxSqlSimpleExpression;

// Whether a column of the target type takes the values of a query's column.
bool IsAssignable(TnxFieldType source, TnxFieldType target);

// Throws unless the column takes the expression's value. Returns false if it may refuse the next
// one: a parameter of another type is accepted only because it is NULL now.
bool CheckAssignment(TnxSqlContext& context, TnxSqlSimpleExpression& source,
                     const TnxSqlFieldProxy& target);

}  // namespace nx
