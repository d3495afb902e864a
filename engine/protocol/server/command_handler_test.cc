#include "engine/protocol/server/command_handler.h"

#include <gmock/gmock.h>

#include <sstream>

#include "engine/base/service/log_testing.h"
#include "engine/protocol/server/exchange_testing.h"
#include "engine/protocol/server/handlers.h"

namespace nx {
namespace {

using enum ErrorCode;
using testing::HasSubstr;
using testing::Not;

class CommandHandlerTest : public ExchangeTest {};

TEST_F(CommandHandlerTest, ServesEveryNumberOfTheProtocol) {
  std::istringstream table(R"(
101 SessionAliasAdd 102 SessionAliasDelete 103 SessionAliasModify 104 SessionAliasGetList 105
SessionAliasGetPath 106 SessionAliasAdd3 107 SessionAliasDelete3 108 SessionAliasModify3 109
SessionAliasGetPath3 111 SessionCloseInactiveFolders 112 SessionCloseInactiveTables 121
SessionDatabaseOpen 122 SessionDatabaseOpen2 131 SessionGetRegisteredEngines 141
SessionPasswordAdd 142 SessionPasswordRemove 143 SessionPasswordRemoveAll 151
SessionTransContextCreate 1F0 SessionSetTimeout 1F1 SessionFailed 1F2 SessionFailedPermanent
1F3 SessionOptionClear 1F4 SessionOptionSet 1F5 SessionOptionGet 1F6 SessionOptionGetEffective
1F7 SessionOptionList 1F8 SessionOptionListEffective 201 DatabaseTransactionStart 202
DatabaseTransactionStartWith 203 DatabaseTransactionCommit 204 DatabaseTransactionRollback 205
DatabaseTransactionCorrupted 206 DatabaseTransactionGetLevel 211 DatabaseTableBuild 212
DatabaseTablePack 213 DatabaseTableRebuildIndex 214 DatabaseTableRestructure 215
DatabaseTableAddIndex 216 DatabaseTableDropIndex 217 DatabaseTableRename 218
DatabaseTableDelete 219 DatabaseTableEmpty 21A DatabaseTableRecover 21B
DatabaseTableChangePassword 21C DatabaseTableBackup 21D DatabaseTableVerifyChecksum 221
DatabaseTableExists 222 DatabaseTableGetDictionary 223 DatabaseTableGetList 224
nmDatabaseTableAutoIncGet 226 DatabaseGetChangedTables 231 DatabaseCursorOpen 232
DatabaseCursorOpen2 241 DatabaseStatementAlloc 242 DatabaseStatementExecDirect 251
DatabaseGetFreeSpace 252 DatabaseGetPath 253 DatabaseGetPath3 2F0 DatabaseSetTimeout 2F3
DatabaseOptionClear 2F4 DatabaseOptionSet 2F5 DatabaseOptionGet 2F6 DatabaseOptionGetEffective
2F7 DatabaseOptionList 2F8 DatabaseOptionListEffective 2FF DatabaseClose 712
DatabaseTablePack2 713 DatabaseTableRebuildIndex2 714 DatabaseTableRestructure2 716
DatabaseTableDropIndex2 717 DatabaseTableRename2 718 DatabaseTableDelete2 719
DatabaseTableEmpty2 71A DatabaseTableRecover2 721 DatabaseTableExists2 722
DatabaseTableGetDictionary2 21FF DatabaseCloseV1 301 CursorSetToBegin 302 CursorSetToCursor
303 CursorSetToEnd 304 CursorSetToFilter 311 CursorGetBookmark 312 CursorCompareBookmarks 313
CursorSetToBookmark 316 CursorRecNoGet 317 CursorRecNoSet 321 CursorRecordGet 322
CursorRecordGetNext 323 CursorRecordGetPrior 331 CursorRecordInsert 332 CursorRecordModify 333
CursorRecordDelete 341 CursorRecordIsLocked 342 CursorRecordLockRelease 351 CursorAutoIncGet
352 CursorAutoIncSet 361 CursorFilterAddCustom 362 CursorFilterSetTimeout 363
CursorFilterActivate 364 CursorFilterDeactivate 365 CursorFilterRemove 36A
CursorKeyFilterAddCustom 36B CursorKeyFilterActivate 36C CursorKeyFilterDeactivate 36D
CursorKeyFilterRemove 371 CursorSwitchToIndex 372 CursorGetIndexID 373 CursorSetToKey 374
CursorRecordGetForKey 375 CursorRangeReset 376 CursorRangeSet 377 CursorCompareKeys 378
CursorSwitchToIndex3 381 CursorRecordGetBatch 382 CursorRecordInsertBatch 383
CursorCopyRecords 384 CursorDeleteRecords 385 CursorRecordGetBatch2 386 CursorCopyRecords 391
CursorBlobCreate 392 CursorBlobCreateFile 393 CursorBlobDelete 394 CursorBlobFree 395
CursorBlobRead 396 CursorBlobWrite 397 CursorBlobTruncate 398 CursorBlobGetLength 39A
CursorBlobGetLengthEx 3A1 CursorTableStreamGetList 3A2 CursorTableStreamWrite 3A3
CursorTableStreamRead 3A4 CursorTableStreamDelete 3A5 CursorTableStreamDelete3 3A6
CursorTableStreamRead3 3A7 CursorTableStreamGetList3 3B1 CursorTableIsLocked 3B2
CursorTableLockAcquire 3B3 CursorTableLockRelease 3C1 CursorDuplicate 3C2 CursorChangePassword
3D1 CursorGetRecordCount 3D2 CursorGetRecordCountAsync 3D3 CursorGetRecordCountEx 3D4
CursorGetRecordCountExAsync 3F0 CursorSetTimeout 3F3 CursorOptionClear 3F4 CursorOptionSet 3F5
CursorOptionGet 3F6 CursorOptionGetEffective 3F7 CursorOptionList 3F8
CursorOptionListEffective 3FF CursorClose 891 CursorBlobCreate2 892 CursorBlobCreateFile2 893
CursorBlobDelete2 894 CursorBlobFree2 895 CursorBlobRead2 896 CursorBlobWrite2 897
CursorBlobTruncate2 89A CursorBlobGetLength2 401 StatementPrepare 402 StatementExec 403
StatementSetParams 404 StatementGetParams 4F0 StatementSetTimeout 4F3 StatementOptionClear 4F4
StatementOptionSet 4F5 StatementOptionGet 4F6 StatementOptionGetEffective 4F7
StatementOptionList 4F8 StatementOptionListEffective 4FF StatementClose 501 TaskGetStatus 502
TaskCancel 503 TaskGetStatus30500 5F3 TaskOptionClear 5F4 TaskOptionSet 5F5 TaskOptionGet 5F6
TaskOptionGetEffective 5F7 TaskOptionList 5F8 TaskOptionListEffective 5FF TaskClose 901
TransContextTransactionStart 902 TransContextTransactionStartWith 903
TransContextTransactionCommit 904 TransContextTransactionRollback 905
TransContextTransactionCorrupted 906 TransContextTransactionGetLevel 9F0
TransContextSetTimeout 9F3 TransContextOptionClear 9F4 TransContextOptionSet 9F5
TransContextOptionGet 9F6 TransContextOptionGetEffective 9F7 TransContextOptionList 9F8
TransContextOptionListEffective 9FF TransContextClose)");
  message::Dispatcher dispatcher;
  message::AddHandlers(dispatcher);
  size_t count = 0;
  std::string name;
  for (uint32_t number = 0; table >> std::hex >> number >> name; ++count) {
    EXPECT_EQ(dispatcher.NameOf(number), name);
    EXPECT_TRUE(dispatcher.Process({0, number, {}})) << std::hex << number;
  }
  EXPECT_EQ(count, 196u);
  // Those that make remote objects have no form, and aren't logged.
  for (const uint32_t number : {0x161, 0x261, 0x3E1, 0x4E1, 0x5E1, 0x961})
    EXPECT_TRUE(dispatcher.Process({0, number, {}})) << std::hex << number;
}

TEST_F(CommandHandlerTest, ALongNumberIsTakenByItsLowWord) {
  EXPECT_EQ(transport->Send(0x101F7, {}).number, 0x101F7u);
  Check({{0x101F7, "", kSuccess, "0100"},
         {0x10000, "", kUnknownMessage, ""},
         {0, "", kUnknownMessage, ""},
         {0x777, "", kUnknownMessage, ""}});
}

// Writes down what it is told, and answers one message of its own.
class TestPlugin final : public TnxCommandHandlerPlugin {
 public:
  enum Then { kGoesOn, kThrows };
  static constexpr uint32_t kGreeting = 0x5001;

  TestPlugin(TnxServerCommandHandler& handler, Then then = kGoesOn) : then_(then) {
    SetCommandHandler(&handler);
    Open();
  }
  ~TestPlugin() override { PrepareDestroy(); }
  [[nodiscard]] std::string_view ClassName() const override { return "TestPlugin"; }

  void AddSession(TnxBaseTransport&, std::string_view user, TnxSessionID session) override {
    Hear(fmt::format("+{}", user), session);
  }
  void SessionFailed(TnxBaseTransport&, TnxSessionID session) override { Hear("!", session); }
  void RemoveSession(TnxBaseTransport&, TnxSessionID session) override { Hear("-", session); }

  std::optional<Answer> ProcessMessage(const TnxDataMessage& message) override {
    if (message.msg_id != kGreeting || then_ == kThrows) return std::nullopt;
    std::shared_ptr<TnxAbstractSession> session;
    nxCheckErrorCode(TnxAbstractSession::LookupByID(message.session_id, session));
    const std::string text = "Hello " + session->UserName();
    Answer answer{message.msg_id};
    answer.SetBody(std::as_bytes(std::span(text)));
    return answer;
  }

  std::string heard;

 private:
  void Hear(const std::string& what, TnxSessionID id) {
    // The session is still there, whatever happens to it.
    std::shared_ptr<TnxAbstractSession> session;
    EXPECT_EQ(TnxAbstractSession::LookupByID(id, session), kSuccess);
    if (then_ == kThrows) throw EnxBaseException(kObjectInUse, "no time");
    heard += what;
  }
  const Then then_;
};

TEST_F(CommandHandlerTest, PluginsHearOfSessionsAndAnswerWhatIsUnknown) {
  LogText log;
  TestPlugin failing(handler, TestPlugin::kThrows);
  failing.SetEventLog(&log);
  failing.SetEventLogEnabled(true);
  TestPlugin plugin(handler);
  int32_t version = 0;
  ASSERT_EQ(transport->SessionOpen(0, {.user_name = "Eva"}, client, version), kSuccess);
  EXPECT_THAT(log.text, testing::StartsWith("Exception while sending AddSession notifications to "
                                            "plugins: EnxBaseException: "));
  Check({{TestPlugin::kGreeting, "", kSuccess, Ascii("Hello Eva")},
         {TestPlugin::kGreeting + 1, "", kUnknownMessage, ""},
         {0x1F7, "", kSuccess, "0100"}});
  handler.SessionFailed(*transport, client);
  transport->SessionClosed(0, client, 0);
  EXPECT_EQ(plugin.heard, "+Eva!-");

  plugin.Close();
  Check({{TestPlugin::kGreeting, "", kUnknownMessage, ""}});
}

TEST_F(CommandHandlerTest, ALostClientLeavesNothingOpen) {
  const uint32_t db = OpenDatabaseID();
  const int32_t sessions = engine.SessionCount();
  Check({{0x201, U32(db) + "00 00", kSuccess, ""}, {0x1F1, "", kSuccess, ""}});
  transport->SessionClosed(0, client, 0);
  EXPECT_EQ(engine.SessionCount(), sessions - 1);
  EXPECT_EQ(engine.DatabaseCount(), 1);
  Check({{0x1F7, "", kInvalidHandle, ""}});
}

TEST_F(CommandHandlerTest, ACancelKeepsNoObjectOpenAndIsForTheNextCall) {
  const std::string db = U32(OpenDatabaseID());
  Check({{0x1F1, "", kSuccess, ""},
         {0x2FF, db, kSuccess, ""},
         {0x1F7, "", kTimeout, ""},
         {0x1F7, "", kSuccess, "0100"}});
  EXPECT_EQ(engine.DatabaseCount(), 1);
}

TEST_F(CommandHandlerTest, ClientsStayInsideTheFoldersOfAliases) {
  disk.CreateFolder("/secret/");
  disk.CreateFolder("/db/below/");
  const std::string outside = "10498: ";
  const auto open = [](const char* path) { return Short("Path") + Short(path) + "02 01 00000000"; };
  EXPECT_EQ(Send(0x121, open("/secret/")), outside + Zeros(4));
  EXPECT_EQ(Send(0x121, open("/missing/")), outside + Zeros(4));
  for (const char* const inside : {"/db/below/", "", "#m"})
    EXPECT_EQ(Send(0x121, open(inside)).size(), 8u);
  EXPECT_EQ(Send(0x106, Str("S") + Str("/new/") + "09"), outside);
  EXPECT_EQ(Send(0x108, Str("Data") + Str("") + Str("/secret/") + "08"), outside);
  EXPECT_FALSE(disk.FolderExists("/new/"));
  const std::string db = Int(OpenDatabaseID());
  const auto run = [&](const char* text) {
    return Send(0x242, db + Int(0) + Wide(text) + "0200 0200").substr(0, 7);
  };
  EXPECT_EQ(run("SELECT * FROM \"..\".T"), "10018: ");
  EXPECT_EQ(run("CREATE ALIAS S FROM '/new/' ENFORCE"), "10498: ");
  EXPECT_EQ(run("CREATE TABLE \"Other\".T (Id INT)").find(':'), std::string::npos);

  transport->Close();
  handler.Close();
  handler.SetAllowAnyFolder(true);
  transport->Open();
  int32_t version = 0;
  ASSERT_EQ(transport->SessionOpen(0, {}, client, version), kSuccess);
  EXPECT_EQ(Send(0x121, open("/secret/")).size(), 8u);
}

TEST_F(CommandHandlerTest, ClientsCantChangeTheAliasThatAllNeed) {
  transport->Close();
  handler.Close();
  handler.SetNeededAlias("Data");
  transport->Open();
  int32_t version = 0;
  ASSERT_EQ(transport->SessionOpen(0, {}, client, version), kSuccess);
  Check({{0x107, Str("dATA"), kInsufficientTableRights, ""},
         {0x108, Str("Data") + Str("Mine") + Str("") + "08", kInsufficientTableRights, ""},
         {0x108, Str("Other") + Str("Mine") + Str("") + "08", kSuccess, ""},
         {0x107, Str("Mine"), kSuccess, ""}});
}

TEST_F(CommandHandlerTest, TheLogShowsRequestsAndResultsButNoPassword) {
  LogText log;
  handler.SetEventLog(&log);
  handler.SetEventLogEnabled(true);
  const auto logged = [&] { return std::exchange(log.text, {}); };
  const std::string who = fmt::format("  SessionID [{:X}]\n", client);

  Send(0x122, Str("Name") + Str("Data") + Int(0) + "0202 0201" + Int(300));
  EXPECT_THAT(logged(), testing::MatchesRegex(
                            "SessionDatabaseOpen2\n" + who.substr(0, 12) +
                            "\\[[0-9A-F]+\\]\n  AliasType \\[Name\\]\n  Alias     \\[Data\\]\n"
                            "  OpenMode  \\[omReadWrite\\]\n  ShareMode \\[smShared\\]\n"
                            "  Timeout   \\[300\\]\n-OK-\n  TransCtx  \\[[0-9A-F]+\\]\n"
                            "  DBaseID   \\[[0-9A-F]+\\]\n"));
  Send(0x151, U32(7));
  EXPECT_THAT(logged(), testing::StartsWith("SessionTransContextCreate\n  Timeout   [7]\n-OK-\n"));
  Send(0x107, Str("None"));
  EXPECT_EQ(logged(), "SessionAliasDelete3\n" + who +
                          "  Alias     [None]\n*ERROR* $271E [Unknown database.]\n");

  Send(0x141, Wide("secret"));
  const std::string db = Int(OpenDatabaseID());
  Send(0x211, db + "09 0200" + Wide("secret") + Str("T") + "0700");
  Send(0x242, db + Int(0) + Wide("SET PASSWORDS ADD 'secret'") + "0200 0200");
  for (const char* const wrong :
       {"SET PASSWORDS ADD 'secret' 'secret'", "SET PASSWORDS ADD 'secret",
        "SELECT 1 FROM T ENCRYPT WITH 'secret'"})
    Send(0x242, db + Int(0) + Wide(wrong) + "0200 0200");
  int32_t version = 0;
  TnxSessionID second = 0;
  ASSERT_EQ(transport->SessionOpen(0, {.user_name = "Eva", .password = "secret"}, second, version),
            kSuccess);
  const std::string all = logged();
  EXPECT_THAT(
      all, HasSubstr("AddSession\n  UserID    [Eva]\n  Timeout   [0]\n  ClientVers[31100]\n-OK-"));
  EXPECT_THAT(all, HasSubstr("'***'"));
  EXPECT_THAT(all, Not(HasSubstr("secret")));
}

TEST_F(CommandHandlerTest, TheLogShowsTheFieldsOfRecordsAndBookmarks) {
  Sql("CREATE TABLE T (Id INT PRIMARY KEY, V INT); INSERT INTO T VALUES (7, NULL)");
  const std::string opened =
      Send(0x232, Int(OpenDatabaseID()) + Str("T") + Wide("") + "0202 0201 0200");
  const std::string cursor = opened.substr(2, 8);
  LogText log;
  handler.SetEventLog(&log);
  handler.SetEventLogEnabled(true);
  Send(0x322, cursor + "00 0C00 2000");  // with more room than the bookmark needs
  EXPECT_THAT(log.text, HasSubstr("-OK-\n  Record\n    07 00 00 00 "));
  EXPECT_THAT(log.text, HasSubstr("\n    Field #0 \"Id\" nxtInt32 [7]"
                                  "\n    Field #1 \"V\" nxtInt32 [*** NULL ***]"
                                  "\nCursorGetBookmark (multipart)\n-OK-\n  Bookmark\n"));
  EXPECT_THAT(log.text, HasSubstr("\n    bmIndexID [1]\n    bmPos     [ippOnKey]"
                                  "\n    bmKeyValid[True]\n    bmDeleted [False]"
                                  "\n    bmFill1   [0]\n    bmRefNr   ["));
  EXPECT_THAT(log.text, testing::ContainsRegex("\n    bmKeyLen  \\[5\\]\n    bmKey\n    (.. ){4}.."
                                               "\n      Decoded:\\[7\\]\n$"));
}

TEST(CommandHandlerAloneTest, RefusesEveryoneWithoutAnEngine) {
  TnxServerCommandHandler handler;
  DirectTransport transport(handler);
  TnxSessionID session = 1;
  int32_t version = 0;
  EXPECT_EQ(transport.SessionOpen(0, {}, session, version), kNoServerEngine);
  EXPECT_EQ(session, 0u);
  EXPECT_EQ(version, 31100);
  EXPECT_EQ(transport.Send(0x1F7, {}).code, kInvalidHandle);
  EXPECT_EQ(handler.GetServerGuid(), Guid());
}

}  // namespace
}  // namespace nx
