#include "engine/base/stream/value_stream.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <functional>

#include "engine/base/value/decimal.h"

namespace nx {
namespace {

using Write = std::function<void(TnxWriter&)>;

std::string Hex(Bytes bytes) {
  std::string hex;
  for (const std::byte byte : bytes)
    hex += fmt::format("{}{:02X}", hex.empty() ? "" : " ", std::to_integer<int>(byte));
  return hex;
}

std::vector<std::byte> FromHex(std::string_view hex) {
  std::vector<std::byte> bytes;
  for (size_t i = 0; i < hex.size(); i += 3)
    bytes.push_back(static_cast<std::byte>(std::stoi(std::string(hex.substr(i, 2)), nullptr, 16)));
  return bytes;
}

std::string Written(const Write& write) {
  TnxMemoryStream stream;
  {
    TnxWriter writer(stream);
    write(writer);
  }
  return Hex(stream.Memory());
}

// Reads from bytes and tells how many were left behind what was read. A reader of the bytes and one
// of a stream do the same.
template <typename Read>
auto ReadFrom(std::string_view hex, Read read, int64_t* left = nullptr) {
  std::vector<std::byte> bytes = FromHex(hex);
  const auto from_memory = [&] {
    TnxReader reader{Bytes(bytes)};
    return read(reader);
  };
  TnxStaticMemoryStream stream(bytes);
  auto value = [&] {
    TnxReader reader(stream);
    try {
      return read(reader);
    } catch (const EnxReadError&) {
      EXPECT_THROW(from_memory(), EnxReadError) << hex;
      throw;
    }
  }();
  EXPECT_TRUE(from_memory() == value) << hex;
  if (left != nullptr) *left = stream.Size() - stream.Position();
  return value;
}

TEST(ValueStreamTest, WritesTheGivenBytes) {
  const std::string long_text(256, 'x');
  const struct {
    Write write;
    std::string hex;
  } cases[] = {
      {[](auto& w) { w.WriteInteger(127); }, "02 7F"},
      {[](auto& w) { w.WriteInteger(128); }, "03 80 00"},
      {[](auto& w) { w.WriteInteger(-32769); }, "04 FF 7F FF FF"},
      {[](auto& w) { w.WriteInteger(2147483648); }, "13 00 00 00 80 00 00 00 00"},
      {[](auto& w) { w.WriteBoolean(true); }, "09"},
      {[](auto& w) { w.WriteString(""); }, "12 00 00 00 00"},
      {[](auto& w) { w.WriteString("abc"); }, "06 03 61 62 63"},
      {[](auto& w) { w.WriteString("abč"); }, "14 04 00 00 00 61 62 C4 8D"},
      {[](auto& w) { w.WriteString("Да"); }, "12 02 00 00 00 14 04 30 04"},
      {[](auto& w) { w.WriteWideString(u"a"); }, "12 01 00 00 00 61 00"},
      {[](auto& w) { w.WriteAnsiStrings({"č"}); }, "01 06 01 E8 00"},
      {[](auto& w) { w.WriteIdent("FALSE"); }, "08"},
      {[](auto& w) { w.WriteIdent("EDV"); }, "07 03 45 44 56"},
      {[](auto& w) { w.WriteFloat(-1.5); }, "05 00 00 00 00 00 00 00 C0 FF BF"},
      {[](auto& w) { w.WriteSingle(1.5F); }, "0F 00 00 C0 3F"},
      {[](auto& w) { w.WriteDouble(1.5); }, "15 00 00 00 00 00 00 F8 3F"},
      {[](auto& w) { w.WriteCurrency({15000}); }, "10 98 3A 00 00 00 00 00 00"},
      {[](auto& w) { w.WriteDate({1.5}); }, "11 00 00 00 00 00 00 F8 3F"},
      {[](auto& w) {
         w.WriteStrings({"a", "b"});
       },
       "01 06 01 61 06 01 62 00"},
      {[](auto& w) { w.WriteGuid(*nxStrToGuid("{01020304-0506-0708-090A-0B0C0D0E0F10}")); },
       "0A 10 00 00 00 04 03 02 01 06 05 08 07 09 0A 0B 0C 0D 0E 0F 10"},
      {[](auto& w) { w.WriteVariant(Variant()); }, "0D"},
      {[](auto& w) { w.WriteVariant(Variant::Null()); }, "00"},
      {[](auto& w) { w.WriteVariant(Variant(uint32_t{200})); }, "03 C8 00"},
      {[](auto& w) { w.WriteVariant(Variant(1.5)); }, "05 00 00 00 00 00 00 00 C0 FF 3F"},
      {[](auto& w) { w.WriteVariant(Variant(nxStrToBcd("2.5"))); }, "06 03 32 2E 35"},
  };
  for (const auto& c : cases) EXPECT_EQ(Written(c.write), c.hex);
  EXPECT_EQ(Written([&](auto& w) { w.WriteString(long_text); }).substr(0, 17), "0C 00 01 00 00 78");
  EXPECT_EQ(Written([&](auto& w) { w.WriteString(long_text.substr(1)); }).substr(0, 8), "06 FF 78");
}

TEST(ValueStreamTest, ReadsEveryFormOfAValue) {
  const auto text = [](TnxReader& r) { return r.ReadString(); };
  for (const char* hex : {"06 02 61 E8", "0C 02 00 00 00 61 E8", "14 03 00 00 00 61 C4 8D",
                          "12 02 00 00 00 61 00 0D 01"}) {
    EXPECT_EQ(ReadFrom(hex, text), "ač") << hex;
    EXPECT_EQ(ReadFrom(hex, [](TnxReader& r) { return r.ReadWideString(); }), u"ač") << hex;
    EXPECT_EQ(ReadFrom(hex, [](TnxReader& r) { return r.ReadVariant(); }), Variant(u"ač")) << hex;
  }
  EXPECT_EQ(ReadFrom("14 03 00 00 00 61 C4 62", text), "a\uFFFDb");
  const auto real = [](TnxReader& r) { return r.ReadFloat(); };
  for (const char* hex :
       {"05 00 00 00 00 00 00 00 C0 00 40", "15 00 00 00 00 00 00 08 40", "02 03"})
    EXPECT_EQ(ReadFrom(hex, real), 3) << hex;
  EXPECT_EQ(ReadFrom("02 FF", [](TnxReader& r) { return r.ReadInt64(); }), -1);
  EXPECT_EQ(ReadFrom("02 03", [](TnxReader& r) { return r.ReadCurrency().scaled; }), 30000);
  EXPECT_EQ(ReadFrom("87 01 61", [](TnxReader& r) { return r.ReadIdent(); }), "a");
  EXPECT_EQ(ReadFrom("0D", [](TnxReader& r) { return r.ReadIdent(); }), "nil");
  EXPECT_TRUE(ReadFrom("0A FF FF FF FF", [](TnxReader& r) { return r.ReadBytes(); }).empty());
  EXPECT_EQ(ReadFrom("0F 00 00 C0 3F", [](TnxReader& r) { return r.ReadVariant(); }), Variant(1.5));
  EXPECT_EQ(ReadFrom("03 C8 00", [](TnxReader& r) { return r.ReadVariant(); }),
            Variant(int16_t{200}));
}

TEST(ValueStreamTest, RefusesWhatWasNotAskedFor) {
  const struct {
    std::string hex;
    std::function<void(TnxReader&)> read;
    std::string message;
  } cases[] = {
      {"13 01 00 00 00 00 00 00 00", [](auto& r) { r.ReadInteger(); }, "Invalid property value"},
      {"0A 0F 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00", [](auto& r) { r.ReadGuid(); },
       "Invalid property value"},
      {"02 01", [](auto& r) { r.ReadString(); }, "Invalid property value"},
      {"02 01", [](auto& r) { r.ReadListBegin(); }, "Invalid property value"},
      {"01 00", [](auto& r) { r.ReadVariant(); }, "Stream read error"},
      {"16", [](auto& r) { r.SkipValue(); }, "Invalid property value"},
      // Lengths that the stream can't have.
      {"12 01 00 00 00 61", [](auto& r) { r.ReadString(); }, "Stream read error"},
      {"12 FF FF FF 7F 61 00", [](auto& r) { r.ReadWideString(); }, "Stream read error"},
      {"14 FF FF FF FF", [](auto& r) { r.ReadString(); }, "Stream read error"},
      {"0A FF FF FF 7F", [](auto& r) { r.ReadBytes(); }, "Stream read error"},
      {"0C FF FF FF 7F", [](auto& r) { r.SkipValue(); }, "Stream read error"},
      {"01 02 01", [](auto& r) { r.SkipValue(); }, "Stream read error"},
      {"", [](auto& r) { r.NextValue(); }, "Stream read error"},
  };
  for (const auto& c : cases) {
    std::string message;
    try {
      ReadFrom(c.hex, [&](TnxReader& r) { return c.read(r), 0; });
    } catch (const EnxReadError& e) {
      message = e.ErrorString();
    }
    EXPECT_EQ(message, c.message) << c.hex;
  }
}

TEST(ValueStreamTest, RefusesALengthBeforeItTakesAnything) {
  for (const char* const hex :
       {"12 02 00 00 00 61 00", "14 03 00 00 00 61 62", "0C 03 00 00 00 61 62"}) {
    ReadFrom(hex, [&](TnxReader& reader) {
      EXPECT_THROW(reader.ReadString(), EnxReadError);
      EXPECT_EQ(reader.BytesLeft(), 2) << hex;
      return 0;
    });
  }
  ReadFrom("0A 03 00 00 00 61 62", [](TnxReader& reader) {
    EXPECT_THROW(reader.ReadBytes(), EnxReadError);
    EXPECT_EQ(reader.BytesLeft(), 2);
    return 0;
  });
}

// Bodies go from one reader to the next, and bytes without a tag stand between values.
TEST(ValueStreamTest, LeavesTheStreamBehindTheLastValue) {
  int64_t left;
  const auto skip_and_read = [](TnxReader& r) {
    r.SkipValue();  // a list with a list in it
    EXPECT_TRUE(r.EndOfList());
    r.ReadListEnd();
    std::array<std::byte, 2> raw;
    r.Read(raw);
    EXPECT_EQ(r.BytesLeft(), 3);
    return Hex(raw);
  };
  EXPECT_EQ(ReadFrom("01 06 01 61 01 02 05 00 08 00 00 AA BB 02 01 09", skip_and_read, &left),
            "AA BB");
  EXPECT_EQ(left, 3);
}

// Values meet the ends of the buffers of writer and reader at every offset.
TEST(ValueStreamTest, CarriesMoreThanItsBuffer) {
  TnxMemoryStream stream;
  {
    TnxWriter writer(stream);
    for (int64_t i = 0; i < 3000; ++i) {
      writer.WriteInteger(i * 65537);
      writer.WriteString(std::string(static_cast<size_t>(i % 7), 'x'));
    }
    writer.WriteBytes(std::vector<std::byte>(10000, std::byte{7}));
  }
  stream.Seek(0, TnxStream::Origin::kStart);
  TnxReader reader(stream);
  for (int64_t i = 0; i < 3000; ++i) {
    ASSERT_EQ(reader.ReadInt64(), i * 65537);
    ASSERT_EQ(reader.ReadString().size(), static_cast<size_t>(i % 7));
  }
  EXPECT_EQ(reader.ReadBytes(), std::vector<std::byte>(10000, std::byte{7}));
  EXPECT_EQ(reader.BytesLeft(), 0);
}

}  // namespace
}  // namespace nx
