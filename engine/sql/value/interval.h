#pragma once

#include <cstdint>

#include "engine/base/value/variant.h"

namespace nx {

// Before 1899-12-30 the days of a VariantDate count backward while its time of day still counts
// forward. These put points in time on one straight scale that begins at the same day.
double LinearDays(VariantDate date);
// Throws kNumberOutOfRange outside the years 1 to 9999.
int64_t LinearMilliseconds(VariantDate date);

// The date and the time of day of a point in time. Both throw outside the same years.
VariantDate DateOf(VariantDate date);
VariantDate TimeOf(VariantDate date);

// A span of time, in months of the calendar and milliseconds of the clock.
struct Interval {
  int64_t months = 0;
  int64_t milliseconds = 0;

  Interval operator-() const { return {-months, -milliseconds}; }
};

// Months come first; a day that the new month lacks becomes its last one. Throws kNumberOutOfRange
// for a result outside the years 1 to 9999.
VariantDate IncDateTime(VariantDate date, Interval interval);

}  // namespace nx
