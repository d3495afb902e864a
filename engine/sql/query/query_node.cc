#include "engine/sql/query/query_node.h"

#include <algorithm>

#include "engine/server/session/server_database.h"
#include "engine/sql/query/join.h"
#include "engine/sql/query/select.h"
#include "engine/sql/query/subqueries.h"
#include "engine/sql/result/result_operations.h"
#include "engine/sql/tree/node_classes.h"

namespace nx {
namespace {

// Binding a statement anew costs little beside making so many bytes of rows.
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
  if (filled_run_ == context.Run() && !correlated_) return *result_;
  CheckUseAsTable();
  Refill(context);
  filled_run_ = context.Run();
  if (uint64_t{RowStoreOf(*result_).Count()} * result_->RecordLength() > kMostKeptBytes) {
    for (QueryNode* above = this; (above = above->FindParentOfType<QueryNode>()) != nullptr;)
      above->holds_much_ = true;
  }
  return *result_;
}

ErrorCode QueryNode::Execute(TnxSqlContext& context, StatementResult& result) {
  if (QueryNode* only = OnlyOperand()) return only->Execute(context, result);
  result.records_read = static_cast<int64_t>(Refill(context));
  result.cursor.Put(result_->HandOverCursor());
  result.live = false;
  if (holds_much_) ClearBinding();
  return ErrorCode::kSuccess;
}

uint64_t QueryNode::Refill(TnxSqlContext& context) {
  filled_run_ = 0;
  const ReadView view(context.Database().Database().Context());
  Describe(context).DeleteAllRecords();
  return Fill(context);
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
  return IsInside({"TnxSqlCREATEPROC", "TnxSqlCREATEFUNC", "TnxSqlCREATETRIGGER", "TnxSqlWHILE",
                   "TnxSqlREPEAT"});
}

QueryNode& QueryNode::Innermost() {
  QueryNode* only = OnlyOperand();
  return only != nullptr ? only->Innermost() : *this;
}

TnxSqlFieldProxy* QueryNode::ResolveColumn(TnxSqlContext& context, ColumnQuestion& question) {
  TnxSqlFieldProxy* column = TnxSqlRootNode::ResolveColumn(context, question);
  if (column == nullptr) return nullptr;
  correlated_ = true;
  if (std::ranges::find(outer_tables_, &column->Table()) == outer_tables_.end())
    outer_tables_.push_back(&column->Table());
  return column;
}

bool QueryNode::DependsOnTable(TnxSqlContext& context, const TnxSqlTableProxy& table) {
  Describe(context);
  return std::ranges::find(outer_tables_, &table) != outer_tables_.end();
}

bool QueryNode::Simplify(TnxSqlContext& context) {
  if (!SimplifyStep(context)) return false;
  if (result_ != nullptr) ClearBinding();
  return true;
}

void QueryNode::ClearBinding() {
  Unbind();
  result_ = nullptr;
  filled_run_ = 0;
  outer_tables_.clear();
  correlated_ = holds_much_ = false;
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
    auto* name = dynamic_cast<TnxSqlFieldRef*>(&node);
    if (name != nullptr) name->Resolve(context);
    node.IsCorrelated(context);
  };
  top.ForEach<TnxSqlExprNode>(bind, /*enter_queries=*/false);
}

void RegisterQueryNodes() {
  RegisterSqlNodeClasses<
      TnxSqlAllOrAnyClause, TnxSqlCPExists, TnxSqlCPMatch, TnxSqlCPUnique, TnxSqlFacSub,
      TnxSqlGroupColumn, TnxSqlGroupColumnList, TnxSqlInSub, TnxSqlJoinTableExp,
      TnxSqlNonJoinTableExp, TnxSqlNonJoinTablePrimary, TnxSqlNonJoinTableTerm, TnxSqlOrderColumn,
      TnxSqlOrderItem, TnxSqlOrderList, TnxSqlSELECT, TnxSqlSelection, TnxSqlSelectionList,
      TnxSqlTableExp, TnxSqlTableRef, TnxSqlTableRefList, TnxSqlUsingItem, TnxSqlUsingList>();
}

}  // namespace nx
