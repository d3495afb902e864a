#include "engine/sql/plan/access/range_filter.h"

#include <algorithm>
#include <utility>

namespace nx {

RangeFilter::RangeFilter(const TnxSqlRowRange& range, const std::vector<Factors>& terms)
    : all_(terms), undecided_(all_) {
  std::vector<Factors> open =
      Having(terms, [&](TnxSqlCondFactor& factor) { return !range.Decides(factor); });
  // A row of one alternative needn't pass what decides the others.
  if (!range.HasAlternatives() || std::ranges::all_of(open, &Factors::empty))
    undecided_ = RowFilter(std::move(open));
}

}  // namespace nx
