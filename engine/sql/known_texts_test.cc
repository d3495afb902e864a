#include "engine/sql/known_texts.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <string>

#include "engine/interface/abstract_session.h"
#include "engine/server/session/server_database.h"
#include "engine/sql/host/sql_testing.h"

namespace nx {
namespace {

class KnownTextsTest : public SqlTest {
 protected:
  bool Knows(std::string_view text) {
    return KnownTexts::Of(static_cast<TnxServerDatabase&>(*database)).Find(text) != nullptr;
  }
  // What a text gives that is sent to be run once, or that it is refused.
  std::string Once(std::string_view text, const Query::Parameters& parameters = {}) try {
    return Sql(text, parameters);
  } catch (const EnxBaseException&) {
    return "refused";
  }
  // The same for a statement that was prepared before.
  static std::string Again(Query& prepared) try {
    prepared.Execute();
    return RowsText(prepared);
  } catch (const EnxBaseException&) {
    return "refused";
  }
};

TEST_F(KnownTextsTest, AreThoseThatClientsHavePreparedAndThatOnlyTouchRows) {
  Sql("CREATE TABLE t (id INT PRIMARY KEY)");
  const struct {
    std::string_view text;
    bool known;
  } cases[] = {
      {"SELECT id FROM t", true},         {"INSERT INTO t VALUES (?)", true},
      {"SELECT 1 FROM #DUMMY", false},    {"SELECT id FROM t; SELECT id FROM t", false},
      {"CREATE TABLE u (id INT)", false},
  };
  for (const auto& [text, known] : cases) {
    {
      const Query first(*database, text);
      const Query second(*database, text);
      EXPECT_EQ(Knows(text), known) << text;
    }
    EXPECT_FALSE(Knows(text)) << text;
  }
}

TEST_F(KnownTextsTest, MeanWhatTheyWouldMeanIfTheyWereNew) {
  Sql("CREATE TABLE t (id INT PRIMARY KEY, name VARCHAR(9)); INSERT INTO t VALUES (1, 'one');"
      "CREATE VIEW v AS SELECT 7 AS n FROM t;"
      "CREATE TABLE hidden ENCRYPTION ENGINE 'nx1xDefault' ENCRYPT WITH 'key' (a INT)");
  Sql("SET PASSWORDS ADD 'key'");
  for (const std::string folder : {"b", "a"}) {
    Sql("DROP ALIAS IF EXISTS m; CREATE ALIAS m FROM '/" + folder + "' ENFORCE");
    Sql("CREATE TABLE m.far (x VARCHAR(1)); INSERT INTO m.far VALUES ('" + folder + "')");
  }
  Sql("CREATE VIEW through AS SELECT x FROM m.far");
  const struct {
    std::string_view text, before, change, after;
  } cases[] = {
      {"SELECT n FROM v", "7", "DROP VIEW v; CREATE VIEW v AS SELECT 8 AS n FROM t", "8"},
      {"SELECT n FROM v", "8", "DROP VIEW v", "refused"},
      {"SELECT * FROM t", "1,one", "ALTER TABLE t ADD more INT", "1,one,-"},
      {"SELECT name FROM t", "one", "DROP TABLE t; CREATE TABLE t (name INT)", ""},
      {"SELECT COUNT(*) FROM t", "0", "INSERT INTO t VALUES (3)", "1"},
      {"SELECT COUNT(*) FROM hidden", "0", "SET PASSWORDS REMOVE 'key'", "refused"},
      {"UPDATE t SET name = '8'", "refused",
       "#OPT::database::NONSTRICTASSIGNMENT='1' SELECT 1 FROM t", ""},
      {"SELECT name FROM t", "8", "DROP TABLE t", "refused"},
      // An alias leads to another folder.
      {"SELECT x FROM m.far", "a", "DROP ALIAS m; CREATE ALIAS m FROM '/b'", "b"},
      {"SELECT x FROM through", "b", "ALTER ALIAS m SET PATH TO '/a'", "a"},
      {"SELECT x FROM m.far", "a", "CREATE ALIAS other FROM '/b'", "a"},
      {"SELECT x FROM m.far", "a", "DROP ALIAS m", "refused"},
  };
  for (const auto& [text, before, change, after] : cases) {
    std::optional<Query> prepared;
    if (before != "refused") prepared.emplace(*database, text);
    for (int i = 0; i < 2; ++i) EXPECT_EQ(Once(text), before) << text;
    Sql(change);
    for (int i = 0; i < 2; ++i) EXPECT_EQ(Once(text), after) << text;
    if (prepared) {
      EXPECT_EQ(Again(*prepared), after) << text;
    }
  }
}

TEST_F(KnownTextsTest, FollowAnOptionThatIsSwitchedOffAgain) {
  Sql("CREATE TABLE t (b BOOLEAN)");
  constexpr std::string_view kText = "INSERT INTO t VALUES (1)";
  Query prepared(*database, kText);
  // A refusal alone makes the next run bind the text anew. So each run that must fail follows one
  // that has succeeded.
  const struct {
    bool on, by_owner;
  } runs[] = {{false, false}, {true, true}, {false, false}, {true, true}, {false, true}};
  for (const auto& [on, by_owner] : runs) {
    Sql(fmt::format("#OPT::session::NONSTRICTASSIGNMENT='{:d}' SELECT 1 FROM t", on));
    EXPECT_EQ(by_owner ? Again(prepared) : Once(kText), on ? "" : "refused");
  }
}

TEST_F(KnownTextsTest, LeaveEachStatementItsOwnValues) {
  Sql("CREATE TABLE one (a INT); INSERT INTO one VALUES (1)");
  constexpr std::string_view kText = "SELECT CAST(? AS VARCHAR(9)) FROM one";
  const auto parameter = [](std::u16string_view value) {
    return TnxSqlParamList{Query::Parameter(Variant(value)).Describe()};
  };
  std::shared_ptr<TnxAbstractStatement> prepared;
  nxCheckErrorCode(database->StatementAlloc(prepared, 0));
  nxCheckErrorCode(prepared->Prepare(TnxStatementType::stQuery, kText, nullptr));
  nxCheckErrorCode(prepared->SetParams(parameter(u"own"), nullptr));
  const auto run_prepared = [&] {
    std::shared_ptr<TnxAbstractCursor> made;
    nxCheckErrorCode(prepared->Exec(made, TnxOpenMode::omReadOnly, nullptr));
    const Opened<TnxAbstractCursor> rows = made;
    std::vector<std::byte> record = rows->RecordBufferAlloc();
    nxCheckErrorCode(rows->RecordGetNext(TnxLockType::nxltNoLock, record));
    return ToUtf8(rows->acGetFieldValue(record.data(), 0).ToText());
  };
  EXPECT_EQ(Once(kText, {Variant(7)}), "7");
  EXPECT_EQ(Once(kText, {Variant(u"other")}), "other");
  EXPECT_EQ(run_prepared(), "own");
  nxCheckErrorCode(prepared->SetParams(parameter(u"new"), nullptr));
  EXPECT_EQ(Once(kText, {Variant(u"other")}), "other");
  EXPECT_EQ(run_prepared(), "new");
  nxCheckErrorCode(prepared->Close());
  EXPECT_EQ(Once(kText, {Variant(u"later")}), "later");
}

// Nobody waits for a text that rests.
TEST_F(KnownTextsTest, HoldNoTableThatOthersWant) {
  Sql("CREATE TABLE t (id INT PRIMARY KEY)");
  const Query prepared(*database, "SELECT id FROM t");
  Sql("SELECT id FROM t");
  const auto other = Connect();
  EXPECT_EQ(other->TableDelete("t", ""), ErrorCode::kSuccess);
  EXPECT_EQ(Once("SELECT id FROM t"), "refused");
}

}  // namespace
}  // namespace nx
