#include "engine/sql/expression/field_ref.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/sql/expression/aggregate.h"
#include "engine/sql/expression/function_call.h"
#include "engine/sql/expression/values.h"
#include "engine/sql/expression/wrong_type.h"
#include "engine/sql/table/field_proxy.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/value/letters.h"
#include "engine/sql/value/padded_text.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

using enum TnxFieldType;

// Whether a name of one type, which isn't the truth values', may stand for another.
bool MayStandFor(TnxFieldType own, TnxFieldType expected) {
  if (IsCharacterFieldType(own)) return IsCharacterFieldType(expected);
  if (IsQuantityFieldType(own)) return IsQuantityFieldType(expected);
  if (IsDateTimeFieldType(own)) return IsDateTimeFieldType(expected);
  return IsBinaryBlobFieldType(own) && (IsBinaryBlobFieldType(expected) ||
                                        (IsCharacterFieldType(expected) && !IsBlobType(expected)));
}

// Names that a rewriting makes count as quoted, too, but stood nowhere.
bool WasWrittenInQuotes(const WrittenText& name) {
  return name.Quoted() && name.Position().line != 0;
}

// A field gives the upper half of the unsigned 32-bit integers as doubles.
Variant ValueOf(const TnxSqlFieldProxy& column) {
  Variant value = column.GetValue();
  const bool large = value.GetKind() == Variant::Kind::kDouble && column.GetType() == nxtWord32;
  return large ? Variant(value.ToInt64()) : std::move(value);
}

Variant ValueOf(const SqlVariable& variable) {
  if (variable.type != nxtNullString || variable.decimals <= 0 || variable.value.IsEmptyOrNull())
    return variable.value;
  if (variable.size > kLongestPaddedText)
    throw EnxInternalSQLException(fmt::format(
        "A variable of a fixed length may have at most {} characters", kLongestPaddedText));
  std::u16string text = variable.value.ToText();
  if (std::ssize(text) < variable.size) text.resize(static_cast<size_t>(variable.size), u' ');
  return Variant(text);
}

// True if an expression or a condition computes with the column's value.
bool IsOperand(const TnxSqlFieldRef& column) {
  const auto* above = dynamic_cast<const TnxSqlExprNode*>(column.Parent());
  while (above != nullptr && above->OnlyOperand() != nullptr)
    above = dynamic_cast<const TnxSqlExprNode*>(above->Parent());
  return above != nullptr;
}

}  // namespace

TnxSqlFieldRef::TnxSqlFieldRef() = default;
TnxSqlFieldRef::~TnxSqlFieldRef() = default;

void TnxSqlFieldRef::Print(SqlText& sql) const {
  sql << " ";
  if (IsAllColumns()) {
    sql << table << ".*";
  } else if (table.Empty() && (WasWrittenInQuotes(name) || FindBuiltinFunction(name.Text()))) {
    // Here the quotes say whether a function is meant, maybe one that is made later.
    const std::string_view quote = name.Quoted() ? "\"" : "";
    sql << quote << name.Text() << quote;
  } else {
    sql.Qualified(table, name);
  }
  if (arguments.Empty()) return;
  std::string_view before = "(";
  for (const auto& argument : arguments)
    sql << std::exchange(before, ", ") << Trim(argument->GetSqlText());
  sql << ")";
}

int32_t TnxSqlFieldRef::GetStreamVersion() const {
  return table.Empty() && name.Quoted() && !IsAllColumns() ? 2 : 1;
}

void TnxSqlFieldRef::Stream(RoutineStream& stream) {
  TnxSqlExprNode::Stream(stream);
  if (stream.Loading()) name = WrittenText(name.Text(), /*quoted=*/stream.Version() == 2);
}

bool TnxSqlFieldRef::Equals(const TnxSqlNode& other) const {
  return TnxSqlExprNode::Equals(other) &&
         MayBeFunction() == static_cast<const TnxSqlFieldRef&>(other).MayBeFunction();
}

bool TnxSqlFieldRef::MayBeFunction() const { return table.Empty() && !name.Quoted(); }

bool TnxSqlFieldRef::IsPlainName() const {
  return arguments.Empty() && call_ == nullptr && CalledBuiltin() == nullptr;
}

const TnxSqlBuiltinFunc* TnxSqlFieldRef::CalledBuiltin() const {
  const TnxSqlBuiltinFunc* function = MayBeFunction() ? FindBuiltinFunction(name.Text()) : nullptr;
  const bool lacks_arguments =
      function != nullptr && function->argument_count > 0 && arguments.Empty();
  return lacks_arguments ? nullptr : function;
}

std::string TnxSqlFieldRef::GetQualifiedName(bool with_table) const {
  if (!with_table || table.Empty()) return name.Text();
  return table.Text() + "." + (IsAllColumns() ? "*" : name.Text());
}

bool TnxSqlFieldRef::IsInsideAggregate() const {
  return FindParentOfType<TnxSqlAggregate>() != nullptr;
}

TnxSqlSimpleExpression* TnxSqlFieldRef::GetUpperArg() const {
  const bool is_call = MayBeFunction() && name.Is("UPPER") && arguments.Count() == 1;
  return is_call ? &arguments[0] : nullptr;
}

void TnxSqlFieldRef::RenameColumn(std::string_view table_name, std::string_view column) {
  table.Set(table_name);
  name = WrittenText(std::string(column), /*quoted=*/true, name.Position());
  ClearBinding();
}

// Routines are searched for as tables are. A call without arguments can't be told from a column.
bool TnxSqlFieldRef::ReferencesTable(std::string_view table_name) {
  const bool calls = !arguments.Empty() && name.Is(table_name) && !FindBuiltinFunction(table_name);
  return calls || table.Is(table_name) || TnxSqlNode::ReferencesTable(table_name);
}

bool TnxSqlFieldRef::ReferencesField(std::string_view table_name, std::string_view field) {
  if (!IsPlainName()) return TnxSqlNode::ReferencesField(table_name, field);
  if (!name.Is(field)) return false;
  if (!table.Empty()) return table.Is(table_name);
  // Outside a statement, as in a CHECK, there is only one table that it can belong to.
  auto* statement = FindParentOfType<TnxSqlRootNode>();
  return statement == nullptr || statement->ReferencesTable(table_name);
}

TnxSqlFieldRef::Meaning TnxSqlFieldRef::Bind(TnxSqlContext& context, bool raise) {
  constexpr size_t kStepsOfBinding = 256;
  context.CountSteps(kStepsOfBinding);
  const bool may_be_column = arguments.Empty();
  if (MayBeFunction()) call_ = FunctionCall::Bind(context, *this, may_be_column);
  if (call_) return meaning_ = call_->Builtin() != nullptr ? Meaning::kBuiltin : Meaning::kStored;

  const auto variable = table.Empty() ? context.FindVariable(name.Text()) : std::nullopt;
  if (BindColumn(context, /*may_fail=*/variable || !raise)) return meaning_ = Meaning::kColumn;
  if (const auto found = context.outer_row ? context.outer_row->Find(name.Text()) : std::nullopt) {
    outer_value_ = *found;
    return meaning_ = Meaning::kOuterValue;
  }
  if (variable) {
    variable_ = *variable;
    return meaning_ = Meaning::kVariable;
  }
  if (!raise) return Meaning::kUnknown;
  // Says why a routine of that name can't be called so.
  if (MayBeFunction()) FunctionCall::Bind(context, *this, /*may_be_column=*/false);
  // The text of a CHECK isn't part of the statement that changes a row.
  const bool in_check = context.row_action != TnxSqlContext::RowAction::kNone;
  std::string place = in_check ? "" : name.PositionText();
  if (WasWrittenInQuotes(name) && table.Empty()) place += ". A text would need single quotes";
  RaiseUnresolvedIdentifier(table.Text(), name.Text(), place);
}

bool TnxSqlFieldRef::MayChangeTables(TnxSqlContext& context) const {
  return call_ != nullptr && call_->MayChangeTables(context);
}

bool TnxSqlFieldRef::BindColumn(TnxSqlContext& context, bool may_fail) {
  ColumnQuestion question{.table = table.Text(),
                          .column = name.Text(),
                          .position = name.Position(),
                          .asker = this,
                          .inside_aggregate = IsInsideAggregate(),
                          .raise = false};
  try {
    column_ = ResolveColumn(context, question);
  } catch (const EnxBaseException& error) {
    if (!may_fail || StopsOperation(error)) throw;
    column_ = nullptr;
  }
  return column_ != nullptr;
}

TnxSqlFieldRef::ColumnUse TnxSqlFieldRef::BelongsToTable(TnxSqlContext& context,
                                                         const TnxSqlTableProxy& table_proxy,
                                                         bool follow_functions) {
  const Meaning meaning = Resolve(context, /*raise=*/false);
  if (meaning == Meaning::kColumn && &column_->Table() == &table_proxy) return {column_};
  if (meaning != Meaning::kBuiltin || !follow_functions ||
      !call_->Builtin()->Is(TnxSqlBuiltinFunc::kChangesCase))
    return {};
  auto* inner = arguments[0].As<TnxSqlFieldRef>();
  if (inner == nullptr) return {};
  return {inner->BelongsToTable(context, table_proxy, /*follow_functions=*/true).column,
          /*same_case=*/false};
}

TypedValue TnxSqlFieldRef::Describe(TnxSqlContext& context) {
  if (meaning_ == Meaning::kVariable) return context.Variable(variable_);
  if (meaning_ == Meaning::kOuterValue)
    return {{}, outer_value_.type, outer_value_.size, outer_value_.decimals, outer_value_.locale};
  return {{},
          column_->GetType(),
          column_->GetUnits(),
          column_->GetDecimals(),
          column_->GetLocaleDescriptor()};
}

TnxFieldType TnxSqlFieldRef::DetermineType(TnxSqlContext& context) {
  if (IsCall(context)) return call_->GetType(context);
  TnxSqlFieldProxy* const column = Column(context);
  // Else the films of a whole batch would stay in memory, as in "SELECT SUBSTRING(film FROM 1 FOR
  // 9)".
  if (column != nullptr && column->IsBlob() && IsOperand(*this))
    column->Table().detach_batches = true;
  return Describe(context).type;
}

int32_t TnxSqlFieldRef::GetSize(TnxSqlContext& context) {
  return IsCall(context) ? call_->GetSize(context) : Describe(context).size;
}

int32_t TnxSqlFieldRef::GetDecimals(TnxSqlContext& context) {
  return IsCall(context) ? call_->GetDecimals(context) : Describe(context).decimals;
}

const TnxLocaleDescriptor* TnxSqlFieldRef::GetLocale(TnxSqlContext& context) {
  if (!IsCharacterFieldType(GetType(context))) return nullptr;
  return IsCall(context) ? call_->GetLocale() : Describe(context).locale;
}

bool TnxSqlFieldRef::HasOnlyLettersOf(TnxSqlContext& context, const CodePage& page) {
  if (Resolve(context) != Meaning::kBuiltin) return IsStoredIn(context, page);
  const TnxSqlBuiltinFunc& function = *call_->Builtin();
  const bool changes_case = function.Is(TnxSqlBuiltinFunc::kChangesCase);
  if (changes_case || function.Is(TnxSqlBuiltinFunc::kTextOfValue))
    return TnxSqlExprNode::HasOnlyLettersOf(context, page) &&
           (!changes_case || GetLocale(context) == nullptr || HasBothCases(page));
  // CHR(65) and the name of the user always give the same text, whose letters can be checked. Any
  // other function may give any letter.
  return !IsCharacterFieldType(GetType(context)) ||
         (GetSteadiness(context) != Steadiness::kRow &&
          SteadinessOfChildren(context, *this) == Steadiness::kConstant &&
          HasLettersOf(page, GetValue(context).ToText()));
}

void TnxSqlFieldRef::CheckResultType(TnxSqlContext& context, TnxFieldType expected) {
  const TnxFieldType type = GetType(context);
  if (type == expected) return;
  if (type == nxtBoolean ? !NonStrictAssignment(context) : !MayStandFor(type, expected))
    RaiseWrongType(*this, expected, name.PositionText());
}

Variant TnxSqlFieldRef::ComputeValue(TnxSqlContext& context) {
  switch (Resolve(context)) {
    case Meaning::kColumn:
      return ValueOf(*column_);
    case Meaning::kOuterValue:
      return context.outer_row->Value(outer_value_.index);
    case Meaning::kVariable:
      return ValueOf(context.Variable(variable_));
    default:
      return call_->Evaluate(context);
  }
}

void TnxSqlFieldRef::ComputeValues(TnxSqlContext& context, const RowBatch& batch, RowSet rows,
                                   Values& values) {
  const TnxSqlFieldProxy* column = Column(context);
  const std::byte* const* records = column != nullptr ? batch.RecordsOf(column->Row()) : nullptr;
  if (column != nullptr && records == nullptr) return values.Fill(rows, ValueOf(*column));
  if (column != nullptr && !column->IsBlob()) return values.Read(rows, column->Slot(), records);
  if (meaning_ == Meaning::kBuiltin) return call_->Evaluate(context, batch, rows, values);
  TnxSqlExprNode::ComputeValues(context, batch, rows, values);
}

bool TnxSqlFieldRef::IsNull(TnxSqlContext& context) {
  return Column(context) != nullptr ? column_->IsNull() : GetValue(context).IsEmptyOrNull();
}

Steadiness TnxSqlFieldRef::DetermineSteadiness(TnxSqlContext& context) {
  if (Resolve(context) == Meaning::kVariable) return Steadiness::kRun;
  if (meaning_ != Meaning::kBuiltin || call_->Builtin()->Is(TnxSqlBuiltinFunc::kVolatile))
    return Steadiness::kRow;
  return std::max(Steadiness::kRun, SteadinessOfChildren(context, *this));
}

bool TnxSqlFieldRef::IsAggregate(bool strict) const {
  return !arguments.Empty() && std::ranges::all_of(arguments, [&](const auto& argument) {
    return argument->IsAggregate(strict);
  });
}

bool TnxSqlFieldRef::DependsOnTable(TnxSqlContext& context, const TnxSqlTableProxy& table_proxy) {
  if (Resolve(context, /*raise=*/false) == Meaning::kColumn)
    return &column_->Table() == &table_proxy;
  return TnxSqlNode::DependsOnTable(context, table_proxy);
}

bool TnxSqlFieldRef::IsRowIndependent(TnxSqlContext& context, bool columns) {
  const Meaning meaning = Resolve(context, /*raise=*/false);
  if (call_) return call_->IsStable() && TnxSqlNode::IsRowIndependent(context, columns);
  return meaning == Meaning::kVariable || (meaning == Meaning::kColumn && columns);
}

void TnxSqlFieldRef::ClearBinding() {
  TnxSqlExprNode::ClearBinding();
  meaning_ = Meaning::kUnknown;
  column_ = nullptr;
  call_.reset();
}

}  // namespace nx
