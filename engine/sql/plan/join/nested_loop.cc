#include "engine/sql/plan/join/nested_loop.h"

#include <algorithm>
#include <unordered_map>
#include <utility>

#include "engine/base/scope_exit.h"
#include "engine/base/thread/stack_room.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/plan/access/costs.h"
#include "engine/sql/plan/choice/named_tables.h"
#include "engine/sql/tree/sql_error.h"

namespace nx {
namespace {

using Terms = std::vector<Factors>;

// Decides where each factor is tested: as soon as all tables that it names have a row.
class FactorLevels {
 public:
  // The innermost table is level 0.
  FactorLevels(const NamedTables& named, std::span<TnxSqlTableProxy* const> tables,
               const Terms& terms)
      : terms_(terms) {
    std::unordered_map<const TnxSqlTableProxy*, size_t> levels;
    for (size_t level = 0; level < tables.size(); ++level) levels.emplace(tables[level], level);
    for (const Factors& term : terms) {
      std::vector<size_t>& of_term = levels_.emplace_back();
      for (const TnxSqlCondFactor* factor : term) {
        size_t innermost = tables.size() - 1;
        for (const TnxSqlTableProxy* table : named.By(*factor))
          innermost = std::min(innermost, levels.at(table));
        of_term.push_back(innermost);
      }
    }
  }

  // The part of the terms to test at this level. With several terms, a row may go on as long as one
  // of them can still become true.
  [[nodiscard]] Terms At(size_t level) const {
    Terms here(terms_.size());
    for (size_t term = 0; term < terms_.size(); ++term) {
      for (size_t i = 0; i < terms_[term].size(); ++i) {
        const size_t own = levels_[term][i];
        if (level == own || (terms_.size() > 1 && level < own))
          here[term].push_back(terms_[term][i]);
      }
    }
    return here;
  }

 private:
  const Terms& terms_;
  std::vector<std::vector<size_t>> levels_;  // of each factor
};

}  // namespace

TnxSqlRowRangeList::TnxSqlRowRangeList(TnxSqlContext& context, std::vector<TnxSqlRowRange> ranges,
                                       const Terms& terms, const Factors& filters,
                                       InnerLoop::Use use) {
  std::vector<TnxSqlTableProxy*> tables;
  for (const TnxSqlRowRange& range : ranges) tables.push_back(&range.Table());
  Terms all = terms;
  all.push_back(filters);
  const NamedTables named(context, tables, all);
  const FactorLevels levels(named, tables, terms);
  // The condition of an outer join tells which rows are partners, and never drops an outer row. So
  // it is tested as a whole where the partners are found.
  const auto own_terms_at = [&](size_t level) {
    if (use.kind == InnerLoop::Kind::kInner) return levels.At(level);
    return level == 0 ? terms : Terms(1);
  };
  // Filters come before the terms. In "z = 0 OR a / z > 1", a row that a filter behind "z = 0"
  // refuses would go on to the division. A filter that may fail itself is tested last, or never.
  const auto terms_at = [&](size_t level) {
    Terms here = own_terms_at(level);
    Factors first;
    for (TnxSqlCondFactor* filter : filters) {
      if (!named.Names(*filter, *tables[level])) continue;
      if (!filter->MayFail()) {
        first.push_back(filter);
      } else if (here.size() == 1) {
        here.front().push_back(filter);
      }
    }
    for (Factors& term : here) term.insert(term.begin(), first.begin(), first.end());
    return here;
  };
  const size_t outermost = tables.size() - 1;
  for (size_t level = 0; level < outermost; ++level) {
    loops_.push_back(std::make_unique<InnerLoop>(context, std::move(ranges[level]), terms_at(level),
                                                 named, use));
    tables[level + 1]->detach_batches = true;
  }
  const Terms own = terms_at(outermost);
  const InnerLoop::Use repeated{InnerLoop::Kind::kInner, /*repeated=*/true};
  if (use.repeated && context.optimize &&
      InnerPlan::Make(context, ranges.back(), own, named, repeated).ReplacesScans()) {
    loops_.push_back(
        std::make_unique<InnerLoop>(context, std::move(ranges.back()), own, named, repeated));
    return;
  }
  outermost_.emplace(std::move(ranges.back()));
  filter_ = RangeFilter(*outermost_, own);
  if (loops_.empty() && filter_.IsDecidedByRange()) outermost_->LeadsToSink();
  // A range by the values of a subquery needs them before its first row.
  const bool needs_query =
      std::ranges::any_of(outermost_->RelationSegments(),
                          [](const auto* segment) { return HoldsQuery(*segment->primary.factor); });
  Terms without_queries = Having(own, [](TnxSqlCondFactor& factor) { return !HoldsQuery(factor); });
  if (!loops_.empty() && !needs_query && without_queries != own)
    without_queries_ = RowFilter(std::move(without_queries));
}

bool TnxSqlRowRangeList::Iterate(PlanRun& run, RowSink sink) {
  const auto descend = [&](const RowBatch& batch, RowSet rows) {
    return Descend(run, loops_.size(), batch, rows, sink);
  };
  const auto filter = [&](const RowBatch& batch, RowSet rows, bool exact) {
    return filter_.Pass(run, batch, rows, exact, loops_.empty() ? sink : descend);
  };
  if (loops_.empty()) return outermost_->Scan(run, filter);

  for (const auto& loop : loops_) loop->Begin(run);
  const ScopeExit end([&] {
    for (const auto& loop : loops_) loop->End();
  });
  if (!run.one_by_one && HasNoCombination(run)) return true;
  if (!(outermost_ ? outermost_->Scan(run, filter) : descend(RowBatch{{}, 1}, FirstRows(1))))
    return false;
  for (size_t level = loops_.size(); level-- > 0;) {
    const auto next = [&](const RowBatch& batch, RowSet rows) {
      return Descend(run, level, batch, rows, sink);
    };
    if (!loops_[level]->Finish(run, next)) return false;
  }
  return true;
}

// In these joins, no subquery is run if no row of "a" is wanted, or none has a partner:
//
//   SELECT ... FROM a, b WHERE a.x = 77 AND b.y IN (SELECT ... WHERE z > b.z)
//   SELECT ... FROM a, b WHERE a.x = b.x + 5000 AND b.y IN (SELECT ...)
//
// Nor is a large outermost table read if a small one has no row for it.
bool TnxSqlRowRangeList::HasNoCombination(PlanRun& run) {
  const double outer_rows = outermost_ && !outermost_->Relation()
                                ? outermost_->Table().GetRecordCount(/*estimate=*/true)
                                : 0;
  if (!run.reads_elsewhere && !IsFarCheaper(kCostOfSample, outer_rows)) return false;
  if (std::ranges::any_of(loops_,
                          [&](const auto& loop) { return loop->HasNoRow(run, outer_rows); }))
    return true;
  if (!run.reads_elsewhere || !without_queries_) return false;
  // Cheap subqueries may leave no row. Then a larger table would be kept in vain for this look.
  constexpr double kMostCost = 1'000'000;  // a hundredth of a second
  if (CostOfKeeping(loops_.back()->Range().Table().GetRecordCount(/*estimate=*/true)) > kMostCost)
    return false;
  const ScopeExit restore(
      [&run, before = std::exchange(run.wants_few, true)] { run.wants_few = before; });
  bool found = false;
  const auto find_partner = [&](const RowBatch& batch, RowSet rows) {
    RowList room;
    found = !loops_.back()->Select(run, batch, rows, /*wanted=*/true, room).empty();
    return !found;
  };
  const auto find = [&](const RowBatch& batch, RowSet rows, bool /*exact*/) {
    return without_queries_->Pass(run, batch, rows, find_partner);
  };
  try {
    outermost_->Scan(run, find);
  } catch (const EnxBaseException& error) {
    // If the subqueries don't keep its row away, the loops will meet the error again.
    if (StopsOperation(error)) throw;
    found = true;
  }
  return !found;
}

bool TnxSqlRowRangeList::Descend(PlanRun& run, size_t level, const RowBatch& batch, RowSet rows,
                                 RowSink sink) {
  if (level == 0) return sink(batch, rows);
  if (!HasStackRoom()) RaiseStatementError("Too many tables are joined");
  return loops_[level - 1]->Join(run, batch, rows, [&](const RowBatch& joined, RowSet all) {
    return Descend(run, level - 1, joined, all, sink);
  });
}

}  // namespace nx
