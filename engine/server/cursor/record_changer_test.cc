#include "engine/interface/engine_extender.h"
#include "engine/server/cursor/cursor_testing.h"
#include "engine/server/cursor/table_change.h"

namespace nx {
namespace {

using enum ErrorCode;
using enum TnxLockType;
using Numbers = Client::Numbers;

class Changing : public CursorTest {
 protected:
  // Of new records, in the form that an insert takes.
  TnxMemoryStream Batch(const Numbers& ids, std::u16string_view note = {}) {
    const Bytes content = std::as_bytes(std::span(note));
    TnxMemoryStream batch;
    const auto write = [&](size_t number) {
      const auto word = static_cast<uint32_t>(number);
      batch.Write(std::as_bytes(std::span(&word, 1)));
    };
    write(0);
    write(ids.size());
    const FieldSlot slot = notes.Slot(kNote);
    for (const int32_t id : ids) {
      std::vector<std::byte>& record = notes.New(id).record;
      write(record.size() + 4 + content.size());
      slot.SetNull(record.data(), false);
      Store<uint64_t>(record, slot.offset, batch.Memory().size() + record.size());
      batch.Write(record);
      write(content.size());
      batch.Write(content);
    }
    return batch;
  }
};

// As another engine would have left it.
void StoreDescription(TnxAbstractDatabase& database, std::string_view table, Bytes description) {
  const Client client(database, table);
  nxCheckErrorCode(TableChange::Run(client.Inside(), [&](TnxServerTransaction& transaction) {
    const BlockScope scope;
    client.Inside().Use().Root().StreamEngine().WriteNamedStream(transaction, "DICT", description);
    return kSuccess;
  }));
}

TEST_F(Changing, AnOutdatedTableHasToBePackedFirst) {
  // Version 1 is version 2 without the small number that stands before the last section.
  TnxMemoryStream second;
  notes->FileDescription()->WriteToStream(second, 10000);
  std::string first(reinterpret_cast<const char*>(second.Memory().data()), second.Memory().size());
  constexpr size_t kVersion = 10;
  ASSERT_EQ(std::exchange(first[kVersion], 1), 2);
  first.erase(first.rfind("CustomDescriptor") - 4, 2);

  // The old forms store no IDs, so the table is built with those that reading gives out.
  TnxDataDictionary as_read;
  second.Seek(0, TnxStream::Origin::kStart);
  as_read.ReadFromStream(second, "Old");
  ASSERT_EQ(database->TableBuild(false, "Old", "", as_read, TnxTableScope::tsPersistent, false),
            kSuccess);
  Client(*database, "Old").Fill({1});
  StoreDescription(*database, "Old", std::as_bytes(std::span(first)));
  Restart();

  Client old(*database, "Old");
  EXPECT_EQ(old.All(), Numbers({1}));
  EXPECT_EQ(old->AutoIncSet(1), kHigherTableLevelRequired);
  EXPECT_EQ(old.New(7).Insert(), kHigherTableLevelRequired);
  EXPECT_EQ(GetLastConvertedException().message,
            "Table format outdated. Table must be packed to enable write access");
  EXPECT_EQ(CodeOf([&] { old.Inside().stcDropIndex("Missing", 0); }), kHigherTableLevelRequired);
}

TEST_F(Changing, AnIndexThatOtherRulesHaveSortedIsNeitherSearchedNorChanged) {
  const auto described = DescribeNotes();
  described->FieldsDescriptor().AddField("Name", "", {TnxFieldType::nxtNullString, 10});
  described->AddLocaleDescriptor();
  TnxIndexDescriptor& by_name =
      described->IndicesDescriptor()->AddIndex("ByName", 0, TnxIndexDups::idAll, "");
  dynamic_cast<TnxCompKeyDescriptor&>(by_name.KeyDescriptor()).Add(kNote + 1);
  ASSERT_EQ(
      database->TableBuild(false, "Named", "", *described, TnxTableScope::tsPersistent, false),
      kSuccess);
  Client(*database, "Named").Fill({2, 1});
  ASSERT_EQ(database->TableGetDictionary("Named", "", *described), kSuccess);
  described->LocaleDescriptor()->SetLocale(0x0407);  // German, while the recorded rules are Czech
  TnxMemoryStream stream;
  described->WriteToStream(stream, nxEngineVersion);
  StoreDescription(*database, "Named", stream.Memory());
  Restart();

  Client named(*database, "Named");
  EXPECT_EQ(named->SwitchToIndex("ByName", 0, false), kHigherTableLevelRequired);
  EXPECT_EQ(named.All(), Numbers({1, 2}));
  EXPECT_EQ(named.New(7).Insert(), kHigherTableLevelRequired);
  EXPECT_TRUE(
      GetLastConvertedException().message.ends_with("must be packed to enable write access"));
}

TEST_F(Changing, ANewPasswordHoldsOnceItIsCommitted) {
  const auto secret = DescribeNotes();
  secret->EncryptionEngine = "nx1xDefault";
  ASSERT_EQ(
      database->TableBuild(false, "Secret", "old", *secret, TnxTableScope::tsPersistent, false),
      kSuccess);
  std::shared_ptr<TnxAbstractCursor> cursor;
  const auto open = [&](std::string_view password) {
    return database->CursorOpen(cursor, "Secret", password, TnxOpenMode::omReadWrite,
                                TnxShareMode::smShared, 0, false);
  };
  ASSERT_EQ(open("old"), kSuccess);
  ASSERT_EQ(cursor->ChangePassword("new"), kSuccess);
  ASSERT_EQ(database->TransactionStart(false, false), kSuccess);
  ASSERT_EQ(cursor->ChangePassword("never"), kSuccess);
  ASSERT_EQ(database->TransactionRollback(), kSuccess);
  Client(cursor).Fill({1});
  for (int round = 0; round < 2; ++round, Restart()) {
    EXPECT_EQ(open("old"), kInvalidPassword);
    EXPECT_EQ(open("never"), kInvalidPassword);
    ASSERT_EQ(open("new"), kSuccess);
    EXPECT_EQ(Client(cursor).All(), Numbers({1}));
  }
}

TEST_F(Changing, AnExtenderThatRefusesAfterwardsCostsTheLevel) {
  struct Refuser : TnxBaseEngineExtender {
    explicit Refuser(TnxAbstractCursor& cursor)
        : TnxBaseEngineExtender(nullptr, cursor, ActionSet(TnxEngineAction::eaRecordDelete)) {}
    ErrorCode Notify(TnxEngineAction, bool before, std::span<const std::any> arguments) override {
      const auto id = Load<int32_t>(std::any_cast<const std::byte*>(arguments[0]));
      return before == (id == 1) ? kInsufficientTableRights : kSuccess;
    }
  };
  notes->AttachExtender(std::make_shared<Refuser>(*notes));
  for (const bool nested : {false, true}) {
    if (nested) notes->RequestNestedTransactions();
    for (const int32_t id : {1, 2}) {
      ASSERT_EQ(database->TransactionStart(false, false), kSuccess);
      ASSERT_EQ(notes.Find(id), kSuccess);
      EXPECT_EQ(notes->RecordDelete({}), kInsufficientTableRights);
      EXPECT_EQ(notes.Read(), id == 2 && !nested ? kTransactionCorrupted : kSuccess);
      ASSERT_EQ(database->TransactionRollback(), kSuccess);
    }
  }
}

TEST_F(Changing, ADeleteByNumberTellsAGoneRecordFromARefusal) {
  struct Refuser : TnxBaseEngineExtender {
    explicit Refuser(TnxAbstractCursor& cursor)
        : TnxBaseEngineExtender(nullptr, cursor, ActionSet(TnxEngineAction::eaRecordDelete)) {}
    ErrorCode Notify(TnxEngineAction, bool, std::span<const std::any>) override {
      return kRecordDeleted;
    }
  };
  ASSERT_EQ(notes.Find(2), kSuccess);
  const RefNr ref = notes.Inside().IndexPath().RefNr();
  const auto remove = [&] {
    bool removed = false;
    notes.Inside().stcWithoutIndex([&] { removed = notes.Inside().stcRecordDeleteByRef(ref); });
    return removed;
  };
  const auto refuser = std::make_shared<Refuser>(*notes);
  notes->AttachExtender(refuser);
  EXPECT_EQ(CodeOf(remove), kRecordDeleted);
  notes->DetachExtender(*refuser);
  EXPECT_TRUE(remove());
  EXPECT_FALSE(remove());
  EXPECT_EQ(notes.All(), Numbers({1, 3, 4, 5, 6}));
}

TEST_F(Changing, TheLastRecordOfABatchCountsAsSeen) {
  Client other(*Connect(), "Notes");
  for (const int32_t last : {1, 3}) {
    TnxMemoryStream batch;
    ASSERT_EQ(notes->SetToBegin(), kSuccess);
    ASSERT_EQ(notes->RecordGetBatch(INT32_MAX, {}, batch, last, true), kSuccess);
    ASSERT_EQ(other.Find(last), kSuccess);
    ASSERT_EQ(other->RecordDelete({}), kSuccess);
    ASSERT_EQ(other.New(last).Insert(), kSuccess);
    EXPECT_EQ(notes->RecordDelete({}), kRecordChangedByOther);
  }
}

TEST_F(Changing, ABatchIsInsertedWholeOrNotAtAll) {
  TnxMemoryStream refused = Batch({7, 8, 1, 9});
  EXPECT_EQ(notes->RecordInsertBatch(refused), kKeyViolation);
  TnxMemoryStream batch = Batch({7, 8}, u"text");
  ASSERT_EQ(notes->RecordInsertBatch(batch), kSuccess);
  EXPECT_EQ(notes.All(kSerial), Numbers({2, 5, 4, 1, 6, 3, 7, 8}));
  EXPECT_EQ(notes.Note(), u"text");

  // Read back, the last one is what was sent, but for its counter and revision.
  ASSERT_EQ(notes->RecordGetBatch(INT32_MAX, {.gboBlobs = true}, batch, 1, false), kSuccess);
  TnxMemoryStream expected = Batch({8}, u"text");
  std::ranges::copy(notes.Set(kSerial, 8).Set(kRevision, 0).record, &expected.Memory()[12]);
  EXPECT_TRUE(std::ranges::equal(batch.Memory(), expected.Memory()));
}

TEST_F(Changing, ABatchThatLiesChangesNothing) {
  ASSERT_EQ(database->TransactionStart(false, false), kSuccess);
  const size_t length = notes.record.size();
  const size_t second = 8 + 4 + length + 4 + 2;
  const size_t offset = second + 4 + notes.Slot(kNote).offset;
  const std::pair<size_t, size_t> lies[] = {
      {4, 3},           {4, UINT32_MAX},      {second, length - 1},    {second, UINT32_MAX},
      {offset, second}, {offset, UINT32_MAX}, {second + 4 + length, 3}};
  for (const auto& [place, number] : lies) {
    TnxMemoryStream batch = Batch({7, 8}, u"a");
    Store<uint32_t>(batch.Memory(), place, static_cast<uint32_t>(number));
    EXPECT_EQ(notes->RecordInsertBatch(batch), kInvalidParameter) << place;
  }
  EXPECT_EQ(notes.All().size(), 6U);
}

TEST_F(Changing, ACopyTakesWhatTheSourceSees) {
  using enum TnxBlobCopyMode;
  ASSERT_EQ(notes.Find(3), kSuccess);
  ASSERT_EQ(notes.SetNote(u"three").Modify(), kSuccess);
  ASSERT_EQ(notes.Range(2, 5), kSuccess);
  BuildNotes(*database, "Copy");
  Client copy(*database, "Copy");
  for (const TnxBlobCopyMode mode : {nxbcmNoCopy, nxbcmCopyFull, nxbcmCreateLink}) {
    ASSERT_EQ(copy->DeleteRecords(), kSuccess);
    ASSERT_EQ(notes->CopyRecords(*copy, mode, 1), kSuccess);
    EXPECT_EQ(copy.All(kSerial), Numbers({5, 4, 1}));
    ASSERT_EQ(copy.Find(3), kSuccess);
    EXPECT_EQ(copy.Note(), mode == nxbcmNoCopy ? u"" : u"three");
  }
  EXPECT_EQ(copy.Inside().Blobs().sbcBlobIsLink(copy.Blob())->table_name, "Notes");
  EXPECT_EQ(copy.Inside().sbcAutoIncGet(), 5U);
  // A link can't lead into another folder.
  const auto archive = OpenDatabase(*session, "/other/");
  BuildNotes(*archive, "Notes");
  Client archived(*archive, "Notes");
  ASSERT_EQ(notes->CopyRecords(*archived, nxbcmCreateLink, 0), kSuccess);
  ASSERT_EQ(archived.Find(3), kSuccess);
  EXPECT_EQ(archived.Note(), u"three");

  // The second record is refused: the first one stays only where it was committed.
  ASSERT_EQ(notes->RangeReset(), kSuccess);
  for (const int32_t max_blocks : {0, 1}) {
    EXPECT_EQ(notes->CopyRecords(*copy, nxbcmNoCopy, max_blocks), kKeyViolation);
    EXPECT_EQ(copy.Find(1), max_blocks == 0 ? kRecordNotFound : kSuccess);
  }
  BuildPairs(*database, "Pairs");
  EXPECT_EQ(notes->CopyRecords(*Client(*database, "Pairs"), {}, 0), kIncompatibleDictionaries);
  EXPECT_EQ(notes->CopyRecords(*Client(*database, "Notes"), {}, 0), kSameTable);
  EXPECT_EQ(notes->CopyRecords(*Client(*Connect(), "Copy"), {}, 0), kDifferentSessions);
}

}  // namespace
}  // namespace nx
