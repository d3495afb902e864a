#include "engine/sql/plan/access/row_range.h"

#include <algorithm>
#include <span>
#include <utility>

#include "engine/base/scope_exit.h"
#include "engine/base/thread/thread_context.h"
#include "engine/server/cursor/table_cursor.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/condition/in_predicate.h"
#include "engine/sql/plan/access/key_source.h"
#include "engine/sql/plan/access/rows_found_first.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/page_scan.h"
#include "engine/sql/table/record_hash.h"
#include "engine/sql/value/arithmetic.h"
#include "engine/storage/rows/scratch_memory.h"

namespace nx {
namespace {

// The reference numbers of so many rows are sorted in memory. For more, the whole table is read.
constexpr size_t kMostSortedRefs = 1 << 15;

// When several ranges overlap, tells which rows no earlier range had.
class NewRows {
 public:
  explicit NewRows(TnxSqlTableProxy& table) : table_(&table) {}

  bool Take(const RowBatch& batch, RowSet rows, FunctionRef<bool(RowSet)> take) {
    RowList room;
    rows = KeepRows(rows, room, [&](RowNumber row) {
      batch.StandOn(row);
      return seen_.AddCurrent();
    });
    return rows.empty() || take(rows);
  }

 private:
  TnxSqlTableProxy* const table_;
  TnxNRecordHash seen_{table_->Database().Cache(), {&table_, 1}};
};

// Adds the values behind IN, except NULL.
void AddValues(TnxSqlContext& context, TnxSqlNode& source, bool ascending,
               TnxSqlUniqueVariantList& to) {
  const auto add = [&](const Variant& value) {
    if (!value.IsEmptyOrNull()) to.Add(value);
  };
  auto* list = dynamic_cast<TnxSqlSimpleExpressionList*>(&source);
  if (list == nullptr)
    return dynamic_cast<KeySourceQuery&>(source).ForEachKeyValue(context, ascending, add);
  std::vector<Variant> values;
  for (const auto& item : list->items) values.push_back(item->GetValue(context));
  if (ascending) {
    std::ranges::sort(values, [](const Variant& a, const Variant& b) {
      return ValueOrder().CompareVariantValues(a, b) < 0;
    });
  }
  std::ranges::for_each(values, add);
}

// Whether each value behind IN leads to exactly one key, or to none. Nothing if a value needs the
// whole index.
std::optional<bool> AreKeysExact(KeyBounds& bounds, ScratchValues& values) {
  bool exact = true;
  TimeoutPace pace;
  for (uint64_t i = 0; i < values.Count(); ++i, pace.Step()) {
    const AcceptedKeys keys = bounds.For(values.Get(i));
    if (keys.nothing) continue;
    if (keys.interval.low.IsEmpty() || keys.interval.high.IsEmpty()) return std::nullopt;
    exact = exact && keys.exact;
  }
  return exact;
}

// Each factor that gives keys to the relation.
std::vector<TnxSqlCondFactor*> FactorsOf(const TnxSqlKeyRelation& relation) {
  std::vector<TnxSqlCondFactor*> factors;
  for (const auto& [primary, secondary] : relation.segments) {
    factors.push_back(primary.factor);
    if (secondary) factors.push_back(secondary->factor);
  }
  return factors;
}

bool CallsFunction(TnxSqlContext& context, const TnxSqlKeyRelation& relation) {
  return std::ranges::any_of(FactorsOf(relation), [&](TnxSqlCondFactor* factor) {
    return factor->CallsStoredFunction(context);
  });
}

// Whether another factor may prevent an error in the relation's arguments, as z <> 0 does in "z <>
// 0 AND id = 10 / z". An error of a stored function is always final.
bool MayBeGuarded(TnxSqlContext& context, const TnxSqlKeyRelation& relation) {
  return std::ranges::any_of(FactorsOf(relation), &TnxSqlCondFactor::MayFail) &&
         !CallsFunction(context, relation);
}

// Evaluates the arguments of the relation. Returns false after an error that may be guarded. Then
// all rows are tested, and either meet the error again or not.
template <typename Evaluate>
bool TryArguments(TnxSqlContext& context, const TnxSqlKeyRelation& relation, Evaluate evaluate) {
  try {
    evaluate();
    return true;
  } catch (const EnxBaseException& error) {
    if (StopsOperation(error) || !MayBeGuarded(context, relation)) throw;
    return false;
  }
}

}  // namespace

TnxSqlRowRange::TnxSqlRowRange(TnxSqlContext& context, TnxSqlTableProxy& table,
                               std::optional<TnxSqlKeyRelation> relation)
    : table_(&table), relation_(std::move(relation)) {
  if (!relation_) return;
  for (const auto& [primary, secondary] : relation_->segments) {
    const TnxSqlIndexSegmentInfo& info = relation_->key[segments_.size()];
    if (primary.operation == SqlOperator::kIn) listed_ = segments_.size();
    Segment& segment = segments_.emplace_back(Segment{{context, primary, info}, std::nullopt});
    if (secondary && !primary.IsEquality() && secondary->operation != SqlOperator::kIn)
      segment.secondary.emplace(context, *secondary, info);
    if (equal_segments_ + 1 == segments_.size() && segment.primary.AcceptsOneKey(context))
      ++equal_segments_;
  }
  finds_one_row_ = relation_->unique && relation_->EqualKeyDepth() == relation_->key.size();
}

TnxSqlRowRange::TnxSqlRowRange(TnxSqlContext& context, TnxSqlTableProxy& table,
                               std::vector<TnxSqlKeyRelation> relations)
    : TnxSqlRowRange(context, table,
                     relations.size() == 1 ? std::optional(relations.front()) : std::nullopt) {
  if (relations.size() == 1) return;
  for (TnxSqlKeyRelation& relation : relations)
    alternatives_.emplace_back(context, table, std::optional(std::move(relation)));
}

std::vector<const TnxSqlKeyRelationSegmentData*> TnxSqlRowRange::RelationSegments() const {
  std::vector<const TnxSqlKeyRelationSegmentData*> segments;
  const auto add = [&](const TnxSqlRowRange& range) {
    if (!range.relation_) return;
    for (const auto& segment : range.relation_->segments) segments.push_back(&segment);
  };
  add(*this);
  std::ranges::for_each(alternatives_, add);
  return segments;
}

bool TnxSqlRowRange::Decides(const TnxSqlCondFactor& factor) const {
  const auto decides = [&](const TnxSqlRowRange& range) { return range.Decides(factor); };
  return std::ranges::any_of(alternatives_, decides) ||
         std::ranges::any_of(segments_, [&](const Segment& segment) {
           return segment.primary.Key().factor == &factor;
         });
}

bool TnxSqlRowRange::ReadsOneRange() const {
  return HasOwnIndex() && !sorts_ && !(order_ && !order_->nulls_first.empty()) && !listed_;
}

bool TnxSqlRowRange::GivesRowsAsRead() const {
  return !HasAlternatives() && (!sorts_ || order_) && !listed_;
}

bool TnxSqlRowRange::Scan(PlanRun& run, Take take) {
  if (HasAlternatives()) return ScanAlternatives(run, take);
  return sorts_ && !order_ ? ScanSorted(run, take) : ScanRanges(run, take);
}

bool TnxSqlRowRange::ScanAlternatives(PlanRun& run, Take take) {
  NewRows new_rows(*table_);
  const auto take_new = [&](const RowBatch& batch, RowSet rows, bool exact) {
    return new_rows.Take(batch, rows, [&](RowSet fresh) { return take(batch, fresh, exact); });
  };
  return std::ranges::all_of(alternatives_,
                             [&](TnxSqlRowRange& one) { return one.Scan(run, take_new); });
}

std::optional<std::vector<RefNr>> TnxSqlRowRange::FindRefs(PlanRun& run) {
  const ScopeExit restore(
      [&run, first_only = std::exchange(run.first_only, false)] { run.first_only = first_only; });
  std::vector<RefNr> refs;
  const auto note = [&](const RowBatch& batch, RowSet rows, bool /*exact*/) {
    for (const RowNumber row : rows) refs.push_back(batch.sources.front().refs[row]);
    return refs.size() <= kMostSortedRefs;
  };
  return ScanRanges(run, note) ? std::optional(std::move(refs)) : std::nullopt;
}

bool TnxSqlRowRange::ScanSorted(PlanRun& run, Take take) {
  // Rows with equal keys are ordered by their reference numbers.
  const bool equal_keys = relation_ && relation_->FindsEqualKeys();
  if (equal_keys && stored_order_.IsKnownToAscend(run.context, *table_))
    return ScanRanges(run, take);
  std::optional<std::vector<RefNr>> refs = FindRefs(run);
  if (!refs) {
    if (equal_keys) stored_order_.Learn(run.context, *table_);  // for the next search
    return ScanAsStored(run, take);
  }
  stored_order_.Sort(run.context, *table_, *refs);
  RowsFoundFirst rows(run, *table_);
  const auto take_row = [&](const RowBatch& batch) { return take(batch, FirstRows(1), false); };
  return std::ranges::all_of(*refs, [&](RefNr ref) { return rows.HandOut(ref, take_row); });
}

bool TnxSqlRowRange::ScanRanges(PlanRun& run, Take take) {
  const bool apart = order_ && !order_->nulls_first.empty();
  const bool narrows = SelectIndex();
  if (!narrows && !apart) return Read(run, take, false);
  const ScopeExit reset([&] { table_->ResetRange(); });
  if (!narrows) {
    std::vector<Variant> no_values;
    return ReadApart(run, take, false, no_values, 0);
  }
  if (listed_) return ScanIn(run, take);
  bool exact = false;
  bool empty = false;
  const bool narrowed = TryArguments(run.context, *relation_, [&] {
    if (!apart && SetIntegerRange(run.context)) {
      exact = integer_ranges_->AreExact();
    } else {
      empty = !SetRange(run.context, nullptr, exact);
    }
  });
  if (empty) return true;
  if (!apart) return Read(run, take, narrowed && exact);
  std::vector<Variant> values = starts_;
  return ReadApart(run, take, exact, values, 0);
}

bool TnxSqlRowRange::ReadApart(PlanRun& run, Take take, bool exact, std::vector<Variant>& values,
                               size_t column) {
  if (column == order_->nulls_first.size()) return Read(run, take, exact);
  // Here the range holds just the keys that begin with the values. Most columns have no NULL.
  const bool has_nulls = HasNullBehind(values);
  const bool is_last = column + 1 == order_->nulls_first.size();
  if (is_last && !has_nulls) return Read(run, take, exact);

  const auto read_beside = [&](Variant value) {
    values.push_back(std::move(value));
    table_->SetRange(values, {});
    const bool goes_on = ReadApart(run, take, exact, values, column + 1);
    values.pop_back();
    return goes_on;
  };
  const bool nulls_first = order_->nulls_first[column];
  for (const bool nulls : {nulls_first, !nulls_first}) {
    if (nulls) {
      if (has_nulls && !read_beside(Variant::Null())) return false;
    } else if (is_last) {
      SetRangeOfValues(values, std::nullopt);
      if (!Read(run, take, exact)) return false;
    } else {
      std::optional<Variant> last;
      while ((last = FindNextValue(values, last))) {
        CheckThreadTimeout();
        if (!read_beside(*last)) return false;
      }
    }
  }
  return true;
}

// Whether any key of the range has a NULL behind these values, with which all of them begin. One
// look at the end where it would stand tells.
bool TnxSqlRowRange::HasNullBehind(const std::vector<Variant>& values) {
  const TnxSqlIndexSegmentInfo& segment = table_->ActiveIndex()->segments[values.size()];
  const bool nulls_first = NullsComeFirst(segment.null_behaviour, segment.ascending);
  const auto value =
      FirstValue(segment.field, nulls_first ? Direction::kForward : Direction::kBackward);
  return value && value->IsNull();
}

std::optional<Variant> TnxSqlRowRange::FirstValue(int32_t field, Direction direction) {
  const TnxSqlFieldProxy& column = table_->GetField(field);
  std::optional<Variant> value;
  const auto look = [&](const RowBatch& batch) {
    batch.StandOn(0);
    value = column.GetValue(/*pad_text=*/false);
    return false;
  };
  table_->Scan(look, direction, {.first_only = true, .keys_only = table_->KeysHold(column)});
  return value;
}

// Sets the range of the keys that begin with these values, have no NULL behind them, and come after
// `last` in the reading direction.
void TnxSqlRowRange::SetRangeOfValues(const std::vector<Variant>& values,
                                      const std::optional<Variant>& last) {
  const TnxSqlIndexSegmentInfo& segment = table_->ActiveIndex()->segments[values.size()];
  const bool nulls_first = NullsComeFirst(segment.null_behaviour, segment.ascending);
  const bool forward = ReadingDirection() == Direction::kForward;
  const auto end = [&](bool is_start) {
    if (last && is_start == forward) return *last;
    return nulls_first == is_start ? Variant::Null() : Variant();
  };
  table_->SetRange(values, {.low = end(segment.ascending),
                            .high = end(!segment.ascending),
                            .low_inclusive = false,
                            .high_inclusive = false});
}

std::optional<Variant> TnxSqlRowRange::FindNextValue(const std::vector<Variant>& values,
                                                     const std::optional<Variant>& last) {
  SetRangeOfValues(values, last);
  return FirstValue(table_->ActiveIndex()->segments[values.size()].field, ReadingDirection());
}

bool TnxSqlRowRange::FindsOneValue(TnxSqlContext& context) {
  if (!guarded_) guarded_ = MayBeGuarded(context, *relation_);
  if (*guarded_ || listed_) return false;
  SelectIndex();
  const ScopeExit reset([&] { table_->ResetRange(); });
  return std::ranges::all_of(segments_, [&](Segment& segment) {
    const AcceptedKeys keys = Evaluate(context, segment);
    return keys.nothing || keys.interval.IsPoint();
  });
}

bool TnxSqlRowRange::Narrows() const {
  return std::ranges::all_of(segments_, [](const Segment& one) { return one.primary.Narrows(); });
}

bool TnxSqlRowRange::ScanWholeIndex(PlanRun& run, Take take) {
  SelectIndex();
  return Read(run, take, false);
}

bool TnxSqlRowRange::ScanAsStored(PlanRun& run, Take take) {
  table_->SetIndex({});
  return Read(run, take, false);
}

uint32_t TnxSqlRowRange::Estimate(PlanRun& run) {
  if (HasAlternatives()) {
    uint64_t rows = 0;
    for (TnxSqlRowRange& one : alternatives_) rows += one.Estimate(run);
    return static_cast<uint32_t>(
        std::min<uint64_t>(rows, table_->GetRecordCount(/*estimate=*/true)));
  }
  if (!SelectIndex()) return table_->GetRecordCount(/*estimate=*/true);
  const ScopeExit reset([&] { table_->ResetRange(); });
  if (listed_) return EstimateIn(run.context);
  bool exact = false;
  bool empty = false;
  TryArguments(run.context, *relation_, [&] { empty = !SetRange(run.context, nullptr, exact); });
  return empty ? 0 : table_->GetRecordCount(/*estimate=*/true);
}

// Asks the index for some of the listed values. The result of a query isn't known beforehand, so
// it counts as the whole table.
uint32_t TnxSqlRowRange::EstimateIn(TnxSqlContext& context) {
  constexpr size_t kMostSamples = 8;
  const uint32_t all = table_->GetRecordCount(/*estimate=*/true);
  KeyBounds& bounds = segments_[*listed_].primary;
  const auto* list = dynamic_cast<TnxSqlSimpleExpressionList*>(bounds.Key().argument);
  if (list == nullptr) return all;
  const size_t count = list->items.Count();
  const size_t samples = std::min(count, kMostSamples);
  uint64_t found = 0;
  const bool known = TryArguments(context, *relation_, [&] {
    for (size_t i = 0; i < samples; ++i) {
      bool exact = false;
      const Variant value = list->items[i * count / samples].GetValue(context);
      const AcceptedKeys keys = bounds.For(value);
      if (SetRange(context, &keys, exact)) found += table_->GetRecordCount(/*estimate=*/true);
    }
  });
  return known ? static_cast<uint32_t>(std::min<uint64_t>(found * count / samples, all)) : all;
}

bool TnxSqlRowRange::SelectIndex() {
  if (relation_ && relation_->automatic && !IndexNameExists(*table_, relation_->index_name)) {
    std::vector<int32_t> fields;
    for (const TnxSqlIndexSegmentInfo& segment : relation_->key) fields.push_back(segment.field);
    if (!AddTemporaryIndex(*table_, relation_->index_name, fields)) relation_.reset();
  }
  if (relation_ || as_stored_)
    table_->SetIndex(relation_ ? relation_->index_name : std::string_view());
  if (columns_ && HasOwnIndex()) {
    keys_only_ = std::ranges::all_of(*columns_, [&](const TnxSqlFieldProxy* column) {
      return &column->Table() != table_ || table_->KeysHold(*column);
    });
    columns_.reset();
  }
  return relation_.has_value();
}

// Sets the range by IntegerRanges, if that is possible. Planning it pays only from the second scan
// on.
bool TnxSqlRowRange::SetIntegerRange(TnxSqlContext& context) {
  if (++scans_ == 2 && HasOwnIndex() && !segments_.back().secondary) {
    std::vector<KeyBounds*> bounds;
    for (Segment& segment : segments_) bounds.push_back(&segment.primary);
    integer_ranges_ = IntegerRanges::Plan(context, *table_, bounds);
  }
  return integer_ranges_ && integer_ranges_->Set(context, *table_);
}

AcceptedKeys TnxSqlRowRange::Evaluate(TnxSqlContext& context, Segment& segment) {
  AcceptedKeys keys = segment.spellings.Evaluate(context, segment.primary);
  KeyInterval& interval = keys.interval;
  if (!segment.secondary || keys.nothing || interval.prefix_length != 0) return keys;
  AcceptedKeys second = segment.secondary->Evaluate(context);
  second.exact = false;
  if (second.nothing || second.interval.prefix_length != 0 || second.interval.IsPoint())
    return second;
  if (interval.low.IsEmpty()) {
    interval.low = std::move(second.interval.low);
    interval.low_inclusive = second.interval.low_inclusive;
  }
  if (interval.high.IsEmpty()) {
    interval.high = std::move(second.interval.high);
    interval.high_inclusive = second.interval.high_inclusive;
  }
  return keys;
}

bool TnxSqlRowRange::SetRange(TnxSqlContext& context, const AcceptedKeys* listed, bool& exact) {
  // An automatic index has copies of the keys, and others may have changed the rows since.
  exact = HasOwnIndex();
  starts_.clear();
  KeyInterval last;
  while (starts_.size() < segments_.size()) {
    const size_t number = starts_.size();
    AcceptedKeys keys = number == listed_ ? *listed : Evaluate(context, segments_[number]);
    if (keys.nothing) return false;
    exact = exact && keys.exact;
    if (!keys.interval.IsPoint()) {
      last = std::move(keys.interval);
      break;
    }
    starts_.push_back(std::move(keys.interval.low));
  }
  table_->SetRange(starts_, last);
  return true;
}

bool TnxSqlRowRange::ScanIn(PlanRun& run, Take take) {
  KeyBounds& bounds = segments_[*listed_].primary;
  BlockCache& cache = table_->Database().Cache();
  if (!in_values_) in_values_ = std::make_unique<TnxSqlUniqueVariantList>(cache, ValueOrder());
  const ScopeExit clear([&] { in_values_->Clear(); });
  const auto add_values = [&] {
    AddValues(run.context, *bounds.Key().argument, order_.has_value(), *in_values_);
  };
  if (!TryArguments(run.context, *relation_, add_values)) return Read(run, take, false);
  ScratchValues& values = in_values_->Seen();
  const std::optional<bool> all_exact = AreKeysExact(bounds, values);
  if (!all_exact) return Read(run, take, false);

  // Different values may lead to the same key, or to ranges that overlap.
  NewRows new_rows(*table_);
  const auto take_new = [&](const RowBatch& batch, RowSet rows, bool exact) {
    return new_rows.Take(batch, rows, [&](RowSet fresh) { return take(batch, fresh, exact); });
  };
  // A function may move a row from the key of one value to that of a later one.
  const bool once = *all_exact && !MayChangeMeanwhile(run, *table_);
  const bool backward =
      order_ && relation_->key[*listed_].ascending != (order_->direction == Direction::kForward);
  for (uint64_t i = 0; i < values.Count(); ++i) {
    CheckThreadTimeout();
    const AcceptedKeys keys = bounds.For(values.Get(backward ? values.Count() - 1 - i : i));
    bool exact = false;
    bool empty = false;
    const auto set_range = [&] { empty = !SetRange(run.context, &keys, exact); };
    if (!TryArguments(run.context, *relation_, set_range)) return Read(run, take, false);
    if (empty) continue;
    // Several keys in an earlier segment make one range of all listed values.
    if (starts_.size() < *listed_) return Read(run, take, false);
    if (!Read(run, once ? take : take_new, exact)) return false;
  }
  return true;
}

bool TnxSqlRowRange::Read(PlanRun& run, Take take, bool exact) {
  if (run.reads_elsewhere) table_->detach_batches = true;
  const bool finds_first = MayChangeMeanwhile(run, *table_);
  // A row may change before it is handed out, and is tested again. But that mustn't repeat the call
  // of a function that has given the key.
  if (finds_first && relation_ && !CallsFunction(run.context, *relation_)) exact = false;
  const auto count_and_take = [&](const RowBatch& batch) {
    run.rows_read += batch.count;
    return run.GoesOn() && take(batch, batch.Rows(), exact);
  };
  if (finds_first) return ReadRowsFoundFirst(run, count_and_take);
  const bool first_only = exact && (finds_one_row_ || (run.first_only && leads_to_sink_));
  const WalkNeeds needs{first_only, keys_only_, run.only_read};
  const bool all_reach_sink = leads_to_sink_ && (exact || !relation_);
  return run.page != nullptr && all_reach_sink
             ? ScanPage(*table_, count_and_take, ReadingDirection(), needs, *run.page)
             : table_->Scan(count_and_take, ReadingDirection(), needs);
}

// Hands out the rows that are in the range now. While "DELETE FROM log WHERE note(n) = 2" reads,
// the function may insert into the log, and a plain scan would meet each row that it adds.
bool TnxSqlRowRange::ReadRowsFoundFirst(const PlanRun& run,
                                        FunctionRef<bool(const RowBatch&)> take) {
  ScratchArray<RefNr> found(table_->Database().Cache());
  const auto note = [&](const RowBatch& batch) {
    for (const RefNr ref : std::span(batch.sources.front().refs, batch.count)) found.Append(ref);
    return true;
  };
  table_->Scan(note, ReadingDirection(), {.keys_only = true});
  RowsFoundFirst rows(run, *table_);
  const ScopeExit leave([&] { table_->SetNullRow(); });
  TimeoutPace pace;
  for (uint64_t i = 0; i < found.Count(); ++i, pace.Step())
    if (!rows.HandOut(found.Get(i), take)) return false;
  return true;
}

}  // namespace nx
