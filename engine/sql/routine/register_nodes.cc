#include "engine/sql/routine/register_nodes.h"

#include "engine/sql/routine/assembly.h"
#include "engine/sql/routine/assertion.h"
#include "engine/sql/routine/call.h"
#include "engine/sql/routine/control_flow.h"
#include "engine/sql/routine/cursor_statements.h"
#include "engine/sql/routine/dynamic_sql.h"
#include "engine/sql/routine/function.h"
#include "engine/sql/routine/procedure.h"
#include "engine/sql/routine/script.h"
#include "engine/sql/routine/session_statements.h"
#include "engine/sql/routine/trigger.h"
#include "engine/sql/tree/node_classes.h"

namespace nx {

void RegisterRoutineNodes() {
  RegisterSqlNodeClasses<
      TnxSqlAssertion, TnxSqlBeginTransaction, TnxSqlBlock, TnxSqlBreakStatement, TnxSqlCatchBlock,
      TnxSqlCloseStatement, TnxSqlCommitTransaction, TnxSqlContinueStatement, TnxsqlCREATEASSEMBLY,
      TnxSqlCREATEFUNC, TnxSqlCREATEPROC, TnxSqlCREATETRIGGER, TnxSqlDECLAREStatement,
      TnxsqlDROPASSEMBLY, TnxSqlDROPROUTINE, TnxSqlDROPTRIGGER, TnxSqlElseIfBlock,
      TnxSqlExecStatement, TnxSqlExecuteStatement, TnxSqlFetchStatement, TnxSqlIfStatement,
      TnxSqlLogStatement, TnxSqlOpenStatement, TnxSqlParmDef, TnxSqlREPEAT, TnxSqlRETURN,
      TnxSqlRollbackTransaction, TnxSqlSetPasswords, TnxSqlSETStatement, TnxSqlStatementBlock,
      TnxSqlTHROW, TnxSqlTRY, TnxSqlWHILE>();
}

}  // namespace nx
