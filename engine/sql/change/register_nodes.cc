#include "engine/sql/change/register_nodes.h"

#include "engine/sql/change/insert.h"
#include "engine/sql/change/update.h"
#include "engine/sql/tree/node_classes.h"

namespace nx {

void RegisterChangeNodes() {
  RegisterSqlNodeClasses<TnxSqlDELETE, TnxSqlINSERT, TnxSqlUPDATE, TnxSqlUpdateItem,
                         TnxSqlUpdateList, TnxSqlValueItem, TnxSqlValueList, TnxSqlValueListList>();
}

}  // namespace nx
