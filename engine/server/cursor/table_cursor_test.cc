#include <gmock/gmock.h>

#include <set>
#include <thread>

#include "engine/server/cursor/batch_reader.h"
#include "engine/server/cursor/cursor_testing.h"

namespace nx {
namespace {

using enum ErrorCode;
using enum TnxLockType;
using Numbers = Client::Numbers;

class Reading : public CursorTest {
 protected:
  static Numbers Walked(TnxServerTableCursor& cursor, bool forward) {
    Numbers ids;
    cursor.stcWalk(forward, [&](RecordBatch& batch) {
      for (const std::byte* record : batch.Records()) ids.push_back(Load<int32_t>(record));
      return true;
    });
    return ids;
  }

  // In two calls, of which the first one has room for `first` records.
  static Numbers Batches(Client& client, int32_t first, TnxRecordGetBatchExOptions options) {
    Numbers ids;
    EXPECT_EQ(client->SetToBegin(), kSuccess);
    for (const int32_t most : {first, 0}) {
      TnxMemoryStream batch;
      EXPECT_EQ(client->RecordGetBatch(INT32_MAX, options, batch, most, true), kSuccess);
      const Bytes bytes = batch.Memory();
      EXPECT_EQ(Load<ErrorCode>(bytes), most == 0 ? kEndOfTable : kSuccess);
      size_t entry = 8;
      for (auto n = Load<uint32_t>(bytes, 4); n > 0; --n, entry += 4 + Load<uint32_t>(bytes, entry))
        ids.push_back(Load<int32_t>(bytes, entry + 4));
      EXPECT_EQ(ids.size() == static_cast<size_t>(first),
                most != 0 || Load<uint32_t>(bytes, 4) == 0);
    }
    return ids;
  }

  static void ExpectToSee(Client& client, const Numbers& ids) {
    const Numbers reversed(ids.rbegin(), ids.rend());
    const auto count = static_cast<uint32_t>(ids.size());
    EXPECT_EQ(client.All(), ids);
    EXPECT_EQ(client.All(kId, false), reversed);
    EXPECT_EQ(Walked(client.Inside(), true), ids);
    EXPECT_EQ(Walked(client.Inside(), false), reversed);
    EXPECT_EQ(Batches(client, static_cast<int32_t>(count + 1) / 2, {}), ids);
    EXPECT_EQ(Batches(client, 1, {.gboBookmarks = true}), ids);
    uint32_t number = 0;
    EXPECT_EQ(client->GetRecordCount(number, false), kSuccess);
    EXPECT_EQ(number, count);
    for (uint32_t i = 1; i <= count; ++i) {
      ASSERT_EQ(client->RecNoSet(i, false), kSuccess);
      EXPECT_EQ(client.Read(), kSuccess);
      EXPECT_EQ(client.Get(), ids[i - 1]);
      EXPECT_EQ(client->RecNoGet(number, true), kSuccess);
      EXPECT_EQ(number, count + 1 - i);
    }
    EXPECT_EQ(client->RecNoSet(count + 1, false), kEndOfTable);
  }
};

TEST_F(Reading, EveryWayThroughAViewMeetsTheSameRecords) {
  const struct {
    int32_t index;
    std::optional<std::pair<int32_t, int32_t>> range;
    std::optional<int32_t> value;
    Numbers ids;
  } views[] = {
      {0, {}, {}, {1, 2, 3, 4, 5, 6}},
      {0, {{2, 5}}, {}, {2, 3, 4}},
      {0, {{2, 7}}, 2, {2, 5}},
      {1, {}, {}, {6, 3, 4, 1, 2, 5}},
      {1, {{1, 2}}, {}, {4, 1}},
      {-1, {}, {}, {4, 1, 6, 3, 2, 5}},
      {-1, {}, 0, {6, 3}},
  };
  for (const auto& view : views) {
    SCOPED_TRACE(&view - views);
    Client client(*database, "Notes");
    ASSERT_EQ(client->SwitchToIndex("", view.index, false), kSuccess);
    if (view.range) {
      ASSERT_EQ(client.Range(view.range->first, view.range->second), kSuccess);
    }
    if (view.value) client.OnlyValue(*view.value);
    ExpectToSee(client, view.ids);

    std::shared_ptr<TnxAbstractCursor> duplicate;
    ASSERT_EQ(client->Duplicate(TnxOpenMode::omReadOnly, duplicate), kSuccess);
    EXPECT_EQ(Client(duplicate).All(), view.ids);
  }
}

TEST_F(Reading, ALightResultIsReadLikeATable) {
  Client result(TnxServerTableCursor::CreateResultSet(*database, DescribeNotes(false), 0));
  Numbers ids;
  for (int32_t id = 0; id < 90; ++id) {
    std::ranges::copy(result.New(id, id % 30).record, result.Inside().LightRows()->Append());
    ids.push_back(id);
  }
  ExpectToSee(result, ids);
  result.OnlyValue(7);
  ExpectToSee(result, {7, 37, 67});
  EXPECT_EQ(result->RecNoSet(0, false), kEndOfTable);
  EXPECT_EQ(result->RecNoSet(4, true), kEndOfTable);
  EXPECT_NE(result.Inside().LightRows(), nullptr);
}

TEST_F(Reading, AWalkOfOneRowOrOfSeveralSeesNoCommitThatComesMeanwhile) {
  BuildPairs(*database, "Pairs");
  Client reader(*database, "Pairs");
  Client writer(*Connect(), "Pairs");
  for (const int32_t below : {2, 4}) {
    writer.Fill({1, 2, 3});
    ASSERT_EQ(reader->SwitchToIndex("ById", 0, false), kSuccess);
    ASSERT_EQ(reader.Range(1, below), kSuccess);
    int32_t sum = 0;
    reader.Inside().stcWalk(true, [&](RecordBatch& batch) {
      EXPECT_EQ(writer->DeleteRecords(), kSuccess);
      for (const std::byte* record : batch.Records()) sum += Load<int32_t>(record);
      return true;
    });
    EXPECT_EQ(sum, below == 2 ? 1 : 6);
  }
}

TEST_F(Reading, APositionGoesToBookmarksOtherIndicesAndOtherCursors) {
  ASSERT_EQ(notes.Find(3), kSuccess);
  std::vector<std::byte> bookmark(notes.Inside().sbcGetBookmarkSize());
  ASSERT_EQ(notes->GetBookmark(bookmark), kSuccess);
  EXPECT_EQ(notes->SwitchToIndex("Missing", 0, true), kIndexDoesNotExist);
  ASSERT_EQ(notes->SwitchToIndex("ByValue", 0, true), kSuccess);
  EXPECT_EQ(notes->SetToBookmark(bookmark), kBookmarkMismatch);
  ASSERT_EQ(notes.Next(), kSuccess);
  EXPECT_EQ(notes.Get(), 4);

  Client other(*database, "Notes");
  ASSERT_EQ(other->SetToCursor(*notes), kSuccess);
  ASSERT_EQ(other.Next(), kSuccess);
  EXPECT_EQ(other.Get(), 5);
  ASSERT_EQ(other.Range(4, 9), kSuccess);
  ASSERT_EQ(other->SetToBookmark(bookmark), kSuccess);
  EXPECT_EQ(other.Read(), kBeginningOfTable);

  BuildNotes(*database, "More");
  EXPECT_EQ(Client(*database, "More")->SetToCursor(*notes), kCursorOfOtherTable);
  EXPECT_EQ(Client(*Connect(), "Notes")->SetToCursor(*notes), kDifferentSessions);
}

TEST_F(Reading, FiltersComeAndGoByTheirIds) {
  EXPECT_EQ(notes->FilterRemove(0), kSuccess);
  EXPECT_EQ(notes->FilterActivate(5), kInvalidFilterHandle);
  const TnxFilterID ones = notes.OnlyValue(1);
  notes.OnlyValue(2);
  EXPECT_EQ(notes.All(), Numbers());
  ASSERT_EQ(notes->FilterRemove(ones), kSuccess);
  EXPECT_EQ(notes.All(), Numbers({2, 5}));

  const FieldSlot id = notes.Inside().IndexPath().IndexEngine()->KeyEngine().SlotAt(0);
  const TnxCallbackFilterDescriptor odd(
      [&](const std::byte* key) { return Load<int32_t>(key + id.offset) % 2 == 1; });
  ASSERT_EQ(notes->SetToFilter(nullptr, &odd, true), kSuccess);
  EXPECT_EQ(notes.Read(), kSuccess);
  EXPECT_EQ(notes.Get(), 5);

  ASSERT_EQ(notes->FilterRemove(0), kSuccess);
  TnxKeyFilterID key_filter = 0;
  ASSERT_EQ(notes->KeyFilterAddCustom(odd, key_filter), kSuccess);
  ASSERT_EQ(notes->KeyFilterActivate(key_filter), kSuccess);
  ASSERT_EQ(notes.Range(2, 9), kSuccess);
  ExpectToSee(notes, {3, 5});
  uint32_t count = 0;
  for (const auto& [option, expected] : {std::pair(TnxRecordCountOption::rcoTotalKeyCount, 6U),
                                         std::pair(TnxRecordCountOption::rcoRangedKeyCount, 5U)}) {
    EXPECT_EQ(notes->GetRecordCountEx(option, count, false), kSuccess);
    EXPECT_EQ(count, expected);
  }
  ASSERT_EQ(notes->SwitchToIndex("ByValue", 0, false), kSuccess);
  EXPECT_EQ(notes.All().size(), 6U);
}

TEST_F(Reading, AFilterThatFindsNothingInItsTimeSaysSo) {
  TnxFilterID id = 0;
  const auto slow = [](const std::byte*) {
    std::this_thread::sleep_for(std::chrono::milliseconds(3));
    return false;
  };
  ASSERT_EQ(notes->FilterAddCallback(slow, id), kSuccess);
  ASSERT_EQ(notes->FilterActivate(id), kSuccess);
  ASSERT_EQ(notes->FilterSetTimeout(1), kSuccess);
  ASSERT_EQ(notes->SetToBegin(), kSuccess);
  TnxMemoryStream batch;
  EXPECT_EQ(notes->RecordGetBatch(1000, {}, batch, 0, true), kFilterTimeout);
  EXPECT_EQ(notes->DeleteRecords(), kSuccess);  // which takes the time it needs
}

// A client goes on after a filter's time-out, so a cancel must not look like one.
TEST_F(Reading, ACancelIsNoTimeOutOfTheFilter) {
  TnxFilterID id = 0;
  const auto cancel = [&](const std::byte*) { return notes->Lock().Failed(false, false), false; };
  ASSERT_EQ(notes->FilterAddCallback(cancel, id), kSuccess);
  ASSERT_EQ(notes->FilterActivate(id), kSuccess);
  ASSERT_EQ(notes->SetToBegin(), kSuccess);
  EXPECT_EQ(notes.Next(), kTimeout);
}

TEST_F(Reading, ABatchThatRunsOutOfTimeIsContinuedByTheNext) {
  for (const auto& [index, third] : {std::pair(0, 3), std::pair(-1, 6)}) {
    ASSERT_EQ(notes->SwitchToIndex("", index, false), kSuccess);
    ASSERT_EQ(notes.Next(), kSuccess);
    TnxMemoryStream batch;
    const std::atomic<bool> cancel = true;
    ExchangeThreadCancelFlag(&cancel);
    EXPECT_EQ(BatchReader(notes.Inside(), {}, true, batch).Read(INT32_MAX, 0), kSuccess);
    ExchangeThreadCancelFlag(nullptr);
    EXPECT_EQ(Load<ErrorCode>(batch.Memory()), kTimeout);
    ASSERT_EQ(Load<uint32_t>(batch.Memory(), record_batch::kCount), 1U);
    ASSERT_EQ(notes.Next(), kSuccess);
    EXPECT_EQ(notes.Get(), third);
  }
}

TEST_F(Reading, ADuplicateIsNeverOneOfAnotherTableWithTheSameName) {
  ASSERT_EQ(database->TableBuild(true, "Notes", "", *DescribeNotes(), TnxTableScope::tsTempDatabase,
                                 false),
            kSuccess);
  std::shared_ptr<TnxAbstractCursor> duplicate;
  EXPECT_EQ(notes->Duplicate(TnxOpenMode::omReadWrite, duplicate), kCursorOfOtherTable);
}

TEST_F(Reading, ACursorKeepsItsPlaceWhileOtherIndicesComeAndGo) {
  ASSERT_EQ(notes->SwitchToIndex("ByValue", 0, false), kSuccess);
  ASSERT_EQ(notes.Next(), kSuccess);
  ASSERT_EQ(database->TransactionStart(false, false), kSuccess);
  const auto index =
      TnxIndexDescriptor::CreateStandalone(0, "BySerial", 0, TnxCompKeyDescriptor::kClass);
  dynamic_cast<TnxCompKeyDescriptor&>(index->KeyDescriptor()).Add(kSerial).kfdAscend = false;
  notes.Inside().stcAddIndex(*index, false);
  EXPECT_EQ(CodeOf([&] { notes.Inside().stcAddIndex(*index, false); }), kIndexExists);
  ASSERT_EQ(notes.Next(), kSuccess);
  EXPECT_EQ(notes.Get(), 3);
  ASSERT_EQ(notes->SwitchToIndex("BySerial", 0, false), kSuccess);
  EXPECT_EQ(notes.All(), Numbers({5, 2, 3, 6, 1, 4}));

  ASSERT_EQ(database->TransactionRollback(), kSuccess);
  ASSERT_EQ(notes.Next(), kSuccess);
  EXPECT_EQ(notes.Get(), 4);
  notes.Inside().stcDropIndex("ById", -1);
  EXPECT_EQ(notes.All(), Numbers({6, 3, 4, 1, 2, 5}));
}

// Without an index nothing but the stored records tells where the cursor was.
TEST_F(Reading, ACursorMovesOnFromARecordWhoseBlockWasRolledBack) {
  BuildNotes(*database, "Empty");
  for (const bool forward : {true, false}) {
    Client client(*database, "Empty");
    ASSERT_EQ(client->SwitchToIndex("", -1, false), kSuccess);
    ASSERT_EQ(database->TransactionStart(false, false), kSuccess);
    ASSERT_EQ(client.New(1).Insert(), kSuccess);
    ASSERT_EQ(database->TransactionRollback(), kSuccess);
    EXPECT_EQ(client.Read(), kRecordDeleted);
    EXPECT_EQ(forward ? client.Next() : client.Prior(), EndOfTable(forward));
  }
}

TEST_F(Reading, ACursorMovesOnFromARecordWhoseBlockServesOthersNow) {
  ASSERT_EQ(notes->SwitchToIndex("", -1, false), kSuccess);
  ASSERT_EQ(database->TransactionStart(false, false), kSuccess);
  for (int32_t id = 100; id < 500; ++id) ASSERT_EQ(notes.New(id).Insert(), kSuccess);
  ASSERT_EQ(database->TransactionRollback(), kSuccess);
  Client other(*database, "Notes");
  for (int32_t id = 7; id < 12; ++id)
    ASSERT_EQ(other.New(id).SetNote(std::u16string(9000, u'm')).Insert(), kSuccess);

  EXPECT_EQ(notes.Read(), kRecordDeleted);
  EXPECT_EQ(notes.Next(), kEndOfTable);
  EXPECT_EQ(notes.Prior(), kSuccess);
}

// A function of an SQL filter can try it.
TEST_F(Reading, NobodyEndsTheTransactionUnderAnOperation) {
  std::set<ErrorCode> answers;
  const auto end_transaction = [&](const std::byte*) {
    answers.insert(database->TransactionCommit());
    answers.insert(database->TransactionRollback());
    EXPECT_EQ(database->TransactionStart(false, false), kSuccess);
    EXPECT_EQ(database->TransactionCommit(), kSuccess);
    return true;
  };
  TnxFilterID id = 0;
  ASSERT_EQ(notes->FilterAddCallback(end_transaction, id), kSuccess);
  ASSERT_EQ(notes->FilterActivate(id), kSuccess);
  ASSERT_EQ(database->TransactionStart(false, false), kSuccess);
  ExpectToSee(notes, {1, 2, 3, 4, 5, 6});
  ASSERT_EQ(notes.Find(3), kSuccess);
  EXPECT_EQ(notes.Set(kValue, 7).Modify(), kSuccess);
  EXPECT_EQ(notes->RecordDelete({}), kSuccess);
  EXPECT_EQ(answers, std::set{kSystemReentered});
  EXPECT_EQ(database->TransactionCommit(), kSuccess);
}

}  // namespace
}  // namespace nx
