#include "engine/sql/text/tokenizer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/base/error_testing.h"

namespace nx {
namespace {

using ::testing::StartsWith;
using std::string_literals::operator""s;

// The names of the tokens; a form is followed by the text that has it.
std::string Tokens(std::string_view text) {
  TTokenList tokens(text);
  const bool complete = Tokenize(tokens);
  std::string names;
  for (size_t i = 0; i < tokens.Count(); ++i) {
    const std::string_view name = SqlTokenNames[static_cast<size_t>(tokens.GetTokenType(i))];
    if (name == "<eof>") break;
    if (!names.empty()) names += ' ';
    names += name;
    if (name.size() > 2 && name[0] == '<') names += tokens.GetTokenText(i);
  }
  return complete ? names : names + " " + InvalidTokenText(tokens);
}

TEST(TokenizerTest, TakesATextApart) {
  const struct {
    std::string text, tokens;
  } cases[] = {
      {"", ""},
      {"select SeLeCt selects", "SELECT SELECT <identifier>selects"},
      {"system_row# #TEMP #opt x", "SYSTEM_ROW# <identifier>#TEMP #OPT X"},
      {"@a1 příliš 名$", "<identifier>@a1 <identifier>příliš <identifier>名$"},
      {"1e5 1.5 1. .5e-3 1.e+2",
       "<float_literal>1e5 <float_literal>1.5 <float_literal>1. "
       "<float_literal>.5e-3 <float_literal>1.e+2"},
      {"1e 12abc",
       "<unsigned_integer_literal>1 <identifier>e "
       "<unsigned_integer_literal>12 <identifier>abc"},
      {"'it''s' '' 'a\r\nb'",
       "<character_string_literal>'it''s' <character_string_literal>'' "
       "<character_string_literal>'a\r\nb'"},
      {R"("<x y>" "a b")", R"(<quoted_temp_name>"<x y>" <quoted_name>"a b")"},
      {"[0A1b]", "<bracketed_binary_string_literal>[0A1b]"},
      {"a<=b<>c>=d%%e%::f:g||h",
       "<identifier>a <= <identifier>b <> <identifier>c >= <identifier>d "
       "%% <identifier>e % :: <identifier>f : <identifier>g || "
       "<identifier>h"},
      {"a -- b\nc // d\re --", "<identifier>a <identifier>c <identifier>e"},
      {"a/* - /* */b - /c /* d", "<identifier>a <identifier>b - / <identifier>c / * <identifier>d"},
      {"a\0b"s, "<identifier>a"},
  };
  for (const auto& c : cases) EXPECT_EQ(Tokens(c.text), c.tokens) << c.text;
}

TEST(TokenizerTest, SaysWhatIsNoToken) {
  const struct {
    std::string_view text, message;
  } cases[] = {
      {"]", "1 pos 1. The character at line 1, pos 1 has no meaning"},
      {"a   /* ' */ -- '\n |b", "1 pos 3. The character at line 2, pos 2 has no meaning"},
      {"+ 'a''b''", "1 pos 3. The text that begins at line 1, pos 3 has no closing quote"},
      {"a\n ('b\nc' 'd",
       "3 pos 5. A closing quote is missing, maybe that of the text that begins at line 2, pos 3"},
      {"+ [0A1]", "1 pos 3. The bracket at line 1, pos 3 doesn't hold bytes"},
      {"+ []", "1 pos 3. The bracket at line 1, pos 3 doesn't hold bytes"},
      {R"(+ "a*b")", "1 pos 3. The name at line 1, pos 3 has a character that can't stand"},
      {R"(+ "<a")", "1 pos 3. The name at line 1, pos 3 has a character that can't stand"},
      {R"(+ "a)", "1 pos 3. The name at line 1, pos 3 has no closing quote"},
  };
  for (const auto& [text, message] : cases) {
    TTokenList tokens(text);
    EXPECT_FALSE(Tokenize(tokens));
    EXPECT_THAT(InvalidTokenText(tokens),
                StartsWith("Invalid token: error at line " + std::string(message)));
  }
}

TEST(TokenizerTest, LimitsATokenByItsCharacters) {
  constexpr size_t kLongest = 4'194'303;
  std::string text = "'" + std::string(kLongest - 3, 'a') + "ž'";
  EXPECT_EQ(Tokens(text).size(), text.size() + std::string("<character_string_literal>").size());
  text.insert(1, "a");
  EXPECT_EQ(Tokens(text),
            " Invalid token: error at line 1 pos 1. The text at line 1, pos 1 is too long");
}

// Many open comments without an end must not each search the rest of the text.
TEST(TokenizerTest, TakesLinearTimeForOpenComments) {
  std::string text;
  for (int i = 0; i < 1'000'000; ++i) text += "/* ";
  TTokenList tokens(text);
  EXPECT_TRUE(Tokenize(tokens));
  EXPECT_EQ(tokens.Count(), 2'000'001);
}

TEST(TokenListTest, KnowsPlacesInUtf16Units) {
  TTokenList tokens("a \"b\"\r\n\t𝄞ž c 'd\nef' a");
  ASSERT_TRUE(Tokenize(tokens));
  const TTokenRecord c = tokens.GetTokenRecord(3);
  EXPECT_EQ(TokenPosText(c), " at line 2, pos 6");
  EXPECT_EQ(TokenEndPos(c), 8);
  const TTokenRecord string = tokens.GetTokenRecord(4);
  EXPECT_EQ(TokenEndLine(string), 3);
  EXPECT_EQ(TokenEndPos(string), 6);

  EXPECT_EQ(TokenUnquotedText(tokens.GetTokenRecord(1)), "b");
  EXPECT_EQ(tokens.GetTokenRangeText(3, 4), "c 'd\nef'");
  EXPECT_TRUE(TokensEqual(tokens.GetTokenRecord(0), tokens.GetTokenRecord(5)));
  EXPECT_FALSE(TokensEqual(tokens.GetTokenRecord(0), c));
  EXPECT_FALSE(TokensEqual({}, {}));
  EXPECT_EQ(TokenPosText({}), "");
}

TEST(TokenListTest, RefusesIntegersThatDoNotFit) {
  TTokenList tokens(
      "2147483647 2147483648 9223372036854775807 9223372036854775808 9223372036854775809");
  ASSERT_TRUE(Tokenize(tokens));
  EXPECT_EQ(TokenInteger(tokens.GetTokenRecord(0)), 2147483647);
  EXPECT_EQ(TokenInt64(tokens.GetTokenRecord(2)), 9223372036854775807);
  EXPECT_EQ(TokenInt64(tokens.GetTokenRecord(3), true), INT64_MIN);
  EXPECT_EQ(CodeOf([&] { TokenInteger(tokens.GetTokenRecord(1)); }), ErrorCode::kNumberOutOfRange);
  EXPECT_EQ(CodeOf([&] { TokenInt64(tokens.GetTokenRecord(3)); }), ErrorCode::kNumberOutOfRange);
  EXPECT_EQ(CodeOf([&] { TokenInt64(tokens.GetTokenRecord(4), true); }),
            ErrorCode::kNumberOutOfRange);
}

TEST(KeywordTest, OnlySomeAreReserved) {
  for (const char* word : {"count", "Second", "#b", "#I"})
    EXPECT_TRUE(IsReservedWord(word)) << word;
  for (const char* word : {"#L", "x", "year2", "", "<eof>"})
    EXPECT_FALSE(IsReservedWord(word)) << word;
}

}  // namespace
}  // namespace nx
