#include "engine/sql/register_classes.h"

#include <mutex>

#include "engine/base/service/component_classes.h"
#include "engine/server/register_classes.h"
#include "engine/sql/change/register_nodes.h"
#include "engine/sql/condition/register_nodes.h"
#include "engine/sql/expression/register_nodes.h"
#include "engine/sql/query/register_nodes.h"
#include "engine/sql/record_statements.h"
#include "engine/sql/routine/register_nodes.h"
#include "engine/sql/schema/register_nodes.h"
#include "engine/sql/sql_engine.h"
#include "engine/sql/system/system_tables.h"
#include "engine/sql/tree/node_classes.h"

namespace nx {

void RegisterSqlClasses() {
  static std::once_flag once;
  std::call_once(once, [] {
    RegisterServerClasses();
    RegisterTreeNodes();
    RegisterExpressionNodes();
    RegisterConditionNodes();
    RegisterQueryNodes();
    RegisterChangeNodes();
    RegisterRoutineNodes();
    RegisterSchemaNodes();
    RegisterSystemTables();
    InstallRecordStatements();
    static constexpr auto kEngine = ComponentClassOf<TnxSqlEngine>("TnxSqlEngine");
    RegisterComponentClass(kEngine);
  });
}

}  // namespace nx
