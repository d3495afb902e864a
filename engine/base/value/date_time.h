#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "engine/base/value/variant.h"

namespace nx {

// A day and a time of day, as fields store them: day 1 is 0001-01-01 in the Gregorian calendar
// carried back, the time is in milliseconds since midnight.
struct TimeStamp {
  int32_t day = 0;
  int32_t milliseconds = 0;
  friend auto operator<=>(const TimeStamp&, const TimeStamp&) = default;
};

inline constexpr int32_t kMillisecondsPerDay = 86'400'000;
// The day that a VariantDate counts from, 1899-12-30.
inline constexpr int32_t kVariantDateStart = 693'594;

// Rounded to milliseconds. Throws kNumberOutOfRange outside the years 1 to 9999.
TimeStamp ToTimeStamp(VariantDate date);
VariantDate ToVariantDate(TimeStamp stamp);
// This moment by the clock of the server's time zone.
VariantDate Now();

// A time stamp taken apart, as calendars and clocks show it.
struct CivilTime {
  int year = 1;
  int month = 1;
  int day = 1;
  int hour = 0;
  int minute = 0;
  int second = 0;
  int millisecond = 0;
};
// A day outside the years 1 to 9999 shows as the nearest one inside.
CivilTime ToCivilTime(TimeStamp stamp);
// Nothing when no calendar of the years 1 to 9999 or no clock shows it.
std::optional<TimeStamp> ToTimeStamp(const CivilTime& time);

// The texts of SQL literals, with or without their single quotes: "2012-02-29", "23:59:59" or
// "23:59:59.999", and both with a blank between them. Nothing when the text is none.
std::optional<VariantDate> nxSqlDateToDate(std::u16string_view text);
std::optional<VariantDate> nxSqlTimeToTime(std::u16string_view text);
std::optional<VariantDate> nxSqlTimestampToDateTime(std::u16string_view text);

// The same for a value's text form; another text throws EConvertError.
VariantDate nxVariantToSqlDate(const Variant& value);
VariantDate nxVariantToSqlTime(const Variant& value);
VariantDate nxVariantToSqlTimestamp(const Variant& value);

// The number that the digits among `count` characters from the 1-based `start` make. Other
// characters are skipped.
int nxDigitsValue(std::u16string_view text, size_t start, size_t count);

}  // namespace nx
