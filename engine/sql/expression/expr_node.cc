#include "engine/sql/expression/expr_node.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/sql/expression/aggregate.h"
#include "engine/sql/expression/field_ref.h"
#include "engine/sql/expression/values.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/tree/root_node.h"
#include "engine/sql/value/value_order.h"

namespace nx {
namespace {

using Meaning = TnxSqlFieldRef::Meaning;

constexpr bool kEnterQueries = true;

template <typename T, typename Question>
bool AnyNode(TnxSqlNode& top, Question question, bool enter_queries = false) {
  bool found = false;
  top.ForEach<T>([&](T& node) { found = found || question(node); }, enter_queries);
  return found;
}

Steadiness SteadinessOf(TnxSqlContext& context, TnxSqlNode& node) {
  if (auto* value = dynamic_cast<TnxSqlExprNode*>(&node)) return value->GetSteadiness(context);
  if (dynamic_cast<TnxSqlRootNode*>(&node) != nullptr) return Steadiness::kRow;
  return SteadinessOfChildren(context, node);
}

}  // namespace

int32_t TnxSqlExprNode::GetSize(TnxSqlContext& context) {
  TnxSqlExprNode* operand = OnlyOperand();
  return operand != nullptr ? operand->GetSize(context) : 0;
}

int32_t TnxSqlExprNode::GetDecimals(TnxSqlContext& context) {
  TnxSqlExprNode* operand = OnlyOperand();
  return operand != nullptr ? operand->GetDecimals(context) : 0;
}

const TnxLocaleDescriptor* TnxSqlExprNode::GetLocale(TnxSqlContext& context) {
  TnxSqlExprNode* operand = OnlyOperand();
  return operand != nullptr ? operand->GetLocale(context) : nullptr;
}

void TnxSqlExprNode::CheckResultType(TnxSqlContext& context, TnxFieldType expected) {
  if (TnxSqlExprNode* operand = OnlyOperand()) return operand->CheckResultType(context, expected);
  if (GetType(context) != expected) RaiseTypeMismatch();
}

std::string TnxSqlExprNode::GetDefaultColumnName(bool with_table) const {
  const TnxSqlExprNode* operand = OnlyOperand();
  return operand != nullptr ? operand->GetDefaultColumnName(with_table) : "EXPR";
}

TnxFieldType TnxSqlExprNode::DetermineType(TnxSqlContext& context) {
  return OnlyOperand()->GetType(context);
}

Variant TnxSqlExprNode::ComputeValue(TnxSqlContext& context) {
  return OnlyOperand()->GetValue(context);
}

Variant TnxSqlExprNode::KeptValue(TnxSqlContext& context) {
  if (value_run_ == context.Run() || (value_run_ != 0 && steadiness_ == Steadiness::kConstant))
    return value_;
  // What is only passed on is kept where it comes from.
  computes_always_ = OnlyOperand() != nullptr || GetSteadiness(context) == Steadiness::kRow;
  if (computes_always_) return ComputeValue(context);
  value_ = ComputeValue(context);
  value_run_ = context.Run();
  return value_;
}

void TnxSqlExprNode::Evaluate(TnxSqlContext& context, const RowBatch& batch, RowSet rows,
                              Values& values) {
  if (rows.empty()) return values.Fill(rows, Variant::Null());
  if (GetSteadiness(context) != Steadiness::kRow) return values.Fill(rows, GetValue(context));
  if (TnxSqlExprNode* operand = OnlyOperand())
    return operand->Evaluate(context, batch, rows, values);
  ComputeValues(context, batch, rows, values);
}

void TnxSqlExprNode::ComputeValues(TnxSqlContext& context, const RowBatch& batch, RowSet rows,
                                   Values& values) {
  values.BeginVariants();
  for (const RowNumber row : rows) {
    batch.StandOn(row);
    values.SetVariant(row, ComputeValue(context));
  }
}

TnxSqlTriState TnxSqlExprNode::Test(TnxSqlContext& context) {
  const Variant value = GetValue(context);
  if (value.IsEmptyOrNull()) return TnxSqlTriState::kUnknown;
  return value.ToBoolean() ? TnxSqlTriState::kTrue : TnxSqlTriState::kFalse;
}

bool TnxSqlExprNode::IsNull(TnxSqlContext& context) {
  TnxSqlExprNode* operand = OnlyOperand();
  return operand != nullptr ? operand->IsNull(context) : GetValue(context).IsEmptyOrNull();
}

Steadiness TnxSqlExprNode::DetermineSteadiness(TnxSqlContext& context) {
  TnxSqlExprNode* operand = OnlyOperand();
  return operand != nullptr ? operand->GetSteadiness(context)
                            : SteadinessOfChildren(context, *this);
}

bool TnxSqlExprNode::IsAggregate(bool strict) const {
  const TnxSqlExprNode* operand = OnlyOperand();
  return operand != nullptr && operand->IsAggregate(strict);
}

TnxSqlFieldProxy* TnxSqlExprNode::GetFieldProxy(TnxSqlContext& context) {
  auto* name = As<TnxSqlFieldRef>();
  return name != nullptr ? name->Column(context) : nullptr;
}

bool TnxSqlExprNode::ContainsAggregate() {
  return AnyNode<TnxSqlAggregate>(*this, [](TnxSqlAggregate&) { return true; });
}

bool TnxSqlExprNode::HasColumnReference(TnxSqlContext& context) {
  return AnyNode<TnxSqlFieldRef>(*this, [&](TnxSqlFieldRef& name) {
    return name.IsAllColumns() || name.Column(context) != nullptr;
  });
}

bool TnxSqlExprNode::HasCorrelatedSubquery(TnxSqlContext& context) {
  return AnyNode<TnxSqlExprNode>(*this,
                                 [&](TnxSqlExprNode& node) { return node.IsCorrelated(context); });
}

bool TnxSqlExprNode::HasOuterReference(TnxSqlContext& context) {
  return AnyNode<TnxSqlFieldRef>(
      *this, [&](TnxSqlFieldRef& name) { return name.IsOuterReference(context); });
}

bool TnxSqlExprNode::CallsStoredFunction(TnxSqlContext& context) {
  return AnyNode<TnxSqlFieldRef>(*this, [&](TnxSqlFieldRef& name) {
    return name.Resolve(context, /*raise=*/false) == Meaning::kStored;
  });
}

bool TnxSqlExprNode::ReferencesVariable(TnxSqlContext& context) {
  const auto is_variable = [&](TnxSqlFieldRef& name) {
    const Meaning meaning = name.Resolve(context, /*raise=*/false);
    return meaning == Meaning::kVariable || meaning == Meaning::kOuterValue;
  };
  return AnyNode<TnxSqlFieldRef>(*this, is_variable, kEnterQueries);
}

bool TnxSqlExprNode::AddColumnNames(std::string_view table, std::vector<std::string>& names) {
  const auto lacks_table = [&](TnxSqlFieldRef& name) {
    if (!name.IsPlainName()) return false;
    if (name.table.Is(table)) names.push_back(name.name.Text());
    return name.table.Empty();
  };
  return !AnyNode<TnxSqlFieldRef>(*this, lacks_table, kEnterQueries);
}

bool TnxSqlExprNode::Simplify(TnxSqlContext& context) {
  if (!SimplifyStep(context)) return false;
  Forget();
  return true;
}

void TnxSqlExprNode::ClearBinding() {
  Forget();
  TnxSqlNode::ClearBinding();
}

void TnxSqlExprNode::Forget() {
  type_.reset();
  steadiness_.reset();
  computes_always_ = false;
  value_run_ = 0;
  value_ = Variant();
}

void TnxSqlExprNode::RaiseOperatorMismatch(TextPosition where) const {
  RaiseStatementError(fmt::format("Operator/operand mismatch {} [{}]", where.Text(), GetSqlText()));
}

void TnxSqlExprNode::RaiseIncompatibleLocales() const {
  throw EnxInternalSQLException("Incompatible locales in expression:" + GetSqlText());
}

Steadiness SteadinessOfChildren(TnxSqlContext& context, TnxSqlNode& node) {
  Steadiness least = Steadiness::kConstant;
  const auto changes_by_row = [&](TnxSqlNode& child) {
    least = std::max(least, SteadinessOf(context, child));
    return least == Steadiness::kRow;
  };
  for (const NodeMember& member : node.Members())
    if (member.AnyChild(changes_by_row)) break;
  return least;
}

void CheckLocalesCompatible(const TnxLocaleDescriptor* a, const TnxLocaleDescriptor* b) {
  if (!LocalesCompatible(a, b)) throw EnxInternalSQLException("Incompatible locales");
}

bool NonStrictAssignment(TnxSqlContext& context) {
  return context.HasDatabase() && context.Database().GetOption("NONSTRICTASSIGNMENT") == "1";
}

}  // namespace nx
