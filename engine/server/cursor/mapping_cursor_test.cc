#include "engine/server/cursor/mapping_cursor.h"

#include "engine/server/cursor/cursor_testing.h"

namespace nx {
namespace {

using enum ErrorCode;
using Numbers = Client::Numbers;

// Shows the counter where the id was, and the value.
class SerialsAndValues final : public TnxBaseMappingHandler {
 public:
  explicit SerialsAndValues(const TnxFieldsDescriptor& source) : source_(source) {
    for (const char* name : {"Serial", "Value"})
      mhDictionary->FieldsDescriptor().AddField(name, "", {TnxFieldType::nxtInt32});
  }

  [[nodiscard]] int32_t MapFieldFromSource(int32_t field) const override {
    return field == kSerial ? 0 : field == kValue ? 1 : -1;
  }
  ErrorCode MapRecordToSource(const std::byte* record, std::byte* source) override {
    if (source_.IsRecordFieldNull(kId, source))
      source_.fsdSetFieldByIndexAsVariant(source, kId, Variant(99));
    source_.SetRecordField(kValue, source, Shown().GetRecordField(1, record));
    return kSuccess;
  }
  ErrorCode MapRecordFromSource(const std::byte* source, std::byte* record) override {
    for (const int32_t field : {kSerial, kValue})
      Shown().SetRecordField(MapFieldFromSource(field), record,
                             source_.GetRecordField(field, source));
    return kSuccess;
  }

 private:
  const TnxFieldsDescriptor& Shown() { return mhDictionary->FieldsDescriptor(); }

  const TnxFieldsDescriptor& source_;
};

class Mapping : public CursorTest {
 protected:
  Client Map(int32_t index) {
    auto source = TnxServerTableCursor::OpenTable(*database, {"Notes"}, 0);
    nxCheckErrorCode(source->sbcSwitchToIndex("", index, false));
    auto handler = std::make_unique<SerialsAndValues>(source->Fields());
    return Client(
        TnxAbstractServerObject::Make<TnxServerMappingCursor>(source, std::move(handler)));
  }
};

TEST_F(Mapping, ShowsOneIndexWhoseFieldsItHas) {
  EXPECT_EQ(CodeOf([&] { Map(0); }), kInvalidIndexDescriptor);
  EXPECT_EQ(engine.CursorCount(), 1);
  Client shown = Map(-1);
  EXPECT_EQ(shown.All(), Numbers({3, 4, 1, 2, 5, 6}));
  EXPECT_EQ(shown->Description()->GetIndexFromName("ByValue"), 0);

  std::vector<std::byte> bookmark(shown->Description()->BookmarkSize(0));
  ASSERT_EQ(shown->RecNoSet(3, false), kSuccess);
  ASSERT_EQ(shown->GetBookmark(bookmark), kSuccess);
  EXPECT_EQ(Load<int32_t>(bookmark, 4), 0);
  ASSERT_EQ(shown->SetToEnd(), kSuccess);
  ASSERT_EQ(shown->SetToBookmark(bookmark), kSuccess);
  ASSERT_EQ(shown.Read(), kSuccess);
  EXPECT_EQ(shown.Get(), 1);

  EXPECT_EQ(shown.Range(1, 2), kNotSupported);
  EXPECT_EQ(GetLastConvertedException().message,
            "sbcRangeSet is not supported by TnxServerMappingCursor");
}

TEST_F(Mapping, FiltersAndChangesReachTheTable) {
  Client shown = Map(1);
  shown.OnlyValue(2);
  EXPECT_EQ(shown.All(), Numbers({5, 6}));
  ASSERT_EQ(shown.Prior(), kSuccess);
  ASSERT_EQ(shown.Set(kValue, 7).Modify(), kSuccess);
  ASSERT_EQ(shown.New(0, 8).Insert(), kSuccess);
  EXPECT_EQ(shown.Get(), 7);  // from the counter
  ASSERT_EQ(shown->DeleteRecords(), kSuccess);
  EXPECT_EQ(notes.All(), Numbers({1, 3, 4, 5, 6, 99}));
  EXPECT_EQ(notes.All(kValue), Numbers({1, 0, 1, 7, 0, 8}));
  EXPECT_EQ(notes->TableLockAcquire(TnxLockType::nxltWriteLock), kSuccess);
}

TEST_F(Mapping, ReadingTheHiddenFieldsShowsItsUserNoNewRecord) {
  Client shown = Map(1);
  ASSERT_EQ(shown.Next(), kSuccess);
  ASSERT_EQ(notes.Find(6), kSuccess);
  ASSERT_EQ(notes->RecordDelete({}), kSuccess);
  ASSERT_EQ(notes.New(7, 0).Insert(), kSuccess);
  EXPECT_EQ(shown.Set(kValue, 5).Modify(), kRecordChangedByOther);
}

}  // namespace
}  // namespace nx
