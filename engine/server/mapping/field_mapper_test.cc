#include "engine/server/mapping/field_mapper.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "engine/base/value/decimal.h"
#include "engine/base/value/value_text.h"
#include "engine/dictionary/descriptor/data_dictionary.h"

namespace nx {
namespace {

using enum TnxFieldType;
using enum TnxDataLossAction;

struct Column {
  Column(TnxFieldType type, int32_t units = 0, int32_t decimals = 0, uint16_t page = 0)  // NOLINT
      : setup{type, units, decimals}, code_page(page) {}
  FieldSetup setup;
  uint16_t code_page;
};

const TnxFieldDescriptor& Add(TnxDataDictionary& table, const Column& column) {
  TnxFieldsDescriptor& fields = table.FieldsDescriptor();
  TnxFieldDescriptor& field =
      fields.AddField(fmt::format("F{}", fields.FieldCount()), "", column.setup);
  TnxLocaleDescriptor& locale = field.AddLocaleDescriptor();
  locale.SetLocale(column.code_page == 0 ? 0 : 0x405);
  locale.ldOverrideStorageCodepage = column.code_page;
  return field;
}

// Values stand as the engine writes them as text; "#" and hexadecimal digits are a field's first
// bytes.
std::vector<std::byte> ToBytes(const TnxFieldDescriptor& field, std::string_view text) {
  std::vector<std::byte> bytes(field.Length());
  if (!text.starts_with('#')) {
    field.fdSetBufferAsVariant(bytes.data(), Variant(ToUtf16(text)));
    return bytes;
  }
  for (size_t i = 0; 2 * i + 1 < text.size(); ++i)
    bytes[i] =
        static_cast<std::byte>(std::stoi(std::string(text.substr(2 * i + 1, 2)), nullptr, 16));
  return bytes;
}

constexpr std::string_view kLost = "lost";
constexpr std::string_view kRefused = "refused";
constexpr std::string_view kSame = "same";

struct Case {
  Column source;
  std::string_view value;
  Column target;
  std::string_view checked;
  std::string_view best_fit = kSame;
};

void Expect(const Case& row, TnxDataLossAction action, std::string_view expected) {
  TnxDataDictionary table;
  const TnxFieldDescriptor& source = Add(table, row.source);
  const TnxFieldDescriptor& target = Add(table, row.target);
  SCOPED_TRACE(fmt::format("{} '{}' to {}, action {}", source.ToString(), row.value,
                           target.ToString(), static_cast<int>(action)));
  const auto mapper = TnxFieldMapper::CreateMapper(source, nullptr, target, nullptr, action);
  std::vector<std::byte> bytes(target.Length());
  if (!mapper) {
    EXPECT_EQ(kRefused, expected);
  } else if (mapper->Map(ToBytes(source, row.value).data(), bytes.data()) == Mapped::kLost) {
    EXPECT_EQ(kLost, expected);
  } else if (expected.starts_with('#')) {
    EXPECT_EQ(bytes, ToBytes(target, expected));
  } else {
    EXPECT_EQ(ToUtf8(target.fdGetBufferAsVariant(bytes.data()).ToText()), expected);
  }
}

TEST(FieldMapper, ConvertsValuesAndTellsOfLosses) {
  const Column text(nxtNullString, 40), wide(nxtWideString, 40), czech(nxtShortString, 40, 0, 1250);
  constexpr std::string_view kGuid = "{01234567-89AB-CDEF-0123-456789ABCDEF}";
  const Case cases[] = {
      // Integers
      {nxtInt16, "300", nxtInt8, kLost, "127"},
      {nxtInt16, "-5", nxtByte, kLost, "0"},
      {nxtInt8, "-128", nxtInt64, "-128"},
      {nxtWord32, "4294967295", nxtInt32, kLost, "2147483647"},
      {nxtAutoInc, "4294967295", nxtInt64, "4294967295"},
      {nxtInt64, "4294967296", nxtBoolean, kLost, "#FF"},
      {nxtInt64, "4294967296", nxtWideChar, kLost, "4"},
      {nxtInt32, "-7", nxtChar, kLost, "-"},
      {nxtInt32, "7", nxtChar, "7"},
      {nxtInt64, "#FFFFFFFFFFFFFF7F", nxtExtended, "#FEFFFFFFFFFFFFFF3D40"},
      {nxtInt64, "1000000000000000000", nxtCurrency, kLost, "922337203685477"},
      {nxtInt64, "1000000000000000123", {nxtBCD, 5, 2}, kLost, "123"},
      {nxtInt32, "-12345", {nxtBCD, 5, 2}, kLost, "-345"},
      {nxtInt32, "999", {nxtBCD, 5, 2}, "999"},
      {nxtInt16, "12345", {nxtWideString, 4}, kLost, "1234"},
      {nxtInt8, "100", {nxtShortString, 3}, "100"},
      {nxtInt8, "-100", {nxtShortString, 3}, kLost, "-10"},
      {nxtInt16, "258", {nxtByteArray, 3}, "#020100"},
      // Booleans
      {nxtBoolean, "#FF", nxtInt16, "1"},
      {nxtBoolean, "#FF", nxtInt64, "1"},
      {nxtBoolean, "#FF", nxtWord16, "1"},
      {nxtBoolean, "#FF", nxtCurrency, "1"},
      {nxtBoolean, "#01", {nxtByteArray, 1}, "#FF"},
      {nxtBoolean, "#02", wide, "1"},
      // Floating point
      {nxtDouble, "2.5", nxtInt32, kLost, "2"},
      {nxtDouble, "3", nxtInt32, "3"},
      {nxtDouble, "9223372036854775808", nxtInt64, kLost, "9223372036854775807"},
      {nxtDouble, "#000000000000F87F", nxtInt16, kLost, "-32768"},
      {nxtExtended, "#FEFFFFFFFFFFFFFF3D40", nxtInt64, "9223372036854775807"},
      {nxtDouble, "-1E300", nxtSingle, kLost, "#FFFF7FFF"},
      {nxtDouble, "1E-300", nxtSingle, kLost, "0"},
      {nxtSingle, "#0000807F", nxtDouble, "INF"},
      {nxtDouble, "0.12345", nxtCurrency, kLost, "0.1235"},
      {nxtDouble, "1.235", {nxtBCD, 9, 2}, kLost, "1.23"},
      {nxtDouble, "1E-70", {nxtBCD, 9, 2}, kLost, "0"},
      {nxtSingle, "0.00005", nxtBoolean, "False"},
      {nxtDouble, "0.00005", nxtBoolean, kLost, "True"},
      {nxtSingle, "0.1", text, "0.100000001490116"},
      {nxtDouble, "1.5", czech, "1,5"},
      {nxtDouble, "123456789012", {nxtNullString, 10}, kLost, "1234567890"},
      {nxtDouble, "1", {nxtByteArray, 4}, kRefused},
      {nxtDouble, "-1.25", nxtDateTime, "12/29/1899 6:00:00 AM"},
      {nxtDouble, "1E300", nxtDateTime, kLost, "12/31/9999 11:59:59 PM"},
      // Money and decimals
      {nxtCurrency, "1.5", nxtBoolean, kLost, "True"},
      {nxtCurrency, "1", nxtBoolean, "True"},
      {nxtCurrency, "3.5", nxtInt64, kLost, "4"},
      {nxtCurrency, "128", nxtInt8, kLost, "127"},
      {nxtCurrency, "0.25", nxtDouble, "0.25"},
      {nxtCurrency, "#FFFFFFFFFFFFFF7F", text, "922337203685477.5807"},
      {{nxtBCD, 9, 4}, "-1.239", {nxtBCD, 9, 2}, kLost, "-1.23"},
      {{nxtFmtBCD, 6, 3}, "123.456", {nxtFmtBCD, 5, 2}, kLost, "123.45"},
      {{nxtFmtBCD, 6, 3}, "-123.456", {nxtFmtBCD, 9, 4}, "-123.456"},
      // Dates and times
      {nxtDateTime, "1/2/2014 12:00", nxtDate, kLost, "1/2/2014"},
      {nxtDateTime, "1/2/2014 12:00", nxtTime, kLost, "#002E9302"},
      {nxtDateTime, "#0000000000408F40", nxtTime, "#E8030000"},
      {nxtDateTime, "1/2/2014", nxtDate, "1/2/2014"},
      {nxtDateTime, "1/2/2014 12:00", nxtDouble, "41641.5"},
      {nxtDateTime, "1/2/2014 12:00", wide, "1/2/2014 12:00:00 PM"},
      {nxtDate, "1/2/2014", nxtDateTime, "1/2/2014"},
      {nxtDate, "12/24/2014", {nxtShortString, 9}, kLost, "12/24/201"},
      {nxtDate, "1/2/2014", {nxtByteArray, 4}, kRefused},
      {nxtDate, "1/2/2014", nxtTime, kRefused, "#00000000"},
      {nxtTime, "13:05", nxtDate, kRefused, "12/30/1899"},
      {nxtTime, "13:05", nxtDateTime, kRefused, "12/30/1899 1:05:00 PM"},
      {nxtTime, "13:05", text, "1:05:00 PM"},
      // GUIDs and bytes
      {nxtGuid, kGuid, {nxtWideString, 38}, kRefused},
      {nxtGuid, kGuid, {nxtWideString, 39}, kGuid},
      {nxtGuid, kGuid, {nxtByteArray, 15}, kRefused},
      {{nxtByteArray, 8}, "#6162636465", {nxtNullString, 4}, kRefused, "abcd"},
      {{nxtByteArray, 3}, "#6162", {nxtShortString, 3}, "#03616200"},
      {{nxtByteArray, 2}, "#0102", {nxtByteArray, 1}, kRefused, "#01"},
      {{nxtByteArray, 2}, "#0102", {nxtByteArray, 3}, "#010200"},
      {{nxtByteArray, 2}, "#0102", nxtGuid, kRefused, "#0102"},
      // Strings and characters
      {{nxtShortString, 9}, "abcdef", {nxtShortString, 5}, kLost, "abcde"},
      {{nxtShortString, 9}, "abcdef", {nxtNullString, 6}, "abcdef"},
      {text, "ab    ", {nxtShortString, 3, 3}, "#02616200"},
      {{nxtNullString, 4, 4}, "#61622020", {nxtNullString, 5, 5}, "#61622020"},
      {wide, "ab cd", {nxtWideString, 3, 3}, kLost, "#610062000000"},
      {czech, "žluť", {nxtNullString, 4, 0, 852}, "#A76C759C"},
      {czech, "žluť", {nxtNullString, 5, 0, 65001}, kLost, "žlu"},
      {{nxtNullString, 9, 0, 65001}, "žluť", {nxtNullString, 5, 0, 65001}, kLost, "žlu"},
      {czech, "žluť", {nxtWideString, 3}, kLost, "žlu"},
      {wide, "žluť", czech, "#049E6C759D"},
      // Letters that the target lacks. A field without a code page has that of the process, 1250.
      {wide, "Žеня", czech, kLost, "Ž???"},
      {text, "žluť", {nxtNullString, 9, 0, 852}, "#A76C759C"},
      {{nxtNullString, 9, 0, 852}, "žluť", text, "#9E6C759D"},
      {text, "žluť", {nxtNullString, 9, 0, 1252}, kLost, "žlu?"},
      {wide, "#3DD8", {nxtNullString, 9, 0, 65001}, kLost, "#EFBFBD"},
      {nxtWideChar, "я", nxtChar, kLost, "?"},
      {wide, "я", nxtChar, kLost, "?"},
      {{nxtByteArray, 1}, "#FF", {nxtNullString, 9, 0, 1251}, "я"},
      {nxtChar, "T", nxtBoolean, "True"},
      {nxtChar, "t", nxtBoolean, kLost, "True"},
      {nxtWideChar, "T", nxtBoolean, kLost, "False"},
      {nxtWideChar, "7", nxtBoolean, kLost, "True"},
      {nxtWideChar, "7", nxtCurrency, "7"},
      {nxtWideChar, "x", nxtInt32, kLost, "0"},
      {nxtWideChar, "x", {nxtByteArray, 1}, kRefused},
      {nxtWideChar, "#0000", czech, "#00"},
      {{nxtChar, 1, 0, 1250}, "ž", {nxtChar, 1, 0, 852}, "#A7"},
      {{nxtChar, 1, 0, 1250}, "ž", {nxtChar, 1, 0, 65001}, kLost},
      {{nxtChar, 1, 0, 852}, "ž", wide, "ž"},
      // Parsed text
      {text, "yes", nxtBoolean, "True"},
      {wide, "maybe", nxtBoolean, kLost, "False"},
      {text, " 1", nxtBoolean, kLost, "False"},
      {text, "300", nxtInt8, kLost, "127"},
      {text, "abc", nxtByte, kLost, "0"},
      {text, "", nxtInt32, kLost, "0"},
      {text, "-12x", nxtInt32, kLost, "12"},
      {wide, " -$1F", nxtInt32, "-31"},
      {text, "-9223372036854775808", nxtInt64, "-9223372036854775808"},
      {text, "99999999999999999999", nxtInt64, kLost, "9223372036854775807"},
      {czech, "1,5", nxtDouble, kLost, "0"},
      {czech, "-1.5e2", nxtDouble, "-150"},
      {text, "1e39", nxtSingle, kLost, "#FFFF7F7F"},
      {text, "0.00001", nxtCurrency, "0"},
      {text, "1e16", nxtCurrency, kLost, "922337203685477.5807"},
      {text, "12.345", {nxtBCD, 9, 2}, kLost, "12.34"},
      {czech, "24.12.2014", nxtDate, "12/24/2014"},
      {czech, "12/24/2014", nxtDate, kLost, "#01000000"},
      {text, "25:00", nxtTime, kLost, "#00000000"},
      {wide, "1/2/2014 13:00", nxtDateTime, "1/2/2014 1:00:00 PM"},
      {text, kGuid, nxtGuid, kGuid},
      {text, "{0}", nxtGuid, kLost, "#00"},
      {wide, "ab", {nxtByteArray, 3}, kLost, "#610062"},
      {wide, "ab", nxtWideChar, kLost, "a"},
      {czech, "ža", {nxtChar, 1, 0, 852}, kLost, "#A7"},
  };
  for (const Case& row : cases) {
    Expect(row, dlaFail, row.checked);
    Expect(row, dlaBestFit, row.best_fit == kSame ? row.checked : row.best_fit);
  }
}

// A row for each source and a column for each target, in the order of the types.
constexpr std::string_view kPairs[kFieldTypeCount] = {
    "xxxxxxxxxxxxxxx.......xxxxx.x..",  // Boolean
    "xxxxxxxxxxxxxxx.......xxxxx.x..",  // Char
    "xxxxxxxxxxxxxxx.......xxxxx.x..",  // WideChar
    "xxxxxxxxxxxxxxx.......xxxxx.x..",  // Byte
    "xxxxxxxxxxxxxxx.......xxxxx.x..",  // Word16
    "xxxxxxxxxxxxxxx.......xxxxx.x..",  // Word32
    "xxxxxxxxxxxxxxx.......xxxxx.x..",  // Int8
    "xxxxxxxxxxxxxxx.......xxxxx.x..",  // Int16
    "xxxxxxxxxxxxxxx.......xxxxx.x..",  // Int32
    "xxxxxxxxxxxxxxx.......xxxxx.x..",  // Int64
    "xxxxxxxxxxxxxxx.......xxxxx.x..",  // AutoInc
    "xxxxxxxxxxxxxxx.......xxxxx.x..",  // Single
    "xxxxxxxxxxxxxxx..x....xxxxx.x..",  // Double
    "xxxxxxxxxxxxxxx.......xxxxx.x..",  // Extended
    "xxxxxxxxxxxxxxx.......xxxxx.x..",  // Currency
    "...............xxx....xxxx.....",  // Date
    "...............xxx....xxxx.....",  // Time
    "............x..xxx....xxxx.....",  // DateTime
    "..................x............",  // Interval
    "...................bbb.bbb...b.",  // Blob
    "...................bbb.bbb...b.",  // BlobMemo
    "...................bbb.bbb...b.",  // BlobGraphic
    "......................xxxx.x...",  // ByteArray
    "xxxxxxxxxxxxxxxxxx.bbbxxxxxxxb.",  // ShortString
    "xxxxxxxxxxxxxxxxxx.bbbxxxxxxxb.",  // NullString
    "xxxxxxxxxxxxxxxxxx.bbbxxxxxxxb.",  // WideString
    "xxxxxxxxxxxxxxx.......xxxxx.x..",  // RecRev
    "......................xxxx.x...",  // Guid
    "xxxxxxxxxxxxxxx.......xxxxx.x..",  // BCD
    "...................bbb.bbb...b.",  // BlobWideMemo
    "..............................x",  // FmtBCD
};

// Values, and for each type in the order of kPairs: "x" holds it, "." must tell of a loss, and "?"
// is left to the cases above.
constexpr struct {
  std::string_view text;
  std::string_view holders;
} kValues[] = {
    {"1", "xxxxxxxxxxxxxxx???....?xxxx.x.x"},
    {"7", ".xxxxxxxxxxxxxx???....?xxxx.x.x"},
    {"-1", "......xxxx.xxxx???....?xxx..x.x"},
    {"1.5", "...........xxxx???....?xxx..x.x"},
    {"128", "...xxx.xxxxxxxx???....?xxxx.x.x"},
    {"256", "....xx.xxxxxxxx???....?xxxx.x.x"},
    {"32768", "....xx..xxxxxxx???....?xxxx.x.x"},
    {"65536", ".....x..xxxxxxx???....?xxxx.x.x"},
    {"2147483648", ".....x...xxxxxx???....?xxxx.x.x"},
    {"4294967296", ".........x.xxxx???....?xxx..x.x"},
    {"z", ".xx...................?xxx....."},
    {"1/2/2014", "............?..x.x....?xxx....."},
    {"1:05:00 PM", "...............?x?....?xxx....."},
    {"1/2/2014 1:05:00 PM", "............?....x....?xxx....."},
    {"{01234567-89AB-CDEF-0123-456789ABCDEF}", "......................?xxx.x..."},
};

// A byte array takes the bytes of any value, and gives them to strings and GUIDs.
void ExpectAsBytes(const Column& column, std::string_view value) {
  TnxDataDictionary table;
  const TnxFieldDescriptor& field = Add(table, column);
  const std::vector<std::byte> stored = ToBytes(field, value);
  const TnxFieldType type = field.FieldType();
  const bool is_string = type >= nxtShortString && type <= nxtWideString;
  std::string bytes = "#";
  for (const std::byte byte : is_string ? FieldText(type, stored) : Bytes(stored))
    bytes += fmt::format("{:02X}", type == nxtBoolean ? 0xFF : std::to_integer<int>(byte));
  Expect({column, value, {nxtByteArray, 80}, {}}, dlaFail, bytes);
  if (is_string) Expect({{nxtByteArray, 1}, "#37", column, {}}, dlaFail, "7");
  if (type == nxtGuid) Expect({{nxtByteArray, 16}, bytes, column, {}}, dlaFail, value);
}

Column Roomy(size_t type_number) {
  const auto type = static_cast<TnxFieldType>(type_number);
  return type == nxtBCD || type == nxtFmtBCD ? Column(type, 20, 4) : Column(type, 40);
}

// What a field shows that was given the value itself.
std::string Shown(const Column& column, std::string_view value) {
  TnxDataDictionary table;
  const TnxFieldDescriptor& field = Add(table, column);
  return ToUtf8(field.fdGetBufferAsVariant(ToBytes(field, value).data()).ToText());
}

TEST(FieldMapper, EveryPairKeepsWhatItsTargetHoldsAndTellsOfTheRest) {
  for (const auto& [text, holders] : kValues) {
    for (size_t from = 0; from < kFieldTypeCount; ++from) {
      if (holders[from] != 'x') continue;
      const Column source = Roomy(from);
      const std::string_view value = source.setup.type == nxtBoolean ? "#01" : text;
      if (source.setup.type != nxtFmtBCD) ExpectAsBytes(source, value);
      for (size_t to = 0; to < kFieldTypeCount; ++to) {
        if (kPairs[from][to] != 'x' || holders[to] == '?') continue;
        const Column target = Roomy(to);
        const bool never = source.setup.type == nxtDate && target.setup.type == nxtTime;
        Expect({source, value, target, {}}, dlaFail,
               holders[to] == 'x' ? Shown(target, text) : std::string(never ? kRefused : kLost));
      }
    }
  }
}

// Whatever a damaged record holds, nothing is thrown and nothing behind the target is touched.
void MapNoise(const TnxFieldMapper& mapper, uint32_t source_size, uint32_t target_size) {
  constexpr std::byte kGuard{0xA5};
  std::mt19937 random(source_size);
  std::vector<std::byte> source(source_size, std::byte{0xFF}), target(target_size + 1, kGuard);
  for (int round = 0; round < 20; ++round) {
    std::ignore = mapper.Map(source.data(), target.data());
    ASSERT_EQ(target.back(), kGuard);
    std::ranges::generate(source, [&] { return static_cast<std::byte>(random()); });
  }
}

TEST(FieldMapper, ServesExactlyThePairsOfTheMatrixAndStaysInsideTheirFields) {
  TnxDataDictionary table;
  std::vector<const TnxFieldDescriptor*> large, small;
  for (int type = 0; type < kFieldTypeCount; ++type) {
    large.push_back(&Add(table, {static_cast<TnxFieldType>(type), 40}));
    small.push_back(&Add(table, {static_cast<TnxFieldType>(type), 1, 0, 932}));
  }
  for (size_t from = 0; from < kFieldTypeCount; ++from) {
    for (size_t to = 0; to < kFieldTypeCount; ++to) {
      SCOPED_TRACE(large[from]->ToString() + " to " + large[to]->ToString());
      if (kPairs[from][to] == 'b') continue;  // BLOBs need tables
      for (const TnxFieldDescriptor* target : {large[to], small[to]}) {
        const auto mapper =
            TnxFieldMapper::CreateMapper(*large[from], nullptr, *target, nullptr, dlaBestFit);
        if (mapper) MapNoise(*mapper, large[from]->Length(), target->Length());
        const auto of_small =
            TnxFieldMapper::CreateMapper(*small[from], nullptr, *target, nullptr, dlaBestFit);
        if (of_small) MapNoise(*of_small, small[from]->Length(), target->Length());
        EXPECT_TRUE(target == small[to] || mapper.has_value() == (kPairs[from][to] == 'x'));
      }
    }
  }
}

}  // namespace
}  // namespace nx
