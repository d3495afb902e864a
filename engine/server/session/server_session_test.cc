#include "engine/server/session/server_session.h"

#include <gmock/gmock.h>

#include <chrono>
#include <functional>
#include <future>

#include "engine/base/failing_memory_testing.h"
#include "engine/base/service/component_info.h"
#include "engine/base/thread/task_cancel.h"
#include "engine/interface/engine_extender.h"
#include "engine/server/folder/server_folder.h"
#include "engine/server/pairs_testing.h"
#include "engine/server/session/server_statement.h"

namespace nx {
namespace {

using enum ErrorCode;
using enum TnxEngineAction;
using enum TnxOpenMode;
using enum TnxShareMode;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::StartsWith;

using SessionTest = ServerTest;

std::array<int32_t, 5> Counts(const TnxServerEngine& engine) {
  return {engine.SessionCount(), engine.DatabaseCount(), engine.TransContextCount(),
          engine.CursorCount(), engine.StatementCount()};
}

TEST_F(SessionTest, AnIDNamesOnlyALivingObjectOfItsClassAndSession) {
  const TnxBaseID id = database->ID();
  const auto other = OpenSession();
  std::shared_ptr<TnxAbstractDatabase> found;
  const auto look = [&](TnxSessionID in, TnxBaseID for_id) {
    return TnxAbstractServerObject::LookupByID(in, for_id, found);
  };
  EXPECT_EQ(look(session->ID(), id), kSuccess);
  EXPECT_EQ(found, database);
  EXPECT_EQ(look(other->ID(), id), kInvalidHandle);
  EXPECT_EQ(found, nullptr);
  EXPECT_EQ(look(0, id), kInvalidHandle);
  EXPECT_EQ(look(session->ID(), 0), kInvalidHandle);
  EXPECT_EQ(look(session->ID(), database->TransContext()->ID()), kInvalidHandle);
  EXPECT_EQ(look(id, id), kInvalidHandle);

  EXPECT_EQ(database->Close(), kSuccess);
  EXPECT_EQ(look(session->ID(), id), kInvalidHandle);
  EXPECT_EQ(database->Close(), kSystemReentered);
  EXPECT_EQ(CodeOf([&] { (void)database->TableDelete("T", ""); }), kInvalidHandle);
}

TEST_F(SessionTest, OptionsComeFromTheFolderAndThenFromContextAndSession) {
  ASSERT_EQ(session->OptionSet("a", "session"), kSuccess);
  ASSERT_EQ(session->OptionSet("s", "session"), kSuccess);
  ASSERT_EQ(database->TransContext()->OptionSet("B", "context"), kSuccess);
  ASSERT_EQ(database->TransContext()->OptionSet("ALLOWSYSTEMTABLEACCESS", "1"), kSuccess);
  ASSERT_EQ(database->Folder().OptionSet("b", "folder"), kSuccess);
  ASSERT_EQ(database->OptionSet("A", "own"), kSuccess);

  std::string value;
  for (const auto& [name, from] : {std::pair{"a", "own"}, {"b", "folder"}, {"S", "session"}}) {
    EXPECT_EQ(database->OptionGetEffective(name, value), kSuccess);
    EXPECT_EQ(value, from);
  }
  EXPECT_EQ(database->OptionGet("b", value), kObjectNotFound);
  EXPECT_FALSE(database->ExplicitAllowSystem());
  TnxStrings list;
  EXPECT_EQ(database->OptionListEffective(list), kSuccess);
  EXPECT_THAT(list, ElementsAre("A=own", "b=folder", "ALLOWSYSTEMTABLEACCESS=1"));

  EXPECT_EQ(database->OptionSet("a", ""), kSuccess);
  EXPECT_EQ(database->OptionClear("a"), kObjectNotFound);
}

TEST_F(SessionTest, AKickEndsAllThatItHasAndLeavesItCountedUntilItIsClosed) {
  BuildPairs(*database, "T");
  Pairs pairs(*database, "T");
  ASSERT_EQ(database->TransactionStart(false, false), kSuccess);
  pairs.Put(1, 1);
  bool told = false;
  session->SessionNotifications().Register([&] { told = true; });

  session->Kick();
  EXPECT_TRUE(session->CleanedUp());
  EXPECT_THAT(Counts(engine), ElementsAre(1, 0, 0, 0, 0));
  EXPECT_EQ(CodeOf([&] { pairs.Get(1); }), kInvalidHandle);
  EXPECT_EQ(CodeOf([&] { OpenDatabase(*session); }), kInvalidHandle);
  EXPECT_FALSE(told);
  EXPECT_EQ(session->Close(), kSuccess);
  EXPECT_TRUE(told);
  EXPECT_THAT(Counts(engine), ElementsAre(0, 0, 0, 0, 0));
  EXPECT_THAT(Pairs(*Connect(), "T").Walk(), IsEmpty());
}

TEST_F(SessionTest, EndsAllThatItHasWithoutMemoryToo) {
  const auto before = Counts(engine);
  for (size_t allocation = 0;; ++allocation) {
    const auto other = OpenSession();
    const auto its_database = OpenDatabase(*other);
    {
      const FailingMemory memory(allocation);
      other->End();
    }
    EXPECT_EQ(Counts(engine), before) << allocation;
    if (!FailingMemory::HasFailed()) break;
  }
}

TEST_F(SessionTest, ACancelRefusesAClose) {
  session->Failed(false);
  EXPECT_EQ(CodeOf([&] { (void)session->Close(); }), kTimeout);
  EXPECT_FALSE(database->Ended());
}

TEST_F(SessionTest, APrivateDatabaseOutlivesItsSession) {
  BuildPairs(*database, "##Own");
  const auto for_task = database->OpenPrivateDatabase();
  session->Kick();
  EXPECT_EQ(engine.DatabaseCount(), 1);
  Pairs(*for_task, "##Own").Put(1, 1);
}

TEST_F(SessionTest, DatabasesOfAClosedContextGoOnAlone) {
  BuildPairs(*database, "T");
  std::shared_ptr<TnxAbstractTransContext> context;
  ASSERT_EQ(session->TransContextCreate(context, 0), kSuccess);
  const auto one = OpenDatabase(*session, "/db", 0, context.get());
  const auto two = OpenDatabase(*session, "/other", 0, context.get());
  EXPECT_EQ(CodeOf([&] { OpenDatabase(*OpenSession(), "/db", 0, context.get()); }),
            kDifferentSessions);
  Pairs pairs(*one, "T");
  ASSERT_EQ(two->TransactionStart(false, false), kSuccess);
  pairs.Put(1, 1);

  ASSERT_EQ(context->Close(), kSuccess);
  EXPECT_EQ(pairs.Get(1), std::nullopt);
  EXPECT_EQ(one->TransactionStart(false, false), kSuccess);
  EXPECT_EQ(two->TransactionCommit(), kNoTransaction);
  EXPECT_EQ(engine.TransContextCount(), 3);
}

TEST_F(SessionTest, OpensFoldersByAliasAndPath) {
  ASSERT_EQ(session->AliasAdd("School", "\\db", false), kSuccess);
  ASSERT_EQ(session->AliasAdd("New", "/db/a/b", true), kSuccess);
  const struct {
    std::string_view type, alias;
    ErrorCode code;
    std::string_view path = "";
  } kCases[] = {{"name", "SCHOOL", kSuccess, "/db/"},
                {"PATH", " /db/ ", kSuccess, "/db/"},
                {"Name", "New", kSuccess, "/db/a/b/"},
                {"Path", "#memory", kSuccess, "#memory"},
                {"Path", "/none", kAliasDirectoryMissing},
                {"Name", "None", kUnknownDatabase},
                {"Name", "", kUnknownDatabase},
                {"Name", "a/b", kInvalidAliasName},
                {"Other", "School", kNotSupported}};
  for (const auto& wish : kCases) {
    std::shared_ptr<TnxAbstractDatabase> opened;
    EXPECT_EQ(
        session->DatabaseOpen(opened, wish.type, wish.alias, nullptr, omReadWrite, smShared, 0),
        wish.code)
        << wish.alias;
    std::string path;
    if (opened != nullptr) nxCheckErrorCode(opened->GetPath(path));
    EXPECT_EQ(path, wish.path);
  }
  EXPECT_EQ(engine.FolderCount(), 3);
}

TEST_F(SessionTest, AFailedRenameKeepsTheAlias) {
  ASSERT_EQ(session->AliasAdd("b", "/db", false), kSuccess);
  ASSERT_EQ(session->AliasAdd("a", "/other", false), kSuccess);
  EXPECT_EQ(session->AliasAdd("A", "/db", false), kNameNotUnique);
  EXPECT_EQ(session->AliasModify("a", "B", "/db", false), kNameNotUnique);
  EXPECT_EQ(session->AliasModify("c", "d", "", false), kUnknownDatabase);
  EXPECT_EQ(session->AliasModify("b", "B", "", false), kSuccess);
  std::vector<TnxAliasDescriptor> list;
  EXPECT_EQ(session->AliasGetList(list), kSuccess);
  EXPECT_THAT(list, ElementsAre(TnxAliasDescriptor{"a", "/other"}, TnxAliasDescriptor{"B", "/db"}));
}

TEST_F(SessionTest, DatabasesShareAFolderByTheirModes) {
  using Mode = std::pair<TnxOpenMode, TnxShareMode>;
  const std::tuple<Mode, Mode, bool> kCases[] = {
      {{omReadWrite, smShared}, {omReadWrite, smShared}, true},
      {{omReadOnly, smShared}, {omReadOnly, smExclusive}, false},
      {{omReadOnly, smExclusive}, {omReadOnly, smShared}, false},
      {{omReadOnly, smShareRead}, {omWriteOnly, smShared}, false},
      {{omReadWrite, smShareRead}, {omReadOnly, smShared}, true},
      {{omReadWrite, smShared}, {omReadOnly, smShareRead}, false}};
  for (const auto& [first, second, together] : kCases) {
    const Owned own = OpenSession();
    std::shared_ptr<TnxAbstractDatabase> opened;
    const auto open = [&](const Mode& mode) {
      return own->DatabaseOpen(opened, "Path", "/other", nullptr, mode.first, mode.second, 0);
    };
    ASSERT_EQ(open(first), kSuccess);
    EXPECT_EQ(open(second), together ? kSuccess : kExclusiveUseRefused);
  }
}

TEST_F(SessionTest, KeepsPasswordsAndTellsOfItsUser) {
  EXPECT_EQ(session->PasswordAdd(""), kInvalidParameter);
  EXPECT_EQ(session->PasswordAdd("a"), kSuccess);
  EXPECT_EQ(session->PasswordAdd("a"), kNameNotUnique);
  EXPECT_EQ(session->PasswordRemove("A"), kObjectNotFound);
  EXPECT_THAT(session->ssBuildPasswords("", "T", "b"), ElementsAre("a", "b"));

  TnxStrings lines;
  session->GetUserInfo(lines);
  OpenSession("")->GetUserInfo(lines);
  EXPECT_THAT(lines, ElementsAre(StartsWith("Connected since: "),
                                 StartsWith("Username: tester [not authenticated]"),
                                 StartsWith("Connected since: "), StartsWith("anonymous User")));
}

class TestExtender final : public TnxBaseEngineExtender {
 public:
  using Answer = std::function<ErrorCode(bool before, std::span<const std::any>)>;
  TestExtender(TnxBaseEngineMonitor* monitor, TnxExtendableServerObject& object,
               TnxEngineAction action, Answer answer)
      : TnxBaseEngineExtender(monitor, object, ActionSet(action)), answer_(std::move(answer)) {}
  ErrorCode Notify(TnxEngineAction, bool before, std::span<const std::any> arguments) override {
    return answer_(before, arguments);
  }

 private:
  Answer answer_;
};

TEST_F(SessionTest, AnExtenderMayRefuseAnOperation) {
  BuildPairs(*database, "Kept");
  BuildPairs(*database, "Other");
  TnxStrings heard;
  database->AttachExtender(std::make_shared<TestExtender>(
      nullptr, *database, eaTableDelete, [&](bool before, std::span<const std::any> arguments) {
        const auto table = std::any_cast<std::string_view>(arguments[0]);
        heard.push_back(std::string(table) + (before ? "?" : "!"));
        return table == "Kept" ? kInsufficientTableRights : kSuccess;
      }));
  EXPECT_EQ(database->TableDelete("Kept", ""), kInsufficientTableRights);
  EXPECT_EQ(database->TableDelete("Other", ""), kSuccess);
  EXPECT_THAT(database->sdTableGetList(false), ElementsAre("Kept"));
  EXPECT_THAT(heard, ElementsAre("Kept?", "Other?", "Other!"));
}

TEST_F(SessionTest, AMonitorMayRefuseNewObjectsWhileItIsStarted) {
  struct Monitor final : TnxBaseEngineMonitor {
    ~Monitor() override { PrepareDestroy(); }
    std::string_view ClassName() const override { return "Monitor"; }
    void ExtendableObjectCreated(TnxExtendableServerObject& object) override {
      ++living;
      object.AttachExtender(std::make_shared<TestExtender>(
          this, object, eaChildCreate, [](bool, std::span<const std::any> arguments) {
            const auto* const child = std::any_cast<TnxExtendableServerObject*>(arguments[0]);
            if (child->Kind() == ObjectKind::kCursor) throw EnxBaseException(kUnknownUser);
            return kSuccess;
          }));
    }
    void ExtendableObjectDestroyed(TnxExtendableServerObject&) override { --living; }
    int living = 0;
  } monitor;
  BuildPairs(*database, "T");
  const Pairs keeps_it_open(*database, "T");
  monitor.SetServerEngine(&engine);
  monitor.Open();
  const auto watched = Connect();
  EXPECT_EQ(CodeOf([&] { OpenCursor(*watched, "T"); }), kUnknownUser);
  EXPECT_EQ(monitor.living, 3);  // session, database and context
  EXPECT_EQ(engine.CursorCount(), 1);

  monitor.Close();
  EXPECT_EQ(CodeOf([&] { OpenCursor(*watched, "T"); }), kSuccess);
}

// The database of a task doesn't end with its session, and may do so while the engine stops.
TEST_F(SessionTest, TheEngineStopsOnlyWhenADatabaseHasEndedForItsExtendersToo) {
  std::future<void> stop;
  const auto still_stops = [&](void*) {
    EXPECT_EQ(stop.wait_for(std::chrono::milliseconds(20)), std::future_status::timeout);
  };
  Owned own = database->OpenPrivateDatabase();
  own->AttachExtender(std::make_shared<TestExtender>(
      nullptr, *own, eaTableDelete,
      [kept = std::shared_ptr<void>(nullptr, still_stops)](auto...) { return kSuccess; }));
  stop = std::async(std::launch::async, [&] { engine.Close(); });
  own = {};
  stop.get();
}

TEST_F(SessionTest, FollowsAPathToWhatServesAnInstance) {
  BuildPairs(*database, "T");
  const auto cursor = OpenCursor(*database, "T");
  const auto ask = [&](std::string_view path, const Guid& class_id, const Guid& interface_id) {
    std::shared_ptr<InxInterface> found;
    const HResult status = cursor->CreateInstanceFor(path, {class_id, interface_id}, found);
    EXPECT_EQ(Failed(status), found == nullptr);
    return found;
  };
  const Guid kDatabase = InxAbstractDatabase31000::kClassID;
  const Guid kTables = InxAbstractDatabase31000::kInterfaceID;
  const auto tables =
      nxQueryInterface<InxAbstractDatabase31000>(ask("<database>.<Self>", kDatabase, kTables));
  ASSERT_NE(tables, nullptr);
  EXPECT_THAT(tables->GetTablesNeedingPack(), IsEmpty());
  for (const char* const path :
       {"<Self>", "<Database>.<Folder>", "<Extenders>", "Nobody", "<Registry>"})
    EXPECT_EQ(ask(path, kDatabase, kTables), nullptr) << path;

  const auto info = nxQueryInterface<InxStateComponentInfo31000>(
      ask("<ServerEngine>", TnxComponentInfo::kClassID, InxStateComponentInfo31000::kInterfaceID));
  ASSERT_NE(info, nullptr);
  EXPECT_EQ(info->GetState(), TnxState::nxsStarted);
}

// Its statements fail in the step that their text names.
class FailingSql final : public TnxBaseSqlEngine {
 public:
  ~FailingSql() override { PrepareDestroy(); }
  std::string_view ClassName() const override { return "FailingSql"; }
  void PrepareShutdown() override {}
  std::shared_ptr<TnxServerStatement> StatementAlloc(TnxServerDatabase& database,
                                                     uint32_t timeout) override {
    return TnxServerStatement::Make<Statement>(database, timeout);
  }

 private:
  struct Statement final : TnxServerStatement {
    Statement(TnxServerDatabase& database, uint32_t timeout)
        : TnxServerStatement(database, timeout) {}
    ErrorCode Step(std::string_view step) const {
      return step == failing ? kNotApplicable : kSuccess;
    }
    ErrorCode DoPrepare(TnxStatementType, std::string_view text, TnxStream*) override {
      failing = text;
      return Step("prepare");
    }
    ErrorCode DoSetParams(const TnxSqlParamList&, TnxStream*) override { return Step("set"); }
    ErrorCode DoExec(std::shared_ptr<TnxAbstractCursor>& cursor, TnxOpenMode, TnxStream*) override {
      cursor = ServerDatabase().sdCursorOpen({.table = "T"}, 0);
      return Step("exec");
    }
    ErrorCode DoGetParams(TnxSqlParamList&, TnxStream*) override { return Step("get"); }
    ErrorCode DoRun(std::span<const ParameterValue>, TnxOpenMode, StatementAnswer&) override {
      return Step("run");
    }
    std::string failing;
  };
};

TEST(StatementTest, ADirectOneNamesTheStepThatFailedAndLeavesNothing) {
  using enum TnxStatementExecDirectPhase;
  FailingSql sql;
  TestServer server({}, 0, &sql);
  EXPECT_EQ(sql.State(), TnxState::nxsStarted);
  const auto database = server.Connect();
  BuildPairs(*database, "T");
  TnxMemoryStream stream;
  for (const auto& [text, expected] : {std::pair{"prepare", sedPrepare},
                                       {"set", sedSetParams},
                                       {"exec", sedExec},
                                       {"get", sedGetParams},
                                       {"none", sedFree}}) {
    std::shared_ptr<TnxAbstractCursor> cursor;
    TnxStatementExecDirectPhase phase{};
    EXPECT_EQ(
        database->StatementExecDirect({.text = text, .get_params_stream = &stream}, cursor, phase),
        expected == sedFree ? kSuccess : kNotApplicable);
    EXPECT_EQ(phase, expected);
    EXPECT_EQ(server.engine.CursorCount(), expected == sedFree ? 1 : 0);
    EXPECT_EQ(server.engine.StatementCount(), 0);
  }
}

// The cancel comes when nothing looks for it any more: while the new object is announced.
TEST(StatementTest, WhatACancelledCallHasMadeIsGone) {
  FailingSql sql;
  TestServer server({}, 0, &sql);
  const auto database = server.Connect();
  BuildPairs(*database, "T");
  const auto first = OpenCursor(*database, "T");
  const auto other = server.OpenDatabase(database->Session(), "/other/");
  const auto prepared = database->sdStatementAlloc(0);
  std::shared_ptr<TnxAbstractCursor> cursor;
  std::shared_ptr<TnxAbstractStatement> statement;
  std::shared_ptr<TnxAbstractTaskInfo> task;
  TnxStatementExecDirectPhase phase{};
  const std::pair<ObjectKind, std::function<ErrorCode()>> kCalls[] = {
      {ObjectKind::kCursor,
       [&] { return database->CursorOpen(cursor, "T", "", omReadWrite, smShared, 0, false); }},
      {ObjectKind::kCursor, [&] { return first->Duplicate(omReadOnly, cursor); }},
      {ObjectKind::kCursor, [&] { return prepared->Exec(cursor, omReadOnly, nullptr); }},
      {ObjectKind::kCursor, [&] { return database->StatementExecDirect({}, cursor, phase); }},
      {ObjectKind::kStatement, [&] { return database->StatementAlloc(statement, 0); }},
      {ObjectKind::kTaskInfo, [&] { return database->TableBackup("T", "", *other, task); }}};
  ObjectKind awaited{};
  std::shared_ptr<TnxAbstractServerObject> made;
  const auto cancel = [&](bool, std::span<const std::any> arguments) {
    auto* const child = std::any_cast<TnxExtendableServerObject*>(arguments[0]);
    if (child->Kind() != awaited) return kSuccess;
    made = child->shared_from_this();
    database->Session().Failed(false);
    return kSuccess;
  };
  for (TnxExtendableServerObject* const parent : {database->Parent(), first->Parent()})
    parent->AttachExtender(std::make_shared<TestExtender>(nullptr, *parent, eaChildCreate, cancel));
  for (const auto& [kind, call] : kCalls) {
    awaited = kind;
    EXPECT_EQ(call(), kTimeout);
    EXPECT_TRUE(std::exchange(made, nullptr)->Ended());
    EXPECT_TRUE(cursor == nullptr && statement == nullptr && task == nullptr);
  }
}

TEST_F(SessionTest, CommitsNothingThatNobodyAwaitsAnyMore) {
  BuildPairs(*database, "T");
  Pairs pairs(*database, "T");
  for (const bool stays : {true, false}) {
    bool awaited = true;
    const auto is_awaited = [&] { return awaited; };
    const AwaitedWork work(is_awaited);
    ASSERT_EQ(database->TransactionStart(false, false), kSuccess);
    pairs.Put(1, stays ? 1 : 2);
    awaited = stays;
    EXPECT_EQ(database->TransactionCommit(), stays ? kSuccess : kTimeout);
  }
  EXPECT_EQ(database->TransactionRollback(), kSuccess);
  EXPECT_EQ(pairs.Get(1), 1);
}

// With an error, the caller would take the changes for not made, and make them once more.
TEST_F(SessionTest, ACancelIsTooLateForACommitThatHasBegun) {
  BuildPairs(*database, "T");
  Pairs pairs(*database, "T");
  ASSERT_EQ(database->TransactionStart(false, false), kSuccess);
  pairs.Put(1, 1);
  TnxAbstractTransContext& context = *database->TransContext();
  context.AttachExtender(std::make_shared<TestExtender>(nullptr, context, eaTransactionCommit,
                                                        [&](bool, std::span<const std::any>) {
                                                          session->Failed(false);
                                                          return kSuccess;
                                                        }));
  EXPECT_EQ(database->TransactionCommit(), kSuccess);
  EXPECT_EQ(database->TransactionRollback(), kNoTransaction);
}

// Otherwise a query would seem to have failed that is done.
TEST_F(SessionTest, ACancelRefusesNoLookAtARowsDescription) {
  BuildPairs(*database, "T");
  const auto cursor = OpenCursor(*database, "T");
  session->Failed(false);
  EXPECT_EQ(cursor->RecordBufferAlloc().size(),
            cursor->Description()->FieldsDescriptor().RecordLength());
  EXPECT_EQ(CodeOf([&] { (void)cursor->SetToBegin(); }), kTimeout);
}

// Whoever cleans up after an error ignores the answer, and would keep the tables locked.
TEST_F(SessionTest, ACancelRefusesNoRollback) {
  TnxAbstractTransContext& context = *database->TransContext();
  context.AttachExtender(std::make_shared<TestExtender>(nullptr, context, eaTransactionRollback,
                                                        [&](bool, std::span<const std::any>) {
                                                          session->Failed(false);
                                                          return kSuccess;
                                                        }));
  ASSERT_EQ(database->TransactionStart(false, false), kSuccess);
  session->Failed(false);
  EXPECT_EQ(database->TransactionRollback(), kSuccess);
  EXPECT_EQ(database->TransactionRollback(), kNoTransaction);
}

}  // namespace
}  // namespace nx
