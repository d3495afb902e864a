#include <functional>
#include <utility>

#include "engine/base/text.h"
#include "engine/server/cursor/cursor_testing.h"
#include "engine/server/session/known_folders.h"

namespace nx {
namespace {

using enum ErrorCode;

// The cursor stands on a record whose note is "stored".
class EditingBlobs : public CursorTest {
 protected:
  EditingBlobs() {
    nxCheckErrorCode(notes.Find(1));
    nxCheckErrorCode(notes.SetNote(u"stored").Modify());
    blob = notes.Blob();
  }

  std::u16string SeenByOthers() {
    Client other(*Connect(), "Notes");
    nxCheckErrorCode(other.Find(1));
    return other.Note();
  }
  bool Exists(int64_t number) {
    uint32_t length = 0;
    return notes->BlobGetLength(kNote, number, length, true) == kSuccess;
  }

  int64_t blob = 0;
};

TEST_F(EditingBlobs, AChangeShowsOnceItsRecordIsPosted) {
  EXPECT_EQ(notes.SetNote(u"new").Note(), u"new");
  EXPECT_EQ(SeenByOthers(), u"stored");
  ASSERT_EQ(notes->BlobFree(kNote, blob), kSuccess);
  EXPECT_EQ(notes.Note(), u"stored");

  ASSERT_EQ(notes->BlobTruncate(kNote, blob, 10), kSuccess);
  ASSERT_EQ(notes.Modify(), kSuccess);
  EXPECT_EQ(SeenByOthers(), u"store");
  bool modified = true;
  ASSERT_EQ(notes->BlobModified(kNote, blob, modified), kSuccess);
  EXPECT_FALSE(modified);

  const std::u16string long_text(700'000, u'x');
  ASSERT_EQ(notes.SetNote(long_text).Modify(), kSuccess);
  EXPECT_TRUE(SeenByOthers() == long_text);
}

TEST_F(EditingBlobs, AFileIsReadAndCopiedByItsNameButNeverChanged) {
  const Bytes content = std::as_bytes(std::span(std::u16string_view(u"file")));
  disk.Open("/other/note", {.mode = TnxOpenMode::omReadWrite, .create = true})->WriteAt(0, content);
  ASSERT_EQ(notes->BlobCreateFile(kNote, "/other/note", blob), kSuccess);
  notes.New(7)->Description()->FieldsDescriptor().SetRecordField(
      kNote, notes.record.data(), std::as_bytes(std::span(&blob, 1)).data());
  ASSERT_EQ(notes.Insert(), kSuccess);
  EXPECT_EQ(notes->BlobWrite(kNote, blob, 0, content), kFieldReadOnly);
  EXPECT_EQ(notes->BlobTruncate(kNote, blob, 2), kFieldReadOnly);

  BuildNotes(*database, "Copy");
  Client copy(*database, "Copy");
  ASSERT_EQ(notes->CopyRecords(*copy, TnxBlobCopyMode::nxbcmCopyFull, 0), kSuccess);
  ASSERT_EQ(copy.Find(7), kSuccess);
  EXPECT_EQ(copy.Note(), u"file");
  disk.DeleteFileOrRaise("/other/note");
  EXPECT_EQ(CodeOf([&] { (void)copy.Note(); }), kFileBlobOpenFailed);
}

TEST_F(EditingBlobs, ARemoteClientReadsAndNamesNoFileOutsideTheAliases) {
  for (const char* const file : {"/db/note", "/other/note"})
    disk.Open(file, {.mode = TnxOpenMode::omReadWrite, .create = true});
  int64_t inside = 0;
  ASSERT_EQ(notes->BlobCreateFile(kNote, "note", inside), kSuccess);
  ASSERT_EQ(notes->BlobCreateFile(kNote, "/other/note", blob), kSuccess);
  ASSERT_EQ(engine.AliasHandler().Add("Data", "/db/", false), kSuccess);
  KnownFolders::Guard(*session);
  uint32_t length = 0;
  TnxMemoryStream content;
  EXPECT_EQ(notes->BlobGetLength(kNote, inside, length, false), kSuccess);
  EXPECT_EQ(notes->BlobGetLength(kNote, blob, length, false), kInsufficientTableRights);
  EXPECT_EQ(notes->BlobRead(kNote, blob, 0, 9, content, false), kInsufficientTableRights);
  EXPECT_EQ(notes->BlobCreateFile(kNote, "/other/note", blob), kInsufficientTableRights);

  // The files of a table in memory are looked for from the process's folder on.
  const auto memory = OpenDatabase(*session, "#Store");
  BuildNotes(*memory, "Notes");
  EXPECT_EQ(Client(*memory, "Notes")->BlobCreateFile(kNote, "../../other/note", blob),
            kInsufficientTableRights);
}

TEST_F(EditingBlobs, ALinkKeepsNoTableFromBeingTaken) {
  BuildNotes(*database, "Links");
  Client links(*database, "Links");
  EXPECT_EQ(CodeOf([&] { (void)links.Inside().Blobs().sbcBlobCreateLink("Notes", blob); }),
            kNoTransaction);
  ASSERT_EQ(notes->CopyRecords(*links, TnxBlobCopyMode::nxbcmCreateLink, 0), kSuccess);
  ASSERT_EQ(notes->Close(), kSuccess);
  ASSERT_EQ(links.Find(1), kSuccess);
  EXPECT_EQ(links.Note(), u"stored");
  EXPECT_EQ(Connect()->TableDelete("Notes", ""), kSuccess);
  EXPECT_EQ(CodeOf([&] { (void)links.Note(); }), kTableDoesNotExist);
}

// The record whose note is edited is deleted meanwhile, and the next note gets the number.
TEST_F(EditingBlobs, ADraftNeverReachesAnotherRecord) {
  notes.SetNote(u"draft");
  const auto others_database = Connect();
  Client other(*others_database, "Notes");
  for (const bool commits : {false, true}) {
    ASSERT_EQ(others_database->TransactionStart(false, false), kSuccess);
    ASSERT_EQ(other.Find(1), kSuccess);
    ASSERT_EQ(other->RecordDelete({}), kSuccess);
    ASSERT_EQ(other.New(7).SetNote(u"theirs").Insert(), kSuccess);
    ASSERT_EQ(other.Blob(), blob);
    if (commits) break;
    ASSERT_EQ(others_database->TransactionRollback(), kSuccess);
    EXPECT_EQ(notes.Note(), u"draft");
  }
  ASSERT_EQ(others_database->TransactionCommit(), kSuccess);
  ASSERT_EQ(notes.Find(7), kSuccess);
  EXPECT_EQ(notes.Note(), u"theirs");
  ASSERT_EQ(notes.Set(kValue, 9).Modify(), kSuccess);
  ASSERT_EQ(other.Read(), kSuccess);
  EXPECT_EQ(other.Note(), u"theirs");
}

TEST_F(EditingBlobs, ANoteThatAnotherUserHasRemovedIsAConflict) {
  Client reader(*Connect(), "Notes");
  ASSERT_EQ(reader.Find(1), kSuccess);
  notes.SetNote(u"draft");
  Client other(*Connect(), "Notes");
  ASSERT_EQ(other.Find(1), kSuccess);
  ASSERT_EQ(other.SetNote(u"").Modify(), kSuccess);
  EXPECT_EQ(notes.Modify(), kRecordChangedByOther);

  uint32_t length = 0;
  EXPECT_EQ(reader->BlobGetLength(kNote, blob, length, false), kBlobModified);
  EXPECT_EQ(reader->BlobTruncate(kNote, blob, 2), kRecordChangedByOther);
  EXPECT_EQ(reader->BlobWrite(kNote, blob, 0, reader.record), kRecordChangedByOther);
  ASSERT_EQ(reader.Read(), kSuccess);
  EXPECT_EQ(reader.SetNote(u"new").Modify(), kSuccess);
}

// The block of a removed note may hold other notes later, or the list of the blocks that do.
TEST_F(EditingBlobs, ARemovedNoteIsAConflictWhateverItsBlockHoldsNow) {
  Client other(*Connect(), "Notes");
  for (int id = 10; id < 14; ++id)
    ASSERT_EQ(other.New(id).SetNote(std::u16string(9000, u'x')).Insert(), kSuccess);
  ASSERT_EQ(notes.Find(13), kSuccess);
  const int64_t removed = notes.Blob();
  ASSERT_EQ(other->DeleteRecords(), kSuccess);
  for (int id = 20; id < 27; ++id) {
    uint32_t length = 0;
    EXPECT_EQ(notes->BlobGetLength(kNote, removed, length, false), kBlobModified) << id;
    EXPECT_EQ(notes->BlobWrite(kNote, removed, 0, notes.record), kRecordChangedByOther) << id;
    ASSERT_EQ(other.New(id).SetNote(std::u16string(1000, u'x')).Insert(), kSuccess);
  }
}

// A form stores or deletes a draft in a transaction. Then its user presses "Cancel".
TEST_F(EditingBlobs, ADraftThatWasGivenUpIsNotBackAfterARollback) {
  for (const bool stores : {true, false}) {
    notes.SetNote(u"draft");
    ASSERT_EQ(database->TransactionStart(false, false), kSuccess);
    ASSERT_EQ(stores ? notes.Modify() : notes->BlobDelete(kNote, blob), kSuccess);
    ASSERT_EQ(notes->BlobFree(kNote, blob), kSuccess);
    ASSERT_EQ(database->TransactionRollback(), kSuccess);
    ASSERT_EQ(notes.Read(), kSuccess);
    ASSERT_EQ(notes.Modify(), kSuccess);
    EXPECT_EQ(SeenByOthers(), u"stored");
  }
}

TEST_F(EditingBlobs, ADraftThatARollbackHasTakenIsMissed) {
  const auto lose = [&](std::u16string_view draft) {
    ASSERT_EQ(database->TransactionStart(false, false), kSuccess);
    notes.SetNote(u"given up");
    ASSERT_EQ(notes->BlobFree(kNote, blob), kSuccess);
    notes.SetNote(draft);
    ASSERT_EQ(database->TransactionRollback(), kSuccess);
  };
  lose(u"draft");
  EXPECT_EQ(notes.Modify(), kBlobModified);
  ASSERT_EQ(notes.SetNote(u"again").Modify(), kSuccess);
  EXPECT_EQ(SeenByOthers(), u"again");
  lose(u"draft");
  ASSERT_EQ(notes.Read(), kSuccess);
  EXPECT_EQ(notes.Modify(), kSuccess);
}

// A program that makes new records with memos, and ends. Its records are refused, forgotten or
// taken back.
TEST_F(EditingBlobs, ThoseOfRecordsThatWereNeverInsertedKeepNoRoom) {
  const auto others_database = Connect();
  Client other(*others_database, "Notes");
  const auto keep_table = [&] {
    nxCheckErrorCode(others_database->TransactionStart(false, false));
    nxCheckErrorCode(other.Find(2));
    nxCheckErrorCode(other.Modify());
  };
  using Use = std::function<void(TnxAbstractDatabase&, Client&)>;
  const std::pair<const char*, Use> uses[] = {
      {"refused", [](auto&, Client& form) { EXPECT_EQ(form.Insert(), kKeyViolation); }},
      {"forgotten", [](auto&, auto&) {}},
      {"given up while others have the table",
       [&](auto&, Client& form) {
         keep_table();
         EXPECT_EQ(form->BlobFree(kNote, form.Blob()), kSuccess);
       }},
      {"taken back after the form's end",
       [](TnxAbstractDatabase& its_database, Client& form) {
         nxCheckErrorCode(its_database.TransactionStart(false, false));
         nxCheckErrorCode(form.Set(kId, 7).Insert());
       }},
  };
  for (const auto& [name, use] : uses) {
    const auto size_after_ten = [&] {
      for (int i = 0; i < 10; ++i) {
        const auto forms_database = Connect();
        {
          Client form(*forms_database, "Notes");
          form.New(1).SetNote(std::u16string(50'000, u'x'));
          use(*forms_database, form);
        }
        (void)forms_database->TransactionRollback();
        (void)others_database->TransactionCommit();
      }
      return disk.Status("/db/Notes.nx1")->size;
    };
    const uint64_t size = size_after_ten();
    EXPECT_LE(size_after_ten(), size) << name;
  }
  EXPECT_EQ(SeenByOthers(), u"stored");
}

// The form ends before the transaction in which it has inserted the record.
TEST_F(EditingBlobs, TheEndOfACursorTakesNoneFromARecord) {
  for (const bool commits : {true, false}) {
    const auto forms_database = Connect();
    ASSERT_EQ(forms_database->TransactionStart(false, false), kSuccess);
    ASSERT_EQ(Client(*forms_database, "Notes").New(7).SetNote(u"mine").Insert(), kSuccess);
    ASSERT_EQ(commits ? forms_database->TransactionCommit() : forms_database->TransactionRollback(),
              kSuccess);
    if (!commits) nxCheckErrorCode(notes.New(7).SetNote(u"theirs").Insert());
    Client(*database, "Notes");
    ASSERT_EQ(notes.Find(7), kSuccess);
    EXPECT_EQ(notes.Note(), commits ? u"mine" : u"theirs");
    ASSERT_EQ(notes->RecordDelete({}), kSuccess);
  }
}

// For clients of both generations. The table "Memos" has no revisions, which would refuse some of
// these changes earlier.
class OwnersOfBlobs : public ServerTest, public testing::WithParamInterface<int32_t> {
 protected:
  OwnersOfBlobs() {
    const auto layout = DescribeNotes();
    layout->FieldsDescriptor().FieldDescriptor(kRevision).ChangeSetup({TnxFieldType::nxtInt32});
    nxCheckErrorCode(
        database->TableBuild(false, "Memos", "", *layout, TnxTableScope::tsPersistent, false));
    std::shared_ptr<TnxAbstractSession> opened;
    nxCheckErrorCode(
        engine.SessionOpenEx(opened, {.user_name = "tester", .client_version = GetParam()}));
    clients_database = OpenDatabase(*opened);
  }

  // As a new client finds them: "1=text 2=NULL".
  std::u16string Stored() {
    Client all(*database, "Memos");
    std::u16string stored;
    while (all.Next() == kSuccess) {
      if (!stored.empty()) stored += u' ';
      stored += ToUtf16(std::to_string(all.Get())) + u'=' + (all.Blob() != 0 ? all.Note() : u"-");
    }
    return stored;
  }
  void Insert(int32_t id, std::u16string_view note) {
    nxCheckErrorCode(Client(*database, "Memos").New(id).SetNote(note).Insert());
  }
  void Delete(int32_t id) {
    Client other(*database, "Memos");
    nxCheckErrorCode(other.Find(id));
    nxCheckErrorCode(other->RecordDelete({}));
  }

  std::shared_ptr<TnxServerDatabase> clients_database;
};

TEST_P(OwnersOfBlobs, AModifyStoresNoneThatAnotherUserHasDeleted) {
  Insert(1, u"first");
  Client client(*clients_database, "Memos");
  ASSERT_EQ(client.Next(), kSuccess);
  Client other(*database, "Memos");
  ASSERT_EQ(other.Next(), kSuccess);
  ASSERT_EQ(other.SetNote(u"").Modify(), kSuccess);
  EXPECT_EQ(client.Set(kValue, 2).Modify(), kRecordChangedByOther);

  // Another record has got the number.
  Insert(2, u"second");
  EXPECT_EQ(client.Modify(), kRecordChangedByOther);
  EXPECT_EQ(Stored(), u"1=- 2=second");
}

TEST_P(OwnersOfBlobs, AnInsertIsRefusedOnceItsBlobWasRolledBack) {
  Client client(*clients_database, "Memos");
  ASSERT_EQ(clients_database->TransactionStart(false, false), kSuccess);
  ASSERT_EQ(client.New(1).SetNote(u"mine").Insert(), kSuccess);
  ASSERT_EQ(clients_database->TransactionRollback(), kSuccess);
  EXPECT_EQ(client.Insert(), kGeneralBlobError);
  Insert(2, u"theirs");
  EXPECT_EQ(client.Insert(), kGeneralBlobError);
  EXPECT_EQ(Stored(), u"2=theirs");
}

// The new memo had the number of a deleted one, which is back after the rollback.
TEST_P(OwnersOfBlobs, AnInsertDoesNotTakeWhatARollbackHasBroughtBack) {
  Insert(1, u"first");
  Client client(*clients_database, "Memos");
  ASSERT_EQ(client.Next(), kSuccess);
  const int64_t blob = client.Blob();
  ASSERT_EQ(clients_database->TransactionStart(false, false), kSuccess);
  ASSERT_EQ(client->RecordDelete({}), kSuccess);
  ASSERT_EQ(client.New(2).SetNote(u"second").Blob(), blob);
  ASSERT_EQ(clients_database->TransactionRollback(), kSuccess);
  EXPECT_EQ(client.Insert(), kGeneralBlobError);
  EXPECT_EQ(Stored(), u"1=first");
}

// An older client doesn't tell whether it knows the memo that it replaces.
TEST_P(OwnersOfBlobs, TwoFirstMemosOfARecordAreAConflict) {
  nxCheckErrorCode(Client(*database, "Memos").New(1).Insert());
  Client client(*clients_database, "Memos");
  ASSERT_EQ(client.Next(), kSuccess);
  Client other(*database, "Memos");
  ASSERT_EQ(other.Next(), kSuccess);
  ASSERT_EQ(other.SetNote(u"theirs").Modify(), kSuccess);
  const bool tells = GetParam() == nxEngineVersion;
  EXPECT_EQ(client.SetNote(u"mine").Modify(), tells ? kRecordChangedByOther : kSuccess);
  EXPECT_EQ(Stored(), tells ? u"1=theirs" : u"1=mine");
}

TEST_P(OwnersOfBlobs, AnInsertCopiesThatOfTheRecordThatWasRead) {
  Insert(1, u"first");
  Client client(*clients_database, "Memos");
  ASSERT_EQ(client.Next(), kSuccess);
  EXPECT_EQ(client.Insert(), kKeyViolation);
  for (const int32_t id : {2, 3}) ASSERT_EQ(client.Set(kId, id).Insert(), kSuccess);
  Delete(2);
  EXPECT_EQ(Stored(), u"1=first 3=first");
}

TEST_P(OwnersOfBlobs, TheModifyThatGivesOneUpDeletesIt) {
  Insert(1, u"first");
  Client client(*clients_database, "Memos");
  ASSERT_EQ(client.Next(), kSuccess);
  const int64_t blob = client.Blob();
  client->Description()->FieldsDescriptor().SetRecordField(kNote, client.record.data(), nullptr);
  ASSERT_EQ(client.Modify(), kSuccess);
  uint32_t length = 0;
  EXPECT_NE(client->BlobGetLength(kNote, blob, length, false), kSuccess);

  // What the client gives up without a modify stays.
  ASSERT_EQ(client.SetNote(u"second").Modify(), kSuccess);
  ASSERT_EQ(client->BlobDelete(kNote, client.Blob()), kSuccess);
  EXPECT_EQ(Stored(), u"1=second");
}

INSTANTIATE_TEST_SUITE_P(Clients, OwnersOfBlobs, testing::Values(19000, nxEngineVersion));

}  // namespace
}  // namespace nx
