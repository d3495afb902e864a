#include "engine/sql/routine/variables.h"

#include <fmt/format.h>

#include <utility>
#include <vector>

#include "engine/dictionary/descriptor/locale_descriptor.h"
#include "engine/sql/routine/routine.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

// The possible first numbers of a stored DECLARE. In the oldest form, that is the number of
// variables instead.
constexpr int32_t kCursorAtTheEnd = -2;
constexpr int32_t kCursorWithEach = -3;

Variant DefaultOf(TnxSqlContext& context, const SqlVariable& variable) {
  const TnxSqlParmDef* definition = DefinitionOf(variable);
  return definition ? definition->default_value.GetValue(context) : Variant::Null();
}

// The value as text. Throws if it doesn't fit into a field of the variable's type.
Variant CheckedText(const Variant& value, const SqlVariable& variable) {
  using enum TnxFieldType;
  Variant text = value.GetKind() == Variant::Kind::kText ? value : Variant(value.ToText());
  const bool wide = variable.type == nxtWideChar || variable.type == nxtWideString;
  const auto length = (static_cast<uint32_t>(variable.size) + 1) * (wide ? 2 : 1);
  // No character takes more than four bytes.
  if (4 * text.Text().size() < length) return text;
  const auto code_page = DefinitionOf(variable)->type.character_set.GetCodePage();
  std::vector<std::byte> field(length);
  nxVariantToField({variable.type, code_page, variable.size, variable.decimals, length}, text,
                   field);
  return text;
}

}  // namespace

TnxSqlParmDef::TnxSqlParmDef() = default;
TnxSqlParmDef::~TnxSqlParmDef() = default;

NodeMembers TnxSqlParmDef::Members() {
  return {name,
          mode,
          type.type,
          type.units,
          type.decimals,
          type.character_set.name,
          type.character_set.code_page,
          type.collation.name,
          type.collation.locale,
          default_value.kind,
          default_value.literal,
          cursor_query};
}

void TnxSqlParmDef::StreamLocale(RoutineStream& stream) {
  stream(type.character_set.name, type.collation.name, type.collation.locale,
         type.character_set.code_page);
  RoutineStream::CheckRange(type.units, 0, INT32_MAX);
}

TypedValue TnxSqlParmDef::Describe() {
  if (!locale_ && (type.collation.locale != 0 || type.character_set.code_page != 0)) {
    type.collation.flags = nullptr;  // stored routines don't keep compare flags of variables
    locale_ = MakeLocaleDescriptor(type.collation, type.character_set);
  }
  return {Variant::Null(), type.type, type.units, type.decimals, locale_.get()};
}

size_t TnxSqlParmDef::AddTo(TnxSqlContext& context) {
  return context.AddVariable(name.Text(), {Describe(), this});
}

void TnxSqlDECLAREStatement::Stream(RoutineStream& stream) {
  int32_t form = kCursorWithEach;
  stream(form);
  int32_t count = form >= 0 ? form : static_cast<int32_t>(locals.Count());
  if (form < 0) stream(count);
  stream.Unframed(locals, count, [&](TnxSqlParmDef& local) {
    stream(local.name, local.type.type, local.type.decimals, local.type.units);
    local.StreamLocale(stream);
    stream(local.default_value.kind, local.default_value.literal);
    if (local.default_value.kind == DefaultKind::kConstant && !local.default_value.literal)
      RoutineStream::RaiseDamaged();
    if (form == kCursorWithEach) stream(local.cursor_query);
  });
  if (locals.Empty()) RoutineStream::RaiseDamaged();
  if (form == kCursorAtTheEnd) stream(locals[locals.Count() - 1].cursor_query);
}

void TnxSqlDECLAREStatement::Execute(TnxSqlContext& context, StatementResult& /*result*/) {
  for (const auto& local : locals) {
    if (!local->cursor_query) continue;
    if (TnxSqlParmDef* cursor = DefinitionOf(context.Variable(local->AddTo(context))))
      cursor->declared_query = &*local->cursor_query;
  }
}

void TnxSqlSETStatement::Print(SqlText& sql) const {
  (sql << "SET ").Qualified(qualifier, target) << " = " << value << (value ? "" : " NULL");
}

void TnxSqlSETStatement::Execute(TnxSqlContext& context, StatementResult& /*result*/) {
  if (is_column) {
    SetColumn(context);
    return;
  }
  if (!bound_) Bind(context);
  if (!variable_) return;
  SqlVariable& variable = context.Variable(*variable_);
  if (!value) {
    variable.value = kind == Kind::kDefault ? DefaultOf(context, variable) : Variant::Null();
  } else if (Variant found = value->GetValue(context); checks_length_ && !found.IsEmptyOrNull()) {
    variable.value = CheckedText(found, variable);
  } else {
    variable.value = std::move(found);
  }
}

void TnxSqlSETStatement::Bind(TnxSqlContext& context) {
  variable_ = context.FindVariable(target.Text());
  if (!value)
    VariableNamed(context, target.Text());  // NULL and DEFAULT throw for an unknown variable
  if (value && variable_) {
    const TnxFieldType type = context.Variable(*variable_).type;
    if (type == TnxFieldType::nxtDateTime && value->GetType(context) == TnxFieldType::nxtTime) {
      throw EnxInternalSQLException(
          "You cannot directly assign an expression of type TIME to a variable of type TIMESTAMP");
    }
    value->CheckResultType(context, type);
    checks_length_ = IsCharacterFieldType(type) && !IsBlobType(type);
  }
  bound_ = true;
}

void TnxSqlSETStatement::SetColumn(TnxSqlContext& context) {
  if (kind == Kind::kDefault)
    throw EnxInternalSQLException("DEFAULT cannot be used in this context");
  ColumnQuestion question{qualifier.Text(), target.Text(), target.Position(), this};
  const TnxSqlFieldProxy* column = ResolveColumn(context, question);
  if (column == nullptr)
    throw EnxInternalSQLException(fmt::format("Cannot bind field in {}", GetSqlText()));
  column->SetValue(value ? value->GetValue(context) : Variant::Null());
}

void TnxSqlSETStatement::ClearBinding() {
  bound_ = false;
  TnxSqlRootNode::ClearBinding();
}

void DeclareVariables(TnxSqlContext& context, TnxSqlNode& tree) {
  const auto declare = [&](TnxSqlDECLAREStatement& statement) {
    const Routine* routine = statement.FindParentOfType<Routine>();
    if (routine != nullptr && routine != dynamic_cast<Routine*>(&tree)) return;
    for (const auto& local : statement.locals) local->AddTo(context);
  };
  tree.ForEach<TnxSqlDECLAREStatement>(declare, false);
}

VariableScope::VariableScope(TnxSqlContext& context) : context_(context) {
  context.BeginRun();
  context.flow = TnxSqlContext::Flow::kNext;
  context.fetch_status = -1;
  context.error_message.clear();
  for (SqlVariable& variable : context.Variables()) {
    variable.value = DefaultOf(context, variable);
    if (TnxSqlParmDef* definition = DefinitionOf(variable))
      definition->declared_query = definition->cursor_query ? &*definition->cursor_query : nullptr;
  }
}

VariableScope::~VariableScope() {
  for (const SqlVariable& variable : context_.Variables()) {
    if (TnxSqlParmDef* definition = DefinitionOf(variable)) definition->open_result.reset();
  }
}

SqlVariable& VariableNamed(TnxSqlContext& context, std::string_view name) {
  const std::optional<size_t> number = context.FindVariable(name);
  if (!number) {
    throw EnxInternalSQLException(
        fmt::format("Error in TnxSqlContext.SetValue - local variable {} not found", name));
  }
  return context.Variable(*number);
}

}  // namespace nx
