#include "engine/sql/plan/join/semi_join.h"

#include <algorithm>
#include <functional>
#include <utility>

#include "engine/base/scope_exit.h"
#include "engine/server/session/server_database.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/plan/choice/planner.h"
#include "engine/sql/table/database_proxy.h"

namespace nx {
namespace {

std::vector<const TnxSqlFieldProxy*> ColumnsIn(TnxSqlContext& context,
                                               const std::vector<Factors>& terms) {
  std::vector<const TnxSqlFieldProxy*> columns;
  const auto add = [&](TnxSqlFieldRef& name) {
    if (name.Resolve(context, /*raise=*/false) == TnxSqlFieldRef::Meaning::kColumn)
      columns.push_back(name.Column(context));
  };
  for (const Factors& term : terms) {
    for (TnxSqlCondFactor* factor : term) factor->ForEach<TnxSqlFieldRef>(add);
  }
  return columns;
}

}  // namespace

SemiJoin::SemiJoin(TnxSqlContext& context, TnxSqlTableProxy& table, Tables outer,
                   TnxSqlCondExp* condition, TnxSqlCondFactor* equality)
    : table_(table),
      descriptor_(&table.Descriptor()),
      outer_(std::move(outer)),
      holds_query_(condition != nullptr && HoldsQuery(*condition)) {
  PlanRun run{context, no_log_, /*one_by_one=*/false, holds_query_};
  std::vector<Factors> terms = TestedTermsOf(run, condition);
  if (equality != nullptr) {
    for (Factors& term : terms) term.insert(term.begin(), equality);
  }
  Tables all = outer_;
  all.insert(all.begin(), &table);
  if (terms.size() == 1) {
    const NamedTables named(context, all, terms);
    const auto is_about_outer = [&](TnxSqlCondFactor& factor) {
      const auto& tables = named.By(factor);
      return !tables.empty() && std::ranges::find(tables, &table) == tables.end() &&
             !factor.MayFail() && !HoldsQuery(factor);
    };
    about_outer_ = RowFilter(Having(terms, is_about_outer));
    terms = Having(terms, std::not_fn(is_about_outer));
  }
  TnxSqlRowRange range(context, table, RelationsOfInnermost(run, all, terms));
  range.ReadAsStored();
  columns_ = ColumnsIn(context, terms);
  range.LimitToColumns(columns_);
  loop_.emplace(context, std::move(range), terms, NamedTables(context, all, terms),
                InnerLoop::Use{InnerLoop::Kind::kSemi, /*repeated=*/false});
}

RowSet SemiJoin::Select(TnxSqlContext& context, const RowBatch& batch, RowSet rows, bool wanted,
                        RowList& room) {
  const ReadView view(context.Database().Database().Context());
  PlanRun run{context, no_log_, /*one_by_one=*/false, holds_query_};
  run.any_order = true;
  run.wants_few = true;
  run.columns = &columns_;
  if (watch_.NoticesChange(context, table_)) {
    if (table_.HasTemporaryIndexes()) table_.DropTemporaryIndexes();
    loop_->Begin(run);
  }
  // It mustn't stand on a row that goes away with the next change.
  const ScopeExit leave([this] { table_.SetNullRow(); });
  const RowBatch joined = WithOuterTables(batch, rows);
  if (about_outer_.PassesAll()) return loop_->Select(run, joined, rows, wanted, room);

  FoundRows found{};
  about_outer_.Pass(run, joined, rows, [&](const RowBatch& /*same*/, RowSet passed) {
    for (const RowNumber row : passed) found[row] = true;
    return true;
  });
  RowList candidates;
  RowList partners;
  const RowSet with_partner = loop_->Select(
      run, joined, KeepRows(rows, candidates, [&](RowNumber row) { return found[row]; }),
      /*wanted=*/true, partners);
  found.fill(false);
  for (const RowNumber row : with_partner) found[row] = true;
  return KeepRows(rows, room, [&](RowNumber row) { return found[row] == wanted; });
}

RowBatch SemiJoin::WithOuterTables(const RowBatch& batch, RowSet rows) {
  const auto is_missing = [&](const TnxSqlTableProxy* table) {
    return batch.RecordsOf(*table) == nullptr;
  };
  if (std::ranges::none_of(outer_, is_missing)) return batch;
  standing_.resize(outer_.size());
  sources_.assign(batch.sources.begin(), batch.sources.end());
  for (size_t i = 0; i < outer_.size(); ++i) {
    if (!is_missing(outer_[i])) continue;
    auto& [records, refs] = standing_[i];
    for (const RowNumber row : rows) {
      records[row] = outer_[i]->record;
      refs[row] = outer_[i]->ref;
    }
    sources_.push_back({outer_[i], records.data(), refs.data()});
  }
  return {sources_, batch.count};
}

}  // namespace nx
