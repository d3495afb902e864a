#include "engine/sql/expression/interval_literal.h"

#include <fmt/format.h>

#include <array>
#include <string>

#include "engine/base/value/date_time.h"
#include "engine/sql/expression/wrong_type.h"
#include "engine/sql/value/arithmetic.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

struct FieldFacts {
  std::string_view name;
  Interval unit;
  // What ends the field's digits where another field follows, and the message without it.
  char16_t separator = 0;
  std::string_view expected = {};
};

constexpr std::array<FieldFacts, 7> kFields = {{
    {"Unspec", {}},
    {"YEAR", {12, 0}, u'-', ": \"-\" expected"},
    {"MONTH", {1, 0}},
    {"DAY", {0, kMillisecondsPerDay}, u' ', ": \" \" expected."},
    {"HOUR", {0, 3'600'000}, u':', ": \":\" expected."},
    {"MINUTE", {0, 60'000}, u':', ": \":\" expected."},
    {"SECOND", {0, 1'000}},
}};

[[noreturn]] void RaiseSyntaxError(std::string_view detail = {}) {
  RaiseStatementError(fmt::format("Syntax error in interval literal{}", detail));
}

// Skips whatever is no digit.
int64_t NumberIn(std::u16string_view text) {
  int64_t number = 0;
  for (const char16_t c : text) {
    if (c >= u'0' && c <= u'9') number = number * 10 + (c - u'0');
    if (number > INT32_MAX) RaiseNumberOutOfRange();
  }
  return number;
}

// An interval counts either months or time.
bool IsRangeOfFields(DateTimeField first, DateTimeField last) {
  if (first == DateTimeField::kNone) return false;
  return last == DateTimeField::kNone ||
         (first < last && (first >= DateTimeField::kDay || last == DateTimeField::kMonth));
}

}  // namespace

std::string_view DateTimeFieldName(DateTimeField field) {
  return kFields[static_cast<size_t>(field)].name;
}

void TnxSqlIntervalLiteral::Print(SqlText& sql) const {
  sql << " INTERVAL " << (negative ? "- " : "") << text.Text();
  if (parameter) {
    // Its value, if it has one, as a text: a number can't stand here.
    const std::string value = parameter->GetSqlText();
    const bool as_it_is = value.starts_with('\'') || value.starts_with(" ?");
    as_it_is ? sql << value : sql.Literal(value);
  }
  sql << " " << DateTimeFieldName(first);
  if (last != DateTimeField::kNone) sql << " TO " << DateTimeFieldName(last);
}

void TnxSqlIntervalLiteral::Stream(RoutineStream& stream) {
  if (parameter) parameter->Stream(stream);
  TnxSqlLiteral::Stream(stream);
}

void TnxSqlIntervalLiteral::CheckResultType(TnxSqlContext& context, TnxFieldType expected) {
  if (!IsDateTimeFieldType(expected)) RaiseWrongType(*this, expected);
  GetInterval(context);
}

Variant TnxSqlIntervalLiteral::ComputeValue(TnxSqlContext& context) {
  return parameter && parameter->IsNull(context) ? Variant::Null() : Variant(u"");
}

Interval TnxSqlIntervalLiteral::GetInterval(TnxSqlContext& context) {
  if (interval_run_ != context.Run()) {
    const std::u16string written =
        parameter ? parameter->GetValue(context).ToText() : ToUtf16(text.Text());
    std::u16string_view digits = written;
    if (digits.starts_with(u'\'')) digits = digits.substr(1, digits.size() - 2);
    const bool minus = digits.starts_with(u'-');
    if (minus) digits.remove_prefix(1);
    if (!GetValue(context).IsNull()) interval_ = negative != minus ? -Parse(digits) : Parse(digits);
    interval_run_ = context.Run();
  }
  return interval_;
}

Interval TnxSqlIntervalLiteral::Parse(std::u16string_view digits) const {
  constexpr size_t kNowhere = std::u16string_view::npos;
  if (const size_t wrong = digits.find_first_not_of(u" -.:0123456789"); wrong != kNowhere)
    throw EnxInternalSQLException(fmt::format("Invalid character in interval literal{}:{}",
                                              text.PositionText(),
                                              ToUtf8(digits.substr(wrong, 1))));
  if (!IsRangeOfFields(first, last)) RaiseSyntaxError();
  if (std::max(first, last) != DateTimeField::kSecond && digits.find(u'.') != kNowhere)
    RaiseSyntaxError(": only seconds have a fraction.");
  if (first == DateTimeField::kSecond && digits.find(u':') != kNowhere)
    RaiseSyntaxError("Use \".\" to specify milliseconds.");

  Interval interval;
  const auto take = [&](const FieldFacts& field, size_t end) {
    const int64_t number = NumberIn(digits.substr(0, end));
    interval.months += number * field.unit.months;
    interval.milliseconds += number * field.unit.milliseconds;
    digits.remove_prefix(end == kNowhere ? digits.size() : end + 1);
  };
  const DateTimeField final = std::max(first, last);
  for (auto i = static_cast<size_t>(first); i < static_cast<size_t>(final); ++i) {
    const size_t end = digits.find(kFields[i].separator);
    if (end == kNowhere) RaiseSyntaxError(kFields[i].expected);
    take(kFields[i], end);
  }
  take(kFields[static_cast<size_t>(final)],
       final == DateTimeField::kSecond ? digits.find(u'.') : kNowhere);
  // What follows the point counts milliseconds, and is no fraction: '1.5' is 1005 of them.
  interval.milliseconds += NumberIn(digits) % 1000;
  return interval;
}

}  // namespace nx
