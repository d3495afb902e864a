#include "engine/sql/condition/register_nodes.h"

#include "engine/sql/condition/comparison.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/condition/contains_predicate.h"
#include "engine/sql/condition/in_predicate.h"
#include "engine/sql/condition/is_predicate.h"
#include "engine/sql/condition/like_predicate.h"
#include "engine/sql/tree/node_classes.h"

namespace nx {

void RegisterConditionNodes() {
  RegisterSqlNodeClasses<TnxSqlCondExp, TnxSqlCondFactor, TnxSqlCondTerm, TnxSqlCPBetween,
                         TnxSqlCPContains, TnxSqlCPIn, TnxSqlCPIs, TnxSqlCPLike, TnxSqlCPSimple,
                         TnxSqlFullTextSearchFactor, TnxSqlFullTextSearchTerm, TnxSqlInSimple>();
}

}  // namespace nx
