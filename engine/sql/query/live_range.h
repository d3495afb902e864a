#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "engine/sql/condition/condition.h"
#include "engine/sql/plan/access/key_bounds.h"

namespace nx {

// A range of an index that contains all rows for which a term is true, and maybe others. Both ends
// belong to it. The filter of the live result removes rows that don't belong there.
class LiveRange {
 public:
  // Uses equalities for the first fields of the index, and then a prefix or bounds for one more
  // field.
  LiveRange(TnxSqlContext& context, const TnxSqlTableProxy& table, const IndexInfo& index,
            const TnxSqlCondTerm& term);

  // How many fields of the index the range limits; 0 if there is no range.
  [[nodiscard]] size_t Depth() const { return first_.size() + (next_.IsOpen() ? 0 : 1); }
  // Sets the range on a proxy of the same table. Its active index must be the one of the range.
  void SetOn(TnxSqlTableProxy& table) const;

 private:
  // Returns false when no further field can be used.
  bool Narrow(const TnxSqlIndexSegmentInfo& segment);
  void FindBounds(const TnxSqlIndexSegmentInfo& segment);
  void FindClosure(const TnxSqlIndexSegmentInfo& segment, bool upper);
  // Returns whether the segment can serve the relation. If it can't, the log gets the reason.
  bool Fits(const KeyFactor& key, const TnxSqlIndexSegmentInfo& segment);
  // The interval for a relation that fits. Open where the index might disagree with the relation.
  KeyInterval IntervalOf(const KeyFactor& key, const TnxSqlIndexSegmentInfo& segment);
  void LogRelation(const KeyFactor& key) const;

  TnxSqlContext& context_;
  const TnxSqlTableProxy& table_;
  // for each factor: what it says about a column, if it does
  std::vector<std::optional<KeyFactor>> relations_;
  std::vector<Variant> first_;  // the values with which all keys begin
  KeyInterval next_;            // of the field behind these
};

}  // namespace nx
