#include <fmt/format.h>

#include <cassert>
#include <string>

#include "engine/sql/builder/builders.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/query/select.h"
#include "engine/sql/query/table_exp.h"
#include "engine/sql/routine/script.h"
#include "engine/sql/text/parser.h"
#include "engine/sql/tree/column_names.h"
#include "engine/sql/tree/node_list.h"
#include "engine/sql/tree/parse.h"

namespace nx {
namespace {

bool BuildSwitchSign(ScriptReader& script, GrammarWord name) {
  script.Pass(name);
  return script.PassOne({"+", "-"}) == 0;
}

TnxSqlCustomSwitch BuildOptionSwitch(ScriptReader& script) {
  TnxSqlCustomSwitch option;
  script.Pass("#OPT", "::");
  option.owner = script.PassRaw();
  script.Pass("::");
  option.name = script.PassRaw();
  if (script.Option("=")) option.value = script.PassString();
  return option;
}

void BuildScriptSwitch(ScriptReader& script, TnxSqlBlock& block) {
  switch (script.Alternative()) {
    case 0:
      return block.log.SetLogging(BuildSwitchSign(script, "#L"));
    case 1:
      script.Pass("#T");
      block.timeout = script.PassInt32();
      return;
    case 2:
      return block.custom_switches.push_back(BuildOptionSwitch(script));
    default:
      return block.log.SetVerbose(BuildSwitchSign(script, "#V"));
  }
}

void BuildStatement(ScriptReader& script, TnxSqlBlock& block, InsertMerger& inserts) {
  StatementSwitches switches;
  while (script.Again()) {
    const uint8_t which = script.Alternative();
    if (which == 0) switches.copy_blobs = BuildSwitchSign(script, "#B");
    if (which == 1) switches.optimize = BuildSwitchSign(script, "#I");
    if (which == 2) switches.simplify = BuildSwitchSign(script, "#S");
  }
  BuiltStatement statement = BuildStatementKind(script);
  // A statement that is a single SELECT needs no query expression around it.
  if (auto* query = dynamic_cast<TnxSqlTableExp*>(statement.get())) {
    if (auto select = query->TakeOnlySelect()) statement = std::move(select);
  }
  if (statement && !inserts.Merge(*statement, script.ParameterCount() > 0)) {
    block.statements.Add(std::move(statement));
    block.switches.push_back(switches);
  }
}

// Passes "SELECT * FROM x" up to its WHERE. Returns false if the script isn't of this form.
bool PassUpToWhere(ScriptReader& script) {
  script.Again();   // switches of the script
  script.Option();  // a statement
  script.Again();   // its switches
  script.Alternative();
  if (script.Alternative() != 1) return false;
  script.Alternative();
  script.Pass("SELECT");
  script.Option();  // DISTINCT
  script.Option();  // TOP
  script.Alternative();
  script.Pass("*");
  script.Again();   // more columns
  script.Option();  // INTO
  script.Option("FROM");
  script.Alternative();
  script.Alternative();
  script.PassRaw();
  script.Option();  // a database
  script.Option();  // an alias
  script.Option();  // names for the columns
  script.Again();   // more tables
  return script.Option("WHERE");
}

}  // namespace

std::unique_ptr<TnxSqlBlock> ParseSqlText(std::string_view text, SyntaxErrorForm form) {
  const TnxSQLParser parser(std::string(text), form);
  ScriptReader script(parser.Tokens(), parser.Choices());
  auto block = std::make_unique<TnxSqlBlock>();
  while (script.Again()) BuildScriptSwitch(script, *block);
  InsertMerger inserts;
  do {
    if (script.Option()) BuildStatement(script, *block, inserts);
  } while (script.Again(";"));
  script.Option(";");
  script.Pass("<eof>");
  assert(script.AtEnd());
  block->parameter_count = script.ParameterCount();
  return block;
}

std::unique_ptr<TnxSqlNode> ParseSqlCondition(std::string_view text) {
  const TnxSQLParser parser(fmt::format("SELECT * FROM x WHERE {};", text),
                            SyntaxErrorForm::kShort);
  ScriptReader script(parser.Tokens(), parser.Choices());
  if (!PassUpToWhere(script))
    throw EnxInternalSQLException("Only simple SELECTs are supported in SQL filters");
  std::unique_ptr<TnxSqlNode> condition = BuildCondition(script);
  const TTokenList& tokens = parser.Tokens();
  size_t end = script.Mark();
  const TokenCode next = tokens.GetTokenType(end);
  if (next == Token("UNION") || next == Token("EXCEPT") || next == Token("INTERSECT"))
    throw EnxInternalSQLException("Set operations are not supported in this context");
  while (tokens.GetTokenType(end) == Token(";")) ++end;
  if (!condition || end + 1 != tokens.Count()) RaiseNoStandAloneCondition(text);
  return condition;
}

std::unique_ptr<TnxSqlNodeList> BuildColumnNameList(ScriptReader& script) {
  auto list = std::make_unique<TnxSqlNodeList>();
  do {
    auto column = std::make_unique<TnxSqlInsertItem>();
    column->name = script.PassWritten();
    list->items.Add(std::move(column));
  } while (script.Again(","));
  return list;
}

}  // namespace nx
