#include "engine/sql/query/table_ref.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "engine/base/thread/thread_context.h"
#include "engine/sql/expression/abstract_func.h"
#include "engine/sql/query/called_table.h"
#include "engine/sql/query/join.h"
#include "engine/sql/query/select.h"
#include "engine/sql/query/view_definition.h"
#include "engine/sql/table/routine_dictionary.h"
#include "engine/sql/tree/column_names.h"

namespace nx {
namespace {

template <typename T>
std::unique_ptr<T> LoadRoutine(TnxSqlPSMDictionary& routines, RoutineKind kind,
                               std::string_view name) {
  std::unique_ptr<TnxSqlNode> node = routines.Load(kind, name);
  if (dynamic_cast<T*>(node.get()) == nullptr) RoutineStream::RaiseDamaged();
  return std::unique_ptr<T>(static_cast<T*>(node.release()));
}

void Rename(std::span<FromColumn> columns, const TnxSqlNodeList& names) {
  for (size_t i = 0; i < std::min(columns.size(), names.items.Count()); ++i) {
    const auto* item = dynamic_cast<TnxSqlInsertItem*>(&names.items[i]);
    if (item == nullptr) RoutineStream::RaiseDamaged();
    columns[i].name = item->name.Text();
  }
}

}  // namespace

bool FromColumn::Is(std::string_view table_name, std::string_view column) const {
  return EqualIgnoringAsciiCase(name, column) &&
         (table_name.empty() || EqualIgnoringAsciiCase(table, table_name));
}

TnxSqlTableRef::TnxSqlTableRef() = default;
TnxSqlTableRef::~TnxSqlTableRef() = default;

void TnxSqlTableRef::Stream(RoutineStream& stream) {
  TnxSqlNode::Stream(stream);
  if ((table.Empty() ? 0 : 1) + (query ? 1 : 0) + (routine.Empty() ? 0 : 1) != 1)
    RoutineStream::RaiseDamaged();
}

void TnxSqlTableRef::Print(SqlText& sql) const {
  if (query) {
    sql << " (" << query << ")";
  } else if (wrapped) {
    sql << " (" << Wrapper()->GetSqlText() << ")";
  } else if (routine.Empty()) {
    (sql << " ").Qualified(database, table);
  } else {
    ((sql << " TABLE(").Qualified(database, routine) << "(").List(arguments, ", ") << ") )";
  }
  if (!alias.Empty() || wrapped) sql << " AS " << VisibleName();
  if (column_names) sql << " (" << column_names << ")";
}

bool TnxSqlTableRef::ReferencesTable(std::string_view name) {
  return table.Is(name) || routine.Is(name) || TnxSqlNode::ReferencesTable(name);
}

bool TnxSqlTableRef::ShowsAllOf(std::string_view name) {
  return table.Is(name) || routine.Is(name) || (query && query->ShowsAllOf(name));
}

void TnxSqlTableRef::ClearBinding() {
  TnxSqlNode::ClearBinding();
  columns_.clear();
  table_ = nullptr;
  refreshed_ = false;
  opened_.reset();
  view_ = nullptr;
  called_.reset();
  function_.reset();
}

TnxSqlJoinTableExp* TnxSqlTableRef::Join() const {
  return query ? dynamic_cast<TnxSqlJoinTableExp*>(&query->Innermost()) : nullptr;
}

QueryNode* TnxSqlTableRef::Query() const {
  if (view_) return &view_->query->Innermost();
  return query ? &query->Innermost() : nullptr;
}

TnxSqlTableProxy& TnxSqlTableRef::OpenTable(TnxSqlContext& context, OpenKind kind) {
  if (table_ != nullptr) return *table_;
  try {
    table_ = query           ? &query->Describe(context)
             : table.Empty() ? &OpenFunction(context)
                             : &OpenNamed(context, kind);
    table_->alias = (opened_ ? alias : VisibleName()).Text();
    ListColumns();
  } catch (...) {
    ClearBinding();
    throw;
  }
  return *table_;
}

TnxSqlDatabaseProxy& TnxSqlTableRef::FindDatabase(TnxSqlContext& context) const {
  try {
    return DatabaseFor(context, *this, database.Text());
  } catch (const EnxBaseException& error) {
    if (database.Empty() || error.Code() != ErrorCode::kAliasDirectoryMissing) throw;
    std::string message = error.ErrorString();  // ends with the name in brackets
    message.insert(message.size() - 1, database.PositionText());
    throw EnxBaseException(error.Code(), message);
  }
}

std::unique_ptr<TnxSqlTableExp> TnxSqlTableRef::Wrapper() const {
  auto inner = std::make_unique<TnxSqlTableRef>();
  inner->table = table;
  inner->alias = VisibleName();
  return TnxSqlTableExp::Of(SelectAllFrom(std::move(inner)));
}

TnxSqlTableProxy& TnxSqlTableRef::OpenNamed(TnxSqlContext& context, OpenKind kind) {
  TnxSqlDatabaseProxy& home = FindDatabase(context);
  opened_ = home.OpenTable(table.Text(), {.kind = kind});
  if (!opened_) return OpenStoredView(context, home);
  if (!opened_->IsResult()) opened_->SetIndex({});
  return *opened_;
}

TnxSqlTableProxy& TnxSqlTableRef::OpenStoredView(TnxSqlContext& context,
                                                 TnxSqlDatabaseProxy& home) {
  if (!home.Routines().Exists(RoutineKind::kView, table.Text()))
    RaiseNoSuchTable(table.Text(), table.PositionText());
  CheckNesting();
  view_ = LoadRoutine<ViewDefinition>(home.Routines(), RoutineKind::kView, table.Text());
  view_->home = &home;
  if (context.Log().Verbose()) context.Log().Log("View definition:{}", view_->GetSqlText());
  while (view_->query->Simplify(context)) CheckThreadTimeout();
  TnxSqlTableProxy& result = view_->query->Describe(context);
  if (view_->column_names &&
      std::cmp_not_equal(view_->column_names->items.Count(), result.ClientFieldCount())) {
    throw EnxInternalSQLException(
        "Mismatch between the number of column in the view definition and in the source table "
        "expression");
  }
  return result;
}

TnxSqlTableProxy& TnxSqlTableRef::OpenFunction(TnxSqlContext& context) {
  TnxSqlPSMDictionary& routines = FindDatabase(context).Routines();
  if (!routines.Exists(RoutineKind::kFunction, routine.Text()))
    throw EnxInternalSQLException(fmt::format("Function \"{}\" not found", routine.Text()));
  function_ = LoadRoutine<TnxSqlAbstractFunc>(routines, RoutineKind::kFunction, routine.Text());
  if (arguments.Count() < function_->GetParameterCount()) {
    throw EnxInternalSQLException(
        fmt::format("Incorrect number of arguments between declaration and use:{}{}",
                    routine.Text(), routine.PositionText()));
  }
  function_->home = HomeOfView();
  for (const auto& argument : arguments) BindAll(context, *argument);
  const bool by_row = SteadinessOfChildren(context, *this) == Steadiness::kRow;
  called_ = std::make_unique<CalledTable>(
      context, function_->DescribeTable(context, by_row),
      /*undone=*/by_row && function_->ModifiesData(),
      [&](StatementResult& result) { CallFunction(context, result); });
  return called_->Table();
}

void TnxSqlTableRef::CallFunction(TnxSqlContext& context, StatementResult& result) {
  std::vector<TypedValue> values(function_->GetParameterCount());
  for (size_t i = 0; i < values.size(); ++i) {
    if (arguments[i].IsNullLiteral()) continue;
    values[i] = {.value = arguments[i].GetValue(context),
                 .type = arguments[i].GetType(context),
                 .locale = arguments[i].GetLocale(context)};
  }
  function_->ExecuteForTable(context, values, result);
}

void TnxSqlTableRef::ListColumns() {
  if (TnxSqlJoinTableExp* join = Join(); join != nullptr && alias.Empty()) {
    columns_ = join->Columns();
    return;
  }
  columns_.reserve(table_->Fields().size());
  for (TnxSqlFieldProxy& field : table_->Fields()) {
    if (opened_ || !field.GetNoClientAccess())
      columns_.push_back({VisibleName().Text(), std::string(field.GetName()), &field});
  }
  if (view_ && view_->column_names) Rename(columns_, *view_->column_names);
  if (column_names && !query) Rename(columns_, *column_names);
}

void TnxSqlTableRef::Refresh(TnxSqlContext& context) {
  if (opened_) return opened_->PrepareForRun(context.Run());
  if (called_) {
    const bool steady = SteadinessOfChildren(context, *this) != Steadiness::kRow;
    return called_->Refresh(context, steady,
                            [&](StatementResult& result) { CallFunction(context, result); });
  }
  if (!std::exchange(refreshed_, true) && Join() != nullptr) Join()->FillOnly(columns_);
  if (view_) CheckNesting();
  (view_ ? *view_->query : *query).ExecuteForTable(context);
}

}  // namespace nx
