#include "engine/sql/query/table_exp.h"

#include <utility>

#include "engine/sql/query/called_table.h"
#include "engine/sql/query/join.h"
#include "engine/sql/query/select.h"
#include "engine/sql/query/set_operation.h"

namespace nx {
namespace {

void CheckOneOf(const ChildPlace& a, const ChildPlace& b, const ChildPlace& c) {
  if ((a ? 1 : 0) + (b ? 1 : 0) + (c ? 1 : 0) != 1) RoutineStream::RaiseDamaged();
}

auto CallOf(TnxSqlContext& context, TnxSqlRootNode& call) {
  return [&](StatementResult& result) { nxCheckErrorCode(call.Execute(context, result)); };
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

ErrorCode TnxSqlNonJoinTablePrimary::Execute(TnxSqlContext& context, StatementResult& result) {
  return routine_call ? routine_call->Execute(context, result)
                      : QueryNode::Execute(context, result);
}

QueryNode* TnxSqlNonJoinTablePrimary::OnlyOperand() const {
  return static_cast<QueryNode*>(select ? select.Get() : nested.Get());
}

TnxSqlTableProxy& TnxSqlNonJoinTablePrimary::Bind(TnxSqlContext& context) {
  BindAll(context, *routine_call);
  called_ = std::make_unique<CalledTable>(context, CallOf(context, *routine_call));
  return called_->Table();
}

uint64_t TnxSqlNonJoinTablePrimary::Fill(TnxSqlContext& context) {
  called_->Refresh(context, !IsCorrelated(context), CallOf(context, *routine_call));
  return 0;
}

void TnxSqlNonJoinTablePrimary::Unbind() { called_.reset(); }

SetQuery::SetQuery() = default;
SetQuery::~SetQuery() = default;

TnxSqlTableProxy& SetQuery::Bind(TnxSqlContext& context) {
  operation_ = std::make_unique<SetOperation>();
  ListOperands(*operation_);
  return operation_->Bind(context, *this);
}

uint64_t SetQuery::Fill(TnxSqlContext& context) {
  operation_->Fill(context);
  return 0;
}

void SetQuery::Unbind() { operation_.reset(); }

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
