/*
 * Builds the SQL functions that have a syntax of their own, such as CASE, CAST, SUBSTRING and
 * TRIM. BuildBuiltinFunction picks a builder by the grammar's alternative, and that builder passes
 * the function's keywords and brackets and fills a node with its operands. The operands come from
 * the expression and condition builders, which can lead back here for nested calls. Optional parts
 * that aren't written stay null or at their defaults.
 */
#include <array>
#include <utility>

#include "engine/sql/builder/builders.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/expression/case_functions.h"
#include "engine/sql/expression/cast.h"
#include "engine/sql/expression/keyword_functions.h"

namespace nx {
namespace {

using BuiltFunction = std::unique_ptr<TnxSqlSimpleFunc>;

// Returns null for the word NULL.
std::unique_ptr<TnxSqlSimpleExpression> BuildCaseResult(ScriptReader& script) {
  if (script.Alternative() == 1) return BuildExpression(script);
  script.Pass("NULL");
  return nullptr;
}

// The same loop serves both forms of CASE: build_when reads an expression to compare with the
// operand, or a whole condition. A null result in a clause stands for THEN NULL.
template <typename List, typename Clause, typename Build>
std::unique_ptr<List> BuildWhenClauses(ScriptReader& script, Build build_when) {
  auto clauses = std::make_unique<List>();
  while (script.Again("WHEN")) {
    WhenClause& clause = clauses->items.Add(std::make_unique<Clause>());
    clause.when = build_when(script);
    script.Pass("THEN");
    clause.result = BuildCaseResult(script);
  }
  return clauses;
}

// Fills either operand and values, or conditions, never both. CASE x WHEN 1 THEN 'a' END takes the
// first way, CASE WHEN x = 1 THEN 'a' END the second.
BuiltFunction BuildCase(ScriptReader& script) {
  auto function = std::make_unique<TnxSqlsfCase>();
  script.Pass("CASE");
  if (script.Alternative() == 0) {
    function->operand = BuildExpression(script);
    function->values = BuildWhenClauses<TnxSqlSimpleWhenClauseList, TnxSqlSimpleWhenClause>(
        script, BuildExpression);
  } else {
    function->conditions =
        BuildWhenClauses<TnxSqlWhenClauseList, TnxSqlWhenClause>(script, BuildCondition);
  }
  // ELSE NULL and a missing ELSE both leave otherwise null, which SQL treats alike.
  if (script.Option("ELSE")) function->otherwise = BuildCaseResult(script);
  script.Pass("END");
  return function;
}

// The value is read with BuildCaseResult, so CAST(NULL AS type) leaves value null; code that uses
// the node must expect that.
BuiltFunction BuildCast(ScriptReader& script) {
  auto function = std::make_unique<TnxSqlsfCast>();
  function->position = script.Position();
  script.Pass("CAST", "(");
  function->value = BuildCaseResult(script);
  script.Pass("AS");
  BuildDataType(script, function->target);
  script.Pass(")");
  return function;
}

// [ USING ( CHARACTERS | OCTETS ) ] ")"
LengthUnit PassUnitAndEnd(ScriptReader& script) {
  // Characters are the unit unless USING says otherwise. The closing bracket is passed here as
  // well, so callers must not pass it again.
  const LengthUnit unit = script.Option("USING")
                              ? script.PassOne<LengthUnit>({"CHARACTERS", "OCTETS"})
                              : LengthUnit::kCharacters;
  script.Pass(")");
  return unit;
}

BuiltFunction BuildCharLength(ScriptReader& script) {
  auto function = std::make_unique<TnxSqlsfCharLen>();
  script.PassOne({"CHARACTER_LENGTH", "CHAR_LENGTH"});
  script.Pass("(");
  function->argument = BuildExpression(script);
  function->unit = PassUnitAndEnd(script);
  return function;
}

BuiltFunction BuildOctetLength(ScriptReader& script) {
  auto function = std::make_unique<TnxSqlsfOctetLen>();
  script.Pass("OCTET_LENGTH", "(");
  function->argument = BuildExpression(script);
  script.Pass(")");
  return function;
}

// BuildExpressions reads at least one argument, so the list is never empty.
BuiltFunction BuildCoalesce(ScriptReader& script) {
  auto function = std::make_unique<TnxSqlsfCoalesce>();
  script.Pass("COALESCE", "(");
  BuildExpressions(script, function->arguments);
  script.Pass(")");
  return function;
}

BuiltFunction BuildExtract(ScriptReader& script) {
  auto function = std::make_unique<TnxSqlsfExtract>();
  script.Pass("EXTRACT", "(");
  function->field = BuildDatetimeField(script);
  script.Pass("FROM");
  function->argument = BuildExpression(script);
  script.Pass(")");
  return function;
}

BuiltFunction BuildNullIf(ScriptReader& script) {
  auto function = std::make_unique<TnxSqlsfNullIf>();
  script.Pass("NULLIF", "(");
  function->value = BuildExpression(script);
  script.Pass(",");
  function->other = BuildExpression(script);
  script.Pass(")");
  return function;
}

// The text to look for stands before IN and the text to search behind it; both must be read in
// that order.
BuiltFunction BuildPosition(ScriptReader& script) {
  auto function = std::make_unique<TnxSqlsfPosition>();
  script.Pass("POSITION", "(");
  function->needle = BuildExpression(script);
  script.Pass("IN");
  function->haystack = BuildExpression(script);
  function->unit = PassUnitAndEnd(script);
  return function;
}

BuiltFunction BuildSubstring(ScriptReader& script) {
  auto function = std::make_unique<TnxSqlsfSubString>();
  script.Pass("SUBSTRING", "(");
  function->source = BuildExpression(script);
  script.Pass("FROM");
  function->start = BuildExpression(script);
  // Without FOR, length stays null, which is how the node tells a missing length from a written
  // one.
  if (script.Option("FOR")) function->length = BuildExpression(script);
  function->unit = PassUnitAndEnd(script);
  return function;
}

// Written without brackets, so the single word is the whole call.
BuiltFunction BuildSystemRow(ScriptReader& script) {
  script.Pass("SYSTEM_ROW#");
  return std::make_unique<TnxSqlsfSystemRow>();
}

BuiltFunction BuildTrim(ScriptReader& script) {
  auto function = std::make_unique<TnxSqlsfTrim>();
  // Kept from before the first word, so that the error below points at TRIM and not at the closing
  // bracket.
  const TextPosition position = script.Position();
  script.Pass("TRIM", "(");
  if (script.Option())
    function->kind = script.PassOne<TnxSqlsfTrim::Kind>({"BOTH", "LEADING", "TRAILING"});
  // A lone expression lands in first. In TRIM('x' FROM s), first is 'x' and from is s; in
  // TRIM(FROM s), first is still empty when FROM is met, so s goes there.
  if (script.Option()) function->first = BuildExpression(script);
  // FROM without a character before it changes nothing.
  if (script.Option("FROM"))
    (function->first ? function->from : function->first) = BuildExpression(script);
  script.Pass(")");
  // The grammar lets both expressions be left out, as in TRIM(BOTH), so their absence has to be
  // caught here.
  if (!function->first) RaiseStatementError("TRIM needs a text" + position.Text());
  return function;
}

}  // namespace

BuiltFunction BuildBuiltinFunction(ScriptReader& script) {
  // The order must follow the grammar's alternatives, since the choice is used directly as the
  // index.
  constexpr std::array kAlternatives = {
      BuildCase,   BuildCast,     BuildCharLength, BuildOctetLength, BuildCoalesce, BuildExtract,
      BuildNullIf, BuildPosition, BuildSubstring,  BuildSystemRow,   BuildTrim};
  return kAlternatives[script.Alternative()](script);
}

}  // namespace nx
