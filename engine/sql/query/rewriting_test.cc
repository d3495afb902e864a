#include <fmt/ranges.h>
#include <gmock/gmock.h>

#include <algorithm>
#include <tuple>

#include "engine/server/tables_testing.h"
#include "engine/sql/host/sql_testing.h"

namespace nx {
namespace {

using testing::HasSubstr;
using testing::Not;

class Rewriting : public SqlTest {
 protected:
  Rewriting() {
    Sql("CREATE TABLE t (id INT PRIMARY KEY, k INT);"
        "INSERT INTO t VALUES (1, 7), (2, 3), (3, 5);"
        "CREATE TABLE u (k INT, n INT); CREATE INDEX by_k ON u (k, n);"
        "INSERT INTO u VALUES (7, 2), (3, 1), (7, 1), (NULL, 1), (9, 3), (4, 4)");
  }

  std::string Rows(const std::string& text, bool sorted = false) {
    TextRows rows = SqlTest::Rows(text);
    if (sorted) std::ranges::sort(rows);
    return fmt::format("{}", fmt::join(rows, " "));
  }
  // The text after all steps, with single blanks.
  std::string Rewritten(const std::string& text) {
    std::string log = LogOf("#L+ " + text);
    log.erase(0, log.rfind("Executing ") + 10);
    log.resize(log.find(';'));
    for (size_t at = 0; (at = log.find("  ", at)) != std::string::npos;) log.erase(at, 1);
    return log;
  }
};

TEST_F(Rewriting, TheLogShowsEachStep) {
  const std::string added = "(SELECT DISTINCT k FROM u) AS flattened_in_table_1";
  for (const auto& [text, rewritten] : std::vector<std::pair<std::string, std::string>>{
           {"SELECT 1 FROM t a CROSS JOIN t b, t c", "SELECT 1 FROM t AS a, t AS b, t AS c"},
           {"SELECT 1 FROM t LEFT JOIN u ON t.k = u.k WHERE u.n > 1",
            "SELECT 1 FROM t, u WHERE u.n > 1 AND t.k = u.k"},
           {"SELECT *, id FROM t WHERE EXISTS (SELECT * FROM u b WHERE b.k = t.k) AND id > 1",
            "SELECT t.*, t.id FROM t WHERE id > 1 AND t.k IN (SELECT DISTINCT k FROM u)"},
           {"SELECT a.id FROM t a WHERE k IN (SELECT u.k FROM u) AND id > 1",
            "SELECT a.id FROM t AS a, " + added + " WHERE flattened_in_table_1.k = a.k AND id > 1"},
           {"SELECT id FROM t a WHERE EXISTS (SELECT * FROM u WHERE a.k = u.k)",
            "SELECT a.id FROM t AS a, " + added + " WHERE flattened_in_table_1.k = a.k"},
           {"SELECT (SELECT MAX(n) FROM u WHERE u.k = t.k) FROM t",
            "SELECT (SELECT MAX( ALL n) FROM (SELECT * FROM u AS u) AS u WHERE u.k = t.k) FROM t"},
       }) {
    EXPECT_EQ(Rewritten(text), rewritten);
  }
  for (const char* text : {
           "SELECT id FROM t a WHERE k IN (SELECT k FROM u)",
           "SELECT a.id FROM t a WHERE k NOT IN (SELECT k FROM u)",
           "SELECT a.id FROM t a WHERE k IN (SELECT TOP 1 k FROM u)",
           "SELECT a.id FROM t a WHERE k IN (SELECT k FROM u WHERE n = 1)",
           "SELECT a.id FROM t a WHERE EXISTS (SELECT MAX(n) FROM u WHERE u.k = a.k)",
           "SELECT a.id FROM t a WHERE EXISTS (SELECT 1 FROM u WHERE u.k = a.k HAVING 1 = 0)",
           "UPDATE t SET k = (SELECT MAX(k) FROM u WHERE u.k = t.k)",
       }) {
    EXPECT_THAT(Rewritten(text), testing::AllOf(Not(HasSubstr("DISTINCT")), Not(HasSubstr("*"))));
  }
}

TEST_F(Rewriting, RowsComeInTheOrderOfTheRewrittenText) {
  for (const auto& [text, rewritten, as_written] : {
           // The four values are more than the three rows, so they lead the join.
           std::tuple{"SELECT id FROM t a WHERE EXISTS (SELECT * FROM u WHERE u.k = a.k)", "2 1",
                      "1 2"},
           {"SELECT (SELECT LIST(CAST(n AS VARCHAR(1))) FROM u WHERE u.k = t.k) FROM t WHERE id = "
            "1",
            "2, 1", "1, 2"},
           {"SELECT (SELECT TOP 1 n FROM u WHERE u.k = t.k) FROM t", "2 1 -", "1 1 -"},
       }) {
    EXPECT_EQ(Rows(text), rewritten) << text;
    EXPECT_EQ(Rows(std::string("#L+ ") + text), rewritten) << text;
    EXPECT_EQ(Rows(std::string("#S- ") + text), as_written) << text;
  }
}

TEST_F(Rewriting, DistinctRowsComeSortedAlsoWhereAUniqueIndexShowsThatNoneRepeats) {
  TestLayout layout({{"id", {TnxFieldType::nxtInt32}}, {"k", {TnxFieldType::nxtInt32}}});
  layout.Index({"id"}, TnxIndexDups::idNone);
  nxCheckErrorCode(database->TableBuild(true, "v", "", layout, TnxTableScope::tsPersistent, false));
  Sql("INSERT INTO v VALUES (2, 7), (1, 7)");
  for (const std::string log : {"", "#L+ "}) {
    EXPECT_EQ(Rows(log + "SELECT DISTINCT a.id FROM v a WHERE k IN (SELECT k FROM u)"), "1 2");
    EXPECT_EQ(Rows(log + "SELECT (SELECT DISTINCT TOP 1 id FROM v WHERE v.k = t.k) FROM t"),
              "1 - -");
  }
}

// No index on a text without a locale could serve the join, which would compare all pairs.
TEST_F(Rewriting, TextsOfDifferentOrdersAreNotJoined) {
  Sql("CREATE TABLE v (plain VARCHAR(3), english VARCHAR(3) LOCALE 1033)");
  for (const auto& [tested, joined] : {std::pair{"english", true}, {"plain", false}}) {
    const std::string log = LogOf(
        fmt::format("#L+ SELECT a.plain FROM v a WHERE {} IN (SELECT english FROM v)", tested));
    EXPECT_EQ(log.find("(flattened_in_table_1)") != std::string::npos, joined) << tested;
  }
}

TEST_F(Rewriting, NamesKeepTheirMeaning) {
  const std::string exists = " FROM t a WHERE EXISTS (SELECT * FROM u WHERE u.k = a.k)";
  for (const auto& [text, rows] : std::vector<std::pair<std::string, std::string>>{
           {"SELECT *" + exists + " AND k > 3 ORDER BY k", "1,7"},
           {"DECLARE v INT; SET v = 9; SELECT id + v" + exists, "10 11"},
           {"DECLARE v INT; SET v = 9; SELECT a.id FROM t a WHERE v IN (SELECT k FROM u)", "1 2 3"},
           {"SELECT a.id FROM t a WHERE id IN (SELECT id FROM u)", "1 2 3"},
           {"SELECT (SELECT MAX(k) + MAX(n - n)" + exists + ") FROM u b WHERE n = 4", "7"},
           {"SELECT id FROM t a WHERE EXISTS (SELECT unknown FROM u WHERE u.k = a.k) ORDER BY id",
            "1 2"},
           {"DROP PROCEDURE IF EXISTS p; CREATE PROCEDURE p(v INT) READS SQL DATA BEGIN SELECT id "
            "+ v" +
                exists + "; END; CALL p(9)",
            "10 11"},
           // The copies of an ON still know what they were.
           {"DECLARE v INT; SET v = 9; SELECT t.id FROM t LEFT JOIN u b ON b.k IN (SELECT v" +
                exists + ") WHERE b.n = 3 OR b.n = 4",
            "1 2 3"},
       }) {
    for (const char* log : {"", "#L+ "}) EXPECT_EQ(Rows(log + text, true), rows) << log << text;
  }
}

TEST_F(Rewriting, WhatKeepsAValueFromADivisionStaysBeforeIt) {
  for (const char* rows :
       {"t a WHERE EXISTS (SELECT * FROM u WHERE u.k = a.k) AND",
        "t a WHERE k IN (SELECT k FROM u) AND", "t a JOIN t b ON a.k <> 5 AND a.id = b.id WHERE"}) {
    EXPECT_EQ(Rows(fmt::format("SELECT a.id FROM {} 4 / (a.k - 5) > 1", rows)), "1") << rows;
  }
}

TEST_F(Rewriting, NeverChangesTheRowsWhateverTheTypesTurnOutToBe) {
  for (const auto& [outer, tested, inner, values] : {
           std::tuple{"DOUBLE PRECISION", "1", "DOUBLE PRECISION", "(1), (1.00000000001E0)"},
           {"VARCHAR(3) LOCALE 1033", "'ab'", "VARCHAR(3) LOCALE 1033", "('ab'), ('a\u00ADb')"},
           {"VARCHAR(3)", "'b '", "CHAR(3)", "('b')"},
           {"CHAR(3)", "'b'", "VARCHAR(3)", "('b'), ('b ')"},
           {"CLOB", "'b'", "CLOB", "('b'), ('b')"},
       }) {
    const std::string make = fmt::format(
        "DROP VIEW IF EXISTS v; DROP TABLE IF EXISTS a; DROP TABLE IF EXISTS b;"
        "CREATE TABLE a (id INT, x {}); INSERT INTO a VALUES (1, {});"
        "CREATE TABLE b (y {}); INSERT INTO b VALUES {}; CREATE VIEW v AS SELECT y FROM b;",
        outer, tested, inner, values);
    for (const char* query : {
             "SELECT id FROM a o WHERE EXISTS (SELECT * FROM b WHERE b.y = o.x)",
             "SELECT id FROM (SELECT * FROM a) o WHERE EXISTS (SELECT * FROM v WHERE v.y = o.x)",
             "SELECT o.id FROM a o WHERE x IN (SELECT y FROM v)",
         }) {
      const std::string as_written = Rows(make + "#S- " + query);
      EXPECT_EQ(Rows(make + query), as_written) << outer << query;
      EXPECT_EQ(Rows(std::string("#L+ ") + query), as_written) << outer << query;
    }
  }
}

TEST_F(Rewriting, RaisesNoTypeMismatchThatTheWrittenTextDoesNot) {
  Sql("CREATE TABLE v (id INT, d DATE, stamp TIMESTAMP, b BOOLEAN); INSERT INTO v (id) VALUES (1)");
  for (const std::string where :
       {"id > 5 AND EXISTS (SELECT * FROM v WHERE v.stamp = a.d)", "b IN (SELECT k FROM u)"}) {
    for (const char* way : {"#S- ", "", "#L+ "})
      EXPECT_EQ(Rows(way + ("SELECT a.id FROM v a WHERE " + where)), "") << way << where;
  }
}

TEST_F(Rewriting, APreparedQueryDecidesAnewForOtherTypes) {
  Query query(*database, "SELECT a.id FROM t a WHERE k IN (SELECT k FROM u)");
  query.Execute();
  EXPECT_EQ(RowsOf(query), (TextRows{"2", "1"}));
  Sql("DROP TABLE t; CREATE TABLE t (id INT, k DOUBLE PRECISION); INSERT INTO t VALUES (1, 1);"
      "DROP TABLE u; CREATE TABLE u (k DOUBLE PRECISION);"
      "INSERT INTO u VALUES (1), (1.00000000001E0)");
  query.Execute();
  EXPECT_EQ(RowsOf(query), TextRows{"1"});
}

}  // namespace
}  // namespace nx
