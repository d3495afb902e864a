#include <gmock/gmock.h>

#include <chrono>
#include <thread>

#include "engine/sql/host/sql_testing.h"
#include "engine/storage/file/buffer_manager.h"

namespace nx {
namespace {

using ::testing::AnyOf;
using ::testing::ElementsAre;
using ::testing::HasSubstr;

class RowBuilder : public SqlTest {
 protected:
  RowBuilder() {
    Sql(NumbersSql("numbers", 3) + R"sql(
      CREATE TABLE many(id INT PRIMARY KEY, a INT, b INT, name VARCHAR(8));
      CREATE INDEX by_a ON many(a);
      CREATE INDEX by_ab ON many(a, b);
      CREATE INDEX by_name ON many(name IGNORE CASE);
      INSERT INTO many SELECT n, n / 10, MOD(n, 10), 'x' FROM numbers;
      CREATE TABLE small(id INT PRIMARY KEY, a INT, f FLOAT);
      INSERT INTO small SELECT n, MOD(n, 5), n FROM numbers WHERE n < 10;
      CREATE TABLE loose(a INT, b INT, f FLOAT);
      INSERT INTO loose SELECT MOD(n, 7), n, n FROM numbers WHERE n < 50)sql");
  }
};

TEST_F(RowBuilder, TellsTheLogWhatItChose) {
  struct Case {
    std::string sql;
    std::vector<std::string_view> lines;  // pieces of the log, in their order
  };
  const std::string no_hash = "SET \"$SQL$NO_HASH_JOIN\" = 1; ";
  // Keeps the inner JOIN before it from becoming a list of tables.
  const std::string more = " LEFT JOIN numbers ON n < 0";
  const std::vector<Case> cases = {
      {"SELECT * FROM many WHERE a = 1 AND b > 5 AND b <= 8",
       {"new is deeper", "Using access path:", "Index name:by_ab", "Primary relation:a =  1",
        "Primary relation:b >  5", "Secondary relation:b <=  8", "Was optimized",
        "Rows written: 3"}},
      {"SELECT * FROM many WHERE a = 1",
       {"old and new are same, chose new.", "path:", "name:by_ab"}},
      {"SELECT * FROM many WHERE a > 1 AND id = 70", {"new is closed", "New key is unique TRUE"}},
      {"#I- SELECT * FROM many WHERE a = 1", {"Using standard join", "Was not optimized"}},
      {"SELECT * FROM many ORDER BY a DESC", {"Reverse match! :by_a"}},
      {"SELECT * FROM many ORDER BY name", {"Casing mismatch", "Rows written"}},
      {"SELECT * FROM many ORDER BY b, a", {"No match. Best candidate:"}},
      {"SELECT * FROM many WHERE id < 5 ORDER BY id",
       {"Output will already be sorted correctly", "Output already sorted correctly"}},
      {"SELECT * FROM loose, small WHERE loose.a = small.a AND small.id < 2",
       {"Hash join", "Driving table:small", "Best key:", "high depth:1 ilo:Yes ihi:No",
        "Rows matching filters on small:2", "Records written:15"}},
      {"SELECT * FROM many l JOIN loose ON l.a = loose.a" + more + " WHERE loose.b > 9",
       {"Slave table index: by_ab", "Rows matching filters on loose:40",
        "Rows matching filters on many (l):70"}},
      {"SELECT * FROM many x, many y WHERE x.id = 7 AND y.a = x.id",
       {"Hash join deemed unsuitable", "Using standard join"}},
      {"SELECT * FROM many JOIN small ON many.id = small.id" + more,
       {"Inner table has a unique join index", "Mismatched table sizes", "Using access path:",
        "Table:small", "no relation", "Table:many (Estimated records: 1000)"}},
      {"SELECT * FROM many LEFT JOIN small ON many.id = small.id + 0 AND many.b > 0",
       {"is not a simple relation between many and small",
        "Mergejoin not possible with outer join.", "would violate the outer join",
        "path:", "Table:many", "Table:small"}},
      {"SELECT * FROM loose JOIN small ON loose.f = small.f" + more,
       {"Hash join deemed unsuitable", "Merge join deemed unsuitable"}},
      {no_hash + "SELECT * FROM loose JOIN small ON loose.a = small.id" + more,
       {"Hashjoin disabled", "building indirection table", "Table seems to have a join index",
        "Merge join\n", "Records written:50"}},
      {no_hash + "SELECT * FROM loose x, loose y WHERE x.a = y.a AND x.b = y.b",
       {"Adding index to table loose (x) (b, a)", "path:", "Index name:$AUTO_JOIN_INDEX#"}},
      {"SELECT * FROM small x, small y, small z WHERE x.id = y.a + 0 AND z.id = x.a + 0 AND y.id = "
       "z.a + 0",
       {"Can't use this - something else depends on it"}},
      {"SELECT id, (SELECT COUNT(*) FROM many WHERE name = x.name AND a = 4) FROM many x",
       {"finds far fewer rows", "Index name:by_ab", "Primary relation:a =  4"}},
      // The subquery runs for the few rows of x that are partners of y.
      {no_hash + "SET \"$SQL$NO_MERGE_JOIN\" = 1; SELECT * FROM many x, many y WHERE x.b = y.b AND "
                 "y.id < 4 AND x.id IN (SELECT l.b FROM loose l WHERE l.a = x.b)",
       {"path:", "path:", "path:", "Table:many (y)", "Table:many (x)"}},
  };
  for (const Case& one : cases) {
    const std::string log = LogOf("#V+ " + one.sql);
    size_t at = 0;
    for (const std::string_view line : one.lines) {
      at = log.find(line, at);
      ASSERT_NE(at, std::string::npos) << one.sql << "\nlacks: " << line << "\n" << log;
    }
  }
}

TEST_F(RowBuilder, ReadsNoMoreRowsThanItNeeds) {
  for (const auto& [sql, rows] : std::initializer_list<std::pair<const char*, int>>{
           {"SELECT TOP 3, 6 id FROM many", 3},
           {"SELECT TOP 2 id FROM many ORDER BY id DESC", 2},
           {"SELECT TOP 2 id FROM many ORDER BY b", 1000},
           {"SELECT id FROM many WHERE id IN (1, 2, 2, 3, 5000000000)", 3},
           {"SELECT id FROM many WHERE id > 5 AND id <= 9", 4},
           {"SELECT id FROM many WHERE a = 4 AND b < 2", 2},
           {"SELECT id FROM many WHERE name = 'x' AND a = 4", 10},
           {"SELECT MAX(b) FROM many WHERE a = 4", 1},
           {"SELECT id FROM many WHERE a = 5000000000", 0},
           {"SELECT id FROM many WHERE name LIKE 'v%'", 0},
           {"SELECT id FROM many WHERE name = 'y'", 0},
           {"SELECT many.id FROM many, small WHERE many.id = small.a", 20},
       }) {
    Query query(*database, sql);
    query.Execute();
    EXPECT_EQ(query.RecordsRead(), rows) << sql;
  }
}

// However the tables and conditions are written.
TEST_F(RowBuilder, JoinsOnlyWhatIsConnectedAndFiltersFirst) {
  Sql("CREATE TABLE towns(id INT PRIMARY KEY, name VARCHAR(12));"
      "INSERT INTO towns SELECT n, 'town ' || CAST(n AS VARCHAR(4)) FROM numbers;"
      "CREATE TABLE makers(id INT PRIMARY KEY, town INT);"
      "INSERT INTO makers SELECT n, MOD(n * 7, 1000) FROM numbers;"
      "CREATE TABLE offers(item INT, maker INT, price INT, PRIMARY KEY(item, maker));"
      "INSERT INTO offers SELECT n, MOD(n * 3, 1000), n FROM numbers;"
      "CREATE TABLE sales(id INT PRIMARY KEY, item INT, maker INT, weight FLOAT);"
      "INSERT INTO sales SELECT n, n, MOD(n * 3, 1000), n FROM numbers;"
      "CREATE FUNCTION half(n INT) RETURNS INT RETURN n / 2");
  for (const auto& [sql, rows] : std::initializer_list<std::pair<const char*, int>>{
           // Only sales connect the others.
           {"SELECT COUNT(*) FROM makers m, sales s, offers f, many o, towns t WHERE m.id = "
            "s.maker "
            "AND f.maker = s.maker AND f.item = s.item AND o.id = s.id AND m.town = t.id",
            12'000},
           // The town has another name, so nothing else is read.
           {"SELECT COUNT(*) FROM sales s, many i, makers m, towns t WHERE s.maker = m.id AND "
            "s.item = i.id AND t.id = m.town AND t.id = 7 AND t.name = 'town 8'",
            3},
           {"SELECT COUNT(*) FROM towns t, makers m, sales s, many i WHERE s.maker = m.id "
            "AND s.item = i.id AND t.id = m.town AND t.name LIKE '%99'",
            5000},
           // A few rows, or TOP, search an index in place of reading both tables.
           {"SELECT COUNT(*) FROM sales s, offers f WHERE f.item = s.item AND f.maker = s.maker "
            "AND s.id < 5",
            11},
           {"SELECT TOP 3 f.price FROM sales s, offers f WHERE f.item = s.item AND f.maker = "
            "s.maker",
            20},
           // An equality finds its rows at once, whatever stands beside it and on its sides.
           {"SELECT COUNT(*) FROM makers a, makers b WHERE a.town = b.town AND a.id < b.id", 5000},
           {"SELECT COUNT(*) FROM makers a, makers b WHERE a.town = b.town + 1", 4001},
           {"SELECT COUNT(*) FROM makers a LEFT JOIN makers b ON a.town = b.town + 1", 4001},
           {"SELECT COUNT(*) FROM sales a, sales b WHERE a.weight = b.weight", 30'000},
           {"SELECT COUNT(*) FROM makers a, makers b WHERE a.town = b.town AND half(a.id) < b.id",
            5000},
           {"SELECT half(a.id) FROM makers a, makers b WHERE a.town = b.town AND a.id < b.id",
            5000},
           // With a function, the index is searched for each row, also if the first one finds all.
           {"SELECT COUNT(*) FROM many x, many y WHERE y.b = x.b AND y.a BETWEEN x.a AND 99 - 99 * "
            "x.id AND half(y.id) >= 0",
            3000},
           // A hash finds the rows of u, but not those of t.
           {"SELECT COUNT(*) FROM towns t, towns u WHERE UPPER(t.name) = u.name", 3001},
           {"SELECT COUNT(*) FROM towns u, towns t WHERE UPPER(t.name) = u.name", 3001},
           // A hash of calculated values finds the rows of either table.
           {"SELECT COUNT(*) FROM towns t, towns u WHERE UPPER(t.name) = UPPER(u.name)", 4001},
           {"SELECT COUNT(*) FROM towns t LEFT JOIN towns u ON TRIM(t.name) = TRIM(u.name)", 3001},
           {"SELECT COUNT(*) FROM towns t RIGHT JOIN towns u ON TRIM(t.name) = TRIM(u.name)", 3001},
           {"SELECT COUNT(*) FROM makers a, makers b WHERE a.id < b.id AND a.town + 1 = b.town * 2",
            4001},
           {"SELECT COUNT(*) FROM towns t JOIN (SELECT UPPER(name) AS n, COUNT(*) AS c FROM towns "
            "GROUP BY name) v ON v.n = UPPER(t.name)",
            5001},
           {"SELECT COUNT(*) FROM towns t WHERE EXISTS (SELECT * FROM towns u WHERE "
            "UPPER(u.name) = UPPER(t.name))",
            3001},
           // Of nine tables, not all orders are compared.
           {"SELECT COUNT(*) FROM towns t, small s, many m, offers o, towns u, offers p, towns v, "
            "many n, makers k WHERE t.id = s.id AND s.id = m.id AND s.id = o.item AND o.item = "
            "u.id AND t.id = p.item AND p.item = v.id AND s.a = n.a AND t.id = k.id AND v.name "
            "LIKE '%9' AND n.a = 3",
            500},
           // The order that looks best table by table reads a million rows.
           {"SELECT COUNT(*) FROM makers m, sales s, towns t, many a, many b, sales r, small x, "
            "towns u, small y WHERE s.id = m.town AND t.id = m.town AND t.name LIKE '%9' AND a.b = "
            "t.id AND b.b = s.id AND r.id = b.b AND x.id = m.id AND u.id = t.id AND u.name LIKE "
            "'%77' AND y.id = b.b AND y.a = 4",
            2000},
           // A subquery that isn't correlated is a filter like any other.
           {"SELECT COUNT(*) FROM small s, many x, many y WHERE x.b = s.id AND y.a = s.id AND "
            "y.b IN (SELECT id FROM small WHERE a = 4)",
            8000},
           // With an OR, the ranges of two indices are searched only until the hash costs less.
           {"SELECT COUNT(m.id) FROM many x LEFT JOIN many m ON m.b = x.b AND (m.a = 7 OR m.id < "
            "30) LEFT JOIN small s ON s.id = m.id",
            9000},
       }) {
    Query query(*database, sql);
    query.Execute();
    EXPECT_LT(query.RecordsRead(), rows) << sql;
  }

  // Each table leads to the next one.
  std::string chain = " WHERE t40.id = 999";
  for (int i = 1; i < 64; ++i)
    chain += fmt::format(" AND t{}.id = t{}.town", i * 37 % 64, (i - 1) * 37 % 64);
  std::string tables = "makers t0";
  for (int i = 1; i < 64; ++i) tables += fmt::format(", makers t{}", i * 23 % 64);
  EXPECT_EQ(Sql("#T 10000 SELECT COUNT(*) FROM " + tables + chain), "1");
}

// Nobody waits for a subquery that takes long if no rows meet.
TEST_F(RowBuilder, RunsNoSubqueryForATableWhoseRowsNeverMeetOthers) {
  for (const char* join : {
           "small s, many m WHERE s.a = 77 AND m.b",
           "many m, small s WHERE s.a = 77 AND m.b",
           "many m, many s, many t WHERE s.b = m.b + 5000 AND t.b = m.b AND s.a + 0",
           "many m, small s, small t WHERE s.id = m.b + 5000 AND t.id = s.id AND s.a",
       }) {
    EXPECT_EQ(Sql(fmt::format("#T 5000 SELECT COUNT(*) FROM {} IN (SELECT x.a FROM many x, many y, "
                              "many z WHERE x.a + y.a + z.a < 0)",
                              join)),
              "0");
  }
}

TEST_F(RowBuilder, KeepsItsPlanButNoRowsBetweenRuns) {
  int32_t fresh = 70;  // no row has it
  // By an automatic index, and by rows that are kept.
  for (const char* sql :
       {"SELECT COUNT(*) FROM small s, loose WHERE loose.a = s.a + 0 AND loose.b IN (s.id, ?)",
        "SELECT COUNT(*) FROM small s, small t, loose WHERE s.id = t.id AND loose.a = s.a "
        "AND loose.b + 0 IN (s.id, ?)"}) {
    Query query(*database, sql);
    const auto count = [&](int32_t b) {
      query.Execute({Variant(b)});
      return RowsOf(query);
    };
    EXPECT_THAT(count(fresh), ElementsAre("5")) << sql;
    EXPECT_THAT(count(14), ElementsAre("7")) << sql;
    Sql(fmt::format("INSERT INTO loose VALUES (1, {}, 0)", fresh));
    EXPECT_THAT(count(fresh), ElementsAre("7")) << sql;
    ++fresh;
  }
}

TEST_F(RowBuilder, IndexesAnInnerTableThatIsTooLargeToKeep) {
  database->BufferManager().SetMaxRAM(16);
  Sql("CREATE TABLE wide(k INT, filler VARCHAR(8000)); INSERT INTO wide(k) SELECT n FROM numbers");
  Query query(*database,
              "SELECT SUM(k * 1E0) FROM wide, small x, small y, numbers WHERE n < 100 AND k = n "
              "AND x.a + y.id < 1 AND filler IS NULL");
  query.Execute();
  EXPECT_THAT(RowsOf(query), ElementsAre("9900"));
  EXPECT_LT(query.RecordsRead(), 30'000);  // a scan for each outer row would be 200,000
  EXPECT_THAT(Rows("SELECT SUM((SELECT k FROM wide WHERE k = n + 1 AND filler IS NULL)) FROM "
                   "numbers WHERE n < 100"),
              ElementsAre("5050"));
}

TEST_F(RowBuilder, ScansALargeInnerTableOnlyWhereThatPaysAndNoOrderShows) {
  const std::string join = " FROM loose l, many m WHERE m.a = l.b AND m.b < 2 AND m.id + 0 > l.a";
  const auto read = [&](const std::string& sql, const char* expected) {
    Query query(*database, sql);
    query.Execute();
    EXPECT_THAT(RowsOf(query), ElementsAre(expected)) << sql;
    return query.RecordsRead();
  };
  EXPECT_GT(read("SELECT SUM(m.id - l.b)" + join, "22100"), 1000);
  EXPECT_LT(read("SELECT SUM(m.id - l.f)" + join, "22100"), 200);
  EXPECT_LT(read("SELECT SUM(m.id - l.b)" + join + " AND l.b + 0 < 9", "657"), 200);
}

TEST_F(RowBuilder, TextsOutsideTheCodePageCostASpilledJoinNoScanEach) {
  Sql("CREATE TABLE narrow(t VARCHAR(200) LOCALE 1033); CREATE TABLE wide(t NCHAR(9) LOCALE 1033);"
      "INSERT INTO narrow SELECT 'é' || CAST(n + 1000 * id AS VARCHAR(4)) FROM numbers, small;"
      "INSERT INTO wide SELECT N'ř' || CAST(n + 1000 * id AS NVARCHAR(4)) FROM numbers, small;"
      // Another spelling of what the narrow column has.
      "INSERT INTO wide SELECT N'e\u0301' || CAST(n AS NVARCHAR(4)) FROM numbers");
  database->BufferManager().Cache().SetBudget(1 << 20);
  EXPECT_THAT(
      Rows("#T 10000 SELECT COUNT(*), COUNT(n.t) FROM narrow n RIGHT JOIN wide w ON n.t = w.t"),
      ElementsAre("11000,1000"));
}

TEST_F(RowBuilder, RefusesMoreTablesThanTheStackCanJoin) {
  std::string sql = "SELECT TOP 1 1 FROM small";
  for (int i = 0; i < 3000; ++i) sql += fmt::format(", small t{}", i);
  // How many fit depends on the build.
  EXPECT_THAT(MessageOf([&] { Sql(sql); }), AnyOf("", HasSubstr("Too many tables are joined")));
}

TEST_F(RowBuilder, ThreadsEndEveryKindOfJoinByDeadlineAndCancel) {
  using Clock = std::chrono::steady_clock;
  constexpr std::chrono::milliseconds kRunning(50);
  // A tenth of a second on a machine that does nothing else.
  const std::chrono::milliseconds allowed(TestSetting("NX_CANCEL_MILLISECONDS", 1500));
  Sql("CREATE TABLE same(k INT); CREATE INDEX by_k ON same(k);"
      "INSERT INTO same SELECT 1 FROM numbers, loose WHERE b < 20");
  for (const std::string sql : {
           "SELECT COUNT(*) FROM same x, same y, same z",
           "SELECT COUNT(*) FROM same x, same y, same z WHERE x.k + y.k + z.k < 0",
           "SELECT COUNT(*) FROM same x, same y, same z WHERE x.k = y.k AND y.k = z.k",
           "SELECT COUNT(*) FROM same x, same y WHERE x.k = y.k",
           "SET \"$SQL$NO_HASH_JOIN\" = 1; SELECT COUNT(*) FROM same x JOIN same y ON x.k = y.k "
           "LEFT JOIN small ON id < 0",
           "SELECT x.k + y.k FROM same x, same y ORDER BY 1",
           "SELECT COUNT(*) FROM numbers x, numbers y, same GROUP BY x.n, y.n",
           "SELECT COUNT(*) FROM numbers x WHERE (SELECT COUNT(*) FROM same y, small WHERE y.k > "
           "x.n - 2000) < 0",
       }) {
    for (const bool cancel : {false, true}) {
      const auto own = OpenSession();
      const auto its_database = OpenDatabase(*own, "/db/", Connection::kTimeout);
      Query query(*its_database, cancel ? sql : fmt::format("#T {} {}", kRunning.count(), sql));
      const Clock::time_point start = Clock::now();
      const std::jthread other([&] {
        std::this_thread::sleep_for(kRunning);
        if (cancel) own->Failed(false);
      });
      EXPECT_THAT(MessageOf([&] { query.Execute(); }), HasSubstr("15461")) << sql;
      EXPECT_LT(Clock::now() - start, kRunning + allowed) << sql;
    }
  }
}

}  // namespace
}  // namespace nx
