#include "engine/sql/plan/join/kept_table.h"

#include <algorithm>
#include <utility>

#include "engine/base/thread/thread_context.h"
#include "engine/sql/plan/choice/filter_range.h"
#include "engine/storage/rows/row_order.h"

namespace nx {
namespace {

using Way = InnerPlan::Way;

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

void CountRow(PlanRun& run) {
  if (++run.rows_read % kMostRows == 0) CheckThreadTimeout();
}

}  // namespace

void KeptTable::Forget() {
  rows_ = nullptr;
  memory_.Forget();
  spills_ = false;
  queries_wait_ = plan_.has_own_queries && !plan_.keys.empty();
}

KeptTable::Outcome KeptTable::Read(PlanRun& run) {
  rows_ = nullptr;
  StatementLog silent;
  PlanRun unlogged{run.context, silent};
  // For "b.id = a.x AND b.name = 'x'", an index on the name finds the few rows to keep.
  TnxSqlRowRange own_range = FilteredRange(
      unlogged, range_.Table(), plan_.way == Way::kReadOrKeep ? plan_.own_factors : Factors());
  const bool sorts = (plan_.way == Way::kKeepAtOnce || own_range.Relation()) &&
                     range_.Relation()->EqualKeyDepth() < range_.Relation()->key.size();
  // An index may have columns that nothing else reads.
  BufferedRows& kept = memory_.Begin(sorts ? unlogged : run, range_.Table(), plan_.keys);
  const Outcome outcome = Fill(run, own_range, kept);
  // The own subqueries may leave few enough rows.
  if (outcome == Outcome::kRefused && std::exchange(queries_wait_, false)) return Read(run);
  if (outcome != Outcome::kKept) {
    memory_.Forget();
    return outcome;
  }
  // Sorting the rows that pass costs far less than building an automatic index.
  if (sorts) kept.Sort(OrderInRange(range_.Table(), *range_.Relation()));
  if (!plan_.keys.empty()) kept.BuildHashTable();
  rows_ = &kept;
  return outcome;
}

KeptTable::Outcome KeptTable::Fill(PlanRun& run, TnxSqlRowRange& own_range, BufferedRows& kept) {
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
    return (queries_wait_ ? plan_.own_without_queries : plan_.own).Pass(run, batch, rows, add);
  };
  try {
    if (Scan(run, own_range, filter)) return Outcome::kKept;
  } catch (const EnxBaseException& error) {
    // The error may come from a row without any partner. If it doesn't, the loop will meet it
    // again.
    if (StopsOperation(error)) throw;
  }
  return refused ? Outcome::kRefused : Outcome::kFailed;
}

// Unless they are sorted later, the rows come in the order in which a search for an outer row would
// find them. A run that allows any order gets them as they are stored.
bool KeptTable::Scan(PlanRun& run, TnxSqlRowRange& own_range, TnxSqlRowRange::Take take) {
  if (own_range.Relation()) return own_range.Scan(run, take);
  if (plan_.way == Way::kKeepRepeated) return range_.Scan(run, take);
  return plan_.way == Way::kKeepAtOnce || run.any_order ? range_.ScanAsStored(run, take)
                                                        : range_.ScanWholeIndex(run, take);
}

bool KeptTable::MeetFirstPartner(PlanRun& run, const RowBatch& outer, RowSet rows) {
  bool meets = false;
  const auto meet = [&](RowNumber row, uint32_t number) {
    if (meets) return true;
    meets = true;  // Also after an error: the subqueries may keep its row away.
    IgnoreFailure([&] { meets = IsPartner(run, outer, row, number); });
    return meets;
  };
  FoundRows found;
  rows_->FindAny(outer, rows, meet, found);
  if (!meets) return false;
  queries_wait_ = false;
  range_.Table().SetNullRow();
  return true;
}

bool KeptTable::Join(PlanRun& run, const RowBatch& outer, RowSet rows, Combinations& joined,
                     RowSink next) {
  if (plan_.keys.empty()) return JoinWithAll(run, outer, rows, joined, next);
  const auto add_partners = [&](auto fits) {
    return rows_->AddPartners(outer, rows, joined, fits);
  };
  // An outer join must know at once whether a row passes. Any other join can test whole batches.
  if (plan_.kind == InnerPlan::Kind::kOuter) {
    const auto is_partner = [&](RowNumber row, uint32_t number) {
      CountRow(run);
      return IsPartner(run, outer, row, number);
    };
    return joined.Join(outer, next, [&] { return add_partners(is_partner); });
  }
  const auto is_found = [&](RowNumber /*row*/, uint32_t /*number*/) {
    CountRow(run);
    return true;
  };
  const auto filter = [&](const RowBatch& batch, RowSet all) {
    return plan_.rest.Pass(run, batch, all, next);
  };
  return joined.Join(outer, filter, [&] { return add_partners(is_found); });
}

void KeptTable::FindAny(PlanRun& run, const RowBatch& outer, RowSet rows, FoundRows& found) {
  if (!plan_.keys.empty()) {
    const auto is_partner = [&](RowNumber row, uint32_t number) {
      CountRow(run);
      return IsPartner(run, outer, row, number);
    };
    return rows_->FindAny(outer, rows, is_partner, found);
  }
  const auto end = [](const RowBatch& /*batch*/, RowSet /*partners*/) { return false; };
  for (const RowNumber row : rows) found[row] = !TestAll(run, outer, row, end);
}

bool KeptTable::JoinWithAll(PlanRun& run, const RowBatch& outer, RowSet rows, Combinations& joined,
                            RowSink next) {
  const auto join_row = [&](RowNumber row) {
    const auto add = [&](const RowBatch& batch, RowSet partners) {
      return std::ranges::all_of(partners, [&](RowNumber partner) {
        return joined.Add(row, batch.sources.first(1), partner);
      });
    };
    return TestAll(run, outer, row, add) && joined.EndRow(row);
  };
  return joined.Join(outer, next, [&] { return std::ranges::all_of(rows, join_row); });
}

bool KeptTable::TestAll(PlanRun& run, const RowBatch& outer, RowNumber row, RowSink take) {
  CheckThreadTimeout();
  outer.StandOn(row);
  return rows_->Scan([&](const RowBatch& batch, RowSet all) {
    run.rows_read += all.size();
    return plan_.rest.Pass(run, batch, all, take);
  });
}

bool KeptTable::IsPartner(PlanRun& run, const RowBatch& outer, RowNumber row, uint32_t number) {
  if (plan_.rest.PassesAll()) return true;
  outer.StandOn(row);
  const RowBatch::Source partner = rows_->Row(number);
  const auto found = [](const RowBatch& /*batch*/, RowSet /*row*/) { return false; };
  return !plan_.rest.Pass(run, {{&partner, 1}, 1}, FirstRows(1), found);
}

}  // namespace nx
