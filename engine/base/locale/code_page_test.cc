/*
 * Checks single-byte, two-byte and UTF-8 pages in both directions: fixed samples, every byte of
 * every listed page, broken pairs, buffers that are too small, the process's own page and the
 * names. AsBytes and AsString carry the bytes in and out of std::string.
 */
#include "engine/base/locale/code_page.h"

#include <gtest/gtest.h>

#include "engine/base/error.h"

namespace nx {
namespace {

using std::string_literals::operator""s;

// A view only: the string has to live until the conversion is done.
Bytes AsBytes(const std::string& text) { return std::as_bytes(std::span(text)); }
std::string AsString(const AnsiText& text) {
  return {reinterpret_cast<const char*>(text.Content().data()), text.Size()};
}

TEST(CodePageTest, ConvertsBothWays) {
  const struct {
    uint16_t page;
    std::string bytes;
    std::u16string text;
  } cases[] = {
      {1250, "P\xF8\xEDli\x9A \x9Elu\x9Dou\xE8k\xFD \x80\x81", u"Příliš žluťoučký €\u0081"},
      {1251, "\xC4\xE0", u"Да"},
      {852, "\xA7\x85\x1A\x7F", u"žů\u001A\u007F"},
      {932, "a\x83\x5C\x95\x5C\xB1", u"aソ表ｱ"},  // trail bytes that are ASCII letters
      {936, "\x80\xC4\xE3", u"€你"},
      {65001, "a\xC5\xBE\xF0\x9F\x98\x80", u"až😀"},
  };
  for (const auto& c : cases) {
    const CodePage& page = CodePage::For(c.page);
    EXPECT_EQ(page.Decode(AsBytes(c.bytes)), c.text) << c.page;
    // Encoding must give the very same bytes back, so a sample can use only the code that AddCode
    // keeps for a character.
    EXPECT_EQ(AsString(page.Encode(c.text)), c.bytes) << c.page;
  }
}

TEST(CodePageTest, EveryPageKeepsAsciiAndWhatItDecodes) {
  for (const NamedCodePage& known : nxCodePageList()) {
    const CodePage& page = CodePage::For(known.number);
    for (int byte = 0; byte < 256; ++byte) {
      const std::string text(1, static_cast<char>(byte));
      const std::u16string decoded = page.Decode(AsBytes(text));
      ASSERT_EQ(decoded.size(), 1u);
      EXPECT_TRUE(byte >= 0x80 || decoded[0] == byte) << known.name;
      // Lead bytes and bytes without a character decode to U+FFFD when alone and cannot come back,
      // so they are excused.
      EXPECT_TRUE(decoded[0] == 0xFFFD || AsString(page.Encode(decoded)) == text) << known.name;
    }
  }
}

TEST(CodePageTest, MalformedPairsLoseNoAscii) {
  const CodePage& page = CodePage::For(932);
  // 0x83 opens a pair, but the quote after it is no trail byte, so the lead becomes U+FFFD and the
  // quote stays. The last 0x83 has nothing after it.
  EXPECT_EQ(page.Decode(AsBytes("\x83'x\x83"s)), u"\uFFFD'x\uFFFD");
}

TEST(CodePageTest, EncodingTellsWhatHappened) {
  using Fit = CodePage::Fit;
  // In the last row eight units go through CopyAscii, then "i", "?" and "k" fill the 11 bytes, and
  // kNoRoom outranks the replacement. In page 932 the second "表" needs two bytes where one is
  // left.
  const struct {
    uint16_t page;
    std::u16string text;
    size_t room;
    std::string bytes;
    Fit fit;
  } cases[] = {
      {1250, u"ab", 2, "ab", Fit::kWhole},
      {1250, u"aДb", 3, "a?b", Fit::kReplaced},
      {1250, u"aДb", 2, "a?", Fit::kNoRoom},
      {932, u"a表表", 4, "a\x95\x5C", Fit::kNoRoom},
      {65001, u"až", 2, "a", Fit::kNoRoom},
      {65001, u"až", 3, "a\xC5\xBE", Fit::kWhole},
      {1250, u"", 0, "", Fit::kWhole},
      {1250, u"abcdefghiДklmnopq", 11, "abcdefghi?k", Fit::kNoRoom},
  };
  for (const auto& c : cases) {
    std::vector<std::byte> buffer(c.room);
    const CodePage::Encoded encoded = CodePage::For(c.page).Encode(c.text, buffer);
    EXPECT_EQ(AsString(AnsiText(Bytes(buffer).first(encoded.size))), c.bytes);
    EXPECT_EQ(encoded.fit, c.fit) << c.bytes;
  }
}

TEST(CodePageTest, DecodingNeverLeavesItsBuffer) {
  for (const uint16_t page : {1250, 932, 65001}) {
    char16_t buffer[2];
    EXPECT_EQ(CodePage::For(page).Decode(AsBytes("ab"), buffer), 2u);
    // Three units are refused up front in page 1250, at the third unit in 932, and after the whole
    // conversion in UTF-8.
    EXPECT_THROW((void)CodePage::For(page).Decode(AsBytes("abc"), buffer), EnxBaseException);
  }
}

TEST(CodePageTest, ProcessPageServesTextWithoutOne) {
  // Holds only while the process settings name page 1250.
  EXPECT_EQ(CodePage::For(0).Number(), 1250);
  EXPECT_EQ(AsString(ToAnsi("kůň")), "k\xF9\xF2");
  EXPECT_EQ(FromAnsi(ToAnsi("kůň, abc")), "kůň, abc");
}

TEST(CodePageTest, HasNames) {
  EXPECT_EQ(nxCodePageName(1250), "ANSI - Central Europe");
  EXPECT_EQ(nxCodePageFromName("ansi - central europe"), 1250);
  EXPECT_EQ(nxCodePageName(1), "<Unknown>");
  EXPECT_EQ(nxCodePageFromName("1250"), -1);
  EXPECT_FALSE(nxIsKnownCodePage(0));
  EXPECT_THROW((void)CodePage::For(1), EnxBaseException);
}

}  // namespace
}  // namespace nx
