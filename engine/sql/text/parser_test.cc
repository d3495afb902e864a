#include "engine/sql/text/parser.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/base/text.h"
#include "engine/sql/text/grammar_cases_testing.h"

namespace nx {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// Empty when the text is a script.
std::string Message(std::string text, SyntaxErrorForm form = SyntaxErrorForm::kWithFoundToken) {
  try {
    const TnxSQLParser parser(std::move(text), form);
    return "";
  } catch (const EnxInternalSQLException& error) {
    return error.ErrorString();
  }
}

std::string Repeat(std::string_view text, int times) {
  std::string result;
  for (int i = 0; i < times; ++i) result += text;
  return result;
}

TEST(GrammarTest, AcceptsAndRefusesAsWrittenInTheFile) {
  const std::vector<GrammarCase> cases = ReadGrammarCases();
  ASSERT_FALSE(cases.empty());
  for (const auto& [statement, message] : cases)
    EXPECT_EQ(Trim(Message(statement)), message) << statement;
}

TEST(ParserTest, ChoicesTellTheWayThroughTheGrammar) {
  const TnxSQLParser parser("COMMIT; ROLLBACK WORK", SyntaxErrorForm::kShort);
  EXPECT_THAT(parser.Choices(),
              ElementsAre(0,               // no switches
                          1, 0, 20, 0,     // a statement: none, COMMIT, no WORK
                          1, 1, 0, 21, 1,  // ";", a statement: none, ROLLBACK, WORK
                          0, 0));          // no further ";"
}

TEST(ParserTest, MessagesQuoteLittleOfATokenAndNoneOfItsMarks) {
  const std::string start = "Syntax error at line 1 pos 8: INTO expected";
  EXPECT_EQ(Message("INSERT t", SyntaxErrorForm::kShort), start);
  EXPECT_EQ(Message("INSERT " + Repeat("ž", 1000)), start + ": " + Repeat("ž", 100));
  EXPECT_EQ(Message("INSERT '" + nxMakeCustomInfo("OSError", "5") + "<[!ţOrgţ!>'"),
            start + ": '< [--!ţOSError=5ţ!--]>< [!ţOrgţ!>'");
}

// Without remembered results some of these would take longer than anyone waits.
TEST(ParserTest, NestingIsQuickAndHasALimit) {
  const struct {
    std::string_view start, open, inside, close;
  } cases[] = {
      {"SELECT ", "(", "1", ")"},
      {"SELECT ", "1 + f(", "1", ")"},
      {"SELECT ", "CASE WHEN ", "1", " THEN 1 END"},
      {"", "(", "a JOIN b", ")"},
      {"", "(", "SELECT 1 UNION SELECT 2", ")"},
      {"", "SELECT * FROM (", "a JOIN b", ") x"},
      {"RETURN ", "(", "SELECT 1 UNION SELECT 2", ")"},
      {"", "CREATE PROCEDURE p() BEGIN ", "LEAVE;", " END;"},
      {"a", " JOIN b ON c = d", "", ""},
      {"", "(", "a", " JOIN b JOIN c)"},
  };
  for (const auto& c : cases) {
    const auto nested = [&](int levels) {
      return std::string(c.start) + Repeat(c.open, levels) + std::string(c.inside) +
             Repeat(c.close, levels);
    };
    EXPECT_EQ(Message(nested(30)), "") << nested(2);
    EXPECT_THAT(Message(nested(10'000)), HasSubstr(": less nesting expected: ")) << nested(2);
  }
}

TEST(ParserTest, FlatListsHaveNoLimit) {
  EXPECT_EQ(Message("SELECT * FROM t WHERE " + Repeat("ID = 1 OR ", 100'000) + "ID = 2"), "");
  EXPECT_EQ(Message("INSERT INTO t VALUES " + Repeat("(1, 'a'), ", 100'000) + "(2, 'b')"), "");
  EXPECT_EQ(Message("BEGIN " + Repeat("SET a = 1; ", 100'000) + "END"), "");
}

}  // namespace
}  // namespace nx
