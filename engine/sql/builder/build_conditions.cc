#include <fmt/format.h>

#include <array>
#include <utility>

#include "engine/sql/builder/builders.h"
#include "engine/sql/condition/comparison.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/condition/contains_predicate.h"
#include "engine/sql/condition/in_predicate.h"
#include "engine/sql/condition/is_predicate.h"
#include "engine/sql/condition/like_predicate.h"

namespace nx {
namespace {

using Expression = std::unique_ptr<TnxSqlSimpleExpression>;
using Predicate = std::unique_ptr<TnxSqlCP>;

Predicate BuildComparison(ScriptReader& script, Expression left) {
  auto comparison = std::make_unique<TnxSqlCPSimple>();
  comparison->left = std::move(left);
  comparison->position = script.Position();
  comparison->operation =
      script.PassOne<SqlOperator>({{}, "=", "<=", "<", ">", ">=", "<>", "%", "%%"});
  if (script.Alternative() == 0) {
    comparison->quantifier = BuildQuantifiedSubquery(script);
    return comparison;
  }
  comparison->right = BuildExpression(script);
  if (comparison->right->IsNullLiteral()) {
    throw EnxInternalSQLException(fmt::format(
        "Comparing against literal NULL is not allowed ({}). Use an IS NULL test instead",
        comparison->position.Text()));
  }
  return comparison;
}

Predicate BuildBetween(ScriptReader& script, Expression tested) {
  auto between = std::make_unique<TnxSqlCPBetween>();
  between->tested = std::move(tested);
  between->negated = script.Option("NOT");
  script.Pass("BETWEEN");
  between->low = BuildExpression(script);
  script.Pass("AND");
  between->high = BuildExpression(script);
  return between;
}

Predicate BuildLike(ScriptReader& script, Expression tested) {
  auto like = std::make_unique<TnxSqlCPLike>();
  like->tested = std::move(tested);
  like->negated = script.Option("NOT");
  script.Pass("LIKE");
  like->pattern = BuildExpression(script);
  if (script.Option("ESCAPE")) like->escape = BuildExpression(script);
  like->ignore_case = script.Option("IGNORE", "CASE");
  return like;
}

std::unique_ptr<TnxSqlIn> BuildInList(ScriptReader& script) {
  auto operand = std::make_unique<TnxSqlInSimple>();
  operand->list = BuildExpressionList(script);
  return operand;
}

Predicate BuildIn(ScriptReader& script, Expression tested) {
  auto in = std::make_unique<TnxSqlCPIn>();
  in->tested = std::move(tested);
  const bool negated = script.Option("NOT");
  script.Pass("IN", "(");
  in->operand = script.Alternative() == 0 ? BuildInSubquery(script) : BuildInList(script);
  in->operand->negated = negated;
  script.Pass(")");
  return in;
}

Predicate BuildIs(ScriptReader& script, Expression tested) {
  auto is = std::make_unique<TnxSqlCPIs>();
  is->tested = std::move(tested);
  script.Pass("IS");
  is->negated = script.Option("NOT");
  is->kind = script.PassOne<TnxSqlCPIs::Kind>({"NULL", "TRUE", "FALSE", "UNKNOWN"});
  return is;
}

void BuildFullTextTerm(ScriptReader& script, TnxSqlFullTextSearchTerm& term) {
  if (!script.Option()) return;
  do {
    TnxSqlFullTextSearchFactor& factor = term.factors.Add();
    factor.negated = script.Option("NOT");
    factor.starts_with = script.Option("STARTS", "WITH");
    factor.word = BuildExpression(script);
  } while (script.Again("AND"));
}

Predicate BuildContains(ScriptReader& script) {
  auto contains = std::make_unique<TnxSqlCPContains>();
  script.Pass("CONTAINS", "(");
  contains->index_name = script.PassWritten();
  script.Pass(",");
  if (script.Option()) {
    do {
      BuildFullTextTerm(script, contains->terms.Add());
    } while (script.Again("OR"));
  }
  script.Pass(")");
  return contains;
}

Predicate BuildTestOfExpression(ScriptReader& script) {
  constexpr std::array kTests = {BuildComparison, BuildBetween, BuildLike,
                                 BuildIn,         BuildMatch,   BuildIs};
  Expression tested = BuildExpression(script);
  if (script.Option()) return kTests[script.Alternative()](script, std::move(tested));
  return TnxSqlCPSimple::Of(std::move(tested), SqlOperator::kNone, nullptr);
}

void BuildTerm(ScriptReader& script, TnxSqlCondTerm& term) {
  constexpr std::array kPredicates = {BuildExists, BuildUnique, BuildContains,
                                      BuildTestOfExpression};
  term.position = script.Position();
  do {
    TnxSqlCondFactor& factor = term.factors.Add();
    factor.position = script.Position();
    factor.negated = script.Option("NOT");
    factor.predicate = kPredicates[script.Alternative()](script);
  } while (script.Again("AND"));
}

}  // namespace

std::unique_ptr<TnxSqlCondExp> BuildCondition(ScriptReader& script) {
  auto condition = std::make_unique<TnxSqlCondExp>();
  do {
    BuildTerm(script, condition->terms.Add());
  } while (script.Again("OR"));
  return condition;
}

}  // namespace nx
