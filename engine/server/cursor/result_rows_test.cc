#include "engine/server/cursor/cursor_testing.h"
#include "engine/storage/file/buffer_manager.h"
#include "engine/storage/rows/row_order.h"

namespace nx {
namespace {

using enum ErrorCode;
using Numbers = Client::Numbers;

// A light result with the ids 3, 1, 2 and a note for each.
class Results : public ServerTest {
 protected:
  Results() {
    for (const int32_t id : {3, 1, 2}) {
      result.New(id, id % 2).Set(kSerial, id).SetNote(NoteOf(id));
      std::ranges::copy(result.record, cursor.LightRows()->Append());
    }
  }
  static std::u16string NoteOf(int32_t id) {
    return std::u16string(700, static_cast<char16_t>(id));
  }

  Client Duplicate() {
    std::shared_ptr<TnxAbstractCursor> duplicate;
    nxCheckErrorCode(result->Duplicate(TnxOpenMode::omReadWrite, duplicate));
    return Client(duplicate);
  }

  Client result{TnxServerTableCursor::CreateResultSet(*database, DescribeNotes(false), 0)};
  TnxServerTableCursor& cursor = result.Inside();
};

TEST_F(Results, BecomeATableUnderTheFeetOfTheirCursors) {
  Client other = Duplicate();
  ASSERT_EQ(other->RecNoSet(3, false), kSuccess);
  ASSERT_EQ(other.Read(), kSuccess);
  ASSERT_EQ(result.Next(), kSuccess);
  std::vector<std::byte> bookmark(cursor.sbcGetBookmarkSize());
  ASSERT_EQ(result->GetBookmark(bookmark), kSuccess);
  EXPECT_EQ(result.Note(), NoteOf(3));
  EXPECT_EQ(engine.TableCount(), 0);

  ASSERT_EQ(database->TransactionStart(false, false), kSuccess);
  ASSERT_EQ(result.New(4).SetNote(u"four").Insert(), kSuccess);
  EXPECT_EQ(result.Get(kSerial), 4);
  EXPECT_EQ(other.Note(), NoteOf(2));
  ASSERT_EQ(other.Set(kId, 20).Modify(), kSuccess);
  EXPECT_EQ(result.All(), Numbers({3, 1, 20, 4}));
  EXPECT_EQ(result.Note(), u"four");
  ASSERT_EQ(database->TransactionRollback(), kSuccess);

  EXPECT_EQ(result.All(), Numbers({3, 1, 2}));
  ASSERT_EQ(result->SetToBookmark(bookmark), kSuccess);
  ASSERT_EQ(result.Read(), kSuccess);
  EXPECT_EQ(result.Note(), NoteOf(3));
  ASSERT_EQ(result->Close(), kSuccess);
  EXPECT_EQ(engine.TableCount(), 1);
  ASSERT_EQ(other->Close(), kSuccess);
  EXPECT_EQ(engine.TableCount(), 0);
}

TEST_F(Results, CanBeChangedByTheirOwnWalk) {
  cursor.stcWalk(true, [&](RecordBatch& batch) {
    batch.Detach();
    for (const RefNr ref : batch.Refs()) {
      EXPECT_TRUE(cursor.stcRecordGetByRef(ref, {}, result.record.data()));
      EXPECT_EQ(result.Set(kId, result.Get() * 10).Modify(), kSuccess);
    }
    return true;
  });
  EXPECT_EQ(result.All(), Numbers({30, 10, 20}));
}

// As when a result is joined with itself, and the inner side gets an index.
TEST_F(Results, KeepTheRowsOfAWalkWhileAnotherCursorMakesATable) {
  for (int32_t id = 4; id <= 200; ++id)
    std::ranges::copy(result.New(id).record, cursor.LightRows()->Append());
  Client inner = Duplicate();
  int32_t sum = 0;
  cursor.stcWalk(true, [&](RecordBatch& batch) {
    if (batch.Refs().back() > 50 && cursor.LightRows() != nullptr) {
      (void)inner.Inside().Use();
      RowStore next(engine.BufferManager().Cache(), cursor.RecordLength());
      while (next.Count() < 5000) std::fill_n(next.Append(), next.RowLength(), std::byte{0});
    }
    for (const std::byte* row : batch.Records()) sum += Load<int32_t>(row);
    return true;
  });
  EXPECT_EQ(sum, 200 * 201 / 2);
  EXPECT_EQ(cursor.LightRows(), nullptr);
}

TEST_F(Results, AreSortedLightOrAsATable) {
  const RowOrder::Field by_value[] = {{kValue}};
  cursor.stcSortRecords(RowOrder(cursor.TableDescriptor(), by_value));
  EXPECT_EQ(result.All(), Numbers({2, 3, 1}));
  EXPECT_NE(cursor.LightRows(), nullptr);

  const auto described = DescribeNotes();
  const TnxMainIndicesDescriptor& indices = *described->IndicesDescriptor();
  cursor.stcAddIndex(indices.IndexDescriptor(1), false);
  cursor.stcSortRecords(indices.IndexDescriptor(0));
  EXPECT_EQ(result.All(), Numbers({1, 2, 3}));
  EXPECT_EQ(result.Note(), NoteOf(3));
  ASSERT_EQ(result->SwitchToIndex("ByValue", 0, false), kSuccess);
  EXPECT_EQ(result.All(), Numbers({2, 1, 3}));
}

TEST_F(Results, RenameFieldsForThemselvesAlone) {
  const auto shared = cursor.SharedDictionary();
  EXPECT_EQ(cursor.sbcRenameField(kId, "value"), kNameNotUnique);
  EXPECT_EQ(cursor.sbcRenameField(5, "Other"), kInvalidDescriptorNumber);
  ASSERT_EQ(cursor.sbcRenameField(kId, "Light"), kSuccess);
  EXPECT_EQ(shared->GetFieldFromName("Id"), kId);
  ASSERT_EQ(result.New(4).Insert(), kSuccess);
  ASSERT_EQ(cursor.sbcRenameField(kValue, "Whole"), kSuccess);
  EXPECT_EQ(result->Description()->FieldsDescriptor().GetFieldFromName("Light"), kId);
  EXPECT_EQ(result->Description()->FieldsDescriptor().GetFieldFromName("Whole"), kValue);
  EXPECT_EQ(Duplicate().Inside().sbcRenameField(kId, "Other"), kNotSupported);
}

TEST_F(Results, OutgrowTheCache) {
  TnxBufferManager& manager = engine.BufferManager();
  manager.SetTempStoreSize(1);
  manager.Cache().SetBudget(256 << 10);
  for (int32_t id = 4; id < 1000; ++id)
    std::ranges::copy(result.New(id).SetNote(NoteOf(id)).record, cursor.LightRows()->Append());
  EXPECT_LT(manager.Cache().InUse(), 256U << 10);
  ASSERT_EQ(result->RecNoSet(500, false), kSuccess);
  ASSERT_EQ(result.Read(), kSuccess);
  EXPECT_EQ(result.Note(), NoteOf(500));
  EXPECT_TRUE(cursor.stcClearLightRows());
  EXPECT_EQ(manager.TempStorage().InUse(), 0U);
}

}  // namespace
}  // namespace nx
