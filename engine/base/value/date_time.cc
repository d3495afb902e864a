/*
 * Converts between day counts with a fraction, time stamps of day and milliseconds, calendar
 * fields and SQL literals. A literal is stripped of its quotes, measured, cut into calendar
 * fields, range-checked on the way to a time stamp and then turned into a day count. The length
 * has to be checked before the fields are read, because the readers index the text without looking
 * at its size. A literal that fails gives nothing; the Variant functions turn that into an
 * exception.
 */
#include "engine/base/value/date_time.h"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <ctime>

#include "engine/base/error.h"

namespace nx {
namespace {

constexpr int32_t kUnixEpoch = 719'163;  // the day 1970-01-01
constexpr int32_t kLastDay = 3'652'059;  // 9999-12-31

// The places of a literal's fields, counted from 1; milliseconds follow the seconds after a point.
constexpr size_t kDateSize = 10;
constexpr size_t kTimeSize = 8;
constexpr size_t kMillisecondsSize = 4;

std::u16string_view WithoutQuotes(std::u16string_view text) {
  if (text.size() >= 2 && text.front() == u'\'' && text.back() == u'\'')
    return text.substr(1, text.size() - 2);
  return text;
}

// Stands `separator` at each of these places?
bool HasSeparators(std::u16string_view text, char16_t separator,
                   std::initializer_list<size_t> places) {
  for (const size_t place : places)
    if (text[place - 1] != separator) return false;
  return true;
}

bool ReadDate(std::u16string_view text, CivilTime& time) {
  if (!HasSeparators(text, u'-', {5, 8})) return false;
  time.year = nxDigitsValue(text, 1, 4);
  time.month = nxDigitsValue(text, 6, 2);
  time.day = nxDigitsValue(text, 9, 2);
  return true;
}

bool ReadTime(std::u16string_view text, CivilTime& time) {
  if (!HasSeparators(text, u':', {3, 6})) return false;
  time.hour = nxDigitsValue(text, 1, 2);
  time.minute = nxDigitsValue(text, 4, 2);
  time.second = nxDigitsValue(text, 7, 2);
  // Another character than the point leaves the milliseconds at 0: "12:30:00x123" has a valid
  // length and reads as 12:30:00.
  if (text.size() > kTimeSize && text[kTimeSize] == u'.')
    time.millisecond = nxDigitsValue(text, 10, 3);
  return true;
}

bool HasTimeSize(size_t size) { return size == kTimeSize || size == kTimeSize + kMillisecondsSize; }

std::optional<VariantDate> ToDate(const CivilTime& time) {
  const std::optional<TimeStamp> stamp = ToTimeStamp(time);
  if (!stamp) return std::nullopt;
  return ToVariantDate(*stamp);
}

VariantDate Require(std::optional<VariantDate> (*read)(std::u16string_view), const Variant& value,
                    std::string_view kind) {
  const std::u16string text = value.ToText();
  if (const std::optional<VariantDate> date = read(text)) return *date;
  throw EConvertError(fmt::format("Invalid {} format {}", kind, ToUtf8(text)));
}

}  // namespace

TimeStamp ToTimeStamp(VariantDate date) {
  // The time of day counts forward also before the first day: -1.25 is six o'clock of day -1.
  const double total = std::nearbyint(date.days * kMillisecondsPerDay);
  // Both bounds lie just outside the range: -693594 would be day 0, and kEnd is the midnight after
  // the last day.
  constexpr double kFirst = -1.0 * kVariantDateStart * kMillisecondsPerDay;
  constexpr double kEnd = 1.0 * (kLastDay + 1 - kVariantDateStart) * kMillisecondsPerDay;
  // Written as a negated range so that NaN, for which both comparisons are false, throws as well.
  // It must come before the cast, which is undefined for values that int64_t can't hold.
  if (!(total > kFirst && total < kEnd)) throw EnxBaseException(ErrorCode::kNumberOutOfRange);
  const auto milliseconds = static_cast<int64_t>(total);
  // Division and remainder both cut toward zero: -1.25 is -108,000,000 ms, which gives day -1 and
  // a rest of -21,600,000, made positive by abs.
  return {static_cast<int32_t>(kVariantDateStart + milliseconds / kMillisecondsPerDay),
          static_cast<int32_t>(std::abs(milliseconds % kMillisecondsPerDay))};
}

VariantDate ToVariantDate(TimeStamp stamp) {
  const int64_t days = int64_t{stamp.day} - kVariantDateStart;
  // Before the first day the time is subtracted, the reverse of ToTimeStamp: day -1 with
  // 21,600,000 ms gives -1 - 0.25 = -1.25.
  const int64_t time = days < 0 ? -int64_t{stamp.milliseconds} : stamp.milliseconds;
  return {static_cast<double>(days * kMillisecondsPerDay + time) / kMillisecondsPerDay};
}

VariantDate Now() {
  timespec now;
  std::timespec_get(&now, TIME_UTC);
  tm local;
  localtime_r(&now.tv_sec, &local);
  // A leap second shows as 60, which ToTimeStamp refuses; capped at 59, it leaves the optional a
  // value to dereference.
  return *ToDate({local.tm_year + 1900, local.tm_mon + 1, local.tm_mday, local.tm_hour,
                  local.tm_min, std::min(local.tm_sec, 59),
                  static_cast<int>(now.tv_nsec / 1'000'000)});
}

CivilTime ToCivilTime(TimeStamp stamp) {
  const int32_t day = std::clamp(stamp.day, 1, kLastDay);
  const std::chrono::year_month_day date{
      std::chrono::sys_days{std::chrono::days{day - kUnixEpoch}}};
  const int seconds = stamp.milliseconds / 1000;
  return {static_cast<int>(date.year()),
          static_cast<int>(static_cast<unsigned>(date.month())),
          static_cast<int>(static_cast<unsigned>(date.day())),
          seconds / 3600,
          seconds / 60 % 60,
          seconds % 60,
          stamp.milliseconds % 1000};
}

std::optional<TimeStamp> ToTimeStamp(const CivilTime& time) {
  const auto within = [](int value, int first, int last) {
    return value >= first && value <= last;
  };
  // The fields are checked as plain numbers first, because chrono's month and day types are made
  // for small values and needn't keep larger ones intact.
  if (!within(time.year, 1, 9999) || !within(time.month, 1, 12) || !within(time.day, 1, 31) ||
      !within(time.hour, 0, 23) || !within(time.minute, 0, 59) || !within(time.second, 0, 59) ||
      !within(time.millisecond, 0, 999))
    return std::nullopt;
  const auto date = std::chrono::year(time.year) / time.month / time.day;
  // The ranges above let 30 February through; ok() knows the length of each month.
  if (!date.ok()) return std::nullopt;
  const int days = std::chrono::sys_days(date).time_since_epoch().count();
  return TimeStamp{kUnixEpoch + days,
                   ((time.hour * 60 + time.minute) * 60 + time.second) * 1000 + time.millisecond};
}

std::optional<VariantDate> nxSqlDateToDate(std::u16string_view text) {
  text = WithoutQuotes(text);
  CivilTime time;
  if (text.size() != kDateSize || !ReadDate(text, time)) return std::nullopt;
  return ToDate(time);
}

std::optional<VariantDate> nxSqlTimeToTime(std::u16string_view text) {
  text = WithoutQuotes(text);
  // Starts from the day that counts as 0, so that the result is the bare fraction: "06:00:00"
  // gives 0.25.
  CivilTime time = ToCivilTime({kVariantDateStart, 0});
  if (!HasTimeSize(text.size()) || !ReadTime(text, time)) return std::nullopt;
  return ToDate(time);
}

std::optional<VariantDate> nxSqlTimestampToDateTime(std::u16string_view text) {
  text = WithoutQuotes(text);
  // The first test keeps the unsigned subtraction from wrapping on short text. What passes the
  // first two is 19 or 23 characters long, so text[kDateSize] exists.
  if (text.size() <= kDateSize || !HasTimeSize(text.size() - kDateSize - 1) ||
      text[kDateSize] != u' ')
    return std::nullopt;
  CivilTime time;
  if (!ReadDate(text, time) || !ReadTime(text.substr(kDateSize + 1), time)) return std::nullopt;
  return ToDate(time);
}

VariantDate nxVariantToSqlDate(const Variant& value) {
  return Require(nxSqlDateToDate, value, "date");
}
VariantDate nxVariantToSqlTime(const Variant& value) {
  return Require(nxSqlTimeToTime, value, "time");
}
VariantDate nxVariantToSqlTimestamp(const Variant& value) {
  return Require(nxSqlTimestampToDateTime, value, "date/time");
}

int nxDigitsValue(std::u16string_view text, size_t start, size_t count) {
  constexpr int kMost = 99'999'999;  // no date or time has such a part
  int value = 0;
  // substr throws for a start past the end, so the start is capped at the size and such a part
  // reads as 0.
  for (const char16_t c : text.substr(std::min(start - 1, text.size()), count))
    if (c >= u'0' && c <= u'9') value = std::min(value * 10 + (c - u'0'), kMost);
  return value;
}

}  // namespace nx
