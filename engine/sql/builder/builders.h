#pragma once

#include <memory>

#include "engine/sql/builder/script_reader.h"
#include "engine/sql/tree/child.h"

namespace nx {

// The builders that more than one file calls. Each passes the production after which it is named,
// from its first token on, and returns the node that stands for it.

class Quantifier;
class TnxSqlCondExp;
class TnxSqlCP;
class TnxSqlFac;
class TnxSqlFacParm;
class TnxSqlIn;
class TnxSqlINSERT;
class TnxSqlLiteral;
class TnxSqlNodeList;
class TnxSqlRootNode;
class TnxSqlSELECT;
class TnxSqlSimpleExpression;
class TnxSqlSimpleExpressionList;
class TnxSqlSimpleFunc;
class TnxSqlStatementBlock;
class TnxSqlTableExp;
class TnxSqlTableRef;
struct OrderOptions;
struct SqlCharacterSet;
struct SqlCollation;
struct SqlDataType;
struct SqlDefaultValue;
enum class DateTimeField;

using BuiltStatement = std::unique_ptr<TnxSqlRootNode>;

// build_expressions.cc
std::unique_ptr<TnxSqlSimpleExpression> BuildExpression(ScriptReader& script);
std::unique_ptr<TnxSqlSimpleExpressionList> BuildExpressionList(ScriptReader& script);
// The same production, into a node's own list.
void BuildExpressions(ScriptReader& script, Children<TnxSqlSimpleExpression>& expressions);
void BuildArgumentList(ScriptReader& script, Children<TnxSqlSimpleExpression>& arguments);
std::unique_ptr<TnxSqlFacParm> BuildParameter(ScriptReader& script);

// build_functions.cc
std::unique_ptr<TnxSqlSimpleFunc> BuildBuiltinFunction(ScriptReader& script);

// build_literals.cc
DateTimeField BuildDatetimeField(ScriptReader& script);
std::unique_ptr<TnxSqlLiteral> BuildLiteral(ScriptReader& script);
void BuildDefaultValue(ScriptReader& script, SqlDefaultValue& value);

// build_data_types.cc
void BuildDataType(ScriptReader& script, SqlDataType& type);
void BuildCharacterSet(ScriptReader& script, SqlCharacterSet& character_set);
void BuildCollation(ScriptReader& script, SqlCollation& collation);
// ( ( word "name" ) | locale_clause ) compare_options
void BuildLocaleAndOptions(ScriptReader& script, GrammarWord word, SqlCollation& collation);

// build_conditions.cc
std::unique_ptr<TnxSqlCondExp> BuildCondition(ScriptReader& script);

// build_queries.cc
std::unique_ptr<TnxSqlSELECT> BuildSelect(ScriptReader& script);
// The select inside the brackets of a parenthesized_operand.
std::unique_ptr<TnxSqlFac> BuildSubqueryFactor(ScriptReader& script);
std::unique_ptr<TnxSqlTableExp> BuildQueryExpression(ScriptReader& script);
std::unique_ptr<TnxSqlTableRef> BuildTablePrimary(ScriptReader& script);
void BuildOrderOptions(ScriptReader& script, OrderOptions& options);
// Build queries that are run as statements: from a select, from a query_expression, and from
// "SELECT * FROM (query_expression)".
BuiltStatement BuildSelectStatement(ScriptReader& script);
BuiltStatement BuildQueryStatement(ScriptReader& script);
BuiltStatement BuildSelectAllFromQuery(ScriptReader& script);

// build_subqueries.cc
std::unique_ptr<TnxSqlCP> BuildExists(ScriptReader& script);
std::unique_ptr<TnxSqlCP> BuildUnique(ScriptReader& script);
std::unique_ptr<TnxSqlCP> BuildMatch(ScriptReader& script,
                                     std::unique_ptr<TnxSqlSimpleExpression> tested);
std::unique_ptr<Quantifier> BuildQuantifiedSubquery(ScriptReader& script);
// The select inside the brackets of an in_predicate.
std::unique_ptr<TnxSqlIn> BuildInSubquery(ScriptReader& script);

// build_changes.cc
BuiltStatement BuildInsert(ScriptReader& script);
BuiltStatement BuildUpdate(ScriptReader& script);
BuiltStatement BuildDelete(ScriptReader& script);

// Makes one INSERT of those that follow each other in a script with the same table and columns and
// with values that read nothing, so that they have one transaction.
class InsertMerger {
 public:
  // For each statement in its turn. True when its rows went to the one before.
  bool Merge(TnxSqlRootNode& statement, bool after_parameters);

 private:
  TnxSqlINSERT* last_ = nullptr;
};

// build_schema.cc. Null for a statement that does nothing.
BuiltStatement BuildCreate(ScriptReader& script);
BuiltStatement BuildAlter(ScriptReader& script);
BuiltStatement BuildDrop(ScriptReader& script);
BuiltStatement BuildUse(ScriptReader& script);

// build_tables.cc: what follows CREATE and ALTER.
BuiltStatement BuildCreateTable(ScriptReader& script);
BuiltStatement BuildCreateIndex(ScriptReader& script);
BuiltStatement BuildAlterTable(ScriptReader& script);

// build_routines.cc: what follows CREATE, which is the token before, and DROP.
BuiltStatement BuildCreateFunction(ScriptReader& script);
BuiltStatement BuildCreateProcedure(ScriptReader& script);
BuiltStatement BuildCreateTrigger(ScriptReader& script);
BuiltStatement BuildCreateAssembly(ScriptReader& script);
BuiltStatement BuildDropRoutine(ScriptReader& script);
BuiltStatement BuildDropTrigger(ScriptReader& script);
BuiltStatement BuildDropAssembly(ScriptReader& script);

// build_statements.cc
BuiltStatement BuildStatementKind(ScriptReader& script);
std::unique_ptr<TnxSqlStatementBlock> BuildCompoundStatement(ScriptReader& script);
BuiltStatement BuildRoutineCall(ScriptReader& script);

// build_script.cc
// Of TnxSqlInsertItem.
std::unique_ptr<TnxSqlNodeList> BuildColumnNameList(ScriptReader& script);

}  // namespace nx
