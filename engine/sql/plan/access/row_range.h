#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "engine/sql/plan/access/integer_ranges.h"
#include "engine/sql/plan/access/key_bounds.h"
#include "engine/sql/plan/access/plan_run.h"
#include "engine/sql/plan/access/table_surveys.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/value/scratch_values.h"

namespace nx {

// How an index gives the rows of a range in the order that is wanted.
struct IndexOrder {
  Direction direction = Direction::kForward;
  // Read in that direction, the index has the NULLs of some column at the wrong end. So the NULLs
  // and the values of the first columns that aren't fixed are read as ranges of their own. Says for
  // each of these columns whether its NULLs come first.
  std::vector<bool> nulls_first = {};
};

// Reads one table: all of it through its active index, or the ranges of a key relation.
//
// A range holds every row that the relation's factors accept, and maybe others. No row comes twice.
class TnxSqlRowRange {
 public:
  // `exact`: the rows are known to pass the factors that Decides names.
  using Take = FunctionRef<bool(const RowBatch& batch, RowSet rows, bool exact)>;

  TnxSqlRowRange(TnxSqlContext& context, TnxSqlTableProxy& table,
                 std::optional<TnxSqlKeyRelation> relation = std::nullopt);
  // By one relation after the other, as for b.x = a.x OR b.y = a.y.
  TnxSqlRowRange(TnxSqlContext& context, TnxSqlTableProxy& table,
                 std::vector<TnxSqlKeyRelation> relations);

  // Without a relation it is to use no index at all.
  void ReadAsStored() { as_stored_ = true; }
  // From now on the rows come in that order of the index. Without one, the values behind IN are
  // looked up in their own order.
  void UseOrder(std::optional<IndexOrder> order) { order_ = std::move(order); }
  // What a relation finds is to come as it is stored, unless the order of the index is wanted.
  void SortAsStored() { sorts_ = relation_.has_value(); }
  // No other columns of its table are of use. If the keys have them all, no record is read.
  void LimitToColumns(std::span<const TnxSqlFieldProxy* const> columns);
  // A row of an exact range meets no further test on its way to the sink of the run.
  void LeadsToSink() { leads_to_sink_ = true; }

  [[nodiscard]] TnxSqlTableProxy& Table() const { return *table_; }
  [[nodiscard]] const std::optional<TnxSqlKeyRelation>& Relation() const { return relation_; }
  // It has several relations, and Relation gives none.
  [[nodiscard]] bool HasAlternatives() const { return !alternatives_.empty(); }
  // Of the table, and not an automatic one.
  [[nodiscard]] bool HasOwnIndex() const { return relation_ && !relation_->automatic; }
  [[nodiscard]] bool Decides(const TnxSqlCondFactor& factor) const;
  // In so many of the first segments, the rows that the relation's factors accept are all equal.
  [[nodiscard]] size_t EqualSegments() const { return equal_segments_; }
  // With its arguments as they are now, the relation leads to no more than one value for each of
  // its segments.
  bool FindsOneValue(TnxSqlContext& context);

  // The arguments are evaluated for the rows on which the other tables stand. False when `take` has
  // enough. Leaves the table without a range.
  bool Scan(PlanRun& run, Take take);
  // All rows of the table, through the relation's index or through none.
  bool ScanWholeIndex(PlanRun& run, Take take);
  bool ScanAsStored(PlanRun& run, Take take);
  // How many rows Scan would give, about. Not for IN.
  uint32_t Estimate(PlanRun& run);

 private:
  struct Segment {
    KeyBounds primary;
    std::optional<KeyBounds> secondary;
    EquivalentTexts spellings = {};
  };

  bool ScanAlternatives(PlanRun& run, Take take);
  bool SelectIndex();
  bool ScanRanges(PlanRun& run, Take take);
  bool ScanSorted(PlanRun& run, Take take);
  // Nothing when they are too many to be sorted.
  std::optional<std::vector<RefNr>> FindRefs(PlanRun& run);
  // False when no row can be in it. Those behind the first segment that isn't one key don't count.
  bool SetRange(TnxSqlContext& context, std::optional<KeyInterval> first, bool& exact);
  bool SetIntegerRange(TnxSqlContext& context);
  static KeyInterval Evaluate(TnxSqlContext& context, Segment& segment);
  bool ScanIn(PlanRun& run, Take take);
  [[nodiscard]] Direction ReadingDirection() const {
    return order_ ? order_->direction : Direction::kForward;
  }
  bool Read(PlanRun& run, Take take, bool exact);
  // All rows whose keys begin with these values, in the order that is wanted.
  bool ReadApart(PlanRun& run, Take take, bool exact, std::vector<Variant> values, size_t column);
  void SetRangeOfValues(const std::vector<Variant>& values, const std::optional<Variant>& last);
  // The next value behind `last` of the column that follows those in the key.
  std::optional<Variant> FindNextValue(const std::vector<Variant>& values,
                                       const std::optional<Variant>& last);

  TnxSqlTableProxy* table_;
  std::optional<TnxSqlKeyRelation> relation_;
  std::vector<TnxSqlRowRange> alternatives_;
  std::optional<IndexOrder> order_;
  bool as_stored_ = false;
  bool sorts_ = false;
  StoredOrder stored_order_;
  bool keys_only_ = false;
  bool leads_to_sink_ = false;
  std::vector<Segment> segments_;
  size_t equal_segments_ = 0;
  uint64_t scans_ = 0;
  std::optional<IntegerRanges> integer_ranges_;
  std::vector<Variant> starts_;  // of the range, in the order of the index
  std::vector<Variant> ends_;
  std::unique_ptr<TnxSqlUniqueVariantList> in_values_;  // empty between two scans
};

}  // namespace nx
