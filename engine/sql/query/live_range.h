#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <vector>

#include "engine/sql/condition/condition.h"
#include "engine/sql/plan/access/key_bounds.h"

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
  // Tells the log of the relation, and why the segment can't serve it.
  bool Fits(const KeyFactor& key, const TnxSqlIndexSegmentInfo& segment);
  // Of one that fits. Open where the index might disagree with it.
  KeyInterval IntervalOf(const KeyFactor& key, const TnxSqlIndexSegmentInfo& segment);
  [[nodiscard]] bool IsSimple(const KeyFactor& key) const;
  void LogRelation(const KeyFactor& key) const;
  void AddEnds(const KeyInterval& interval, bool ascending);

  TnxSqlContext& context_;
  const TnxSqlTableProxy& table_;
  std::vector<std::optional<KeyFactor>> relations_;  // for each factor, if it is one
  std::vector<Variant> low_;
  std::vector<Variant> high_;
  uint32_t partial_length_ = 0;
};

}  // namespace nx
