/*
 * Checks the conversion between a field's bytes and a Variant in both directions, with tables of
 * shapes, bytes, values and expected refusals. Stores into a field go through Write, which hands
 * the value to nxVariantToFieldFmt with the regional format kFormat and returns either the bytes
 * or the message of the exception, so one string column can expect both. FieldText and
 * nxVariantToFieldBytes are called directly. The expected numbers are in little-endian byte order.
 */
#include "engine/base/value/native_value.h"

#include <gtest/gtest.h>

#include "engine/base/error.h"
#include "engine/base/locale/format_settings.h"
#include "engine/base/value/decimal.h"

namespace nx {
namespace {

using enum TnxFieldType;
using std::string_literals::operator""s;

// The result is a view, so the string must live for as long as the bytes are read.
Bytes AsBytes(const std::string& text) { return std::as_bytes(std::span(text)); }

// Day first, with a decimal comma and points in dates: "1,5" and "1.1.2000" can be read, while
// "1.5" and "2000-01-01" have to be refused.
const FormatSettings kFormat = [] {
  FormatSettings format;
  format.decimal_separator = u',';
  format.date_separator = u'.';
  format.short_date_format = u"d.M.yyyy";
  return format;
}();

// The field's bytes after the value was written into it, or the message of the refusal.
std::string Write(const FieldShape& shape, const Variant& value, bool allow_truncation = false) {
  // The filler shows bytes that the writer leaves alone: "\2ab\0" matches only if the unused byte
  // behind the text was really set to zero.
  std::string field(shape.length, '\xCC');
  try {
    nxVariantToFieldFmt(kFormat, shape, allow_truncation, value,
                        std::as_writable_bytes(std::span(field)));
    return field;
  } catch (const EnxBaseException& e) {
    return e.ErrorString();
  }
}

// Fields and what they read as; most are written from the same value again.
TEST(NativeValueTest, FieldsBecomeVariantsAndBack) {
  const struct {
    FieldShape shape;
    std::string bytes;
    Variant value;
    // False where the value can't tell which bytes it came from: 5 reads as true, but so may other
    // bytes, and a packed decimal of zero bytes lacks the 5 and 2 that a write puts in front.
    bool writes_back = true;
  } cases[] = {
      {{nxtBoolean, 0, 0, 0, 1}, "\5", Variant(true), false},
      {{nxtChar, 0, 0, 0, 1}, "\xE8", Variant(u"č")},
      {{nxtFmtBCD, 0, 5, 2, 5}, "\0\0\0\0\0"s, Variant(nxStrToBcd("0")), false},
      {{nxtChar, 1250, 0, 0, 1}, "\xE8", Variant(u"č")},
      {{nxtWideChar, 0, 0, 0, 2}, "\x0D\1", Variant(u"č")},
      {{nxtByte, 0, 0, 0, 1}, "\xFF", Variant(uint8_t{255})},
      {{nxtInt16, 0, 0, 0, 2}, "\xFE\xFF", Variant(int16_t{-2})},
      {{nxtWord32, 0, 0, 0, 4}, "\0\x94\x35\x77"s, Variant(int32_t{2000000000})},
      {{nxtWord32, 0, 0, 0, 4}, "\0\x5E\xD0\xB2"s, Variant(3e9)},
      {{nxtInt64, 0, 0, 0, 8}, "\1\0\0\0\0\0\0\x80"s, Variant(INT64_MIN + 1)},
      {{nxtSingle, 0, 0, 0, 4}, "\0\0\xC0\x3F"s, Variant(1.5)},
      {{nxtExtended, 0, 0, 0, 10}, "\0\0\0\0\0\0\0\xC0\xFF\x3F"s, Variant(1.5)},
      {{nxtCurrency, 0, 0, 4, 8}, "\x98\x3A\0\0\0\0\0\0"s, Variant(Currency{15000})},
      {{nxtDate, 0, 0, 0, 4}, "\x8$\xB\0"s, Variant(VariantDate{36526})},  // 2000-01-01
      {{nxtTime, 0, 0, 0, 4}, "\0\x2E\x93\2"s, Variant(VariantDate{0.5})},
      {{nxtDateTime, 0, 0, 0, 8},
       "\x00\x00\x07\x5B\xC2\xAF\xCC\x42"s,
       Variant(VariantDate{36526.5})},
      {{nxtByteArray, 0, 3, 0, 3}, "\1\2\0"s, Variant(AsBytes("\1\2\0"s))},
      {{nxtShortString, 1250, 3, 0, 4}, "\2\xE8x\0"s, Variant(u"čx")},
      {{nxtNullString, 1250, 3, 3, 4}, "ab\0\0"s, Variant(u"ab ")},  // of a fixed length
      {{nxtWideString, 0, 3, 3, 8}, "\x0D\1\0\0\0\0\0\0"s, Variant(u"č  ")},
      {{nxtGuid, 0, 0, 0, 16},
       "\3\2\1\0\5\4\7\6\x8\x9\xA\xB\xC\xD\xE\xF"s,
       Variant(u"{00010203-0405-0607-0809-0A0B0C0D0E0F}")},
      {{nxtFmtBCD, 0, 5, 2, 5}, "\5\x82\0\x12\x30"s, Variant(nxStrToBcd("-001.23"))},
  };
  for (const auto& c : cases) {
    const std::string name(nxFieldTypeName(c.shape.type));
    const Variant value = nxFieldToVariant(c.shape, AsBytes(c.bytes));
    // Decimals are compared as numbers. The == for the other kinds also demands the same kind, so
    // an int32_t 255 would fail where a uint8_t 255 is expected.
    if (c.value.GetKind() == Variant::Kind::kDecimal) {
      EXPECT_EQ(nxBcdCompare(value.DecimalValue(), c.value.DecimalValue()), 0);
    } else {
      EXPECT_EQ(value, c.value) << name;
    }
    if (!c.writes_back) continue;
    // Writes the value that was just read, so padding must vanish again: "ab\0\0" of fixed length
    // 3 reads as "ab " and has to come back without the blank.
    EXPECT_EQ(Write(c.shape, value), c.bytes) << name;
  }
}

// Integers drop the fraction, so 255.9 becomes 255 and -0.5 becomes 0 even in an unsigned byte.
// Decimals differ by type: 99.995 in the nxtBCD field with two decimals rounds to 100.00, stored
// as 1000000 ten-thousandths, while 1.239 in the nxtFmtBCD field is cut to 1.23.
TEST(NativeValueTest, WritingConvertsOrRefuses) {
  const FieldShape byte{nxtByte, 0, 3, 0, 1};
  const FieldShape word32{nxtWord32, 0, 10, 0, 4};
  const FieldShape real{nxtDouble, 0, 0, 0, 8};
  const FieldShape date{nxtDate, 0, 0, 0, 4};
  const FieldShape date_time{nxtDateTime, 0, 0, 0, 8};
  const FieldShape money{nxtBCD, 0, 4, 2, 8};
  const FieldShape decimal{nxtFmtBCD, 0, 5, 2, 5};
  const struct {
    FieldShape shape;
    Variant value;
    // An empty string expects a refusal with an empty message; a field that was written has at
    // least one byte and can't come back empty.
    std::string result;
  } cases[] = {
      {byte, Variant(300), "Value out of range for the target column type: 300"},
      {byte, Variant(255.9), "\xFF"},
      {byte, Variant(-0.5), "\0"s},
      {word32, Variant(-1), "Value out of range for the target column type: -1"},
      {word32, Variant(4294967295.0), "\xFF\xFF\xFF\xFF"},
      {real, Variant(u"1,5"), "\0\0\0\0\0\0\xF8\x3F"s},
      {real, Variant(u"1.5"), "'1.5' is not a valid floating point value"},
      {{nxtSingle, 0, 0, 0, 4}, Variant(1e39), ""},
      {date, Variant(u"1.1.2000"), "\x8$\xB\0"s},
      {date_time, Variant(0), "0 (zero) is not a valid timestamp"},
      {date_time, Variant(u"2000-01-01"), "'2000-01-01' is not a valid date and time"},
      {money, Variant(99.995), "\x40\x42\x0F\0\0\0\0\0"s},
      {money, Variant(u"101,00"), "BCD overflow"},
      {decimal, Variant(1.239), "\5\2\0\x12\x30"s},
      {decimal, Variant(1234.5), "BCD overflow"},
      {{nxtChar, 1250, 1, 0, 1}, Variant(u"ab"), "Invalid char format (length must be exactly 1)"},
      {{nxtGuid, 0, 0, 0, 16}, Variant(u"{1}"), "'{1}' is not a valid GUID value"},
  };
  for (const auto& c : cases) EXPECT_EQ(Write(c.shape, c.value), c.result);
}

// Text with 19 digits, such as 922337203685477,5807, would lose some of them in a double. Where
// the value starts as a double, four decimals must restore it: near 1e12 doubles lie 2^-13 apart,
// so 999999999999.9999 is held as about 999999999999.99988.
TEST(NativeValueTest, LargeAmountsKeepAllTheirDigits) {
  const FieldShape money{nxtCurrency, 0, 0, 0, 8};
  const FieldShape scaled{nxtBCD, 0, 20, 4, 8};
  const FieldShape packed{nxtFmtBCD, 0, 20, 4, 12};
  const struct {
    FieldShape shape;
    Variant value;
    std::u16string stored;
  } cases[] = {
      {scaled, Variant(u"922337203685477,5807"), u"922337203685477.5807"},
      {scaled, Variant(u"1,5E1"), u"15"},
      {money, Variant(u" 900719925474.0993 "), u"900719925474.0993"},
      {money, Variant(-999999999999.9999), u"-999999999999.9999"},
      {money, Variant(12345678901234.56), u"12345678901234.56"},
      {packed, Variant(999999999999.9999), u"999999999999.9999"},
      {packed, Variant(0.7 + 0.1), u"0.8"},
  };
  for (const auto& c : cases)
    EXPECT_EQ(nxFieldToVariant(c.shape, AsBytes(Write(c.shape, c.value))).ToText(), c.stored);
}

TEST(NativeValueTest, AByteArrayAsTextHasACharacterForEachByte) {
  // The zero byte must not end the text, and 0xE8 becomes è, the character with that code, not č
  // as in code page 1250.
  EXPECT_EQ(nxVarByteArrayToStr(Variant(AsBytes("a\0\xE8"s))), u"a\0è"s);
}

// Bytes count as well as characters: "a表表" has the three characters allowed but takes 1 + 2 + 2 =
// 5 bytes in code page 932, and is refused even with cutting. Surplus blanks at the end may go
// without permission in the nxtNullString and in the fixed-length short string, but not in the
// short string of varying length.
TEST(NativeValueTest, TextIsCutOnlyWhenAllowed) {
  const std::u16string ten = u"abcdefghij";
  const std::string too_wide = "Source string data is too wide ";
  const struct {
    FieldShape shape;
    std::u16string text;
    bool cut;
    std::string result;
  } cases[] = {
      {{nxtNullString, 0, 7, 0, 8}, ten, false, too_wide + "(10) for the target field (7)"},
      {{nxtNullString, 0, 7, 0, 8}, ten, true, "abcdefg\0"s},
      {{nxtNullString, 1250, 7, 0, 8}, ten, false, too_wide + "for the target field (7)"},
      {{nxtNullString, 1250, 7, 0, 8}, ten, true, "abcdefg\0"s},
      {{nxtNullString, 932, 3, 0, 4}, u"a表表", true, too_wide + "for the target field (3)"},
      {{nxtNullString, 1250, 3, 0, 4}, u"ab   ", false, "ab \0"s},
      {{nxtShortString, 1250, 3, 0, 4}, u"ab   ", false, too_wide + "for the target field (3)"},
      {{nxtShortString, 0, 3, 3, 4}, u"ab   ", false, "\2ab\0"s},
      {{nxtWideString, 0, 2, 0, 6}, u"abc", false, too_wide + "(6) for the target field (4)"},
      {{nxtWideString, 0, 2, 0, 6}, u"abc", true, "a\0b\0\0\0"s},
  };
  for (const auto& c : cases) EXPECT_EQ(Write(c.shape, Variant(c.text), c.cut), c.result);
}

// Records come from clients: no length in them and no missing terminator leads out of the field.
TEST(NativeValueTest, TextEndsWithItsField) {
  // "\xFF" stands apart from "ab" because a hex escape swallows the hex digits that follow it.
  // That length of 255 is held to the two bytes present, and the wide field of five bytes loses
  // its odd last one.
  const struct {
    TnxFieldType type;
    std::string field;
    std::string text;
  } cases[] = {
      {nxtShortString,
       "\xFF"
       "ab",
       "ab"},
      {nxtShortString, "\1ab", "a"},
      {nxtShortString, "", ""},
      {nxtNullString, "abc", "abc"},
      {nxtNullString, "a\0c"s, "a"},
      {nxtWideString, "a\0b\0c"s, "a\0b\0"s},
      {nxtWideString, "a\0\0\0c\0"s, "a\0"s},
  };
  for (const auto& c : cases) {
    const Bytes text = FieldText(c.type, AsBytes(c.field));
    EXPECT_TRUE(std::ranges::equal(text, AsBytes(c.text))) << c.text;
  }
}

// The shapes leave length at 0 and the value sets the size: "čaj" is stored whole although units
// says 2. Null gives no bytes, and neither does a number for a blob.
TEST(NativeValueTest, ValuesAloneTakeTheBytesTheyNeed) {
  const struct {
    FieldShape shape;
    Variant value;
    std::string bytes;
  } cases[] = {
      {{nxtInt32}, Variant::Null(), ""},
      {{nxtInt32}, Variant(-2.0), "\xFE\xFF\xFF\xFF"},
      {{nxtDate}, Variant(u"'2000-01-01'"), "\x8$\xB\0"s},
      {{nxtNullString, 1250, 2},
       Variant(u"čaj"),
       "\xE8"
       "aj\0"s},
      {{nxtNullString, 1250, 5, 5}, Variant(u"ab "), "ab\0"s},
      {{nxtShortString, 1250, 2},
       Variant(u"čaj"),
       "\3\xE8"
       "aj"},
      {{nxtWideString}, Variant(u"a"), "a\0\0\0"s},
      {{nxtByteArray}, Variant(AsBytes("xy")), "xy"},
      {{nxtFmtBCD, 0, 5, 2}, Variant(1), "\5\2\0\x10\0"s},
      {{nxtBlob}, Variant(1), ""},
  };
  for (const auto& c : cases)
    EXPECT_TRUE(std::ranges::equal(nxVariantToFieldBytes(c.shape, c.value), AsBytes(c.bytes)))
        << nxFieldTypeName(c.shape.type);
  // The length of a short string stands in one byte, so 255 characters fit and 256 don't.
  EXPECT_THROW(nxVariantToFieldBytes({nxtShortString}, Variant(std::u16string(256, u'a'))),
               EnxBaseException);
}

}  // namespace
}  // namespace nx
