#include "engine/sql/plan/join/outer_steps.h"

#include <algorithm>
#include <functional>
#include <numeric>
#include <utility>

#include "engine/base/scope_exit.h"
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

// True if the WHERE leaves out every row that has a partner in the table, as in
//
//   SELECT p.name FROM pupils p LEFT JOIN marks m ON m.pupil = p.id WHERE m.pupil IS NULL
//
// Then one partner is enough, unless a factor that may fail would have to be tested for all of
// them.
bool WantsOnlyUnmatched(TnxSqlContext& context, const TnxSqlTableProxy& table,
                        const std::vector<Factors>& on, const std::vector<Factors>& where) {
  const auto equals_value = [&](TnxSqlCondFactor& factor, const TnxSqlFieldProxy& column) {
    const auto key = KeyFactor::Of(context, factor, table);
    return key && key->column == &column && key->operation == SqlOperator::kEqual &&
           !key->matches_null;
  };
  const auto has_value = [&](const TnxSqlFieldProxy& column) {
    return column.Descriptor().Required() || std::ranges::all_of(on, [&](const Factors& term) {
             return std::ranges::any_of(term,
                                        [&](auto* one) { return equals_value(*one, column); });
           });
  };
  const auto refuses_partner = [&](TnxSqlCondFactor* factor) {
    const auto key = KeyFactor::Of(context, *factor, table);
    return key && key->operation == SqlOperator::kEqual && key->matches_null &&
           has_value(*key->column);
  };
  const auto may_fail = [](const Factors& term) {
    return std::ranges::any_of(term, &TnxSqlCondFactor::MayFail);
  };
  const auto refuses_partners = [&](const Factors& term) {
    const auto first = std::ranges::find_if(term, [&](TnxSqlCondFactor* factor) {
      return factor->MayFail() || refuses_partner(factor);
    });
    return first != term.end() && refuses_partner(*first);
  };
  return std::ranges::none_of(on, may_fail) && std::ranges::all_of(where, refuses_partners);
}

}  // namespace

OuterSteps::OuterSteps(PlanRun& run, const TableExpression& expression)
    : repeated_(expression.correlated) {
  const std::vector<Factors> where = TestedTermsOf(run, expression.last_condition);
  Tables placed = expression.tables;
  for (const TableExpression::OuterTables& outer : expression.outer_tables)
    PlanStep(run, outer, where, placed);
  PlanFilters(run, where, expression.tables);
}

OuterSteps::~OuterSteps() = default;

// Lets each step test what it can. Subqueries wait for the rows that pass everything else. If a
// factor may fail, all stay together, since the others may guard it.
void OuterSteps::PlanFilters(PlanRun& run, std::vector<Factors> where, Tables placed) {
  const auto may_fail = [](const Factors& term) {
    return std::ranges::any_of(term, &TnxSqlCondFactor::MayFail);
  };
  if (steps_.size() > 1 && !run.one_by_one && std::ranges::none_of(where, may_fail)) {
    Tables all = placed;
    for (const Step& step : steps_) all.insert(all.end(), step.tables.begin(), step.tables.end());
    const NamedTables named(run.context, all, where);
    for (Step& step : steps_) {
      placed.insert(placed.end(), step.tables.begin(), step.tables.end());
      const auto can_be_tested = [&](TnxSqlCondFactor& factor) {
        return !HoldsQuery(factor) &&
               std::ranges::all_of(named.By(factor), [&](const TnxSqlTableProxy* table) {
                 return std::ranges::count(placed, table) > 0;
               });
      };
      step.filter = RowFilter(Having(where, can_be_tested));
      if (where.size() == 1) where = Having(where, std::not_fn(can_be_tested));
    }
  }
  filter_ = RowFilter(std::move(where));
}

// Plans the loops of one LEFT JOIN, and adds its tables to `placed`, which has those before them.
void OuterSteps::PlanStep(PlanRun& run, const TableExpression::OuterTables& outer,
                          const std::vector<Factors>& where, Tables& placed) {
  Step& step = steps_.emplace_back();
  step.inner = outer.inner;
  std::vector<Factors> untested = TestedTermsOf(run, outer.on);
  Tables all = placed;
  all.insert(all.end(), outer.tables.begin(), outer.tables.end());
  const NamedTables named(run.context, all, untested);
  const JoinTerm term(run.context, all, untested.front());
  JoinOrder order(placed.size());
  std::iota(order.begin(), order.end(), 0);
  while (order.size() < all.size()) {
    size_t first_left = 0;
    while (std::ranges::count(order, first_left) > 0) ++first_left;
    order.push_back(FindReachedTable(term, order).value_or(first_left));
    TnxSqlTableProxy* const next = all[order.back()];
    placed.insert(placed.begin(), next);
    const auto can_be_tested = [&](const TnxSqlCondFactor& factor) {
      return std::ranges::all_of(named.By(factor), [&](const TnxSqlTableProxy* table) {
        return std::ranges::count(placed, table) > 0;
      });
    };
    const std::vector<Factors> terms = Having(untested, can_be_tested);
    untested = Having(untested, std::not_fn(can_be_tested));
    TnxSqlRowRange range(run.context, *next, FindRelations(run, placed, terms));
    range.ReadAsStored();
    using enum InnerLoop::Kind;
    const bool inner = outer.inner || outer.tables.size() > 1;
    const bool anti =
        !inner && !run.one_by_one && WantsOnlyUnmatched(run.context, *next, terms, where);
    const auto kind = inner ? kInner : anti ? kAnti : kOuter;
    step.tables.push_back(next);
    step.loops.push_back(std::make_unique<InnerLoop>(run.context, std::move(range), terms, named,
                                                     InnerLoop::Use{kind, repeated_}));
  }
}

void OuterSteps::Begin(PlanRun& run) {
  // Join must hand out all combinations, since nothing calls the loops' Finish.
  const ScopeExit restore(
      [&run, before = std::exchange(run.any_order, false)] { run.any_order = before; });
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
  if (step > 0 && !steps_[step - 1].filter.PassesAll()) {
    return steps_[step - 1].filter.Pass(run, batch, rows, [&](const RowBatch& left, RowSet passed) {
      return TakeNext(run, step, left, passed, sink);
    });
  }
  return TakeNext(run, step, batch, rows, sink);
}

bool OuterSteps::TakeNext(PlanRun& run, size_t step, const RowBatch& batch, RowSet rows,
                          RowSink sink) {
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
  const Tables& tables = steps_[step].tables;
  const auto& loops = steps_[step].loops;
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
  if (matched || steps_[step].inner) return true;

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
