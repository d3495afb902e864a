#include "engine/sql/query/source_rows.h"

#include <utility>

#include "engine/sql/query/rewriting.h"
#include "engine/sql/query/select.h"
#include "engine/sql/query/wanted_partners.h"
#include "engine/sql/table/table_proxy.h"

namespace nx {

void SourceRows::Refresh(TnxSqlContext& context, const std::optional<FirstRowsWanted>& first) {
  if (!builder_) MakeBuilder(context);
  if (first && select_.OnlyTable() != nullptr) {
    QueryNode* query = select_.Sources().front()->Query();
    if (query != nullptr && context.optimize) query->ExpectFirstRows(context, *first);
  }
  for (TnxSqlTableRef* source : select_.Sources()) source->Refresh(context);
  for (const TnxSqlSELECT::OuterSource& source : select_.OuterSources()) {
    for (TnxSqlTableRef* table : source.tables) table->Refresh(context);
  }
  rows_read_ = 0;
}

void SourceRows::MakeBuilder(TnxSqlContext& context) {
  const std::span<TnxSqlTableRef* const> sources = select_.Sources();
  TableExpression rows{.kind = TableExpression::Kind::kSelect,
                       .owner = &select_,
                       .tables = {},
                       .condition = select_.Condition(),
                       .subquery_operand = select_.IsSubqueryOperand(),
                       .correlated = select_.IsCorrelated(context),
                       .as_stored = sources.size() == 1 && select_.from->items[0].wrapped &&
                                    ShowsOrderOfReading(select_)};
  for (TnxSqlTableRef* source : sources) {
    rows.tables.push_back(&source->Table());
    ExpectRows(context, *source, rows.condition);
  }
  for (const auto& [tables, on] : select_.OuterSources()) {
    TableExpression::OuterTables& outer = rows.outer_tables.emplace_back();
    outer.on = on;
    for (TnxSqlTableRef* table : tables) {
      outer.tables.push_back(&table->Table());
      ExpectRows(context, *table, on);
    }
  }
  rows.last_condition = select_.LastCondition();
  if (sources.size() > 1 && rows.condition && rows.condition->GetContainsPredicate()) {
    throw EnxInternalSQLException(
        "CONTAINS search on multi-table queries is not currently supported");
  }
  rows.columns = ColumnsInUse(context);
  builder_.emplace(std::move(rows));
}

void SourceRows::ExpectRows(TnxSqlContext& context, const TnxSqlTableRef& source,
                            TnxSqlCondExp* condition) {
  if (source.Query() == nullptr || condition == nullptr || !context.optimize) return;
  const auto itself = [](const TnxSqlFieldProxy& named) { return &named; };
  source.Query()->ExpectCondition(context, {condition, itself});
  if (auto wanted = FindWantedPartners(context, select_, source, *condition))
    source.Query()->ExpectCondition(context, {&wanted_partners_.Add(std::move(wanted)), itself});
}

std::vector<const TnxSqlFieldProxy*> SourceRows::ColumnsInUse(TnxSqlContext& context) const {
  std::vector<const TnxSqlFieldProxy*> columns;
  for (const auto& item : select_.from->items) {
    for (const FromColumn& column : item->Columns()) {
      if (read_ && column.used) columns.push_back(column.field);
    }
  }
  const auto add_names = [&](TnxSqlCondExp* condition) {
    if (condition == nullptr) return;
    condition->ForEach<TnxSqlFieldRef>([&](TnxSqlFieldRef& name) {
      if (name.Resolve(context, /*raise=*/false) == TnxSqlFieldRef::Meaning::kColumn)
        columns.push_back(name.Column(context));
    });
  };
  add_names(select_.Condition());
  add_names(select_.LastCondition());
  for (const TnxSqlSELECT::OuterSource& source : select_.OuterSources()) add_names(source.on);
  return columns;
}

RowsBuilt SourceRows::Build(TnxSqlContext& context, RowRequest request, RowSink sink) {
  TnxSqlCondExp* condition = select_.Condition();
  if (condition != nullptr && condition->IsConstant(context) &&
      condition->Test(context) != TnxSqlTriState::kTrue)
    return {};
  if (!select_.MayHaveRows()) return {};
  request.one_by_one = one_by_one_;
  const RowsBuilt built = builder_->BuildRows(context, request, sink);
  rows_read_ = built.rows_read;
  return built;
}

}  // namespace nx
