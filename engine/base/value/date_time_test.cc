/*
 * Checks the conversions against tables: known pairs of day count and time stamp in both
 * directions, literals that the readers accept or refuse, and the exceptions for what is out of
 * range or no literal.
 */
#include "engine/base/value/date_time.h"

#include <gtest/gtest.h>

#include <cmath>

#include "engine/base/error.h"

namespace nx {
namespace {

TEST(DateTimeTest, TimeStampsMeetVariantDates) {
  const struct {
    double days;
    TimeStamp stamp;
  } cases[] = {
      {0, {693594, 0}},
      {36526.25, {730120, 21'600'000}},  // 2000-01-01 06:00
      {-1.25, {693593, 21'600'000}},     // the time counts forward before the first day too
      {2958465.99999999, {3652059, 86'399'999}},
      {-693593, {1, 0}},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(ToTimeStamp(VariantDate{c.days}), c.stamp) << c.days;
    // Near, as a time stamp holds whole milliseconds: 2958465.99999999 has 86,399,999.136 of them
    // in its last day and comes back about 1.6e-9 days smaller.
    EXPECT_NEAR(ToVariantDate(c.stamp).days, c.days, 1e-8);
  }
  // The first two are the nearest whole days outside: day 0 and day 3,652,060, one past
  // 9999-12-31. NaN has to fail the range test too.
  for (const double wrong : {-693594.0, 2958466.0, 1e300, std::nan("")})
    EXPECT_THROW((void)ToTimeStamp(VariantDate{wrong}), EnxBaseException);
}

TEST(DateTimeTest, ReadsSqlLiterals) {
  using Read = std::optional<VariantDate> (*)(std::u16string_view);
  const struct {
    Read read;
    std::u16string text;
    std::optional<double> days;
  } cases[] = {
      {nxSqlDateToDate, u"'2012-02-29'", 40968},
      {nxSqlDateToDate, u"2012-02-29", 40968},
      {nxSqlDateToDate, u"'2014-02-29'", std::nullopt},
      {nxSqlDateToDate, u"2012/02/29", std::nullopt},
      {nxSqlDateToDate, u"0000-01-01", std::nullopt},
      {nxSqlTimeToTime, u"'06:00:00'", 0.25},
      {nxSqlTimeToTime, u"23:59:59.999", 86399.999 / 86400},
      {nxSqlTimeToTime, u"12:30:00x123", 45000.0 / 86400},
      {nxSqlTimeToTime, u"24:00:00", std::nullopt},
      {nxSqlTimeToTime, u"12:30", std::nullopt},
      {nxSqlTimestampToDateTime, u"'2000-01-01 06:00:00.000'", 36526.25},
      {nxSqlTimestampToDateTime, u"2000-01-01T06:00:00", std::nullopt},
      {nxSqlTimestampToDateTime, u"2000-01-01", std::nullopt},
      {nxSqlTimestampToDateTime, u"''", std::nullopt},
      {nxSqlDateToDate, u"'", std::nullopt},
  };
  for (const auto& c : cases) {
    const std::optional<VariantDate> date = c.read(c.text);
    // ASSERT ends the test at the first mismatch. Where both are empty, the next line just
    // compares the two fallback values.
    ASSERT_EQ(date.has_value(), c.days.has_value()) << ToUtf8(c.text);
    EXPECT_DOUBLE_EQ(date.value_or(VariantDate()).days, c.days.value_or(0));
  }
  EXPECT_EQ(nxVariantToSqlDate(Variant(u"2012-02-29")).days, 40968);
  EXPECT_THROW((void)nxVariantToSqlTime(Variant(u"noon")), EnxBaseException);
}

}  // namespace
}  // namespace nx
