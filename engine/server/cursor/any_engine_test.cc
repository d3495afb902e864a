// What cursors do in every engine. Programs that have another engine than the server's run these
// tests a second time: they compile this file too, and name the engine.

#include <gmock/gmock.h>

#include "engine/server/cursor/cursor_testing.h"

namespace nx {
namespace {

using enum ErrorCode;
using enum TnxLockType;
using Numbers = Client::Numbers;

// Leaves the cursor on the record 1, whose note is "stored" now.
int64_t StoreNote(Client& notes) {
  nxCheckErrorCode(notes.Find(1));
  nxCheckErrorCode(notes.SetNote(u"stored").Modify());
  return notes.Blob();
}

bool Exists(Client& notes, int64_t blob) {
  uint32_t length = 0;
  return notes->BlobGetLength(kNote, blob, length, true) == kSuccess;
}

// Reading

TEST_P(CursorOfAnyEngine, ASearchStopsOnTheCrackBeforeWhatItFound) {
  using enum TnxSearchKeyAction;
  ASSERT_EQ(notes.Find(3), kSuccess);
  ASSERT_EQ(notes->RecordDelete({}), kSuccess);
  ASSERT_EQ(notes.Range(2, 6), kSuccess);
  const struct {
    TnxSearchKeyAction action;
    int32_t key;
    ErrorCode result;
    ErrorCode state;
    int32_t met;  // by the next move in the search's direction
  } cases[] = {
      {skaEqualFirst, 4, kSuccess, kNoCurrentRecord, 4},
      {skaEqualFirst, 3, kRecordNotFound, kEndOfTable, -1},
      {skaEqualFirst, 1, kRecordNotFound, kBeginningOfTable, 2},
      {skaEqualLast, 3, kRecordNotFound, kBeginningOfTable, -1},
      {skaGreaterEqual, 3, kSuccess, kNoCurrentRecord, 4},
      {skaGreater, 5, kSuccess, kEndOfTable, -1},
      {skaSmaller, 4, kSuccess, kNoCurrentRecord, 2},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    EXPECT_EQ(notes->SetToKey(c.action, notes.Key(c.key)), c.result);
    EXPECT_EQ(notes.Read(), c.state);
    const ErrorCode moved = c.action < skaEqualLast ? notes.Next() : notes.Prior();
    EXPECT_EQ(moved == kSuccess ? notes.Get() : -1, c.met);
  }
}

TEST_P(CursorOfAnyEngine, EqualKeysComeOneByOne) {
  ASSERT_EQ(notes->SwitchToIndex("byvalue", 0, false), kSuccess);
  for (const bool forward : {true, false}) {
    Numbers ids;
    while (notes->RecordGetForKey(notes.Key(1), notes.record, forward, ids.empty()) == kSuccess)
      ids.push_back(notes.Get());
    EXPECT_EQ(ids, forward ? Numbers({4, 1}) : Numbers({1, 4}));
  }
}

TEST_P(CursorOfAnyEngine, ARefusedLockLeavesTheCursorBeforeTheRecord) {
  for (const int32_t index : {0, -1}) {
    Client holder(*Connect(), "Notes");
    ASSERT_EQ(notes->SwitchToIndex("", index, false), kSuccess);
    ASSERT_EQ(holder->SwitchToIndex("", index, false), kSuccess);
    ASSERT_EQ(holder.Next(nxltWriteLock), kSuccess);
    EXPECT_EQ(notes.Next(nxltWriteLock), kRecordLocked);
    EXPECT_THAT(GetLastConvertedException().message, testing::HasSubstr("tester"));
    EXPECT_EQ(notes->TableLockAcquire(nxltReadLock), kFileLocked);
    ASSERT_EQ(holder->RecordLockRelease(false), kSuccess);
    ASSERT_EQ(notes.Next(nxltWriteLock), kSuccess);
    EXPECT_EQ(notes.Get(), holder.Get());
    TnxLockPresent present{};
    EXPECT_EQ(holder->RecordIsLocked(nxltWriteLock, present), kSuccess);
    EXPECT_EQ(present, TnxLockPresent::lpYesByAnother);
    ASSERT_EQ(notes->RecordLockRelease(true), kSuccess);
  }
}

TEST_P(CursorOfAnyEngine, ShortBuffersAreRefused) {
  const MutableBytes too_short = MutableBytes(notes.record).first(notes.record.size() - 1);
  EXPECT_EQ(notes->RecordGet(nxltNoLock, too_short), kInvalidParameter);
  EXPECT_EQ(notes->RecordInsert(nxltNoLock, {}), kInvalidParameter);
  EXPECT_EQ(notes->RangeSet({notes.Key(5)}, {{too_short}}), kInvalidParameter);
  EXPECT_EQ(notes.All().size(), 6U);
  EXPECT_EQ(notes->SetToKey({}, {too_short.first(2), true}), kInvalidParameter);
}

// Changing

TEST_P(CursorOfAnyEngine, AnInsertDrawsFromTheCounterAndGivesBackWhatItDidNotUse) {
  ASSERT_EQ(database->TransactionStart(false, false), kSuccess);
  ASSERT_EQ(notes.Find(2), kSuccess);
  EXPECT_EQ(notes.New(3).Insert(), kKeyViolation);
  EXPECT_EQ(notes.Get(kSerial), -1);
  EXPECT_EQ(notes.New(7, -1).Insert(), kFieldRequired);
  ASSERT_EQ(notes.Read(), kSuccess);
  EXPECT_EQ(notes.Get(), 2);

  ASSERT_EQ(notes.New(7).Insert(), kSuccess);
  ASSERT_EQ(notes->OptionSet("insert_options_validate", "no"), kSuccess);
  ASSERT_EQ(notes.New(8, -1).Set(kSerial, 17).Insert(), kSuccess);
  ASSERT_EQ(database->TransactionCommit(), kSuccess);
  ASSERT_EQ(notes->SwitchToIndex("", -1, false), kSuccess);
  EXPECT_EQ(notes.All(kSerial), Numbers({1, 2, 3, 4, 5, 6, 7, 17}));
}

TEST_P(CursorOfAnyEngine, WhatStaysLockedHasToStayInView) {
  ASSERT_EQ(notes.Range(2, 5), kSuccess);
  EXPECT_EQ(notes.New(9).Insert(nxltWriteLock), kRecordLockFailed);
  ASSERT_EQ(notes.Find(3), kSuccess);
  EXPECT_EQ(notes.Set(kId, 9).Modify(false), kRecordLockFailed);
  ASSERT_EQ(notes.Modify(), kSuccess);
  EXPECT_EQ(notes.Read(), kRecordDeleted);
  ASSERT_EQ(notes.Next(), kSuccess);
  EXPECT_EQ(notes.Get(), 4);
  EXPECT_EQ(notes->DeleteRecords(), kSuccess);
  ASSERT_EQ(notes->RangeReset(), kSuccess);
  EXPECT_EQ(notes.All(), Numbers({1, 5, 6, 9}));
}

TEST_P(CursorOfAnyEngine, AModifyOverwritesOnlyWhatItsUserHasSeen) {
  Client other(*Connect(), "Notes");
  ASSERT_EQ(notes.Find(2), kSuccess);
  ASSERT_EQ(other.Find(2), kSuccess);
  ASSERT_EQ(other.Set(kValue, 7).Modify(), kSuccess);
  EXPECT_EQ(notes.Set(kValue, 8).Modify(), kRecordChangedByOther);

  // Another record has taken its key.
  ASSERT_EQ(notes.Find(3), kSuccess);
  ASSERT_EQ(other.Find(3), kSuccess);
  ASSERT_EQ(other.Set(kId, 30).Modify(), kSuccess);
  ASSERT_EQ(other.New(3, 9).Insert(), kSuccess);
  EXPECT_EQ(notes.Modify(), kRecordDeleted);
  EXPECT_EQ(notes.All(kValue), Numbers({1, 7, 9, 1, 2, 0, 0}));
}

TEST_P(CursorOfAnyEngine, AReadBehindASaveShowsWhatOthersHaveStoredSince) {
  Client other(*Connect(), "Notes");
  ASSERT_EQ(notes.Find(2), kSuccess);
  ASSERT_EQ(notes.Set(kValue, 7).Modify(), kSuccess);
  ASSERT_EQ(other.Find(2), kSuccess);
  ASSERT_EQ(other.Set(kValue, 8).Modify(), kSuccess);
  ASSERT_EQ(notes.Read(), kSuccess);
  EXPECT_EQ(notes.Get(kValue), 8);
}

TEST_P(CursorOfAnyEngine, ANewRecordInThePlaceOfADeletedOneIsNotTakenForIt) {
  const auto elsewhere = Connect();
  Client other(*elsewhere, "Notes");
  for (const int32_t index : {-1, 0}) {
    for (const bool read_meanwhile : {false, true}) {
      ASSERT_EQ(notes->SwitchToIndex("", index, false), kSuccess);
      ASSERT_EQ(notes->RecNoSet(3, false), kSuccess);
      ASSERT_EQ(notes.Read(), kSuccess);
      ASSERT_EQ(elsewhere->TransactionStart(false, false), kSuccess);
      ASSERT_EQ(other.Find(notes.Get()), kSuccess);
      ASSERT_EQ(other->RecordDelete({}), kSuccess);
      ASSERT_EQ(other.New(notes.Get(), 9).Insert(), kSuccess);
      if (read_meanwhile) {
        ASSERT_EQ(notes.Read(), kSuccess);
      }
      ASSERT_EQ(elsewhere->TransactionCommit(), kSuccess);
      EXPECT_EQ(notes.Modify(), kRecordChangedByOther);
      EXPECT_EQ(notes->RecordDelete({}), kRecordChangedByOther);

      // Once it was read, neither a rollback nor other records that come and go stand in the way.
      ASSERT_EQ(elsewhere->TransactionStart(false, false), kSuccess);
      ASSERT_EQ(other->RecordDelete({}), kSuccess);
      ASSERT_EQ(other.New(50).Insert(), kSuccess);
      ASSERT_EQ(elsewhere->TransactionRollback(), kSuccess);
      ASSERT_EQ(notes.Read(), kSuccess);
      ASSERT_EQ(other.New(50).Insert(), kSuccess);
      ASSERT_EQ(other->RecordDelete({}), kSuccess);
      EXPECT_EQ(notes.Set(kValue, 1).Modify(), kSuccess);
      ASSERT_EQ(notes->RecordDelete({}), kSuccess);
      ASSERT_EQ(notes.Set(kRevision, 0).Insert(), kSuccess);
      EXPECT_EQ(notes.Modify(), kSuccess);
      ASSERT_EQ(notes->RecordDelete({}), kSuccess);
      ASSERT_EQ(notes.Set(kRevision, 0).Insert(), kSuccess);
    }
  }
}

TEST_P(CursorOfAnyEngine, ABookmarkOfADeletedRecordGivesNoRightToTheOneInItsPlace) {
  Client other(*Connect(), "Notes");
  for (const int32_t index : {-1, 0}) {
    ASSERT_EQ(notes->SwitchToIndex("", index, false), kSuccess);
    std::vector<std::byte> bookmark(index < 0 ? kBookmarkHeader
                                              : notes->Description()->BookmarkSize(index));
    const auto leave_and_return = [&] {
      nxCheckErrorCode(notes->SetToEnd());
      nxCheckErrorCode(notes.Prior());
      nxCheckErrorCode(notes->SetToBookmark(bookmark));
    };
    for (int i = 0; i < 2; ++i) ASSERT_EQ(notes.Next(), kSuccess);
    ASSERT_EQ(notes->GetBookmark(bookmark), kSuccess);
    ASSERT_EQ(other.Find(notes.Get()), kSuccess);
    ASSERT_EQ(other->RecordDelete({}), kSuccess);
    ASSERT_EQ(other.New(notes.Get(), 9).Insert(), kSuccess);
    leave_and_return();
    EXPECT_EQ(notes->RecordDelete({}), kRecordChangedByOther);

    // Who has read the new record may change it.
    if (index < 0) {
      ASSERT_EQ(notes.Read(), kSuccess);
    } else {
      TnxMemoryStream batch;
      ASSERT_EQ(notes->SetToBegin(), kSuccess);
      ASSERT_EQ(notes->RecordGetBatch(INT32_MAX, {}, batch, 0, true), kSuccess);
    }
    leave_and_return();
    EXPECT_EQ(notes->RecordDelete({}), kSuccess);
  }
}

// The records of a list's lines lie scattered over the table.
TEST_P(CursorOfAnyEngine, EachLineOfAScreenIsKeptFromTheNewRecordInItsPlace) {
  Client other(*Connect(), "Notes");
  ASSERT_EQ(database->TransactionStart(false, false), kSuccess);
  for (int id = 10; id < 1000; ++id) ASSERT_EQ(notes.New(id, id * 389 % 1000).Insert(), kSuccess);
  ASSERT_EQ(database->TransactionCommit(), kSuccess);
  for (Client* const client : {&notes, &other}) {
    ASSERT_EQ((*client)->SwitchToIndex("ByValue", 0, false), kSuccess);
    ASSERT_EQ(client->Range(0, 100), kSuccess);
  }
  std::vector<std::vector<std::byte>> lines;
  while (notes.Next() == kSuccess) {
    lines.emplace_back(notes->Description()->BookmarkSize(1));
    ASSERT_EQ(notes->GetBookmark(lines.back()), kSuccess);
  }
  while (other.Next() == kSuccess) {
    ASSERT_EQ(other->RecordDelete({}), kSuccess);
    ASSERT_EQ(other.New(other.Get(), other.Get(kValue)).Insert(), kSuccess);
  }
  for (const auto& line : lines) {
    ASSERT_EQ(notes->SetToBookmark(line), kSuccess);
    EXPECT_EQ(notes->RecordDelete({}), kRecordChangedByOther);
  }
}

TEST_P(CursorOfAnyEngine, ARecordReadInABatchIsNotMissingWhatARollbackHasUndone) {
  ASSERT_EQ(database->TransactionStart(false, false), kSuccess);
  ASSERT_EQ(notes.New(7).SetNote(u"undone").Insert(), kSuccess);
  ASSERT_EQ(database->TransactionRollback(), kSuccess);
  Client other(*Connect(), "Notes");
  ASSERT_EQ(other.New(0).SetNote(u"theirs").Insert(), kSuccess);
  TnxMemoryStream batch;
  ASSERT_EQ(notes->SetToBegin(), kSuccess);
  ASSERT_EQ(notes->RecordGetBatch(INT32_MAX, {}, batch, 1, true), kSuccess);
  const auto read = batch.Memory().subspan(record_batch::kEntries + record_batch::kLengthSize);
  std::ranges::copy(read.first(notes.record.size()), notes.record.begin());
  EXPECT_EQ(notes.Set(kValue, 5).Modify(), kSuccess);
}

TEST_P(CursorOfAnyEngine, ARefusedKeyLeavesTheTransactionUsableButAFailedValidationDoesNot) {
  ASSERT_EQ(database->TransactionStart(false, false), kSuccess);
  ASSERT_EQ(notes.Find(2), kSuccess);
  EXPECT_EQ(notes.Set(kId, 3).Set(kValue, 9).Modify(), kKeyViolation);
  EXPECT_EQ(Client(*database, "Notes").All(kValue), Numbers({1, 2, 0, 1, 2, 0}));
  EXPECT_EQ(notes.Set(kId, 20).Modify(), kSuccess);
  EXPECT_EQ(notes.Set(kValue, -1).Modify(), kFieldRequired);
  EXPECT_EQ(database->TransactionCommit(), kTransactionCorrupted);
}

TEST_P(CursorOfAnyEngine, LocksOfOthersKeepChangesOut) {
  Client other(*Connect(), "Notes");
  ASSERT_EQ(other.Next(nxltWriteLock), kSuccess);
  ASSERT_EQ(notes.Find(1), kSuccess);
  EXPECT_EQ(notes.Modify(), kRecordLockFailed);
  EXPECT_EQ(notes->RecordDelete({}), kRecordLocked);
  EXPECT_EQ(notes->DeleteRecords(), kRecordLocked);
  ASSERT_EQ(other.Modify(), kSuccess);

  ASSERT_EQ(other->TableLockAcquire(nxltReadLock), kSuccess);
  EXPECT_EQ(notes.New(7).Insert(), kFileLocked);
  ASSERT_EQ(other->TableLockRelease(nxltReadLock, false), kSuccess);

  // A changed record closes the table until its transaction ends.
  ASSERT_EQ(database->TransactionStart(false, false), kSuccess);
  ASSERT_EQ(notes.Find(2), kSuccess);
  ASSERT_EQ(notes->RecordDelete({}), kSuccess);
  EXPECT_EQ(other.Read(nxltWriteLock), kRecordLocked);
  ASSERT_EQ(database->TransactionCommit(), kSuccess);
  EXPECT_EQ(other.Read(nxltWriteLock), kSuccess);
}

TEST_P(CursorOfAnyEngine, OnlyAConflictNamesASession) {
  const auto named = [] {
    return GetLastConvertedException().message.find("tester") != std::string::npos;
  };
  Client other(*Connect(), "Notes");
  ASSERT_EQ(other.Next(nxltWriteLock), kSuccess);
  ASSERT_EQ(notes.Range(1, 2), kSuccess);
  ASSERT_EQ(notes.Next(), kSuccess);
  EXPECT_EQ(notes.Modify(), kRecordLockFailed);
  EXPECT_TRUE(named());
  EXPECT_EQ(notes.New(9).Insert(nxltWriteLock), kRecordLockFailed);
  EXPECT_FALSE(named());
  EXPECT_EQ(notes->TableLockAcquire(nxltReadLock), kFileLocked);
  EXPECT_TRUE(named());
  EXPECT_EQ(notes->TableLockAcquire(nxltNoLock), kFileLocked);
  EXPECT_FALSE(named());
}

TEST_P(CursorOfAnyEngine, ReadersAndSnapshotsChangeNothing) {
  Client reader(OpenCursor(*database, "Notes", TnxShareMode::smShared, TnxOpenMode::omReadOnly));
  EXPECT_EQ(reader.New(7).Insert(), kTableReadOnly);
  EXPECT_EQ(reader->AutoIncSet(1), kTableReadOnly);
  std::shared_ptr<TnxAbstractCursor> duplicate;
  ASSERT_EQ(reader->Duplicate(TnxOpenMode::omReadWrite, duplicate), kSuccess);
  EXPECT_EQ(duplicate->DeleteRecords(), kTableReadOnly);
  ASSERT_EQ(database->TransactionStart(false, true), kSuccess);
  EXPECT_EQ(notes.New(7).Insert(), kTableReadOnly);
}

TEST_P(CursorOfAnyEngine, NamedStreamsKeepClientsFromTheEnginesOwn) {
  const std::byte content[3]{};
  EXPECT_EQ(notes->TableStreamWrite("$TableName", content), kInvalidName);
  EXPECT_EQ(notes->TableStreamDelete("dict"), kInvalidName);
  ASSERT_EQ(notes->TableStreamWrite("Mine", content), kSuccess);
  TnxStrings names;
  ASSERT_EQ(notes->TableStreamGetList(names), kSuccess);
  EXPECT_EQ(names, TnxStrings({"Mine", "DICT"}));
  TnxMemoryStream read;
  ASSERT_EQ(notes->TableStreamRead("mine", read), kSuccess);
  EXPECT_EQ(read.Size(), 3);
}

// BLOBs

TEST_P(CursorOfAnyEngine, ADeletionWaitsForItsRecord) {
  const int64_t blob = StoreNote(notes);
  notes.SetNote(u"");
  EXPECT_EQ(notes->BlobDelete(kNote, blob), kGeneralBlobError);
  EXPECT_EQ(NoteSeenByOthers(), u"stored");
  ASSERT_EQ(notes.SetNote(u"another").Modify(), kSuccess);
  EXPECT_EQ(NoteSeenByOthers(), u"another");
  EXPECT_FALSE(Exists(notes, blob));
  ASSERT_EQ(notes->RecordDelete({}), kSuccess);
  EXPECT_FALSE(Exists(notes, notes.Blob()));
}

TEST_P(CursorOfAnyEngine, AnEmptyBlobIsStoredAsNull) {
  const int64_t blob = StoreNote(notes);
  ASSERT_EQ(notes->BlobTruncate(kNote, blob, 0), kSuccess);
  EXPECT_EQ(notes.Set(kId, 2).Modify(), kKeyViolation);
  ASSERT_EQ(notes.Set(kId, 1).Modify(), kSuccess);
  EXPECT_TRUE(notes.Slot(kNote).IsNull(notes.record.data()));
  EXPECT_FALSE(Exists(notes, blob));

  notes.New(7).SetNote(u"x");
  ASSERT_EQ(notes->BlobTruncate(kNote, notes.Blob(), 0), kSuccess);
  ASSERT_EQ(notes.Insert(), kSuccess);
  EXPECT_TRUE(notes.Slot(kNote).IsNull(notes.record.data()));
}

TEST_P(CursorOfAnyEngine, ARollbackPutsTheEditBack) {
  StoreNote(notes);
  notes.SetNote(u"first");
  ASSERT_EQ(database->TransactionStart(false, false), kSuccess);
  ASSERT_EQ(notes.SetNote(u"second").Modify(), kSuccess);
  ASSERT_EQ(database->TransactionRollback(), kSuccess);
  ASSERT_EQ(notes.Read(), kSuccess);
  EXPECT_EQ(notes.Note(), u"first");

  EXPECT_EQ(notes.Set(kId, 2).Modify(), kKeyViolation);
  ASSERT_EQ(notes.Set(kId, 1).Modify(), kSuccess);
  EXPECT_EQ(NoteSeenByOthers(), u"first");
}

TEST_P(CursorOfAnyEngine, AnEditIsGivenUpWhileAnotherSessionHasTheTable) {
  const int64_t blob = StoreNote(notes);
  const auto others_database = Connect();
  Client other(*others_database, "Notes");
  for (const char16_t* const draft : {u"a draft", u""}) {
    notes.SetNote(draft);
    ASSERT_EQ(others_database->TransactionStart(false, false), kSuccess);
    ASSERT_EQ(other.Find(2), kSuccess);
    ASSERT_EQ(other.Set(kValue, 8).Modify(), kSuccess);
    EXPECT_EQ(notes->BlobFree(kNote, blob), kSuccess);
    ASSERT_EQ(others_database->TransactionCommit(), kSuccess);
    ASSERT_EQ(notes.Read(), kSuccess);
    ASSERT_EQ(notes.Set(kValue, 9).Modify(), kSuccess);
    EXPECT_EQ(NoteSeenByOthers(), u"stored");
  }
}

TEST_P(CursorOfAnyEngine, ARecordThatIsReadAgainHasItsDeletedBlobBack) {
  const int64_t blob = StoreNote(notes);
  notes.SetNote(u"");
  ASSERT_EQ(notes.Read(), kSuccess);
  EXPECT_EQ(notes.Note(), u"stored");
  ASSERT_EQ(notes.Set(kValue, 9).Modify(), kSuccess);
  EXPECT_EQ(NoteSeenByOthers(), u"stored");
  EXPECT_EQ(notes->BlobDelete(kNote, blob), kSuccess);
}

}  // namespace
}  // namespace nx
