#include "engine/sql/plan/join/inner_loop.h"

#include <algorithm>
#include <utility>

#include "engine/base/scope_exit.h"
#include "engine/sql/plan/access/costs.h"
#include "engine/sql/plan/choice/automatic_indices.h"

namespace nx {

InnerLoop::InnerLoop(TnxSqlContext& context, TnxSqlRowRange range,
                     const std::vector<Factors>& terms, const NamedTables& named, Use use)
    : range_(std::move(range)),
      plan_(InnerPlan::Make(context, range_, terms, named, use)),
      costs_(plan_, range_),
      search_(range_, terms, plan_, costs_),
      kept_(plan_, range_),
      joined_({&range_.Table()}, use.kind == Kind::kOuter || use.kind == Kind::kAnti) {
  if (use.kind == Kind::kInner && terms.size() == 1 && !plan_.keys.empty()) {
    deferred_ = DeferredJoin::Plan(context, range_, plan_.way == Way::kKeepRepeated, terms.front(),
                                   plan_.keys.front());
  }
}

void InnerLoop::Begin(PlanRun& run) {
  joined_.Begin(run);
  if (watch_.NoticesChange(run.context, range_.Table()) || !plan_.serves_next_run ||
      order_ != range_.Order()) {
    Forget();
    // Beside stored functions, the table is kept only where no index finds the partners. Kept rows
    // would be out of date once a function has changed the table, or the answer of a subquery that
    // chose them. And before that subquery is asked, functions would be called for rows that it
    // refuses.
    const bool reads_each_time = plan_.way == Way::kReadOrKeep || plan_.way == Way::kCompare ||
                                 run.finds_rows_first || plan_.has_own_queries;
    way_ = run.one_by_one && reads_each_time ? Way::kReadEachTime : plan_.way;
    order_ = range_.Order();
  }
  defers_ = deferred_ != nullptr && run.any_order && !run.one_by_one && !kept_.IsRead() &&
            !costs_.IsChangeCheaper(run, kCostOfKeptRow, /*coming=*/0);
}

bool InnerLoop::HasNoRow(PlanRun& run, double outer_rows) {
  constexpr double kFarSmaller = 10;
  if (plan_.serves_next_run || plan_.kind != Kind::kInner || way_ == Way::kReadEachTime ||
      way_ == Way::kReadOrIndex)
    return false;
  const double count = range_.Table().GetRecordCount(/*estimate=*/true);
  const bool saves_queries = run.reads_elsewhere && way_ == Way::kKeepRepeated;
  if ((!saves_queries && !IsFarCheaper(kFarSmaller * count, outer_rows)) ||
      (count > 0 && plan_.own_without_queries.PassesAll()))
    return false;
  bool found = false;
  const auto find = [&](const RowBatch& batch, RowSet rows, bool /*exact*/) {
    return plan_.own_without_queries.Pass(run, batch, rows, [&](const RowBatch&, RowSet) {
      found = true;
      return false;
    });
  };
  try {
    // Any other range depends on the outer rows.
    way_ == Way::kKeepRepeated ? range_.Scan(run, find) : range_.ScanAsStored(run, find);
  } catch (const EnxBaseException& error) {
    // If the outer tables have any row, the loop will meet the error again.
    if (StopsOperation(error)) throw;
    found = true;
  }
  return !found;
}

bool InnerLoop::Join(PlanRun& run, const RowBatch& outer, RowSet rows, RowSink next) {
  // A few rows are searched at once. That costs less than Gather, which asks for the table's size.
  if (defers_ &&
      (way_ != Way::kReadOrKeep ||
       IsFarCheaper(kCostOfEstimate, static_cast<double>(rows.size()) * kCostOfSearch))) {
    if (deferred_->Gather(run, outer, rows)) return true;
    if (!Finish(run, next)) return false;
  }
  return JoinNow(run, outer, rows, next);
}

bool InnerLoop::Finish(PlanRun& run, RowSink next) {
  if (!std::exchange(defers_, false)) return true;
  const ScopeExit count([&, before = run.rows_read] { costs_.AddScan(run.rows_read - before); });
  const auto search = [&](const RowBatch& outer, RowSet rows) {
    return JoinNow(run, outer, rows, next);
  };
  return deferred_->Finish(run, /*keeps=*/plan_.way != Way::kReadEachTime, search, next);
}

bool InnerLoop::JoinNow(PlanRun& run, const RowBatch& outer, RowSet rows, RowSink next) {
  if (plan_.kind == Kind::kAnti) {
    RowList room;
    rows = Select(run, outer, rows, /*wanted=*/false, room);
    return joined_.Join(outer, next, [&] {
      return std::ranges::all_of(rows, [&](RowNumber row) { return joined_.EndRow(row); });
    });
  }
  Advance(run, outer, rows);
  return kept_.IsRead() ? kept_.Join(run, outer, rows, joined_, next)
                        : search_.Join(run, outer, rows, joined_, next);
}

RowSet InnerLoop::Select(PlanRun& run, const RowBatch& outer, RowSet rows, bool wanted,
                         RowList& room) {
  FoundRows found;
  for (RowSet left = rows; !left.empty(); left = left.subspan(1)) {
    // After any row, it may be time for another way.
    Advance(run, outer, left);
    if (kept_.IsRead()) {
      kept_.FindAny(run, outer, left, found);
      break;
    }
    found[left.front()] = search_.HasPartner(run, outer, left.front());
  }
  return KeepRows(rows, room, [&](RowNumber row) { return found[row] == wanted; });
}

void InnerLoop::Advance(PlanRun& run, const RowBatch& outer, RowSet rows) {
  // Some changes aren't known beforehand, such as those by a function whose view calls another one.
  if (run.one_by_one && watch_.NoticesChange(run.context, range_.Table())) {
    Forget();
    search_.LeaveIndex();
    way_ = Way::kReadEachTime;
  }
  // Of the outer rows that were gathered, Finish hands out one batch after the other.
  const size_t gathered = deferred_ != nullptr && !defers_ ? deferred_->Count() : 0;
  const size_t coming = std::max(rows.size(), gathered);
  if (!kept_.IsRead()) {
    if (PaysToKeep(run, coming)) {
      Keep(run);
      if (way_ == Way::kCompare && kept_.IsRead() && IndexFindsFewer(run, outer, rows)) {
        kept_.Forget();
        way_ = Way::kReadEachTime;
      }
    } else if (way_ == Way::kReadOrIndex && !search_.IsIndexed() && !KeepsOrder() &&
               costs_.IsChangeCheaper(run, kCostOfIndexedRow, coming)) {
      search_.UseIndex(run.context, *plan_.indexable);
    }
  }
  if (kept_.NeedsQueries(run, outer, rows)) Keep(run);
}

bool InnerLoop::PaysToKeep(PlanRun& run, size_t coming) {
  switch (way_) {
    case Way::kKeepAtOnce:
    case Way::kCompare:
      return true;
    case Way::kReadOrKeep:
      // The hash can't find the partners in the order in which several searches find them.
      if (range_.HasAlternatives() && plan_.kind < Kind::kAnti && !run.any_order) return false;
      return costs_.IsChangeCheaper(run, kept_.CostOfRow(), coming);
    case Way::kKeepRepeated:
      // Behind a second outer row there are mostly many more. A subquery may end with any row.
      return (!plan_.serves_next_run && costs_.IsAnySpent() && !plan_.EndsSoon()) ||
             costs_.IsChangeCheaper(run, kept_.CostOfRow(), coming);
    case Way::kReadEachTime:
    case Way::kReadOrIndex:
      return false;
  }
  return false;
}

bool InnerLoop::IndexFindsFewer(PlanRun& run, const RowBatch& outer, RowSet rows) {
  constexpr size_t kMostSamples = 8;
  const size_t samples = std::min(rows.size(), kMostSamples);
  double found = 0;
  for (size_t i = 0; i < samples; ++i) {
    outer.StandOn(rows[i * rows.size() / samples]);
    found += range_.Estimate(run);
  }
  const double search = kCostOfSearch + kCostOfFoundRow * found / static_cast<double>(samples);
  return IsFarCheaper(search, kept_.CostOfProbe());
}

void InnerLoop::Keep(PlanRun& run) {
  KeptTable::Outcome outcome = kept_.Read(run);
  if (outcome == KeptTable::Outcome::kRefused && !plan_.keys.empty()) {
    kept_.AllowSpilling();
    if (!CanSearch(run.context)) {
      outcome = kept_.Read(run);
    } else if (way_ == Way::kReadOrKeep) {
      // If the searches find many other rows, it will pay to keep the table even so.
      return;
    }
  }
  if (outcome == KeptTable::Outcome::kKept) return;
  way_ = range_.Relation() || !plan_.indexable ? Way::kReadEachTime : Way::kReadOrIndex;
  if (way_ == Way::kReadOrIndex) search_.UseIndexAgain();
}

bool InnerLoop::CanSearch(TnxSqlContext& context) const {
  if (way_ != Way::kKeepRepeated) return range_.Narrows();
  return !range_.Relation() && plan_.indexable && plan_.keys.front().Count() == 1 &&
         !KeepsOrder() &&
         TnxSqlRowRange(context, range_.Table(), AutomaticRelation(*plan_.indexable)).Narrows();
}

void InnerLoop::End() {
  if (deferred_ != nullptr) deferred_->Forget();
  if (!plan_.serves_next_run) return Forget();
  // Nothing may stand on rows that the next change of the table frees.
  if (kept_.IsRead()) range_.Table().SetNullRow();
  if (search_.IsIndexed()) range_.Table().SetIndex({});
}

void InnerLoop::Forget() {
  costs_.Forget();
  kept_.Forget();
  // Without a key, the next run would only scan the table until it comes back to the index.
  if (plan_.serves_next_run || !plan_.keys.empty()) search_.LeaveIndex();
}

}  // namespace nx
