#include "engine/sql/query/select.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "engine/server/session/server_database.h"
#include "engine/sql/condition/distribution.h"
#include "engine/sql/expression/factors.h"
#include "engine/sql/plan/join/semi_join.h"
#include "engine/sql/query/bound_select.h"
#include "engine/sql/query/column_equality.h"
#include "engine/sql/query/live_select.h"
#include "engine/sql/query/merging.h"
#include "engine/sql/query/pushdown.h"
#include "engine/sql/query/rewriting.h"
#include "engine/sql/query/subqueries.h"
#include "engine/sql/result/result_operations.h"
#include "engine/sql/result/result_tables.h"
#include "engine/sql/table/routine_dictionary.h"
#include "engine/sql/table/schema_changes.h"
#include "engine/sql/table/table_indices.h"

namespace nx {
namespace {

[[noreturn]] void RaiseAmbiguous(const ColumnQuestion& question, const FromColumn& first,
                                 const FromColumn& second) {
  const std::string where = question.position.Text();
  const TnxSqlTableProxy& table = first.field->Table();
  throw EnxInternalSQLException(
      &table == &second.field->Table()
          ? fmt::format("Ambiguous column reference:\"{}\" {}", question.column, where)
          : fmt::format("Ambiguous column reference:\"{}\" - member of {} and {} {}",
                        question.column, second.table,
                        table.is_join_result ? "join result" : first.table, where));
}

// A new table would hide a view of its name. One that does so already may be replaced.
void CheckHidesNoView(TnxSqlDatabaseProxy& database, const WrittenText& table) {
  if (!database.Routines().Exists(RoutineKind::kView, table.Text()) ||
      database.TableExists(table.Text()))
    return;
  throw EnxInternalSQLException(
      fmt::format("A view named \"{}\" already exists{}", table.Text(), table.PositionText()));
}

std::string TextOf(const Variant& value) {
  return value.IsEmptyOrNull() ? "<null>" : ToUtf8(value.ToText());
}

void PrintTop(SqlText& sql, const TnxSqlSELECT::TopValue& value) {
  value.expression ? sql << value.expression : sql << " " << value.number;
}

}  // namespace

TnxSqlSELECT::TnxSqlSELECT() : sources_(std::make_unique<SourceRows>(*this)) {}
TnxSqlSELECT::~TnxSqlSELECT() = default;

NodeMembers TnxSqlSELECT::Members() {
  return {distinct,
          into,
          into_database,
          selection,
          from,
          where,
          group_by,
          having,
          order_by,
          top_count.number,
          top_count.expression,
          top_percent,
          top_start.number,
          top_start.expression,
          OnlyCopied(flattening),
          OnlyCopied(lists_keys)};
}

// The second field once was the count of TOP. A number below -100 tells how many fields follow at
// the end.
void TnxSqlSELECT::Stream(RoutineStream& stream) {
  int32_t form = -102;
  stream(distinct, form, top_start.number, top_percent, selection, into, into_database, from, where,
         group_by, having, order_by);
  if (form < -100) {
    OptionalChild<TnxSqlNode> parameter(this);  // which no routine has
    stream(parameter, top_count.number);
  } else {
    top_count.number = form;
  }
  if (form < -101) stream(top_count.expression);
  if (stream.Version() >= 3) stream(top_start.expression);
  if (from->items.Empty()) RoutineStream::RaiseDamaged();
  if (!selection) selection = std::make_unique<TnxSqlSelectionList>();
}

void TnxSqlSELECT::Print(SqlText& sql) const {
  sql << "SELECT" << (distinct ? " DISTINCT" : "");
  if (top_count.IsWritten()) PrintTop(sql << " TOP", top_count);
  if (top_percent) sql << " PERCENT";
  if (top_start.IsWritten()) PrintTop(sql << ",", top_start);
  const Flattening::Texts* expected = flattening.Expected();
  if (expected != nullptr) {
    sql << expected->selection;
  } else {
    selection->items.Empty() ? sql << " *" : sql << selection;
  }
  if (!into.Empty()) (sql << " INTO ").Qualified(into_database, into);
  sql << " FROM" << from;
  if (expected != nullptr) {
    sql << expected->added_item << " WHERE" << expected->where;
  } else if (where) {
    sql << " WHERE" << where;
  }
  if (group_by) sql << " GROUP BY" << group_by;
  if (having) sql << " HAVING" << having;
  if (order_by) sql << " ORDER BY " << order_by;
}

// The name before a column may be an alias, so only the table references are searched.
bool TnxSqlSELECT::ReferencesTable(std::string_view name) {
  bool is_alias = false;
  bool found = into.Is(name);
  ForEach<TnxSqlTableRef>([&](TnxSqlTableRef& item) {
    is_alias |= item.alias.Is(name);
    found |= item.table.Is(name) || item.routine.Is(name);
  });
  return found || (!is_alias && QueryNode::ReferencesTable(name));
}

bool TnxSqlSELECT::ReferencesField(std::string_view table, std::string_view field) {
  bool found = QueryNode::ReferencesField(table, field);
  from->ForEach<TnxSqlTableRef>([&](TnxSqlTableRef& item) {
    if (!found && !item.alias.Empty() && item.ShowsAllOf(table))
      found = QueryNode::ReferencesField(item.alias.Text(), field);
  });
  return found;
}

bool TnxSqlSELECT::ShowsAllOf(std::string_view table) {
  const auto shows = [&](const WrittenText& alias) {
    return std::ranges::any_of(from->items, [&](const auto& item) {
      return (alias.Empty() || item->VisibleName() == alias) && item->ShowsAllOf(table);
    });
  };
  return (selection->items.Empty() && shows({})) ||
         std::ranges::any_of(selection->items, [&](const auto& selected) {
           const TnxSqlFieldRef* star = selected->Star();
           return star != nullptr && shows(star->table);
         });
}

// Preparing and binding

bool TnxSqlSELECT::SimplifyStep(TnxSqlContext& context) { return Rewrite(context, *this); }

TnxSqlTableProxy& TnxSqlSELECT::Bind(TnxSqlContext& context) {
  // In a copied SELECT, a name may have been asked for before. That has opened the FROM item which
  // Settle exchanges.
  if (!sources_->Tables().empty() && flattening.MayJoin()) ClearBinding();
  flattening.Settle(context, *this);
  sources_->OpenTables(context);
  for (const auto& item : selection->items) {
    if (item->Star() == nullptr) BindAll(context, *item);
  }
  for (TnxSqlNode* clause :
       {top_count.expression.Get(), top_start.expression.Get(), where.Get(), having.Get()}) {
    if (clause != nullptr) BindAll(context, *clause);
  }
  if (where) where->CheckResultType(context, TnxFieldType::nxtBoolean);
  if (having) having->CheckResultType(context, TnxFieldType::nxtBoolean);
  sources_->CombineConditions(context);
  bound_ = std::make_unique<BoundSelect>(context, *this, *sources_);
  return bound_->Result();
}

void TnxSqlSELECT::Unbind() {
  bound_.reset();
  sources_ = std::make_unique<SourceRows>(*this);
  subquery_ = {};
}

bool TnxSqlSELECT::SeesTables(const TnxSqlNode& asker) const {
  const TnxSqlNode* clause = &asker;
  while (clause != nullptr && clause->Parent() != this) clause = clause->Parent();
  return clause == nullptr || (clause != from.Get() && clause != top_count.expression.Get() &&
                               clause != top_start.expression.Get());
}

TnxSqlFieldProxy* TnxSqlSELECT::ResolveColumn(TnxSqlContext& context, ColumnQuestion& question) {
  if (!SeesTables(*question.asker)) return QueryNode::ResolveColumn(context, question);
  sources_->OpenTables(context);
  FromColumn* found = nullptr;
  bool knows_table = false;
  for (const auto& item : from->items) {
    if (question.table.empty() && flattening.HasAdded(*this, *item)) continue;
    const bool named = !question.table.empty() && item->VisibleName().Is(question.table);
    knows_table |= named;
    // Only the columns of a join may be called by another name than that of their item.
    if (!question.table.empty() && !named && item->Join() == nullptr) continue;
    for (FromColumn& column : item->Columns()) {
      if (!column.Is(question.table, question.column)) continue;
      if (found != nullptr && question.table.empty()) RaiseAmbiguous(question, *found, column);
      if (found == nullptr) found = &column;
    }
    if (found != nullptr && !question.table.empty()) break;
  }
  if (found == nullptr) {
    const bool taken_over = question.asker != this && !IsAncestorOf(*question.asker);
    return knows_table || taken_over ? nullptr : QueryNode::ResolveColumn(context, question);
  }
  found->used = true;
  return found->field;
}

const ColumnSource& TnxSqlSELECT::SourceOf(size_t result_column) const {
  return bound_->Columns().All()[result_column].source;
}

bool TnxSqlSELECT::ExpectCondition(TnxSqlContext& context, const LaterCondition& later) {
  TnxSqlCondExp* const own = sources_->Condition();
  const size_t terms = later.condition->terms.Count() * (own != nullptr ? own->terms.Count() : 1);
  // With TOP or SYSTEM_ROW#, rows that fail the condition still count, so none can be left out.
  if (top_count.IsWritten() || bound_->ShowsRowNumber() ||
      (own != nullptr && own->GetContainsPredicate() != nullptr) || terms > kMostSimplifiedTerms ||
      CallsUnsteadyFunction(context, *this))
    return false;
  auto pushdown = std::make_unique<Pushdown>(context, *this, later);
  if (pushdown->Part() == nullptr && !pushdown->KnowsValues()) return false;
  // Groups that come from the keys of an index aren't tested for constants.
  const bool tests_all = pushdown->Covers(*later.condition) && !pushdown->KnowsValues();
  sources_->RestrictBy(context, std::move(pushdown));
  return tests_all;
}

void TnxSqlSELECT::ExpectFirstRows(TnxSqlContext& context, const FirstRowsWanted& wanted) {
  if (!bound_->IsPlain() || (bound_->DropsRepetitions() && !wanted.order.empty()) || order_by ||
      bound_->ShowsRowNumber() ||
      (wanted.condition != nullptr && !sources_->Tests(*wanted.condition)) ||
      CallsUnsteadyFunction(context, *this))
    return;
  FirstRowsWanted of_sources = wanted;
  for (OrderKey& key : of_sources.order) {
    key.column = SourceOf(static_cast<size_t>(key.column->Number())).field;
    if (key.column == nullptr || !sources_->Owns(*key.column)) return;
  }
  bound_->ExpectFirstRows(std::move(of_sources));
}

bool TnxSqlSELECT::IsGrouped() const {
  const auto aggregates = [](const auto& item) { return item->expression->ContainsAggregate(); };
  return group_by || having || std::ranges::any_of(selection->items, aggregates);
}

// Running

void TnxSqlSELECT::Execute(TnxSqlContext& context, StatementResult& result) {
  if (!into.Empty())
    CheckHidesNoView(context.Database().GetNamedDatabase(into_database.Text()), into);
  if (result.live) {
    Describe(context);
    result.cursor.Put(TryLiveResult(context, *this, *bound_));
    if (result.cursor.Get() != nullptr) return;
  }
  QueryNode::Execute(context, result);
  if (!into.Empty()) SaveResult(context, result);
}

uint64_t TnxSqlSELECT::Fill(TnxSqlContext& context) { return bound_->Fill(context); }

void TnxSqlSELECT::SaveResult(TnxSqlContext& context, StatementResult& result) {
  const auto rows = ProxyOfResult(context.Database(), result.cursor.Take());
  ClearBinding();  // the table that is replaced may be one of its own
  SaveAsTable(*rows, context.Database().GetNamedDatabase(into_database.Text()), into.Text());
  result.cursor.Put(rows->HandOverCursor());
}

void TnxSqlSELECT::CheckUseAsTable() const {
  if (!into.Empty()) throw EnxInternalSQLException("\"INTO\" cannot be used in this context");
}

// As a subquery

bool TnxSqlSELECT::IsSubqueryOperand() const {
  return dynamic_cast<TnxSqlExprNode*>(Parent()) != nullptr ||
         dynamic_cast<TnxSqlIn*>(Parent()) != nullptr ||
         dynamic_cast<Quantifier*>(Parent()) != nullptr;
}

const TnxLocaleDescriptor* TnxSqlSELECT::GetResultLocale(TnxSqlContext& context) {
  const TnxSqlFieldProxy& column = Describe(context).Fields().front();
  TnxSqlExprNode* expression = bound_->Columns().All().front().source.expression;
  return expression != nullptr ? expression->GetLocale(context) : column.GetLocaleDescriptor();
}

SemiJoin* TnxSqlSELECT::AsSemiJoin(TnxSqlContext& context, TestedColumn tested) {
  if (!context.optimize || WorksAsLogged(context)) return nullptr;
  if (!subquery_.semi_join ||
      (*subquery_.semi_join != nullptr && !(*subquery_.semi_join)->IsValid()))
    subquery_.semi_join = MakeSemiJoin(context, tested);
  return subquery_.semi_join->get();
}

std::unique_ptr<SemiJoin> TnxSqlSELECT::MakeSemiJoin(TnxSqlContext& context, TestedColumn tested) {
  const bool correlated = IsCorrelated(context);
  TnxSqlTableProxy* const table = sources_->OnlyTable();
  TnxSqlCondExp* const condition = sources_->Condition();
  if (!IsRepeatable(context) || !bound_->IsPlain() || table == nullptr || !table->IsStored() ||
      (condition != nullptr && condition->GetContainsPredicate() != nullptr))
    return nullptr;
  std::vector<TnxSqlTableProxy*> outer = OuterTables();
  if (tested.column == nullptr) {
    return correlated ? std::make_unique<SemiJoin>(context, *table, outer, condition, nullptr)
                      : nullptr;
  }
  // IN tests all rows of the subquery. Those of a subquery that isn't correlated are tested once,
  // so an UPDATE mustn't show it the rows that it has changed already.
  TnxSqlFieldProxy* const column = SourceOf(0).field;
  if (column == nullptr || &column->Table() != table ||
      (!correlated &&
       (GetIndexNamesForColumn(*column, {}).empty() || IsInside({"TnxSqlUPDATE"}))) ||
      (condition != nullptr && (condition->MayFail() || HoldsQuery(*condition) ||
                                CallsUnsteadyFunction(context, *condition))))
    return nullptr;
  subquery_.equality = ColumnEquality::Of(context, *tested.column, *column, *tested.comparer);
  if (subquery_.equality == nullptr) return nullptr;
  if (std::ranges::count(outer, &tested.column->Table()) == 0)
    outer.push_back(&tested.column->Table());
  return std::make_unique<SemiJoin>(context, *table, outer, condition,
                                    &*subquery_.equality->factor);
}

bool TnxSqlSELECT::HasRows(TnxSqlContext& context) {
  if (SemiJoin* join = AsSemiJoin(context)) return join->HasPartner(context);
  const auto find = [&] {
    ReadView view(context.Database().Database().Context());
    const bool found = bound_->IsPlain() ? bound_->FindsRow(context)
                                         : RowStoreOf(ExecuteForTable(context)).Count() > 0;
    view.Commit();
    return Variant(found);
  };
  return FindOnce(context, subquery_.known, find).Get<bool>();
}

Variant TnxSqlSELECT::GetScalarValue(TnxSqlContext& context) {
  return FindOnce(context, subquery_.known, [&] { return FindScalarValue(context); });
}

Variant TnxSqlSELECT::FindScalarValue(TnxSqlContext& context) {
  if (IsCorrelated(context)) {
    if (std::optional<Variant> extreme = bound_->FindExtreme(context)) return *std::move(extreme);
  }
  const TnxSqlTableProxy& result = ExecuteForTable(context);
  const RowStore& rows = RowStoreOf(result);
  if (rows.Count() == 0) return Variant::Null();
  RowStore::Reader reader(rows);
  const TnxSqlFieldProxy& column = result.Fields().front();
  Variant value = column.GetValueIn(reader.Row(0));
  if (rows.Count() > 1) {
    throw EnxInternalSQLException(
        fmt::format("Scalar sub-query expected:\"{}\". First two row values in sub-query result "
                    "were: ({}),({})",
                    GetSqlText(), TextOf(value), TextOf(column.GetValueIn(reader.Row(1)))));
  }
  if (bound_->Columns().VisibleCount() > 1)
    throw EnxInternalSQLException(fmt::format("Single-value query expected:\"{}\"", GetSqlText()));
  return value;
}

TnxSqlTableProxy& TnxSqlSELECT::ExecuteSorted(TnxSqlContext& context, const RowOrder& order) {
  TnxSqlTableProxy& result = ExecuteForTable(context);
  if (subquery_.sorted_run != context.Run() || subquery_.sorted_by != &order ||
      IsCorrelated(context))
    SortRecords(result, order);
  subquery_.sorted_run = context.Run();
  subquery_.sorted_by = &order;
  return result;
}

void TnxSqlSELECT::ForEachKeyValue(TnxSqlContext& context, bool ascending,
                                   FunctionRef<void(Variant)> take) {
  const TnxSqlFieldProxy& column = Describe(context).Fields().front();
  if (!distinct && !bound_->IsGrouped() && subquery_.sorted_run != context.Run())
    context.Log().LogVerbose("*** Distinct query");
  if (!subquery_.key_order)
    subquery_.key_order =
        IsLargeObjectType(column.GetType()) ? RowOrder() : OrderByFirstColumns(column.Table(), 1);
  const TnxSqlTableProxy& values = order_by && !ascending
                                       ? ExecuteForTable(context)
                                       : ExecuteSorted(context, *subquery_.key_order);
  ForEachRecord(values, [&](const std::byte* record) {
    take(column.GetValueIn(record));
    return true;
  });
}

std::unique_ptr<TnxSqlSELECT> SelectAllFrom(std::unique_ptr<TnxSqlTableRef> item) {
  auto select = std::make_unique<TnxSqlSELECT>();
  select->selection = std::make_unique<TnxSqlSelectionList>();
  select->selection->items.Add().expression = ColumnExpression({}, {});
  select->from = std::make_unique<TnxSqlTableRefList>();
  select->from->items.Add(std::move(item));
  return select;
}

}  // namespace nx
