/*
 * Checks decimal numbers by their packed bytes, by their text and by conversion to doubles,
 * currencies and fields. Inputs are mainly written as text and read with nxStrToBcd, so a change
 * to the parser can show in tests of other functions too. Many cases sit at the edges: 64 digits,
 * the limits of a currency, ties in rounding and damaged bytes.
 */
#include "engine/base/value/decimal.h"

#include <gtest/gtest.h>

#include <vector>

namespace nx {
namespace {

TEST(DecimalTest, TextBecomesPackedDigits) {
  // The first byte is the precision, the second the scale with 0x80 added for a minus: -0.50 has
  // two digits and scale 2, hence 2 and 0x82. Its zero before the point isn't stored.
  const struct {
    std::string text;
    std::vector<uint8_t> bytes;  // as far as they aren't zero
    std::string back;
  } cases[] = {
      {"12.50", {4, 2, 0x12, 0x50}, "12.5"},
      {"-0.50", {2, 0x82, 0x50}, "-0.50"},  // without integer digits the zeros stay
      {"007", {1, 0, 0x70}, "7"},
      {"100", {3, 0, 0x10, 0x00}, "100"},
      {"", {8, 2}, "0"},
      {"00", {8, 2}, "0"},
      {"-0", {8, 2}, "0"},
      {"-0.0", {1, 0x81}, "0"},
      {"0.00", {2, 2}, "0.00"},
  };
  for (const auto& c : cases) {
    const Decimal value = nxStrToBcd(c.text);
    std::vector<uint8_t> expected = c.bytes;
    expected.resize(Decimal::kSize);
    EXPECT_TRUE(std::ranges::equal(value.Packed(), std::as_bytes(std::span(expected)))) << c.text;
    EXPECT_EQ(nxBcdToStr(value), c.back) << c.text;
  }
  EXPECT_EQ(nxBcdToStr(nxStrToBcd("1,25", ','), ';'), "1;25");
}

TEST(DecimalTest, RefusesWhatIsNoDecimal) {
  for (const std::string text : {"-", ".", "1-", "--1", "1.2.3", "1,2", " 1", "1e5"}) {
    EXPECT_FALSE(nxTryStrToBcd(text)) << text;
    EXPECT_THROW(nxStrToBcd(text), EBcdException) << text;
  }
  const std::string digits(64, '9');
  EXPECT_EQ(nxBcdToStr(nxStrToBcd(digits)), digits);
  EXPECT_THROW(nxStrToBcd(digits + "9"), EnxBcdOverflow);
  EXPECT_EQ(nxStrToBcd("9." + digits).Scale(), 62);
  EXPECT_EQ(nxStrToBcd("." + digits).Scale(), 63);
}

TEST(DecimalTest, ComparesByValue) {
  const std::string ascending[] = {"-12.5", "-2", "-0.5", "0", "0.049", "0.5", "1.2", "12", "100"};
  for (size_t a = 0; a < std::size(ascending); ++a) {
    for (size_t b = 0; b < std::size(ascending); ++b) {
      // The table is sorted, so the order of the indices is the expected result, for each pair
      // both ways and for each value against itself.
      EXPECT_EQ(nxBcdCompare(nxStrToBcd(ascending[a]), nxStrToBcd(ascending[b])), a == b  ? 0
                                                                                  : a < b ? -1
                                                                                          : 1)
          << ascending[a] << " " << ascending[b];
    }
  }
  EXPECT_EQ(nxBcdCompare(nxStrToBcd("1.50"), nxStrToBcd("001.5")), 0);
  EXPECT_EQ(nxBcdCompare(nxStrToBcd("-0.0"), nxStrToBcd("0")), 0);
}

TEST(DecimalTest, DoublesOfAnySizeConvert) {
  const struct {
    double value;
    std::string text;
  } cases[] = {
      {0.1, "0.1"},
      {-1234.5, "-1234.5"},
      {1e20, "100000000000000000000"},
      {1.5e-10, "0.00000000015"},
      {1e-300, "0"},
      {0, "0"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(nxBcdToStr(nxDoubleToBcd(c.value)), c.text);
    // So small a tolerance asks for equality in effect, except for 1e-300, whose text "0" is just
    // that far away.
    EXPECT_NEAR(nxBcdToDouble(nxStrToBcd(c.text)), c.value, 1e-300);
  }
  // 1e64 has 65 digits, one more than fit.
  EXPECT_THROW(nxDoubleToBcd(1e64), EnxBcdOverflow);
  EXPECT_THROW(nxDoubleToBcd(std::numeric_limits<double>::quiet_NaN()), EnxBcdOverflow);
}

TEST(DecimalTest, MoneyRoundsHalvesToEven) {
  // The amounts are counted in ten-thousandths. 0.00005 is a tie between 0 and 1 and goes to 0;
  // 0.00015 is one between 1 and 2 and goes to 2.
  const struct {
    std::string text;
    std::optional<int64_t> scaled;
  } cases[] = {
      {"0.00005", 0},
      {"0.00015", 2},
      {"0.000050001", 1},
      {"-1.23456", -12346},
      {"922337203685477.5807", INT64_MAX},
      {"922337203685477.5808", std::nullopt},
      {"-922337203685477.5808", INT64_MIN},
      {"1000000000000000000000", std::nullopt},
  };
  for (const auto& c : cases) {
    const std::optional<Currency> money = nxBcdToCurr(nxStrToBcd(c.text));
    EXPECT_EQ(money ? std::optional(money->scaled) : std::nullopt, c.scaled) << c.text;
  }
}

TEST(DecimalTest, MoneyKeepsItsLimits) {
  EXPECT_EQ(nxBcdToStr(nxCurrToBcd({INT64_MIN})), "-922337203685477.5808");
  EXPECT_EQ(nxBcdToStr(nxCurrToBcd({-50})), "-0.005");
}

TEST(DecimalTest, FieldsDropFractionsAndRefuseIntegers) {
  Decimal field;
  EXPECT_EQ(nxBcdToFieldBcd(nxStrToBcd("-1.239"), 5, 2, field), kFractionDigitsLost);
  // This is 001.23 with a minus: two leading zeros fill up the precision of 5, and the last half
  // byte is unused.
  const std::vector<uint8_t> expected = {5, 0x82, 0x00, 0x12, 0x30};
  EXPECT_TRUE(std::ranges::equal(field.Packed().first(5), std::as_bytes(std::span(expected))));
  EXPECT_EQ(nxBcdToFieldBcd(nxStrToBcd("1234.5"), 5, 2, field), kIntegerDigitsLost);
  EXPECT_THROW(nxBcdToFieldBcdChecked(nxStrToBcd("1234.5"), 5, 2, kFractionDigitsLost),
               EnxBcdOverflow);
  EXPECT_THROW(nxBcdToFieldBcd(nxStrToBcd("1"), 1000, 0, field), EnxBcdOverflow);
}

// A stored number may be anything; it must only stay harmless.
TEST(DecimalTest, DamagedBytesStayInRange) {
  const std::vector<std::byte> damaged(Decimal::kSize, std::byte{0xFF});
  const Decimal value{Bytes(damaged)};
  // With all bits set the bytes claim precision 255, scale 63 and digits of 15; they come out as
  // 64, 63 and 9, which leaves one integer digit.
  EXPECT_EQ(value.Precision(), 64);
  EXPECT_EQ(nxBcdToStr(value), "-9." + std::string(63, '9'));
  // One byte alone: precision 200 becomes 64, and the absent bytes stay zero, so the number is 0.
  const std::vector<std::byte> cut = {std::byte{200}};
  EXPECT_EQ(nxBcdToStr(Decimal(Bytes(cut))), "0");
  EXPECT_THROW((void)nxBcdToStr(Decimal()), EBcdException);
}

}  // namespace
}  // namespace nx
