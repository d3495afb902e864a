#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "engine/sql/condition/condition.h"
#include "engine/sql/plan/key_bounds.h"

namespace nx {

// A range of an index that holds all rows for which a term is true, and maybe others: both ends
// belong to it, and the filter of the live result drops what is too much.
class LiveRange {
 public:
  // Takes equalities for the first fields of the index, and then a prefix or bounds for one more.
  LiveRange(TnxSqlContext& context, const TnxSqlTableProxy& table, const IndexInfo& index,
            const TnxSqlCondTerm& term);

  // How many fields it says something about; 0 when it is no range.
  [[nodiscard]] size_t Depth() const { return std::max(low_.size(), high_.size()); }
  // On a proxy of the same table whose active index is that one.
  void SetOn(TnxSqlTableProxy& table) const;

 private:
  // False when no further field can be used.
  bool Narrow(const TnxSqlIndexSegmentInfo& segment);
  void FindBounds(const TnxSqlIndexSegmentInfo& segment);
  void FindClosure(const TnxSqlIndexSegmentInfo& segment, bool upper);
  // Open unless the segment can serve the relation.
  KeyInterval IntervalOf(const KeyFactor& key, const TnxSqlIndexSegmentInfo& segment);
  void AddEnds(const KeyInterval& interval, bool ascending);

  TnxSqlContext& context_;
  const TnxSqlTableProxy& table_;
  std::vector<KeyFactor> relations_;
  std::vector<Variant> low_;
  std::vector<Variant> high_;
  uint32_t partial_length_ = 0;
};

}  // namespace nx
