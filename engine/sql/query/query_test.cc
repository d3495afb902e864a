#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <tuple>

#include "engine/sql/host/sql_testing.h"
#include "engine/sql/query/select.h"
#include "engine/sql/routine/script.h"
#include "engine/sql/tree/parse.h"
#include "engine/storage/file/buffer_manager.h"

namespace nx {
namespace {

using namespace std::string_literals;
using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;

class QueryTest : public SqlTest {
 protected:
  QueryTest() {
    Sql("CREATE TABLE t (id INT PRIMARY KEY, k INT, s VARCHAR(5), m CLOB);"
        "CREATE INDEX by_k ON t (k, s);"
        "INSERT INTO t VALUES (1, 7, 'c', 'x'), (2, 3, 'ab', NULL), (3, NULL, 'a', NULL),"
        "  (4, 3, 'b', NULL), (5, 5, NULL, NULL)");
  }

  // Lives until the next one is parsed.
  QueryNode& Parse(std::string_view text) {
    block_ = ParseSqlText(text, SyntaxErrorForm::kShort);
    return static_cast<QueryNode&>(block_->statements[0]);
  }
  // Of the first node of its class in the text.
  std::string StoredOf(std::string_view text, std::string_view class_name) {
    std::string code;
    Parse(text).ForEach<TnxSqlNode>([&](TnxSqlNode& node) {
      if (code.empty() && node.ClassName() == class_name) code = Stored(node);
    });
    return code;
  }

  std::string LogOf(const std::string& text) {
    Query query(*database, "#V+ " + text);
    query.Execute();
    return fmt::format("{}", fmt::join(query.Log(), "|"));
  }

  // Asks for a live result: the first column of its rows, and the reply with the log.
  std::pair<std::string, std::string> Live(const std::string& text) {
    std::shared_ptr<TnxAbstractStatement> allocated;
    nxCheckErrorCode(database->StatementAlloc(allocated, 0));
    const Owned statement = std::move(allocated);
    nxCheckErrorCode(statement->Prepare(TnxStatementType::stQuery, "#V+ " + text, nullptr));
    TnxMemoryStream reply;
    nxCheckErrorCode(statement->Exec(cursor_, TnxOpenMode::omReadWrite, &reply));
    std::string rows;
    std::vector<std::byte> record = cursor_->RecordBufferAlloc();
    while (cursor_->RecordGetNext({}, record) == ErrorCode::kSuccess)
      rows += ToUtf8(cursor_->acGetFieldValue(record.data(), 0).ToText());
    return {rows, {reinterpret_cast<const char*>(reply.Memory().data()), reply.Memory().size()}};
  }

  std::unique_ptr<TnxSqlBlock> block_;
  std::shared_ptr<TnxAbstractCursor> cursor_;
};

std::string Ansi(char letter) { return StoredInt(1) + letter; }
std::string Wide(char letter) { return StoredInt(1) + letter + '\0'; }
const std::string kNoText = StoredInt(0);
const std::string kNoNumber = "\xFF\xFF\xFF\xFF";

std::string Table(char name) {
  return StoredNode("TnxSqlTableRef") + Ansi(name) + kNoText + "\0\0"s + kNoText + kNoText +
         StoredInt(0);
}
std::string Expression(const std::string& factor) {
  return StoredNode("TnxSqlSimpleExpression") + StoredInt(1) + StoredNode("TnxSqlTerm") +
         StoredInt(0) + StoredInt(1) + factor;
}
std::string Name(const std::string& wide) {
  return Expression(StoredNode("TnxSqlFacColumn") + StoredInt(0) + '\0' +
                    StoredNode("TnxSqlFieldRef") + wide + kNoText + StoredInt(0));
}
// From the selection to ORDER BY, of SELECT * FROM t.
std::string Clauses() {
  return '\1' + StoredNode("TnxSqlSelectionList") + StoredInt(1) + StoredNode("TnxSqlSelection") +
         Name(kNoText) + '\0' + kNoText + kNoText + StoredNode("TnxSqlTableRefList") +
         StoredInt(1) + Table('t') + "\0\0\0\0"s;
}

TEST_F(QueryTest, StoredFormsAreTheseBytes) {
  const std::string form = "\x9A\xFF\xFF\xFF";
  const std::string all = StoredNode("TnxSqlSELECT", 2) + '\0' + form + kNoNumber + '\0' +
                          Clauses() + '\0' + kNoNumber + '\0';
  const std::string primary = StoredNode("TnxSqlNonJoinTablePrimary") + "\0\1"s + all + '\0';
  const std::string term = StoredNode("TnxSqlNonJoinTableTerm") + primary + '\0';
  const std::string nine =
      Expression(StoredNode("TnxSqlFacLit") + StoredInt(0) + '\0' +
                 StoredNode("TnxSqlIntegerLiteral") + StoredInt(9) + StoredInt(0));
  const std::string flags = '\1' + StoredNode("TnxSqlCompareFlags") + "\0\0\0\1\0"s;
  for (const auto& [text, name, version, code] : {
           std::tuple{
               "SELECT DISTINCT TOP 9 PERCENT, 2 * FROM t", "TnxSqlSELECT", 2,
               '\1' + form + StoredInt(2) + '\1' + Clauses() + '\0' + kNoNumber + '\1' + nine},
           {"SELECT TOP n, m * FROM t", "TnxSqlSELECT", 3,
            '\0' + form + kNoNumber + '\0' + Clauses() + '\0' + kNoNumber + '\1' + Name(Wide('n')) +
                '\1' + Name(Wide('m'))},
           {"SELECT * FROM t EXCEPT ALL SELECT * FROM t INTERSECT ALL SELECT * FROM t",
            "TnxSqlTableExp", 1,
            "\0\1"s + StoredNode("TnxSqlNonJoinTableExp") + term + '\0' + StoredInt(0) +
                StoredInt(0) + '\0' + StoredInt(1) + term + '\1' + StoredInt(1) + StoredInt(1) +
                primary + '\1'},
           {"a RIGHT JOIN b USING (c)", "TnxSqlJoinTableExp", 1,
            StoredInt(3) + '\0' + Table('a') + Table('b') + "\0\1"s +
                StoredNode("TnxSqlUsingList") + StoredInt(1) + StoredNode("TnxSqlUsingItem") +
                Ansi('c')},
           {"SELECT 1 FROM TABLE(f(x)) r (c)", "TnxSqlTableRef", 1,
            kNoText + kNoText + "\0\1"s + StoredNode("TnxSqlNodeList") + StoredInt(1) +
                StoredNode("TnxSqlInsertItem") + Wide('c') + Ansi('r') + Ansi('f') + StoredInt(1) +
                Name(Wide('x'))},
           {"SELECT 1 GROUP BY t.a LOCALE 9 IGNORE WIDTH", "TnxSqlGroupColumn", 1,
            Wide('t') + Wide('a') + flags + StoredInt(9) + kNoText},
           {"SELECT 1 ORDER BY 2 LOCALE 9 IGNORE WIDTH DESC NO NULLS", "TnxSqlOrderItem", 1,
            StoredNode("TnxSqlOrderColumn") + kNoText + kNoText + '\1' + StoredInt(2) + '\0' +
                flags + StoredInt(9) + StoredInt(3) + kNoText},
           {"SELECT -(SELECT * FROM t)", "TnxSqlFacSub", 1, StoredInt(0) + '\1' + all},
           {"SELECT x NOT IN (SELECT * FROM t)", "TnxSqlInSub", 1, '\1' + all},
           {"SELECT x > ALL (SELECT * FROM t)", "TnxSqlAllOrAnyClause", 1, '\1' + all},
           {"SELECT EXISTS (SELECT * FROM t)", "TnxSqlCPExists", 1, all},
           {"SELECT x MATCH UNIQUE FULL (SELECT * FROM t)", "TnxSqlCPMatch", 1,
            StoredInt(2) + "\1\1" + Name(Wide('x')) + '\1' + all},
       }) {
    EXPECT_EQ(StoredOf(text, name), StoredNode(name, static_cast<char>(version)) + code) << text;
  }
  // The oldest form has the count in the place of the marker.
  const std::string old = StoredNode("TnxSqlSELECT") + '\0' + StoredInt(10) + kNoNumber + '\0';
  EXPECT_EQ(Loaded(old + Clauses())->GetSqlText(), "SELECT TOP 10 * FROM t");
  EXPECT_ANY_THROW(Loaded(StoredNode("TnxSqlTableExp") + "\0\0\0"s + StoredInt(0)));
}

TEST_F(QueryTest, TextsAreThoseOfCopiesAndOfWhatWasStored) {
  for (const auto& [text, printed] : {
           std::pair{"select distinct top 10 percent, 2 a \"b c\" into d.e from d.t x order by t.a "
                     "collate 'cs-CZ' ignore case desc, 2",
                     "SELECT DISTINCT TOP 10 PERCENT, 2 a AS \"b c\" INTO d.e FROM d.t AS x ORDER "
                     "BY  t.a COLLATE 'cs-CZ' IGNORE CASE DESC NULLS FIRST,  2 ASC NULLS FIRST"},
           {"a natural left join b cross join c union all (select * from t)",
            "  (  a NATURAL LEFT OUTER JOIN b) CROSS JOIN  c UNION  ALL  (SELECT * FROM t)"},
           {"select * from table(f(1)) r group by a having unique (select * from t)",
            "SELECT * FROM TABLE(f( 1) ) AS r GROUP BY a HAVING UNIQUE (SELECT * FROM t)"},
       }) {
    QueryNode& query = Parse(text);
    EXPECT_EQ(query.GetSqlText(), printed);
    EXPECT_EQ(query.Clone()->GetSqlText(), printed);
    EXPECT_EQ(Loaded(Stored(query))->GetSqlText(), printed);
  }
}

TEST_F(QueryTest, KnowsItsTablesAndColumnsBehindAliases) {
  QueryNode& query = Parse("SELECT x.a FROM t x, u t WHERE EXISTS (SELECT * FROM v ORDER BY b)");
  for (const char* table : {"t", "u", "v"}) EXPECT_TRUE(query.ReferencesTable(table)) << table;
  EXPECT_FALSE(query.ReferencesTable("x"));
  EXPECT_TRUE(query.ReferencesField("t", "a"));
  EXPECT_TRUE(query.ReferencesField("v", "b"));
  EXPECT_FALSE(query.ReferencesField("u", "a"));
  EXPECT_FALSE(query.ReferencesField("u", "b"));
}

TEST_F(QueryTest, TheLogShowsShortcuts) {
  for (const auto& [text, line] : {
           std::pair{"SELECT DISTINCT k FROM t", "Using index \"by_k\" to iterate"},
           {"SELECT k, COUNT(*) FROM t GROUP BY k", "Using index \"by_k\" to iterate"},
           {"SELECT k + 1, COUNT(k) FROM t GROUP BY k",
            "on the fly.*Distinct.*\"by_k\" to iterate"},
           {"SELECT COUNT(*), k FROM t GROUP BY k",
            "to iterate grouping[^|]*\\|[^|]*Building sorted"},
           {"SELECT DISTINCT s FROM (SELECT s FROM t) d ORDER BY s",
            "No current index found.*Rows written: 5.*WARNING"},
           {"SELECT k, LIST(s) FROM t GROUP BY k", "Match! :2: by_k.*Groups written:4"},
           {"SELECT 1 FROM t WHERE id IN (SELECT k FROM t)", "Distinct query"},
           {"SELECT * FROM t ORDER BY s", "Expanded to :\rSELECT t.id, .*Applying manual ordering"},
           {"SELECT MAX(k) FROM t", "Rows read:1 "},
           {"SELECT COUNT(*) FROM t", "Rows read:0 "},
           {"SELECT 1 FROM #fields WHERE TABLE_NAME = 'none'", "Rows read:0 "},
       }) {
    EXPECT_THAT(LogOf(text), ContainsRegex(line));
  }
  EXPECT_THAT(LogOf("SELECT * FROM t ORDER BY k"), Not(HasSubstr("manual ordering")));
}

TEST_F(QueryTest, APreparedQueryNeverGivesOldRows) {
  Query query(
      *database,
      "SELECT TOP ? d.n, (SELECT MAX(id) FROM t), ? FROM (SELECT id AS n FROM t UNION SELECT "
      "0) d LEFT JOIN t ON t.id = d.n WHERE d.n IN (SELECT k FROM t) ORDER BY 1 DESC");
  query.Execute({Variant(1), Variant(u"a")});
  EXPECT_EQ(RowsText(query), "5,5,a");
  Sql("INSERT INTO t (id, k) VALUES (7, 0)");
  query.Execute({Variant(2), Variant(u"b")});
  EXPECT_EQ(RowsText(query), "7,7,b; 5,7,b");
  query.Execute({Variant(1), Variant(u"longer")});
  EXPECT_EQ(RowsText(query), "7,7,longer");
}

TEST_F(QueryTest, APreparedQueryGivesItsRowsAfterADeadlineHasPassedAnywhere) {
  ErrorCode code = ErrorCode::kTimeout;
  for (int look = 1; code == ErrorCode::kTimeout; ++look) {
    Query query(*database, "SELECT o.id FROM t o WHERE o.k = 3 AND o.k IN (SELECT k FROM t)");
    code = CodeOf([&] {
      const DeadlineAtLook deadline(look);
      query.Execute();
    });
    query.Execute();
    EXPECT_EQ(RowsText(query), "2; 4") << "after look " << look;
  }
  EXPECT_EQ(code, ErrorCode::kSuccess);
}

TEST_F(QueryTest, ALiveResultIsTheTableThroughAnIndexARangeAndAFilter) {
  for (const auto& [text, rows, line] : {
           std::tuple{"SELECT * FROM t WHERE 1 = 1", "12345", "Live result requested"},
           {"SELECT id + 1 AS n, k FROM t ORDER BY k", "43562", "Found matching index:by_k"},
           {"SELECT id FROM t WHERE k >= 3 AND k < 7", "245", "Range closed!"},
           {"SELECT id FROM t WHERE k <> 3", "15", "unsupported operator"},
           {"SELECT id FROM t WHERE k > 4.5", "51", "Found range. Depth:1"},
           {"SELECT id FROM t x WHERE x.k = 3 AND s % 'a'", "2", "Found range. Depth:2"},
           {"SELECT id FROM t WHERE k = 3 AND s > 'ab'", "4", "Found range. Depth:2"},
           {"SELECT id FROM t WHERE k = 7 OR k < 9999999999 AND s = 'b'", "14", "WHERE clause"},
       }) {
    const auto [found, reply] = Live(text);
    EXPECT_EQ(found, rows) << text;
    EXPECT_THAT(reply, testing::AllOf(HasSubstr(line), HasSubstr("Result is live")));
  }
  ASSERT_EQ(cursor_->SetToBegin(), ErrorCode::kSuccess);
  std::vector<std::byte> record = cursor_->RecordBufferAlloc();
  ASSERT_EQ(cursor_->RecordGetNext({}, record), ErrorCode::kSuccess);
  ASSERT_EQ(cursor_->RecordDelete({}), ErrorCode::kSuccess);
  EXPECT_EQ(Sql("SELECT MIN(id) FROM t"), "2");
}

TEST_F(QueryTest, TheLogSaysWhyAResultIsNotLive) {
  for (const auto& [text, rows, reason] : {
           std::tuple{"SELECT id FROM t WHERE id IN (SELECT k FROM t)", "35",
                      "Query has sub query"},
           {"SELECT 1", "1", "Request is for a system table"},
           {"SELECT a.id FROM t a, t b WHERE a.id = b.k AND b.id = 5", "5", "multi-table query"},
           {"SELECT * FROM (SELECT 1) d", "1", "is an intermediate result"},
           {"SELECT COUNT(*) FROM t", "5", "Query is grouped"},
           {"SELECT TOP 1 id FROM t", "1", "Request is limited"},
           {"SELECT DISTINCT k FROM t WHERE k < 4", "3", "Request is for distinct values"},
           {"SELECT UPPER(s) FROM t WHERE id = 1", "C", "is a function expression"},
           {"SELECT m AS n FROM t WHERE id = 1", "x", "is a BLOB expression"},
           {"SELECT id FROM t ORDER BY k DESC, id", "31524", "does not match an existing index"},
           {"SELECT id FROM t WHERE EXISTS (SELECT * FROM t u WHERE u.k < t.id)", "45",
            "Query has sub query"},
       }) {
    const auto [found, reply] = Live(text);
    EXPECT_EQ(found, rows) << text;
    EXPECT_THAT(reply, HasSubstr(reason + ", live request cannot be satisfied"s));
  }
}

TEST_F(QueryTest, WhatOutgrowsItsHashTableIsSortedOrTakenInParts) {
  // 0 to 15624, of which the halves have each number twice, but for the last.
  Sql("SELECT (((((a.id * 5 + b.id) * 5 + c.id) * 5 + d.id) * 5 + e.id) * 5 + f.id - 3906) / 2 AS n"
      "  INTO halves FROM t a, t b, t c, t d, t e, t f");
  database->BufferManager().SetMaxRAM(1);
  for (const auto& [text, wanted] : {
           std::pair{"SELECT n, COUNT(DISTINCT n) + COUNT(*) AS v FROM halves GROUP BY n",
                     "7813,23438"},
           {"SELECT DISTINCT n, 1 AS v, n AS a, n AS b FROM halves", "7813,7813"},
           {"SELECT n, 1 AS v FROM halves EXCEPT ALL SELECT DISTINCT n, 1 FROM halves",
            "7812,7812"},
           {"SELECT 1 AS v FROM halves WHERE n + 7000 IN (SELECT n + 0 FROM halves)", "1626,1626"},
       }) {
    EXPECT_EQ(Sql("SELECT COUNT(*), SUM(v) FROM ("s + text + ") d"), wanted) << text;
  }
}

}  // namespace
}  // namespace nx
