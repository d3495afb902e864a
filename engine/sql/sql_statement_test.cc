#include <fmt/ranges.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <thread>

#include "engine/base/error_testing.h"
#include "engine/dictionary/filter/filter_descriptor.h"
#include "engine/interface/engine_extender.h"
#include "engine/sql/host/sql_testing.h"

namespace nx {
namespace {

using enum ErrorCode;
using enum TnxFieldType;
using enum TnxParamType;
using namespace std::string_literals;
using testing::HasSubstr;
using testing::Not;

class SqlStatementTest : public SqlTest {
 protected:
  SqlStatementTest() {
    Sql("CREATE TABLE t (id INT PRIMARY KEY, name VARCHAR(9));"
        "INSERT INTO t VALUES (1, 'one'), (2, NULL), (3, 'three')");
    nxCheckErrorCode(database->StatementAlloc(statement, 0));
  }

  ErrorCode Prepare(std::string_view text, TnxStatementType type = TnxStatementType::stQuery) {
    reply.Clear();
    return statement->Prepare(type, text, &reply);
  }
  ErrorCode Exec(TnxOpenMode mode = TnxOpenMode::omReadOnly) {
    reply.Clear();
    return statement->Exec(cursor, mode, &reply);
  }
  // From where the stream stands, or all of it.
  std::string Reply(bool all = false) {
    const Bytes bytes = reply.Memory().subspan(all ? 0 : static_cast<size_t>(reply.Position()));
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
  }

  std::shared_ptr<TnxAbstractStatement> statement;
  std::shared_ptr<TnxAbstractCursor> cursor;
  TnxMemoryStream reply;
};

TEST_F(SqlStatementTest, AChangeRepliesWithItsCounts) {
  EXPECT_EQ(Exec(), kNotApplicable);
  ASSERT_EQ(Prepare("#I- UPDATE t SET name = 'x' WHERE name IS NOT NULL"), kSuccess);
  ASSERT_EQ(Exec(), kSuccess);
  EXPECT_EQ(reply.Position(), 4);
  EXPECT_EQ(Reply(true), StoredInt(0) + StoredInt(2) + StoredInt(3) + StoredInt(0));
}

TEST_F(SqlStatementTest, OnlyALiveResultCanBeChanged) {
  ASSERT_EQ(Prepare("SELECT * FROM t"), kSuccess);
  for (const bool live : {false, true}) {
    ASSERT_EQ(Exec(live ? TnxOpenMode::omReadWrite : TnxOpenMode::omReadOnly), kSuccess);
    EXPECT_EQ(Load<uint32_t>(reply.Memory().data()), cursor->ID());
    EXPECT_EQ(Reply()[0], live);
    std::vector<std::byte> record = cursor->RecordBufferAlloc();
    ASSERT_EQ(cursor->RecordGetNext({}, record), kSuccess);
    EXPECT_EQ(cursor->RecordDelete({}) == kSuccess, live);
  }
  EXPECT_EQ(Sql("SELECT id FROM t"), "2; 3");
}

TEST_F(SqlStatementTest, AFailureRepliesWithItsMessageAndTheLog) {
  EXPECT_NE(Prepare("INSERT t"), kSuccess);
  EXPECT_THAT(Reply(true), HasSubstr("Syntax error at line 1 pos 8: INTO expected: t"));
  EXPECT_EQ(Exec(), kNotApplicable);
  // Not one of the engine's own.
  EXPECT_EQ(CodeOf([&] { (void)Query::RunOnce(*database, "SELECT ODD('x')"); }), kNoErrorCode);

  ASSERT_EQ(Prepare("#L+ LOGMESSAGE('a \"b\"'); SIGNAL 'Oh'"), kSuccess);
  EXPECT_NE(Exec(), kSuccess);
  EXPECT_EQ(Load<uint32_t>(reply.Memory().data()) + 4, reply.Memory().size());
  EXPECT_THAT(Reply(true),
              testing::AllOf(HasSubstr("Oh"), HasSubstr("SqlLog="), HasSubstr(R"(a ""b"")")));
}

TEST_F(SqlStatementTest, ParametersMayChangeTheirTypesAndLengths) {
  Query query(*database, "SELECT ?, id FROM t WHERE id = ?");
  for (const auto& [value, id, row] : {std::tuple{Variant(7), Variant(1), "7,1"},
                                       {Variant(u"ž"), Variant(2.0), "ž,2"},
                                       {Variant(u"longer"), Variant(3), "longer,3"},
                                       {Variant::Null(), Variant(1), "-,1"}}) {
    query.Execute({value, id});
    EXPECT_EQ(RowsText(query), row);
  }
}

// Counts the cursors and statements that a database gets.
struct BirthCounter final : TnxBaseEngineExtender {
  explicit BirthCounter(TnxAbstractDatabase& database)
      : TnxBaseEngineExtender(nullptr, database, ActionSet(TnxEngineAction::eaChildCreate)) {}
  ErrorCode Notify(TnxEngineAction, bool, std::span<const std::any>) override {
    ++births;
    return kSuccess;
  }
  int births = 0;
};

TEST_F(SqlStatementTest, NullFitsWhatIsBound) {
  Sql("CREATE TABLE marks (pupil INT PRIMARY KEY, mark INT)");
  Query insert(*database, "INSERT INTO marks VALUES (?, ?)");
  Query update(*database, "UPDATE marks SET mark = ? WHERE pupil = ? OR mark = ?");
  const auto run = [&](int pupil, const Variant& mark) {
    insert.Execute({Variant(pupil), mark});
    update.Execute({mark, Variant(pupil), mark});
  };
  run(0, Variant(1));
  const auto counter = std::make_shared<BirthCounter>(*database);
  database->AttachExtender(counter);
  for (int pupil = 1; pupil < 5; ++pupil) run(pupil, pupil % 2 ? Variant::Null() : Variant(pupil));
  EXPECT_EQ(counter->births, 0);

  // Also after a run that was refused.
  Query ratio(*database, "SELECT ? * mark / pupil FROM marks WHERE pupil = ?");
  ratio.Execute({Variant(2), Variant(2)});
  EXPECT_THROW(ratio.Execute({Variant(2), Variant(0)}), EnxBaseException);
  ratio.Execute({Variant::Null(), Variant(2)});
  EXPECT_EQ(RowsText(ratio), "-");

  // But not for good with a type that fits no more.
  Query either(*database, "SELECT mark FROM marks UNION SELECT ? FROM marks");
  either.Execute({Variant(7)});
  Sql("ALTER TABLE marks ALTER mark CAST NVARCHAR(9) RESTRICT");
  EXPECT_THROW(either.Execute({Variant::Null()}), EnxBaseException);
  either.Execute({Variant::Null()});

  Query select(*database, "SELECT name || ? FROM t WHERE id = 1");
  select.Execute({Variant(u"a")});
  EXPECT_THROW(select.Execute({Variant(1)}), EnxBaseException);
  select.Execute({Variant::Null()});
  EXPECT_EQ(RowsText(select), "-");
}

TEST_F(SqlStatementTest, MidnightIsADateAndATimestamp) {
  const Variant midnight(VariantDate{40000});
  const std::vector values = {midnight, midnight};
  Sql("CREATE TABLE days (d DATE, at TIMESTAMP); CREATE INDEX i ON days (at)");
  Sql("INSERT INTO days VALUES (?, ?)", values);
  Sql("UPDATE days SET at = ?", {midnight});
  Sql("CREATE PROCEDURE note(x TIMESTAMP) MODIFIES SQL DATA INSERT INTO days (at) VALUES (x)");
  Sql("CALL note(?)", {{midnight, nxtDateTime}});
  EXPECT_EQ(Sql("SELECT * FROM days"), "2009-07-06,2009-07-06 00:00:00; -,2009-07-06 00:00:00");
  EXPECT_EQ(Sql("SELECT COUNT(*) FROM days WHERE d = ?", {midnight}), "1");
  for (const char* sql : {"SELECT COUNT(*) FROM days WHERE at = ? AND ? <= at",
                          "#I- SELECT COUNT(*) FROM days WHERE at = ? AND ? <= at"})
    EXPECT_EQ(Sql(sql, values), "2");
}

TEST_F(SqlStatementTest, ParametersAreChecked) {
  const TnxSqlParamDesc one = Query::Parameter(Variant(1)).Describe();
  ASSERT_EQ(Prepare("SELECT 1"), kSuccess);
  EXPECT_NE(statement->SetParams({one}, nullptr), kSuccess);
  EXPECT_THAT(GetLastConvertedException().message, HasSubstr("non-parameterized query"));
  ASSERT_EQ(Prepare("SELECT ?"), kSuccess);
  EXPECT_EQ(statement->SetParams({one, one}, nullptr), kInvalidParameter);
  EXPECT_EQ(statement->SetParams({{"", nxptInput, nxtInt64, {std::byte{1}}}}, nullptr),
            kInvalidParameter);
}

TEST_F(SqlStatementTest, AnErrorHasOnlyTheBeginningOfLongValues) {
  ASSERT_EQ(Prepare("SELECT 1 / (id - id) FROM t WHERE ? <> ''"), kSuccess);
  const Variant film(std::u16string(1'000'000, u'x'));
  ASSERT_EQ(statement->SetParams({Query::Parameter(film).Describe()}, nullptr), kSuccess);
  ASSERT_NE(Exec(), kSuccess);
  EXPECT_LT(GetLastConvertedException().message.size(), 10'000u);
}

TEST_F(SqlStatementTest, AProcedureGivesItsParametersBack) {
  Sql("CREATE PROCEDURE p(IN a INT, OUT b SMALLINT, OUT c INT) BEGIN SET b = a + 1; END");
  for (const auto& [text, type] : {std::pair{"p", TnxStatementType::stStoredProcedure},
                                   {"CALL p(?, ?, ?)", TnxStatementType::stQuery}}) {
    SCOPED_TRACE(text);
    ASSERT_EQ(Prepare(text, type), kSuccess);
    TnxSqlParamList parameters = {Query::Parameter(Variant(4)).Describe(),
                                  {"b", nxptOutput, nxtInt16},
                                  {"c", nxptOutput, nxtInt32}};
    ASSERT_EQ(statement->SetParams(parameters, nullptr), kSuccess);
    ASSERT_EQ(Exec(), kSuccess);
    reply.Clear();
    ASSERT_EQ(statement->GetParams(parameters, &reply), kSuccess);
    const auto small = [](auto number) { return std::string{2, static_cast<char>(number)}; };
    EXPECT_EQ(Reply(true), small(3) + small(nxtInt64) + small(0) + small(nxtInt16) + small(2) +
                               "\1\5\0\0"s + small(nxtInt32) + small(0));
  }
}

TEST_F(SqlStatementTest, AProcedureThatIsPreparedByNameIsTheOneThatIsStored) {
  Sql("CREATE PROCEDURE p(a INT) MODIFIES SQL DATA UPDATE t SET id = a WHERE id = 1");
  ASSERT_EQ(Prepare("p", TnxStatementType::stStoredProcedure), kSuccess);
  ASSERT_EQ(statement->SetParams({Query::Parameter(Variant(30)).Describe()}, nullptr), kSuccess);
  ASSERT_EQ(Exec(), kSuccess);
  for (int round = 1; round < 3; ++round) {
    RunSql(*Connect(), fmt::format("DROP PROCEDURE p; CREATE PROCEDURE p(a INT) MODIFIES SQL DATA "
                                   "UPDATE t SET id = id + {} WHERE id >= a",
                                   round));
    ASSERT_EQ(Exec(), kSuccess);
  }
  EXPECT_EQ(Sql("SELECT MAX(id) FROM t"), "33");
  Sql("DROP PROCEDURE p");
  EXPECT_NE(Exec(), kSuccess);
  Sql("CREATE PROCEDURE p() MODIFIES SQL DATA DELETE FROM t");
  EXPECT_NE(Exec(), kSuccess);  // the client has set a parameter
  EXPECT_EQ(Sql("SELECT MAX(id) FROM t"), "33");
}

TEST_F(SqlStatementTest, APreparedOneFollowsUse) {
  Sql("CREATE ALIAS o FROM '/other/'; CREATE TABLE u (a INT); CREATE TABLE o.u (a INT)");
  Query insert(*database, "INSERT INTO u VALUES (?)");
  int number = 0;
  for (const char* sql : {"SELECT 1", "USE o", "SELECT * FROM u", "USE DEFAULT_ALIAS"}) {
    Sql(sql);
    insert.Execute({Variant(++number)});
  }
  EXPECT_EQ(Sql("SELECT a FROM u ORDER BY a"), "1; 4");
  EXPECT_EQ(Sql("SELECT a FROM o.u ORDER BY a"), "2; 3");
}

TEST_F(SqlStatementTest, APreparedOneNeedsThePasswordInEachRun) {
  Sql("CREATE TABLE hidden ENCRYPTION ENGINE 'nx1xDefault' ENCRYPT WITH 'key' (a INT)");
  Sql("SET PASSWORDS ADD 'key'");
  Query query(*database, "SELECT a FROM hidden");
  query.Execute();
  Sql("SET PASSWORDS REMOVE 'key'");
  EXPECT_THROW(query.Execute(), EnxBaseException);
}

TEST_F(SqlStatementTest, DatabasesShareTheirTransactionsAfterTheirContextWasClosed) {
  Sql("CREATE ALIAS o FROM '/other/'; CREATE TABLE o.u (a INT)");
  std::shared_ptr<TnxAbstractTransContext> context;
  ASSERT_EQ(session->TransContextCreate(context, 0), kSuccess);
  const auto own = OpenDatabase(*session, "/db/", 0, context.get());
  Query insert(*own, "INSERT INTO o.u VALUES (1)");
  insert.Execute();
  context->End();
  RunSql(*own, "START TRANSACTION");
  insert.Execute();
  RunSql(*own, "ROLLBACK");
  EXPECT_EQ(Sql("SELECT COUNT(*) FROM o.u"), "1");
}

TEST_F(SqlStatementTest, AScriptOfInsertsChecksAllRowsWhenItRunsAgainAfterARefusal) {
  Sql("CREATE TABLE k (id INT PRIMARY KEY); INSERT INTO k VALUES (2); START TRANSACTION");
  ASSERT_EQ(Prepare("INSERT INTO k VALUES (1); INSERT INTO k VALUES (2);"
                    "INSERT INTO k VALUES (3, 4)"),
            kSuccess);
  EXPECT_EQ(Exec(), kKeyViolation);
  EXPECT_EQ(Sql("SELECT id FROM k ORDER BY id"), "1; 2");
  Sql("DELETE FROM k");
  EXPECT_EQ(Exec(), kNumberOutOfRange);
}

TEST_F(SqlStatementTest, ItsEndLeavesTheTransactionAndTheTemporaryTables) {
  Sql("SELECT id INTO #kept FROM t");
  Sql("START TRANSACTION; DELETE FROM t");
  EXPECT_EQ(Sql("SELECT COUNT(*) FROM t"), "0");
  Sql("ROLLBACK");
  EXPECT_EQ(Sql("SELECT COUNT(*) FROM t, #kept"), "9");
}

// Kicks the session from another thread whenever a child of the database ends.
struct Kicker final : TnxBaseEngineExtender {
  explicit Kicker(TnxAbstractDatabase& database)
      : TnxBaseEngineExtender(nullptr, database, ActionSet(TnxEngineAction::eaChildDestroy)),
        session(database.Session()) {}
  ErrorCode Notify(TnxEngineAction, bool, std::span<const std::any>) override {
    std::thread([this] { session.Failed(/*permanent=*/true); }).join();
    EXPECT_FALSE(session.CleanedUp());
    return kSuccess;
  }
  TnxAbstractSession& session;
};

using SqlStatementThreadsTest = SqlStatementTest;

TEST_F(SqlStatementThreadsTest, AKickedSessionEndsWhenTheQueryThatIsJustEndingHasLeftIt) {
  {
    Query query(*database, "SELECT name FROM t");
    query.Execute();
    database->AttachExtender(std::make_shared<Kicker>(*database));
  }
  EXPECT_TRUE(session->CleanedUp());
}

TEST_F(SqlStatementTest, APreparedOneFollowsTheSchemaAndIsNotInItsWay) {
  Query query(*database, "INSERT INTO t (id) SELECT MAX(id) + 1 FROM t");
  query.Execute();
  RunSql(*Connect(), "ALTER TABLE t ADD grade INT DEFAULT 5");
  query.Execute();
  EXPECT_EQ(Sql("SELECT id, grade FROM t WHERE id = 5"), "5,5");
  Sql("DROP TABLE t");
  EXPECT_THROW(query.Execute(), EnxBaseException);
}

TEST_F(SqlStatementTest, APreparedOneFollowsItsViewsWhoeverChangesThem) {
  Sql("CREATE VIEW v AS SELECT 0 AS n FROM t WHERE id = 1");
  const auto other = Connect();
  Query query(*database, "SELECT n FROM v");
  for (int round = 0; round < 4; ++round) {
    query.Execute();
    ASSERT_TRUE(query.Next());
    EXPECT_EQ(query.Value(0).ToInt64(), round);
    RunSql(
        round % 2 == 0 ? *other : *database,
        fmt::format("DROP VIEW v; CREATE VIEW v AS SELECT {} AS n FROM t WHERE id = 1", round + 1));
  }
}

// As when an older copy of a backup is deleted, and a newer one gets its place.
TEST_F(SqlStatementTest, APreparedOneLetsGoOfAFolderThatWasReplaced) {
  Sql("CREATE ALIAS copy FROM '/copy' ENFORCE; CREATE TABLE copy.t (n INT)");
  Query query(*database, "SELECT COUNT(*) FROM copy.t");
  query.Execute();
  for (const auto& [path, content] : disk.Now()) {
    if (!path.starts_with("/copy/") || path.ends_with('/')) continue;
    disk.DeleteFileOrRaise(path);
    disk.Open(path, {.create = true})->WriteAt(0, content);
  }
  const auto other = Connect();
  EXPECT_THAT(ErrorOfSql(*other, "SELECT n FROM copy.t"), HasSubstr("Another folder"));
  EXPECT_THROW(query.Execute(), EnxBaseException);
  EXPECT_EQ(ErrorOfSql(*other, "SELECT n FROM copy.t"), "");
  query.Execute();
}

TEST_F(SqlStatementTest, AResultKeepsItsRowsWhenTheStatementRunsAgain) {
  ASSERT_EQ(Prepare("SELECT id FROM t"), kSuccess);
  const auto run = [&] {
    EXPECT_EQ(Exec(), kSuccess);
    return Owned(std::move(cursor));
  };
  const auto count = [](TnxAbstractCursor& rows) {
    std::vector<std::byte> record = rows.RecordBufferAlloc();
    int read = 0;
    while (rows.RecordGetNext({}, record) == kSuccess) ++read;
    return read;
  };
  Owned first = run();
  Sql("DELETE FROM t WHERE id = 3");
  const Owned second = run();
  EXPECT_EQ(count(*first), 3);
  first = {};
  const Owned third = run();
  Sql("DELETE FROM t WHERE id = 2");
  const Owned fourth = run();
  EXPECT_EQ(count(*second), 2);
  EXPECT_EQ(count(*third), 2);
  EXPECT_EQ(count(*fourth), 1);
}

// Notes the parameters' bytes before each step that sets them, and the reply of each run.
struct Listener final : TnxBaseEngineExtender {
  explicit Listener(TnxAbstractStatement& statement)
      : TnxBaseEngineExtender(
            nullptr, statement,
            ActionSet(TnxEngineAction::eaStatementSetParams, TnxEngineAction::eaStatementExec)) {}
  ErrorCode Notify(TnxEngineAction action, bool before, std::span<const std::any> with) override {
    const auto note = [&](Bytes bytes) { heard += fmt::format("{:02x} ", fmt::join(bytes, "")); };
    if (before && action == TnxEngineAction::eaStatementSetParams) {
      for (const auto& parameter : *std::any_cast<const TnxSqlParamList*>(with[0]))
        note(parameter.piData);
    } else if (!before && action == TnxEngineAction::eaStatementExec) {
      note(dynamic_cast<const TnxMemoryStream&>(*std::any_cast<TnxStream*>(with[2])).Memory());
    }
    return kSuccess;
  }
  std::string heard;
};

TEST_F(SqlStatementTest, ARunIsTwoStepsForExtendersAndGivesTheSameWithoutThem) {
  ASSERT_EQ(Prepare("#I- UPDATE t SET name = ? WHERE id > 1"), kSuccess);
  const std::vector<ParameterValue> values = {Variant(u"x")};
  const auto run = [&] {
    StatementAnswer answer;
    EXPECT_EQ(statement->Run(values, TnxOpenMode::omReadOnly, answer), kSuccess);
    EXPECT_EQ(answer.rows, nullptr);
    EXPECT_EQ(answer.rows_affected, 2);
    EXPECT_EQ(answer.records_read, 3);
    EXPECT_EQ(statement->Run({}, TnxOpenMode::omReadOnly, answer), kInvalidParameter);
  };
  run();
  const auto listener = std::make_shared<Listener>(*statement);
  statement->AttachExtender(listener);
  run();
  EXPECT_EQ(listener->heard, "78000000 00000000020000000300000000000000 ");
}

TEST_F(SqlStatementTest, TheLogTableHasARowForEachAndNoPassword) {
  sql_engine.SetStmtLogPathName("/nowhere/");
  sql_engine.SetStmtLogging(true);
  EXPECT_EQ(Sql("SELECT 1"), "1");
  sql_engine.SetStmtLogPathName("/other/");
  Sql("SET PASSWORDS ADD 'secret'");
  EXPECT_NE(ErrorOf("SIGNAL 'Oh'"), "");
  sql_engine.SetStmtLogging(false);
  EXPECT_EQ(RunSql(*OpenDatabase(*session, "/other/"),
                   "SELECT Finished, UserName, ErrorCode <> 0, ErrorString LIKE '%Oh%', Query "
                   "FROM QueryLog"),
            "TRUE,tester,FALSE,-,SET PASSWORDS ADD '***'; TRUE,tester,TRUE,TRUE,SIGNAL 'Oh'");
}

TEST_F(SqlStatementTest, TheLogLosesNothingToWhoReadsItAndTellsWhyARowWasRefused) {
  Sql("CREATE TABLE k (id INT PRIMARY KEY); INSERT INTO k VALUES (1)");
  sql_engine.SetStmtLogPathName("/db/");
  sql_engine.SetStmtLogging(true);
  const auto other = Connect();
  ASSERT_EQ(database->TransactionStart(false, false), ErrorCode::kSuccess);
  Sql("SELECT COUNT(*) FROM QueryLog");
  RunSql(*other, "DELETE FROM k WHERE id = 2");
  EXPECT_NE(ErrorOfSql(*other, "INSERT INTO k VALUES (1)"), "");
  ASSERT_EQ(database->TransactionCommit(), ErrorCode::kSuccess);
  EXPECT_EQ(Sql("SELECT Finished, ErrorCode FROM QueryLog WHERE Query LIKE 'DELETE%'"), "TRUE,0");
  EXPECT_THAT(Sql("SELECT ErrorString FROM QueryLog WHERE ErrorCode = 9729"),
              testing::HasSubstr("Key"));
}

TEST_F(SqlStatementTest, NoMessageHasAPassword) {
  for (const char* text : {"ALTER SYSTEMPASSWORD 'secret'", "SET PASSWORDS ADD 'a' 'secret'",
                           "#L+ SET PASSWORDS ADD 'secret'; SIGNAL 'Oh'",
                           "EXECUTE IMMEDIATE 'SET PASSWORDS ADD ''secret'' x'"}) {
    EXPECT_TRUE(Prepare(text) != kSuccess || Exec() != kSuccess) << text;
    EXPECT_THAT(Reply(true) + GetLastConvertedException().message, Not(HasSubstr("secret")));
  }
}

TEST_F(SqlStatementTest, AFilterTakesWhatIsTrueAndACheckRefusesWhatIsFalse) {
  cursor = OpenCursor(*database, "t");
  TnxFilterID filter = 0;
  for (const char* refused : {"id = 1 ORDER BY id", "nothing = 1", "id = 1; DELETE FROM t"})
    EXPECT_NE(cursor->FilterAddCustom(TnxSqlFilterDescriptor(refused), filter), kSuccess);
  for (const char* refused : {"id = 1 UNION SELECT * FROM t", "id = 1 INTERSECT SELECT * FROM t"}) {
    EXPECT_NE(cursor->FilterAddCustom(TnxSqlFilterDescriptor(refused), filter), kSuccess);
    EXPECT_THAT(GetLastConvertedException().message, HasSubstr("Set operations are not supported"));
  }
  ASSERT_EQ(cursor->FilterAddCustom(TnxSqlFilterDescriptor("name <> 'one'"), filter), kSuccess);
  ASSERT_EQ(cursor->FilterActivate(filter), kSuccess);
  std::vector<std::byte> record = cursor->RecordBufferAlloc();
  ASSERT_EQ(cursor->RecordGetNext({}, record), kSuccess);
  EXPECT_EQ(cursor->acGetFieldValue(record.data(), 0), Variant(3));

  Sql("CREATE TABLE c (a INT CHECK (a > 0)); INSERT INTO c VALUES (1), (NULL)");
  EXPECT_NE(ErrorOf("INSERT INTO c VALUES (0)"), "");
}

}  // namespace
}  // namespace nx
