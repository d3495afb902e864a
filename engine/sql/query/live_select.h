#pragma once

#include <memory>

namespace nx {

class BoundSelect;
class TnxServerBaseCursor;
class TnxSqlContext;
class TnxSqlSELECT;

// A cursor on the SELECT's one table itself, with an index for its ORDER BY, a range and a filter
// for its WHERE, and its columns. Null when it can have none; the statement's log says why.
std::shared_ptr<TnxServerBaseCursor> TryLiveResult(TnxSqlContext& context, TnxSqlSELECT& select,
                                                   const BoundSelect& bound);

}  // namespace nx
