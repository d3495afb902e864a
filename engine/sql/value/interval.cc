#include "engine/sql/value/interval.h"

#include <algorithm>
#include <chrono>
#include <cmath>

#include "engine/base/value/date_time.h"
#include "engine/sql/value/arithmetic.h"

namespace nx {
namespace {

constexpr int kLastYear = 9999;
constexpr int32_t kLastDay = 3'652'059;  // of that year, as a TimeStamp counts

int64_t Milliseconds(TimeStamp stamp) {
  return int64_t{stamp.day} * kMillisecondsPerDay + stamp.milliseconds;
}

TimeStamp IncMonth(TimeStamp stamp, int64_t months) {
  CivilTime time = ToCivilTime(stamp);
  const int64_t month = time.year * 12 + (time.month - 1) + months;
  if (month < 12 || month / 12 > kLastYear) RaiseNumberOutOfRange();
  time.year = static_cast<int>(month / 12);
  time.month = static_cast<int>(month % 12) + 1;
  const auto last = std::chrono::year(time.year) / time.month / std::chrono::last;
  time.day = std::min(time.day, static_cast<int>(static_cast<unsigned>(last.day())));
  return *ToTimeStamp(time);
}

}  // namespace

double LinearDays(VariantDate date) {
  return date.days >= 0 ? date.days : 2 * std::trunc(date.days) - date.days;
}

int64_t LinearMilliseconds(VariantDate date) {
  return Milliseconds(ToTimeStamp(date)) - Milliseconds({kVariantDateStart, 0});
}

VariantDate DateOf(VariantDate date) { return ToVariantDate({ToTimeStamp(date).day, 0}); }

VariantDate TimeOf(VariantDate date) {
  return ToVariantDate({kVariantDateStart, ToTimeStamp(date).milliseconds});
}

VariantDate IncDateTime(VariantDate date, Interval interval) {
  TimeStamp stamp = ToTimeStamp(date);
  if (interval.months != 0) stamp = IncMonth(stamp, interval.months);
  const int64_t moved = Milliseconds(stamp) + interval.milliseconds;
  const int64_t day = moved / kMillisecondsPerDay;
  if (day < 1 || day > kLastDay) RaiseNumberOutOfRange();
  return ToVariantDate(
      {static_cast<int32_t>(day), static_cast<int32_t>(moved % kMillisecondsPerDay)});
}

}  // namespace nx
