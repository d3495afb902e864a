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

// How an index returns the rows of a range in the order that is wanted.
struct IndexOrder {
  Direction direction = Direction::kForward;
  size_t keys = 0;  // how many of the wanted keys the rows are sorted by
  // Needed when the index, read in that direction, has the NULLs of some column at the wrong end.
  // Then the NULLs and the values of the first columns that aren't fixed are read as separate
  // ranges. Tells for each of these columns whether its NULLs come first.
  std::vector<bool> nulls_first = {};

  friend bool operator==(const IndexOrder&, const IndexOrder&) = default;
};

// Reads one table: all of it through its active index, or the ranges of a key relation.
//
// A range holds every row that the relation's factors accept, and maybe others. No row comes twice.
class TnxSqlRowRange {
 public:
  // `exact` means that the rows are known to pass the factors for which Decides is true.
  using Take = FunctionRef<bool(const RowBatch& batch, RowSet rows, bool exact)>;

  TnxSqlRowRange(TnxSqlContext& context, TnxSqlTableProxy& table,
                 std::optional<TnxSqlKeyRelation> relation = std::nullopt);
  // Reads the ranges of several relations, one after the other, as for "b.x = a.x OR b.y = a.y".
  TnxSqlRowRange(TnxSqlContext& context, TnxSqlTableProxy& table,
                 std::vector<TnxSqlKeyRelation> relations);

  // Tells that without a relation, the table is read as it is stored, and not by its active index.
  void ReadAsStored() { as_stored_ = true; }
  // From now on the rows come in this order of the index. Without an order, the values behind IN
  // are looked up as the query returns them.
  void UseOrder(std::optional<IndexOrder> order) { order_ = std::move(order); }
  [[nodiscard]] const std::optional<IndexOrder>& Order() const { return order_; }
  // From now on the rows that a relation finds come in the order in which they are stored, unless
  // UseOrder has set another one.
  void SortAsStored() { sorts_ = relation_.has_value(); }
  // Tells that no other columns of the table will be used. If the keys hold all of them, no record
  // is read. The list must outlive the range.
  void LimitToColumns(std::span<const TnxSqlFieldProxy* const> columns) { columns_ = columns; }
  // Tells that rows of an exact range go to the sink without a further test.
  void LeadsToSink() { leads_to_sink_ = true; }

  [[nodiscard]] TnxSqlTableProxy& Table() const { return *table_; }
  [[nodiscard]] const std::optional<TnxSqlKeyRelation>& Relation() const { return relation_; }
  // True if there are several relations. Then Relation() returns none.
  [[nodiscard]] bool HasAlternatives() const { return !alternatives_.empty(); }
  // Those of the relation or, with alternatives, of all relations.
  [[nodiscard]] std::vector<const TnxSqlKeyRelationSegmentData*> RelationSegments() const;
  // True if the relation uses an index of the table, and not an automatic one.
  [[nodiscard]] bool HasOwnIndex() const { return relation_ && !relation_->automatic; }
  // True if all factors of the relation narrow its ranges.
  [[nodiscard]] bool Narrows() const;
  [[nodiscard]] bool Decides(const TnxSqlCondFactor& factor) const;
  // How many of the first segments have one value in all accepted rows: 1 for "a = 7 AND b > 3".
  [[nodiscard]] size_t EqualSegments() const { return equal_segments_; }
  // True if the relation now leads to one value at most in each of its segments. Depends on the
  // present values of its arguments.
  bool FindsOneValue(TnxSqlContext& context);

  // True if Scan reads the table by one walk through its index, and nothing else.
  [[nodiscard]] bool ReadsOneRange() const;
  // True if Scan hands out all rows that it reads, in the same order.
  [[nodiscard]] bool GivesRowsAsRead() const;
  // Reads the rows, with the arguments evaluated for the rows on which the other tables stand.
  // Returns false when `take` has enough. Leaves the table without a range.
  bool Scan(PlanRun& run, Take take);
  // Reads all rows of the table, through the relation's index or as they are stored.
  bool ScanWholeIndex(PlanRun& run, Take take);
  bool ScanAsStored(PlanRun& run, Take take);
  // About how many rows Scan would return.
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
  // The reference numbers of the rows; nothing when they are too many to be sorted.
  std::optional<std::vector<RefNr>> FindRefs(PlanRun& run);
  // `listed` are the keys for one of the values behind IN; null without an IN. Returns false when
  // the range can't have any row. Segments behind the first one that has several keys don't narrow
  // the range.
  bool SetRange(TnxSqlContext& context, const AcceptedKeys* listed, bool& exact);
  bool SetIntegerRange(TnxSqlContext& context);
  static AcceptedKeys Evaluate(TnxSqlContext& context, Segment& segment);
  bool ScanIn(PlanRun& run, Take take);
  uint32_t EstimateIn(TnxSqlContext& context);
  [[nodiscard]] Direction ReadingDirection() const {
    return order_ ? order_->direction : Direction::kForward;
  }
  bool Read(PlanRun& run, Take take, bool exact);
  bool ReadRowsFoundFirst(const PlanRun& run, FunctionRef<bool(const RowBatch&)> take);
  // Reads all rows whose keys begin with `values`, in the order that UseOrder has set. May append
  // to `values`, and restores them before it returns.
  bool ReadApart(PlanRun& run, Take take, bool exact, std::vector<Variant>& values, size_t column);
  [[nodiscard]] bool HasNullBehind(const std::vector<Variant>& values);
  // The column's value in the first row of the range; nothing if there is none.
  std::optional<Variant> FirstValue(int32_t field, Direction direction);
  void SetRangeOfValues(const std::vector<Variant>& values, const std::optional<Variant>& last);
  // The next value after `last` in the column that follows these values in the key.
  std::optional<Variant> FindNextValue(const std::vector<Variant>& values,
                                       const std::optional<Variant>& last);

  TnxSqlTableProxy* table_;
  std::optional<TnxSqlKeyRelation> relation_;
  std::vector<TnxSqlRowRange> alternatives_;
  std::optional<IndexOrder> order_;
  bool as_stored_ = false;
  bool sorts_ = false;
  StoredOrder stored_order_;
  // Those of LimitToColumns, until it is known whether the keys hold them.
  std::optional<std::span<const TnxSqlFieldProxy* const>> columns_;
  bool keys_only_ = false;
  bool leads_to_sink_ = false;
  std::vector<Segment> segments_;
  std::optional<size_t> listed_;  // the segment that has an IN, for whose values ranges are read
  size_t equal_segments_ = 0;
  bool finds_one_row_ = false;   // a range that is exact has one row at most
  std::optional<bool> guarded_;  // the answer of MayBeGuarded, once it was asked
  uint64_t scans_ = 0;
  std::optional<IntegerRanges> integer_ranges_;
  std::vector<Variant> starts_;  // the values with which all keys of the range begin
  std::unique_ptr<TnxSqlUniqueVariantList> in_values_;  // empty between two scans
};

}  // namespace nx
