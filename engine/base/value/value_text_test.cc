/*
 * Checks how numbers, dates and times are written and read under two settings: the defaults in
 * kEngine and kCzech with its decimal comma, day first and 24-hour clock. Floats go to text and
 * back in one loop, and dates are compared with values that At builds from their parts.
 * Expectations that depend on today's date take the year from the clock.
 */
#include "engine/base/value/value_text.h"

#include <gtest/gtest.h>

#include "engine/base/locale/format_settings.h"
#include "engine/base/value/date_time.h"

namespace nx {
namespace {

const FormatSettings kEngine;
const FormatSettings kCzech = {u',',        u'\u00A0',  u'.',    u':',
                               u"d.M.yyyy", u"H:mm:ss", u"dop.", u"odp."};

VariantDate At(int year, int month, int day, int hour = 0, int minute = 0, int second = 0,
               int millisecond = 0) {
  // Dereferences without a check, so the parts must name a moment that exists.
  return ToVariantDate(*ToTimeStamp({year, month, day, hour, minute, second, millisecond}));
}

TEST(ValueTextTest, FloatsInGeneralForm) {
  const struct {
    double value;
    std::u16string text;
  } cases[] = {
      {0, u"0"},
      {0.1, u"0.1"},
      {-12.5, u"-12.5"},
      {0.00001, u"0.00001"},
      {0.0000015, u"1.5E-6"},
      {123456789012345.0, u"123456789012345"},
      {999999999999999.9, u"1E15"},
      {1.5e20, u"1.5E20"},
      {1.0 / 3, u"0.333333333333333"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(nxFloatToStr(c.value, kEngine), c.text);
    const std::optional<double> back = nxTryStrToFloat(c.text, kEngine);
    ASSERT_TRUE(back);
    // Fifteen digits don't bring 1/3 back exactly, hence the relative tolerance; for 0 it is 0 and
    // demands an exact match.
    EXPECT_NEAR(*back, c.value, std::abs(c.value) * 1e-14);
  }
  EXPECT_EQ(nxFloatToStr(1.5, kCzech), u"1,5");
  EXPECT_EQ(nxTryStrToFloat(u" +1,5 ", kCzech), 1.5);
  for (const char16_t* wrong : {u"", u"-", u"1 2", u"1.5x", u"nan", u"+-1", u"1,5"})
    EXPECT_FALSE(nxTryStrToFloat(wrong, kEngine));
}

TEST(ValueTextTest, SeparatesThousands) {
  const struct {
    int64_t value;
    std::string text;
  } cases[] = {
      {0, "0"},          {-999, "-999"},         {1000, "1,000"},
      {-1000, "-1,000"}, {1234567, "1,234,567"}, {INT64_MIN, "-9,223,372,036,854,775,808"}};
  for (const auto& c : cases) EXPECT_EQ(nxFormatThousands(c.value), c.text);
}

// 1850 lies before the day that counts as zero, so its date is negative and the six hours must
// still come out as 6:00.
TEST(ValueTextTest, DatesAndTimesFollowTheSettings) {
  EXPECT_EQ(nxDateTimeToStr(At(2024, 3, 5, 0, 7, 9), kEngine), u"3/5/2024 12:07:09 AM");
  EXPECT_EQ(nxDateTimeToStr(At(2024, 3, 5, 13, 7, 9), kCzech), u"5.3.2024 13:07:09");
  EXPECT_EQ(nxDateTimeToStr(At(2024, 3, 5), kCzech), u"5.3.2024");
  EXPECT_EQ(nxDateTimeToStr(At(1850, 12, 31, 6), kCzech), u"31.12.1850 6:00:00");
}

TEST(ValueTextTest, ReadsDatesAndTimes) {
  FormatSettings sorted = kEngine;
  sorted.short_date_format = u"yyyy/MM/dd";
  const int year = ToCivilTime(ToTimeStamp(Now())).year;
  const struct {
    std::u16string text;
    // Held by reference, so sorted is declared before the table and outlives it.
    const FormatSettings& settings;
    // "99" gives 1999 as long as the current year is at most 2049, when the window of FullYear
    // starts at 1999.
    std::optional<VariantDate> date;
  } cases[] = {
      {u"3/5/2024 1:07:09 PM", kEngine, At(2024, 3, 5, 13, 7, 9)},
      {u" 5. 3. 2024  13:07 ", kCzech, At(2024, 3, 5, 13, 7)},
      {u"2024/03/05 23:59:59.5", sorted, At(2024, 3, 5, 23, 59, 59, 500)},
      {u"5.3.", kCzech, At(year, 3, 5)},
      {u"12:30 am", kEngine, VariantDate{30.0 / 1440}},
      {u"1.1.99", kCzech, At(1999, 1, 1)},
      {u"1.1.07", kCzech, At(2007, 1, 1)},
      {u"2/30/2024", kEngine, std::nullopt},
      {u"13:00 PM", kEngine, std::nullopt},
      {u"3/5/2024 x", kEngine, std::nullopt},
      {u"3/5/99999999999999", kEngine, std::nullopt},
      {u"", kEngine, std::nullopt},
  };
  for (const auto& c : cases)
    EXPECT_EQ(nxTryStrToDateTime(c.text, c.settings), c.date) << ToUtf8(c.text);
  // Reading a date alone refuses a time behind it.
  EXPECT_FALSE(nxTryStrToDate(u"3/5/2024 1:00", kEngine));
}

}  // namespace
}  // namespace nx
