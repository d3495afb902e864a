#include "engine/sql/expression/literals.h"

#include <fmt/format.h>

#include <charconv>
#include <optional>
#include <utility>
#include <vector>

#include "engine/base/guid.h"
#include "engine/base/value/date_time.h"
#include "engine/dictionary/descriptor/field_rule.h"
#include "engine/sql/expression/literal_values.h"
#include "engine/sql/expression/wrong_type.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

using enum TnxFieldType;

// -1 for another character.
int HexDigit(char16_t c) {
  const size_t digit = std::u16string_view(u"0123456789ABCDEF").find(AsciiUpper(c));
  return digit == std::u16string_view::npos ? -1 : static_cast<int>(digit);
}

std::u16string WithSingleQuotes(std::u16string doubled) {
  if (doubled.find(u'\'') == std::u16string::npos) return doubled;
  std::u16string text;
  for (size_t i = 0; i < doubled.size(); ++i) {
    text += doubled[i];
    if (doubled[i] == u'\'' && i + 1 < doubled.size() && doubled[i + 1] == u'\'') ++i;
  }
  return text;
}

// Takes so many hexadecimal digits from the start of the text, and gives their character.
std::u16string TakeCodePoint(std::u16string_view& text, size_t digits) {
  constexpr int kLastCodePoint = 0x10FFFF;
  int code = 0;
  bool valid = text.size() >= digits;
  for (const char16_t c : text.substr(0, digits)) {
    valid &= HexDigit(c) >= 0;
    code = code * 16 + HexDigit(c);
  }
  if (!valid || code == 0 || code > kLastCodePoint)
    throw EnxInternalSQLException("Syntax error in Unicode escape sequence");
  text.remove_prefix(digits);
  if (code <= 0xFFFF) return {static_cast<char16_t>(code)};
  return {static_cast<char16_t>(0xD7C0 + (code >> 10)),
          static_cast<char16_t>(0xDC00 + (code & 0x3FF))};
}

char16_t EscapeCharacter(std::u16string_view text) {
  if (text.size() != 1)
    throw EnxInternalSQLException("A Unicode escape sequence must be a single character");
  const char16_t c = text[0];
  if (c <= u' ' || c == u'"' || c == u'\'' || c == u'+' || HexDigit(c) >= 0)
    throw EnxInternalSQLException("Invalid Unicode escape character specified");
  return c;
}

Variant PointInTime(std::optional<VariantDate> read, std::string_view kind,
                    std::string_view example, std::string_view position = {}) {
  if (!read)
    RaiseStatementError(
        fmt::format("Syntax error in {} literal{}. A right one: {}", kind, position, example));
  return Variant(*read);
}

// For literals whose text may be wrong, which is found out here as well.
void CheckWrittenLiteral(TnxSqlContext& context, TnxSqlLiteral& literal, TnxFieldType expected,
                         FieldTypeSet fitting) {
  if ((FieldTypes({expected}) & fitting) == 0) RaiseWrongType(literal, expected);
  literal.GetValue(context);
}

}  // namespace

TnxFieldType TnxSqlNullLiteral::DetermineType(TnxSqlContext& context) {
  if (!context.typing) throw EnxInternalSQLException("Literal NULL cannot be used in this context");
  return nxtBoolean;
}

void TnxSqlBooleanLiteral::Print(SqlText& sql) const {
  sql << (unknown ? " UNKNOWN" : value ? " TRUE" : " FALSE");
}

void TnxSqlBooleanLiteral::Stream(RoutineStream& stream) {
  unknown = stream.Version() == 2;
  if (!unknown) stream(value);
}

TnxFieldType TnxSqlBooleanLiteral::DetermineType(TnxSqlContext& /*context*/) { return nxtBoolean; }

Variant TnxSqlBooleanLiteral::ComputeValue(TnxSqlContext& /*context*/) {
  return unknown ? Variant::Null() : Variant(value);
}

TnxFieldType TnxSqlIntegerLiteral::DetermineType(TnxSqlContext& /*context*/) {
  return value >= -INT32_MAX && value <= INT32_MAX ? nxtInt32 : nxtInt64;
}

void TnxSqlIntegerLiteral::CheckResultType(TnxSqlContext& context, TnxFieldType expected) {
  if (IsQuantityFieldType(expected) || (expected >= nxtShortString && expected <= nxtWideString))
    return;
  if (expected != nxtBoolean) RaiseWrongType(*this, expected);
  if (!NonStrictAssignment(context))
    RaiseTypeMismatch(
        fmt::format("(Boolean is not compatible with integer. Use NONSTRICTASSIGNMENT option for "
                    "query if needed{})",
                    HintToForm(nxtBoolean)));
}

void TnxSqlFloatLiteral::CheckResultType(TnxSqlContext& /*context*/, TnxFieldType expected) {
  if (!IsNumericFieldType(expected)) RaiseWrongType(*this, expected);
}

Variant TnxSqlFloatLiteral::ComputeValue(TnxSqlContext& /*context*/) {
  return Variant(ValueOfFloatLiteral(text.Text()));
}

void TnxSqlDateLiteral::CheckResultType(TnxSqlContext& context, TnxFieldType expected) {
  CheckWrittenLiteral(context, *this, expected, FieldTypes({nxtDate, nxtDateTime}));
}

Variant TnxSqlDateLiteral::ComputeValue(TnxSqlContext& /*context*/) {
  return PointInTime(nxSqlDateToDate(ToUtf16(text.Text())), "date", "DATE '2014-03-15'",
                     text.PositionText());
}

void TnxSqlTimeLiteral::CheckResultType(TnxSqlContext& context, TnxFieldType expected) {
  CheckWrittenLiteral(context, *this, expected, FieldTypes({nxtTime, nxtDateTime}));
}

Variant TnxSqlTimeLiteral::ComputeValue(TnxSqlContext& /*context*/) {
  return PointInTime(nxSqlTimeToTime(ToUtf16(text.Text())), "time",
                     "TIME '12:30:00' or TIME '12:30:00.500'");
}

void TnxSqlTimestampLiteral::CheckResultType(TnxSqlContext& context, TnxFieldType expected) {
  CheckWrittenLiteral(context, *this, expected, FieldTypes({nxtTime, nxtDateTime}));
}

Variant TnxSqlTimestampLiteral::ComputeValue(TnxSqlContext& /*context*/) {
  return PointInTime(nxSqlTimestampToDateTime(ToUtf16(text.Text())), "time stamp",
                     "TIMESTAMP '2014-03-15 12:30:00' or TIMESTAMP '2014-03-15 12:30:00.500'");
}

void TnxSqlGuidLiteral::CheckResultType(TnxSqlContext& context, TnxFieldType expected) {
  CheckWrittenLiteral(context, *this, expected, FieldTypes({nxtGuid}));
}

Variant TnxSqlGuidLiteral::ComputeValue(TnxSqlContext& /*context*/) {
  if (!nxStrToGuid(text.Text()))
    throw EConvertError(fmt::format("'{}' is not a valid GUID value", text.Text()));
  return Variant(ToUtf16(text.Text()));
}

void TnxSqlBlobLiteral::Print(SqlText& sql) const { sql << BlobLiteralText(Decode().ByteArray()); }

int32_t TnxSqlBlobLiteral::GetSize(TnxSqlContext& context) {
  return static_cast<int32_t>(GetValue(context).ByteArray().size());
}

Variant TnxSqlBlobLiteral::Decode() const {
  const std::u16string source = ToUtf16(bracketed.Empty() ? quoted.Text() : bracketed.Text());
  if (bracketed.Empty() && source.size() <= 2)
    throw EnxInternalSQLException("BLOB literal can't be empty");
  if (bracketed.Empty() && source.size() % 2 != 0)
    throw EnxInternalSQLException("BLOB literal does not have an even number of characters");

  const auto digit_at = [&](size_t i) {
    const int digit = HexDigit(source[i]);
    if (digit < 0)
      throw EnxInternalSQLException(
          fmt::format("Invalid character in BLOB literal: {}", ToUtf8(source.substr(i, 1))));
    return digit;
  };
  std::vector<std::byte> bytes;
  for (size_t i = 1; i + 2 < source.size(); i += 2) {
    const int high = digit_at(i);
    bytes.push_back(static_cast<std::byte>(high << 4 | digit_at(i + 1)));
  }
  return Variant(Bytes(bytes));
}

int32_t CharacterLiteral::GetSize(TnxSqlContext& context) {
  return static_cast<int32_t>(GetValue(context).Text().size());
}

void CharacterLiteral::CheckResultType(TnxSqlContext& /*context*/, TnxFieldType expected) {
  if (!IsCharacterOrBlobFieldType(expected)) RaiseWrongType(*this, expected, text.PositionText());
}

TnxSQLStringLiteral::TnxSQLStringLiteral(std::u16string_view value) {
  std::string doubled;
  for (const char c : ToUtf8(value)) doubled.append(c == '\'' ? 2 : 1, c);
  text.Set(doubled);
}

TnxFieldType TnxSQLStringLiteral::DetermineType(TnxSqlContext& /*context*/) {
  return national ? nxtWideString : nxtNullString;
}

Variant TnxSQLStringLiteral::ComputeValue(TnxSqlContext& /*context*/) {
  return Variant(ValueOfStringLiteral(text.Text()));
}

void TnxSqlUnicodeLiteral::Print(SqlText& sql) const {
  sql << "U&'" << text.Text() << "'";
  if (!escape.Is("\\")) (sql << " UESCAPE ").Literal(escape.Text());
}

TnxFieldType TnxSqlUnicodeLiteral::DetermineType(TnxSqlContext& /*context*/) {
  return nxtWideString;
}

Variant TnxSqlUnicodeLiteral::ComputeValue(TnxSqlContext& /*context*/) {
  const char16_t mark = EscapeCharacter(ToUtf16(escape.Text()));
  const std::u16string written = ToUtf16(text.Text());
  std::u16string_view rest = written;
  const auto take = [&](char16_t c) {
    const bool there = rest.starts_with(c);
    rest.remove_prefix(there ? 1 : 0);
    return there;
  };
  std::u16string decoded;
  while (!rest.empty()) {
    const char16_t c = rest.front();
    rest.remove_prefix(1);
    if (c != mark || take(mark)) {
      decoded += c;
    } else {
      const size_t digits = take(u'+') ? 6 : 4;
      decoded += TakeCodePoint(rest, digits);
    }
  }
  return Variant(WithSingleQuotes(std::move(decoded)));
}

std::u16string ValueOfStringLiteral(std::string_view text) {
  return WithSingleQuotes(ToUtf16(text));
}

double ValueOfFloatLiteral(std::string_view text) {
  double number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  const bool whole = error == std::errc() && end == text.data() + text.size();
  return whole ? number : Variant(ToUtf16(text)).ToDouble();  // which says what is wrong
}

std::string BlobLiteralText(Bytes bytes) {
  std::string text = "[";
  for (const std::byte byte : bytes) text += fmt::format("{:02X}", std::to_integer<int>(byte));
  return text + "]";
}

std::string DateTimeLiteralText(VariantDate date, TnxFieldType type) {
  const CivilTime time = ToCivilTime(ToTimeStamp(date));
  const std::string day = fmt::format("{:04}-{:02}-{:02}", time.year, time.month, time.day);
  const std::string clock =
      fmt::format("{:02}:{:02}:{:02}.{:03}", time.hour, time.minute, time.second, time.millisecond);
  if (type == nxtDateTime) return day + " " + clock;
  return type == nxtDate ? day : type == nxtTime ? clock : "";
}

}  // namespace nx
