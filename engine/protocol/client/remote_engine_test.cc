#include "engine/protocol/client/remote_engine.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <thread>

#include "engine/dictionary/descriptor/index_descriptor.h"
#include "engine/dictionary/descriptor/mapper_descriptor.h"
#include "engine/host/connection.h"
#include "engine/host/query.h"
#include "engine/interface/abstract_statement.h"
#include "engine/interface/abstract_task_info.h"
#include "engine/interface/statement_parameters.h"
#include "engine/protocol/client/remote_engine_testing.h"
#include "engine/server/pairs_testing.h"
#include "engine/sql/host/sql_testing.h"

namespace nx {
namespace {

using enum ErrorCode;
using enum TnxOpenMode;
using enum TnxShareMode;
using testing::ElementsAre;
using testing::IsEmpty;

// A remote engine in front of a real one, without a network. `far` is its database on "/db/", where
// the fixture's own one is too.
class RemoteEngineTest : public SqlTest {
 protected:
  RemoteEngineTest() { Connect(); }
  void Connect() {
    far_session = Login();
    far = Open(*far_session);
  }
  std::shared_ptr<TnxAbstractSession> Login() {
    std::shared_ptr<TnxAbstractSession> opened;
    nxCheckErrorCode(remote.SessionOpen(opened, "jana", "", "", 10'000));
    return opened;
  }
  static std::shared_ptr<TnxAbstractDatabase> Open(TnxAbstractSession& in,
                                                   TnxAbstractTransContext* context = nullptr) {
    std::shared_ptr<TnxAbstractDatabase> opened;
    nxCheckErrorCode(
        in.DatabaseOpen(opened, "Path", "/db/", context, omReadWrite, smShared, 10'000));
    return opened;
  }
  std::vector<uint32_t> Trips() { return front.Trips(); }

  RemoteFront front{engine};
  TnxRemoteServerEngine& remote = front.remote;
  std::shared_ptr<TnxAbstractSession> far_session;
  std::shared_ptr<TnxAbstractDatabase> far;
};

TEST_F(RemoteEngineTest, WhatIsWrongByItselfCostsNoTrip) {
  BuildPairs(*far, "T");
  const auto other_session = Login();
  const auto other = Open(*other_session);
  const Pairs local(*database, "T"), elsewhere(*other, "T");
  std::string path;
  bool exists = true;
  TnxAbstractDatabase::Task task;
  TnxSqlParamList no_parameters;
  std::shared_ptr<TnxAbstractDatabase> opened;
  std::shared_ptr<TnxAbstractStatement> statement;
  ASSERT_EQ(far->StatementAlloc(statement, 0), kSuccess);
  const auto open = [&](std::string_view type, std::string_view alias,
                        TnxAbstractTransContext* context) {
    return far_session->DatabaseOpen(opened, type, alias, context, omReadWrite, smShared, 0);
  };
  Trips();

  EXPECT_EQ(far_session->AliasAdd("a/b", "/db/", false), kInvalidAliasName);
  EXPECT_EQ(far_session->AliasGetPath("", path), kUnknownDatabase);
  EXPECT_EQ(open("Name", "", nullptr), kUnknownDatabase);
  EXPECT_EQ(open("Path", "/db/", other->TransContext().get()), kDifferentSessions);
  EXPECT_EQ(far->TableExists("", "", exists, false), kSuccess);
  EXPECT_FALSE(exists);
  EXPECT_EQ(far->TableDelete("", ""), kTableDoesNotExist);
  EXPECT_EQ(far->TableRename("T", "$T", ""), kInvalidTableName);
  EXPECT_EQ(far->TableDropIndex("T", "", " x", 0), kInvalidIndexName);
  EXPECT_EQ(far->TableBackup("T", "", *database, task), kInvalidParameter);
  EXPECT_EQ(far->TableBackup("T", "", *other, task), kDifferentSessions);
  for (TnxAbstractCursor* const cursor : {local.Cursor(), elsewhere.Cursor()})
    EXPECT_EQ(far->TransactionStartWith(false, false, {&cursor, 1}), kInvalidHandle);
  EXPECT_EQ(statement->GetParams(no_parameters, nullptr), kSuccess);
  EXPECT_THAT(Trips(), IsEmpty());
}

TEST_F(RemoteEngineTest, AnEngineNeedsATransport) {
  TnxRemoteServerEngine alone;
  std::shared_ptr<TnxAbstractSession> none;
  EXPECT_THROW((void)alone.SessionOpen(none, "", "", "", 0), EnxStateComponentException);
  try {
    alone.Open();
    ADD_FAILURE();
  } catch (const EnxBaseException& error) {
    EXPECT_THAT(error.what(), testing::HasSubstr("Transport required"));
  }
}

TEST_F(RemoteEngineTest, DatabasesDoWhatTheirServerDoes) {
  TnxDataDictionary pairs, here, there;
  DescribePairs(pairs);
  ASSERT_EQ(far->TableBuild(false, "T", "one", pairs, TnxTableScope::tsPersistent, false),
            kSuccess);
  EXPECT_EQ(far->TableBuild(false, "T", "one", pairs, {}, false), kTableExists);
  EXPECT_EQ(far->TableBuild(false, "N", "", here, {}, false),
            CodeOf([&] { here.CheckValid(true); }));
  TnxStrings list;
  EXPECT_EQ(far->TableGetList(list), kSuccess);
  EXPECT_THAT(list, ElementsAre("T"));
  bool exists = false;
  EXPECT_EQ(far->TableExists("t", "", exists, false), kSuccess);
  EXPECT_TRUE(exists);
  EXPECT_EQ(far->TableGetDictionary("T", "two", here), kInvalidPassword);
  EXPECT_EQ(far->TableGetDictionary("T", "one", here), kSuccess);
  EXPECT_EQ(database->TableGetDictionary("T", "one", there), kSuccess);
  EXPECT_TRUE(here.IsEqual(there));

  const TnxIndexDescriptor& by_id = here.IndicesDescriptor()->IndexDescriptor(1);
  EXPECT_EQ(far->TableAddIndex("T", "one", by_id, false), kIndexExists);
  EXPECT_EQ(far->TableDropIndex("T", "one", "ById", 0), kSuccess);
  EXPECT_EQ(far->TableAddIndex("T", "one", by_id, true), kSuccess);
  EXPECT_EQ(far->TableRename("T", "U", "one"), kSuccess);
  EXPECT_EQ(far->TableChangePassword("U", "one", "two"), kSuccess);
  EXPECT_EQ(far_session->PasswordAdd("two"), kSuccess);
  {
    Pairs u(*far, "U");
    u.Put(1, 10);
    TnxStrings changed;
    EXPECT_EQ(far->GetChangedTables(changed), kSuccess);
    EXPECT_THAT(changed, ElementsAre("U"));
  }
  uint32_t counter = 1;
  EXPECT_EQ(far->TableAutoIncGet("U", "", counter), kSuccess);
  EXPECT_EQ(counter, 0u);
  EXPECT_EQ(far->TableEmpty("U", ""), kSuccess);
  EXPECT_EQ(Pairs(*far, "U").Walk(), Pairs::Map());
  EXPECT_EQ(far->TableDelete("U", ""), kSuccess);
  EXPECT_EQ(far->TableDelete("U", ""), kTableDoesNotExist);

  std::string path;
  EXPECT_EQ(far->GetPath(path), kSuccess);
  EXPECT_EQ(path, "/db/");
  int64_t here_free = 0, there_free = 0;
  EXPECT_EQ(far->GetFreespace(here_free), database->GetFreespace(there_free));
  EXPECT_EQ(here_free, there_free);
}

TEST_F(RemoteEngineTest, TasksRunAtTheServer) {
  BuildPairs(*far, "T");
  for (int32_t id = 0; id < 3; ++id) Pairs(*far, "T").Put(id, id);
  std::shared_ptr<TnxAbstractDatabase> other;
  ASSERT_EQ(far_session->DatabaseOpen(other, "Path", "/other/", nullptr, omReadWrite, smShared, 0),
            kSuccess);
  TnxDataDictionary dictionary;
  ASSERT_EQ(far->TableGetDictionary("T", "", dictionary), kSuccess);
  TnxTableMapperDescriptor mapper;
  mapper.MapAllTablesAndFieldsByName(dictionary, dictionary, TnxDataLossAction::dlaFail);

  TnxAbstractDatabase::Task task;
  const auto finish = [&](ErrorCode started) {
    EXPECT_EQ(started, kSuccess);
    TnxTaskStatus status;
    for (bool done = false; !done && !HasFailure(); std::this_thread::yield())
      EXPECT_EQ(task->GetStatus(done, status), kSuccess);
    EXPECT_EQ(status.tsErrorCode, kSuccess) << status.tsErrorMessage;
    return status.tsPercentDone;
  };
  EXPECT_EQ(finish(far->TablePack("T", "", task)), 100);
  EXPECT_EQ(finish(far->TableRebuildIndex("T", "", "ById", 0, task)), 100);
  EXPECT_EQ(finish(far->TableRestructure("T", "", dictionary, mapper, false, task)), 100);
  EXPECT_EQ(finish(far->TableBackup("T", "", *other, task)), 100);
  EXPECT_EQ(far->TableVerifyChecksum("T", "", false, true, task), kNotSupported);
  EXPECT_EQ(task, nullptr);
  uint32_t count = 0;
  EXPECT_EQ(OpenCursor(*other, "T")->GetRecordCount(count, false), kSuccess);
  EXPECT_EQ(count, 3u);

  front.transport->server_version = 30800;
  Connect();
  Trips();
  EXPECT_EQ(far->TableVerifyChecksum("T", "", false, false, task), kIncompatibleVersion);
  EXPECT_THAT(EnxBaseException(kIncompatibleVersion).what(),
              testing::HasSubstr("Server is incompatible version.\r\nMinimum required Version: "
                                 "3.09.00"));
  EXPECT_THAT(Trips(), IsEmpty());
}

TEST_F(RemoteEngineTest, ACachedListOfAliasesLivesUntilAnySessionChangesOne) {
  const auto other = Login();
  const auto names = [](TnxAbstractSession& of) {
    std::vector<TnxAliasDescriptor> list;
    EXPECT_EQ(of.AliasGetList(list), kSuccess);
    TnxStrings lines;
    for (const auto& [alias, folder] : list) lines.push_back(alias + "=" + folder);
    return lines;
  };
  EXPECT_THAT(names(*far_session), IsEmpty());
  ASSERT_EQ(session->AliasAdd("A", "/db/", false), kSuccess);
  remote.SetCacheAliases(true);
  EXPECT_THAT(names(*far_session), ElementsAre("A=/db/"));
  Trips();
  std::string path;
  EXPECT_THAT(names(*far_session), ElementsAre("A=/db/"));
  EXPECT_EQ(far_session->AliasGetPath("a", path), kSuccess);
  EXPECT_EQ(path, "/db/");
  EXPECT_EQ(far_session->AliasGetPath("B", path), kUnknownDatabase);
  EXPECT_THAT(Trips(), IsEmpty());

  ASSERT_EQ(other->AliasModify("A", "B", "", false), kSuccess);
  EXPECT_EQ(far_session->AliasGetPath("B", path), kSuccess);
  EXPECT_THAT(names(*far_session), ElementsAre("B=/db/"));
  ASSERT_EQ(session->AliasDelete("B"), kSuccess);  // which this engine can't know
  EXPECT_THAT(names(*far_session), ElementsAre("B=/db/"));
  remote.SetCacheAliases(false);
  EXPECT_THAT(names(*far_session), IsEmpty());
}

TEST_F(RemoteEngineTest, DatabasesOutliveTheContextThatTheyShare) {
  BuildPairs(*far, "T");
  std::shared_ptr<TnxAbstractTransContext> shared;
  ASSERT_EQ(far_session->TransContextCreate(shared, 100), kSuccess);
  const auto one = Open(*far_session, shared.get());
  const auto two = Open(*far_session, shared.get());
  Pairs t(*one, "T");
  TnxAbstractCursor* const cursors[] = {t.Cursor()};
  ASSERT_EQ(one->TransactionStartWith(false, false, cursors), kSuccess);
  int32_t level = -1;
  EXPECT_EQ(two->TransactionGetLevel(level), kSuccess);
  EXPECT_EQ(level, 0);
  t.Put(1, 1);
  EXPECT_NE(CodeOf([&] { Pairs(*database, "T").Put(2, 2); }), kSuccess);
  ASSERT_EQ(shared->Close(), kSuccess);

  EXPECT_EQ(t.Walk(), Pairs::Map());
  ASSERT_EQ(one->TransactionStart(false, false), kSuccess);
  EXPECT_EQ(two->TransactionGetLevel(level), kNoTransaction);
  t.Put(3, 3);
  EXPECT_EQ(one->TransactionCorrupted(), kSuccess);
  EXPECT_EQ(one->TransactionCommit(), kTransactionCorrupted);
  EXPECT_EQ(one->TransactionRollback(), kSuccess);
  EXPECT_EQ(t.Walk(), Pairs::Map());
}

// The server may have done what was asked, and the caller asks again.
TEST_F(RemoteEngineTest, AfterALostAnswerATransactionCanOnlyBeRolledBack) {
  const auto run = [&](std::string_view text) {
    return CodeOf([&] { Query::RunOnce(*far, text); });
  };
  constexpr std::string_view kPay = "UPDATE fees SET paid = paid + 1";
  ASSERT_EQ(run("CREATE TABLE fees (paid INT); INSERT INTO fees VALUES (0)"), kSuccess);
  for (const std::string_view next : {kPay, std::string_view("COMMIT")}) {
    ASSERT_EQ(run("START TRANSACTION"), kSuccess);
    front.transport->change_answer = [](Answer& answer) {
      answer = {answer.number, kCommunicationLost};
    };
    EXPECT_EQ(run(kPay), kCommunicationLost);
    front.transport->change_answer = nullptr;
    EXPECT_EQ(run(next), kTransactionCorrupted);
    (void)far->TransactionRollback();
  }
  EXPECT_EQ(run(kPay), kSuccess);
  EXPECT_EQ(Sql("SELECT paid FROM fees"), "1");
}

// The caller ignores the answer, and the tables would stay locked.
TEST_F(RemoteEngineTest, ARollbackIsRepeatedUntilTheServerIsHeard) {
  ASSERT_EQ(far->TransactionStart(false, false), kSuccess);
  // Another free connection is dead too, the lost request still runs, and a cancel was meant for
  // it.
  std::vector<ErrorCode> failures = {kTimeout, kSystemReentered, kCommunicationLost,
                                     kCommunicationLost};
  front.transport->change_answer = [&](Answer& answer) {
    if (failures.empty()) return;
    answer = {answer.number, failures.back()};
    failures.pop_back();
  };
  EXPECT_EQ(CodeOf([&] { Query::RunOnce(*far, "SELECT 1 FROM #dummy"); }), kCommunicationLost);
  EXPECT_EQ(far->TransactionRollback(), kSuccess);
  EXPECT_EQ(far->TransactionRollback(), kNoTransaction);
  front.transport->change_answer = nullptr;
}

TEST_F(RemoteEngineTest, OptionsAndTimeOutsAreThoseOfTheServersObjects) {
  std::string value;
  EXPECT_EQ(far_session->OptionGet("_CurrentClientInfo", value), kSuccess);
  EXPECT_THAT(value, testing::MatchesRegex(".*nx_client_test;Size:[0-9]+;Date:....-..-.. "
                                           "..:..:..;Computer:.*"));
  EXPECT_EQ(far_session->OptionSet("A", "1"), kSuccess);
  EXPECT_EQ(far->OptionGet("A", value), kObjectNotFound);
  EXPECT_EQ(far->OptionGetEffective("a", value), kSuccess);
  EXPECT_EQ(value, "1");
  EXPECT_EQ(far->OptionSet("B", "2"), kSuccess);
  TnxStrings list;
  EXPECT_EQ(far->OptionList(list), kSuccess);
  EXPECT_THAT(list, ElementsAre("B=2"));
  EXPECT_EQ(far->OptionClear("B"), kSuccess);
  EXPECT_EQ(far->OptionClear("B"), kObjectNotFound);

  std::shared_ptr<TnxAbstractStatement> statement;
  ASSERT_EQ(far->StatementAlloc(statement, 7), kSuccess);
  Trips();
  for (const uint32_t timeout : {7, 8, 8}) statement->SetTimeout(timeout);
  EXPECT_THAT(Trips(), ElementsAre(0x4F0));
}

// So a transaction in one text keeps its tables no longer than it needs them.
TEST_F(RemoteEngineTest, ATextThatRunsOnceTakesOneTrip) {
  Sql("CREATE TABLE fees (paid INT)");
  Trips();
  Query::RunOnce(*far, "BEGIN ATOMIC INSERT INTO fees VALUES (?); END", {Variant(1)});
  EXPECT_THAT(Trips(), ElementsAre(0x242));
}

// Whoever runs a statement needn't know where.
TEST_F(RemoteEngineTest, StatementsGiveTheSameAsAtTheServer) {
  Sql("CREATE TABLE T (Id INT PRIMARY KEY, V INT); INSERT INTO T VALUES (1, 10), (2, 20);"
      "CREATE PROCEDURE Twice(IN a INT, OUT b INT) BEGIN SET b = 2 * a; END");
  const auto run = [](TnxAbstractDatabase& on, TnxStatementType type, std::string_view text,
                      TnxSqlParamList parameters) {
    std::string told;
    const auto hex = [](Bytes bytes) { return fmt::format("{:02X}", fmt::join(bytes, "")); };
    const auto tell = [&](ErrorCode code, TnxMemoryStream& stream) {
      told += fmt::format("{} ", static_cast<int>(code));
      if (code != kSuccess) return;
      told += fmt::format("{} ", stream.Size());
      told += hex(stream.Memory().subspan(static_cast<size_t>(stream.Position()))) + '\n';
    };
    const auto tell_parameters = [&] {
      for (const TnxSqlParamDesc& parameter : parameters) told += hex(parameter.piData) + '\n';
    };
    std::shared_ptr<TnxAbstractStatement> statement;
    nxCheckErrorCode(on.StatementAlloc(statement, 100));
    TnxMemoryStream output;
    told += fmt::format("{} ", static_cast<int>(statement->Prepare(type, text, nullptr)));
    told += fmt::format("{} ", static_cast<int>(statement->SetParams(parameters, nullptr)));
    std::shared_ptr<TnxAbstractCursor> rows;
    tell(statement->Exec(rows, omReadOnly, &output), output);
    const Owned<TnxAbstractCursor> closed = rows;
    told += fmt::format("{} ", static_cast<int>(statement->GetParams(parameters, nullptr)));
    tell_parameters();

    TnxMemoryStream direct_output, got;
    TnxStatementExecDirectPhase phase{};
    std::shared_ptr<TnxAbstractCursor> direct_rows;
    tell(on.StatementExecDirect({.timeout = 100,
                                 .type = type,
                                 .text = text,
                                 .params = &parameters,
                                 .exec_stream = &direct_output,
                                 .get_params_stream = &got},
                                direct_rows, phase),
         direct_output);
    const Owned<TnxAbstractCursor> direct_closed = direct_rows;
    tell_parameters();
    return told + fmt::format("{} {}", static_cast<int>(phase), direct_rows != nullptr);
  };
  using enum TnxStatementType;
  const TnxSqlParamDesc b = {"b", TnxParamType::nxptOutput, TnxFieldType::nxtInt32};
  const TnxSqlParamDesc null = {"a", TnxParamType::nxptInput, TnxFieldType::nxtInt32};
  TnxSqlParamDesc used = b;
  SetParameterData(used, Variant(3));
  const std::tuple<TnxStatementType, std::string_view, TnxSqlParamList> cases[] = {
      {stQuery, "SELECT V FROM T WHERE Id > ?", {Query::Parameter(Variant(0)).Describe()}},
      {stQuery, "UPDATE T SET V = ?", {Query::Parameter(Variant(5)).Describe()}},
      {stQuery, "SELECT ? FROM", {Query::Parameter(Variant(5)).Describe()}},
      {stQuery, "SELECT ? / 0 FROM T", {Query::Parameter(Variant(5)).Describe()}},
      {stStoredProcedure, "Twice", {Query::Parameter(Variant(4)).Describe(), b}},
      {stStoredProcedure, "Twice", {null, used}},
  };
  for (const auto& [type, text, parameters] : cases)
    EXPECT_EQ(run(*far, type, text, parameters), run(*database, type, text, parameters)) << text;
}

TEST_F(RemoteEngineTest, ASessionTakesAllItsObjectsWithIt) {
  const int32_t databases = engine.DatabaseCount();
  const int32_t contexts = engine.TransContextCount();
  BuildPairs(*far, "T");
  Pairs t(*far, "T");
  std::shared_ptr<TnxAbstractStatement> statement;
  ASSERT_EQ(far->StatementAlloc(statement, 0), kSuccess);
  ASSERT_EQ(far->TransactionStart(false, false), kSuccess);
  t.Put(1, 1);
  EXPECT_EQ(far_session->Close(), kSuccess);
  EXPECT_EQ(engine.DatabaseCount(), databases - 1);
  EXPECT_EQ(engine.TransContextCount(), contexts - 1);
  EXPECT_EQ(engine.CursorCount() + engine.StatementCount(), 0);
  EXPECT_EQ(CodeOf([&] { nxCheckErrorCode(far->TransactionCommit()); }), kInvalidHandle);

  // What has failed for good is closed at the server at once, and sends nothing more.
  Connect();
  BuildPairs(*far, "U");
  Trips();
  far_session->Failed(true);
  EXPECT_EQ(engine.DatabaseCount(), databases - 1);
  EXPECT_THAT(Trips(), ElementsAre(0x1F2));
  remote.Close();
  EXPECT_EQ(engine.SessionCount(), 1);
  EXPECT_THROW(Login(), EnxStateComponentException);
}

}  // namespace
}  // namespace nx
