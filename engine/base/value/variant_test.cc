/*
 * Checks who keeps a variant's block or object alive, what equality means, and what the
 * conversions return or refuse. The scalar conversions run from one table: each row gives a value
 * and the expected results, and Try turns an exception into an empty optional, so that refusals
 * are compared like values.
 */
#include "engine/base/value/variant.h"

#include <gtest/gtest.h>

#include "engine/base/locale/code_page.h"
#include "engine/base/value/decimal.h"

namespace nx {
namespace {

TEST(VariantTest, CopiesShareAndMovesEmpty) {
  const std::array elements = {Variant(int8_t{1}), Variant(u"text"), Variant::Null()};
  Variant array{std::span<const Variant>(elements)};
  Variant copy = array;
  // Equal addresses show that the copy shares the block instead of duplicating it.
  EXPECT_EQ(copy.Elements().data(), array.Elements().data());
  // Takes the block away from its first holder; the copy must keep it alive.
  array = Variant(2.5);
  EXPECT_EQ(copy.Elements()[1].Text(), u"text");
  const Variant moved = std::move(copy);
  EXPECT_TRUE(copy.IsEmpty());  // NOLINT(bugprone-use-after-move): promised
  EXPECT_EQ(moved.Elements().size(), 3u);
}

TEST(VariantTest, ObjectsEndWithTheirLastVariant) {
  struct Object : VariantObject {
    explicit Object(bool& gone) : gone_(gone) {}
    ~Object() override { gone_ = true; }
    bool& gone_;
  };
  bool gone = false;
  // The unique_ptr gives the object up, so from here on the variants' count alone decides when it
  // is destroyed.
  Variant first(*std::make_unique<Object>(gone).release());
  Variant second = first;
  first = Variant();
  EXPECT_FALSE(gone);
  second = Variant();
  EXPECT_TRUE(gone);
}

TEST(VariantTest, EqualityIsExact) {
  EXPECT_EQ(Variant(u"a"), Variant(u"a"));
  EXPECT_NE(Variant(u"a"), Variant(u"A"));
  // The same number in two integer kinds is not equal.
  EXPECT_NE(Variant(int32_t{1}), Variant(int64_t{1}));
  EXPECT_NE(Variant(), Variant::Null());
  EXPECT_EQ(Variant(Decimal(nxStrToBcd("1.5"))), Variant(Decimal(nxStrToBcd("1.5"))));
}

// What every scalar conversion makes of a value; nothing where it refuses.
struct Conversions {
  Variant value;
  std::optional<int64_t> rounded;
  std::optional<int64_t> truncated;
  std::optional<double> real;
  std::optional<int64_t> scaled;  // currency
  std::u16string text;
};

// An exception of another type passes through and isn't taken for a refusal.
template <typename Convert>
auto Try(Convert convert) -> std::optional<decltype(convert())> {
  try {
    return convert();
  } catch (const EnxBaseException&) {
    return std::nullopt;
  }
}

TEST(VariantTest, Conversions) {
  constexpr int64_t kMost = INT64_MAX;
  // After the value come the rounded and the cut integer, the real, the scaled amount and the
  // text; {} means refused. 9007199254740993 is 2^53 + 1: exact as an integer, one less as a
  // double, and too large once multiplied by 10000.
  const Conversions cases[] = {
      {Variant(), 0, 0, 0, 0, u""},
      {Variant::Null(), {}, {}, {}, {}, u""},
      {Variant(true), 1, 1, 1, 10000, u"True"},
      {Variant(int8_t{-5}), -5, -5, -5, -50000, u"-5"},
      {Variant(uint32_t{4000000000}), 4000000000, 4000000000, 4e9, 40000000000000, u"4000000000"},
      {Variant(uint64_t{1} << 63), {}, {}, 0x1p63, {}, u"9223372036854775808"},
      {Variant(kMost), kMost, kMost, 0x1p63, {}, u"9223372036854775807"},
      {Variant(2.5), 2, 2, 2.5, 25000, u"2.5"},
      {Variant(3.5), 4, 3, 3.5, 35000, u"3.5"},
      {Variant(-2.7), -3, -2, -2.7, -27000, u"-2.7"},
      {Variant(0.1F), 0, 0, 0.1F, 1000, u"0.1"},
      {Variant(1e19), {}, {}, 1e19, {}, u"1E19"},
      {Variant(Currency{25000}), 2, 2, 2.5, 25000, u"2.5"},
      {Variant(Currency{kMost}), 922337203685478, 922337203685477, 922337203685477.5807, kMost,
       u"922337203685477.5807"},
      {Variant(VariantDate{36526.25}), 36526, 36526, 36526.25, 365262500, u"1/1/2000 6:00:00 AM"},
      {Variant(u" 12.50 "), 12, 12, 12.5, 125000, u" 12.50 "},
      {Variant(u"9007199254740993"),
       9007199254740993,
       9007199254740993,
       9007199254740992,
       {},
       u"9007199254740993"},
      {Variant(u"1e2"), 100, 100, 100, 1000000, u"1e2"},
      {Variant(u"12,5"), {}, {}, {}, {}, u"12,5"},
      {Variant(u""), {}, {}, {}, {}, u""},
      {Variant(nxStrToBcd("-7.50")), -8, -7, -7.5, -75000, u"-7.5"},
  };
  for (const Conversions& c : cases) {
    const std::string name = ToUtf8(c.text);
    EXPECT_EQ(Try([&] { return c.value.ToInt64(); }), c.rounded) << name;
    EXPECT_EQ(Try([&] { return c.value.TruncateToInt64(); }), c.truncated) << name;
    EXPECT_EQ(Try([&] { return c.value.ToDouble(); }), c.real) << name;
    EXPECT_EQ(Try([&] { return c.value.ToCurrency().scaled; }), c.scaled) << name;
    // Called without Try, since a text form is expected of each row, null included.
    EXPECT_EQ(c.value.ToText(), c.text);
  }
}

TEST(VariantTest, OtherConversions) {
  EXPECT_TRUE(Variant(u"TRUE").ToBoolean());
  EXPECT_FALSE(Variant(u"false").ToBoolean());
  EXPECT_TRUE(Variant(0.5).ToBoolean());
  EXPECT_THROW((void)Variant(u"yes").ToBoolean(), EnxBaseException);
  EXPECT_THROW((void)Variant(int64_t{1} << 31).ToInt32(), EnxBaseException);
  // 6:00 is a quarter of a day, hence the fraction .25.
  EXPECT_EQ(Variant(u"1/1/2000 6:00 AM").ToDate().days, 36526.25);
  EXPECT_THROW((void)Variant(u"2000").ToDate(), EnxBaseException);
  // 22 digits fit neither int64_t nor double, so the result shows that the text becomes a decimal
  // directly.
  EXPECT_EQ(nxBcdToStr(Variant(u"123456789012345678901.5").ToDecimal()), "123456789012345678901.5");
  EXPECT_EQ(nxBcdToStr(Variant(1e20).ToDecimal()), "100000000000000000000");
  EXPECT_EQ(Variant(ToAnsi("kůň")).ToText(), u"kůň");
}

}  // namespace
}  // namespace nx
