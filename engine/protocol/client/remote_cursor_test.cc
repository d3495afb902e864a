#include "engine/protocol/client/remote_cursor.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <thread>

#include "engine/host/connection.h"
#include "engine/host/query.h"
#include "engine/protocol/client/remote_engine_testing.h"
#include "engine/server/cursor/cursor_testing.h"
#include "engine/sql/host/sql_testing.h"

namespace nx {
namespace {

using enum ErrorCode;
using enum TnxLockType;
using enum TnxOpenMode;
using Numbers = Client::Numbers;
using testing::ElementsAre;
using testing::IsEmpty;

std::shared_ptr<TnxBaseServerEngine> InFrontOf(TnxServerEngine& engine) {
  const auto front = std::make_shared<RemoteFront>(engine);
  return {front, &front->remote};
}

INSTANTIATE_TEST_SUITE_P(Remote, CursorOfAnyEngine,
                         testing::Values(ClientsEngine{"remote", InFrontOf}));

// The same table, with what is particular to remote cursors in view: the messages.
class RemoteCursorTest : public SqlTest {
 protected:
  RemoteCursorTest() {
    notes.Fill({4, 1, 6, 3, 2, 5});
    nxCheckErrorCode(notes->SetToBegin());
    front.Trips();
  }

  std::vector<std::byte> Bookmark() const {
    return std::vector<std::byte>(notes->Description()->BookmarkSize(0));
  }

  RemoteFront front{engine};
  Connection far{front.remote, "/db/", 0};
  Client notes{(BuildNotes(far.Database(), "Notes"), far.Database()), "Notes"};
};

TEST_F(RemoteCursorTest, AnAnswerInAdvanceServesOnlyTheVeryRequestThatFollows) {
  Client other(far.Database(), "Notes");
  std::vector<std::byte> bookmark = Bookmark();
  front.Trips();
  ASSERT_EQ(notes.Next(), kSuccess);
  ASSERT_EQ(notes->GetBookmark(bookmark), kSuccess);
  ASSERT_EQ(notes->GetBookmark(bookmark), kSuccess);
  EXPECT_THAT(front.Trips(), ElementsAre(0x322, 0x311));
  ASSERT_EQ(notes.Next(), kSuccess);
  ASSERT_EQ(other->SetToEnd(), kSuccess);
  ASSERT_EQ(notes->GetBookmark(bookmark), kSuccess);
  EXPECT_THAT(front.Trips(), ElementsAre(0x322, 0x303, 0x311));

  ASSERT_EQ(notes.New(7).Insert(), kSuccess);
  EXPECT_EQ(notes.Get(kSerial), 7);
  ASSERT_EQ(notes->GetBookmark(bookmark), kSuccess);
  EXPECT_THAT(front.Trips(), ElementsAre(0x331));
  ASSERT_EQ(notes.Set(kValue, 1).Modify(), kSuccess);
  ASSERT_EQ(notes.Read(nxltWriteLock), kSuccess);
  EXPECT_THAT(front.Trips(), ElementsAre(0x332, 0x321));
  Client elsewhere(*database, "Notes");
  ASSERT_EQ(elsewhere.Find(7), kSuccess);
  EXPECT_EQ(elsewhere.Read(nxltWriteLock), kRecordLocked);

  ASSERT_EQ(notes.Range(2, 4), kSuccess);
  ASSERT_EQ(notes->SetToBegin(), kSuccess);
  EXPECT_THAT(front.Trips(), ElementsAre(0x376));
}

TEST_F(RemoteCursorTest, AnInsertHandsBackTheRecordAlsoIfTheResultDoesNotShowIt) {
  std::shared_ptr<TnxAbstractCursor> result;
  TnxStatementExecDirectPhase phase{};
  nxCheckErrorCode(far.Database().StatementExecDirect(
      {.text = "SELECT Id, Value, Serial FROM Notes WHERE Value = 1", .open_mode = omReadWrite},
      result, phase));
  Client live(result);
  ASSERT_EQ(live.New(7, 2).Insert(), kSuccess);
  EXPECT_EQ(live.Get(kSerial), 7);
}

TEST_F(RemoteCursorTest, AnInsertHandsBackARecordOfZeros) {
  // Eight columns fill the byte of their null flags.
  Sql("CREATE TABLE absences (a INT DEFAULT 0, b INT DEFAULT 0, c INT DEFAULT 0, d INT DEFAULT 0,"
      "e INT DEFAULT 0, f INT DEFAULT 0, g INT DEFAULT 0, h INT DEFAULT 0)");
  Client absences(far.Database(), "absences");
  absences->Description()->FieldsDescriptor().InitRecord(absences.record.data());
  ASSERT_EQ(absences.Insert(), kSuccess);
  EXPECT_EQ(absences.Get(0), 0);
}

TEST_F(RemoteCursorTest, WhatTheClientKnowsCostsNoTrip) {
  std::vector<std::byte> a = Bookmark(), b = Bookmark();
  ASSERT_EQ(notes.Next(), kSuccess);
  ASSERT_EQ(notes->GetBookmark(a), kSuccess);
  ASSERT_EQ(notes.Next(), kSuccess);
  ASSERT_EQ(notes->GetBookmark(b), kSuccess);
  front.Trips();
  int order = 0;
  Variant key;
  int32_t index = -1;
  bool modified = false;
  EXPECT_EQ(notes->CompareBookmarks(a, b, order), kSuccess);
  EXPECT_EQ(order, -1);
  EXPECT_EQ(notes->BookmarkAsVariant(b, key), kSuccess);
  EXPECT_EQ(key.ToInt32(), 2);
  b[0] ^= std::byte{1};
  EXPECT_EQ(notes->SetToBookmark(b), kBookmarkMismatch);
  EXPECT_EQ(notes->GetIndexID(index), kSuccess);
  EXPECT_EQ(index, 0);
  EXPECT_EQ(notes->SetToCursor(*notes), kSuccess);
  EXPECT_EQ(notes->SetToCursor(*Client(*database, "Notes")), kCursorOfOtherTable);
  EXPECT_EQ(notes->SwitchToIndex(" x", 0, false), kInvalidIndexName);
  EXPECT_EQ(notes->FilterSetTimeout(500), kSuccess);
  EXPECT_EQ(notes->CopyRecords(*notes, TnxBlobCopyMode::nxbcmCreateLink, 0), kInvalidParameter);
  EXPECT_EQ(notes->CopyRecords(*Client(*database, "Notes"), {}, 0), kDifferentSessions);
  EXPECT_EQ(notes->BlobModified(kNote, 1, modified), kNotSupported);
  EXPECT_EQ(GetLastConvertedException().message,
            "BlobModified is not supported by TnxRemoteCursor");
  EXPECT_THAT(front.Trips(), IsEmpty());
}

TEST_F(RemoteCursorTest, AFilterThatTheServerTakesWorksThere) {
  TnxFilterID id = 0, wrong = 0;
  ASSERT_EQ(notes->FilterAddCustom(TnxSqlFilterDescriptor("Value = 1"), id), kSuccess);
  ASSERT_EQ(notes->FilterActivate(id), kSuccess);
  EXPECT_EQ(notes->RecNoSupported(), kSuccess);
  front.Trips();
  EXPECT_EQ(notes.All(), Numbers({1, 4}));
  EXPECT_THAT(front.Trips(), ElementsAre(0x301, 0x322, 0x322, 0x322));

  // The server copies it for a duplicate, whose client has never seen its ID.
  std::shared_ptr<TnxAbstractCursor> copied;
  ASSERT_EQ(notes->Duplicate(TnxOpenMode::omReadOnly, copied), kSuccess);
  Client duplicate(copied);
  EXPECT_EQ(duplicate.All(), Numbers({1, 4}));
  EXPECT_EQ(duplicate->FilterDeactivate(0), kSuccess);
  EXPECT_EQ(duplicate.All().size(), 6U);
  EXPECT_EQ(duplicate->FilterActivate(0), kSuccess);
  EXPECT_EQ(duplicate->FilterRemove(0), kSuccess);
  EXPECT_EQ(duplicate.All().size(), 6U);
  EXPECT_EQ(duplicate->FilterActivate(0), kInvalidFilterHandle);

  EXPECT_EQ(notes->FilterRemove(id), kSuccess);
  EXPECT_EQ(notes->FilterRemove(id), kInvalidFilterHandle);
  EXPECT_NE(notes->FilterAddCustom(TnxSqlFilterDescriptor("Valu ="), wrong), kSuccess);
  EXPECT_EQ(wrong, 0U);

  TnxKeyFilterID on_keys = 0;
  ASSERT_EQ(notes->KeyFilterAddCustom(TnxSqlFilterDescriptor("Id > 4"), on_keys), kSuccess);
  ASSERT_EQ(notes->KeyFilterActivate(on_keys), kSuccess);
  EXPECT_EQ(notes.All(), Numbers({5, 6}));
  ASSERT_EQ(notes->KeyFilterRemove(on_keys), kSuccess);
  EXPECT_EQ(notes->KeyFilterAddCallback([](const std::byte*) { return true; }, on_keys),
            kNotSupported);
  EXPECT_EQ(GetLastConvertedException().message,
            "TnxCallbackFilterDescriptor was not supported as a KeyFilter by the server");
}

TEST_F(RemoteCursorTest, AFilterThatCannotTravelWorksAtTheClient) {
  const TnxFilterID ones = notes.OnlyValue(1);
  EXPECT_EQ(notes.All(), Numbers({1, 4}));
  EXPECT_EQ(notes.All(kId, false), Numbers({4, 1}));
  EXPECT_EQ(notes.Find(4), kSuccess);
  EXPECT_EQ(notes.Find(5), kRecordNotFound);

  // Counting comes back to its place. What was skipped isn't locked any more.
  ASSERT_EQ(notes.Find(1), kSuccess);
  uint32_t count = 0;
  EXPECT_EQ(notes->GetRecordCount(count, false), kSuccess);
  EXPECT_EQ(count, 2U);
  ASSERT_EQ(notes.Next(nxltWriteLock), kSuccess);
  EXPECT_EQ(notes.Get(), 4);
  Client other(*database, "Notes");
  ASSERT_EQ(other.Find(3), kSuccess);
  EXPECT_EQ(other.Read(nxltWriteLock), kSuccess);
  ASSERT_EQ(other.Find(4), kSuccess);
  EXPECT_EQ(other.Read(nxltWriteLock), kRecordLocked);
  EXPECT_EQ(other.Modify(), kRecordLockFailed);
  EXPECT_EQ(notes.Set(kValue, 2).Modify(false), kRecordLockFailed);
  EXPECT_EQ(GetLastConvertedException().message, "");
  ASSERT_EQ(notes->RecordLockRelease(true), kSuccess);
  ASSERT_EQ(other->RecordLockRelease(true), kSuccess);

  std::shared_ptr<TnxAbstractCursor> duplicate;
  ASSERT_EQ(notes->Duplicate(TnxOpenMode::omReadOnly, duplicate), kSuccess);
  EXPECT_EQ(Client(duplicate).All(), Numbers({1, 4}));

  front.Trips();
  TnxMemoryStream batch;
  EXPECT_EQ(notes->RecordGetBatch(1000, {}, batch, 0, true), kNotSupported);
  EXPECT_EQ(notes->RecNoGet(count, false), kNotSupported);
  EXPECT_EQ(GetLastConvertedException().message,
            "RecNoGet is not supported by TnxRemoteCursor when a local filter is active");
  EXPECT_EQ(notes->FilterDeactivate(0), kSuccess);
  EXPECT_EQ(notes->FilterActivate(0), kSuccess);
  EXPECT_THAT(front.Trips(), IsEmpty());

  ASSERT_EQ(notes->DeleteRecords(), kSuccess);
  EXPECT_EQ(notes.All(), Numbers());
  ASSERT_EQ(notes->FilterRemove(ones), kSuccess);
  EXPECT_EQ(notes.All(), Numbers({2, 3, 5, 6}));

  const TnxCallbackFilterDescriptor odd(
      [](const std::byte* record) { return Load<int32_t>(record) % 2 == 1; });
  ASSERT_EQ(notes->SetToFilter(&odd, nullptr, false), kSuccess);
  EXPECT_EQ(notes.Read(), kSuccess);
  EXPECT_EQ(notes.Get(), 5);
}

TEST_F(RemoteCursorTest, AMoveThatSkipsForTooLongSaysSo) {
  TnxFilterID id = 0;
  const auto slow = [](const std::byte*) {
    std::this_thread::sleep_for(std::chrono::milliseconds(3));
    return false;
  };
  ASSERT_EQ(notes->FilterAddCallback(slow, id), kSuccess);
  ASSERT_EQ(notes->FilterActivate(id), kSuccess);
  ASSERT_EQ(notes->FilterSetTimeout(1), kSuccess);
  ASSERT_EQ(notes->SetToBegin(), kSuccess);
  EXPECT_EQ(notes.Next(), kFilterTimeout);
  EXPECT_GT(notes.Get(), 0);
  uint32_t count = 1;
  EXPECT_EQ(notes->GetRecordCount(count, false), kSuccess);  // which takes the time it needs
  EXPECT_EQ(count, 0U);
}

TEST_F(RemoteCursorTest, ADeletionThatCannotStartLeavesTheCallersTransaction) {
  notes.OnlyValue(1);
  ASSERT_EQ(far.Database().TransactionStart(false, false), kSuccess);
  ASSERT_EQ(far.Database().TransactionCorrupted(), kSuccess);
  EXPECT_NE(notes->DeleteRecords(), kSuccess);
  int32_t level = -1;
  EXPECT_EQ(far.Database().TransactionGetLevel(level), kSuccess);
  EXPECT_EQ(level, 0);
}

TEST_F(RemoteCursorTest, ADeletionThatIsRefusedLeavesOnlyTheCallersLock) {
  notes.OnlyValue(1);
  ASSERT_EQ(notes.Find(4), kSuccess);
  Client other(*database, "Notes");
  const auto refused = [&](FunctionRef<ErrorCode()> deletion) {
    ASSERT_EQ(database->TransactionStart(false, false), kSuccess);
    ASSERT_EQ(other.Find(2), kSuccess);  // keeps writers out
    EXPECT_EQ(deletion(), kLockTimeout);
    EXPECT_THAT(GetLastConvertedException().message, testing::HasSubstr("Notes"));
    ASSERT_EQ(database->TransactionRollback(), kSuccess);
  };
  refused([&] { return notes->RecordDelete({}); });
  refused([&] { return notes->DeleteRecords(); });
  EXPECT_EQ(other->TableLockAcquire(nxltWriteLock), kSuccess);
  ASSERT_EQ(other->TableLockRelease(nxltWriteLock, true), kSuccess);

  ASSERT_EQ(notes.Find(4), kSuccess);
  ASSERT_EQ(notes.Read(nxltWriteLock), kSuccess);
  refused([&] { return notes->RecordDelete({}); });
  EXPECT_EQ(other->TableLockAcquire(nxltWriteLock), kFileLocked);
}

TEST_F(RemoteCursorTest, OlderServersAreAskedForNoEstimates) {
  uint32_t count = 0;
  const auto option = [&](TnxAbstractCursor& cursor) {
    EXPECT_EQ(cursor.GetRecordCount(count, true), kSuccess);
    return front.transport->request.back();
  };
  EXPECT_EQ(option(*notes), std::byte{0x83});
  front.transport->server_version = 30100;
  Connection old(front.remote, "/db/", 0);
  EXPECT_EQ(option(*Client(old.Database(), "Notes")), std::byte{3});
}

// Before version 20000 the answer to a SELECT didn't tell which index orders the rows.
TEST_F(RemoteCursorTest, AnOldServerIsAskedForTheIndexOfALiveResult) {
  front.transport->server_version = 19999;
  std::shared_ptr<TnxAbstractSession> old;
  ASSERT_EQ(front.remote.SessionOpenEx(old, {.client_version = 19999}), kSuccess);
  const Opened<TnxAbstractSession> close = old;
  std::shared_ptr<TnxAbstractDatabase> far_away;
  ASSERT_EQ(old->DatabaseOpen(far_away, "Path", "/db/", nullptr, TnxOpenMode::omReadWrite,
                              TnxShareMode::smShared, 0),
            kSuccess);
  std::shared_ptr<TnxAbstractStatement> statement;
  ASSERT_EQ(far_away->StatementAlloc(statement, 0), kSuccess);
  ASSERT_EQ(statement->Prepare({}, "SELECT * FROM Notes ORDER BY Id", nullptr), kSuccess);
  for (const bool live : {false, true}) {
    StatementAnswer answer;
    ASSERT_EQ(statement->Run({}, live ? omReadWrite : omReadOnly, answer), kSuccess)
        << GetLastConvertedException().message;
    EXPECT_EQ(answer.live, live);
    EXPECT_EQ(answer.records_read, live ? 0 : 6);
    int32_t index = 7;
    EXPECT_EQ(answer.rows->GetIndexID(index), kSuccess);
    EXPECT_EQ(index, live ? 0 : -1);
    Client rows(answer.rows);
    EXPECT_EQ(rows.Next(), kSuccess);
    EXPECT_EQ(rows.Get(0), 1);
  }
}

TEST_F(RemoteCursorTest, AResultWithoutIndicesNeedsNoIndexInTheAnswer) {
  std::shared_ptr<TnxAbstractStatement> statement;
  std::shared_ptr<TnxAbstractCursor> rows;
  ASSERT_EQ(far.Database().StatementAlloc(statement, 0), kSuccess);
  ASSERT_EQ(statement->Prepare({}, "SELECT 1 + 1 FROM Notes", nullptr), kSuccess);
  // The dictionary is the last that is left.
  front.transport->change_answer = [](Answer& answer) {
    if (answer.number == 0x402) answer.body.SetSize(answer.body.Size() - 13);
  };
  ASSERT_EQ(statement->Exec(rows, TnxOpenMode::omReadOnly, nullptr), kSuccess);
  int32_t index = 0;
  EXPECT_EQ(rows->GetIndexID(index), kSuccess);
  EXPECT_EQ(index, -1);
}

TEST_F(RemoteCursorTest, WhatAServerAnswersWronglyIsNotUsed) {
  const auto answer = [&](uint32_t number, std::initializer_list<uint8_t> bytes) {
    front.transport->change_answer = [number, body = std::vector(bytes)](Answer& changed) {
      changed = {number, kSuccess};
      changed.body.Write(std::as_bytes(std::span(body)));
    };
  };
  answer(0x378, {2, 99});
  EXPECT_EQ(notes->SwitchToIndex("", 1, false), kIncompatibleStream);
  int32_t index = -1;
  EXPECT_EQ(notes->GetIndexID(index), kSuccess);
  EXPECT_EQ(index, 0);

  const std::vector<std::byte> before = notes.record;
  answer(0x322, {1, 2, 3});
  EXPECT_EQ(notes.Next(), kIncompatibleStream);
  EXPECT_EQ(notes.record, before);
  answer(0x322, {});
  EXPECT_EQ(notes.Next(), kIncompatibleStream);
  answer(0x321, {});
  EXPECT_EQ(notes.Next(), kUnknownMessage);
  TnxLockPresent present{};
  answer(0x341, {3});
  EXPECT_EQ(notes->RecordIsLocked(nxltWriteLock, present), kInvalidParameter);

  // An insert has happened, whatever came along with its answer.
  answer(kMultipart,
         {0x31, 3, 0, 0, 12, 0, 0, 0, 0, 0, 0, 0, 0x21, 3, 0, 0, 13, 0, 0, 0, 0, 0, 0, 0, 7});
  EXPECT_EQ(notes.New(7).Insert(), kSuccess);
  EXPECT_EQ(notes.Get(), 7);
}

// A record of a result can be longer than one request may say.
TEST_F(RemoteCursorTest, WideRowsTravelInBatches) {
  const std::string wide = fmt::format("CAST('x' AS CHAR({}))", 30'000);
  const std::string text = fmt::format("SELECT {0} a, {0} b, {0} c, 7 d FROM Notes", wide);
  Query query = Query::RunOnce(far.Database(), text);
  ASSERT_TRUE(query.Next());
  EXPECT_EQ(query.Value(3).ToInt32(), 7);

  std::shared_ptr<TnxAbstractStatement> statement;
  std::shared_ptr<TnxAbstractCursor> rows;
  ASSERT_EQ(far.Database().StatementAlloc(statement, 0), kSuccess);
  ASSERT_EQ(statement->Prepare({}, text, nullptr), kSuccess);
  ASSERT_EQ(statement->Exec(rows, TnxOpenMode::omReadOnly, nullptr), kSuccess);
  std::vector<std::byte> record = rows->RecordBufferAlloc();
  EXPECT_EQ(rows->RecordGetNext(nxltNoLock, record), kRecordTooLong);
}

TEST_F(RemoteCursorTest, QueriesTakeFewTrips) {
  Query query(far.Database(), "SELECT Value FROM Notes WHERE Id = ?");
  query.Execute({Variant(1)});
  EXPECT_EQ(RowsText(query), "1");
  front.Trips();
  query.Execute({Variant(2)});
  EXPECT_EQ(RowsText(query), "2");
  EXPECT_THAT(front.Trips(), ElementsAre(0x242, 0x381));
  EXPECT_EQ(RunSql(far.Database(), "UPDATE Notes SET Value = 0"), "");
  EXPECT_THAT(front.Trips(), ElementsAre(0x242));
  EXPECT_EQ(RunSql(far.Database(), "SELECT SUM(Value) FROM Notes"), "0");
  EXPECT_THAT(front.Trips(), ElementsAre(0x242, 0x381));
  ASSERT_EQ(notes.Find(1), kSuccess);
  ASSERT_EQ(notes.SetNote(u"text").Modify(), kSuccess);
  front.Trips();
  EXPECT_EQ(notes.Note(), u"text");
  EXPECT_THAT(front.Trips(), ElementsAre(0x895));
}

TEST_F(RemoteCursorTest, ResultsOfOneStatementCanHaveOtherColumnsThanTheLast) {
  const auto run = [&](std::string_view text) { return RunSql(far.Database(), text); };
  ASSERT_EQ(run("CREATE TABLE Changing (a INT)"), "");
  ASSERT_EQ(run("INSERT INTO Changing VALUES (1)"), "");
  Query query(far.Database(), "SELECT * FROM Changing");
  for (int i = 0; i < 2; ++i) {
    query.Execute();
    EXPECT_EQ(RowsText(query), "1");
    EXPECT_EQ(run("SELECT * FROM Changing"), "1");
  }
  ASSERT_EQ(run("ALTER TABLE Changing ADD b VARCHAR(10) DEFAULT 'two' NOT NULL"), "");
  for (int i = 0; i < 2; ++i) {
    query.Execute();
    EXPECT_EQ(RowsText(query), "1,two");
    EXPECT_EQ(run("SELECT * FROM Changing"), "1,two");
  }
}

TEST_F(RemoteCursorTest, OnlyASmallResultWaitsInTheServerForTheNextRequest) {
  const auto run = [&](std::string_view text) { (void)RunSql(far.Database(), text); };
  run(NumbersSql("Numbers", 4));
  const int32_t before = engine.CursorCount();
  for (int i = 0; i < 30; ++i) run("SELECT Value FROM Notes");
  EXPECT_EQ(engine.CursorCount(), before + 1);
  run("SELECT n, n, n FROM Numbers");
  EXPECT_EQ(engine.CursorCount(), before);

  // Many that end together don't all wait.
  std::vector<Query> queries;
  for (int i = 0; i < 30; ++i) {
    queries.push_back(Query::RunOnce(far.Database(), "SELECT Value FROM Notes"));
    EXPECT_TRUE(queries.back().Next());
  }
  queries.clear();
  EXPECT_LT(engine.CursorCount(), before + 20);
  ASSERT_EQ(notes->SetToBegin(), kSuccess);
  EXPECT_EQ(engine.CursorCount(), before);
}

TEST_F(RemoteCursorTest, CursorsThatEndWhileTheServerCantBeReachedKeepNoLocksThere) {
  std::optional<Client> first(std::in_place, far.Database(), "Notes");
  std::optional<Client> second(std::in_place, far.Database(), "Notes");
  ASSERT_EQ((*first)->TableLockAcquire(nxltWriteLock), kSuccess);
  front.transport->cut = true;
  first.reset();
  second.reset();
  EXPECT_EQ(notes->SetToBegin(), kCommunicationLost);
  front.transport->cut = false;
  const int32_t before = engine.CursorCount();
  EXPECT_EQ(notes->SetToBegin(), kSuccess);
  EXPECT_EQ(engine.CursorCount(), before - 2);
  EXPECT_EQ(Client(*database, "Notes")->TableLockAcquire(nxltWriteLock), kSuccess);
}

}  // namespace
}  // namespace nx
