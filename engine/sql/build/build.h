#pragma once

#include <memory>

#include "engine/sql/build/script_reader.h"

namespace nx {

// The builders that more than one file calls. Each passes the production after which it is named,
// from its first token on, and returns the node that stands for it.

class TnxSqlCondExp;
class TnxSqlNodeList;
class TnxSqlRootNode;
class TnxSqlSELECT;
class TnxSqlSimpleExpression;
class TnxSqlStatementBlock;
class TnxSqlTableExp;

using BuiltStatement = std::unique_ptr<TnxSqlRootNode>;

// build_expressions.cc
std::unique_ptr<TnxSqlSimpleExpression> BuildExpression(ScriptReader& script);

// build_conditions.cc
std::unique_ptr<TnxSqlCondExp> BuildCondition(ScriptReader& script);

// build_queries.cc
std::unique_ptr<TnxSqlSELECT> BuildSelect(ScriptReader& script);
std::unique_ptr<TnxSqlTableExp> BuildQueryExpression(ScriptReader& script);

// build_changes.cc
BuiltStatement BuildInsert(ScriptReader& script);
BuiltStatement BuildUpdate(ScriptReader& script);
BuiltStatement BuildDelete(ScriptReader& script);

// build_schema.cc. Null for a statement that does nothing.
BuiltStatement BuildCreate(ScriptReader& script);
BuiltStatement BuildAlter(ScriptReader& script);
BuiltStatement BuildDrop(ScriptReader& script);
BuiltStatement BuildUse(ScriptReader& script);

// build_routines.cc: what follows CREATE, which is the token before, and DROP.
BuiltStatement BuildCreateFunction(ScriptReader& script);
BuiltStatement BuildCreateProcedure(ScriptReader& script);
BuiltStatement BuildCreateTrigger(ScriptReader& script);
BuiltStatement BuildCreateAssembly(ScriptReader& script);
BuiltStatement BuildDropRoutine(ScriptReader& script);
BuiltStatement BuildDropTrigger(ScriptReader& script);
BuiltStatement BuildDropAssembly(ScriptReader& script);

// build_script.cc
BuiltStatement BuildRoutineCall(ScriptReader& script);
// Of TnxSqlInsertItem.
std::unique_ptr<TnxSqlNodeList> BuildColumnNameList(ScriptReader& script);

}  // namespace nx
