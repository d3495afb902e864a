#pragma once

#include <memory>

namespace nx {

class TnxSqlCondExp;
class TnxSqlContext;
class TnxSqlSELECT;
class TnxSqlTableRef;

// For a view that must be copied and is joined with a table of which an index finds few rows: a
// condition that only their partners in the view pass. So in
//
//   SELECT ... FROM loans l JOIN totals v ON v.person = l.person WHERE l.id = 7
//
// the view is made for v.person IN (SELECT l.person FROM loans l WHERE l.id = 7). Null when there
// is no such table. `joining` has the equality, and the node becomes a child of the SELECT.
std::unique_ptr<TnxSqlCondExp> FindWantedPartners(TnxSqlContext& context,
                                                  const TnxSqlSELECT& select,
                                                  const TnxSqlTableRef& view,
                                                  const TnxSqlCondExp& joining);

}  // namespace nx
