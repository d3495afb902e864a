#include "engine/sql/expression/cast.h"

#include <fmt/format.h>

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <utility>

#include "engine/base/value/date_time.h"
#include "engine/base/value/decimal.h"
#include "engine/dictionary/descriptor/locale_descriptor.h"
#include "engine/sql/expression/builtin_functions.h"
#include "engine/sql/value/arithmetic.h"
#include "engine/sql/value/interval.h"
#include "engine/sql/value/padded_text.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

using enum TnxFieldType;
using Kind = Variant::Kind;

constexpr int32_t kVersionedForm = 0x7FFFFFFF;

template <typename Integer>
Integer InRange(int64_t number, std::string_view type) {
  if (!std::in_range<Integer>(number))
    throw EnxInternalSQLException(
        fmt::format("Range error while casting: {} value out of range:{}", type, number));
  return static_cast<Integer>(number);
}

// "DATE'2024-03-05'", "TIME'10:20:30'" or both as a TIMESTAMP.
std::u16string TextOfDate(VariantDate date) {
  const TnxFieldType type = DateOf(date).days == 0 ? nxtTime
                            : DateOf(date) == date ? nxtDate
                                                   : nxtDateTime;
  std::u16string text = TextOfValue(Variant(date), type);
  if (type != nxtDate) text.resize(text.size() - std::u16string_view(u".000").size());
  return ToUtf16(nxFieldTypeSqlName(type)) + u"'" + text + u"'";
}

// Converts one value, which isn't NULL, into the target's type.
class Conversion {
 public:
  Conversion(const TnxSqlsfCast& cast, const Variant& value)
      : target_(cast.target), position_(cast.position), value_(value), kind_(value.GetKind()) {}

  [[nodiscard]] Variant Result(TnxSqlContext& context, TnxFieldType source) const {
    try {
      return Convert(context, source);
    } catch (const EConvertError& error) {
      RaiseInvalid(fmt::format(": {}", error.what()));
    }
  }

 private:
  [[nodiscard]] Variant Convert(TnxSqlContext& context, TnxFieldType source) const {
    const TnxFieldType type = target_.type;
    if (IsBinaryBlobFieldType(type) && IsBinaryBlobFieldType(source)) return value_;
    if (kind_ >= Kind::kBytes) RaiseInvalid();
    if (type == nxtBoolean) return Variant(ToBoolean());
    if (IsIntegerFieldType(type)) return ToInteger();
    if (IsFloatFieldType(type)) return ToFloat();
    if (IsNumericFieldType(type)) return Variant(ToAmount());
    if (IsDateTimeFieldType(type))
      return Variant(IsText(value_) ? ReadDate() : ToDate(context, source));
    if (IsCharacterFieldType(type)) return Variant(ToText(source));
    if (type != nxtGuid || !IsText(value_)) RaiseInvalid();
    return value_;
  }

  [[noreturn]] void RaiseInvalid(std::string_view detail = {}) const {
    RaiseStatementError(fmt::format("Invalid cast{}{}", position_.Text(), detail));
  }

  [[nodiscard]] bool ToBoolean() const {
    if (kind_ == Kind::kDate) RaiseInvalid();
    if (IsText(value_)) {
      const std::string text = ToUtf8(value_.ToText());
      if (!EqualIgnoringAsciiCase(text, "TRUE") && !EqualIgnoringAsciiCase(text, "FALSE"))
        RaiseInvalid(fmt::format(": \"{}\" is neither TRUE nor FALSE", text));
    }
    return value_.ToBoolean();
  }

  [[nodiscard]] Variant ToInteger() const {
    const int64_t number = WholeNumber(value_);
    switch (target_.type) {
      case nxtByte:
        return Variant(InRange<uint8_t>(number, "byte"));
      case nxtWord16:
        return Variant(InRange<uint16_t>(number, "word"));
      case nxtInt8:
        return Variant(InRange<int8_t>(number, "shortint"));
      case nxtInt16:
        return Variant(InRange<int16_t>(number, "smallint"));
      case nxtInt32:
        return Variant(InRange<int32_t>(number, "integer"));
      case nxtInt64:
        return Variant(number);
      default:
        return Variant(static_cast<double>(InRange<uint32_t>(number, "dword")));
    }
  }

  [[nodiscard]] Variant ToFloat() const {
    const double number = value_.ToDouble();
    if (target_.type != nxtSingle) return Variant(number);
    if (std::fabs(number) > FLT_MAX) RaiseNumberOutOfRange();
    return Variant(static_cast<float>(number));
  }

  // Rounded to four places; those beyond the target's are then dropped.
  [[nodiscard]] Currency ToAmount() const {
    if (target_.decimals >= target_.units)
      throw EnxInternalSQLException("DECIMAL precision must be greater than scale");
    return AmountOf(value_, target_.units, target_.decimals);
  }

  [[nodiscard]] VariantDate ReadDate() const {
    const std::u16string text = value_.ToText();
    const auto [date, name] = target_.type == nxtDate ? std::pair(nxSqlDateToDate(text), +"date")
                              : target_.type == nxtTime
                                  ? std::pair(nxSqlTimeToTime(text), +"time")
                                  : std::pair(nxSqlTimestampToDateTime(text), +"timestamp");
    if (!date)
      RaiseStatementError(
          fmt::format("Cast error: The string \"{}\" does not represent a valid SQL {}{}{}",
                      ToUtf8(text), name, position_.Text(),
                      target_.type == nxtDate ? "" : ". A fraction of a second has three digits"));
    return *date;
  }

  [[nodiscard]] VariantDate ToDate(TnxSqlContext& context, TnxFieldType source) const {
    const bool day_number = IsInteger(value_) && target_.type != nxtTime;
    if (!day_number && kind_ != Kind::kDouble && kind_ != Kind::kDate) RaiseInvalid();
    const VariantDate date = value_.ToDate();
    if (target_.type == nxtDate) return DateOf(date);
    if (target_.type == nxtTime) return TimeOf(date);
    if (DateOf(date).days != 0 || source == nxtDate || kind_ != Kind::kDate) return date;
    return IncDateTime(DateOf(context.StatementTime()), {.milliseconds = LinearMilliseconds(date)});
  }

  [[nodiscard]] std::u16string ToText(TnxFieldType source) const {
    const auto size = static_cast<size_t>(target_.units);  // 0 for a CLOB, which has no limit
    std::u16string text = FullText(source);
    if (size > 0 && text.size() > size && !IsText(value_)) RaiseInvalid(" string data truncation");
    const bool padded = target_.type == nxtNullString && target_.decimals > 0;
    if (padded && target_.units > kLongestPaddedText) RaiseInvalid(" fixed length too large");
    if (size > 0 && (text.size() > size || padded)) text.resize(size, u' ');
    return text;
  }

  [[nodiscard]] std::u16string FullText(TnxFieldType source) const {
    if (kind_ == Kind::kBoolean) return value_.Get<bool>() ? u"TRUE" : u"FALSE";
    if (kind_ == Kind::kDate) return TextOfDate(value_.Get<VariantDate>());
    if (IsDecimalFieldType(source) || kind_ == Kind::kCurrency || kind_ == Kind::kSingle)
      return Variant(value_.ToDouble()).ToText();
    return value_.ToText();
  }

  const SqlDataType& target_;
  TextPosition position_;
  const Variant& value_;
  Kind kind_;
};

}  // namespace

TnxSqlsfCast::TnxSqlsfCast() = default;
TnxSqlsfCast::~TnxSqlsfCast() = default;

NodeMembers TnxSqlsfCast::Members() {
  return {target.type,           target.decimals,           value,
          target.units,          target.character_set.name, target.character_set.code_page,
          target.collation.name, target.collation.locale,   target.collation.flags};
}

void TnxSqlsfCast::Print(SqlText& sql) const {
  sql << " CAST(" << value << (value ? "" : "NULL") << " AS ";
  target.Print(sql);
  sql << " )";
}

void TnxSqlsfCast::Stream(RoutineStream& stream) {
  int32_t first = kVersionedForm;
  stream(first);
  if (first == kVersionedForm) {
    int32_t version = 1;
    stream(version, target.type);
  } else {
    RoutineStream::CheckRange(first, 0, kFieldTypeCount - 1);
    target.type = static_cast<TnxFieldType>(first);
  }
  stream(target.decimals, value, target.units);
  RoutineStream::CheckRange(std::min(target.decimals, target.units), 0, INT32_MAX);
  if (first != kVersionedForm) return;

  SqlCollation& collation = target.collation;
  stream.Wide(target.character_set.name);
  stream(target.character_set.code_page);
  stream.Wide(collation.name);
  bool has_flags{collation.flags};
  stream(collation.locale, has_flags);
  if (!has_flags) return;
  if (stream.Loading()) collation.flags = std::make_unique<TnxSqlCompareFlags>();
  collation.flags->Stream(stream);
}

const TnxLocaleDescriptor* TnxSqlsfCast::GetLocale(TnxSqlContext& context) {
  if (target.collation.GetLocale() == 0 && target.character_set.GetCodePage() == 0)
    return value ? value->GetLocale(context) : nullptr;
  if (!locale_) locale_ = MakeLocaleDescriptor(target.collation, target.character_set);
  return locale_.get();
}

TnxFieldType TnxSqlsfCast::DetermineType(TnxSqlContext& context) {
  if (value) value->GetType(context);
  return target.type;
}

Variant TnxSqlsfCast::ComputeValue(TnxSqlContext& context) {
  if (!value) return Variant::Null();
  const TnxFieldType source = value->GetType(context);
  const Variant given = value->GetValue(context);
  return given.IsEmptyOrNull() ? Variant::Null() : Conversion(*this, given).Result(context, source);
}

Steadiness TnxSqlsfCast::DetermineSteadiness(TnxSqlContext& context) {
  const Steadiness steadiness = SteadinessOfChildren(context, *this);
  const bool takes_today =
      value && target.type == nxtDateTime && value->GetType(context) == nxtTime;
  return takes_today ? std::max(steadiness, Steadiness::kRun) : steadiness;
}

}  // namespace nx
