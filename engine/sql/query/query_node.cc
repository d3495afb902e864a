#include "engine/sql/query/query_node.h"

#include <algorithm>

#include "engine/server/session/server_database.h"
#include "engine/server/table/held_level.h"
#include "engine/sql/query/select.h"
#include "engine/sql/query/table_exp.h"
#include "engine/sql/result/result_operations.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/explicit_transaction.h"
#include "engine/sql/table/table_indices.h"

namespace nx {
namespace {

// Binding a statement anew costs little in comparison with making so many bytes of rows.
constexpr uint64_t kMostKeptBytes = 1 << 20;

}  // namespace

TnxSqlTableProxy& QueryNode::Describe(TnxSqlContext& context) {
  if (result_ != nullptr) return *result_;
  try {
    QueryNode* only = OnlyOperand();
    TnxSqlTableProxy& result = only != nullptr ? only->Describe(context) : Bind(context);
    if (context.outer_row != nullptr) {
      ForEach<TnxSqlFieldRef>([&](TnxSqlFieldRef& name) {
        correlated_ |= name.Resolve(context, false) == TnxSqlFieldRef::Meaning::kOuterValue;
      });
    }
    return *(result_ = &result);
  } catch (...) {
    ClearBinding();
    throw;
  }
}

TnxSqlTableProxy& QueryNode::ExecuteForTable(TnxSqlContext& context) {
  if (QueryNode* only = OnlyOperand()) return only->ExecuteForTable(context);
  const bool repeatable = IsRepeatable(context);
  if (filled_for_.AreSame(context, outer_columns_) && repeatable && filled_) return *result_;
  CheckUseAsTable();
  Refill(context);
  filled_ = true;
  if (uint64_t{RowStoreOf(*result_).Count()} * result_->RecordLength() > kMostKeptBytes) {
    for (QueryNode* above = this; (above = above->FindParentOfType<QueryNode>()) != nullptr;)
      above->holds_much_ = true;
  }
  return *result_;
}

void QueryNode::Execute(TnxSqlContext& context, StatementResult& result) {
  if (QueryNode* only = OnlyOperand()) return only->Execute(context, result);
  result.records_read = static_cast<int64_t>(Refill(context));
  result.cursor.Put(result_->HandOverCursor());
  result.live = false;
  if (holds_much_) ClearBinding();
}

uint64_t QueryNode::Refill(TnxSqlContext& context) {
  filled_ = false;
  TnxSqlDatabaseProxy& database = context.Database();
  // A function that the query calls can't end the transaction.
  const HeldLevel held(database.Explicit().IsOpen() ? database.Database().Transaction() : nullptr);
  ReadView view(database.Database().Context());
  Describe(context).DeleteAllRecords();
  const uint64_t records_read = Fill(context);
  view.Commit();
  return records_read;
}

bool QueryNode::ExpectCondition(TnxSqlContext& context, const LaterCondition& later) {
  QueryNode* only = OnlyOperand();
  return only != nullptr && only->ExpectCondition(context, later);
}

void QueryNode::ExpectFirstRows(TnxSqlContext& context, const FirstRowsWanted& wanted) {
  if (QueryNode* only = OnlyOperand()) only->ExpectFirstRows(context, wanted);
}

Variant QueryNode::FindOnce(TnxSqlContext& context, KnownResults& known,
                            FunctionRef<Variant()> find) {
  if (!IsRepeatable(context) || MeetsValuesOnce(context)) return find();
  if (const Variant* result = known.Find(context, outer_columns_)) return *result;
  Variant result = find();
  known.Add(result);
  return result;
}

// A query that isn't correlated has one result in a run, whatever it calls. Any other must not call
// something that may answer differently each time. Nor may it use an outer value that isn't a
// column: one of the context's outer row, or an aggregate of the query around it.
bool QueryNode::IsRepeatable(TnxSqlContext& context) {
  if (!IsCorrelated(context)) return true;
  if (repeatable_) return *repeatable_;
  bool repeatable = std::ranges::none_of(outer_columns_, &TnxSqlFieldProxy::IsBlob);
  ForEach<TnxSqlFieldRef>([&](TnxSqlFieldRef& name) {
    if (!repeatable || name.IsAllColumns()) return;
    repeatable = name.IsRowIndependent(context, /*columns=*/true) &&
                 !(name.IsInsideAggregate() &&
                   std::ranges::find(outer_columns_, name.Column(context)) != outer_columns_.end());
  });
  ForEach<TnxSqlTableRef>(
      [&](TnxSqlTableRef& item) { repeatable = repeatable && item.routine.Empty(); });
  ForEach<TnxSqlNonJoinTablePrimary>([&](TnxSqlNonJoinTablePrimary& primary) {
    repeatable = repeatable && !primary.routine_call;
  });
  return *(repeatable_ = repeatable);
}

bool QueryNode::IsSameForAll(TnxSqlContext& context, const RowBatch& batch) {
  return IsRepeatable(context) &&
         std::ranges::none_of(outer_columns_, [&](const TnxSqlFieldProxy* column) {
           return batch.RecordsOf(column->Table()) != nullptr;
         });
}

std::vector<TnxSqlTableProxy*> QueryNode::OuterTables() const {
  std::vector<TnxSqlTableProxy*> tables;
  for (const TnxSqlFieldProxy* column : outer_columns_) {
    if (std::ranges::count(tables, &column->Table()) == 0) tables.push_back(&column->Table());
  }
  return tables;
}

bool QueryNode::MeetsValuesOnce(TnxSqlContext& context) {
  if (meets_values_once_) return *meets_values_once_;
  auto* around = FindParentOfType<TnxSqlSELECT>();
  const TnxSqlTableProxy* rows = around != nullptr ? around->Sources().OnlyTable() : nullptr;
  std::vector<int32_t> fields;
  for (const TnxSqlFieldProxy* column : outer_columns_)
    if (&column->Table() == rows) fields.push_back(column->Number());
  return *(meets_values_once_ =
               !fields.empty() && rows->IsStored() && !around->IsCorrelated(context) &&
               HasIndexWithinFields(*rows, fields, /*also_unique_but_for_nulls=*/true));
}

bool QueryNode::IsCorrelated(TnxSqlContext& context) {
  Describe(context);
  return correlated_;
}

bool QueryNode::UsesTemporaryTable() {
  bool found = false;
  ForEach<TnxSqlTableRef>([&](TnxSqlTableRef& item) {
    const std::string& name = item.table.Text();
    found |= name.starts_with('#') && !IsDictionaryTableName(name);
  });
  ForEach<TnxSqlNonJoinTablePrimary>(
      [&](TnxSqlNonJoinTablePrimary& primary) { found = found || primary.routine_call; });
  return found;
}

bool QueryNode::IsInside(std::initializer_list<std::string_view> class_names) const {
  for (const TnxSqlNode* above = Parent(); above != nullptr; above = above->Parent()) {
    if (std::ranges::find(class_names, above->ClassName()) != class_names.end()) return true;
  }
  return false;
}

bool QueryNode::IsInRoutineOrLoop() const {
  return IsInside({"TnxSqlCREATEPROC", "TnxSqlCREATEFUNC", "TnxSqlCREATETRIGGER", "TnxSqlRETURN",
                   "TnxSqlWHILE", "TnxSqlREPEAT"});
}

QueryNode& QueryNode::Innermost() {
  QueryNode* only = OnlyOperand();
  return only != nullptr ? only->Innermost() : *this;
}

TnxSqlFieldProxy* QueryNode::ResolveColumn(TnxSqlContext& context, ColumnQuestion& question) {
  TnxSqlFieldProxy* column = TnxSqlRootNode::ResolveColumn(context, question);
  if (column == nullptr) return nullptr;
  correlated_ = true;
  if (std::ranges::find(outer_columns_, column) == outer_columns_.end())
    outer_columns_.push_back(column);
  return column;
}

bool QueryNode::DependsOnTable(TnxSqlContext& context, const TnxSqlTableProxy& table) {
  Describe(context);
  return std::ranges::any_of(
      outer_columns_, [&](const TnxSqlFieldProxy* column) { return &column->Table() == &table; });
}

bool QueryNode::Simplify(TnxSqlContext& context) {
  if (!SimplifyStep(context)) return false;
  if (result_ != nullptr) ClearBinding();
  return true;
}

void QueryNode::ClearBinding() {
  Unbind();
  result_ = nullptr;
  outer_columns_.clear();
  repeatable_.reset();
  meets_values_once_.reset();
  filled_ = correlated_ = holds_much_ = false;
  TnxSqlRootNode::ClearBinding();
}

bool QueryNode::IsStandAloneQuery() const {
  return OnlyOperand() == nullptr || OnlyOperand()->IsStandAloneQuery();
}

bool QueryNode::InvalidatesBindings() const {
  return OnlyOperand() != nullptr && OnlyOperand()->InvalidatesBindings();
}

void BindAll(TnxSqlContext& context, TnxSqlNode& top) {
  const auto bind = [&](TnxSqlExprNode& node) {
    auto* name = FastCast<TnxSqlFieldRef>(&node);
    if (name != nullptr) name->Resolve(context);
    node.IsCorrelated(context);
  };
  top.ForEach<TnxSqlExprNode>(bind, /*enter_queries=*/false);
}

}  // namespace nx
