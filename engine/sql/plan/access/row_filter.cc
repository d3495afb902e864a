#include "engine/sql/plan/access/row_filter.h"

#include <algorithm>
#include <optional>

#include "engine/sql/condition/condition.h"

namespace nx {
namespace {

RowSet SelectByAll(TnxSqlContext& context, const Factors& factors, const RowBatch& batch,
                   RowSet rows, RowList& room) {
  for (TnxSqlCondFactor* factor : factors) rows = factor->Select(context, batch, rows, room);
  return rows;
}

}  // namespace

std::vector<Factors> TermsOf(TnxSqlCondExp* condition) {
  if (condition == nullptr) return {Factors()};
  std::vector<Factors> terms;
  for (const auto& term : condition->terms) {
    Factors& factors = terms.emplace_back();
    for (const auto& factor : term->factors) factors.push_back(&*factor);
  }
  return terms;
}

std::vector<Factors> Having(std::vector<Factors> terms,
                            FunctionRef<bool(TnxSqlCondFactor&)> wanted) {
  for (Factors& term : terms)
    std::erase_if(term, [&](TnxSqlCondFactor* factor) { return !wanted(*factor); });
  return terms;
}

bool IsInAll(const std::vector<Factors>& terms, const TnxSqlCondFactor& factor) {
  return std::ranges::all_of(terms, [&](const Factors& term) {
    return std::ranges::any_of(term,
                               [&](TnxSqlCondFactor* other) { return other->Equals(factor); });
  });
}

RowFilter::RowFilter(std::vector<Factors> terms) {
  if (std::ranges::none_of(terms, &Factors::empty)) terms_ = std::move(terms);
}

bool RowFilter::Pass(const PlanRun& run, const RowBatch& batch, RowSet rows, RowSink next) const {
  RowList room;
  if (rows.size() > 1 && !run.one_by_one) {
    std::optional<RowSet> passed;
    try {
      passed = Select(run.context, batch, rows, room);
    } catch (const EnxBaseException& error) {
      if (StopsOperation(error)) throw;
    }
    if (passed) return passed->empty() || next(batch, *passed);
  }
  return std::ranges::all_of(rows, [&](const RowNumber& row) {
    return Select(run.context, batch, {&row, 1}, room).empty() || next(batch, {&row, 1});
  });
}

RowSet RowFilter::Select(TnxSqlContext& context, const RowBatch& batch, RowSet rows,
                         RowList& room) const {
  if (terms_.empty()) return rows;
  if (terms_.size() == 1) return SelectByAll(context, terms_.front(), batch, rows, room);
  std::array<bool, kMostRows> passed;
  std::fill_n(passed.begin(), batch.count, false);
  RowList open_room;
  RowSet open = rows;
  for (const Factors& term : terms_) {
    for (const RowNumber row : SelectByAll(context, term, batch, open, room)) passed[row] = true;
    if (&term != &terms_.back())
      open = KeepRows(open, open_room, [&](RowNumber row) { return !passed[row]; });
  }
  return KeepRows(rows, room, [&](RowNumber row) { return passed[row]; });
}

}  // namespace nx
