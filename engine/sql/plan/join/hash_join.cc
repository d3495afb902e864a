/*
 * Joins two tables by keeping the filtered rows of one, the driving table, in a hash table and
 * reading the other, the secondary one, past it. ConsiderHashJoin rules out unsuitable
 * expressions, TryHashJoin picks the driving side, and HashJoin checks the sizes before it builds
 * and probes. Rows reach the sink during the probe, and driving rows without a partner follow at
 * the end if their side is preserved. A result of false means that no row has been given to the
 * sink, so the caller can still join in another way.
 */
#include "engine/sql/plan/join/hash_join.h"

#include <algorithm>
#include <array>

#include "engine/base/scope_exit.h"
#include "engine/server/session/server_database.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/plan/access/row_range.h"
#include "engine/sql/plan/choice/better_table.h"
#include "engine/sql/plan/choice/filter_range.h"
#include "engine/sql/plan/join/buffered_rows.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/value/type_rules.h"
#include "engine/storage/file/buffer_manager.h"

namespace nx {
namespace {

// These are limits, not costs. The log tells which of them a join exceeds.
constexpr uint64_t kMostForUniqueDriving = 2;  // times the rows of the other table
// Also times the rows of the other table. Here the index needn't be unique, but the table must be
// larger by a greater factor.
constexpr uint64_t kMostForIndexedSecondary = 4;
constexpr uint32_t kMostDrivingRows = 1'000'001;
constexpr uint32_t kMostSecondaryRows = 2'000'001;
// Compared with a quotient that is rounded down: 100 driving rows allow up to 100099 secondary
// rows.
constexpr uint32_t kMostSecondaryForDriving = 1000;
// 64 MiB. A join that needs no more than this is allowed however little memory is available.
constexpr uint64_t kAlwaysAllowedBytes = uint64_t{64} << 20;

// For a.x = b.y, where the least and the greatest a.x are known: whether all partners in b lie
// between these two in an index on b.y. Both columns must have the same type.
bool CanBound(const TnxSqlFieldProxy& values, const TnxSqlFieldProxy& indexed,
              const TnxSqlIndexSegmentInfo& segment) {
  // Integers and dates pass at once. For other types the indexed column may have more units than
  // the values, but decimals and code page must agree, and both columns must sort as the index
  // segment does.
  const TnxFieldType type = values.GetType();
  if (IsIntegerFieldType(type) || IsDateTimeFieldType(type)) return true;
  const FieldShape& a = values.Slot().shape;
  const FieldShape& b = indexed.Slot().shape;
  if (a.units > b.units || a.decimals != b.decimals || a.code_page != b.code_page ||
      !SortsAsColumn(segment, indexed) || !SortsAsColumn(segment, values))
    return false;
  // Without a locale, an index is ordered by the bytes of a code page, but "<" compares characters.
  return IsNumericFieldType(type) || type == TnxFieldType::nxtWideString ||
         (IsCharacterFieldType(type) && values.GetLocale() != 0);
}

// One attempt at a join, with the roles of the sides fixed at construction. It refers to the sides
// of the JoinCondition without copying them, so the condition must outlive it. Pays only judges
// the sizes, while Execute does the work and can still refuse for lack of memory.
class HashJoin {
 public:
  HashJoin(PlanRun& run, const JoinCondition& join, bool second_drives);

  // Needs the numbers of rows that are expected to pass the filters.
  [[nodiscard]] bool Pays(uint32_t driving_estimate, uint32_t secondary_estimate) const;
  bool Execute(RowSink sink);

 private:
  [[nodiscard]] bool FitsInMemory() const;
  // Gives the rows that pass the side's filters to `take`.
  bool Read(const JoinSide& side, TnxSqlRowRange& range, RowSink take);
  void Build();
  void SetJoinRange(const JoinRangeIndex& by);
  bool Probe(TnxSqlRowRange& range, RowSink sink);
  void EmitUnmatched(RowSink sink);

  PlanRun& run_;
  StatementLog& log_;
  const JoinSide& driving_;
  const JoinSide& secondary_;
  const uint64_t driving_rows_;  // in the whole table
  JoinKey key_;
  BufferedRows kept_;          // the driving rows
  // Stays empty unless the driving side is preserved, so it mustn't be indexed otherwise.
  std::vector<bool> matched_;  // by their numbers, if they are preserved
};

HashJoin::HashJoin(PlanRun& run, const JoinCondition& join, bool second_drives)
    : run_(run),
      log_(run.log),
      driving_(join.sides[second_drives ? 1 : 0]),
      secondary_(join.sides[second_drives ? 0 : 1]),
      driving_rows_(driving_.table->GetRecordCount(/*estimate=*/true)),
      kept_(run, {driving_.table}, {&key_, 1}, BufferedRows::Order::kFirstThenLatest) {
  // `kept_` was given the address of the key while that was still empty, so the relations must be
  // in place before Build adds rows. They are turned round if the second side drives, because the
  // key sees the kept rows as its own side.
  for (const JoinRelation& relation : join.relations)
    key_.Add(second_drives ? relation.Swapped() : relation);
}

bool HashJoin::Pays(uint32_t driving_estimate, uint32_t secondary_estimate) const {
  const uint64_t secondary_rows = secondary_.table->GetRecordCount(/*estimate=*/true);
  // Refuses when searches in an index are likely to win. If the secondary table has 1000 rows and
  // no filters, an unpreserved driving table with a unique join index may have 2000 rows but not
  // 2001. The second half reverses the roles, accepts any join index, and allows four times the
  // rows.
  if ((!driving_.preserved && secondary_.filters.empty() &&
       FindJoinIndex(log_, driving_, /*for_merge=*/false).unique &&
       driving_rows_ > kMostForUniqueDriving * secondary_rows) ||
      (!secondary_.preserved && driving_.filters.empty() &&
       FindJoinIndex(log_, secondary_, /*for_merge=*/false).index != nullptr &&
       secondary_rows > kMostForIndexedSecondary * driving_rows_)) {
    log_.LogVerbose(
        "Inner table has a unique join index and is more than twice the size of outer table");
  } else if (driving_estimate > kMostDrivingRows) {
    log_.Log("Driver table too small or too large for hash join");
  } else if (secondary_estimate > kMostSecondaryRows) {
    log_.Log("Secondary table too small or too large for hash join");
  } else if (driving_estimate == 0 ||
             secondary_estimate / driving_estimate > kMostSecondaryForDriving) {
    log_.Log("Driver/secondary table ratio too high for hash join");
  } else {
    return true;
  }
  return false;
}

bool HashJoin::Execute(RowSink sink) {
  log_.Log("");
  log_.Log("Hash join");
  if (log_.Logging()) log_.Log("Driving table:{}", TableDisplayName(*driving_.table));
  // The only refusal in this method, and it comes before any row is read. From here on the result
  // is true, even if the sink stops early.
  if (!FitsInMemory()) {
    log_.Log("Hash join failed - most likely due to a low-memory condition");
    return false;
  }
  const Ticks start = NowTicks();
  TnxSqlTableProxy& secondary = *secondary_.table;
  TnxSqlRowRange range = FilteredRange(run_, secondary, secondary_.filters);
  JoinRangeIndex by;
  // A preserved secondary table must show its rows without a partner too, so it can't be limited
  // to the values of the driving rows. A range made from its own filters also takes precedence
  // over a join range.
  if (!secondary_.preserved && !range.Relation()) by = FindJoinRangeIndex(log_, secondary_);
  if (by.index != nullptr) {
    log_.LogVerbose("Building range for second table");
    log_.Log("Slave table index: {}", by.index->name);
  } else {
    log_.Log("No slave table index available");
  }

  // Must precede SetJoinRange, which takes the least and greatest value from the kept rows.
  Build();
  // Set up before the range is, so that the table loses it even if the probe throws.
  const ScopeExit reset([&] { secondary.ResetRange(); });
  if (by.index != nullptr) SetJoinRange(by);
  uint64_t written = 0;
  const auto count_and_take = [&](const RowBatch& batch, RowSet rows) {
    written += rows.size();
    return sink(batch, rows);
  };
  // Without driving rows, only a preserved secondary side could still give results. If
  // WorksAsLogged holds, the probe runs all the same and the closing lines are logged.
  const bool finds_nothing = kept_.Count() == 0 && !secondary_.preserved;
  if (finds_nothing && !WorksAsLogged(run_.context)) return true;
  // `matched_` is complete only after all secondary rows have been probed. If the sink has stopped
  // the probe, the unmatched rows are neither known nor wanted.
  if (Probe(range, count_and_take) && driving_.preserved) EmitUnmatched(count_and_take);
  log_.Log("Elapsed:{}", NowTicks() - start);
  log_.Log("Records written:{}", written);
  log_.Log("");
  return true;
}

// Assumes the whole driving table, and twice the size of each row.
bool HashJoin::FitsInMemory() const {
  const uint64_t rows = driving_rows_;
  const uint64_t length = driving_.table->RecordLength();
  const uint64_t buckets = rows >= 65479   ? 65479
                           : rows >= 16381 ? 16381
                           : rows >= 4093  ? 4093
                                           : 1021;
  // For 100000 rows of 200 bytes and one key column, these are 261916, 1200000, 22800000 and
  // 20400000 bytes. The sum of 44661916 is below 64 MiB, so the join may go ahead.
  const std::array<std::pair<std::string_view, uint64_t>, 4> needs = {{
      {"Hash table", 4 * buckets},
      {"Hash table pool", 12 * rows},
      {"Key entry pool", (16 * driving_.columns.size() + 12 + length) * rows},
      {"Duplicate entry pool", (length + 4) * rows},
  }};
  uint64_t total = 0;
  for (const auto& need : needs) total += need.second;
  // With verbose logging the method goes on just to write the figures. The result is the same, as
  // the limit below is never less than kAlwaysAllowedBytes.
  if (total <= kAlwaysAllowedBytes && !log_.Verbose()) return true;

  const uint64_t available = driving_.table->Database().Database().BufferManager().AvailableRAM();
  log_.LogVerbose("Calculating if enough memory is available for hash join");
  for (const auto& [what, bytes] : needs)
    log_.LogVerbose("  {} memory requirement:{}", what, CountText(bytes));
  log_.LogVerbose("  ----------------------");
  log_.LogVerbose("  Total memory requirement:{}", CountText(total));
  log_.LogVerbose("  Available scratch memory:{}", CountText(available));
  if (available < kAlwaysAllowedBytes)
    log_.LogVerbose("Always allow Hash joins with less than 64 megs ram use");
  const bool fits = total <= std::max(available, kAlwaysAllowedBytes);
  log_.LogVerbose("{} memory is available to perform hash join", fits ? "Enough" : "Not enough");
  if (fits) log_.LogVerbose("");
  return fits;
}

bool HashJoin::Read(const JoinSide& side, TnxSqlRowRange& range, RowSink take) {
  // Gets all filters of the side, whichever of them the range has used already.
  const RowFilter filter({side.filters});
  uint64_t passed = 0;
  const auto count_and_take = [&](const RowBatch& batch, RowSet rows) {
    // Counted before `take` sees the rows, so a batch at which it stops is included in the logged
    // number.
    passed += rows.size();
    return take(batch, rows);
  };
  const bool all = range.Scan(run_, [&](const RowBatch& batch, RowSet rows, bool /*exact*/) {
    return filter.Pass(run_, batch, rows, count_and_take);
  });
  if (log_.Logging())
    log_.Log("Rows matching filters on {}:{}", TableDisplayName(*side.table), passed);
  return all;
}

void HashJoin::Build() {
  TnxSqlRowRange range = FilteredRange(run_, *driving_.table, driving_.filters);
  // The callback never stops the scan, so the result of Read needs no check.
  Read(driving_, range, [&](const RowBatch& batch, RowSet rows) {
    kept_.AddOrSpill(batch, rows);
    return true;
  });
  kept_.BuildHashTable();
  // The rows have their final numbers only now, when all of them are kept.
  if (driving_.preserved) matched_.resize(kept_.Count());
}

// Limits the secondary table to the range from the least to the greatest value among the driving
// rows, if that halves what has to be read.
void HashJoin::SetJoinRange(const JoinRangeIndex& by) {
  const TnxSqlFieldProxy& column = *driving_.columns[by.column];
  TnxSqlTableProxy& table = *secondary_.table;
  // The bounds must follow the order of the column's locale, or a value between them could lie
  // outside the range in the index.
  const ValueOrder order(column.GetLocaleDescriptor());
  // Trailing blanks of such columns are cut off before the values are compared and used as bounds.
  const bool padded = IsCharacterFieldType(column.GetType()) && column.GetDecimals() != 0;
  Variant least;
  Variant greatest;
  const auto widen = [&](const RowBatch& batch, RowSet rows) {
    for (const RowNumber row : rows) {
      Variant value = column.GetValueIn(batch.sources.front().records[row]);
      // Empty and null values are left out, so they can't become a bound.
      if (value.IsEmptyOrNull()) continue;
      if (padded) value = Variant(TrimTrailingBlanks(value.ToText()));
      if (least.IsEmpty() || order.CompareVariantValues(value, least) < 0) least = value;
      if (order.CompareVariantValues(value, greatest) > 0) greatest = value;
    }
    return true;
  };
  if (CanBound(column, *secondary_.columns[by.column], by.index->segments.front()))
    kept_.Scan(widen);
  // Taken before the index and range are set, because the second estimate is meant to differ by
  // the range alone.
  const uint32_t without = table.GetRecordCount(/*estimate=*/true);
  table.SetIndex(by.index->name);
  table.SetRange({}, {.low = least, .high = greatest});
  const uint32_t with = table.GetRecordCount(/*estimate=*/true);
  // From 1000 rows, a range with an estimate of 500 is kept and one with 501 is undone.
  if (without / 2 >= with) return;
  log_.LogVerbose("Not applying join range (suboptimal)");
  log_.LogVerbose("- Estimated range count without range: {}", without);
  log_.LogVerbose("- Estimated range count with range: {}", with);
  table.ResetRange();
  table.SetIndex({});
}

bool HashJoin::Probe(TnxSqlRowRange& range, RowSink sink) {
  // For a preserved secondary side, Combinations adds the null row of the driving table where a
  // secondary row found no partner.
  Combinations joined({driving_.table}, /*keeps_unmatched=*/secondary_.preserved);
  joined.Begin(run_);
  const auto note = [&, preserved = driving_.preserved](RowNumber /*row*/, uint32_t number) {
    // Several secondary rows may find the same kept row, and marking it again changes nothing.
    if (preserved) matched_[number] = true;
    return true;
  };
  return Read(secondary_, range, [&](const RowBatch& batch, RowSet rows) {
    return joined.Join(batch, sink, [&] { return kept_.AddPartners(batch, rows, joined, note); });
  });
}

void HashJoin::EmitUnmatched(RowSink sink) {
  secondary_.table->SetNullRow();
  uint32_t first = 0;
  kept_.Scan([&](const RowBatch& batch, RowSet rows) {
    RowList room;
    // `row` counts within the batch but `matched_` goes by the number among all kept rows, so
    // `first` is added. If the first batch has 100 rows, row 5 of the second is number 105.
    rows = KeepRows(rows, room, [&](RowNumber row) { return !matched_[first + row]; });
    // Advances by the whole batch and not by `rows`, which has just lost the matched ones. This
    // relies on Scan giving the kept rows in the order of their numbers.
    first += batch.count;
    return RowFilter().Pass(run_, batch, rows, sink);
  });
}

bool TryHashJoin(PlanRun& run, const TableExpression& expression, const JoinCondition& join,
                 RowSink sink) {
  StatementLog& log = run.log;
  if (expression.kind == TableExpression::Kind::kUsingJoin) {
    log.LogVerbose("UsingList is not empty -> hash join not possible!");
    return false;
  }
  // Needed for the log alone; the join itself doesn't apply this condition.
  const TnxSqlCondExp* where = expression.kind == TableExpression::Kind::kSelect
                                   ? expression.condition
                                   : expression.later_condition;
  if (where != nullptr && log.Verbose())
    log.Log("Outer filter expression: {}", where->GetSqlText());
  join.LogTables(log);
  // Values are hashed and compared without conversion between types, and CanBound also relies on
  // equal types.
  for (const JoinRelation& relation : join.relations) {
    if (relation.own->GetType() == relation.other->GetType()) continue;
    log.LogVerbose("Join attribute types don't match - can't use hash join");
    return false;
  }
  if (!std::ranges::all_of(join.relations, &JoinRelation::IsStrict)) return false;
  join.LogColumns(log);

  const auto& [first, second] = join.sides;
  std::array<std::optional<uint32_t>, 2> estimates;
  const bool second_drives = ChooseBetterTable(run, {*first.table, first.filters, estimates[0]},
                                               {*second.table, second.filters, estimates[1]});
  // The estimates come in the order of the sides, but Pays wants the driving one first. Both are
  // dereferenced below, so ChooseBetterTable must have filled them in.
  if (second_drives) std::swap(estimates[0], estimates[1]);
  HashJoin hash_join(run, join, second_drives);
  return hash_join.Pays(*estimates[0], *estimates[1]) && hash_join.Execute(sink);
}

}  // namespace

bool ConsiderHashJoin(PlanRun& run, const TableExpression& expression, const JoinCondition& join,
                      RowSink sink) {
  StatementLog& log = run.log;
  log.LogVerbose("");
  log.LogVerbose("");
  log.LogVerbose("Considering hash join");
  if (run.context.NoHashJoin()) {
    log.Log("Hashjoin disabled: $SQL$NO_HASH_JOIN = true");
  } else if (!run.context.optimize) {
    log.LogVerbose("optimization disabled");
  } else if (expression.kind == TableExpression::Kind::kNaturalJoin) {
    return false;
  } else if (join.HasSystemTable()) {
    log.LogVerbose("One more table is a meta-table, cannot hash-join those");
  } else if (expression.condition->terms.Count() > 1) {
    log.LogVerbose("More than one logical term in join condition");
  } else if (join.IsSimple(log)) {
    if (TryHashJoin(run, expression, join, sink)) return true;
    log.LogVerbose("Binary hash join execution failed or was deemed sub-optimal");
  }
  return false;
}

}  // namespace nx
