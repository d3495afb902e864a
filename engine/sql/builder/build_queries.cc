/*
 * Builds query trees from the script: SELECT with its clauses, joins, table references and the set
 * operations UNION, EXCEPT and INTERSECT. BuildQuery is the centre; it chooses between a joined
 * table, a plain query and a bracketed one, then adds the set operations that follow. An owner
 * reference is handed down through these calls because a name written behind a query belongs to
 * the table reference that holds it. Clauses are read in the order of the grammar, as the reader
 * only moves forward.
 */
#include <utility>

#include "engine/sql/builder/builders.h"
#include "engine/sql/expression/factors.h"
#include "engine/sql/expression/parameter.h"
#include "engine/sql/query/join.h"
#include "engine/sql/query/subqueries.h"

namespace nx {
namespace {

using TableExp = std::unique_ptr<TnxSqlTableExp>;
using TableRef = std::unique_ptr<TnxSqlTableRef>;

// Declared early because brackets make the builders recursive: BuildQuery reaches
// BuildBracketedQuery, which calls BuildQuery again.
TableExp BuildQuery(ScriptReader& script, TnxSqlTableRef* owner);

WrittenText BuildCorrelation(ScriptReader& script) {
  script.Option("AS");
  return script.PassWritten();
}

// [ correlation ] behind a query: it names the table reference that holds the query.
void BuildAlias(ScriptReader& script, TnxSqlTableRef* owner) {
  if (!script.Option()) return;
  WrittenText alias = BuildCorrelation(script);
  // A query that stands alone has no table reference to take the name, so a name behind it is an
  // error.
  if (owner == nullptr) throw EnxInternalSQLException("Invalid class typecast");
  owner->alias = std::move(alias);
}

// "(" query_expression ")" [ correlation ]
TableExp BuildBracketedQuery(ScriptReader& script, TnxSqlTableRef* owner) {
  script.Pass("(");
  TableExp query = BuildQuery(script, owner);
  script.Pass(")");
  BuildAlias(script, owner);
  return query;
}

TableRef BuildTableReference(ScriptReader& script) {
  if (script.Alternative() == 0) return BuildTablePrimary(script);
  auto reference = std::make_unique<TnxSqlTableRef>();
  // The reference is its own query's owner, so an alias behind the bracket is stored in it.
  reference->query = BuildBracketedQuery(script, reference.get());
  return reference;
}

// A bare JOIN counts as an inner join. OUTER is accepted after LEFT, RIGHT and FULL and changes
// nothing; after INNER it isn't looked for.
TnxSqlJoinTableExp::Kind BuildJoinKind(ScriptReader& script) {
  using enum TnxSqlJoinTableExp::Kind;
  constexpr std::array kKinds = {kInner, kLeft, kRight, kFull};
  constexpr std::array<GrammarWord, 4> kWords = {"INNER", "LEFT", "RIGHT", "FULL"};
  if (!script.Option()) return kInner;
  const size_t choice = script.Alternative();
  script.Pass(kWords[choice]);
  if (choice > 0) script.Option("OUTER");
  return kKinds[choice];
}

// CROSS JOIN ends after its right side. Other joins may have ON or USING but need neither, in
// which case on and using_list both stay null.
void BuildJoinClause(ScriptReader& script, TnxSqlJoinTableExp& join) {
  if (script.Alternative() == 0) {
    script.Pass("CROSS", "JOIN");
    join.kind = TnxSqlJoinTableExp::Kind::kCross;
    join.right = BuildTableReference(script);
    return;
  }
  join.natural = script.Option("NATURAL");
  join.kind = BuildJoinKind(script);
  script.Pass("JOIN");
  join.right = BuildTableReference(script);
  if (!script.Option()) return;
  if (script.Alternative() == 0) {
    script.Pass("ON");
    join.on = BuildCondition(script);
    return;
  }
  script.Pass("USING", "(");
  join.using_list = std::make_unique<TnxSqlUsingList>();
  do {
    join.using_list->items.Add().name = script.PassWritten();
  } while (script.Again(","));
  script.Pass(")");
}

TableExp BuildJoinedTable(ScriptReader& script, TnxSqlTableRef* owner) {
  TableRef left = BuildTableReference(script);
  do {
    auto query = std::make_unique<TnxSqlTableExp>();
    query->join = std::make_unique<TnxSqlJoinTableExp>();
    // Joins nest to the left: a JOIN b JOIN c becomes a join whose left side is a reference
    // holding a JOIN b. The reference read so far moves into the new join, and a fresh one takes
    // its place to hold that join for the next round.
    query->join->left = std::exchange(left, std::make_unique<TnxSqlTableRef>());
    BuildJoinClause(script, *query->join);
    left->query = std::move(query);
  } while (script.Again());
  BuildAlias(script, owner);
  // The last wrapper reference served just the loop, so its query is taken out and the rest is
  // dropped; the alias has gone to the owner.
  return left->query.Take();
}

TableExp BuildParenthesizedQuery(ScriptReader& script, TnxSqlTableRef* owner) {
  auto query = std::make_unique<TnxSqlTableExp>();
  query->nested = BuildBracketedQuery(script, owner);
  return query;
}

// [ ALL | DISTINCT ]
bool BuildAll(ScriptReader& script) {
  // True just for a written ALL; with DISTINCT or nothing, the result is false.
  return script.Option() && script.PassOne({"ALL", "DISTINCT"}) == 0;
}

std::unique_ptr<TnxSqlNonJoinTableTerm> BuildQueryTerm(ScriptReader& script);

std::unique_ptr<TnxSqlNonJoinTableExp> BuildNonJoin(ScriptReader& script) {
  auto query = std::make_unique<TnxSqlNonJoinTableExp>();
  query->term = BuildQueryTerm(script);
  return query;
}

std::unique_ptr<TnxSqlNonJoinTablePrimary> BuildQueryPrimary(ScriptReader& script) {
  auto primary = std::make_unique<TnxSqlNonJoinTablePrimary>();
  switch (script.Alternative()) {
    case 0:
      primary->select = BuildSelect(script);
      // A SELECT has no bracket around it here, so it leaves before the closing bracket that the
      // other two branches share.
      return primary;
    case 1:
      script.Pass("(");
      primary->nested = BuildNonJoin(script);
      break;
    default:
      script.Pass("TABLE", "(");
      primary->routine_call = BuildRoutineCall(script);
  }
  script.Pass(")");
  return primary;
}

std::unique_ptr<TnxSqlNonJoinTableTerm> BuildQueryTerm(ScriptReader& script) {
  auto term = std::make_unique<TnxSqlNonJoinTableTerm>();
  term->primary = BuildQueryPrimary(script);
  // INTERSECT is gathered inside the term and so binds tighter than UNION and EXCEPT, which
  // BuildQuery handles: in a UNION b INTERSECT c, the intersection of b and c is one set term.
  while (script.Again("INTERSECT")) {
    const bool all = BuildAll(script);
    term->intersects.Add(BuildQueryPrimary(script)).intersect_all = all;
  }
  return term;
}

TableExp BuildQuery(ScriptReader& script, TnxSqlTableRef* owner) {
  const uint8_t choice = script.Alternative();
  // Only the joined and the bracketed form can be followed by an alias, so only they get the
  // owner. The plain form starts empty and is filled on the next line.
  TableExp query = choice == 0   ? BuildJoinedTable(script, owner)
                   : choice == 1 ? std::make_unique<TnxSqlTableExp>()
                                 : BuildParenthesizedQuery(script, owner);
  if (choice == 1) query->non_join = BuildNonJoin(script);
  while (script.Again()) {
    const auto kind = script.PassOne<TnxSqlNonJoinTableTerm::SetKind>({"UNION", "EXCEPT"});
    const bool all = BuildAll(script);
    // The operator and ALL are read first but stored on the term to their right, once it has been
    // built.
    TnxSqlNonJoinTableTerm& term = query->set_terms.Add(BuildQueryTerm(script));
    term.set_kind = kind;
    term.set_all = all;
  }
  return query;
}

TableRef BuildFromItem(ScriptReader& script) {
  const uint8_t choice = script.Alternative();
  // A plain table builds its own reference. For the other two forms an empty one is made first,
  // since it must exist as the owner before its query is read.
  TableRef item = choice == 2 ? BuildTablePrimary(script) : std::make_unique<TnxSqlTableRef>();
  if (choice == 0) item->query = BuildJoinedTable(script, item.get());
  if (choice == 1) item->query = BuildParenthesizedQuery(script, item.get());
  if (script.Option("(")) {
    item->column_names = BuildColumnNameList(script);
    script.Pass(")");
  }
  return item;
}

std::unique_ptr<TnxSqlTableRefList> BuildFromClause(ScriptReader& script) {
  auto list = std::make_unique<TnxSqlTableRefList>();
  if (!script.Option("FROM")) {
    // A SELECT without FROM gets one reference to #dummy, so the list is never empty and later
    // steps needn't handle a missing clause.
    list->items.Add().table.Set("#dummy");
    return list;
  }
  do {
    list->items.Add(BuildFromItem(script));
  } while (script.Again(","));
  return list;
}

// Sets either number or expression. A parameter is wrapped as an expression as well, so a caller
// can tell the two cases by whether expression is set.
void BuildTopValue(ScriptReader& script, TnxSqlSELECT::TopValue& value) {
  const uint8_t choice = script.Alternative();
  if (choice == 2) {
    value.number = script.PassInt32();
    return;
  }
  value.expression =
      choice == 0 ? TnxSqlSimpleExpression::Of(BuildParameter(script)) : BuildExpression(script);
}

// Stores a plain number as a number, since the older stored form can't hold an expression.
void BuildTopStart(ScriptReader& script, TnxSqlSELECT::TopValue& value) {
  BuildTopValue(script, value);
  if (!value.expression) return;
  const auto* literal = value.expression->As<TnxSqlIntegerLiteral>();
  // Literals outside 0 to 2147483647 stay expressions, because number holds 32 bits: 10 is
  // converted, 3000000000 is not.
  if (literal == nullptr || literal->value < 0 || literal->value > INT32_MAX) return;
  // The literal lives inside the expression, so its value must be copied before the expression is
  // dropped.
  value.number = static_cast<int32_t>(literal->value);
  value.expression = nullptr;
}

void BuildSelection(ScriptReader& script, TnxSqlSelection& selection) {
  if (script.Alternative() == 0) {
    script.Pass("*");
    // An empty table and name stand for all columns, the same form in which a.* leaves its name
    // empty.
    selection.expression = ColumnExpression({}, {});
    return;
  }
  // A selected item is read as a condition, of which a plain expression is one case, and is then
  // wrapped in a factor to fit the expression field.
  selection.expression =
      TnxSqlSimpleExpression::Of(MakeFactor<TnxSqlFacCond>(BuildCondition(script)));
  if (!script.Option()) return;
  selection.name = std::make_unique<TnxSqlColumn>();
  selection.name->name = BuildCorrelation(script);
}

void BuildGroupColumn(ScriptReader& script, TnxSqlGroupColumn& column) {
  script.PassQualified(column.table, column.column);
  BuildCollation(script, column.collation);
}

// Sorts by a named column or by the number of a column; column is created in both cases and stays
// empty when a number is given.
void BuildOrderItem(ScriptReader& script, TnxSqlOrderItem& item) {
  item.column = std::make_unique<TnxSqlOrderColumn>();
  if (script.Alternative() == 0) {
    script.PassQualified(item.column->table, item.column->column);
  } else {
    item.column_number = script.PassInt32();
  }
  BuildOrderOptions(script, item.options);
}

// item { "," item }
template <typename List, typename Item>
std::unique_ptr<List> BuildList(ScriptReader& script, void (*build)(ScriptReader&, Item&)) {
  auto list = std::make_unique<List>();
  do {
    build(script, list->items.Add());
  } while (script.Again(","));
  return list;
}

}  // namespace

// Clauses that aren't written leave their fields null, except from, which BuildFromClause fills
// regardless. In TOP 10, 5 the count is 10 and the start is 5; PERCENT is read before the comma
// and so applies to the count.
std::unique_ptr<TnxSqlSELECT> BuildSelect(ScriptReader& script) {
  auto select = std::make_unique<TnxSqlSELECT>();
  script.Pass("SELECT");
  select->distinct = script.Option() && script.PassOne({"ALL", "DISTINCT"}) == 1;
  if (script.Option("TOP")) {
    BuildTopValue(script, select->top_count);
    select->top_percent = script.Option("PERCENT");
    if (script.Option(",")) BuildTopStart(script, select->top_start);
  }
  select->selection = BuildList<TnxSqlSelectionList>(script, BuildSelection);
  if (script.Option("INTO")) script.PassQualified(select->into_database, select->into);
  select->from = BuildFromClause(script);
  if (script.Option("WHERE")) select->where = BuildCondition(script);
  if (script.Option("GROUP", "BY"))
    select->group_by = BuildList<TnxSqlGroupColumnList>(script, BuildGroupColumn);
  if (script.Option("HAVING")) select->having = BuildCondition(script);
  if (script.Option("ORDER", "BY"))
    select->order_by = BuildList<TnxSqlOrderList>(script, BuildOrderItem);
  return select;
}

TableRef BuildTablePrimary(ScriptReader& script) {
  auto reference = std::make_unique<TnxSqlTableRef>();
  if (script.Alternative() == 0) {
    script.PassQualified(reference->database, reference->table);
    BuildAlias(script, reference.get());
    return reference;
  }
  script.Pass("TABLE", "(");
  reference->routine = script.PassWritten();
  script.Pass("(");
  BuildArgumentList(script, reference->arguments);
  script.Pass(")", ")");
  // A table made by a routine must have a name, so the correlation is read without asking whether
  // it is there; for a plain table BuildAlias treats it as optional.
  reference->alias = BuildCorrelation(script);
  return reference;
}

// What isn't written keeps its value in options. DESC alone sets descending; ASC and no word give
// false.
void BuildOrderOptions(ScriptReader& script, OrderOptions& options) {
  using enum OrderOptions::Nulls;
  BuildCollation(script, options.collation);
  while (script.Again("IGNORE", "CASE")) options.ignore_case = true;
  options.descending = script.Option() && script.PassOne({"ASC", "DESC"}) == 1;
  if (!script.Option()) return;
  if (script.Alternative() == 0) {
    script.Pass("NULLS");
    // The array is in the order of the words after NULLS, so FIRST gives kFirst, LAST gives
    // kLastRows and ONLY gives kOnly.
    options.nulls = std::array{kFirst, kLastRows, kOnly}[script.PassOne({"FIRST", "LAST", "ONLY"})];
  } else {
    script.Pass("NO", "NULLS");
    options.nulls = kNone;
  }
}

// The brackets around the subquery are passed by BuildBracketedOperand, so none are expected here.
std::unique_ptr<TnxSqlFac> BuildSubqueryFactor(ScriptReader& script) {
  auto factor = std::make_unique<TnxSqlFacSub>();
  factor->select = BuildSelect(script);
  return factor;
}

// With no owner, an alias behind the outermost query raises an error in BuildAlias.
TableExp BuildQueryExpression(ScriptReader& script) { return BuildQuery(script, nullptr); }

BuiltStatement BuildSelectStatement(ScriptReader& script) { return BuildSelect(script); }
BuiltStatement BuildQueryStatement(ScriptReader& script) { return BuildQueryExpression(script); }

// Makes the query the single source of a SELECT of everything. As the query then sits in a table
// reference, an alias behind it has an owner and is accepted, unlike in BuildQueryStatement.
BuiltStatement BuildSelectAllFromQuery(ScriptReader& script) {
  auto item = std::make_unique<TnxSqlTableRef>();
  item->query = BuildQuery(script, item.get());
  return SelectAllFrom(std::move(item));
}

}  // namespace nx
