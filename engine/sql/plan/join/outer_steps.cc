#include "engine/sql/plan/join/outer_steps.h"

#include <algorithm>
#include <utility>

#include "engine/sql/condition/condition.h"
#include "engine/sql/plan/choice/planner.h"
#include "engine/sql/plan/join/inner_loop.h"

namespace nx {
namespace {

using Tables = std::vector<TnxSqlTableProxy*>;

// Searches the first table by every term, if there is an index for each of them.
std::vector<TnxSqlKeyRelation> FindRelations(PlanRun& run, const Tables& tables,
                                             const std::vector<Factors>& terms) {
  return run.context.optimize ? RelationsOfInnermost(run, tables, terms)
                              : std::vector<TnxSqlKeyRelation>();
}

}  // namespace

OuterSteps::OuterSteps(PlanRun& run, const TableExpression& expression)
    : repeated_(expression.correlated), filter_(TestedTermsOf(run, expression.last_condition)) {
  Tables before = expression.tables;
  for (const TableExpression::OuterTables& outer : expression.outer_tables)
    PlanStep(run, outer, before);
}

OuterSteps::~OuterSteps() = default;

// Plans the loops of one LEFT JOIN. Each next table is one in which an index finds the partners of
// the rows before it, if there is such a table.
void OuterSteps::PlanStep(PlanRun& run, const TableExpression::OuterTables& outer, Tables& before) {
  Step& step = steps_.emplace_back();
  std::vector<Factors> untested = TestedTermsOf(run, outer.on);
  Tables left = outer.tables;
  Tables all = before;
  all.insert(all.end(), left.begin(), left.end());
  const NamedTables named(run.context, all, untested);
  while (!left.empty()) {
    // True if the factor can be tested as soon as `next` has a row.
    const auto is_ready = [&](const TnxSqlTableProxy* next, const TnxSqlCondFactor& factor) {
      return std::ranges::none_of(left, [&](const TnxSqlTableProxy* table) {
        return table != next && named.Names(factor, *table);
      });
    };
    const auto plan = [&](TnxSqlTableProxy* next) {
      Tables tables = {next};
      tables.insert(tables.end(), before.begin(), before.end());
      return FindRelations(run, tables, Having(untested, [&](TnxSqlCondFactor& factor) {
                             return is_ready(next, factor);
                           }));
    };
    const auto is_connected = [&](const TnxSqlKeyRelation& relation) {
      return named.By(*relation.segments.front().primary.factor).size() > 1;
    };
    size_t place = 0;
    std::vector<TnxSqlKeyRelation> relations;
    while (left.size() > 1 && place < left.size()) {
      relations = plan(left[place]);
      if (!relations.empty() && is_connected(relations.front())) break;
      ++place;
    }
    if (left.size() == 1 || place == left.size()) relations = plan(left[place = 0]);

    TnxSqlTableProxy* const next = left[place];
    TnxSqlRowRange range(run.context, *next, std::move(relations));
    range.ReadAsStored();
    std::vector<Factors> terms = untested;
    if (outer.tables.size() > 1) {
      const auto ready = [&](TnxSqlCondFactor& factor) { return is_ready(next, factor); };
      terms = Having(untested, ready);
      untested = Having(untested, [&](TnxSqlCondFactor& factor) { return !ready(factor); });
    }
    step.tables.push_back(next);
    const InnerLoop::Use use{.outer_join = outer.tables.size() == 1, .repeated = repeated_};
    step.loops.push_back(
        std::make_unique<InnerLoop>(run.context, std::move(range), terms, named, use));
    before.insert(before.begin(), next);
    left.erase(left.begin() + static_cast<ptrdiff_t>(place));
  }
}

void OuterSteps::Begin(PlanRun& run) {
  for (const Step& step : steps_) {
    for (const auto& loop : step.loops) loop->Begin(run);
  }
}

void OuterSteps::End() {
  for (const Step& step : steps_) {
    for (const auto& loop : step.loops) loop->End();
  }
}

bool OuterSteps::Take(PlanRun& run, size_t step, const RowBatch& batch, RowSet rows, RowSink sink) {
  if (step == steps_.size()) return filter_.Pass(run, batch, rows, sink);
  if (steps_[step].loops.size() > 1) {
    return std::ranges::all_of(rows,
                               [&](RowNumber row) { return TakeRow(run, step, batch, row, sink); });
  }
  return steps_[step].loops.front()->Join(
      run, batch, rows,
      [&](const RowBatch& joined, RowSet all) { return Take(run, step + 1, joined, all, sink); });
}

bool OuterSteps::TakeRow(PlanRun& run, size_t step, const RowBatch& batch, RowNumber row,
                         RowSink sink) {
  const auto& [tables, loops] = steps_[step];
  bool matched = false;
  const auto descend = [&](auto& self, size_t level, const RowBatch& outer, RowSet rows) -> bool {
    if (level == loops.size()) {
      matched = true;
      return Take(run, step + 1, outer, rows, sink);
    }
    return loops[level]->Join(run, outer, rows, [&](const RowBatch& joined, RowSet all) {
      return self(self, level + 1, joined, all);
    });
  };
  if (!descend(descend, 0, batch, {&row, 1})) return false;
  if (matched) return true;

  std::vector<CurrentRow> missing;
  for (TnxSqlTableProxy* table : tables) {
    table->SetNullRow();
    missing.push_back(*table);
  }
  std::vector<RowBatch::Source> sources;
  for (size_t i = 0; i < tables.size(); ++i)
    sources.push_back({tables[i], &missing[i].record, &missing[i].ref});
  for (const RowBatch::Source& source : batch.sources)
    sources.push_back({source.table, source.records + row, source.refs + row});
  return Take(run, step + 1, {sources, 1}, FirstRows(1), sink);
}

}  // namespace nx
