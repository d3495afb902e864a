#pragma once

#include <memory>

namespace nx {

class TnxSqlCondExp;
class TnxSqlContext;
class TnxSqlSELECT;
class TnxSqlTableRef;

// For a view that must be copied and is joined with tables of which an index finds few rows.
// Returns a condition that only the partners of these rows pass. So in
//
//   SELECT ... FROM loans l JOIN totals v ON v.person = l.person WHERE l.id = 7
//
// the view is made for v.person IN (SELECT l.person FROM loans l WHERE l.id = 7). The tables may
// also be those of a query around the SELECT. Returns null when there are none. `joining` contains
// the equality. The new node becomes a child of the SELECT.
std::unique_ptr<TnxSqlCondExp> FindWantedPartners(TnxSqlContext& context,
                                                  const TnxSqlSELECT& select,
                                                  const TnxSqlTableRef& view,
                                                  const TnxSqlCondExp& joining);

}  // namespace nx
