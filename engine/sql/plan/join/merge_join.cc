#include "engine/sql/plan/join/merge_join.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "engine/dictionary/descriptor/table_descriptor.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/plan/access/row_range.h"
#include "engine/sql/plan/choice/filter_range.h"
#include "engine/sql/plan/join/combinations.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/storage/rows/sort_engine.h"

namespace nx {
namespace {

// These are limits, not costs. The log tells of them.
constexpr uint64_t kMostRatio = 50;
// A table that is so much larger than the other one, and has an index, is better searched.
constexpr uint64_t kMostRatioWithIndex = 10;

// The rows of one side that can have a partner, each a record and its reference number, sorted by
// the join columns. Rows with equal keys stay in the order in which they were read.
class SortedSide {
 public:
  // Chooses how the table is read.
  SortedSide(PlanRun& run, const JoinCondition& join, const JoinSide& side);

  [[nodiscard]] bool UsesOwnIndex() const { return own_index_; }
  [[nodiscard]] uint64_t TableRows() const { return table_rows_; }
  // True if the range of the side's filters has less than a tenth of the table.
  [[nodiscard]] bool IsNarrowed() { return range_->Estimate(run_) < table_rows_ / 10; }
  void Fill();

  [[nodiscard]] const RowStore& Rows() const { return rows_; }
  [[nodiscard]] RefNr RefOf(const std::byte* row) const {
    return Load<RefNr>(row + side_.table->RecordLength());
  }
  // Compares one of the own rows with a row of the other side.
  [[nodiscard]] int Compare(const std::byte* row, const SortedSide& other,
                            const std::byte* other_row) const;

 private:
  PlanRun& run_;
  const JoinSide& side_;
  const uint64_t table_rows_;
  bool own_index_ = false;
  std::optional<TnxSqlRowRange> range_;
  RowOrder order_;
  RowStore rows_;
};

SortedSide::SortedSide(PlanRun& run, const JoinCondition& join, const JoinSide& side)
    : run_(run),
      side_(side),
      table_rows_(side.table->GetRecordCount(/*estimate=*/true)),
      rows_(side.table->Database().Cache(), side.table->RecordLength() + sizeof(RefNr)) {
  for (size_t i = 0; i < side.columns.size(); ++i) {
    const FieldSlot& slot = side.columns[i]->Slot();
    const Collator* collator = join.relations[i].comparer.order.TextCollator();
    order_.Add(slot, MakeSegmentOrder(slot.shape, {.collator = collator, .guid_as_text = true}),
               /*nulls_last=*/false);
  }
  StatementLog& log = run.log;
  log.LogVerbose("Preparing {}", TableDisplayName(*side.table));
  log.LogVerbose("{}", side.filters.empty() ? "No filters" : "Filters:");
  for (const TnxSqlCondFactor* filter : side.filters) {
    if (log.Verbose()) log.Log("{}", filter->GetSqlText());
  }
  const IndexInfo* index =
      side.filters.empty() ? FindJoinIndex(log, side, /*for_merge=*/true).index : nullptr;
  own_index_ = index != nullptr;
  if (own_index_) side.table->SetIndex(index->name);
  log.LogVerbose("{}", own_index_ ? "Table seems to have a join index"
                                  : "Table has no join index - building indirection table");
  range_.emplace(FilteredRange(run, *side.table, side.filters));
}

void SortedSide::Fill() {
  const uint32_t length = side_.table->RecordLength();
  const auto copy = [&](const RowBatch& batch, RowSet rows) {
    const RowBatch::Source& source = batch.sources.front();
    for (const RowNumber row : rows) {
      const auto is_null = [&](const TnxSqlFieldProxy* column) {
        return column->Slot().IsNull(source.records[row]);
      };
      if (std::ranges::any_of(side_.columns, is_null)) continue;
      std::byte* const to = rows_.Append();
      std::memcpy(to, source.records[row], length);
      Store<RefNr>(to + length, source.refs[row]);
    }
    return true;
  };
  const RowFilter filter({side_.filters});
  range_->Scan(run_, [&](const RowBatch& batch, RowSet rows, bool /*exact*/) {
    return filter.Pass(run_, batch, rows, copy);
  });
  if (!own_index_) run_.log.LogVerbose("Rows copied:{}", rows_.Count());
  // The rows of an index are sorted too, since it may not agree with "=" about equal texts.
  TnxMergeSortEngine(order_).Sort(rows_);
}

int SortedSide::Compare(const std::byte* row, const SortedSide& other,
                        const std::byte* other_row) const {
  const KeyPart* other_part = other.order_.Parts().data();
  for (const KeyPart& part : order_.Parts()) {
    if (const int order = part.order(row + part.offset, other_row + other_part++->offset))
      return order;
  }
  return 0;
}

void Merge(PlanRun& run, const JoinCondition& join, const SortedSide& left, const SortedSide& right,
           RowSink sink) {
  RowStore::Reader lefts(left.Rows());
  RowStore::Reader rights(right.Rows());
  const uint32_t right_count = right.Rows().Count();
  uint32_t run_start = 0;  // the first right row that isn't less than the left one
  Combinations joined({join.sides[1].table});
  joined.Begin(run);
  std::array<const std::byte*, kMostRows> records;
  std::array<RefNr, kMostRows> refs;

  const auto add_partners = [&](RowNumber row) {
    refs[row] = left.RefOf(records[row]);
    for (uint32_t number = run_start; number < right_count; ++number) {
      if (number % 4096 == 4095) CheckThreadTimeout();
      const std::byte* const other = rights.Row(number);
      const int order = left.Compare(records[row], right, other);
      if (order < 0) break;
      if (order > 0) run_start = number + 1;
      if (order == 0 && !joined.AddCopy(row, other, right.RefOf(other))) return false;
    }
    return true;
  };
  const RowBatch::Source source{join.sides[0].table, records.data(), refs.data()};
  for (uint32_t done = 0; done < left.Rows().Count() && run_start < right_count;) {
    CheckThreadTimeout();
    const RowBatch batch{{&source, 1}, lefts.Read(done, /*forward=*/true, records)};
    done += batch.count;
    if (!joined.Join(batch, sink, [&] { return std::ranges::all_of(batch.Rows(), add_partners); }))
      return;
  }
}

bool CanMerge(StatementLog& log, const JoinCondition& join) {
  const auto code_page = [](const JoinSide& side) {
    return side.table->Descriptor().UsedStorageCodePage();
  };
  if (code_page(join.sides[0]) != code_page(join.sides[1])) {
    log.LogVerbose("Codepages of tables don't match. Can't merge join.");
    return false;
  }
  join.LogTables(log);
  for (const JoinRelation& relation : join.relations) {
    const FieldShape& a = relation.own->Slot().shape;
    const FieldShape& b = relation.other->Slot().shape;
    if (a.type == b.type && a.length == b.length && a.code_page == b.code_page) continue;
    log.LogVerbose("Join field types are no exact match. Can't use merge join");
    return false;
  }
  if (!std::ranges::all_of(join.relations, &JoinRelation::IsStrict)) return false;
  join.LogColumns(log);
  return true;
}

bool TryMergeJoin(PlanRun& run, const TableExpression& expression, const JoinCondition& join,
                  RowSink sink) {
  StatementLog& log = run.log;
  log.LogVerbose("Preparing for possible merge join");
  if (expression.later_condition != nullptr && log.Verbose())
    log.Log("Outer filter expression: {}", expression.later_condition->GetSqlText());
  if (!CanMerge(log, join)) return false;

  const Ticks start = NowTicks();
  SortedSide left(run, join, join.sides[0]);
  SortedSide right(run, join, join.sides[1]);
  const auto is_better_searched = [](const SortedSide& side, SortedSide& other) {
    return side.UsesOwnIndex() && side.TableRows() > kMostRatioWithIndex * other.TableRows() &&
           !other.IsNarrowed();
  };
  if (is_better_searched(right, left) || is_better_searched(left, right)) return false;
  const uint64_t read_before = run.rows_read;
  left.Fill();
  right.Fill();
  log.Log("");
  log.Log("Merge join");
  log.Log("");
  log.Log("Prep-time:{}", NowTicks() - start);
  log.Log("Records read:{}", run.rows_read - read_before);

  uint64_t written = 0;
  Merge(run, join, left, right, [&](const RowBatch& batch, RowSet rows) {
    written += rows.size();
    return sink(batch, rows);
  });
  log.Log("Elapsed:{}", NowTicks() - start);
  log.Log("Records written:{}", written);
  log.Log("");
  return true;
}

bool HasMismatchedSizes(const JoinCondition& join) {
  const uint64_t first = join.sides[0].table->GetRecordCount(/*estimate=*/true);
  const uint64_t second = join.sides[1].table->GetRecordCount(/*estimate=*/true);
  return first > kMostRatio * second || second > kMostRatio * first;
}

}  // namespace

bool ConsiderMergeJoin(PlanRun& run, const TableExpression& expression, const JoinCondition& join,
                       RowSink sink) {
  if (expression.kind == TableExpression::Kind::kSelect) return false;
  StatementLog& log = run.log;
  log.LogVerbose("");
  log.LogVerbose("Considering merge join");
  if (run.context.NoMergeJoin()) {
    log.Log("Mergejoin disabled: $SQL$NO_MERGE_JOIN = true");
  } else if (expression.join_type != JoinType::kInner) {
    log.Log("Mergejoin not possible with outer join.");
  } else if (expression.kind != TableExpression::Kind::kJoin) {
    log.LogVerbose("Join is natural or using -> Can't use merge join.");
  } else if (!run.context.optimize) {
    log.LogVerbose("optimization disabled");
  } else if (HasMismatchedSizes(join)) {
    log.LogVerbose("Mismatched table sizes - merge-joined deemed sub-optimal");
  } else if (join.HasSystemTable()) {
    log.LogVerbose("One more table is a meta-table, cannot merge-join those");
  } else if (expression.condition->terms.Count() > 1) {
    log.LogVerbose("More than one logical term in join condition");
  } else if (join.IsSimple(log)) {
    if (TryMergeJoin(run, expression, join, sink)) return true;
    log.LogVerbose("Simple merge join execution failed or was deemed sub-optimal");
  }
  return false;
}

}  // namespace nx
