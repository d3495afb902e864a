#include "engine/sql/plan/join/search_costs.h"

#include "engine/sql/plan/choice/filter_range.h"

namespace nx {

bool SearchCosts::IsChangeCheaper(PlanRun& run, double cost_of_row, size_t coming) {
  const auto searches = static_cast<double>(coming);
  // Asking for the size of the table costs something too.
  if (!IsFarCheaper(kCostOfEstimate, spent_ + searches * kCostOfSearch)) return false;
  const double rows = RowsToKeep(run);
  const double cost_of_search = SearchesIndex() ? kCostOfSearch : plan_.EndsSoon() ? 1 : rows;
  // For "b.x = a.x AND b.day > 295", only the rows of the last days are kept. The searches have met
  // about the same share of them.
  const double share = plan_.own.PassesAll() ? 1 : (partners_ + 1) / (found_ + 1);
  return IsFarCheaper(rows * (1 + share * cost_of_row), spent_ + searches * cost_of_search);
}

double SearchCosts::RowsToKeep(PlanRun& run) {
  if (!rows_to_keep_) {
    rows_to_keep_ = plan_.way == InnerPlan::Way::kKeepRepeated
                        ? range_.Estimate(run)
                        : EstimateRange(run.context, range_.Table(), {plan_.own_factors});
  }
  return *rows_to_keep_;
}

}  // namespace nx
