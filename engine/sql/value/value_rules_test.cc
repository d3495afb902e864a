#include <gtest/gtest.h>

#include <functional>
#include <random>
#include <tuple>

#include "engine/base/error_testing.h"
#include "engine/base/value/date_time.h"
#include "engine/base/value/decimal.h"
#include "engine/dictionary/descriptor/locale_descriptor.h"
#include "engine/sql/value/arithmetic.h"
#include "engine/sql/value/interval.h"
#include "engine/sql/value/scratch_values.h"
#include "engine/sql/value/text_search.h"
#include "engine/sql/value/type_rules.h"
#include "engine/sql/value/value_order.h"
#include "engine/storage/file/buffer_manager.h"

namespace nx {
namespace {

using enum TnxFieldType;

Variant Int(int64_t number) { return Variant(number); }
Variant Money(int64_t scaled) { return Variant(Currency{scaled}); }
Variant Dec(std::string_view text) { return Variant(nxStrToBcd(text)); }
Variant Moment(std::u16string_view text) { return Variant(*nxSqlTimestampToDateTime(text)); }

TEST(TypeRules, CombinedTypesNeverNarrow) {
  for (const auto& [a, b, combined] : {std::tuple{nxtInt32, nxtInt16, nxtInt32},
                                       {nxtByte, nxtInt8, nxtInt16},
                                       {nxtWord32, nxtInt32, nxtInt64},
                                       {nxtDouble, nxtSingle, nxtDouble},
                                       {nxtInt64, nxtCurrency, nxtCurrency},
                                       {nxtBCD, nxtSingle, nxtDouble},
                                       {nxtShortString, nxtWideChar, nxtWideString},
                                       {nxtBlobMemo, nxtWideChar, nxtBlobWideMemo}}) {
    EXPECT_EQ(CombinedFieldType(a, b), combined);
    EXPECT_EQ(CombinedFieldType(b, a), combined);
  }
  EXPECT_FALSE(IsWiderOperand(nxtInt16, nxtInt32));
  EXPECT_TRUE(IsWiderOperand(nxtInt64, nxtInt32));
}

TEST(TypeRules, UnionsDependOnTheOrder) {
  EXPECT_EQ(SqlTypeUnion(nxtChar, nxtWideChar), nxtWideChar);
  EXPECT_EQ(SqlTypeUnion(nxtWideChar, nxtChar), std::nullopt);
  EXPECT_EQ(SqlTypeUnion(nxtBlobMemo, nxtWideString), nxtBlobMemo);
  EXPECT_EQ(SqlTypeUnion(nxtWideString, nxtBlobMemo), nxtBlobWideMemo);
  EXPECT_EQ(SqlTypeUnion(nxtByte, nxtByte), nxtWord16);
  EXPECT_EQ(SqlTypeUnion(nxtDouble, nxtCurrency), nxtCurrency);
  EXPECT_EQ(SqlTypeUnion(nxtDate, nxtTime), std::nullopt);
}

TEST(ValueOrder, OrdersAcrossKindsAndHashesEqualValuesAlike) {
  const std::byte bytes[] = {std::byte{'B'}, std::byte{0}};
  const ValueOrder order;
  for (const auto& [left, right, expected] :
       {std::tuple{Variant(uint8_t{200}), Variant(int8_t{-1}), 1},
        {Variant(5), Money(50'000), 0},
        {Variant(-0.0), Int(0), 0},
        {Money(123'400), Variant(12.34), 0},
        {Dec("1.50"), Money(15'000), 0},
        {Int(900'719'925'474'099), Money(9'007'199'254'740'990'000), 0},
        {Int(INT64_MAX), Money(INT64_MAX), 1},
        {Money(INT64_MAX - 1), Money(INT64_MAX), -1},
        {Dec("9223372036854775806.5"), Int(INT64_MAX), -1},
        {Moment(u"1800-01-01 06:00:00"), Moment(u"1800-01-01 07:00:00"), -1},
        {Variant(u"a"), Variant(u"B"), 1},
        {Variant(Bytes(bytes)), Variant(u"B"), 1},
        {Variant::Null(), Int(INT64_MIN), -1},
        {Variant::Null(), Variant::Null(), 0}}) {
    SCOPED_TRACE(ToUtf8(left.ToText()));
    EXPECT_EQ(order.CompareVariantValues(left, right), expected);
    EXPECT_EQ(order.CompareVariantValues(right, left), -expected);
    EXPECT_TRUE(expected != 0 || order.Hash(left) == order.Hash(right));
  }
}

TEST(ValueOrder, OnlyEqualityIsTolerant) {
  using enum SqlOperator;
  const ValueOrder order;
  EXPECT_TRUE(order.SqlCompareValues(kEqual, Variant(0.1 + 0.2), Variant(0.3)));
  EXPECT_EQ(order.HashForEqual(Variant(0.1 + 0.2)), order.HashForEqual(Variant(0.3)));
  EXPECT_FALSE(order.SqlCompareValues(kNotEqual, Variant(0.1 + 0.2), Variant(0.3)));
  EXPECT_TRUE(order.SqlCompareValues(kGreater, Variant(0.1 + 0.2), Variant(0.3)));
  EXPECT_TRUE(order.SqlCompareValues(kNotEqual, Moment(u"2024-03-05 10:20:30.001"),
                                     Moment(u"2024-03-05 10:20:30.002")));
  EXPECT_TRUE(order.SqlCompareValues(kEqual, Variant(true), Int(1)));
  EXPECT_FALSE(order.SqlCompareValues(kEqual, Variant(false), Int(2)));
  EXPECT_FALSE(order.SqlCompareValues(kEqual, Int(2), Variant(true)));
  EXPECT_TRUE(order.SqlCompareValues(kEqual, Variant(u"abc "), Variant(u"abc"), true, false));
  EXPECT_FALSE(order.SqlCompareValues(kEqual, Variant(u"abc "), Variant(u"abc"), false, true));
  EXPECT_FALSE(order.SqlCompareValues(kNotEqual, Variant::Null(), Int(1)));
}

TEST(ValueOrder, TheLocaleOfAColumnDecidesWhatIsEqual) {
  TnxLocaleDescriptor literals(nullptr);
  literals.ldIsDefaultStringLiteralLocale = true;
  TnxLocaleDescriptor column(nullptr);
  column.SetFlags(kIgnoreNonSpace);
  EXPECT_TRUE(LocalesCompatible(&literals, &column));
  const TnxLocaleDescriptor other(nullptr);
  EXPECT_FALSE(LocalesCompatible(&other, &column));

  const ValueOrder order(&literals, &column);
  EXPECT_EQ(order.CompareTexts(u"chata", u"hora"), 1);
  TnxBufferManager manager(testing::TempDir());
  TnxSqlUniqueVariantList seen(manager.Cache(), order);
  EXPECT_TRUE(seen.Add(Variant(u"byt")));
  EXPECT_FALSE(seen.Add(Variant(u"být")));
  EXPECT_TRUE(seen.Add(Variant(u"být"), 1));
  seen.Clear();
  EXPECT_TRUE(seen.Add(Variant(u"byt")));
}

TEST(ScratchValues, ComeBackAsTheyWent) {
  TnxBufferManager manager(testing::TempDir());
  ScratchValues list(manager.Cache());
  const std::array<std::byte, 3> bytes = {std::byte{1}, std::byte{0}, std::byte{255}};
  const std::array values = {Variant(true),
                             Int(-5),
                             Variant(UINT64_MAX),
                             Variant(0.1F),
                             Variant(0.1),
                             Money(-15),
                             Variant(Bytes(bytes)),
                             Dec("-1.50"),
                             Variant(VariantDate{-1.25}),
                             Variant(u""),
                             Variant(std::u16string(5000, u'ž'))};
  for (const Variant& value : values) list.Append(value);
  for (size_t i = 0; i < values.size(); ++i) EXPECT_EQ(list.Get(i), values[i]) << i;
}

TEST(Arithmetic, ExactNumbersStayExact) {
  EXPECT_EQ(Add(Money(INT64_MAX - 10'001), Int(1)), Money(INT64_MAX - 1));
  EXPECT_EQ(Multiply(Money(15), Money(-5'000)), Money(-8));
  EXPECT_EQ(Multiply(Money(25), Money(1'000)), Money(2));
  EXPECT_EQ(Divide(Int(-7), Variant(2)), Int(-3));
  EXPECT_EQ(Add(Dec("99999999999999999999.9"), Money(1'001)).ToText(),
            u"100000000000000000000.0001");
  EXPECT_EQ(Subtract(Dec("1.25"), Int(100)).ToText(), u"-98.75");
  EXPECT_EQ(Multiply(Dec("-123456789012345678901.5"), Dec("-0.02")).ToText(),
            u"2469135780246913578.03");
}

TEST(Arithmetic, WhatDoesNotFitIsRefused) {
  const Variant huge = Dec(std::string(64, '9'));
  for (const auto& [operation, a, b] : {std::tuple{&Add, Int(INT64_MAX), Int(1)},
                                        {&Subtract, Int(0), Int(INT64_MIN)},
                                        {&Divide, Int(INT64_MIN), Int(-1)},
                                        {&Multiply, Money(INT64_MAX), Int(INT64_MAX)},
                                        {&Multiply, Variant(1e200), Variant(1e200)},
                                        {&Multiply, huge, huge}}) {
    const auto calculate = std::bind_front(operation, a, b);
    EXPECT_EQ(CodeOf(calculate), ErrorCode::kNumberOutOfRange) << ToUtf8(a.ToText());
  }
}

// Texts of two letters begin nearly everywhere as the piece does, and so need the method for those.
TEST(TextSearch, FindsTheFirstPlaceAsThePlainSearchDoes) {
  std::mt19937 random(7);
  const auto make_text = [&](size_t most) {
    std::u16string text(random() % most, u'a');
    for (char16_t& c : text) c = random() % 9 == 0 ? u'b' : u'a';
    return text;
  };
  for (int i = 0; i < 20'000; ++i) {
    const std::u16string text = make_text(300);
    const std::u16string piece = make_text(i % 2 == 0 ? 12 : 60);
    ASSERT_EQ(FindText(text, piece), text.find(piece)) << ToUtf8(text) << " " << ToUtf8(piece);
  }
}

TEST(Interval, MovesOnOneStraightScale) {
  constexpr int64_t kHour = 3'600'000;
  for (const auto& [from, interval, to] :
       {std::tuple{u"2014-01-31 10:00:00", Interval{1, 0}, u"2014-02-28 10:00:00"},
        {u"1899-12-30 01:00:00", {0, -2 * kHour}, u"1899-12-29 23:00:00"},
        {u"1800-01-01 23:00:00", {-13, 25 * kHour}, u"1798-12-03 00:00:00"}})
    EXPECT_EQ(Variant(IncDateTime(Moment(from).ToDate(), interval)), Moment(to));
  EXPECT_EQ(Subtract(Moment(u"1800-01-02 06:00:00"), Moment(u"1800-01-01 18:00:00")), Variant(0.5));
  EXPECT_EQ(CodeOf([] {
              IncDateTime(Moment(u"9999-12-31 23:00:00").ToDate(), {0, kHour});
            }),
            ErrorCode::kNumberOutOfRange);
}

}  // namespace
}  // namespace nx
