/*
 * Turns values into text, and text back into numbers and dates. Numbers are first written with a
 * point, which Localized replaces with the separator of the settings; dates are expanded by
 * Formatted from a format string. For reading, a Scanner passes from ScanDate to ScanTime, which
 * take parts off its front into one CivilTime, and Finish accepts them if no text is left and they
 * make a real moment. Text that can't be read gives nullopt, while writing an array or object
 * throws.
 */
#include "engine/base/value/value_text.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdlib>

#include "engine/base/locale/code_page.h"
#include "engine/base/process_settings.h"
#include "engine/base/value/date_time.h"
#include "engine/base/value/decimal.h"

namespace nx {
namespace {

// A double keeps any decimal of up to 15 significant digits, so 0.1 comes out as 0.1 without the
// noise of its binary form.
constexpr int kDoubleDigits = 15;
constexpr int kSingleDigits = 7;

// A two-digit year is the one nearest to now that isn't more than so many years past.
constexpr int kYearsBack = 50;

bool IsDigit(char16_t c) { return c >= u'0' && c <= u'9'; }

std::u16string Localized(const std::string& number, const FormatSettings& settings) {
  std::u16string text(number.begin(), number.end());
  std::ranges::replace(text, u'.', settings.decimal_separator);
  return text;
}

// The exponent is read after rounding: 999999999999999.9 with 15 digits becomes
// 1.00000000000000e+15, and since 15 isn't below 15 the result is "1E15" rather than plain
// notation.
std::string GeneralForm(double value, int digits) {
  // These have no exponent in fmt's output, so the search for 'e' below would find nothing.
  if (std::isnan(value)) return "NAN";
  if (std::isinf(value)) return value < 0 ? "-INF" : "INF";
  std::string text = fmt::format("{:.{}e}", value, digits - 1);
  const size_t mark = text.find('e');
  const int exponent = std::atoi(text.c_str() + mark + 1);
  if (exponent >= -5 && exponent < digits) return nxPlainNotation(text);
  // Cuts the exponent, the zeros before it and a bare point: "1.50000000000000e+20" leaves "1.5".
  // Zero has exponent 0 and has already returned, so some nonzero digit stops the search.
  text.resize(text.find_last_not_of("0.", mark - 1) + 1);
  return text + fmt::format("E{}", exponent);
}

std::u16string Formatted(VariantDate date, std::u16string_view format,
                         const FormatSettings& settings) {
  const CivilTime time = ToCivilTime(ToTimeStamp(date));
  std::u16string text;
  const auto append = [&](int number, size_t width) {
    const std::string digits = fmt::format("{:0{}}", number, width);
    text.append(digits.begin(), digits.end());
  };
  while (!format.empty()) {
    const char16_t letter = format.front();
    const size_t width = std::min(format.find_first_not_of(letter), format.size());
    format.remove_prefix(width);
    switch (letter) {
      case u'd':
        append(time.day, width);
        break;
      case u'M':
        append(time.month, width);
        break;
      case u'y':
        append(width > 2 ? time.year : time.year % 100, width);
        break;
      case u'H':
        append(time.hour, width);
        break;
      case u'h':
        // Maps 0 to 12, 12 to 12 and 13 to 1.
        append((time.hour + 11) % 12 + 1, width);
        break;
      case u'm':
        append(time.minute, width);
        break;
      case u's':
        append(time.second, width);
        break;
      case u't':
        text += time.hour < 12 ? settings.am_text : settings.pm_text;
        break;
      // Separators are copied from the format itself; date_separator and time_separator play no
      // part here.
      default:
        text.append(width, letter);
    }
  }
  return text;
}

// Takes a text apart from its front. Blanks before each part are skipped.
class Scanner {
 public:
  // Keeps a view, so the text must outlive the scanner.
  explicit Scanner(std::u16string_view text) : rest_(text) { SkipBlanks(); }

  [[nodiscard]] bool AtEnd() const { return rest_.empty(); }

  // Nothing when no digit comes next.
  struct Number {
    int value;
    // Tells "07" from "2007" in a year and ".05" from ".5" in a fraction.
    size_t digits;
  };
  std::optional<Number> TakeNumber() {
    // Takes nine digits at most, since 999999999 still fits an int. The rest of a longer run stays
    // for the next step.
    const size_t digits = std::min(
        static_cast<size_t>(std::ranges::find_if_not(rest_, IsDigit) - rest_.begin()), size_t{9});
    if (digits == 0) return std::nullopt;
    const Number number{nxDigitsValue(rest_, 1, digits), digits};
    Skip(digits);
    return number;
  }

  bool Take(char16_t separator) {
    if (rest_.empty() || rest_.front() != separator) return false;
    Skip(1);
    return true;
  }

  bool TakeWord(std::u16string_view word) {
    const auto same = [](char16_t a, char16_t b) { return AsciiUpper(a) == AsciiUpper(b); };
    // An empty word would match anywhere, and settings without an am_text would turn every time
    // into a morning one.
    if (word.empty() || !std::ranges::equal(rest_.substr(0, word.size()), word, same)) return false;
    Skip(word.size());
    return true;
  }

 private:
  void Skip(size_t count) {
    rest_.remove_prefix(count);
    SkipBlanks();
  }
  void SkipBlanks() {
    while (!rest_.empty() && rest_.front() == u' ') rest_.remove_prefix(1);
  }

  std::u16string_view rest_;
};

// With 2024 as the current year the window runs from 1974 to 2073: 99 gives 1999, while 07 first
// gives 1907, which lies below 1974, and so becomes 2007. Three or more digits are taken as they
// stand.
int FullYear(const Scanner::Number& year, int current_year) {
  if (year.digits > 2) return year.value;
  const int first = current_year - kYearsBack;
  const int result = first / 100 * 100 + year.value;
  return result < first ? result + 100 : result;
}

// Needs two numbers; a second separator may end the date without a year, as in "5.3.". Ranges are
// left to Finish. After a failure the scanner may have moved on, so a caller that wants to try
// something else must start from the text again.
bool ScanDate(Scanner& scanner, const FormatSettings& settings, CivilTime& time) {
  const auto first = scanner.TakeNumber();
  if (!first || !scanner.Take(settings.date_separator)) return false;
  const auto second = scanner.TakeNumber();
  if (!second) return false;
  std::optional<Scanner::Number> third;
  if (scanner.Take(settings.date_separator)) third = scanner.TakeNumber();

  const int current_year = ToCivilTime(ToTimeStamp(Now())).year;
  time.year = current_year;
  const size_t order = settings.short_date_format.find_first_of(u"dMy");
  const char16_t leading = order == std::u16string::npos ? u'M' : settings.short_date_format[order];
  // The first of d, M and y in the format sets the order. Without a third number, a format that
  // starts with the year is read as month and day.
  if (leading == u'y' && third) {
    time.year = FullYear(*first, current_year);
    time.month = second->value;
    time.day = third->value;
  } else {
    time.month = leading == u'd' ? second->value : first->value;
    time.day = leading == u'd' ? first->value : second->value;
    if (third) time.year = FullYear(*third, current_year);
  }
  return true;
}

bool ScanTime(Scanner& scanner, const FormatSettings& settings, CivilTime& time) {
  const auto hour = scanner.TakeNumber();
  if (!hour) return false;
  time.hour = hour->value;
  for (int* part : {&time.minute, &time.second}) {
    if (!scanner.Take(settings.time_separator)) break;
    const auto number = scanner.TakeNumber();
    if (!number) return false;
    *part = number->value;
  }
  if (scanner.Take(settings.decimal_separator)) {
    const auto fraction = scanner.TakeNumber();
    if (!fraction || fraction->digits > 3) return false;
    time.millisecond = fraction->value;
    // Scales to milliseconds: ".5" is 5 with one digit and becomes 500, ".05" becomes 50.
    for (size_t digits = fraction->digits; digits < 3; ++digits) time.millisecond *= 10;
  }
  const bool morning = scanner.TakeWord(settings.am_text) || scanner.TakeWord(u"AM");
  const bool afternoon =
      !morning && (scanner.TakeWord(settings.pm_text) || scanner.TakeWord(u"PM"));
  if (morning || afternoon) {
    if (time.hour < 1 || time.hour > 12) return false;
    // 12 counts as 0 before the half day is added: 12 AM is 0, 12 PM is 12 and 1 PM is 13.
    time.hour = time.hour % 12 + (afternoon ? 12 : 0);
  }
  return true;
}

// Leftover text refuses "3/5/2024 x", and the conversion refuses days that don't exist, such as
// 2/30/2024.
std::optional<VariantDate> Finish(const Scanner& scanner, const CivilTime& time) {
  const std::optional<TimeStamp> stamp = ToTimeStamp(time);
  if (!scanner.AtEnd() || !stamp) return std::nullopt;
  return ToVariantDate(*stamp);
}

}  // namespace

std::u16string nxFloatToStr(double value, const FormatSettings& settings) {
  return Localized(GeneralForm(value, kDoubleDigits), settings);
}

std::u16string nxDateToStr(VariantDate date, const FormatSettings& settings) {
  return Formatted(date, settings.short_date_format, settings);
}

std::u16string nxTimeToStr(VariantDate date, const FormatSettings& settings) {
  return Formatted(date, settings.long_time_format, settings);
}

std::u16string nxDateTimeToStr(VariantDate date, const FormatSettings& settings) {
  std::u16string text = nxDateToStr(date, settings);
  if (ToTimeStamp(date).milliseconds != 0) text += u' ' + nxTimeToStr(date, settings);
  return text;
}

std::u16string nxVariantToStr(const Variant& value, const FormatSettings& settings) {
  using Kind = Variant::Kind;
  switch (value.GetKind()) {
    case Kind::kEmpty:
    case Kind::kNull:
      return {};
    case Kind::kBoolean:
      return value.Get<bool>() ? u"True" : u"False";
    case Kind::kInt8:
    case Kind::kInt16:
    case Kind::kInt32:
    case Kind::kInt64:
    case Kind::kUInt8:
    case Kind::kUInt16:
    case Kind::kUInt32:
      return ToUtf16(std::to_string(value.Get<int64_t>()));
    case Kind::kUInt64:
      return ToUtf16(std::to_string(value.Get<uint64_t>()));
    case Kind::kSingle:
      // Widened to a double and shown with 15 digits, the float 0.1 would read 0.100000001490116.
      return Localized(GeneralForm(value.Get<float>(), kSingleDigits), settings);
    case Kind::kDouble:
      return nxFloatToStr(value.Get<double>(), settings);
    case Kind::kCurrency:
      // Goes through a decimal, because a double can't hold all 19 digits of the largest amounts.
      return Localized(nxBcdToStr(nxCurrToBcd(value.Get<Currency>())), settings);
    case Kind::kDate:
      return nxDateTimeToStr(value.Get<VariantDate>(), settings);
    case Kind::kText:
      return std::u16string(value.Text());
    case Kind::kAnsiText:
      return CodePage::For(0).Decode(value.Ansi().Content());
    case Kind::kDecimal:
      return Localized(nxBcdToStr(value.DecimalValue()), settings);
    case Kind::kBytes:
      return CodePage::For(0).Decode(value.ByteArray());
    case Kind::kArray:
    case Kind::kObject:
      break;
  }
  throw EConvertError("An array or object has no text form");
}

std::string nxVariantToMessage(const Variant& value) {
  if (value.IsNull()) return "NULL";
  if (value.IsEmpty()) return "EMPTY";
  try {
    const std::string text = ToUtf8(value.ToText());
    if (value.GetKind() != Variant::Kind::kText && value.GetKind() != Variant::Kind::kAnsiText)
      return text;
    std::string quoted = "'";
    for (const char c : text) quoted.append(c == '\'' ? 2 : 1, c);
    return quoted + '\'';
  } catch (const std::exception& e) {
    return fmt::format("[Error: {}]", e.what());
  }
}

std::string nxFormatThousands(int64_t value) {
  const LocaleId region = GetProcessSettings().regional_locale;
  const char16_t separator = nxLocaleFormatSettings(region).thousand_separator;
  std::string text = std::to_string(value);
  // The lowest index for a separator, behind the minus and the first digit: "-999" starts at index
  // 1 and gets none, while "-1000" starts at 2 and becomes "-1,000".
  const ptrdiff_t first = value < 0 ? 2 : 1;
  for (ptrdiff_t i = std::ssize(text) - 3; i >= first; i -= 3)
    text.insert(static_cast<size_t>(i), ToUtf8({&separator, 1}));
  return text;
}

std::optional<double> nxTryStrToFloat(std::u16string_view text, const FormatSettings& settings) {
  std::string number;
  for (const char16_t c : text) {
    // A point is refused where the settings ask for a comma, and so are thousand separators. The
    // filter also keeps out "nan" and "inf", which from_chars would accept.
    if (c == settings.decimal_separator) {
      number += '.';
    } else if (IsDigit(c) || c == u'-' || c == u'+' || c == u'e' || c == u'E' || c == u' ') {
      number += static_cast<char>(c);
    } else {
      return std::nullopt;
    }
  }
  std::string_view digits = Trim(number);
  // from_chars takes no plus sign. In "+-1" it is left on, so that the text is refused instead of
  // being read as -1.
  if (digits.starts_with('+') && !digits.starts_with("+-")) digits.remove_prefix(1);
  double value;
  const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), value);
  if (error != std::errc() || end != digits.data() + digits.size()) return std::nullopt;
  return value;
}

std::optional<VariantDate> nxTryStrToDate(std::u16string_view text,
                                          const FormatSettings& settings) {
  Scanner scanner(text);
  CivilTime time;
  if (!ScanDate(scanner, settings, time)) return std::nullopt;
  return Finish(scanner, time);
}

std::optional<VariantDate> nxTryStrToTime(std::u16string_view text,
                                          const FormatSettings& settings) {
  Scanner scanner(text);
  // A time alone falls on the day that counts as zero, so "12:30 am" gives 30/1440.
  CivilTime time = ToCivilTime({kVariantDateStart, 0});
  if (!ScanTime(scanner, settings, time)) return std::nullopt;
  return Finish(scanner, time);
}

std::optional<VariantDate> nxTryStrToDateTime(std::u16string_view text,
                                              const FormatSettings& settings) {
  Scanner scanner(text);
  CivilTime time;
  // Starts over from the text, because ScanDate has already taken the 12 of "12:30" as its first
  // number.
  if (!ScanDate(scanner, settings, time)) return nxTryStrToTime(text, settings);
  if (!scanner.AtEnd() && !ScanTime(scanner, settings, time)) return std::nullopt;
  return Finish(scanner, time);
}

}  // namespace nx
