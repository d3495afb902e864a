#include "engine/sql/routine/call.h"

#include <fmt/format.h>

#include <limits>
#include <optional>
#include <utility>

#include "engine/base/scope_exit.h"
#include "engine/sql/expression/builtin_functions.h"
#include "engine/sql/expression/parameter.h"
#include "engine/sql/table/field_proxy.h"
#include "engine/sql/table/function_resolver.h"
#include "engine/sql/value/arithmetic.h"

namespace nx {
namespace {

using Range = std::pair<double, double>;

template <typename Integer>
constexpr Range kRangeOf = {std::numeric_limits<Integer>::min(),
                            std::numeric_limits<Integer>::max()};

// The range of an integer type. A parameter of such a type takes any number within the range.
std::optional<Range> RangeOf(TnxFieldType type) {
  using enum TnxFieldType;
  switch (type) {
    case nxtByte:
      return kRangeOf<uint8_t>;
    case nxtWord16:
      return kRangeOf<uint16_t>;
    case nxtWord32:
    case nxtAutoInc:
    case nxtRecRev:
      return kRangeOf<uint32_t>;
    case nxtInt8:
      return kRangeOf<int8_t>;
    case nxtInt16:
      return kRangeOf<int16_t>;
    case nxtInt32:
      return kRangeOf<int32_t>;
    default:
      return std::nullopt;
  }
}

// The variable or the parameter of the text that is the whole expression, or null.
TypedValue* PlaceOf(TnxSqlContext& context, TnxSqlSimpleExpression& argument) {
  if (const auto* marker = argument.As<TnxSqlFacParm>()) {
    const auto number = static_cast<size_t>(marker->number);
    // The client may have given no values, since it only wants results.
    if (number >= context.parameters.size())
      context.parameters.resize(number + 1, {.type = TnxFieldType::nxtInterval});
    return &context.parameters[number];
  }
  auto* name = argument.As<TnxSqlFieldRef>();
  if (name == nullptr ||
      name->Resolve(context, /*raise=*/false) != TnxSqlFieldRef::Meaning::kVariable)
    return nullptr;
  return &VariableNamed(context, name->name.Text());
}

std::unique_ptr<TnxSqlCREATEFUNC> LoadFunction(TnxSqlDatabaseProxy& database,
                                               std::string_view name) {
  if (FindBuiltinFunction(name) == nullptr && FindHostFunction(name) == nullptr) {
    std::unique_ptr<TnxSqlNode> routine = LoadStoredRoutine(database, name);
    if (!routine) throw EnxInternalSQLException(fmt::format("Unknown function:\"{}\"", name));
    if (auto function = TakeAs<TnxSqlCREATEFUNC>(routine)) return function;
  }
  throw EnxInternalSQLException("Only functions returning cursors may be called this way");
}

}  // namespace

void TnxSqlExecStatement::Execute(TnxSqlContext& context, StatementResult& result) {
  TnxSqlDatabaseProxy& target = context.Database().GetNamedDatabase(database.Text());
  if (!procedure_ && !function_) Bind(target);
  EvaluateArguments(context);
  calling_ = true;
  const ScopeExit returned([this] { calling_ = false; });
  if (function_) return function_->ExecuteFunction(context, target, values_, result);
  WorkThen([&] { procedure_->ExecuteProcedure(target, &context.Log(), values_, result); },
           [&] { TakeResults(context); });
}

void TnxSqlExecStatement::ClearBinding() {
  if (!calling_) {
    procedure_.reset();
    function_.reset();
  }
  TnxSqlRootNode::ClearBinding();
}

void TnxSqlExecStatement::Bind(TnxSqlDatabaseProxy& target) {
  if (is_function_call) {
    function_ = LoadFunction(target, name.Text());
  } else {
    procedure_ = LoadProcedure(target, name.Text());
  }
  if (Called().body && dynamic_cast<TnxSqlStatementBlock*>(Parent()) != nullptr)
    Called().body->caller = this;
  const Routine* caller = FindParentOfType<Routine>();
  const bool allowed = caller == nullptr || caller->data_access >= Called().data_access;
  const size_t count = Called().parameters.Count();
  if (allowed && count == arguments.Count()) return values_.resize(count);

  ClearBinding();
  throw EnxInternalSQLException(
      allowed
          ? fmt::format(
                "Argument count mismatch between declaration (stored procedure: {}) and use "
                "(call statement:{}) {}",
                count, arguments.Count(), name.PositionText())
          : "You only call procedures and functions with SQL Data access lower or equal to that of "
            "the calling scope");
}

Routine& TnxSqlExecStatement::Called() const {
  return procedure_ ? static_cast<Routine&>(*procedure_) : *function_;
}

void TnxSqlExecStatement::EvaluateArguments(TnxSqlContext& context) {
  for (size_t i = 0; i < arguments.Count(); ++i) {
    TnxSqlSimpleExpression& argument = arguments[i];
    const TnxSqlParmDef& parameter = Called().parameters[i];
    values_[i] = {};
    // Before the procedure runs, refuses an argument that can't take back the value of an OUT
    // parameter.
    if (parameter.mode != TnxSqlParmDef::Mode::kIn && !PlaceOf(context, argument))
      (void)ColumnOf(context, argument);
    if (argument.IsNullLiteral() ||
        (parameter.mode == TnxSqlParmDef::Mode::kOut && PlaceOf(context, argument)))
      continue;
    const TnxFieldType type = argument.GetType(context);
    const Variant& value = values_[i].value = argument.GetValue(context);
    if (function_) values_[i].locale = argument.GetLocale(context);
    if (type == parameter.type.type || value.IsEmptyOrNull()) continue;

    const std::optional<Range> range = RangeOf(parameter.type.type);
    if (!range) CheckArgumentType(parameter.type.type, type, argument, name.Position());
    if (range && (value.ToDouble() < range->first || value.ToDouble() > range->second))
      RaiseArgumentMismatch(argument, name.Position());
  }
}

void TnxSqlExecStatement::TakeResults(TnxSqlContext& context) {
  for (size_t i = 0; i < arguments.Count(); ++i) {
    if (procedure_->parameters[i].mode == TnxSqlParmDef::Mode::kIn) continue;
    if (TypedValue* place = PlaceOf(context, arguments[i])) {
      place->value = values_[i].value;
    } else {
      ColumnOf(context, arguments[i]).SetValue(values_[i].value);
    }
  }
}

TnxSqlFieldProxy& TnxSqlExecStatement::ColumnOf(TnxSqlContext& context,
                                                const TnxSqlSimpleExpression& argument) {
  const std::string text(Trim(argument.GetSqlText()));
  const size_t point = text.find('.');
  const std::string table = point == std::string::npos ? "" : text.substr(0, point);
  ColumnQuestion question{table, std::string_view(text).substr(point + 1), {}, this};
  TnxSqlFieldProxy* column = ResolveColumn(context, question);
  if (column == nullptr) RaiseUnresolvedIdentifier(table, question.column, {});
  return *column;
}

}  // namespace nx
