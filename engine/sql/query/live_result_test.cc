#include <fmt/format.h>
#include <gtest/gtest.h>

#include <string>
#include <string_view>

#include "engine/server/cursor/cursor_testing.h"
#include "engine/sql/host/sql_testing.h"

namespace nx {
namespace {

using enum ErrorCode;
using enum TnxLockType;

class LiveResultTest : public SqlTest {
 protected:
  std::string Live(std::string_view text, Query::Parameters parameters = {}) {
    Query query(*database, text);
    query.AskForLiveResult();
    query.Execute(parameters);
    return RowsText(query);
  }
  // As a client has it that changes the table through it.
  Client Open(std::string_view text) {
    std::shared_ptr<TnxAbstractCursor> cursor;
    TnxStatementExecDirectPhase phase{};
    nxCheckErrorCode(database->StatementExecDirect(
        {.text = text, .open_mode = TnxOpenMode::omReadWrite}, cursor, phase));
    return Client(cursor);
  }
};

TEST_F(LiveResultTest, WritesThroughAndKeepsItsKeyHidden) {
  Sql("CREATE TABLE pupils (id INT PRIMARY KEY, name VARCHAR(9), grade INT, notes CLOB);"
      "INSERT INTO pupils VALUES (2, 'Jan', 1, 'late'), (1, 'Petr', 2, 'quiet')");
  Client live = Open("SELECT grade, notes, id * 2 AS twice FROM pupils WHERE notes LIKE 'l%'");
  ASSERT_EQ(live->Description()->FieldsDescriptor().FieldCount(), 4);
  EXPECT_TRUE(live->Description()->FieldsDescriptor().FieldDescriptor(3).fdNoClientAccess);
  ASSERT_EQ(live.Next(nxltWriteLock), kSuccess);
  EXPECT_EQ(live->acGetFieldValue(live.record.data(), 1), Variant(u"late"));
  EXPECT_EQ(live.Get(2), 4);
  EXPECT_EQ(live.Set(0, 3).Modify(), kSuccess);
  EXPECT_EQ(live.Next(), kEndOfTable);
  EXPECT_EQ(Sql("SELECT id, grade FROM pupils ORDER BY id"), "1,2; 2,3");
}

TEST_F(LiveResultTest, WritesARenamedColumnThroughOnce) {
  Sql("CREATE TABLE pupils (id INT PRIMARY KEY, grade INT CHECK (grade < 6));"
      "INSERT INTO pupils VALUES (1, 1)");
  const struct {
    std::string_view columns;
    int32_t changed;
    std::string_view stored;
  } cases[] = {
      {"grade AS mark, grade AS again", 0, "1,2"},
      {"grade AS mark, id AS number", 1, "2,1"},
      {"grade AS mark, grade", 0, "1,1"},
      {"grade AS mark, grade", 1, "1,2"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    Client live = Open(fmt::format("SELECT {} FROM pupils", c.columns));
    ASSERT_EQ(live.Next(), kSuccess);
    EXPECT_EQ(live.Set(c.changed, 2).Modify(), kSuccess);
    EXPECT_EQ(Sql("SELECT id, grade FROM pupils"), c.stored);
    Sql("UPDATE pupils SET id = 1, grade = 1");
  }
}

TEST_F(LiveResultTest, HasTheValuesOfItsParameters) {
  Sql("CREATE TABLE pupils (id INT, name VARCHAR(9), town VARCHAR(9));"
      "INSERT INTO pupils VALUES (1, 'Jana', 'Brno'), (2, 'Petr', 'Cheb'), (3, 'Eva', 'Zlín')");
  EXPECT_EQ(Live("SELECT id FROM pupils WHERE name LIKE ? OR town LIKE ?",
                 {Variant(u"J%"), Variant(u"Ch%")}),
            "1; 2");
  EXPECT_EQ(Live("SELECT id / ? AS share FROM pupils p WHERE p.id / ? > 1",
                 {Variant(Currency{20'000}), Variant(Currency{20'000})}),
            "1.5");
  EXPECT_EQ(Live("SELECT id FROM pupils WHERE name = ?", {Variant::Null()}), "");
}

// Clients refuse a column without room.
TEST_F(LiveResultTest, HasRoomInTheColumnOfAnEmptyText) {
  Sql("CREATE TABLE t (id INT); INSERT INTO t VALUES (1)");
  Client live = Open("SELECT id, '' AS note FROM t");
  EXPECT_GT(live->Description()->FieldsDescriptor().FieldDescriptor(1).Units(), 0);
}

TEST_F(LiveResultTest, HasTheTimeThatItsStatementHasNow) {
  Sql("CREATE TABLE t (id INT)");
  std::shared_ptr<TnxAbstractStatement> made;
  nxCheckErrorCode(database->StatementAlloc(made, 0));
  const Owned<TnxAbstractStatement> statement = made;
  nxCheckErrorCode(statement->Prepare(TnxStatementType::stQuery, "SELECT * FROM t", nullptr));
  for (const uint32_t timeout : {1'000U, 100'000U}) {
    statement->SetTimeout(timeout);
    std::shared_ptr<TnxAbstractCursor> cursor;
    nxCheckErrorCode(statement->Exec(cursor, TnxOpenMode::omReadWrite, nullptr));
    EXPECT_GT(Owned(std::move(cursor))->Timeout(), timeout / 2);
  }
}

TEST_F(LiveResultTest, KeepsWhatTheSessionDidBefore) {
  Sql("CREATE TABLE t (n INT, id AUTOINC); INSERT INTO t (n) VALUES (5), (6)");
  Client live = Open("SELECT n, -LASTAUTOINC AS last FROM t WHERE id = LASTAUTOINC");
  Sql("INSERT INTO t (n) VALUES (7)");
  ASSERT_EQ(live.Next(), kSuccess);
  EXPECT_EQ(live.Get(0), 6);
  EXPECT_EQ(live->acGetFieldValue(live.record.data(), 1).ToInt64(), -2);
  EXPECT_EQ(live.Next(), kEndOfTable);
  EXPECT_EQ(Live("UPDATE t SET n = 8 WHERE n > 5; SELECT id FROM t WHERE id = ROWSAFFECTED"), "2");
}

// A row that can't be judged isn't passed over, neither by the first reader nor by the next one.
TEST_F(LiveResultTest, AnErrorOfTheConditionReachesTheCaller) {
  Sql("CREATE TABLE t (id INT, n INT); INSERT INTO t VALUES (1, 5), (2, 0), (3, 2)");
  Client live = Open("SELECT id, n FROM t WHERE 10 / n > 1");
  ASSERT_EQ(live.Next(), kSuccess);
  const ErrorCode error = live.Next();
  EXPECT_NE(error, kSuccess);
  EXPECT_NE(error, kEndOfTable);
  EXPECT_EQ(live.Next(), error);
  EXPECT_NE(MessageOf([&] { Live("SELECT id FROM t WHERE 10 / n > 1"); }), "");
  // What can't be asked of any row is refused at once, as for a copy.
  EXPECT_NE(MessageOf([&] { Open("SELECT id FROM t WHERE n > 7 AND (id = 1 OR id IN ('1'))"); }),
            "");

  // A change that has happened isn't reported as a failure.
  ASSERT_EQ(live->SetToBegin(), kSuccess);
  ASSERT_EQ(live.Next(), kSuccess);
  EXPECT_EQ(live.Set(1, 0).Modify(), kSuccess);
  EXPECT_EQ(Sql("SELECT n FROM t"), "0; 0; 2");
}

// What the condition says of a row must not change while the others go.
TEST_F(LiveResultTest, IsACopyWhereTheConditionMayChangeItsMind) {
  Sql("CREATE TABLE t (n INT); INSERT INTO t VALUES (1), (2), (3)");
  Sql("CREATE FUNCTION least() RETURNS INT READS SQL DATA BEGIN"
      "  DECLARE result INT; SET result = (SELECT MIN(n) FROM t); RETURN result; END");
  for (const char* text :
       {"SELECT * FROM t WHERE n = (SELECT MIN(n) FROM t)", "SELECT * FROM t WHERE n = least()",
        "SELECT * FROM t WHERE n = 1 AND RAND < 2"}) {
    Client copy = Open(text);
    EXPECT_EQ(copy.All(0), Client::Numbers{1}) << text;
    EXPECT_EQ(copy->DeleteRecords(), kTableReadOnly) << text;
  }
  EXPECT_EQ(Sql("SELECT COUNT(*) FROM t"), "3");
}

TEST_F(LiveResultTest, TakesNoIndexThatLeavesRowsOut) {
  Sql("CREATE TABLE t (id INT, n INT); INSERT INTO t VALUES (1, 1), (2, NULL);"
      "CREATE INDEX known ON t (n NO NULLS); DROP INDEX t.\"Sequential Access Index\"");
  for (const char* text :
       {"SELECT * FROM t", "SELECT id FROM t WHERE id > 0", "SELECT id, n FROM t WHERE id > 0"})
    EXPECT_EQ(Open(text).All(0), (Client::Numbers{1, 2})) << text;
  EXPECT_EQ(Open("SELECT id FROM t ORDER BY n NO NULLS").All(0), Client::Numbers{1});
}

TEST_F(LiveResultTest, HasTheOrderOfTheCopy) {
  Sql("CREATE TABLE t (id INT, name NVARCHAR(9), term NVARCHAR(9) LOCALE 1029);"
      "INSERT INTO t VALUES (1, 'Čech', 'ch'), (2, 'Dvořák', 'i'), (3, 'Cibulka', 'd');"
      "CREATE INDEX by_name ON t (name); CREATE INDEX by_term ON t (term LOCALE 1033)");
  for (const auto& [order, rows] : {std::pair{"name", "3; 2; 1"},
                                    {"name LOCALE 1029", "3; 1; 2"},
                                    {"term", "3; 1; 2"},
                                    {"term LOCALE 1033", "1; 3; 2"}}) {
    const std::string text = std::string("SELECT id FROM t ORDER BY ") + order;
    EXPECT_EQ(Sql(text), rows) << order;
    EXPECT_EQ(Live(text), rows) << order;
  }
}

// Items that the WHERE fixes order nothing, but an index has to have their columns all the same.
TEST_F(LiveResultTest, IsOrderedByAnIndexBehindAFixedColumn) {
  Sql("CREATE TABLE t (k INT, n INT); CREATE INDEX i ON t (k, n DESC);"
      "INSERT INTO t VALUES (1, 1), (3, 2), (3, 3)");
  const std::string text = "SELECT n FROM t WHERE k = 3 ORDER BY k, n DESC";
  EXPECT_EQ(Live(text), "3; 2");
  EXPECT_EQ(Open(text)->DeleteRecords(), kSuccess);
  EXPECT_EQ(Sql("SELECT * FROM t"), "1,1");
}

}  // namespace
}  // namespace nx
