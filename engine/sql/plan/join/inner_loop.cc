#include "engine/sql/plan/join/inner_loop.h"

#include <algorithm>
#include <utility>

#include "engine/base/thread/thread_context.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/expression/field_ref.h"
#include "engine/sql/plan/choice/automatic_indices.h"
#include "engine/sql/plan/join/deferred_join.h"
#include "engine/storage/rows/row_order.h"

namespace nx {
namespace {

using Terms = std::vector<Factors>;

// A search in an index takes as long as keeping about so many rows.
constexpr uint64_t kRowsPerSearch = 8;
// For so few searches, it isn't worth asking for the size of the table.
constexpr uint64_t kFewSearches = 4;

// True if the factor costs more than reading a row, or may have another result each time.
bool IsCostly(TnxSqlContext& context, TnxSqlCondFactor& factor) {
  return factor.HasCorrelatedSubquery(context) || !factor.IsRowIndependent(context, true);
}

// True if the factor has the same result for a row whenever it is tested, also in its subqueries.
bool IsSteady(TnxSqlContext& context, TnxSqlCondFactor& factor) {
  using Meaning = TnxSqlFieldRef::Meaning;
  bool steady = true;
  factor.ForEach<TnxSqlFieldRef>(
      [&](TnxSqlFieldRef& name) {
        const Meaning meaning = name.Resolve(context, /*raise=*/false);
        steady = steady && meaning != Meaning::kStored &&
                 (meaning != Meaning::kBuiltin || name.IsRowIndependent(context, true));
      },
      /*enter_queries=*/true);
  return steady;
}

// The order of the rows within one range of the index, apart from rows that are equal there.
RowOrder OrderInRange(const TnxSqlTableProxy& table, const TnxSqlKeyRelation& relation) {
  std::vector<RowOrder::Field> fields;
  for (const auto& segment : std::span(relation.key).subspan(relation.EqualKeyDepth()))
    fields.push_back({segment.field});
  return {table.Descriptor(), fields};
}

}  // namespace

RowFilter UndecidedBy(const TnxSqlRowRange& range, const Terms& terms) {
  return RowFilter(Having(terms, [&](TnxSqlCondFactor& factor) { return !range.Decides(factor); }));
}

InnerLoop::InnerLoop(TnxSqlContext& context, TnxSqlRowRange range, const Terms& terms,
                     const NamedTables& named, bool outer_join)
    : range_(std::move(range)),
      outer_join_(outer_join),
      filter_(terms),
      undecided_(UndecidedBy(range_, terms)),
      joined_(range_.Table()),
      values_(range_.Table()) {
  PlanKeeping(context, terms, named);
  if (!outer_join && terms.size() == 1) {
    deferred_ =
        DeferredJoin::Plan(context, range_, planned_ == Way::kKeepRepeated, terms.front(), key_);
  }
}

InnerLoop::~InnerLoop() = default;

void InnerLoop::PlanKeeping(TnxSqlContext& context, const Terms& terms, const NamedTables& named) {
  const TnxSqlTableProxy& table = range_.Table();
  const auto names_outer = [&](const TnxSqlCondFactor& factor) {
    return std::ranges::any_of(named.By(factor),
                               [&](const TnxSqlTableProxy* one) { return one != &table; });
  };
  std::vector<KeyFactor> equal;  // the equalities that a hash serves
  for (TnxSqlCondFactor* factor : terms.front()) {
    if (factor->Comparison() == nullptr || !names_outer(*factor) || !IsInAll(terms, *factor))
      continue;
    const auto relation = GetJoinRelation(context, *factor, table);
    const bool strict = relation && relation->IsStrict();
    if (strict) key_.Add(*relation);
    const auto key = KeyFactor::Of(context, *factor, table);
    if (key && key->operation == SqlOperator::kEqual && key->same_case)
      equal.insert(strict ? equal.begin() : equal.end(), *key);
  }
  if (!equal.empty()) searched_ = equal.front();
  if (key_.Empty()) {
    for (const KeyFactor& key : equal) values_.Add(context, key);
  }
  // Where each outer row meets all rows that pass, even a subquery is best asked once for each:
  //
  //   SELECT ... FROM a, b WHERE b.x = (SELECT MAX(c.x) FROM c WHERE c.y = b.y)
  const bool multiplies =
      !range_.Relation() && terms.size() == 1 &&
      std::ranges::none_of(terms.front(), [&](auto* one) { return names_outer(*one); });
  const auto is_own = [&](TnxSqlCondFactor& factor) {
    return !names_outer(factor) &&
           (!IsCostly(context, factor) || (multiplies && IsSteady(context, factor)));
  };
  own_filter_ = RowFilter(Having(terms, is_own));
  rest_ = RowFilter(Having(terms, [&](TnxSqlCondFactor& factor) {
    return !key_.Has(factor) && (terms.size() > 1 || !is_own(factor));
  }));

  if (range_.HasAlternatives()) return;
  const std::optional<TnxSqlKeyRelation>& relation = range_.Relation();
  const auto depends_on_outer = [&](const auto& segment) {
    return names_outer(*segment.primary.factor) ||
           (segment.secondary && names_outer(*segment.secondary->factor));
  };
  // The hash must not find more rows than the index would, and must find them in the same order.
  const auto is_hashed = [&](const auto& segment) {
    return KeptBy().Has(*segment.primary.factor) ||
           (segment.primary.operation != SqlOperator::kIn && is_own(*segment.primary.factor));
  };
  if (!relation || std::ranges::none_of(relation->segments, depends_on_outer)) {
    const bool only_by_index = !relation && KeptBy().Empty() && searched_;
    planned_ = only_by_index ? Way::kReadOrIndex : Way::kKeepRepeated;
  } else if (!KeptBy().Empty() && std::ranges::all_of(relation->segments, is_hashed)) {
    planned_ = relation->automatic ? Way::kKeepAtOnce : Way::kReadOrKeep;
  }
}

void InnerLoop::Begin(const PlanRun& run) {
  joined_.Begin(run);
  matched_ = false;
  way_ = run.one_by_one ? Way::kReadEachTime : planned_;
  visits_ = coming_ = 0;
  table_rows_.reset();
  defers_ = deferred_ != nullptr && run.any_order && !run.one_by_one;
}

void InnerLoop::End() {
  kept_.reset();
  if (deferred_ != nullptr) deferred_->Forget();
}

bool InnerLoop::Join(PlanRun& run, const RowBatch& outer, RowSet rows, RowSink next) {
  if (defers_ && (way_ != Way::kReadOrKeep || visits_ + rows.size() > kFewSearches)) {
    if (deferred_->Gather(outer, rows)) return true;
    if (!Finish(run, next)) return false;
  }
  return JoinNow(run, outer, rows, next);
}

bool InnerLoop::Finish(PlanRun& run, RowSink next) {
  const auto search = [&](const RowBatch& outer, RowSet rows) {
    return JoinNow(run, outer, rows, next);
  };
  if (!std::exchange(defers_, false)) return true;
  coming_ = deferred_->Count();
  return deferred_->Finish(run, /*keeps=*/planned_ != Way::kReadEachTime, search, next);
}

bool InnerLoop::JoinNow(PlanRun& run, const RowBatch& outer, RowSet rows, RowSink next) {
  visits_ += rows.size();
  Advance(run);
  if (way_ != Way::kKept || key_.Empty())
    return joined_.Join(outer, next, [&] { return JoinByScans(run, outer, rows); });
  // An outer join must know at once whether a row passes. Any other join can test whole batches.
  const auto filter = [&](const RowBatch& batch, RowSet all) {
    return rest_.Pass(run, batch, all, next);
  };
  return joined_.Join(outer, outer_join_ ? next : filter,
                      [&] { return JoinByKey(run, outer, rows); });
}

void InnerLoop::Advance(PlanRun& run) {
  if (way_ == Way::kKeepAtOnce || (way_ == Way::kKeepRepeated && visits_ > 1) ||
      (way_ == Way::kReadOrKeep && IsKeepingCheaper()))
    Keep(run);
  if (way_ == Way::kReadOrIndex && visits_ > kScansPerIndex) SearchByAutomaticIndex(run.context);
}

bool InnerLoop::IsKeepingCheaper() {
  const uint64_t searches = std::max(visits_, coming_);
  if (searches <= kFewSearches) return false;
  if (!table_rows_) table_rows_ = range_.Table().GetRecordCount(/*estimate=*/true);
  return searches * kRowsPerSearch > *table_rows_;
}

void InnerLoop::Keep(PlanRun& run) {
  BufferedRows& kept = kept_.emplace(range_.Table(), KeptBy());
  const auto add = [&](const RowBatch& batch, RowSet rows) { return kept.Add(batch, rows); };
  const auto filter = [&](const RowBatch& batch, RowSet rows, bool /*exact*/) {
    return own_filter_.Pass(run, batch, rows, add);
  };
  bool complete = false;
  try {
    complete = ReadKept(run, filter);
  } catch (const EnxBaseException& error) {
    // The error may come from a row without any partner. If it doesn't, the loop will meet it
    // again.
    if (StopsOperation(error)) throw;
  }
  if (!complete) {
    way_ = range_.Relation() || !searched_ ? Way::kReadEachTime : Way::kReadOrIndex;
    return kept_.reset();
  }
  // Sorting the rows that pass costs far less than building an automatic index.
  if (way_ == Way::kKeepAtOnce &&
      range_.Relation()->EqualKeyDepth() < range_.Relation()->key.size())
    kept.Sort(OrderInRange(range_.Table(), *range_.Relation()));
  if (!KeptBy().Empty()) kept.BuildHashTable(BufferedRows::Order::kAsAdded);
  way_ = Way::kKept;
}

// In the order in which the range of an outer row has them, unless any order will do.
bool InnerLoop::ReadKept(PlanRun& run, TnxSqlRowRange::Take take) {
  if (way_ == Way::kKeepRepeated) return range_.Scan(run, take);
  return way_ == Way::kKeepAtOnce || run.any_order ? range_.ScanAsStored(run, take)
                                                   : range_.ScanWholeIndex(run, take);
}

// Changes to an automatic index, which lies in the temporary storage.
void InnerLoop::SearchByAutomaticIndex(TnxSqlContext& context) {
  range_ = TnxSqlRowRange(context, range_.Table(), AutomaticRelation(*searched_));
  planned_ = KeptBy().Empty() ? Way::kReadEachTime : Way::kKeepAtOnce;
  way_ = Way::kReadEachTime;
}

bool InnerLoop::JoinByScans(PlanRun& run, const RowBatch& outer, RowSet rows) {
  return std::ranges::all_of(rows, [&](RowNumber row) {
    CheckThreadTimeout();
    outer.StandOn(row);
    const auto take_kept = [&](const RowBatch& batch, RowSet inner) {
      run.rows_read += inner.size();
      return AddFiltered(run, rest_, row, batch, inner);
    };
    const auto take_read = [&](const RowBatch& batch, RowSet inner, bool exact) {
      return AddFiltered(run, exact ? undecided_ : filter_, row, batch, inner);
    };
    return (kept_ ? ScanKept(run, take_kept) : range_.Scan(run, take_read)) && EndRow(row);
  });
}

bool InnerLoop::ScanKept(PlanRun& run, RowSink take) {
  using Wanted = EqualValues::Wanted;
  const Wanted wanted = values_.Empty() ? Wanted::kUnknown : values_.Evaluate(run.context);
  if (wanted == Wanted::kUnknown) return kept_->Scan(take);
  return wanted == Wanted::kNothing || values_.Probe(*kept_, [&](uint32_t number) {
    const RowBatch::Source source = kept_->From(number);
    return take({{&source, 1}, 1}, FirstRows(1));
  });
}

bool InnerLoop::JoinByKey(PlanRun& run, const RowBatch& outer, RowSet rows) {
  const BufferedRows& kept = *kept_;
  const auto add = [&](RowNumber row, uint32_t number) {
    const std::byte* const record = kept.Record(number);
    const RefNr ref = kept.Ref(number);
    if (++run.rows_read % kMostRows == 0) CheckThreadTimeout();
    if (rest_.PassesAll() || !outer_join_) {
      matched_ = true;
      return joined_.Add(row, record, ref);
    }
    outer.StandOn(row);
    const RowBatch::Source source{&range_.Table(), &record, &ref};
    return AddFiltered(run, rest_, row, {{&source, 1}, 1}, FirstRows(1));
  };
  return kept.Probe(outer, rows, add, [&](RowNumber row) { return EndRow(row); });
}

bool InnerLoop::AddFiltered(const PlanRun& run, const RowFilter& filter, RowNumber outer_row,
                            const RowBatch& batch, RowSet rows) {
  return filter.Pass(run, batch, rows, [&](const RowBatch& /*same*/, RowSet passed) {
    const RowBatch::Source& source = batch.sources.front();
    matched_ = true;
    return std::ranges::all_of(passed, [&](RowNumber row) {
      return kept_ ? joined_.Add(outer_row, source.records[row], source.refs[row])
                   : joined_.AddCopy(outer_row, source.records[row], source.refs[row]);
    });
  });
}

bool InnerLoop::EndRow(RowNumber outer_row) {
  return std::exchange(matched_, false) || !outer_join_ || joined_.AddUnmatched(outer_row);
}

}  // namespace nx
