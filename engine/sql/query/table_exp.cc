#include "engine/sql/query/table_exp.h"

#include <algorithm>
#include <utility>

#include "engine/sql/query/called_table.h"
#include "engine/sql/query/join.h"
#include "engine/sql/query/ordering.h"
#include "engine/sql/query/select.h"
#include "engine/sql/query/set_operation.h"
#include "engine/sql/result/result_operations.h"

namespace nx {
namespace {

void CheckOneOf(const ChildPlace& a, const ChildPlace& b, const ChildPlace& c) {
  if ((a ? 1 : 0) + (b ? 1 : 0) + (c ? 1 : 0) != 1) RoutineStream::RaiseDamaged();
}

// True if the child is a whole query expression: in brackets, or not combined with another query.
bool IsWhole(const TnxSqlNode& node, const TnxSqlNode& child) {
  if (const auto* primary = dynamic_cast<const TnxSqlNonJoinTablePrimary*>(&node))
    return primary->nested.Get() == &child;
  if (const auto* expression = dynamic_cast<const TnxSqlTableExp*>(&node))
    return expression->nested.Get() == &child;
  return dynamic_cast<const QueryNode*>(&node) == nullptr;
}

auto CallOf(TnxSqlContext& context, TnxSqlRootNode& call) {
  return [&](StatementResult& result) { call.ExecuteAsPart(context, result); };
}

}  // namespace

TnxSqlNonJoinTablePrimary::TnxSqlNonJoinTablePrimary() = default;
TnxSqlNonJoinTablePrimary::~TnxSqlNonJoinTablePrimary() = default;

NodeMembers TnxSqlNonJoinTablePrimary::Members() {
  return {nested, select, routine_call, intersect_all};
}

void TnxSqlNonJoinTablePrimary::Stream(RoutineStream& stream) {
  QueryNode::Stream(stream);
  CheckOneOf(nested, select, routine_call);
  if (routine_call && routine_call->ClassName() != "TnxSqlExecStatement")
    RoutineStream::RaiseDamaged();
}

void TnxSqlNonJoinTablePrimary::Print(SqlText& sql) const {
  sql << routine_call << select;
  if (nested) sql << " (" << nested << ")";
}

void TnxSqlNonJoinTablePrimary::Execute(TnxSqlContext& context, StatementResult& result) {
  return routine_call ? routine_call->Execute(context, result)
                      : QueryNode::Execute(context, result);
}

QueryNode* TnxSqlNonJoinTablePrimary::OnlyOperand() const {
  return static_cast<QueryNode*>(select ? select.Get() : nested.Get());
}

TnxSqlTableProxy& TnxSqlNonJoinTablePrimary::Bind(TnxSqlContext& context) {
  BindAll(context, *routine_call);
  called_ = std::make_unique<CalledTable>(context, nullptr, /*undone=*/!OuterTables().empty(),
                                          CallOf(context, *routine_call));
  return called_->Table();
}

uint64_t TnxSqlNonJoinTablePrimary::Fill(TnxSqlContext& context) {
  called_->Refresh(context, !IsCorrelated(context), CallOf(context, *routine_call));
  return 0;
}

void TnxSqlNonJoinTablePrimary::Unbind() { called_.reset(); }

SetQuery::SetQuery() = default;
SetQuery::~SetQuery() = default;

const SetQuery* SetQuery::EndingIn(TnxSqlContext& context, const TnxSqlSELECT& select) {
  if (!select.order_by || select.top_count.IsWritten()) return nullptr;
  const SetQuery* whole = nullptr;
  const TnxSqlNode* below = &select;
  for (const TnxSqlNode* node = below->Parent(); node != nullptr && !IsWhole(*node, *below);
       below = std::exchange(node, node->Parent())) {
    const auto* set = dynamic_cast<const SetQuery*>(node);
    if (set == nullptr) continue;
    if (&set->LastOperand() != below) return nullptr;
    if (set->OnlyOperand() == nullptr) whole = set;
  }
  if (whole == nullptr) return nullptr;
  const TnxSqlFieldDefList columns = VisibleColumns(whole->FirstOperand().Describe(context));
  const auto is_column = [&](const auto& item) {
    if (item->IsNumber())
      return item->column_number > 0 &&
             std::cmp_less_equal(item->column_number, columns.GetCount());
    return item->column->table.Empty() &&
           std::any_of(columns.begin(), columns.end(), [&](const TnxSqlColumnDef& column) {
             return item->column->column.Is(column.name);
           });
  };
  return std::ranges::all_of(select.order_by->items, is_column) ? whole : nullptr;
}

const TnxSqlSELECT* SetQuery::LastSelect() const {
  QueryNode& last = LastOperand().Innermost();
  if (const auto* set = dynamic_cast<const SetQuery*>(&last)) return set->LastSelect();
  return dynamic_cast<const TnxSqlSELECT*>(&last);
}

TnxSqlTableProxy& SetQuery::Bind(TnxSqlContext& context) {
  operation_ = std::make_unique<SetOperation>();
  ListOperands(*operation_);
  TnxSqlTableProxy& result = operation_->Bind(context, *this);
  const TnxSqlSELECT* last = LastSelect();
  if (last != nullptr && EndingIn(context, *last) == this)
    ordering_ = std::make_unique<Ordering>(context, *last->order_by, result);
  return result;
}

uint64_t SetQuery::Fill(TnxSqlContext& context) {
  operation_->Fill(context);
  if (ordering_) ordering_->Sort();
  return 0;
}

bool SetQuery::ExpectCondition(TnxSqlContext& context, const LaterCondition& later) {
  return operation_ ? operation_->ExpectCondition(context, later)
                    : QueryNode::ExpectCondition(context, later);
}

void SetQuery::ExpectFirstRows(TnxSqlContext& context, const FirstRowsWanted& wanted) {
  if (!operation_) return QueryNode::ExpectFirstRows(context, wanted);
  if (!ordering_) operation_->ExpectFirstRows(context, wanted);
}

void SetQuery::Unbind() {
  operation_.reset();
  ordering_.reset();
}

void TnxSqlNonJoinTableTerm::Print(SqlText& sql) const {
  sql << primary;
  for (const auto& other : intersects)
    sql << " INTERSECT " << (other->intersect_all ? " ALL " : "") << other;
}

void TnxSqlNonJoinTableTerm::ListOperands(SetOperation& operation) const {
  operation.Add(*primary);
  for (const auto& other : intersects)
    operation.Add(*other, SetOperation::Kind::kIntersect, other->intersect_all);
}

std::unique_ptr<TnxSqlTableExp> TnxSqlTableExp::Of(std::unique_ptr<TnxSqlSELECT> select) {
  auto query = std::make_unique<TnxSqlTableExp>();
  query->non_join = std::make_unique<TnxSqlNonJoinTableExp>();
  query->non_join->term = std::make_unique<TnxSqlNonJoinTableTerm>();
  query->non_join->term->primary = std::make_unique<TnxSqlNonJoinTablePrimary>();
  query->non_join->term->primary->select = std::move(select);
  return query;
}

std::unique_ptr<TnxSqlSELECT> TnxSqlTableExp::TakeOnlySelect() {
  if (!non_join || !set_terms.Empty() || !non_join->term->intersects.Empty()) return nullptr;
  return non_join->term->primary->select.Take();
}

NodeMembers TnxSqlTableExp::Members() { return {join, non_join, nested, set_terms}; }

void TnxSqlTableExp::Stream(RoutineStream& stream) {
  SetQuery::Stream(stream);
  CheckOneOf(join, non_join, nested);
}

void TnxSqlTableExp::Print(SqlText& sql) const {
  sql << nested << join << non_join;
  for (const auto& term : set_terms) {
    sql << (term->set_kind == TnxSqlNonJoinTableTerm::SetKind::kUnion ? " UNION " : " EXCEPT ")
        << (term->set_all ? " ALL " : "") << term;
  }
}

QueryNode& TnxSqlTableExp::FirstOperand() const {
  if (non_join) return *non_join;
  return join ? static_cast<QueryNode&>(*join) : *nested;
}

void TnxSqlTableExp::ListOperands(SetOperation& operation) const {
  operation.Add(FirstOperand());
  for (const auto& term : set_terms) {
    const bool unites = term->set_kind == TnxSqlNonJoinTableTerm::SetKind::kUnion;
    operation.Add(*term, unites ? SetOperation::Kind::kUnion : SetOperation::Kind::kExcept,
                  term->set_all);
  }
}

}  // namespace nx
