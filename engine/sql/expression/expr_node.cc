#include "engine/sql/expression/expr_node.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/locale/code_page.h"
#include "engine/base/value/type_classes.h"
#include "engine/dictionary/descriptor/locale_descriptor.h"
#include "engine/sql/expression/aggregate.h"
#include "engine/sql/expression/builtin_functions.h"
#include "engine/sql/expression/cast.h"
#include "engine/sql/expression/field_ref.h"
#include "engine/sql/expression/values.h"
#include "engine/sql/expression/wrong_type.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/tree/root_node.h"
#include "engine/sql/value/letters.h"
#include "engine/sql/value/value_order.h"

namespace nx {
namespace {

using Meaning = TnxSqlFieldRef::Meaning;

Steadiness SteadinessOf(TnxSqlContext& context, TnxSqlNode& node) {
  if (auto* value = FastCast<TnxSqlExprNode>(&node)) return value->GetSteadiness(context);
  if (FastCast<TnxSqlRootNode>(&node) != nullptr) return Steadiness::kRow;
  return SteadinessOfChildren(context, node);
}

// True if the node's own operation can fail, apart from its operands.
bool FailsForSomeValues(TnxSqlExprNode& node) {
  if (auto* factor = FastCast<TnxSqlFac>(&node)) {
    const bool divisor = factor->operation == TnxSqlFac::Operator::kDivide;
    return (divisor && FastCast<TnxSqlFacLit>(factor) == nullptr) ||
           factor->ClassName() == "TnxSqlFacSub";
  }
  if (auto* call = FastCast<TnxSqlFieldRef>(&node)) {
    if (call->arguments.Empty()) return false;
    const TnxSqlBuiltinFunc* builtin = call->CalledBuiltin();
    return builtin == nullptr || !builtin->Is(TnxSqlBuiltinFunc::kNeverFails);
  }
  return FastCast<TnxSqlsfCast>(&node) != nullptr && node.Holds<TnxSqlFieldRef>();
}

}  // namespace

RowSet WithoutRows(RowSet rows, RowSet some, RowList& room) {
  if (some.empty()) return rows;
  std::array<bool, kMostRows> gone{};
  for (const RowNumber row : some) gone[row] = true;
  return KeepRows(rows, room, [&](RowNumber row) { return !gone[row]; });
}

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

bool TnxSqlExprNode::HasOnlyLettersOf(TnxSqlContext& context, const CodePage& page) {
  return !AnyChild([&](TnxSqlNode& child) {
    auto* part = FastCast<TnxSqlExprNode>(&child);
    return part != nullptr && !part->HasOnlyLettersOf(context, page);
  });
}

bool TnxSqlExprNode::IsStoredIn(TnxSqlContext& context, const CodePage& page) {
  if (!IsCharacterFieldType(GetType(context))) return true;
  const TnxLocaleDescriptor* locale = GetLocale(context);
  return !IsWideTextType(GetType(context)) &&
         &CodePage::For(locale != nullptr ? locale->StorageCodepage() : 0) == &page;
}

void TnxSqlExprNode::CheckResultType(TnxSqlContext& context, TnxFieldType expected) {
  if (TnxSqlExprNode* operand = OnlyOperand()) return operand->CheckResultType(context, expected);
  if (GetType(context) != expected) RaiseWrongType(*this, expected);
}

std::string TnxSqlExprNode::GetDefaultColumnName(bool with_table) const {
  const TnxSqlExprNode* operand = OnlyOperand();
  return operand != nullptr ? operand->GetDefaultColumnName(with_table) : "EXPR";
}

TnxFieldType TnxSqlExprNode::DetermineType(TnxSqlContext& context) {
  return OnlyOperand()->GetType(context);
}

Variant TnxSqlExprNode::FindValue(TnxSqlContext& context) {
  if (value_run_ == context.Run() || (value_run_ != 0 && steadiness_ == Steadiness::kConstant))
    return value_;
  if (TnxSqlExprNode* operand = OnlyOperand()) {
    Variant value = operand->GetValue(context);
    computing_ = operand->computing_;
    return value;
  }
  if (GetSteadiness(context) == Steadiness::kRow || !KeepsValue()) {
    computing_ = this;
    return ComputeValue(context);
  }
  value_ = ComputeValue(context);
  value_run_ = context.Run();
  return value_;
}

void TnxSqlExprNode::Evaluate(TnxSqlContext& context, const RowBatch& batch, RowSet rows,
                              Values& values) {
  if (rows.empty()) return values.Fill(rows, Variant::Null());
  if (TnxSqlExprNode* operand = OnlyOperand())
    return operand->Evaluate(context, batch, rows, values);
  context.CountSteps(rows.size());
  if (GetSteadiness(context) != Steadiness::kRow) return values.Fill(rows, GetValue(context));
  ComputeValues(context, batch, rows, values);
}

void TnxSqlExprNode::ComputeValues(TnxSqlContext& context, const RowBatch& batch, RowSet rows,
                                   Values& values) {
  values.BeginVariants(rows);
  for (const RowNumber row : rows) {
    StandOn(context, batch, row);
    values.SetVariant(row, ComputeValue(context));
  }
  values.EndVariants(rows);
}

TnxSqlTriState TnxSqlExprNode::Test(TnxSqlContext& context) {
  // A condition in brackets may be unknown, and its value is false then.
  if (TnxSqlExprNode* const operand = OnlyOperand()) return operand->Test(context);
  const Variant value = GetValue(context);
  if (value.IsEmptyOrNull()) return TnxSqlTriState::kUnknown;
  return value.ToBoolean() ? TnxSqlTriState::kTrue : TnxSqlTriState::kFalse;
}

RowSet TnxSqlExprNode::Select(TnxSqlContext& context, const RowBatch& batch, RowSet rows,
                              RowList& room) {
  return KeepRows(rows, room, [&](RowNumber row) {
    StandOn(context, batch, row);
    return Test(context) == TnxSqlTriState::kTrue;
  });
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
  TnxSqlExprNode* operand = OnlyOperand();
  return operand != nullptr ? operand->GetFieldProxy(context) : nullptr;
}

bool TnxSqlExprNode::ContainsAggregate() { return Holds<TnxSqlAggregate>(/*enter_queries=*/false); }

bool TnxSqlExprNode::HasColumnReference(TnxSqlContext& context) {
  const auto is_column = [&](TnxSqlFieldRef& name) {
    return name.IsAllColumns() || name.Column(context) != nullptr;
  };
  return AnyOf<TnxSqlFieldRef>(is_column, /*enter_queries=*/false);
}

bool TnxSqlExprNode::HasCorrelatedSubquery(TnxSqlContext& context) {
  const auto is_correlated = [&](TnxSqlExprNode& node) { return node.IsCorrelated(context); };
  return AnyOf<TnxSqlExprNode>(is_correlated, /*enter_queries=*/false);
}

bool TnxSqlExprNode::CallsStoredFunction(TnxSqlContext& context) {
  const auto is_stored = [&](TnxSqlFieldRef& name) {
    return name.Resolve(context, /*raise=*/false) == Meaning::kStored;
  };
  return AnyOf<TnxSqlFieldRef>(is_stored, /*enter_queries=*/false);
}

bool TnxSqlExprNode::MayFail() {
  return AnyOf<TnxSqlExprNode>([](TnxSqlExprNode& node) { return FailsForSomeValues(node); });
}

bool TnxSqlExprNode::Simplify(TnxSqlContext& context) {
  constexpr size_t kStepsOfNode = 64;
  context.CountSteps(kStepsOfNode);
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
  computing_ = nullptr;
  value_run_ = 0;
  value_ = Variant();
}

void TnxSqlExprNode::RaiseOperatorMismatch(TextPosition where, TnxFieldType in_front) const {
  RaiseStatementError(fmt::format("Operator/operand mismatch {} [{}]{}", where.Text(), GetSqlText(),
                                  HintToForm(in_front)));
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
  node.AnyChild(changes_by_row);
  return least;
}

void CheckLocalesCompatible(const TnxLocaleDescriptor* a, const TnxLocaleDescriptor* b) {
  if (!LocalesCompatible(a, b)) throw EnxInternalSQLException("Incompatible locales");
}

bool NonStrictAssignment(TnxSqlContext& context) {
  return context.HasDatabase() && context.Database().GetOption("NONSTRICTASSIGNMENT") == "1";
}

}  // namespace nx
