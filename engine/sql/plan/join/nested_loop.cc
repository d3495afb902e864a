#include "engine/sql/plan/join/nested_loop.h"

#include <algorithm>
#include <utility>

#include "engine/base/scope_exit.h"
#include "engine/base/thread/stack_room.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/plan/access/costs.h"
#include "engine/sql/tree/sql_error.h"

namespace nx {
namespace {

using Terms = std::vector<Factors>;

std::vector<TnxSqlTableProxy*> TablesOf(std::span<const TnxSqlRowRange> ranges) {
  std::vector<TnxSqlTableProxy*> tables;
  for (const TnxSqlRowRange& range : ranges) tables.push_back(&range.Table());
  return tables;
}

Terms WithFilters(Terms terms, const Factors& filters) {
  if (!filters.empty()) terms.push_back(filters);
  return terms;
}

}  // namespace

TnxSqlRowRangeList::TnxSqlRowRangeList(TnxSqlContext& context, std::vector<TnxSqlRowRange> ranges,
                                       const Terms& terms, const Factors& filters,
                                       InnerLoop::Use use)
    : tables_(TablesOf(ranges)),
      terms_(terms),
      filters_(filters),
      use_(use),
      named_(context, tables_, WithFilters(terms, filters)),
      ranges_(std::move(ranges)),
      loops_(tables_.size() - 1) {
  FindLevels();
  for (TnxSqlTableProxy* table : std::span(tables_).subspan(1)) table->detach_batches = true;
  PlanOutermost(context);
}

void TnxSqlRowRangeList::FindLevels() {
  const auto level_of = [&](const TnxSqlTableProxy* table) {
    return static_cast<size_t>(std::ranges::find(tables_, table) - tables_.begin());
  };
  for (const Factors& term : terms_) {
    std::vector<size_t>& levels = levels_.emplace_back();
    for (const TnxSqlCondFactor* factor : term) {
      size_t innermost = tables_.size() - 1;
      for (const TnxSqlTableProxy* table : named_.By(*factor))
        innermost = std::min(innermost, level_of(table));
      levels.push_back(innermost);
    }
  }
}

void TnxSqlRowRangeList::PlanOutermost(TnxSqlContext& context) {
  TnxSqlRowRange& range = ranges_.back();
  const Terms own = TermsAt(tables_.size() - 1);
  const InnerLoop::Use repeated{InnerLoop::Kind::kInner, /*repeated=*/true};
  if (use_.repeated && context.optimize &&
      InnerPlan::Make(context, range, own, named_, repeated).ReplacesScans()) {
    loops_.push_back(std::make_unique<InnerLoop>(context, std::move(range), own, named_, repeated));
    return;
  }
  outermost_.emplace(std::move(range));
  filter_ = RangeFilter(*outermost_, own);
  if (loops_.empty()) {
    if (filter_.IsDecidedByRange()) outermost_->LeadsToSink();
    return;
  }
  if (!named_.HaveQueries()) return;
  // A range by the values of a subquery needs them before its first row.
  const bool needs_query =
      std::ranges::any_of(outermost_->RelationSegments(),
                          [](const auto* segment) { return HoldsQuery(*segment->primary.factor); });
  Terms without_queries = Having(own, [](TnxSqlCondFactor& factor) { return !HoldsQuery(factor); });
  if (!needs_query && without_queries != own)
    without_queries_ = RowFilter(std::move(without_queries));
}

// Filters come before the terms. In "z = 0 OR a / z > 1", a row that a filter behind "z = 0"
// refuses would go on to the division. A filter that may fail itself is tested last, or never.
Terms TnxSqlRowRangeList::TermsAt(size_t level) const {
  Terms here = OwnTermsAt(level);
  Factors first;
  for (TnxSqlCondFactor* filter : filters_) {
    if (!named_.Names(*filter, *tables_[level])) continue;
    if (!filter->MayFail()) {
      first.push_back(filter);
    } else if (here.size() == 1) {
      here.front().push_back(filter);
    }
  }
  if (!first.empty()) {
    for (Factors& term : here) term.insert(term.begin(), first.begin(), first.end());
  }
  return here;
}

Terms TnxSqlRowRangeList::OwnTermsAt(size_t level) const {
  // The condition of an outer join tells which rows are partners, and never drops an outer row. So
  // it is tested as a whole where the partners are found.
  if (use_.kind != InnerLoop::Kind::kInner) return level == 0 ? terms_ : Terms(1);
  // With several terms, a row may go on as long as one of them can still become true.
  Terms here(terms_.size());
  for (size_t term = 0; term < terms_.size(); ++term) {
    for (size_t i = 0; i < terms_[term].size(); ++i) {
      const size_t own = levels_[term][i];
      if (level == own || (terms_.size() > 1 && level < own)) here[term].push_back(terms_[term][i]);
    }
  }
  return here;
}

bool TnxSqlRowRangeList::Iterate(PlanRun& run, RowSink sink) {
  const auto descend = [&](const RowBatch& batch, RowSet rows) {
    return Descend(run, loops_.size(), batch, rows, sink);
  };
  const auto filter = [&](const RowBatch& batch, RowSet rows, bool exact) {
    return filter_.Pass(run, batch, rows, exact, loops_.empty() ? sink : descend);
  };
  if (loops_.empty()) return outermost_->Scan(run, filter);

  begun_ = loops_.size();
  const ScopeExit end([&] {
    for (size_t level = begun_; level < loops_.size(); ++level) loops_[level]->End();
  });
  if (!run.one_by_one && HasNoCombination(run)) return true;
  if (!(outermost_ ? outermost_->Scan(run, filter) : descend(RowBatch{{}, 1}, FirstRows(1))))
    return false;
  for (size_t level = loops_.size(); level-- > begun_;) {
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
  if (!named_.HaveQueries() && !IsFarCheaper(kCostOfSample, outer_rows)) return false;
  for (size_t level = loops_.size(); level-- > 0;) {
    if (LoopAt(run, level).HasNoRow(run, outer_rows)) return true;
  }
  if (!without_queries_) return false;
  // Cheap subqueries may leave no row. Then a larger table would be kept in vain for this look.
  constexpr double kMostCost = 1'000'000;  // a hundredth of a second
  if (CostOfKeeping(tables_[loops_.size() - 1]->GetRecordCount(/*estimate=*/true)) > kMostCost)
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
  if (!run.GoesOn()) return false;
  if (level == 0) return sink(batch, rows);
  if (!HasStackRoom()) RaiseStatementError("Too many tables are joined");
  return LoopAt(run, level - 1).Join(run, batch, rows, [&](const RowBatch& joined, RowSet all) {
    return Descend(run, level - 1, joined, all, sink);
  });
}

InnerLoop& TnxSqlRowRangeList::LoopAt(PlanRun& run, size_t level) {
  std::unique_ptr<InnerLoop>& loop = loops_[level];
  if (level < begun_) {
    if (loop == nullptr) {
      loop = std::make_unique<InnerLoop>(run.context, std::move(ranges_[level]), TermsAt(level),
                                         named_, use_);
    }
    loop->Begin(run);
    begun_ = level;
  }
  return *loop;
}

}  // namespace nx
