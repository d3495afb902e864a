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
  notes.New(7)->Fields().SetRecordField(kNote, notes.record.data(),
                                        std::as_bytes(std::span(&blob, 1)).data());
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
  EXPECT_EQ(CodeOf([&] { (void)links.Inside().sbcBlobCreateLink("Notes", blob); }), kNoTransaction);
  ASSERT_EQ(notes->CopyRecords(*links, TnxBlobCopyMode::nxbcmCreateLink, 0), kSuccess);
  ASSERT_EQ(notes->Close(), kSuccess);
  ASSERT_EQ(links.Find(1), kSuccess);
  EXPECT_EQ(links.Note(), u"stored");
  EXPECT_EQ(Connect()->TableDelete("Notes", ""), kSuccess);
  EXPECT_EQ(CodeOf([&] { (void)links.Note(); }), kTableDoesNotExist);
}

}  // namespace
}  // namespace nx
