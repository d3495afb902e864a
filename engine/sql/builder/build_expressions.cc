/*
 * Builds the tree of a SQL expression from the script: an expression is a chain of terms, a term
 * is a chain of factors, and a factor is an operand with an optional minus. This nesting gives *
 * and / precedence over +, - and ||. Operands lead back to the top through brackets, function
 * arguments and aggregates, so the functions call each other recursively. Each choice the reader
 * holds must be consumed once and in grammar order, even where its value isn't needed.
 */
#include <utility>

#include "engine/sql/builder/builders.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/expression/factors.h"
#include "engine/sql/expression/parameter.h"

namespace nx {
namespace {

// The first name is taken as the column and moves left as more names follow. For a.b it becomes
// the table; for a.b.c it ends as the database, with b as table and c as name. After a.* the name
// stays empty. A bracket behind the name adds arguments.
std::unique_ptr<TnxSqlFieldRef> BuildColumnReference(ScriptReader& script) {
  auto column = std::make_unique<TnxSqlFieldRef>();
  column->name = script.PassWritten();
  if (script.Option(".")) {
    column->table = std::exchange(column->name, {});
    if (script.Alternative() == 1) {
      script.Pass("*");
    } else {
      WrittenText between;
      script.PassQualified(between, column->name);
      if (!between.Empty()) column->database = std::exchange(column->table, between);
    }
  }
  if (script.Option("(")) {
    BuildArgumentList(script, column->arguments);
    script.Pass(")");
  }
  return column;
}

// [ ALL | DISTINCT ] expression
void BuildAggregateArgument(ScriptReader& script, TnxSqlAggregate& aggregate) {
  aggregate.distinct = script.Option() && script.PassOne({"ALL", "DISTINCT"}) == 1;
  aggregate.argument = BuildExpression(script);
}

// COUNT(*) leaves the argument null, and COUNT leaves kind at its initial value. The empty first
// entry in the word list moves MIN to position 1, so no written word yields 0. Something like
// SUM(MAX(x)) is refused once its argument has been built.
std::unique_ptr<TnxSqlAggregate> BuildAggregate(ScriptReader& script) {
  auto aggregate = std::make_unique<TnxSqlAggregate>();
  if (script.Alternative() == 0) {
    script.Pass("COUNT", "(");
    script.Alternative() == 0 ? script.Pass("*") : BuildAggregateArgument(script, *aggregate);
  } else {
    aggregate->kind = script.PassOne<TnxSqlAggregate::Kind>(
        {{}, "MIN", "MAX", "SUM", "AVG", "MED", "STD", "LIST"});
    script.Pass("(");
    BuildAggregateArgument(script, *aggregate);
    if (aggregate->argument->ContainsAggregate())
      throw EnxInternalSQLException("Aggregate functions may not be nested");
  }
  script.Pass(")");
  return aggregate;
}

// The condition branch also takes a bracketed plain expression such as (a + b), which is why the
// result is wrapped as a condition factor.
std::unique_ptr<TnxSqlFac> BuildBracketedOperand(ScriptReader& script) {
  script.Pass("(");
  std::unique_ptr<TnxSqlFac> factor = script.Alternative() == 0
                                          ? MakeFactor<TnxSqlFacCond>(BuildCondition(script))
                                          : BuildSubqueryFactor(script);
  script.Pass(")");
  return factor;
}

// The grammar accepts ":name" only so that this function can refuse it with a clear message.
std::unique_ptr<TnxSqlFacParm> BuildMarker(ScriptReader& script) {
  if (!script.NextIs("?")) throw EnxInternalSQLException("Invalid factor");
  script.Pass("?");
  auto parameter = std::make_unique<TnxSqlFacParm>();
  parameter->number = script.NewParameter();
  return parameter;
}

std::unique_ptr<TnxSqlFac> BuildOperand(ScriptReader& script) {
  switch (script.Alternative()) {
    case 0:
      return MakeFactor<TnxSqlFacLit>(BuildLiteral(script));
    case 1:
      return MakeFactor<TnxSqlFacColumn>(BuildColumnReference(script));
    case 2:
      return MakeFactor<TnxSqlFacFunc>(BuildBuiltinFunction(script));
    case 3:
      return MakeFactor<TnxSqlFacAgg>(BuildAggregate(script));
    case 4:
      return BuildBracketedOperand(script);
    default:
      return BuildMarker(script);
  }
}

// The minus stays with the factor, but for the lowest integer, which has no positive counterpart.
std::unique_ptr<TnxSqlFac> BuildNegativeInteger(ScriptReader& script) {
  // BuildOperand and BuildLiteral would have read these two choices; they are skipped by hand here
  // to keep the reader in step. The number is then read together with its sign, so -5 becomes the
  // literal 5 with negated set, while -9223372036854775808 stays as it is with negated false.
  script.Alternative();  // a literal
  script.Alternative();  // an integer
  const int64_t number = script.PassInt64(/*negative=*/true);
  const bool negated = number != INT64_MIN;
  auto factor =
      MakeFactor<TnxSqlFacLit>(std::make_unique<TnxSqlIntegerLiteral>(negated ? -number : number));
  factor->negated = negated;
  return factor;
}

std::unique_ptr<TnxSqlFac> BuildFactor(ScriptReader& script) {
  const bool negated = script.Option("-");
  if (negated && script.NextIs("<unsigned_integer_literal>")) return BuildNegativeInteger(script);
  std::unique_ptr<TnxSqlFac> factor = BuildOperand(script);
  factor->negated = negated;
  return factor;
}

// operand { operator operand }
template <typename Operand>
void BuildChain(ScriptReader& script, Children<Operand>& operands,
                std::unique_ptr<Operand> (*build)(ScriptReader&),
                std::initializer_list<GrammarWord> operators) {
  // The first operand keeps its initial operation. Later ones carry the operator to their left and
  // its position, so a - b + c is stored flat as a, b with minus, c with plus. The list of
  // operators must follow the order of Operand::Operator.
  operands.Add(build(script));
  while (script.Again()) {
    const TextPosition position = script.Position();
    const auto operation = script.PassOne<typename Operand::Operator>(operators);
    Operand& operand = operands.Add(build(script));
    operand.operation = operation;
    operand.position = position;
  }
}

std::unique_ptr<TnxSqlTerm> BuildTerm(ScriptReader& script) {
  auto term = std::make_unique<TnxSqlTerm>();
  BuildChain(script, term->factors, BuildFactor, {"*", "/"});
  return term;
}

}  // namespace

std::unique_ptr<TnxSqlSimpleExpression> BuildExpression(ScriptReader& script) {
  auto expression = std::make_unique<TnxSqlSimpleExpression>();
  expression->position = script.Position();
  BuildChain(script, expression->terms, BuildTerm, {"+", "-", "||"});
  return expression;
}

void BuildExpressions(ScriptReader& script, Children<TnxSqlSimpleExpression>& expressions) {
  do {
    expressions.Add(BuildExpression(script));
  } while (script.Again(","));
}

std::unique_ptr<TnxSqlSimpleExpressionList> BuildExpressionList(ScriptReader& script) {
  auto list = std::make_unique<TnxSqlSimpleExpressionList>();
  BuildExpressions(script, list->items);
  return list;
}

// Unlike BuildExpressions, which needs at least one item, this accepts an empty pair of brackets
// and then leaves the list untouched.
void BuildArgumentList(ScriptReader& script, Children<TnxSqlSimpleExpression>& arguments) {
  if (script.Option()) BuildExpressions(script, arguments);
}

// The choice between the marker forms is consumed but not used, since BuildMarker looks at the
// text itself.
std::unique_ptr<TnxSqlFacParm> BuildParameter(ScriptReader& script) {
  script.Alternative();
  return BuildMarker(script);
}

}  // namespace nx
