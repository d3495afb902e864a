// Builders whose statements are still being written. Each goes when its own file lands.

#include "engine/sql/build/build.h"
#include "engine/sql/condition/comparison.h"
#include "engine/sql/condition/in_predicate.h"
#include "engine/sql/query/clauses.h"
#include "engine/sql/tree/root_node.h"

namespace nx {
namespace {

[[noreturn]] void Raise() { RaiseStatementError("Method not implemented:"); }

}  // namespace

void BuildOrderOptions(ScriptReader& script, OrderOptions& options) {
  using enum OrderOptions::Nulls;
  BuildCollation(script, options.collation);
  while (script.Again("IGNORE", "CASE")) options.ignore_case = true;
  options.descending = script.Option() && script.PassOne({"ASC", "DESC"}) == 1;
  if (!script.Option()) return;
  if (script.Alternative() == 1) {
    script.Pass("NO", "NULLS");
    options.nulls = kNone;
    return;
  }
  script.Pass("NULLS");
  options.nulls = script.PassOne<OrderOptions::Nulls>({"FIRST", "LAST", {}, {}, "ONLY"});
}

BuiltStatement BuildSelectStatement(ScriptReader&) { Raise(); }
BuiltStatement BuildQueryStatement(ScriptReader&) { Raise(); }
BuiltStatement BuildSelectAllFromQuery(ScriptReader&) { Raise(); }
std::unique_ptr<TnxSqlFac> BuildSubqueryFactor(ScriptReader&) { Raise(); }

std::unique_ptr<TnxSqlCP> BuildExists(ScriptReader&) { Raise(); }
std::unique_ptr<TnxSqlCP> BuildUnique(ScriptReader&) { Raise(); }
std::unique_ptr<TnxSqlCP> BuildMatch(ScriptReader&, std::unique_ptr<TnxSqlSimpleExpression>) {
  Raise();
}
std::unique_ptr<Quantifier> BuildQuantifiedSubquery(ScriptReader&) { Raise(); }
std::unique_ptr<TnxSqlIn> BuildInSubquery(ScriptReader&) { Raise(); }

BuiltStatement BuildUpdate(ScriptReader&) { Raise(); }
BuiltStatement BuildDelete(ScriptReader&) { Raise(); }

}  // namespace nx
