#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <utility>
#include <vector>

#include "engine/sql/host/sql_testing.h"

namespace nx {
namespace {

using testing::HasSubstr;

std::string Repeated(std::string_view piece, int times) {
  std::string text;
  for (int i = 0; i < times; ++i) text += piece;
  return text;
}

// What an SQL text costs before, or without, a row. Most of these texts took hours or gigabytes
// once. They run under a deadline that is far above what they need.
class ShortTextsTest : public SqlTest {
 protected:
  ShortTextsTest() {
    Sql("CREATE TABLE pupils (id INT, name VARCHAR(9), class CHAR(4));"
        "INSERT INTO pupils VALUES (1, 'Jana', '1.A'), (2, 'Petr', '3.B'), (3, 'Eva', NULL)");
  }

  std::string ErrorInTime(std::string_view text) { return ErrorOfSql(*Connect(20'000), text); }
};

// Where a node asked its operand twice, or copied it, each level doubled the cost.
TEST_F(ShortTextsTest, EachLevelOfNestingCostsTheSame) {
  constexpr int kLevels = 30;
  const std::vector<std::pair<std::string, std::string>> numbers = {
      {"CASE WHEN ", " BETWEEN 1 AND 2 THEN 1 ELSE 2 END"},
      {"CASE ", " WHEN 1 THEN 2 ELSE 3 END"},
      {"CASE WHEN id = 7 THEN 1.5 ELSE ", " END"},
      {"COALESCE(", ", 1.5)"},
      {"NULLIF(", ", 1)"},
      {"CAST(", " AS DECIMAL(9, 2))"},
      {"ABS(", ")"},
      {"MOD(", ", 9)"},
      {"(1 + ", ")"},
      {"(2 * ", ")"},
      {"(SELECT ", ")"},
  };
  const std::vector<std::pair<std::string, std::string>> texts = {
      {"COALESCE(", ", 'x')"},
      {"CASE WHEN id = 7 THEN 'x' ELSE ", " END"},
      {"NULLIF(", ", 'x')"},
      {"TRIM(", ")"},
      {"TRIM(LEADING 'x' FROM ", ")"},
      {"SUBSTRING(", " FROM 1)"},
      {"UPPER(", ")"},
      {"TOSTRING(", ")"},
      {"CAST(", " AS CHAR(9))"},
      {"('x' || ", ")"},
  };
  const auto try_all = [&](const auto& shapes, std::string_view innermost) {
    for (const auto& [before, behind] : shapes) {
      const std::string nested =
          fmt::format("{}{}{}", Repeated(before, kLevels), innermost, Repeated(behind, kLevels));
      EXPECT_EQ(ErrorInTime(fmt::format("SELECT {} FROM pupils", nested)), "") << before;
      EXPECT_EQ(ErrorInTime(fmt::format("SELECT id FROM pupils WHERE {0} = {0}", nested)), "")
          << before;
    }
  };
  try_all(numbers, "id");
  try_all(texts, "class");
}

// What follows from equal columns is copied from one to the other.
TEST_F(ShortTextsTest, NestedConditionsAreNotCopiedAtEachLevel) {
  constexpr int kLevels = 15;
  EXPECT_EQ(ErrorInTime(fmt::format(
                "SELECT a.id FROM pupils a, pupils b WHERE {}a.id = 1{}",
                Repeated("a.id = b.id AND a.id = (SELECT MAX(id) FROM pupils WHERE ", kLevels),
                Repeated(")", kLevels))),
            "");
}

TEST_F(ShortTextsTest, ManyPiecesCostNoMoreThanTheirSum) {
  const auto length_of = [&](std::string_view expression) {
    return RunSql(*Connect(20'000), fmt::format("SELECT CHAR_LENGTH({}) FROM #dummy", expression));
  };
  const std::string piece(50, 'a');
  EXPECT_EQ(length_of(Repeated("'" + piece + "' + ", 20'000) + "'a'"), "1000001");
  EXPECT_EQ(length_of(Repeated("'" + piece + "' || ", 20'000) + "'a'"), "1000001");
  EXPECT_EQ(ErrorInTime("SELECT 1" + Repeated(" / 1", 50'000) + " FROM #dummy"), "");
  // Each item has the same name, and gets a number.
  EXPECT_EQ(ErrorInTime("SELECT 1" + Repeated(", 1", 3'000) + " FROM #dummy"), "");
}

TEST_F(ShortTextsTest, ATextThatGrowsInALoopEndsInAnError) {
  // Filling 256 MB can take long on a busy machine.
  EXPECT_THAT(ErrorOfSql(*Connect(300'000),
                         "DECLARE x NCLOB; SET x = 'a'; WHILE TRUE DO SET x = x || x; END WHILE"),
              HasSubstr("at most 256 MB"));
}

TEST_F(ShortTextsTest, ALongPieceIsSoughtInOnePass) {
  const std::string piece = Repeated("a", 100'000) + "b";
  const std::string text = Repeated("a", 400'000);
  EXPECT_EQ(RunSql(*Connect(20'000),
                   fmt::format("SELECT POSITION('{0}' IN '{1}'), POSITION('{0}' IN '{1}b'),"
                               "  '{1}' LIKE '%{0}%' FROM #dummy",
                               piece, text)),
            "0,300001,FALSE");
}

// The declared size is taken for each row, however short its text is.
TEST_F(ShortTextsTest, AHugeDeclaredSizeIsRefused) {
  for (const std::string_view text : {
           "SELECT CAST('a' AS VARCHAR(300000000)) FROM pupils",
           "SELECT CAST(NULL AS BYTEARRAY(300000000)) FROM pupils",
           "SELECT TOSTRINGLEN(name, 300000000) FROM pupils",
           "SELECT id, MAX(CAST(name AS VARCHAR(60000000))) FROM pupils GROUP BY id",
       })
    EXPECT_THAT(ErrorInTime(text), HasSubstr("cast long texts to CLOB")) << text;
  EXPECT_THAT(ErrorInTime("CREATE TABLE t (a VARCHAR(300000000))"), HasSubstr("record size"));
  EXPECT_THAT(
      ErrorInTime("DECLARE x CHAR(300000000); SET x = 'a'; SELECT CHAR_LENGTH(x) FROM #dummy"),
      HasSubstr("at most 65536 characters"));
  EXPECT_EQ(Sql("SELECT CAST(name AS CLOB) FROM pupils WHERE id = 1"), "Jana");
}

}  // namespace
}  // namespace nx
