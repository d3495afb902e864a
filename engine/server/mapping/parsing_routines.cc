#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>
#include <optional>
#include <string>

#include "engine/base/guid.h"
#include "engine/base/locale/text_buffer.h"
#include "engine/base/process_settings.h"
#include "engine/base/value/date_time.h"
#include "engine/base/value/decimal.h"
#include "engine/base/value/value_text.h"
#include "engine/server/mapping/routines.h"

namespace nx::mapping {
namespace {

using enum TnxFieldType;

Bytes SourceText(const FieldPair& pair, const std::byte* source) {
  return FieldText(pair.source.shape.type, {source, pair.source.shape.length});
}

// The routine around a function that reads decoded text.
template <Mapped (*kParse)(const FieldPair& pair, std::u16string_view text, std::byte* target)>
Mapped Parse(const FieldPair& pair, const std::byte* source, std::byte* target) {
  TextBuffer buffer;
  return kParse(pair, DecodeSource(pair, SourceText(pair, source), buffer), target);
}

bool Skip(std::string_view& text, std::string_view prefix) {
  if (!EqualIgnoringAsciiCase(text.substr(0, prefix.size()), prefix)) return false;
  text.remove_prefix(prefix.size());
  return true;
}

// Takes leading blanks and a sign away. True for a minus.
bool SkipSign(std::string_view& number) {
  while (Skip(number, " ")) {
  }
  return !Skip(number, "+") && Skip(number, "-");
}

Mapped ToBoolean(const FieldPair& pair, std::u16string_view text, std::byte* target) {
  const auto is_text = [word = ToUtf8(text)](const char* known) {
    return EqualIgnoringAsciiCase(word, known);
  };
  constexpr const char* kYes[] = {"1", "Y", "Yes", "T", "True"};
  constexpr const char* kNo[] = {"0", "N", "No", "F", "False"};
  const bool is_yes = std::ranges::any_of(kYes, is_text);
  StoreBoolean(target, is_yes);
  return Stored(pair, is_yes || std::ranges::any_of(kNo, is_text));
}

Mapped ToInteger(const FieldPair& pair, std::u16string_view text, std::byte* target) {
  const std::string narrow = ToUtf8(text);
  std::string_view digits = narrow;
  const bool negative = SkipSign(digits);
  const int base = Skip(digits, "$") || Skip(digits, "x") || Skip(digits, "0x") ? 16 : 10;
  uint64_t magnitude = 0;
  const auto [end, error] =
      std::from_chars(digits.data(), digits.data() + digits.size(), magnitude, base);
  if (error == std::errc::result_out_of_range) magnitude = std::numeric_limits<uint64_t>::max();

  const auto value = static_cast<long double>(magnitude);
  if (!digits.empty() && end == digits.data() + digits.size())
    return StoreReal(pair, negative ? -value : value, target);
  // Stores the digits that could be read, as the best approximation.
  StoreReal(pair, pair.target.shape.type == nxtByte ? 0 : value, target);
  return StoredNearest(pair);
}

// With a decimal point, whatever the locale.
std::optional<long double> ParseReal(std::u16string_view text) {
  const std::string narrow = ToUtf8(text);
  std::string_view digits = narrow;
  const bool negative = SkipSign(digits);
  if (digits.find_first_of(".0123456789") != 0) return std::nullopt;
  long double value = 0;
  const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), value);
  if (error != std::errc() || end != digits.data() + digits.size()) return std::nullopt;
  return negative ? -value : value;
}

Mapped ToReal(const FieldPair& pair, std::u16string_view text, std::byte* target) {
  const std::optional<long double> value = ParseReal(text);
  if (!value && !pair.best_fit) return Mapped::kLost;
  return StoreReal(pair, value.value_or(0), target);
}

// Decimals past the fourth are rounded away, which isn't a loss here.
Mapped ToMoney(const FieldPair& pair, std::u16string_view text, std::byte* target) {
  constexpr long double kMost = std::numeric_limits<int64_t>::max();
  const std::optional<long double> value = ParseReal(text);
  const long double scaled = value.value_or(0) * 10'000;
  Store<int64_t>(target, std::llrint(std::clamp(scaled, -kMost, kMost)));
  return Stored(pair, value && std::fabs(scaled) <= kMost);
}

Mapped ToFixedPoint(const FieldPair& pair, std::u16string_view text, std::byte* target) {
  const char16_t separator =
      nxLocaleFormatSettings(GetProcessSettings().regional_locale).decimal_separator;
  if (const std::optional<Decimal> value =
          nxTryStrToBcd(ToUtf8(text), static_cast<char>(separator)))
    return StoreDecimal(pair, *value, target);
  Store<int64_t>(target, 0);
  return StoredNearest(pair);
}

// A text that is no date or time becomes the first possible moment.
Mapped ToMoment(const FieldPair& pair, std::u16string_view text, std::byte* target) {
  constexpr TimeStamp kNone{1, 0};
  const TnxFieldType type = pair.target.shape.type;
  const auto parse = type == nxtDate   ? nxTryStrToDate
                     : type == nxtTime ? nxTryStrToTime
                                       : nxTryStrToDateTime;
  const std::optional<VariantDate> date = parse(text, *pair.source.format);
  const TimeStamp stamp = date ? ToTimeStamp(*date) : kNone;
  if (type == nxtDateTime) {
    Store<double>(target, 1.0 * stamp.day * kMillisecondsPerDay + stamp.milliseconds);
  } else {
    Store<int32_t>(target, type == nxtDate ? stamp.day : stamp.milliseconds);
  }
  return Stored(pair, stamp != kNone);
}

Mapped ToGuid(const FieldPair& pair, std::u16string_view text, std::byte* target) {
  const std::optional<Guid> guid = nxStrToGuid(ToUtf8(text));
  std::ranges::copy(guid.value_or(Guid()).bytes, target);
  return Stored(pair, guid.has_value());
}

Mapped ToOnlyCharacter(const FieldPair& pair, std::u16string_view text, std::byte* target) {
  const Mapped mapped = StoreText(pair, text, target);
  return text.size() <= 1 ? mapped : StoredNearest(pair);
}

Mapped CopyFirstByte(const FieldPair& pair, const std::byte* source, std::byte* target) {
  const Bytes text = SourceText(pair, source);
  const bool is_blank = pair.source.shape.decimals > 0;
  *target = text.empty() ? std::byte(is_blank ? ' ' : 0) : text.front();
  return Stored(pair, text.size() <= 1);
}

Mapped CopyTextBytes(const FieldPair& pair, const std::byte* source, std::byte* target) {
  const Bytes text = SourceText(pair, source);
  const size_t size = std::min<size_t>(text.size(), pair.target.shape.length);
  std::copy_n(text.data(), size, target);
  return Stored(pair, size == text.size());
}

}  // namespace

Routine ChooseForParsing(const FieldPair& pair) {
  switch (pair.target.shape.type) {
    case nxtBoolean:
      return Parse<ToBoolean>;
    case nxtChar:
      return IsWide(pair.source.shape.type) || PagesDiffer(pair) ? Parse<ToOnlyCharacter>
                                                                 : CopyFirstByte;
    case nxtWideChar:
      return Parse<ToOnlyCharacter>;
    case nxtSingle:
    case nxtDouble:
    case nxtExtended:
      return Parse<ToReal>;
    case nxtCurrency:
      return Parse<ToMoney>;
    case nxtBCD:
      return Parse<ToFixedPoint>;
    case nxtDate:
    case nxtTime:
    case nxtDateTime:
      return Parse<ToMoment>;
    case nxtGuid:
      return Parse<ToGuid>;
    case nxtByteArray:
      return CopyTextBytes;
    default:
      return Parse<ToInteger>;
  }
}

}  // namespace nx::mapping
