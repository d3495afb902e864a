#include <array>
#include <utility>

#include "engine/sql/builder/builders.h"
#include "engine/sql/routine/assertion.h"
#include "engine/sql/routine/call.h"
#include "engine/sql/routine/control_flow.h"
#include "engine/sql/routine/cursor_statements.h"
#include "engine/sql/routine/dynamic_sql.h"
#include "engine/sql/routine/session_statements.h"

namespace nx {
namespace {

using Block = std::unique_ptr<TnxSqlStatementBlock>;

Block BuildStatementList(ScriptReader& script) {
  auto block = std::make_unique<TnxSqlStatementBlock>();
  do {
    if (BuiltStatement statement = BuildStatementKind(script))
      block->statements.Add(std::move(statement));
  } while (script.Again(";"));
  script.Pass(";");
  return block;
}

void BuildBracketedArguments(ScriptReader& script, Children<TnxSqlSimpleExpression>& arguments) {
  script.Pass("(");
  BuildArgumentList(script, arguments);
  script.Pass(")");
}

BuiltStatement BuildLogMessage(ScriptReader& script) {
  auto statement = std::make_unique<TnxSqlLogStatement>();
  script.Pass("LOGMESSAGE");
  BuildBracketedArguments(script, statement->arguments);
  return statement;
}

BuiltStatement BuildAssert(ScriptReader& script) {
  auto statement = std::make_unique<TnxSqlAssertion>();
  script.Pass("ASSERT", "TABLE");
  statement->first = script.PassWritten();
  script.Pass("=", "TABLE");
  statement->second = script.PassWritten();
  statement->ignore_order = script.Option("IGNORE", "ORDER");
  return statement;
}

BuiltStatement BuildReturnQuery(ScriptReader& script) {
  if (script.Alternative() == 1) return BuildSelectAllFromQuery(script);
  script.Pass("(");
  BuiltStatement query = BuildReturnQuery(script);
  script.Pass(")");
  return query;
}

BuiltStatement BuildReturn(ScriptReader& script) {
  auto statement = std::make_unique<TnxSqlRETURN>();
  script.Pass("RETURN");
  if (!script.Option()) return statement;
  if (script.Alternative() == 0) {
    statement->value = BuildCondition(script);
  } else {
    statement->query = BuildReturnQuery(script);
  }
  return statement;
}

BuiltStatement BuildDeclare(ScriptReader& script) {
  auto statement = std::make_unique<TnxSqlDECLAREStatement>();
  script.Pass("DECLARE");
  std::vector<WrittenText> names;
  do {
    names.push_back(script.PassWritten());
  } while (script.Again(","));
  TnxSqlParmDef& first = statement->locals.Add();
  first.name = names[0];
  if (script.Alternative() == 1) {
    script.Pass("CURSOR", "FOR");
    if (names.size() > 1)
      throw EnxInternalSQLException("DECLARE CURSOR must have only one local name");
    first.cursor_query = BuildSelectStatement(script);
    return statement;
  }
  BuildDataType(script, first.type);
  if (script.Option("DEFAULT")) BuildDefaultValue(script, first.default_value);
  for (size_t i = 1; i < names.size(); ++i) statement->locals.Add(Clone(first)).name = names[i];
  return statement;
}

BuiltStatement BuildSet(ScriptReader& script) {
  auto statement = std::make_unique<TnxSqlSETStatement>();
  script.Pass("SET");
  script.PassQualified(statement->qualifier, statement->target);
  statement->is_column = !statement->qualifier.Empty();
  script.Pass("=");
  statement->kind = static_cast<TnxSqlSETStatement::Kind>(script.Alternative());
  if (statement->kind == TnxSqlSETStatement::Kind::kValue) {
    statement->value = BuildCondition(script);
  } else {
    script.PassRaw();
  }
  return statement;
}

template <typename Statement>
BuiltStatement BuildJump(ScriptReader& script) {
  script.PassRaw();
  return std::make_unique<Statement>();
}

BuiltStatement BuildIf(ScriptReader& script) {
  auto statement = std::make_unique<TnxSqlIfStatement>();
  script.Pass("IF");
  statement->condition = BuildCondition(script);
  script.Pass("THEN");
  statement->then_block = BuildStatementList(script);
  while (script.Again("ELSEIF")) {
    TnxSqlElseIfBlock& else_if = statement->else_ifs.Add();
    else_if.condition = BuildCondition(script);
    script.Pass("THEN");
    else_if.block = BuildStatementList(script);
  }
  if (script.Option("ELSE")) statement->else_block = BuildStatementList(script);
  script.Pass("END", "IF");
  return statement;
}

BuiltStatement BuildWhile(ScriptReader& script) {
  auto loop = std::make_unique<TnxSqlWHILE>();
  script.Pass("WHILE");
  loop->condition = BuildCondition(script);
  script.Pass("DO");
  loop->body = BuildStatementList(script);
  script.Pass("END", "WHILE");
  return loop;
}

BuiltStatement BuildRepeat(ScriptReader& script) {
  auto loop = std::make_unique<TnxSqlREPEAT>();
  script.Pass("REPEAT");
  loop->body = BuildStatementList(script);
  script.Pass("UNTIL");
  loop->condition = BuildCondition(script);
  script.Pass("END", "REPEAT");
  return loop;
}

BuiltStatement BuildCall(ScriptReader& script) {
  auto call = std::make_unique<TnxSqlExecStatement>();
  script.Pass("CALL");
  script.PassQualified(call->database, call->name);
  BuildBracketedArguments(script, call->arguments);
  return call;
}

BuiltStatement BuildStartTransaction(ScriptReader& script) {
  auto statement = std::make_unique<TnxSqlBeginTransaction>();
  script.Pass("START", "TRANSACTION");
  statement->snapshot = script.Option() && script.PassOne({"SERIALIZABLE", "SNAPSHOT"}) == 1;
  return statement;
}

template <typename Statement>
BuiltStatement BuildEndTransaction(ScriptReader& script) {
  script.PassRaw();
  script.Option("WORK");
  return std::make_unique<Statement>();
}

BuiltStatement BuildTry(ScriptReader& script) {
  auto statement = std::make_unique<TnxSqlTRY>();
  script.Pass("TRY");
  statement->block = BuildStatementList(script);
  while (script.Again("CATCH")) {
    TnxSqlCatchBlock& phrase = statement->catches.Add();
    phrase.condition = BuildCondition(script);
    if (script.Option()) phrase.statements = BuildStatementList(script);
  }
  script.Pass("END");
  return statement;
}

BuiltStatement BuildSignal(ScriptReader& script) {
  auto statement = std::make_unique<TnxSqlTHROW>();
  script.Pass("SIGNAL");
  statement->message = BuildExpression(script);
  return statement;
}

BuiltStatement BuildSetPasswords(ScriptReader& script) {
  using Mode = TnxSqlSetPasswords::Mode;
  auto statement = std::make_unique<TnxSqlSetPasswords>();
  script.Pass("SET", "PASSWORDS");
  if (!script.Option()) return statement;
  statement->mode = script.Option() ? script.PassOne<Mode>({{}, "ADD", "REMOVE"}) : Mode::kReplace;
  do {
    statement->passwords.push_back(script.PassWritten().Text());
  } while (script.Again(","));
  return statement;
}

BuiltStatement BuildBlock(ScriptReader& script) { return BuildCompoundStatement(script); }

BuiltStatement BuildExecuteImmediate(ScriptReader& script) {
  auto statement = std::make_unique<TnxSqlExecuteStatement>();
  script.Pass("EXECUTE", "IMMEDIATE");
  statement->text = BuildExpression(script);
  return statement;
}

BuiltStatement BuildOpen(ScriptReader& script) {
  auto statement = std::make_unique<TnxSqlOpenStatement>();
  statement->line = script.Position().line;
  script.Pass("OPEN");
  statement->cursor = script.PassWritten();
  return statement;
}

BuiltStatement BuildFetch(ScriptReader& script) {
  using Orientation = TnxSqlFetchStatement::Orientation;
  auto fetch = std::make_unique<TnxSqlFetchStatement>();
  script.Pass("FETCH");
  if (script.Option()) {
    fetch->orientation = static_cast<Orientation>(script.Alternative());
    script.PassRaw();
    if (fetch->orientation >= Orientation::kAbsolute) fetch->offset = BuildExpression(script);
  }
  script.Pass("FROM");
  fetch->cursor = script.PassWritten();
  script.Pass("INTO");
  do {
    fetch->targets.emplace_back(script.PassRaw());
  } while (script.Again(","));
  return fetch;
}

BuiltStatement BuildClose(ScriptReader& script) {
  auto statement = std::make_unique<TnxSqlCloseStatement>();
  script.Pass("CLOSE");
  statement->cursor = script.PassWritten();
  return statement;
}

// ENABLE or DISABLE, a kind of routine, a name. Has no effect.
BuiltStatement BuildEnable(ScriptReader& script) {
  for (int word = 0; word < 3; ++word) script.PassRaw();
  return nullptr;
}

}  // namespace

BuiltStatement BuildStatementKind(ScriptReader& script) {
  constexpr std::array kKinds = {BuildInsert,
                                 BuildUpdate,
                                 BuildDelete,
                                 BuildLogMessage,
                                 BuildCreate,
                                 BuildDrop,
                                 BuildAlter,
                                 BuildAssert,
                                 BuildQueryStatement,
                                 BuildReturn,
                                 BuildDeclare,
                                 BuildSet,
                                 BuildJump<TnxSqlBreakStatement>,
                                 BuildJump<TnxSqlContinueStatement>,
                                 BuildIf,
                                 BuildWhile,
                                 BuildRepeat,
                                 BuildCall,
                                 BuildRoutineCall,
                                 BuildStartTransaction,
                                 BuildEndTransaction<TnxSqlCommitTransaction>,
                                 BuildEndTransaction<TnxSqlRollbackTransaction>,
                                 BuildTry,
                                 BuildSignal,
                                 BuildSetPasswords,
                                 BuildUse,
                                 BuildBlock,
                                 BuildExecuteImmediate,
                                 BuildOpen,
                                 BuildFetch,
                                 BuildClose,
                                 BuildEnable};
  return kKinds[script.Alternative()](script);
}

std::unique_ptr<TnxSqlStatementBlock> BuildCompoundStatement(ScriptReader& script) {
  script.Pass("BEGIN");
  bool atomic = false;
  if (script.Option()) {
    atomic = !script.Option("NOT");
    script.Pass("ATOMIC");
  }
  Block block = BuildStatementList(script);
  block->atomic = atomic;
  script.Pass("END");
  return block;
}

BuiltStatement BuildRoutineCall(ScriptReader& script) {
  auto call = std::make_unique<TnxSqlExecStatement>();
  call->is_function_call = true;
  call->name = script.PassWritten();
  BuildBracketedArguments(script, call->arguments);
  return call;
}

}  // namespace nx
