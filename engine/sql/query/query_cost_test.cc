#include <gtest/gtest.h>

#include <string>
#include <string_view>

#include "engine/sql/host/sql_testing.h"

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
}

// A query that is compared with all of its values reads them once.
TEST_F(QueryCost, AQueryRunsOnceForTheSameValuesAroundIt) {
  ExpectFewRows("SELECT COUNT(*) FROM t WHERE code >= ALL (SELECT code FROM t)", 10'000);
  ExpectFewRows("SELECT COUNT(*) FROM t WHERE code <> ALL (SELECT id FROM t)", 10'000);
  ExpectFewRows(
      "SELECT COUNT(*) FROM t WHERE id < 3 AND EXISTS (SELECT * FROM u WHERE u.id > (SELECT "
      "AVG(x.t) FROM u x WHERE x.t > t.id) + 4999)",
      3);
}

}  // namespace
}  // namespace nx
