#pragma once

#include <fmt/format.h>

#include <chrono>
#include <cmath>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/base/value/field_types.h"
#include "engine/base/value/variant.h"

// The rules of SQL for values, written down plainly for tests to hold the engine against.
//
// Values are NULL, truths, 64-bit integers, money, doubles and texts. A point in time is an
// integer: the milliseconds since 1970, or since midnight.

namespace nx::plain {

using enum TnxFieldType;
using Kind = Variant::Kind;
__extension__ using Wide = __int128;

using Row = std::vector<Variant>;
struct Refused {};

inline const Variant kNull = Variant::Null();

inline Variant Int(int64_t number) { return Variant(number); }
inline bool Is(const Variant& value, bool truth) { return value == Variant(truth); }
inline bool IsMoney(const Variant& value) { return value.GetKind() == Kind::kCurrency; }
inline bool IsDouble(const Variant& value) { return value.GetKind() == Kind::kDouble; }

// Of an integer or money, in ten-thousandths.
inline Wide Scaled(const Variant& value) {
  return IsMoney(value) ? value.Get<Currency>().scaled : Wide{value.Get<int64_t>()} * 10'000;
}

inline int64_t Fitting(Wide number) {
  if (number < INT64_MIN || number > INT64_MAX) throw Refused();
  return static_cast<int64_t>(number);
}

inline Wide RoundedToEven(Wide scaled) {
  const Wide size = scaled < 0 ? -scaled : scaled;
  const Wide rounded = (size + 4'999 + size / 10'000 % 2) / 10'000;
  return scaled < 0 ? -rounded : rounded;
}

// `whole`: both operands have the type of an integer, whatever their values are.
inline Variant Calculated(char sign, const Variant& a, const Variant& b, bool whole = true) {
  const bool money = IsMoney(a) || IsMoney(b);
  if (sign == '/' && b.ToDouble() == 0) throw Refused();
  const auto apply = [sign](auto x, auto y) {
    return sign == '+' ? x + y : sign == '-' ? x - y : sign == '*' ? x * y : x / y;
  };
  if (IsDouble(a) || IsDouble(b) || (sign == '/' && (money || !whole))) {
    const double result = money && !IsDouble(a) && !IsDouble(b)
                              ? static_cast<double>(Scaled(a)) / static_cast<double>(Scaled(b))
                              : apply(a.ToDouble(), b.ToDouble());
    if (!std::isfinite(result)) throw Refused();
    return Variant(result);
  }
  if (!money) return Int(Fitting(apply(Wide{a.Get<int64_t>()}, Wide{b.Get<int64_t>()})));
  if (sign != '*') return Variant(Currency{Fitting(apply(Scaled(a), Scaled(b)))});
  if (std::fabs(a.ToDouble() * b.ToDouble()) > 1e20) throw Refused();
  return Variant(Currency{Fitting(RoundedToEven(Scaled(a) * Scaled(b)))});
}

// Towards zero.
inline Variant Cut(const Variant& number) {
  if (!IsDouble(number)) return Int(Fitting(Scaled(number) / 10'000));
  if (std::fabs(number.ToDouble()) > 1e20) throw Refused();
  return Int(Fitting(static_cast<Wide>(number.ToDouble())));
}

inline double InIntegerRange(const Variant& number) {
  if (number.ToDouble() < INT32_MIN || number.ToDouble() > INT32_MAX) throw Refused();
  return number.ToDouble();
}

template <typename T>
int Order(const T& a, const T& b) {
  return a < b ? -1 : b < a ? 1 : 0;
}

inline int OrderOfNumbers(const Variant& a, const Variant& b) {
  if (!IsDouble(a) && !IsDouble(b)) return Order(Scaled(a), Scaled(b));
  const auto nearest = [](const Variant& value) {
    return IsDouble(value) ? value.Get<double>() : std::stod(fmt::format("{}e-4", Scaled(value)));
  };
  return Order(nearest(a), nearest(b));
}

inline std::u16string Text(const Variant& value, bool trim = false) {
  std::u16string text = value.ToText();
  while (trim && text.ends_with(u' ')) text.pop_back();
  return text;
}

// First the places of its letters in the Czech alphabet, where "ch" is one; then their cases.
inline std::pair<std::string, std::string> CzechKey(std::u16string_view text) {
  constexpr std::u16string_view kAlphabet = u" acčh#žΩ";
  std::pair<std::string, std::string> key;
  for (size_t i = 0; i < text.size(); ++i) {
    const char16_t letter = text.substr(i).starts_with(u"ch") ? (++i, u'#') : text[i];
    key.first += static_cast<char>(kAlphabet.find(letter == u'A' ? u'a' : letter));
    key.second += letter == u'A' ? '1' : '0';
  }
  return key;
}

// How two texts are compared.
struct Rules {
  bool trim_a;
  bool trim_b;
  bool czech;
};

inline int OrderOfTexts(const Variant& a, const Variant& b, Rules rules) {
  const std::u16string x = Text(a, rules.trim_a);
  const std::u16string y = Text(b, rules.trim_b);
  return rules.czech ? Order(CzechKey(x), CzechKey(y)) : Order(x, y);
}

inline bool Holds(std::string_view sign, const Variant& a, const Variant& b, Rules rules) {
  int order = a.GetKind() == Kind::kText ? OrderOfTexts(a, b, rules) : OrderOfNumbers(a, b);
  const bool tolerant = (sign == "=" || sign == "<>") && IsDouble(a) && IsDouble(b);
  if (tolerant && std::fabs(a.ToDouble() - b.ToDouble()) < 1e-10) order = 0;
  return sign.find("<=>"[order + 1]) != std::string_view::npos;
}

inline bool Like(std::u16string_view text, std::u16string_view pattern) {
  if (pattern.empty()) return text.empty();
  if (pattern[0] == u'%')
    return Like(text, pattern.substr(1)) || (!text.empty() && Like(text.substr(1), pattern));
  return !text.empty() && (pattern[0] == u'_' || pattern[0] == text[0]) &&
         Like(text.substr(1), pattern.substr(1));
}

inline constexpr int64_t kDay = 86'400'000;

inline std::chrono::year_month_day DayOf(int64_t moment) {
  return std::chrono::sys_days(
      std::chrono::floor<std::chrono::days>(std::chrono::milliseconds(moment)));
}
inline int64_t ClockOf(int64_t moment) { return (moment % kDay + kDay) % kDay; }

inline int64_t Moment(std::chrono::year_month_day day, int64_t clock = 0) {
  return std::chrono::sys_days(day).time_since_epoch().count() * kDay + clock;
}

inline int64_t Moved(int64_t moment, int months, int64_t milliseconds) {
  const auto day = DayOf(moment) + std::chrono::months(months);
  const int64_t moved =
      Moment(day.ok() ? day : day.year() / day.month() / std::chrono::last, ClockOf(moment)) +
      milliseconds;
  const int year{DayOf(moved).year()};
  if (year < 1 || year > 9999) throw Refused();
  return moved;
}

// As its literal has it between the quotes.
inline std::string MomentText(TnxFieldType type, const Variant& value) {
  const auto day = DayOf(value.Get<int64_t>());
  const int64_t clock = ClockOf(value.Get<int64_t>());
  const std::string text = fmt::format(
      "{:04}-{:02}-{:02} {:02}:{:02}:{:02}.{:03}", int{day.year()}, unsigned{day.month()},
      unsigned{day.day()}, clock / 3'600'000, clock / 60'000 % 60, clock / 1000 % 60, clock % 1000);
  return type == nxtDate ? text.substr(0, 10) : type == nxtTime ? text.substr(11) : text;
}

}  // namespace nx::plain
