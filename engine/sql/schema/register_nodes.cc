#include "engine/sql/schema/register_nodes.h"

#include "engine/sql/schema/alias_statements.h"
#include "engine/sql/schema/alter_table.h"
#include "engine/sql/schema/create_table.h"
#include "engine/sql/schema/drop_table.h"
#include "engine/sql/schema/index_statements.h"
#include "engine/sql/schema/view.h"
#include "engine/sql/tree/node_classes.h"

namespace nx {

void RegisterSchemaNodes() {
  RegisterSqlNodeClasses<TnxSqlALTERALIAS, TnxSqlALTERTABLE, TnxSqlCloneName, TnxSqlCREATEALIAS,
                         TnxSqlCREATEINDEX, TnxSqlCREATETABLE, TnxSqlCREATEVIEW, TnxSqlDROPALIAS,
                         TnxSqlDROPINDEX, TnxSqlDROPTABLE, TnxSqlDROPVIEW, TnxSqlIndexElement,
                         TnxSqlTableConstraint, TnxSqlTableElement, TnxSqlUseAlias>();
}

}  // namespace nx
