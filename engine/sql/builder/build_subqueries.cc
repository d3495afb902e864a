#include <utility>

#include "engine/sql/builder/builders.h"
#include "engine/sql/query/subqueries.h"

namespace nx {
namespace {

// "(" select ")"
std::unique_ptr<TnxSqlSELECT> BuildBracketedSelect(ScriptReader& script) {
  script.Pass("(");
  std::unique_ptr<TnxSqlSELECT> select = BuildSelect(script);
  script.Pass(")");
  return select;
}

}  // namespace

std::unique_ptr<TnxSqlCP> BuildExists(ScriptReader& script) {
  auto exists = std::make_unique<TnxSqlCPExists>();
  script.Pass("EXISTS");
  exists->select = BuildBracketedSelect(script);
  return exists;
}

std::unique_ptr<TnxSqlCP> BuildUnique(ScriptReader& script) {
  auto unique = std::make_unique<TnxSqlCPUnique>();
  script.Pass("UNIQUE", "(");
  unique->query = BuildQueryExpression(script);
  script.Pass(")");
  return unique;
}

std::unique_ptr<TnxSqlCP> BuildMatch(ScriptReader& script,
                                     std::unique_ptr<TnxSqlSimpleExpression> tested) {
  auto match = std::make_unique<TnxSqlCPMatch>();
  match->tested = std::move(tested);
  script.Pass("MATCH");
  match->unique = script.Option("UNIQUE");
  if (script.Option())
    match->kind = script.PassOne<TnxSqlCPMatch::Kind>({"SIMPLE", "PARTIAL", "FULL"});
  match->select = BuildBracketedSelect(script);
  return match;
}

std::unique_ptr<Quantifier> BuildQuantifiedSubquery(ScriptReader& script) {
  auto quantifier = std::make_unique<TnxSqlAllOrAnyClause>();
  quantifier->all = script.PassOne({"ALL", "ANY", "SOME"}) == 0;
  quantifier->select = BuildBracketedSelect(script);
  return quantifier;
}

std::unique_ptr<TnxSqlIn> BuildInSubquery(ScriptReader& script) {
  auto in = std::make_unique<TnxSqlInSub>();
  in->select = BuildSelect(script);
  return in;
}

}  // namespace nx
