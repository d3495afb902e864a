#include "engine/sql/expression/function_call.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <utility>

#include "engine/server/session/server_database.h"
#include "engine/sql/expression/values.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/explicit_transaction.h"
#include "engine/sql/table/function_resolver.h"
#include "engine/sql/table/routine_dictionary.h"
#include "engine/sql/value/arithmetic.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

using enum TnxFieldType;

// While it lives, NULL has a type.
class TypingScope {
 public:
  explicit TypingScope(TnxSqlContext& context)
      : context_(context), before_(std::exchange(context.typing, true)) {}
  TypingScope(const TypingScope&) = delete;
  TypingScope& operator=(const TypingScope&) = delete;
  ~TypingScope() { context_.typing = before_; }

 private:
  TnxSqlContext& context_;
  bool before_;
};

// A host's function, called like a stored one.
class HostFunction final : public TnxSqlAbstractFunc {
 public:
  explicit HostFunction(std::shared_ptr<const TnxBaseSqlFunction> function)
      : function_(std::move(function)) {}

  [[nodiscard]] std::string_view ClassName() const override { return "TnxBaseSqlFunction"; }
  NodeMembers Members() override { return {}; }
  void Print(SqlText& sql) const override { sql << function_->name; }

  [[nodiscard]] size_t GetParameterCount() const override { return function_->parameters.size(); }
  [[nodiscard]] TnxFieldType GetParameterType(size_t parameter) const override {
    return function_->parameters[parameter];
  }
  TypedValue DescribeResult() override {
    return {.type = function_->type, .size = function_->size, .decimals = function_->decimals};
  }
  [[nodiscard]] bool IsDeterministic() const override { return function_->deterministic; }
  [[nodiscard]] bool ModifiesData() const override { return false; }
  bool ReturnsTable() override { return false; }
  bool MayChangeTables(TnxSqlContext& /*caller*/) override { return !function_->deterministic; }

  // The function may run SQL in the session that calls it.
  Variant Evaluate(TnxSqlContext& caller, std::span<const TypedValue> arguments) override {
    const auto is_null = [](const TypedValue& one) { return one.value.IsEmptyOrNull(); };
    if (!function_->takes_null && std::ranges::any_of(arguments, is_null)) return Variant::Null();
    CheckNesting();
    if (!caller.HasDatabase()) return function_->body({arguments, nullptr});
    const TnxSqlDatabaseProxy& target = home != nullptr ? *home : caller.Database();
    const WorkInView work(target.Database().Context(), /*may_change=*/false);
    const ExplicitTransaction::Lending lending(target.Explicit(), /*to_host=*/true);
    return function_->body({arguments, &target.Database()});
  }
  void ExecuteForTable(TnxSqlContext& /*caller*/, std::span<const TypedValue> /*arguments*/,
                       StatementResult& /*result*/) override {
    RaiseStatementError("Method not implemented:");
  }
  void Execute(TnxSqlContext& /*context*/, StatementResult& /*result*/) override {
    RaiseStatementError("Method not implemented:");
  }

 private:
  const std::shared_ptr<const TnxBaseSqlFunction> function_;
};

[[noreturn]] void RaiseWrongCall(std::string_view message, const TnxSqlFieldRef& name) {
  throw EnxInternalSQLException(
      fmt::format("{}:{}{}", message, name.name.Text(), name.name.PositionText()));
}

bool StandsInSelection(const TnxSqlNode& name) {
  for (const TnxSqlNode* node = &name;
       node != nullptr && dynamic_cast<const TnxSqlRootNode*>(node) == nullptr;
       node = node->Parent()) {
    if (node->ClassName() == "TnxSqlSelectionList") return true;
  }
  return false;
}

// A function of a host, else a stored one.
std::unique_ptr<TnxSqlAbstractFunc> LoadFunction(TnxSqlContext& context, const TnxSqlFieldRef& name,
                                                 bool may_be_column) {
  if (auto function = FindHostFunction(name.name.Text())) {
    if (may_be_column && !function->parameters.empty()) return nullptr;
    auto call = std::make_unique<HostFunction>(std::move(function));
    call->home = name.HomeOfView();
    return call;
  }
  if (!context.HasDatabase()) return nullptr;
  TnxSqlPSMDictionary& routines = DatabaseFor(context, name).Routines();
  if (routines.Exists(RoutineKind::kProcedure, name.name.Text())) {
    if (may_be_column) return nullptr;
    throw EnxInternalSQLException("Stored procedures can not be called this way");
  }
  if (!routines.Exists(RoutineKind::kFunction, name.name.Text())) return nullptr;

  std::unique_ptr<TnxSqlNode> node = routines.Load(RoutineKind::kFunction, name.name.Text());
  if (dynamic_cast<TnxSqlAbstractFunc*>(node.get()) == nullptr) RoutineStream::RaiseDamaged();
  std::unique_ptr<TnxSqlAbstractFunc> function(static_cast<TnxSqlAbstractFunc*>(node.release()));
  if (may_be_column && (function->GetParameterCount() > 0 || function->ReturnsTable()))
    return nullptr;
  function->home = name.HomeOfView();
  if (StandsInSelection(name)) {
    if (function->ModifiesData())
      RaiseWrongCall("Functions that modify data may not be called in this context", name);
    if (function->ReturnsTable())
      RaiseWrongCall("Functions that return a table as result may not be called in this context",
                     name);
  }
  return function;
}

bool MayBePassed(TnxFieldType formal, TnxFieldType actual) {
  if (formal == nxtInt64) return actual >= nxtByte && actual <= nxtInt64;
  if (formal == actual || IsIntegerFieldType(formal)) return true;
  if (IsNumericFieldType(formal))
    return IsQuantityFieldType(actual) && actual >= nxtInt8 && actual != nxtAutoInc;
  if (IsBinaryFieldType(formal)) return IsBinaryFieldType(actual);
  return IsCharacterFieldType(formal) && IsCharacterFieldType(actual);
}

}  // namespace

void CheckArgumentType(TnxFieldType formal, TnxFieldType actual, const TnxSqlNode& argument,
                       TextPosition call) {
  if (!MayBePassed(formal, actual)) RaiseArgumentMismatch(argument, call);
}

void RaiseArgumentMismatch(const TnxSqlNode& argument, TextPosition call) {
  throw EnxInternalSQLException(
      fmt::format("Type mismatch between formal and actual argument{} (expression: \"{}\")",
                  call.Text(), argument.GetSqlText()));
}

std::unique_ptr<FunctionCall> FunctionCall::Bind(TnxSqlContext& context, TnxSqlFieldRef& name,
                                                 bool may_be_column) {
  const TnxSqlBuiltinFunc* builtin = FindBuiltinFunction(name.name.Text());
  if (may_be_column && builtin != nullptr && builtin->argument_count > 0) return nullptr;
  auto stored = builtin == nullptr ? LoadFunction(context, name, may_be_column) : nullptr;
  if (builtin == nullptr && stored == nullptr) return nullptr;
  if (name.arguments.Count() != (stored ? stored->GetParameterCount() : builtin->argument_count))
    RaiseWrongCall("Incorrect number of arguments between declaration and use", name);
  auto call = std::make_unique<FunctionCall>(name, builtin, std::move(stored));
  call->TypeArguments(context);
  return call;
}

bool FunctionCall::IsStored(TnxSqlContext& context, const TnxSqlFieldRef& name) {
  return LoadFunction(context, name, /*may_be_column=*/name.arguments.Empty()) != nullptr;
}

bool FunctionCall::IsChanging(TnxSqlContext& context, const TnxSqlFieldRef& name) {
  // A built-in function comes before a routine of its name.
  if (FindBuiltinFunction(name.name.Text()) != nullptr) return false;
  const auto function = LoadFunction(context, name, /*may_be_column=*/name.arguments.Empty());
  return function != nullptr && (function->ModifiesData() || function->MayChangeTables(context));
}

FunctionCall::FunctionCall(TnxSqlFieldRef& name, const TnxSqlBuiltinFunc* builtin,
                           std::unique_ptr<TnxSqlAbstractFunc> stored)
    : name_(name), builtin_(builtin), stored_(std::move(stored)) {
  declared_ = stored_ ? stored_->DescribeResult()
                      : TypedValue{.type = builtin->result.type,
                                   .size = builtin->result.size,
                                   .decimals = builtin->result.decimals};
}

void FunctionCall::TypeArguments(TnxSqlContext& context) {
  const TypingScope typing(context);
  for (const auto& argument : name_.arguments) {
    const TnxFieldType type = argument->GetType(context);
    if (stored_ && !argument->IsNullLiteral())
      CheckArgumentType(stored_->GetParameterType(arguments_.size()), type, *argument,
                        name_.name.Position());
    arguments_.push_back({.type = type, .locale = argument->GetLocale(context)});
  }
  if (builtin_ != nullptr && builtin_->Is(TnxSqlBuiltinFunc::kCompares)) {
    CheckLocalesCompatible(arguments_[0].locale, arguments_[1].locale);
    order_ = ValueOrder(arguments_[0].locale, arguments_[1].locale);
    const Trims trims = TrimsOf(context, name_.arguments[0], name_.arguments[1]);
    trims_ = {trims.left, trims.right};
  }
  if (builtin_ != nullptr && builtin_->Is(TnxSqlBuiltinFunc::kChangesCase))
    declared_.locale = arguments_[0].locale;
}

bool FunctionCall::IsStable() const {
  return stored_ ? stored_->IsDeterministic() : !builtin_->Is(TnxSqlBuiltinFunc::kCounter);
}

bool FunctionCall::MayChangeTables(TnxSqlContext& context) const {
  return stored_ && stored_->MayChangeTables(context);
}

TnxSqlSimpleExpression* FunctionCall::Model() const {
  if (builtin_ == nullptr || builtin_->result.as_argument == 0) return nullptr;
  return &name_.arguments[builtin_->result.as_argument - 1];
}

TnxFieldType FunctionCall::GetType(TnxSqlContext& context) {
  return Model() != nullptr ? Model()->GetType(context) : declared_.type;
}

int32_t FunctionCall::GetSize(TnxSqlContext& context) {
  if (builtin_ != nullptr && builtin_->Is(TnxSqlBuiltinFunc::kTextOfValue))
    return SizeOfTextOfValue(context);
  if (Model() == nullptr) return declared_.size;
  const int32_t size = Model()->GetSize(context);
  return GetType(context) == TnxFieldType::nxtBCD
             ? SizeOfCalculatedDecimal(size, GetDecimals(context))
             : size;
}

int32_t FunctionCall::GetDecimals(TnxSqlContext& context) {
  return Model() != nullptr ? Model()->GetDecimals(context) : declared_.decimals;
}

const TnxLocaleDescriptor* FunctionCall::GetLocale() const { return declared_.locale; }

int32_t FunctionCall::SizeOfTextOfValue(TnxSqlContext& context) {
  if (name_.arguments.Count() == 1) return SizeOfWholeText(context);
  TnxSqlSimpleExpression& length = name_.arguments[1];
  if (length.GetSteadiness(context) == Steadiness::kRow) return declared_.size;
  const int32_t size = length.IsNull(context) ? 0 : std::max(length.GetValue(context).ToInt32(), 0);
  // The next run may ask for more.
  return length.IsConstant(context) ? size : std::max(size, SizeOfWholeText(context));
}

int32_t FunctionCall::SizeOfWholeText(TnxSqlContext& context) {
  constexpr int32_t kSizeOfDate = 30;
  TnxSqlSimpleExpression& argument = name_.arguments[0];
  const TnxFieldType type = arguments_[0].type;
  if (argument.IsConstant(context))
    return static_cast<int32_t>(TextOfValue(argument.GetValue(context), type).size());
  if (IsCharacterFieldType(type) && !IsBlobType(type))
    return std::max(argument.GetSize(context),
                    static_cast<int32_t>(TextOfValue(Variant::Null(), type).size()));
  if (IsNumericFieldType(type)) return kSizeOfNumberAsText;
  return IsDateTimeFieldType(type) ? kSizeOfDate : declared_.size;
}

void FunctionCall::SetArgument(size_t number, Variant value) {
  const bool trims = number < trims_.size() && trims_[number] && IsText(value);
  arguments_[number].value = trims ? Variant(TrimTrailingBlanks(value.ToText())) : std::move(value);
}

Variant FunctionCall::Evaluate(TnxSqlContext& context) {
  for (size_t i = 0; i < arguments_.size(); ++i)
    SetArgument(i, name_.arguments[i].GetValue(context));
  return stored_ ? stored_->Evaluate(context, arguments_)
                 : builtin_->Evaluate(context, arguments_, order_);
}

void FunctionCall::Evaluate(TnxSqlContext& context, const RowBatch& batch, RowSet rows,
                            Values& values) {
  std::array<Values, TnxSqlBuiltinFunc::kMostArguments> given;
  for (size_t i = 0; i < arguments_.size(); ++i)
    name_.arguments[i].Evaluate(context, batch, rows, given[i]);
  values.BeginVariants(rows);
  for (const RowNumber row : rows) {
    for (size_t i = 0; i < arguments_.size(); ++i) SetArgument(i, given[i].At(row));
    values.SetVariant(row, builtin_->Evaluate(context, arguments_, order_));
  }
  values.EndVariants(rows);
}

}  // namespace nx
