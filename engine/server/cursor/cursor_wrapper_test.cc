#include "engine/server/cursor/cursor_wrapper.h"

#include "engine/server/cursor/cursor_testing.h"

namespace nx {
namespace {

using enum ErrorCode;
using Wrapper = CursorTest;

TEST_F(Wrapper, InsertsMovesAndDeletes) {
  TnxsdCursorWrapper table(OpenCursor(*database, "Notes"), "Notes", true);
  table.DeleteAll();
  EXPECT_TRUE(table.Bof() && table.Eof());
  EXPECT_THROW(table.Post(), EnxBaseException);
  for (const int32_t id : {1, 2}) {
    table.Insert();
    EXPECT_THROW(table.Insert(), EnxBaseException);
    table.SetValueByName("id", Variant(id));
    table.SetValue(kValue, Variant(0));
    table.SetBlobFromString("Note", u"a longer text");
    table.SetBlobFromString("Note", u"short");
    table.Post();
  }
  table.First();
  table.Delete();
  EXPECT_TRUE(table.Bof() && !table.Eof());
  table.Last();
  EXPECT_TRUE(table.Eof());
  EXPECT_EQ(table.GetValueByName("Id").ToInt32(), 2);
  EXPECT_EQ(notes.All(), Client::Numbers({2}));
  EXPECT_EQ(notes.Note(), u"short");
}

TEST_F(Wrapper, EditsNoRecordThatItCouldNotRead) {
  TnxsdCursorWrapper table(OpenCursor(*Connect(), "Notes"), "Notes", true);
  ASSERT_EQ(notes.Find(1), kSuccess);
  table.Edit();
  EXPECT_EQ(notes.Read(TnxLockType::nxltWriteLock), kRecordLocked);
  table.Cancel();
  ASSERT_EQ(notes.Read(TnxLockType::nxltWriteLock), kSuccess);
  EXPECT_EQ(CodeOf([&] { table.Edit(); }), kRecordLocked);
  EXPECT_EQ(CodeOf([&] { table.EditWithoutLock(); }), kNoCurrentRecord);
  EXPECT_THROW(table.Post(), EnxBaseException);
}

}  // namespace
}  // namespace nx
