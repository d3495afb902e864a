#include "engine/sql/expression/parameter.h"

#include <fmt/format.h>

#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

#include "engine/base/locale/code_page.h"
#include "engine/base/stream/stream.h"
#include "engine/base/stream/value_stream.h"
#include "engine/sql/expression/literals.h"
#include "engine/sql/value/arithmetic.h"
#include "engine/sql/value/letters.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

using enum TnxFieldType;
using Kind = Variant::Kind;

bool StandsInStatementText(const TnxSqlNode& node) {
  const TnxSqlNode* top = &node;
  while (top->Parent() != nullptr) top = top->Parent();
  return top->ClassName() == "TnxSqlBlock";
}

// Writes the value so that the parser reads the same value again, and never anything but a value.
void PrintLiteral(SqlText& sql, const Variant& value, TnxFieldType type) {
  if (value.IsEmptyOrNull()) {
    sql << "NULL";
  } else if (value.GetKind() == Kind::kBytes) {
    sql << BlobLiteralText(value.ByteArray());
  } else if (IsDateTimeFieldType(type)) {
    sql << " " << nxFieldTypeSqlName(type) << " ";
    sql.Literal(DateTimeLiteralText(value.ToDate(), type));
  } else if (IsText(value) || IsCharacterFieldType(type)) {
    (sql << (type == nxtGuid ? " GUID " : "")).Literal(ToUtf8(value.ToText()));
  } else if (value.GetKind() == Kind::kCurrency) {
    sql << " CAST(" << ToUtf8(value.ToText()) << " AS MONEY)";
  } else if (value.GetKind() == Kind::kDouble || value.GetKind() == Kind::kSingle) {
    sql << fmt::format("{:#}", value.ToDouble());
  } else {
    sql << ToUtf8(value.ToText());
  }
}

bool IsEnvelope(const TypedValue& parameter) {
  constexpr std::string_view kMark = "nxenv";
  constexpr size_t kMarkOffset = 2;  // behind the tag and the length of a string
  if (parameter.type != nxtBlob || parameter.value.GetKind() != Kind::kBytes) return false;
  const Bytes bytes = parameter.value.ByteArray();
  return Fits(kMarkOffset, kMark.size(), bytes.size()) &&
         std::ranges::equal(bytes.subspan(kMarkOffset, kMark.size()),
                            std::as_bytes(std::span(kMark)));
}

// What a field of the parameter's type gives back when it gets the value. Only for the commonest
// pairs, where that is plain; nothing for the others.
std::optional<Variant> AsInField(const ParameterValue& parameter) {
  const Variant& value = parameter.value;
  const Kind kind = value.GetKind();
  const bool is_integer = kind >= Kind::kInt8 && kind <= Kind::kUInt32;
  const bool is_plain_text =
      kind == Kind::kText && value.Text().find(u'\0') == std::u16string_view::npos;
  switch (parameter.type) {
    case nxtInt64:
      if (is_integer) return Variant(value.Get<int64_t>());
      break;
    case nxtWideString:
      if (is_plain_text || value.IsNull()) return value;
      break;
    case nxtDouble:
      if (kind == Kind::kDouble) return value;
      break;
    default:
      break;
  }
  return std::nullopt;
}

}  // namespace

void TnxSqlFacParm::Print(SqlText& sql) const {
  const TypedValue* given = context_ != nullptr ? ValueIn(*context_) : nullptr;
  // An operand takes only one minus.
  const bool brackets = negated && given != nullptr;
  PrintSign(sql);
  sql << (brackets ? "(" : "");
  if (given != nullptr) {
    PrintLiteral(sql, given->value, given->type);
  } else {
    sql << " ? /* " << number << " */";
  }
  sql << (brackets ? ")" : "");
}

void TnxSqlFacParm::Stream(RoutineStream& /*stream*/) {
  throw EnxInternalSQLException(":-style parameter references cannot be streamed");
}

const TypedValue* TnxSqlFacParm::ValueIn(const TnxSqlContext& context) const {
  const auto index = static_cast<size_t>(number);
  return index < context.parameters.size() ? &context.parameters[index] : nullptr;
}

TnxFieldType TnxSqlFacParm::DetermineType(TnxSqlContext& context) {
  context_ = &context;
  if (const TypedValue* given = ValueIn(context)) return WithSign(given->type);
  if (StandsInStatementText(*this)) return WithSign(nxtInterval);
  throw EnxInternalSQLException(
      "No parameter values specified for query. Verify that the parameters listed in the "
      "TnxQuery.Params property matches the parameters specified in the TnxQuery.SQL  property.");
}

int32_t TnxSqlFacParm::GetSize(TnxSqlContext& context) {
  const TypedValue* given = ValueIn(context);
  if (given == nullptr) return 0;
  if (given->type == nxtBCD) return kMostBcdDigits;
  if (given->type == nxtBlob)
    return std::max(given->size, static_cast<int32_t>(AsBytes(given->value).ByteArray().size()));
  const bool text = given->type >= nxtShortString && given->type <= nxtWideString;
  return text ? std::max(given->size, static_cast<int32_t>(given->value.ToText().size())) : 0;
}

int32_t TnxSqlFacParm::GetDecimals(TnxSqlContext& context) {
  const TypedValue* given = ValueIn(context);
  const bool exact = given != nullptr && (given->type == nxtBCD || given->type == nxtCurrency);
  return exact ? kMostBcdDecimals : 0;
}

const TnxLocaleDescriptor* TnxSqlFacParm::GetLocale(TnxSqlContext& context) {
  const TypedValue* given = ValueIn(context);
  return given != nullptr && given->locale != nullptr ? given->locale : context.Locale();
}

// By the type, since the next value may have other letters.
bool TnxSqlFacParm::HasOnlyLettersOf(TnxSqlContext& context, const CodePage& page) {
  const TnxFieldType type = GetType(context);
  return !IsCharacterFieldType(type) || (!IsWideTextType(type) && &page == &CodePage::For(0));
}

Variant TnxSqlFacParm::ComputeValue(TnxSqlContext& context) {
  const TypedValue* given = ValueIn(context);
  if (given == nullptr) return {};
  return negated ? WithSign(given->value) : given->value;
}

Steadiness TnxSqlFacParm::DetermineSteadiness(TnxSqlContext& context) {
  context_ = &context;
  return Steadiness::kRun;
}

void TnxSqlFacParm::ClearBinding() {
  Forget();
  context_ = nullptr;
}

TypedValue* ParameterOf(TnxSqlContext& context, TnxSqlExprNode& expression) {
  const auto* const marker = expression.As<TnxSqlFacParm>();
  if (marker == nullptr) return nullptr;
  const auto number = static_cast<size_t>(marker->number);
  return number < context.parameters.size() ? &context.parameters[number] : nullptr;
}

void RefuseParameters(TnxSqlNode& tree, std::string_view what) {
  tree.ForEach<TnxSqlFacParm>([&](TnxSqlFacParm&) {
    throw EnxInternalSQLException(fmt::format("{} cannot have parameters.", what));
  });
}

void OpenParameterEnvelope(TypedValue& parameter) {
  if (!IsEnvelope(parameter)) return;
  const Bytes bytes = parameter.value.ByteArray();
  std::vector envelope(bytes.begin(), bytes.end());
  TnxStaticMemoryStream stream(envelope);
  TnxReader reader(stream);
  reader.SkipValue();
  const int32_t type = reader.ReadInteger();
  if (type < 0 || type >= kFieldTypeCount) RaiseStatementError("Invalid type of a parameter");
  parameter.type = static_cast<TnxFieldType>(type);
  if (parameter.type != nxtShortString) return;

  const int32_t count = std::max(reader.ReadInteger(), 0);
  if (count > reader.BytesLeft()) RaiseStatementError("Invalid length of a parameter");
  std::vector<std::byte> text(static_cast<size_t>(count));
  reader.Read(text);
  parameter.value = Variant(Variant(AnsiText(text)).ToText());
}

TypedValue ValueOfParameter(const TnxSqlParamDesc& parameter) {
  const bool given = !parameter.piData.empty() &&
                     parameter.piParamType != TnxParamType::nxptOutput &&
                     parameter.piParamType != TnxParamType::nxptResult;
  const FieldShape shape = ShapeOfParameter(parameter, given);
  TypedValue typed{.type = shape.type};
  if (given && shape.type != TnxFieldType::nxtInterval)
    typed.value = nxFieldToVariant(shape, parameter.piData);
  OpenParameterEnvelope(typed);
  // A text for an 8-bit type comes in UTF-8, and mostly in ASCII.
  const auto is_ascii = [](Bytes bytes) {
    return AsciiPrefix({reinterpret_cast<const char*>(bytes.data()), bytes.size()}) == bytes.size();
  };
  if (IsCharacterFieldType(typed.type) && !is_ascii(parameter.piData) &&
      !typed.value.IsEmptyOrNull() && !HasLettersOf(CodePage::For(0), typed.value.ToText()))
    typed.type = WideTextType(typed.type);
  return typed;
}

TypedValue ValueOfParameter(const ParameterValue& parameter) {
  if (std::optional<Variant> value = AsInField(parameter))
    return {.value = *std::move(value), .type = parameter.type};
  return ValueOfParameter(parameter.Describe());
}

}  // namespace nx
