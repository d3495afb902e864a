#include "engine/sql/plan/join/outer_steps.h"

#include <algorithm>

#include "engine/sql/condition/condition.h"
#include "engine/sql/plan/choice/planner.h"
#include "engine/sql/plan/join/inner_loop.h"

namespace nx {
namespace {

// Searches the table by every term, if there is an index for each of them.
TnxSqlRowRange PlanRange(PlanRun& run, const std::vector<TnxSqlTableProxy*>& tables,
                         TnxSqlCondExp* on) {
  TnxSqlTableProxy& table = *tables.front();
  std::vector<TnxSqlKeyRelation> relations;
  if (on != nullptr && run.context.optimize) relations = RelationsOfInnermost(run, tables, *on);
  TnxSqlRowRange range(run.context, table, std::move(relations));
  range.ReadAsStored();
  return range;
}

}  // namespace

OuterSteps::OuterSteps(PlanRun& run, const TableExpression& expression)
    : filter_(TestedTermsOf(run, expression.last_condition)) {
  std::vector<TnxSqlTableProxy*> tables = expression.tables;
  for (const TableExpression::OuterTable& outer : expression.outer_tables) {
    tables.insert(tables.begin(), outer.table);
    const std::vector<Factors> terms = TestedTermsOf(run, outer.on);
    steps_.push_back(std::make_unique<InnerLoop>(run.context, PlanRange(run, tables, outer.on),
                                                 terms, NamedTables(run.context, tables, terms),
                                                 /*outer_join=*/true));
  }
}

OuterSteps::~OuterSteps() = default;

void OuterSteps::Begin(const PlanRun& run) {
  for (const auto& step : steps_) step->Begin(run);
}

void OuterSteps::End() {
  for (const auto& step : steps_) step->End();
}

bool OuterSteps::Take(PlanRun& run, size_t step, const RowBatch& batch, RowSet rows, RowSink sink) {
  if (step == steps_.size()) return filter_.Pass(run, batch, rows, sink);
  return steps_[step]->Join(run, batch, rows, [&](const RowBatch& joined, RowSet all) {
    return Take(run, step + 1, joined, all, sink);
  });
}

}  // namespace nx
