#include <fmt/format.h>
#include <gtest/gtest.h>

#include <string>
#include <string_view>

#include "engine/sql/host/sql_testing.h"
#include "engine/storage/file/buffer_manager.h"

namespace nx {
namespace {

// Tables of 10,000 rows, and queries that want a few of them.
class QueryCost : public SqlTest {
 protected:
  QueryCost() {
    Sql(NumbersSql("numbers", 4) + R"sql(
      CREATE TABLE t (id INT PRIMARY KEY, code INT, kind INT, name VARCHAR(12));
      INSERT INTO t SELECT n, MOD(n * 7, 10000), n / 10, 'n' + CAST(n AS VARCHAR(9)) FROM numbers;
      CREATE INDEX by_kind ON t (kind, code); CREATE INDEX by_name ON t (name);
      CREATE TABLE u (id INT PRIMARY KEY, t INT);
      INSERT INTO u SELECT n, n / 3 FROM numbers;
      CREATE INDEX by_t ON u (t);
      CREATE VIEW plain AS SELECT id, code AS secret, name FROM t;
      CREATE VIEW even AS SELECT id, kind FROM t WHERE MOD(code, 2) = 0;
      CREATE VIEW sizes AS SELECT kind, COUNT(*) AS size FROM t WHERE id > 5 GROUP BY kind;
      CREATE VIEW all_ids AS SELECT id, name FROM t UNION SELECT id + 10000, 'u' FROM u;
      CREATE VIEW pairs AS SELECT t.id, t.name, u.id AS other FROM t JOIN u ON u.t = t.id)sql");
  }

  void ExpectFewRows(std::string_view sql, int32_t most) {
    Query query(*database, sql);
    query.Execute();
    EXPECT_LE(query.RecordsRead(), most) << sql;
    EXPECT_EQ(RowsText(query), Sql("#I- " + std::string(sql))) << sql;
  }
};

TEST_F(QueryCost, AViewIsReadThroughTheIndicesOfItsTables) {
  ExpectFewRows("SELECT secret FROM plain WHERE id = 7", 1);
  ExpectFewRows("DECLARE k INT; SET k = 7; SELECT name FROM plain WHERE id = k OR id = k + 1", 2);
  ExpectFewRows("SELECT id FROM plain WHERE name LIKE 'n123%' ORDER BY id", 11);
  ExpectFewRows("SELECT id FROM even WHERE kind IN (5, 6) ORDER BY id", 20);
  ExpectFewRows("SELECT other, name FROM pairs WHERE id = 7 ORDER BY other", 4);
  ExpectFewRows("SELECT v.name FROM u JOIN plain v ON v.id = u.t WHERE u.id = 70", 2);
  ExpectFewRows("SELECT TOP 2 id FROM plain ORDER BY id DESC", 2);
  Sql("CREATE VIEW early AS SELECT t.id, u.id AS other FROM t JOIN u ON u.t = t.id WHERE t.kind < "
      "50 OR u.id < 3000");
  ExpectFewRows("SELECT o.name FROM early e, t o WHERE o.id = e.other AND e.id = 7 ORDER BY 1", 14);
  // The function has the name of a column, but isn't called.
  Sql("CREATE FUNCTION kind(n INT) RETURNS INT BEGIN RETURN n; END;"
      "CREATE VIEW later AS SELECT id, kind FROM t WHERE kind > 5");
  ExpectFewRows("SELECT kind FROM later WHERE id = 70", 1);
}

TEST_F(QueryCost, AListNarrowsAnIndexBesideEqualities) {
  Sql("CREATE TABLE days (kind INT, n INT); INSERT INTO days SELECT MOD(n, 2), n FROM numbers;"
      "CREATE INDEX by_kind ON days (kind, n)");
  ExpectFewRows("SELECT * FROM days WHERE kind = 1 AND (n = 7 OR n = 9 OR n = 10)", 2);
  ExpectFewRows("SELECT * FROM days WHERE kind IN (0, 1) AND n = 9", 1);
  ExpectFewRows("SELECT * FROM days WHERE kind = 1 AND n IN (7, 9) ORDER BY n DESC", 2);
}

TEST_F(QueryCost, MinAndMaxReadOneRowEach) {
  ExpectFewRows("SELECT MIN(id), MAX(id) - MIN(kind) FROM t", 3);
}

// Popular films have many actors and many keywords, but other films have many songs. An order that
// goes by averages makes three million combinations for the 80 keywords of popular films, and then
// finds no song.
TEST_F(QueryCost, AnOrderIsTriedOnSkewedTables) {
  Sql("CREATE TABLE actors (film INT); CREATE TABLE songs (film INT);"
      "CREATE TABLE words (film INT, term INT);"
      "INSERT INTO actors SELECT CASE WHEN n < 1000 THEN MOD(n, 5) ELSE n END FROM numbers;"
      "INSERT INTO songs SELECT CASE WHEN n < 2000 THEN MOD(n, 5) + 5 ELSE n END FROM numbers;"
      "INSERT INTO words SELECT CASE WHEN n < 2000 THEN MOD(n, 5) ELSE n END, MOD(n, 25) FROM "
      "numbers; INSERT INTO words VALUES (9999, 777);"
      "CREATE INDEX by_film ON actors (film); CREATE INDEX by_film ON songs (film);"
      "CREATE INDEX by_film ON words (film); CREATE INDEX by_term ON words (term);"
      "CREATE VIEW sung AS SELECT w.term FROM actors a, actors b, words w, songs s WHERE a.film = "
      "w.film AND b.film = w.film AND s.film = w.film");
  const std::string joined =
      "a.film = w.film AND b.film = w.film AND s.film = w.film AND w.term = ";
  const std::string select = "SELECT COUNT(*) FROM actors a, actors b, words w, songs s WHERE ";
  for (const auto& [sql, rows] : {
           std::pair(select + joined + "10", "320"),
           std::pair(
               "SELECT COUNT(*) FROM songs s, actors a, words w, actors b WHERE " + joined + "10",
               "320"),
           std::pair(std::string("SELECT COUNT(*) FROM sung WHERE term = 10"), "320"),
           std::pair(select + "(" + joined + "10) OR (" + joined + "11 AND s.film > 20)", "640"),
       }) {
    Query query(*database, sql);
    query.Execute();
    EXPECT_EQ(RowsText(query), rows) << sql;
    EXPECT_LT(query.RecordsRead(), 4000) << sql;
  }
  // A plan that was made for a rare keyword doesn't serve a frequent one.
  Query prepared(*database,
                 "SELECT COUNT(*) FROM songs s, actors a, actors b, words w WHERE " + joined + "?");
  for (const auto& [term, rows] : {std::pair(777, "1"), std::pair(10, "320")}) {
    prepared.Execute({Variant(term)});
    EXPECT_EQ(RowsText(prepared), rows);
    EXPECT_LT(prepared.RecordsRead(), 4000) << term;
  }
}

// Nearly everybody lives in a few places, so that any other order multiplies their rows first.
TEST_F(QueryCost, AJoinBeginsWithTheTableThatHasNoRowForIt) {
  Sql("CREATE TABLE people (town INT); CREATE TABLE staff (town INT);"
      "CREATE TABLE places (id INT PRIMARY KEY, area INT);"
      "INSERT INTO people SELECT (n / 100) * (n / 100) * (n / 100) / 5000 FROM numbers;"
      "INSERT INTO staff SELECT n * n * n / 16875 FROM numbers WHERE n < 150;"
      "INSERT INTO places SELECT n, n FROM numbers WHERE n < 200;"
      "CREATE INDEX by_town ON people (town); CREATE INDEX by_town ON staff (town)");
  Query query(*database,
              "SELECT COUNT(*) FROM places a, people b, places c, staff d, people e, staff f, "
              "staff g, people h WHERE b.town = a.id AND c.id = b.town AND d.town = c.id AND "
              "e.town = c.id AND f.town = c.id AND g.town = c.id AND h.town = a.id AND c.area IS "
              "NULL");
  query.Execute();
  EXPECT_EQ(RowsText(query), "0");
  EXPECT_LE(query.RecordsRead(), 200);
}

// The first two hundred rows of "a" have no partner in "d", but a hundred in "b" and "c".
TEST_F(QueryCost, FirstRowsAskForFewPartnersBeforeMany) {
  Query query(*database,
              "SELECT TOP 3 a.id FROM t a, t b, t c, u d WHERE b.kind = a.kind AND c.kind = b.kind "
              "AND d.t = a.id - 200 ORDER BY a.id");
  query.Execute();
  EXPECT_EQ(RowsText(query), "200; 200; 200");
  EXPECT_LE(query.RecordsRead(), 2000);
}

// Only the rows of the view that are left count here.
TEST_F(QueryCost, ConditionsReachIntoWhatMustBeCopied) {
  ExpectFewRows("SELECT size FROM sizes WHERE kind = 7", 1);
  ExpectFewRows(
      "DECLARE k INT; SET k = 7; SELECT kind FROM sizes WHERE kind IN (k, 9) AND size > 1", 2);
  ExpectFewRows("SELECT name FROM all_ids WHERE id = 7 OR id = 9", 2 + 10'000);
  ExpectFewRows("SELECT kind FROM (SELECT DISTINCT kind, id * 2 AS twice FROM t) d WHERE kind = 7",
                10);
  ExpectFewRows("SELECT x.id FROM (SELECT * FROM t NATURAL LEFT JOIN u) x WHERE x.id = 7", 1);
  Sql("CREATE FUNCTION same(n INT) RETURNS INT RETURN n");
  ExpectFewRows(
      "SELECT t.id, u.id FROM t LEFT JOIN u ON u.t = t.id WHERE t.kind = 7 AND (t.code IS NULL OR "
      "t.code > 500) AND same(t.id) > 75 ORDER BY 1, 2",
      40);
}

// Of a view that is joined, only the partners of few rows are made.
TEST_F(QueryCost, AViewIsCopiedForTheRowsThatWantIt) {
  ExpectFewRows("SELECT u.id, s.size FROM u JOIN sizes s ON s.kind = u.t WHERE u.id = 70", 4);
  ExpectFewRows("SELECT u.id, s.size FROM u LEFT JOIN sizes s ON s.kind = u.t WHERE u.id = 70", 3);
  ExpectFewRows(
      "SELECT u.id, d.twice FROM u, (SELECT id, id * 2 AS twice FROM t) d WHERE d.id = u.t AND u.t "
      "IN (5, 6) ORDER BY 1",
      20);
  ExpectFewRows("SELECT size FROM sizes WHERE kind IN (SELECT t FROM u WHERE id < 6) ORDER BY 1",
                2);
  ExpectFewRows("SELECT id FROM (SELECT id FROM t EXCEPT SELECT t FROM u) d WHERE id < 9", 0);
  // The rows may be found by way of another table, or stand in a query around the view.
  ExpectFewRows(
      "SELECT u.id, s.size FROM u JOIN t ON t.id = u.t LEFT JOIN sizes s ON s.kind = t.kind WHERE "
      "u.id = 70",
      4);
  ExpectFewRows(
      "SELECT u.id, (SELECT s.size FROM sizes s WHERE s.kind = u.t) FROM u WHERE u.id = 70", 1);
  // This one can't be made, but no row wants it.
  EXPECT_EQ(Sql("SELECT u.id, d.s FROM u LEFT JOIN (SELECT kind, SUM(1 / (id - id)) AS s FROM t "
                "GROUP BY kind) d ON d.kind = u.t WHERE u.id + 0 < 0"),
            "");
}

// The next page begins behind the last row of the page before it.
TEST_F(QueryCost, APageIsReadFromItsFirstRow) {
  ExpectFewRows(
      "SELECT TOP 3 id FROM t WHERE name > 'n5' OR name = 'n5' AND id > 7 ORDER BY name, id", 30);
  ExpectFewRows(
      "DECLARE k INT; SET k = 200; SELECT TOP 3 t.id, u.id FROM t JOIN u ON u.t = t.id WHERE "
      "t.kind < k OR t.kind = k AND u.id < 6003 ORDER BY t.kind DESC, u.id DESC",
      200);
  ExpectFewRows("SELECT TOP 3 id FROM t WHERE kind = 70 OR kind > 900 AND code > 3 ORDER BY kind",
                30);
}

// Though nothing says in which order the rows come.
TEST_F(QueryCost, FewRowsSearchTheirPartnersInALargeTable) {
  Sql("CREATE TABLE few (id INT, t INT, name VARCHAR(12)); INSERT INTO few VALUES (1, 5, 'n70'), "
      "(2, 20000, 'x')");
  ExpectFewRows("SELECT f.id FROM few f WHERE EXISTS (SELECT * FROM u WHERE u.t = f.t)", 2);
  ExpectFewRows("SELECT f.id FROM few f WHERE f.name IN (SELECT name FROM t)", 2);
  ExpectFewRows("SELECT u.id FROM u WHERE u.id < 9 AND EXISTS (SELECT * FROM t WHERE t.id = u.t)",
                9);
}

// As some programs ask for rows by a key of two columns.
TEST_F(QueryCost, ManyPairsOfValuesAreSearchedByTheirIndex) {
  std::string pairs = "(kind = 7 AND code = 490)";
  for (int n = 80; n < 480; n += 10)
    pairs += fmt::format(" OR (kind = {} AND (code = {}))", n / 10, n * 7);
  ExpectFewRows("SELECT id FROM t WHERE " + pairs + " ORDER BY id", 41);
}

TEST_F(QueryCost, NoRowIsReadForAConditionThatNoneCanPass) {
  ExpectFewRows("SELECT id FROM t WHERE code = 1 AND code = 9", 0);
  ExpectFewRows("SELECT id FROM t WHERE code > 9 AND 9 = code OR name < 'b' AND name = 'b'", 0);
  ExpectFewRows("SELECT u.id FROM t, u WHERE u.t = t.code AND t.code IS NULL", 0);
  ExpectFewRows("SELECT name FROM (SELECT * FROM t WHERE name = 'n1') v WHERE v.name = 'n2'", 0);
  ExpectFewRows(
      "DECLARE k INT; SET k = 7; SELECT t.id FROM t, u WHERE u.t = t.code AND t.code = 5 AND "
      "u.t = k OR t.code = 3 AND t.code = k",
      0);
}

// In which order they are joined doesn't matter.
TEST_F(QueryCost, ALargeTableIsNotReadIfASmallOneHasNoRowForIt) {
  Sql("CREATE TABLE few (a INT, b INT); INSERT INTO few SELECT n, n * 3 FROM numbers WHERE n < 90;"
      "CREATE TABLE none (a INT)");
  ExpectFewRows("SELECT n FROM numbers, few x, few y WHERE n = x.b AND y.a = x.a AND y.b = 1", 500);
  ExpectFewRows("SELECT n FROM numbers, few x, none y WHERE n = x.b AND y.a = x.a", 500);
  ExpectFewRows("SELECT size FROM sizes, none y WHERE y.a = kind", 0);
}

// A query that is compared with all of its values reads them once.
TEST_F(QueryCost, AQueryRunsOnceForTheSameValuesAroundIt) {
  ExpectFewRows("SELECT COUNT(*) FROM t WHERE code >= ALL (SELECT code FROM t)", 10'000);
  ExpectFewRows("SELECT COUNT(*) FROM t WHERE code <> ALL (SELECT id FROM t)", 10'000);
  ExpectFewRows("SELECT name FROM t WHERE id = ANY (SELECT t FROM u WHERE id < 6) ORDER BY 1", 2);
  ExpectFewRows(
      "SELECT COUNT(*) FROM t WHERE id < 3 AND EXISTS (SELECT * FROM u WHERE u.id > (SELECT "
      "AVG(x.t) FROM u x WHERE x.t > t.id) + 4999)",
      3);
}

TEST_F(QueryCost, OuterJoinsReadWhatTheWhereWants) {
  ExpectFewRows(
      "SELECT t.id, u.id, o.name FROM t LEFT JOIN u ON u.t = t.id LEFT JOIN t o ON o.id = u.id + 1 "
      "WHERE t.id = 7 OR t.id = 9 ORDER BY 1, 2",
      14);
  ExpectFewRows(
      "DECLARE k INT; SET k = 7; SELECT t.id, u.id FROM u RIGHT JOIN t ON u.t = t.id WHERE t.kind "
      "= "
      "k AND u.id IS NULL",
      40);
  ExpectFewRows(
      "SELECT SUM((SELECT COUNT(*) FROM t a LEFT JOIN u ON u.t = a.id AND u.id > o.id WHERE a.id = "
      "o.id)) FROM t o WHERE id < 5",
      5);
  ExpectFewRows("SELECT COUNT(u.id) FROM t LEFT JOIN u ON u.id = t.id OR u.t = t.id", 50'000);
  ExpectFewRows(
      "SELECT u.id FROM t LEFT JOIN u ON u.id = t.id OR u.id < 20 OR u.t < 8 WHERE t.id = 30 "
      "ORDER BY 1",
      50);
  ExpectFewRows(
      "SELECT u.id, o.id FROM u LEFT JOIN t ON t.id = u.t LEFT JOIN t o ON o.id = t.code "
      "WHERE t.id = 7 ORDER BY 1",
      8);
  // One partner is enough to leave a row out.
  ExpectFewRows(
      "SELECT u.id FROM u LEFT JOIN t ON t.kind = u.id WHERE u.id BETWEEN 900 AND 1099 AND t.kind "
      "IS NULL ORDER BY 1",
      300);
  // A condition leaves out rows before later joins find their partners.
  ExpectFewRows(
      "SELECT a.n, u.id FROM numbers a LEFT JOIN t ON t.id = a.n LEFT JOIN u ON u.t = a.n WHERE "
      "COALESCE(t.kind, 0) = 7 ORDER BY 1, 2",
      30'030);
  // An inner join behind an outer one may find the few rows.
  ExpectFewRows(
      "SELECT t.id, u.id FROM t LEFT JOIN u ON u.t = t.id JOIN t o ON o.id = t.code WHERE o.name = "
      "'n7' ORDER BY 2",
      10'010);
  ExpectFewRows(
      "SELECT t.id, u.id FROM t LEFT JOIN u ON u.t + 0 = t.id JOIN t o ON o.id = t.code WHERE "
      "o.name = 'n7' ORDER BY 2",
      20'010);
  // So may a condition that a copy of the join can't test on its tables.
  ExpectFewRows(
      "SELECT a.n, t.id FROM numbers a LEFT JOIN t ON t.kind + 0 = MOD(a.n, 1000) WHERE a.n * 2 = "
      "14 ORDER BY 2",
      20'010);
  ExpectFewRows(
      "SELECT a.n, t.id FROM numbers a LEFT JOIN t ON t.kind + 0 = MOD(a.n, 1000) WHERE a.n IS "
      "NULL",
      10'000);
  // Only a column of the view's missing rows connects its first table with "o".
  ExpectFewRows(
      "SELECT TOP 3 o.id FROM t o, (SELECT t.id, u.id AS other FROM t LEFT JOIN u ON u.t = t.id) v "
      "WHERE o.id = v.other AND o.code < 500",
      50'000);
}

// However many rows the joins would multiply if they were copied one after the other, or if all of
// them were made.
TEST_F(QueryCost, OuterJoinsAmongOthersMultiplyNoRowsInVain) {
  for (const auto& [sql, most] : {
           std::pair("SELECT a.id, u.id FROM t a JOIN t b ON b.kind = a.kind LEFT JOIN u ON u.t = "
                     "a.id JOIN t c ON c.kind = b.kind AND (c.id = 7 OR c.id = 9) ORDER BY 1, 2",
                     1000),
           std::pair("SELECT t.id, o.id FROM t LEFT JOIN u ON u.t = t.id LEFT JOIN t o ON o.id = "
                     "u.id AND o.id = 7 WHERE o.name IS NOT NULL",
                     3),
           std::pair("SELECT DISTINCT t.kind FROM t LEFT JOIN u ON u.t = t.id LEFT JOIN t o ON "
                     "o.kind = t.kind LEFT JOIN u x ON x.t = o.id WHERE t.id < 30",
                     30),
           std::pair("SELECT t.kind, MAX(u.id), COUNT(DISTINCT t.code) FROM t LEFT JOIN t o ON "
                     "o.kind = t.kind LEFT JOIN u ON u.t = t.id WHERE t.id < 30 GROUP BY t.kind",
                     120),
           std::pair("SELECT u.id, t.id FROM u LEFT JOIN t ON t.kind = u.t / 1000 AND (t.code = 7 "
                     "OR t.code = 14) ORDER BY 1, 2",
                     30'000),
           std::pair("SELECT t.id, o.id, x.id FROM t LEFT JOIN u ON u.id = t.id + 5000 JOIN t o ON "
                     "o.id = COALESCE(u.t, t.kind) JOIN u x ON x.t = o.id WHERE t.id > 4990 AND "
                     "t.id < 5010 ORDER BY 1, 3",
                     120),
       })
    ExpectFewRows(sql, most);
}

TEST_F(QueryCost, ADistinctQueryMakesNoOuterJoinThatItNeedsForNothing) {
  Sql("CREATE TABLE few (k INT); INSERT INTO few SELECT MOD(n, 10) FROM numbers WHERE n < 300");
  ExpectFewRows(
      "SELECT DISTINCT a.k FROM few a LEFT JOIN few b ON b.k = a.k LEFT JOIN few c ON "
      "c.k = b.k",
      300);
}

// All pairs of two tables would take minutes here.
TEST_F(QueryCost, OuterJoinsWithOrCompareFewPairs) {
  for (const auto& [sql, rows] : {
           // The WHERE needs a row of "c", but only "b" connects it with "a".
           std::pair("SELECT COUNT(*) FROM t a LEFT JOIN (t b LEFT JOIN u c ON c.t = b.id AND c.id "
                     "> 5) ON b.id = a.id + 1 OR b.code = a.id WHERE c.id > 9 OR c.id = 7",
                     "19982"),
           std::pair("SELECT COUNT(*) FROM t a LEFT JOIN u b ON b.t = a.id + 1 OR b.id = a.code, t "
                     "c WHERE c.id = b.t OR c.id = b.id + 9000",
                     "21991"),
           // The division stays behind the factors that connect the tables.
           std::pair("SELECT COUNT(*) FROM t c, t a LEFT JOIN u b ON b.id = a.id + 5000 OR b.id = "
                     "a.code WHERE c.id = b.t AND a.id > 0 AND 10 / a.id = 5",
                     "2"),
           std::pair("SELECT COUNT(b.id) FROM t a LEFT JOIN u b ON b.id + 1 = a.code OR a.id = 7 "
                     "AND b.t < 5",
                     "10014"),
       })
    EXPECT_EQ(Sql("#T 10000 " + std::string(sql)), rows) << sql;
}

// Nor does a missing row pass if the expression is NULL for it. COALESCE and POSITION make a value
// of the NULL.
TEST_F(QueryCost, OuterJoinsBeginWithTheRowsThatAnExpressionWants) {
  for (const auto& [condition, most] :
       {std::pair("UPPER(o.name) = 'N70'", 10'010), std::pair("TRIM(o.name) LIKE 'n7_'", 10'050),
        std::pair("(o.kind + 1) * 2 = 16", 10'050),
        std::pair("SUBSTRING(o.name FROM 2) IN ('70', '71')", 10'010),
        std::pair("CAST(o.id AS VARCHAR(9)) = '70'", 21'000),
        std::pair("COALESCE(o.kind, 7) = 7", 50'000),
        std::pair("POSITION('n' IN o.name) = 0", 50'000)}) {
    ExpectFewRows(fmt::format("SELECT t.id, o.id FROM t LEFT JOIN u ON u.t = t.id LEFT JOIN t o ON "
                              "o.id = u.id WHERE {} ORDER BY 1, 2",
                              condition),
                  most);
  }
}

// So do joins in views, whatever the views call the columns.
TEST_F(QueryCost, OuterJoinsInViewsReadWhatTheWhereWants) {
  Sql("CREATE VIEW owned AS SELECT t.id AS nr, t.name AS nick, u.id AS thing FROM t LEFT JOIN u ON "
      "u.t = t.id");
  ExpectFewRows("SELECT nick, thing FROM owned WHERE nr = 7 ORDER BY thing", 4);
  ExpectFewRows("SELECT nr, nick FROM owned WHERE thing IN (70, 90) ORDER BY nr", 4);
  ExpectFewRows("SELECT TOP 1 nr FROM owned WHERE thing = 9000", 2);
}

// The missing side of an outer join may consist of several tables.
TEST_F(QueryCost, JoinsInsideOuterJoinsReadWhatTheWhereWants) {
  Sql("CREATE VIEW owners AS SELECT p.id, p.name, p.other, s.size FROM pairs p LEFT JOIN sizes s "
      "ON "
      "s.kind = p.id");
  ExpectFewRows(
      "SELECT t.id, u.id, o.name FROM t LEFT JOIN (u JOIN t o ON o.id = u.id + 1) ON u.t = t.id "
      "WHERE t.id = 7 ORDER BY 2",
      7);
  ExpectFewRows("SELECT u.id, p.name FROM u LEFT JOIN pairs p ON p.id = u.t WHERE u.id = 70", 7);
  ExpectFewRows(
      "SELECT u.id, o.name, o.size FROM u LEFT JOIN owners o ON o.id = u.t WHERE u.id = 70", 10);
  ExpectFewRows("SELECT TOP 2 t.id, p.other FROM t LEFT JOIN pairs p ON p.id = t.id ORDER BY t.id",
                20);
  ExpectFewRows(
      "SELECT t.id, p.other FROM t LEFT JOIN pairs p ON p.id = t.id WHERE t.id BETWEEN 5000 AND "
      "5002 "
      "ORDER BY 2",
      21);
  ExpectFewRows(
      "SELECT d.id, s.size FROM (SELECT id FROM t WHERE id = 7) d LEFT JOIN sizes s ON s.kind = "
      "d.id",
      2);
  ExpectFewRows(
      "SELECT t.id, u.id FROM t FULL JOIN u ON u.t = t.id WHERE t.id IN (7, 8) ORDER BY 2", 8);
}

TEST_F(QueryCost, TopEndsAJoin) {
  ExpectFewRows("SELECT TOP 3 t.id, u.id FROM t LEFT JOIN u ON u.t = t.id ORDER BY t.id DESC", 20);
  ExpectFewRows("SELECT TOP 2 u.id, t.name FROM u JOIN t ON t.id = u.t ORDER BY u.id DESC", 10);
  ExpectFewRows(
      "SELECT TOP 2, 3 u.id, t.name FROM plain t JOIN u ON u.t = t.id WHERE u.id > 50 ORDER BY "
      "u.id",
      20);
  ExpectFewRows(
      "SELECT TOP 2 u.id FROM u JOIN t ON t.id = u.t WHERE t.kind = 5 OR t.kind = 9 ORDER BY u.id",
      100);
  // Too few rows pass for that.
  ExpectFewRows("SELECT TOP 2 u.id FROM u JOIN t ON t.id = u.t WHERE t.code = 9999 ORDER BY u.id",
                25'000);
  // A table without an index is read once or twice, the other one hardly at all.
  Sql("CREATE TABLE w (n INT); INSERT INTO w SELECT n FROM numbers WHERE n < 2100");
  ExpectFewRows("SELECT TOP 5 u.id, w.n FROM u JOIN w ON w.n = u.t ORDER BY u.id", 4300);
  // Reading both tables costs little, but each row has 100 partners.
  Sql("CREATE TABLE g (id INT PRIMARY KEY, h INT); INSERT INTO g SELECT n, MOD(n, 20) FROM w");
  ExpectFewRows("SELECT TOP 5 a.id FROM g a JOIN g b ON b.h = a.h ORDER BY a.id", 2300);
}

TEST_F(QueryCost, AHashJoinReadsTheRowsOfAListByTheirIndex) {
  Sql("CREATE TABLE d (n INT); INSERT INTO d SELECT n FROM numbers WHERE n < 100");
  ExpectFewRows("SELECT COUNT(*) FROM d JOIN t ON t.code = d.n WHERE t.kind IN (5, 6)", 120);
  ExpectFewRows("SELECT COUNT(*) FROM d JOIN t ON t.code = d.n WHERE t.name LIKE 'n12%'", 220);
  ExpectFewRows("SELECT COUNT(*) FROM d JOIN t ON t.code = d.n WHERE d.n > 200", 100);
}

// A few values are looked for by the index of the subquery's table.
TEST_F(QueryCost, InAsksALargeTableForFewValues) {
  Sql("CREATE TABLE w (n INT, s VARCHAR(12) LOCALE 1029); CREATE INDEX w_n ON w (n DESC);"
      "CREATE INDEX w_s ON w (s); INSERT INTO w VALUES (NULL, NULL);"
      "INSERT INTO w SELECT MOD(n, 2000) * 5, 'n' + CAST(n * 3 AS VARCHAR(9)) FROM numbers");
  for (const std::string_view in :
       {"id IN (SELECT n FROM w)", "id NOT IN (SELECT n FROM w WHERE s LIKE '%0')",
        "name IN (SELECT s FROM w)", "UPPER(name) NOT IN (SELECT s FROM w WHERE n > 50)",
        "id * 1.0 IN (SELECT n FROM w WHERE n = 10 OR s = 'n3')", "id - 15 IN (SELECT n FROM w)",
        "NULLIF(id, 10) NOT IN (SELECT n FROM w)"}) {
    const std::string sql =
        fmt::format("SELECT id FROM t WHERE id + 0 < 30 AND {} ORDER BY id", in);
    EXPECT_EQ(Sql(sql), Sql("#I- " + sql)) << sql;
  }
  Sql("#T 10000 DECLARE i INT; DECLARE found INT; SET i = 0; WHILE i < 3000 DO SET found = (SELECT "
      "COUNT(*) FROM t WHERE id = i AND id NOT IN (SELECT n FROM w)); SET i = i + 1; END WHILE");
}

// The other way round, half of "few" would be searched for each row of t.
TEST_F(QueryCost, ARangeBetweenOuterValuesIsSearchedByItsTwoBounds) {
  Sql("CREATE TABLE few (id INT PRIMARY KEY); INSERT INTO few SELECT n * 20 FROM numbers WHERE n < "
      "300");
  for (const std::string_view join : {"t, few f WHERE t.id BETWEEN f.id AND f.id + 3",
                                      "few f, t WHERE t.id BETWEEN f.id AND f.id + 3",
                                      "t JOIN few f ON t.id > f.id AND t.id <= f.id + 4"}) {
    ExpectFewRows(fmt::format("SELECT COUNT(*) FROM {}", join), 300 + 1200);
  }
}

// Though half of the visits belong to one row of t, the others have one at most.
TEST_F(QueryCost, ASubqueryBeginsWithTheFewPartnersOfAKeyAroundIt) {
  Sql("CREATE TABLE visits (t INT, room INT); CREATE INDEX visits_t ON visits (t);"
      "CREATE TABLE rooms (id INT PRIMARY KEY, seats INT);"
      "INSERT INTO visits SELECT n * MOD(n, 2), MOD(n, 40) FROM numbers;"
      "INSERT INTO rooms SELECT n, n FROM numbers WHERE n < 40");
  const std::string log = LogOf(
      "#L+ SELECT id FROM t WHERE EXISTS (SELECT * FROM visits v JOIN rooms r ON r.id = v.room "
      "WHERE v.t = t.id AND r.seats > 30)");
  EXPECT_LT(log.rfind("Table:visits"), log.rfind("Table:rooms")) << log;
}

// Each room has 500 rows, and a row has few partners. Which rooms a sample has nobody knows.
TEST_F(QueryCost, ARangeBetweenTablesIsSearchedForTheRowsOfAConstant) {
  Sql("CREATE TABLE seen (room INT, tick INT, kind INT); CREATE INDEX by_tick ON seen (tick);"
      "CREATE INDEX by_room ON seen (room, tick);"
      "INSERT INTO seen SELECT n / 500, n, MOD(n, 7) FROM numbers");
  const auto expect_few = [&](std::string_view condition, int32_t most) {
    const std::string sql = fmt::format("SELECT COUNT(*) FROM seen a, seen b WHERE {}", condition);
    Query query(*database, sql);
    query.Execute();
    EXPECT_LE(query.RecordsRead(), most) << sql;
  };
  for (int room = 0; room < 20; ++room) {
    expect_few(fmt::format("a.room = {} AND b.tick BETWEEN a.tick AND a.tick + 2", room), 2000);
    expect_few(fmt::format("a.room = {} AND b.room = a.room AND b.tick > a.tick - 3 AND b.tick <= "
                           "a.tick",
                           room),
               2000);
  }
  expect_few("a.room = 7 AND b.room = 6 AND b.tick > a.tick", 1000);
  expect_few("a.tick < 500 AND b.tick BETWEEN a.tick - 1 AND a.tick + 1", 2000);
  expect_few(
      "a.kind = 3 AND b.kind = 3 AND a.room < b.room AND b.tick BETWEEN a.tick - 9 AND "
      "a.tick + 9",
      40'000);
}

// Where memory is short, rows are kept in the temporary storage, unless an index finds partners.
TEST_F(QueryCost, AJoinDoesNotReadATableForEachRowWhenMemoryIsShort) {
  Sql("CREATE TABLE w (n INT, half INT, s NVARCHAR(12) LOCALE 1029, i INT, k INT);"
      "INSERT INTO w SELECT n, MOD(n, 2), 'n' + CAST(n * 2 AS VARCHAR(9)), n, 200 - MOD(n, 200) "
      "FROM numbers WHERE n < 3000; INSERT INTO w SELECT n, half, s, i + n, k FROM w WHERE n < 200;"
      "CREATE INDEX w_i ON w (half, i DESC); CREATE INDEX w_k ON w (k)");
  BlockCache& cache = database->BufferManager().Cache();
  const uint64_t budget = cache.Budget();
  for (const std::string_view sql :
       {"SELECT t.id, w.n FROM t, w WHERE w.s = t.name",
        "SELECT t.id, w.n FROM t LEFT JOIN w ON w.s = t.name AND w.n > t.kind * 9",
        "SELECT t.id, w.i FROM t LEFT JOIN w ON w.n = t.id + 1 AND w.i = t.id + 1",
        "SELECT x.n, y.i FROM w x LEFT JOIN w y ON y.half = x.half AND y.n = x.i",
        "SELECT t.id, w.n FROM t LEFT JOIN w ON w.s = t.name OR w.n = t.kind + 1",
        "SELECT x.n, y.i FROM w x LEFT JOIN w y ON y.half = x.half AND y.n = x.i AND y.k > 110",
        "SELECT x.n FROM w x WHERE EXISTS (SELECT * FROM t WHERE t.name = x.s AND t.id > x.i)"}) {
    SCOPED_TRACE(sql);
    cache.SetBudget(budget);
    const std::string rows = Sql(sql);
    cache.SetBudget(512 << 10);
    Query query(*database, sql);
    query.Execute();
    EXPECT_LE(query.RecordsRead(), 200'000);
    EXPECT_EQ(RowsText(query), rows);
  }
}

// No index finds what both terms want, but a hash does for each of them.
TEST_F(QueryCost, PartnersByEitherOfTwoEqualitiesAreHashed) {
  // Without the hash, all pairs are compared.
  Sql("DELETE FROM t WHERE id >= 1000; DELETE FROM u WHERE id >= 1000");
  const std::string either = "(UPPER(u.t + 1) = UPPER(t.id) OR u.id = t.code + 0)";
  for (const std::string& query :
       {"SELECT COUNT(u.id) FROM t LEFT JOIN u ON " + either,
        "SELECT COUNT(t.id) FROM t RIGHT JOIN u ON u.id > 70 AND " + either,
        "SELECT COUNT(*) FROM (SELECT * FROM t WHERE id > 5) t FULL JOIN u ON " + either,
        "SELECT COUNT(*) FROM t WHERE EXISTS (SELECT * FROM u WHERE u.id > 70 AND " + either + ")",
        "SELECT COUNT(*) FROM t WHERE NOT EXISTS (SELECT * FROM u WHERE " + either + ")"})
    ExpectFewRows(query, 6'000);
}

// Of a hash by the kind, each row would get a thousand. But an index on the tick isn't always
// better than a hash.
TEST_F(QueryCost, ARangeBesideAnEqualityIsSearchedIfItIsNarrower) {
  Sql("CREATE TABLE ticks (tick INT PRIMARY KEY, kind INT, code INT);"
      "INSERT INTO ticks SELECT id, MOD(id, 9), code FROM t");
  ExpectFewRows(
      "SELECT a.tick FROM ticks a, ticks b WHERE b.kind = a.kind AND b.tick BETWEEN a.tick - 1 AND "
      "a.tick + 1 ORDER BY 1",
      60'000);
  ExpectFewRows(
      "SELECT COUNT(*) FROM ticks a LEFT JOIN ticks b ON b.kind = a.kind AND b.tick >= a.tick AND "
      "b.tick < a.tick + 2",
      60'000);
  ExpectFewRows(
      "SELECT a.tick FROM ticks a, ticks b WHERE b.code = a.code AND b.tick BETWEEN a.tick - 4000 "
      "AND a.tick + 4000 ORDER BY 1",
      60'000);
}

// A hash by "a" would find 30,000 * 50,000 pairs, but the index has one row for each search.
TEST_F(QueryCost, ACommonValueDoesNotMakeAJoinQuadratic) {
  Sql("CREATE TABLE r (a INT, b INT); CREATE INDEX ab ON r (a, b); CREATE TABLE s (a INT, b INT);"
      "INSERT INTO r SELECT d.n / 5, d.n * 10000 + n.n FROM numbers d, numbers n WHERE d.n < 10;"
      "INSERT INTO s SELECT 0, b FROM r WHERE b < 30000");
  EXPECT_EQ(Sql("#T 10000 SELECT COUNT(*) FROM s, r WHERE r.a = s.a AND r.b = s.b + 1"), "30000");
}

// The index finds the next row by both columns, but the one before only by "a", since nothing
// solves "x.b + 2" for x.b. Half of the rows share one "a". A hash finds either row.
TEST_F(QueryCost, ASkewedJoinGoesTheWayThatItsIndexServesBest) {
  Sql("CREATE TABLE bare (a INT, b INT); CREATE INDEX bare_ab ON bare (a, b);"
      "CREATE TABLE keyed (id INT PRIMARY KEY, a INT, b INT); CREATE INDEX keyed_ab ON keyed (a, "
      "b);"
      "INSERT INTO bare SELECT n * MOD(n, 2), n FROM numbers;"
      "INSERT INTO keyed SELECT b, a, b FROM bare");
  for (const std::string_view tables :
       {"bare x, bare y", "bare y, bare x", "keyed x, keyed y", "keyed y, keyed x"}) {
    Query query(*database,
                fmt::format("SELECT COUNT(*) FROM {} WHERE y.a = x.a AND y.b = x.b + 2", tables));
    query.Execute();
    EXPECT_LE(query.RecordsRead(), 30'000) << tables;
    EXPECT_EQ(RowsText(query), "4999") << tables;
  }
}

TEST_F(QueryCost, TopEndsTheCopyingOfAView) {
  Sql("CREATE VIEW everything AS SELECT id, name FROM t UNION ALL SELECT id, 'u' FROM u");
  ExpectFewRows("SELECT TOP 3 id FROM everything ORDER BY id DESC", 6);
  ExpectFewRows("SELECT TOP 4, 3 id FROM everything WHERE id > 50 ORDER BY id", 12);
  ExpectFewRows("SELECT TOP 3 id, twice FROM (SELECT id, id * 2 AS twice FROM t) d ORDER BY id", 3);
  // Only the view's result tells which rows count.
  ExpectFewRows(
      "SELECT TOP 3 id FROM (SELECT id, id * 2 AS twice FROM t) d WHERE twice > 50 ORDER BY id",
      10'000);
  ExpectFewRows("SELECT TOP 3 name FROM everything ORDER BY name DESC, id", 20'000);
  // Also of one with DISTINCT, if a key shows that no two rows are equal.
  ExpectFewRows("SELECT TOP 3 id FROM (SELECT DISTINCT * FROM t) d", 6);
  ExpectFewRows("SELECT TOP 3 kind FROM (SELECT DISTINCT kind FROM t) d", 6);
}

// The plan of a join stays when its parameters and rows change.
TEST_F(QueryCost, AJoinThatWasPlannedForFewRowsBearsMany) {
  Query join(*database, "SELECT COUNT(*) FROM u JOIN t ON t.id = u.t WHERE u.id < ?");
  Query page(*database, "SELECT TOP ? u.id, t.id FROM u JOIN t ON t.id = u.t ORDER BY u.id DESC");
  for (const int32_t rows : {3, 9000, 5}) {
    join.Execute({Variant(rows)});
    EXPECT_EQ(RowsText(join), std::to_string(rows));
    EXPECT_LE(join.RecordsRead(), rows < 10 ? 2 * rows : 2 * 10'000 + rows);
  }
  for (const auto& [top, change, expected] :
       {std::tuple(1, "INSERT INTO u VALUES (20000, 7)", "9999,3333"),
        std::tuple(1, "DELETE FROM u WHERE id BETWEEN 10 AND 19999", "20000,7"),
        std::tuple(2, "DELETE FROM u", "20000,7; 9,3"), std::tuple(2, "", "")}) {
    page.Execute({Variant(top)});
    EXPECT_EQ(RowsText(page), expected);
    Sql(change);
  }
}

// The first run has one row, the second would have a million to sort.
TEST_F(QueryCost, AJoinForAPageTurnsToAnIndexWhereRowsAreMany) {
  Sql("CREATE TABLE w (id INT PRIMARY KEY, t INT); CREATE INDEX w_t ON w (t);"
      "INSERT INTO w SELECT n, CASE WHEN n = 0 THEN 1 ELSE 2 END FROM numbers;"
      "CREATE TABLE x (id INT PRIMARY KEY, t INT); CREATE INDEX x_t ON x (t);"
      "INSERT INTO x SELECT id, t FROM w WHERE id < 100");
  Query page(*database,
             "SELECT TOP 2 w.id, x.id FROM t, w, x WHERE t.id = ? AND w.t = t.id AND x.t = t.id "
             "ORDER BY w.id, x.id");
  for (const auto& [id, expected] : {std::pair(1, "0,0"), std::pair(2, "1,1; 1,2")}) {
    page.Execute({Variant(id)});
    EXPECT_EQ(RowsText(page), expected);
    EXPECT_LE(page.RecordsRead(), 1000);
  }
}

TEST_F(QueryCost, AnIndexServesAnOrderByItsLaterColumns) {
  ExpectFewRows("SELECT TOP 3 code FROM t WHERE kind = 5 ORDER BY code DESC", 10);
  ExpectFewRows("SELECT TOP 5 id FROM t ORDER BY kind DESC, code DESC", 20);
  ExpectFewRows("SELECT TOP 5 id FROM t ORDER BY kind NULLS LAST, code NULLS LAST", 20);
}

// The reading ends behind the last row that is equal in the columns which the index orders.
TEST_F(QueryCost, AnIndexServesTheFirstColumnsOfAnOrder) {
  ExpectFewRows("SELECT TOP 5 id FROM t ORDER BY kind, code DESC", 50);
  ExpectFewRows("SELECT TOP 5, 8 id FROM t WHERE kind > 70 ORDER BY kind DESC, name", 100);
  ExpectFewRows("SELECT TOP 5 t.id, u.id FROM t JOIN u ON u.t = t.id ORDER BY t.kind, u.id DESC",
                150);
  ExpectFewRows("SELECT TOP 3 t.id, u.id FROM t, u WHERE u.id < 4 ORDER BY t.id, u.id", 50);
}

TEST_F(QueryCost, AnOrderIgnoresColumnsThatEqualitiesDecide) {
  Sql("CREATE TABLE lines (t INT, nr INT, mark VARCHAR(5));"
      "INSERT INTO lines SELECT 1, n, 'x' FROM numbers;"
      "CREATE INDEX by_line ON lines (t, nr); CREATE INDEX by_nr ON lines (nr)");
  ExpectFewRows("SELECT TOP 3 nr FROM lines WHERE mark = 'x' ORDER BY mark, nr DESC", 10);
  // An index of one table serves the columns of both.
  for (const std::string order :
       {"t.id, l.nr", "t.id DESC, l.t, l.nr DESC", "t.id, l.nr, t.name"}) {
    ExpectFewRows("SELECT TOP 3 t.id, l.nr FROM t JOIN lines l ON l.t = t.id ORDER BY " + order,
                  50);
  }
  // There is one row of t, and so one name.
  ExpectFewRows("SELECT TOP 3 l.nr FROM t, lines l WHERE t.id = 50 ORDER BY t.name, l.nr", 20);
}

// A column of another table may have the same number as the next one of the index.
TEST_F(QueryCost, AnIndexOrdersOnlyItsOwnTable) {
  ExpectFewRows(
      "SELECT TOP 3 t.kind, u.t FROM t JOIN u ON u.id = t.id WHERE t.kind > 141 ORDER BY t.kind, "
      "u.t",
      300);
}

TEST_F(QueryCost, TopEndsBehindEnoughDifferentRows) {
  ExpectFewRows("SELECT DISTINCT TOP 3 kind FROM t WHERE code > 100 ORDER BY kind DESC", 100);
  ExpectFewRows("SELECT DISTINCT TOP 3 t.kind FROM t JOIN u ON u.t = t.id ORDER BY t.kind", 300);
}

TEST_F(QueryCost, AnIndexCountsTheRowsBeforeAPage) {
  ExpectFewRows("SELECT TOP 2, 9000 id FROM t ORDER BY name", 2);
  ExpectFewRows("SELECT TOP 2, 9000 id FROM t WHERE id > 10 ORDER BY id DESC", 2);
  ExpectFewRows("SELECT TOP 2, 9000 id FROM t ORDER BY kind DESC", 2);
  ExpectFewRows("SELECT TOP 2, 9999 id FROM t WHERE id > 10 ORDER BY id", 10'000);
}

// In an index, NULLs may stand at the wrong end of each column.
TEST_F(QueryCost, AnOrderHasItsNullsWhereTheyAreWanted) {
  Sql("CREATE TABLE n (a INT, b INT, c INT); CREATE INDEX abc ON n (a, b, c);"
      "CREATE TABLE v (x INT); INSERT INTO v VALUES (NULL), (1), (2), (3), (4), (5);"
      "INSERT INTO n SELECT a.x, b.x, c.x FROM v a, v b, v c");
  for (const std::string order :
       {"a, b, c", "a DESC, b DESC, c DESC", "a NULLS LAST, b, c NULLS LAST",
        "a DESC NULLS LAST, b DESC, c DESC NULLS LAST", "a, b NULLS LAST, c", "a, b DESC, c",
        "a DESC, c, b", "a DESC NULLS LAST, b DESC, c"}) {
    for (const std::string where : {"", "WHERE a = 2 ", "WHERE a IS NULL AND b = 3 "}) {
      const std::string rest = " a, b, c FROM n " + where + "ORDER BY " + order;
      const std::string all = Sql("#I- SELECT" + rest);
      for (const int top : {1, 2, 13}) {
        for (const std::string select : {"SELECT TOP ", "SELECT DISTINCT TOP "}) {
          const std::string some = Sql(select + std::to_string(top) + rest);
          EXPECT_TRUE(all.starts_with(some)) << some << "\n" << select << top << rest;
        }
      }
    }
  }
}

}  // namespace
}  // namespace nx
