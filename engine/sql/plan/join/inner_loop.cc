#include "engine/sql/plan/join/inner_loop.h"

#include <algorithm>
#include <utility>

#include "engine/base/scope_exit.h"
#include "engine/base/thread/thread_context.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/expression/field_ref.h"
#include "engine/sql/plan/access/costs.h"
#include "engine/sql/plan/access/key_source.h"
#include "engine/sql/plan/choice/automatic_indices.h"
#include "engine/sql/plan/choice/filter_range.h"
#include "engine/sql/plan/choice/table_filters.h"
#include "engine/sql/plan/join/deferred_join.h"
#include "engine/storage/rows/row_order.h"

namespace nx {
namespace {

using Terms = std::vector<Factors>;

// True if so much work is worth asking for the size of the table, since another way may save it.
bool IsWorthAsking(double cost) { return IsFarCheaper(kCostOfEstimate, cost); }

// The order of the rows within one range of the index, apart from rows that are equal there.
RowOrder OrderInRange(const TnxSqlTableProxy& table, const TnxSqlKeyRelation& relation) {
  std::vector<RowOrder::Field> fields;
  for (const auto& segment : std::span(relation.key).subspan(relation.EqualKeyDepth()))
    fields.push_back({.number = segment.field,
                      .descending = !segment.ascending,
                      .nulls_last = !NullsComeFirst(segment.null_behaviour, segment.ascending),
                      .ignore_case = segment.ignore_case,
                      .locale = segment.locale});
  return {table.Descriptor(), fields};
}

}  // namespace

InnerLoop::InnerLoop(TnxSqlContext& context, TnxSqlRowRange range, const Terms& terms,
                     const NamedTables& named, Use use)
    : range_(std::move(range)),
      use_(use),
      filter_(range_, terms),
      joined_({&range_.Table()}, use.kind == Kind::kOuter || use.kind == Kind::kAnti),
      goes_on_(use.repeated) {
  PlanKeeping(context, terms, named);
  // What is read for one run of the query may be of no use to the next.
  if (goes_on_ && (planned_ == Way::kReadEachTime ||
                   (planned_ == Way::kKeepRepeated && key_.Empty() && !RepeatsQueryOfIn()))) {
    goes_on_ = false;
    PlanKeeping(context, terms, named);
  }
  if (use.kind >= Kind::kAnti && filter_.IsDecidedByRange()) range_.LeadsToSink();
  if (use.kind == Kind::kInner && terms.size() == 1) {
    deferred_ =
        DeferredJoin::Plan(context, range_, planned_ == Way::kKeepRepeated, terms.front(), key_);
  }
}

InnerLoop::~InnerLoop() { Forget(); }

void InnerLoop::PlanKeeping(TnxSqlContext& context, const Terms& terms, const NamedTables& named) {
  const TnxSqlTableProxy& table = range_.Table();
  const auto names_outer = [&](const TnxSqlCondFactor& factor) {
    return std::ranges::any_of(named.By(factor),
                               [&](const TnxSqlTableProxy* one) { return one != &table; });
  };
  const auto varies = [&](TnxSqlCondFactor& factor) {
    return names_outer(factor) || (goes_on_ && DependsOnOuterRow(context, factor, table));
  };
  PlanHash(context, terms, names_outer, varies);
  // Where each outer row meets all rows that pass, even a subquery is best asked once for each:
  //
  //   SELECT ... FROM a, b WHERE b.x = (SELECT MAX(c.x) FROM c WHERE c.y = b.y)
  const bool multiplies =
      !range_.Relation() && terms.size() == 1 &&
      std::ranges::none_of(terms.front(), [&](auto* one) { return names_outer(*one); });
  const auto is_own = [&](TnxSqlCondFactor& factor) {
    return !varies(factor) && IsSteady(context, factor) &&
           (multiplies || !factor.HasCorrelatedSubquery(context));
  };
  const std::vector<Factors> own = Having(terms, is_own);
  own_filter_ = RowFilter(own);
  const std::vector<Factors> own_without_queries =
      Having(own, [](TnxSqlCondFactor& factor) { return !HoldsQuery(factor); });
  own_without_queries_ = RowFilter(own_without_queries);
  own_factors_ = terms.size() == 1 ? own_without_queries.front() : Factors();
  has_own_queries_ = own != own_without_queries;
  rest_ = RowFilter(Having(terms, [&](TnxSqlCondFactor& factor) {
    return !key_.Decides(factor) && (terms.size() > 1 || !is_own(factor));
  }));

  planned_ = Way::kReadEachTime;
  const auto depends_on_outer = [&](const auto* segment) {
    return varies(*segment->primary.factor) ||
           (segment->secondary && varies(*segment->secondary->factor));
  };
  // The hash must not find more rows than the index would, and must find them in the same order.
  const auto is_hashed = [&](const auto* segment) {
    return (segment->primary.operation == SqlOperator::kEqual &&
            key_.HasColumn(*segment->primary.column)) ||
           (segment->primary.operation != SqlOperator::kIn && is_own(*segment->primary.factor));
  };
  const auto segments = range_.RelationSegments();
  if (std::ranges::none_of(segments, depends_on_outer)) {
    const bool only_by_index = segments.empty() && key_.Empty() && searched_;
    planned_ = only_by_index ? Way::kReadOrIndex : Way::kKeepRepeated;
  } else if (!key_.Empty() && std::ranges::all_of(segments, is_hashed)) {
    const bool automatic = range_.Relation() && range_.Relation()->automatic;
    planned_ = automatic ? Way::kKeepAtOnce : Way::kReadOrKeep;
  }
}

// Finds the equalities that a hash serves. In a subquery, these may also name the row around it:
//
//   EXISTS (SELECT * FROM b, c WHERE c.x = b.x AND c.y = a.y)
void InnerLoop::PlanHash(TnxSqlContext& context, const Terms& terms, FactorTest names_outer,
                         FactorTest varies) {
  const TnxSqlTableProxy& table = range_.Table();
  key_ = {};
  searched_.reset();
  for (TnxSqlCondFactor* factor : terms.front()) {
    if (factor->Comparison() == nullptr || !varies(*factor) || !IsInAll(terms, *factor)) continue;
    const auto columns =
        names_outer(*factor) ? GetJoinRelation(context, *factor, table) : std::nullopt;
    const bool strict = columns && columns->IsStrict();
    if (strict) {
      key_.Add(*columns);
    } else if (const auto values = GetValueRelation(context, *factor, table)) {
      key_.Add(context, *values);
    }
    const auto key = KeyFactor::Of(context, *factor, table);
    if (key && key->ServesAutomaticIndex() && (!searched_ || strict)) searched_ = key;
  }
}

bool InnerLoop::ReplacesScans() const { return goes_on_ && planned_ != Way::kReadOrKeep; }

bool InnerLoop::RepeatsQueryOfIn() const {
  return planned_ == Way::kKeepRepeated && range_.Relation() &&
         dynamic_cast<KeySourceQuery*>(range_.Relation()->segments.front().primary.argument);
}

void InnerLoop::Begin(PlanRun& run) {
  joined_.Begin(run);
  if (!goes_on_ || watch_.NoticesChange(run.context, range_.Table()) || order_ != range_.Order()) {
    Forget();
    way_ = run.one_by_one ? Way::kReadEachTime : planned_;
    order_ = range_.Order();
  }
  defers_ = deferred_ != nullptr && run.any_order && !run.one_by_one && way_ != Way::kKept &&
            !IsChangeCheaper(run, kCostOfKeptRow, /*coming=*/0);
}

void InnerLoop::Forget() {
  kept_ = nullptr;
  rows_.Forget();
  spent_ = found_ = partners_ = 0;
  rows_to_keep_.reset();
  spills_ = false;
  queries_wait_ = has_own_queries_ && !key_.Empty();
}

void InnerLoop::End() {
  if (deferred_ != nullptr) deferred_->Forget();
  if (!goes_on_) return Forget();
  // Nothing may stand on rows that the next change of the table frees.
  if (kept_ != nullptr) range_.Table().SetNullRow();
  if (way_ == Way::kIndexed) range_.Table().SetIndex({});
}

bool InnerLoop::HasNoRow(PlanRun& run) {
  if (way_ != Way::kKeepRepeated || goes_on_ || use_.kind != Kind::kInner) return false;
  bool found = false;
  const auto find = [&](const RowBatch& batch, RowSet rows, bool /*exact*/) {
    return own_without_queries_.Pass(run, batch, rows, [&](const RowBatch&, RowSet) {
      found = true;
      return false;
    });
  };
  try {
    range_.Scan(run, find);
  } catch (const EnxBaseException& error) {
    // If the outer tables have any row, the loop will meet the error again.
    if (StopsOperation(error)) throw;
    found = true;
  }
  return !found;
}

bool InnerLoop::Join(PlanRun& run, const RowBatch& outer, RowSet rows, RowSink next) {
  // A few rows are searched at once. That costs less than Gather, which asks for the table's size.
  if (defers_ && (way_ != Way::kReadOrKeep ||
                  IsWorthAsking(static_cast<double>(rows.size()) * kCostOfSearch))) {
    if (deferred_->Gather(run, outer, rows)) return true;
    if (!Finish(run, next)) return false;
  }
  return JoinNow(run, outer, rows, next);
}

bool InnerLoop::Finish(PlanRun& run, RowSink next) {
  const auto search = [&](const RowBatch& outer, RowSet rows) {
    return JoinNow(run, outer, rows, next);
  };
  if (!std::exchange(defers_, false)) return true;
  gathered_ = deferred_->Count();
  const ScopeExit count([&, before = run.rows_read] {
    spent_ += static_cast<double>(run.rows_read - before);
    gathered_ = 0;
  });
  return deferred_->Finish(run, /*keeps=*/planned_ != Way::kReadEachTime, search, next);
}

bool InnerLoop::JoinNow(PlanRun& run, const RowBatch& outer, RowSet rows, RowSink next) {
  if (use_.kind == Kind::kAnti) {
    RowList room;
    rows = Select(run, outer, rows, /*wanted=*/false, room);
    return joined_.Join(outer, next, [&] {
      return std::ranges::all_of(rows, [&](RowNumber row) { return joined_.EndRow(row); });
    });
  }
  Advance(run, std::max<size_t>(rows.size(), gathered_));
  AskOwnQueries(run, outer, rows);
  if (!HasHash()) return joined_.Join(outer, next, [&] { return JoinByScans(run, outer, rows); });
  // An outer join must know at once whether a row passes. Any other join can test whole batches.
  const auto filter = [&](const RowBatch& batch, RowSet all) {
    return rest_.Pass(run, batch, all, next);
  };
  return joined_.Join(outer, use_.kind == Kind::kOuter ? next : filter,
                      [&] { return JoinByHash(run, outer, rows); });
}

RowSet InnerLoop::Select(PlanRun& run, const RowBatch& outer, RowSet rows, bool wanted,
                         RowList& room) {
  FoundRows found;
  for (RowSet left = rows; !left.empty(); left = left.subspan(1)) {
    // After any row, it may be time for another way.
    Advance(run, left.size());
    AskOwnQueries(run, outer, left);
    if (HasHash()) {
      FindByHash(run, outer, left, found);
      break;
    }
    CheckThreadTimeout();
    const RowNumber row = left.front();
    outer.StandOn(row);
    found[row] = false;
    const bool before = std::exchange(run.first_only, true);
    const ScopeExit restore([&] { run.first_only = before; });
    ScanPartners(run, [&](const RowBatch& /*batch*/, RowSet /*partners*/) {
      found[row] = true;
      return false;
    });
  }
  return KeepRows(rows, room, [&](RowNumber row) { return found[row] == wanted; });
}

void InnerLoop::Advance(PlanRun& run, size_t coming) {
  switch (way_) {
    case Way::kKeepAtOnce:
      return Keep(run);
    case Way::kReadOrKeep:
      // The hash can't find the partners in the order in which several searches find them.
      if (range_.HasAlternatives() && use_.kind < Kind::kAnti && !run.any_order) return;
      if (IsChangeCheaper(run, spills_ ? kCostOfSpilledRow : kCostOfKeptRow, coming)) Keep(run);
      return;
    case Way::kKeepRepeated:
      // Behind a second outer row there are mostly many more. A subquery may end with any row.
      if ((!goes_on_ && spent_ > 0 && !EndsSoon()) || IsChangeCheaper(run, kCostOfKeptRow, coming))
        Keep(run);
      return;
    case Way::kReadOrIndex:
      if (!KeepsOrder() && IsChangeCheaper(run, kCostOfIndexedRow, coming))
        SearchByAutomaticIndex(run.context);
      return;
    case Way::kReadEachTime:
    case Way::kIndexed:
    case Way::kKept:
      return;
  }
}

void InnerLoop::AskOwnQueries(PlanRun& run, const RowBatch& outer, RowSet rows) {
  if (!queries_wait_ || !HasHash()) return;
  bool meets = false;
  const auto meet = [&](RowNumber row, uint32_t number) {
    if (meets) return true;
    meets = true;  // Also after an error: the subqueries may keep its row away.
    IgnoreFailure([&] { meets = IsPartner(run, outer, row, number); });
    return meets;
  };
  FoundRows found;
  kept_->FindAny(outer, rows, meet, found);
  if (!meets) return;
  queries_wait_ = false;
  range_.Table().SetNullRow();
  kept_ = nullptr;
  way_ = way_before_;
  Keep(run);
}

bool InnerLoop::IsChangeCheaper(PlanRun& run, double cost_of_row, size_t coming) {
  if (!IsWorthAsking(spent_ + static_cast<double>(coming) * kCostOfSearch)) return false;
  const double rows = RowsToKeep(run);
  const double cost_of_visit = planned_ == Way::kReadOrKeep ? kCostOfSearch : EndsSoon() ? 1 : rows;
  // For "b.x = a.x AND b.day > 295", only the rows of the last days are kept. The searches have met
  // about the same share of them.
  const double share = own_filter_.PassesAll() ? 1 : (partners_ + 1) / (found_ + 1);
  return IsFarCheaper(rows * (1 + share * cost_of_row),
                      spent_ + static_cast<double>(coming) * cost_of_visit);
}

double InnerLoop::RowsToKeep(PlanRun& run) {
  if (!rows_to_keep_) {
    rows_to_keep_ = planned_ == Way::kKeepRepeated
                        ? range_.Estimate(run)
                        : EstimateRange(run.context, range_.Table(), {own_factors_});
  }
  return *rows_to_keep_;
}

void InnerLoop::Keep(PlanRun& run) {
  // For "b.id = a.x AND b.name = 'x'", an index on the name finds the few rows to keep.
  StatementLog silent;
  PlanRun unlogged{run.context, silent};
  TnxSqlRowRange own_range =
      FilteredRange(unlogged, range_.Table(), way_ == Way::kReadOrKeep ? own_factors_ : Factors());
  const bool by_own_factors = own_range.Relation().has_value();
  const bool sorts = (way_ == Way::kKeepAtOnce || by_own_factors) &&
                     range_.Relation()->EqualKeyDepth() < range_.Relation()->key.size();
  // An index may have columns that nothing else reads.
  BufferedRows& kept = rows_.Begin(sorts ? unlogged : run, range_.Table(), key_);
  bool refused = false;
  const auto add = [&](const RowBatch& batch, RowSet rows) {
    if (spills_) {
      kept.AddOrSpill(batch, rows);
    } else {
      refused = !kept.Add(batch, rows);
    }
    return !refused;
  };
  const auto filter = [&](const RowBatch& batch, RowSet rows, bool /*exact*/) {
    return (queries_wait_ ? own_without_queries_ : own_filter_).Pass(run, batch, rows, add);
  };
  bool complete = false;
  try {
    complete = by_own_factors ? own_range.Scan(run, filter) : ReadKept(run, filter);
  } catch (const EnxBaseException& error) {
    // The error may come from a row without any partner. If it doesn't, the loop will meet it
    // again.
    if (StopsOperation(error)) throw;
  }
  if (refused && std::exchange(queries_wait_, false)) return Keep(run);
  if (refused && !key_.Empty()) {
    spills_ = true;
    if (!CanSearch(run.context)) return Keep(run);
    // If the searches find many other rows, Advance will find that keeping costs less even so.
    if (way_ == Way::kReadOrKeep) return rows_.Forget();
  }
  if (!complete) {
    way_ = range_.Relation() || !searched_ ? Way::kReadEachTime
           : by_index_                     ? Way::kIndexed
                                           : Way::kReadOrIndex;
    return rows_.Forget();
  }
  kept_ = &kept;
  // Sorting the rows that pass costs far less than building an automatic index.
  if (sorts) kept.Sort(OrderInRange(range_.Table(), *range_.Relation()));
  if (!key_.Empty()) kept.BuildHashTable();
  way_before_ = std::exchange(way_, Way::kKept);
}

// Reads the rows to keep. They come in the order in which a search for an outer row would find
// them, unless the run allows any order.
bool InnerLoop::ReadKept(PlanRun& run, TnxSqlRowRange::Take take) {
  if (way_ == Way::kKeepRepeated) return range_.Scan(run, take);
  return way_ == Way::kKeepAtOnce || run.any_order ? range_.ScanAsStored(run, take)
                                                   : range_.ScanWholeIndex(run, take);
}

bool InnerLoop::CanSearch(TnxSqlContext& context) const {
  if (way_ != Way::kKeepRepeated) return range_.Narrows();
  return !range_.Relation() && searched_ && key_.Count() == 1 && !KeepsOrder() &&
         TnxSqlRowRange(context, range_.Table(), AutomaticRelation(*searched_)).Narrows();
}

// Changes to an automatic index, which lies in the temporary storage.
void InnerLoop::SearchByAutomaticIndex(TnxSqlContext& context) {
  by_index_.emplace(context, range_.Table(), AutomaticRelation(*searched_));
  way_ = Way::kIndexed;
  if (!goes_on_ && key_.Empty()) planned_ = way_;
}

bool InnerLoop::JoinByScans(PlanRun& run, const RowBatch& outer, RowSet rows) {
  return std::ranges::all_of(rows, [&](RowNumber row) {
    CheckThreadTimeout();
    outer.StandOn(row);
    const auto add = [&](const RowBatch& batch, RowSet partners) {
      return std::ranges::all_of(partners, [&](RowNumber partner) {
        return AddPartner(row, batch.sources.front(), partner);
      });
    };
    return ScanPartners(run, add) && joined_.EndRow(row);
  });
}

bool InnerLoop::AddPartner(RowNumber row, const RowBatch::Source& partners, RowNumber partner) {
  return kept_ != nullptr && kept_->InMemory()
             ? joined_.Add(row, {&partners, 1}, partner)
             : joined_.AddCopy(row, partners.records[partner], partners.refs[partner]);
}

bool InnerLoop::ScanPartners(PlanRun& run, RowSink take) {
  const bool searches = way_ == Way::kReadOrKeep;
  // Also if the range is empty, as "b.kind = 9" may be for each outer row.
  spent_ += kCostOfSearch;
  if (way_ == Way::kKeepRepeated && RepeatsQueryOfIn()) spent_ += RowsToKeep(run);
  const auto take_partners = [&](const RowBatch& batch, RowSet partners) {
    partners_ += static_cast<double>(partners.size());
    // A hash would find these rows too. What speaks for keeping the table are the others, which an
    // index on (x) finds for "b.x = a.x AND b.y = a.y".
    if (searches) spent_ -= static_cast<double>(partners.size()) * kCostOfFoundRow;
    return take(batch, partners);
  };
  const auto filter_kept = [&](const RowBatch& batch, RowSet rows) {
    run.rows_read += rows.size();
    return rest_.Pass(run, batch, rows, take_partners);
  };
  const auto filter_read = [&](const RowBatch& batch, RowSet rows, bool exact) {
    found_ += static_cast<double>(rows.size());
    spent_ += static_cast<double>(rows.size()) * (searches ? kCostOfFoundRow : 1);
    return filter_.Pass(run, batch, rows, exact, take_partners);
  };
  TnxSqlRowRange& range = way_ == Way::kIndexed ? *by_index_ : range_;
  return kept_ != nullptr ? kept_->Scan(filter_kept) : range.Scan(run, filter_read);
}

bool InnerLoop::JoinByHash(PlanRun& run, const RowBatch& outer, RowSet rows) {
  const auto fits = [&](RowNumber row, uint32_t number) {
    if (++run.rows_read % kMostRows == 0) CheckThreadTimeout();
    return use_.kind != Kind::kOuter || IsPartner(run, outer, row, number);
  };
  return kept_->AddPartners(outer, rows, joined_, fits);
}

void InnerLoop::FindByHash(PlanRun& run, const RowBatch& outer, RowSet rows, FoundRows& found) {
  const auto is_partner = [&](RowNumber row, uint32_t number) {
    if (++run.rows_read % kMostRows == 0) CheckThreadTimeout();
    return IsPartner(run, outer, row, number);
  };
  kept_->FindAny(outer, rows, is_partner, found);
}

bool InnerLoop::IsPartner(PlanRun& run, const RowBatch& outer, RowNumber row, uint32_t number) {
  if (rest_.PassesAll()) return true;
  outer.StandOn(row);
  const RowBatch::Source partner = kept_->Row(number);
  const auto found = [](const RowBatch& /*batch*/, RowSet /*row*/) { return false; };
  return !rest_.Pass(run, {{&partner, 1}, 1}, FirstRows(1), found);
}

}  // namespace nx
