#pragma once

#include <memory>

namespace nx {

class BoundSelect;
class TnxServerBaseCursor;
class TnxSqlContext;
class TnxSqlSELECT;

// Makes a cursor on the only table of the SELECT itself. An index serves the ORDER BY, a range and
// a filter serve the WHERE. Null when the SELECT can't have a live result; the statement's log gets
// the reason.
std::shared_ptr<TnxServerBaseCursor> TryLiveResult(TnxSqlContext& context, TnxSqlSELECT& select,
                                                   const BoundSelect& bound);

}  // namespace nx
