#include <string>
#include <utility>

#include "engine/sql/builder/builders.h"
#include "engine/sql/routine/assembly.h"
#include "engine/sql/routine/function.h"
#include "engine/sql/routine/procedure.h"
#include "engine/sql/routine/trigger.h"

namespace nx {
namespace {

// From the CREATE, which has this number, to the token behind the statement or to its last one.
void KeepSource(ScriptReader& script, size_t create, Routine& routine,
                bool with_next_token = true) {
  routine.source.Set(script.Text(create, script.Mark() - (with_next_token ? 0 : 1)));
}

void BuildParameters(ScriptReader& script, Routine& routine, bool with_modes) {
  using Mode = TnxSqlParmDef::Mode;
  script.Pass("(");
  for (bool more = script.Option(); more; more = script.Again(",")) {
    TnxSqlParmDef& parameter = routine.parameters.Add();
    parameter.mode =
        with_modes && script.Option() ? script.PassOne<Mode>({"IN", "OUT", "INOUT"}) : Mode::kIn;
    parameter.name = script.PassWritten();
    if (!with_modes) script.Option("AS");
    BuildDataType(script, parameter.type);
  }
  script.Pass(")");
  routine.CheckParameterNames();
}

void BuildCharacteristic(ScriptReader& script, Routine& routine) {
  const auto access = [&](Routine::DataAccess given, GrammarWord first, GrammarWord last = {}) {
    script.Pass(first, "SQL", last);
    routine.data_access = given;
  };
  switch (script.Alternative()) {
    case 0:
      script.Pass("LANGUAGE");
      routine.clr = script.PassOne({"SQL", "CLR"}) == 1;
      return;
    case 1:
      routine.deterministic = !script.Option("NOT");
      return script.Pass("DETERMINISTIC");
    case 2:
      return access(Routine::DataAccess::kNoSql, "NO");
    case 3:
      return access(Routine::DataAccess::kContainsSql, "CONTAINS");
    case 4:
      return access(Routine::DataAccess::kReads, "READS", "DATA");
    case 5:
      return access(Routine::DataAccess::kModifies, "MODIFIES", "DATA");
    default:
      const bool called = script.Alternative() == 1;
      routine.null_call = called ? Routine::NullCall::kCalled : Routine::NullCall::kReturnsNull;
      called ? script.Pass("CALLED") : script.Pass("RETURNS", "NULL");
      script.Pass("ON", "NULL", "INPUT");
  }
}

// [ DESCRIPTION "text" ] [ AS ]
void BuildDescription(ScriptReader& script, Routine& routine) {
  if (script.Option("DESCRIPTION")) routine.description.Set(script.PassString());
  script.Option("AS");
}

std::unique_ptr<TnxSqlStatementBlock> BuildRoutineBody(ScriptReader& script) {
  if (script.Alternative() == 0) return BuildCompoundStatement(script);
  // The DECLARE would be the whole routine, and the BEGIN ... END behind it would run at once.
  if (script.NextIs("DECLARE"))
    throw EnxInternalSQLException("The DECLARE of a routine stands behind its BEGIN" +
                                  script.Position().Text());
  auto block = std::make_unique<TnxSqlStatementBlock>();
  if (BuiltStatement statement = BuildStatementKind(script))
    block->statements.Add(std::move(statement));
  return block;
}

void PassExternalName(ScriptReader& script) {
  script.Pass("EXTERNAL");
  if (!script.Option("NAME")) return;
  script.PassRaw();
  for (int names = 1; names < 3 && script.Option("."); ++names) script.PassRaw();
}

BuiltStatement BuildFunctionReturnQuery(ScriptReader& script) {
  if (script.Alternative() == 1) return BuildSelectStatement(script);
  script.Pass("(");
  BuiltStatement query = BuildFunctionReturnQuery(script);
  script.Pass(")");
  return query;
}

void BuildFunctionBody(ScriptReader& script, TnxSqlCREATEFUNC& function) {
  const uint8_t form = script.Alternative();
  if (form == 0) function.body = BuildCompoundStatement(script);
  if (form == 2) PassExternalName(script);
  if (form != 1) return;
  script.Pass("RETURN");
  if (script.Alternative() == 0) {
    function.return_query = BuildFunctionReturnQuery(script);
  } else {
    function.return_expression = BuildCondition(script);
  }
}

void BuildTriggerEvent(ScriptReader& script, TnxSqlCREATETRIGGER& trigger) {
  const int32_t event = 1 << script.Alternative();
  trigger.events |= event;
  script.PassRaw();
  if (event == TnxSqlCREATETRIGGER::kUpdate && script.Option("OF"))
    trigger.update_columns = BuildColumnNameList(script);
}

void BuildRowName(ScriptReader& script, TnxSqlCREATETRIGGER& trigger) {
  WrittenText& name = script.Alternative() == 0 ? trigger.old_row_name : trigger.new_row_name;
  script.PassRaw();
  script.Option("ROW");
  script.Option("AS");
  name = script.PassWritten();
}

}  // namespace

BuiltStatement BuildCreateFunction(ScriptReader& script) {
  auto function = std::make_unique<TnxSqlCREATEFUNC>();
  const size_t create = script.Mark() - 1;
  script.Pass("FUNCTION");
  script.PassQualified(function->database, function->name);
  BuildParameters(script, *function, /*with_modes=*/false);
  script.Pass("RETURNS");
  function->declared_table = script.Alternative() == 1;
  function->declared_table ? script.Pass("TABLE") : BuildDataType(script, function->returned->type);
  while (script.Again()) BuildCharacteristic(script, *function);
  BuildDescription(script, *function);
  BuildFunctionBody(script, *function);
  KeepSource(script, create, *function, !function->body);
  return function;
}

BuiltStatement BuildCreateProcedure(ScriptReader& script) {
  auto procedure = std::make_unique<TnxSqlCREATEPROC>();
  const size_t create = script.Mark() - 1;
  script.Pass("PROCEDURE");
  script.PassQualified(procedure->database, procedure->name);
  BuildParameters(script, *procedure, /*with_modes=*/true);
  while (script.Again()) BuildCharacteristic(script, *procedure);
  BuildDescription(script, *procedure);
  if (script.Alternative() == 1) {
    PassExternalName(script);
    return nullptr;
  }
  procedure->body = BuildRoutineBody(script);
  KeepSource(script, create, *procedure);
  return procedure;
}

BuiltStatement BuildCreateTrigger(ScriptReader& script) {
  auto trigger = std::make_unique<TnxSqlCREATETRIGGER>();
  const size_t create = script.Mark() - 1;
  script.Pass("TRIGGER");
  script.PassQualified(trigger->database, trigger->name);
  trigger->timing = script.PassOne<TnxSqlCREATETRIGGER::Timing>({"BEFORE", "AFTER"});
  do {
    BuildTriggerEvent(script, *trigger);
  } while (script.Again(","));
  script.Pass("ON");
  trigger->target = script.PassWritten();
  if (script.Option("REFERENCING")) {
    while (script.Again()) BuildRowName(script, *trigger);
  }
  BuildDescription(script, *trigger);
  script.Option("FOR", "EACH", "ROW");
  if (script.Option("WHEN", "(")) {
    trigger->when = BuildCondition(script);
    script.Pass(")");
  }
  trigger->body = BuildRoutineBody(script);
  KeepSource(script, create, *trigger);
  return trigger;
}

BuiltStatement BuildCreateAssembly(ScriptReader& script) {
  auto assembly = std::make_unique<TnxsqlCREATEASSEMBLY>();
  if (script.Option())
    assembly->type.Set(script.PassOne({"SCRIPT", "NET"}) == 0 ? "SCRIPT" : "NET");
  script.Pass("ASSEMBLY");
  assembly->name = script.PassWritten();
  if (script.Option("AUTHORIZATION")) script.PassRaw();
  script.Pass("FROM");
  assembly->location.Set(script.PassString());
  return assembly;
}

BuiltStatement BuildDropRoutine(ScriptReader& script) {
  auto drop = std::make_unique<TnxSqlDROPROUTINE>();
  drop->kind = script.PassOne<TnxSqlDROPROUTINE::Kind>({"ROUTINE", "PROCEDURE", "FUNCTION"});
  drop->if_exists = script.Option("IF", "EXISTS");
  script.PassQualified(drop->database, drop->name);
  script.Option("RESTRICT");
  drop->restricted = !script.Option("NORESTRICT");
  return drop;
}

BuiltStatement BuildDropTrigger(ScriptReader& script) {
  auto drop = std::make_unique<TnxSqlDROPTRIGGER>();
  script.Pass("TRIGGER");
  drop->if_exists = script.Option("IF", "EXISTS");
  script.PassQualified(drop->database, drop->name);
  return drop;
}

BuiltStatement BuildDropAssembly(ScriptReader& script) {
  auto drop = std::make_unique<TnxsqlDROPASSEMBLY>();
  script.Pass("ASSEMBLY");
  drop->if_exists = script.Option("IF", "EXISTS");
  drop->name = script.PassWritten();
  return drop;
}

}  // namespace nx
