#pragma once

// Records, one by one and in batches, with the bookmarks and the keys that find them.

#include "engine/protocol/message/cursor_messages.h"

namespace nx::message {

// Bookmarks

struct GetBookmark {
  static constexpr Form kForms[] = {{0x311, "CursorGetBookmark", kCursor, kPacked}};
  uint32_t size = 0;
  TnxMemoryStream bookmark{};

  void Request(Fields& f) {
    f.Target();
    f.Number("BMSize", size, UINT16_MAX);
  }
  void Reply(Fields& f) {
    f.Rest(bookmark);
    f.ShowBookmark(bookmark.Memory());
  }
};

struct SetToBookmark {
  static constexpr Form kForms[] = {{0x313, "CursorSetToBookmark", kCursor, kTagged}};
  Bytes bookmark{};

  void Request(Fields& f) {
    f.Target();
    f.Block(bookmark, f.Length("BMSize", bookmark.size(), UINT16_MAX));
    f.ShowBookmark(bookmark);
  }
};

struct CompareBookmarks {
  static constexpr Form kForms[] = {{0x312, "CursorCompareBookmarks", kCursor, kTagged}};
  Bytes a{}, b{};  // of one length
  int8_t order = 0;

  void Request(Fields& f) {
    f.Target();
    const size_t size = f.Length("BMSize", a.size(), UINT16_MAX);
    f.Block(a, size);
    f.Block(b, size);
    f.ShowBookmark(a);
    f.ShowBookmark(b);
  }
  void Reply(Fields& f) { f.Number("CompRslt", order); }
};

// Reading one record

// The server sends the bookmark of the record along, as the answer to a GetBookmark.
struct RecordRead {
  TnxLockType lock{};
  uint16_t record_size = 0, bookmark_size = 0;
  TnxMemoryStream record{};

  void Request(Fields& f) {
    f.Target();
    f.Choice("LockType", lock, kLockTypes);
    f.Number("RecordSize", record_size);
    f.Number("BookmkSize", bookmark_size);
  }
  void Reply(Fields& f) {
    if (f.Failed()) return;
    f.Rest(record);
    f.ShowRecord(record.Memory());
  }
  void Ahead(bool failed, MessageRef::Follow follow) const {
    if (!failed && bookmark_size != 0) follow(GetBookmark{bookmark_size});
  }
};
struct RecordGet : RecordRead {
  static constexpr Form kForms[] = {{0x321, "CursorRecordGet", kCursor, kPacked}};
};
struct RecordGetNext : RecordRead {
  static constexpr Form kForms[] = {{0x322, "CursorRecordGetNext", kCursor, kPacked}};
};
struct RecordGetPrior : RecordRead {
  static constexpr Form kForms[] = {{0x323, "CursorRecordGetPrior", kCursor, kPacked}};
};

struct RecordGetForKey : RecordRead {
  static constexpr Form kForms[] = {{0x374, "CursorRecordGetForKey", kCursor, kPacked}};
  KeyValue key{};
  bool match_first = false, first_call = false;

  void Request(Fields& f) {
    f.Target();
    f.Number("FldCount", key.field_count, INT32_MAX);
    f.Number("PartLen", key.partial_length, INT32_MAX);
    f.Flag("MatchFirst", match_first);
    f.Flag("FirstCall", first_call);
    f.Number("RecordSize", record_size);
    f.Number("BookmkSize", bookmark_size);
    f.Flag("DirectKey", key.direct, kAllBits);
    f.Rest(key.data);
  }
};

// Changing one record

// The server sends the record as it is stored now and its bookmark along, as the answers to a
// RecordGet and a GetBookmark. If the cursor doesn't show the record, the RecordGet is refused, but
// its answer has the record all the same.
struct RecordWrite {
  Bytes record{};
  uint16_t bookmark_size = 0;
  TnxMemoryStream stored{};  // as the engine has handed it back; only in the server

  void Ahead(bool failed, MessageRef::Follow follow) const {
    if (failed) return;
    follow(RecordGet{
        {TnxLockType::nxltNoLock, static_cast<uint16_t>(record.size()), bookmark_size, stored}});
    follow(GetBookmark{bookmark_size});
  }

 protected:
  void WalkRecord(Fields& f) {
    f.Block(record, f.Length("RecSize", record.size(), UINT16_MAX));
    f.Number("BMSize", bookmark_size);
    f.ShowRecord(record);
  }
};

struct RecordInsert : RecordWrite {
  static constexpr Form kForms[] = {{0x331, "CursorRecordInsert", kCursor, kTagged}};
  TnxLockType lock{};

  void Request(Fields& f) {
    f.Target();
    f.Choice("LockType", lock, kLockTypes);
    WalkRecord(f);
  }
};

struct RecordModify : RecordWrite {
  static constexpr Form kForms[] = {{0x332, "CursorRecordModify", kCursor, kTagged}};
  bool release_lock = false;

  void Request(Fields& f) {
    f.Target();
    f.Flag("ReleaseLck", release_lock);
    WalkRecord(f);
  }
};

struct RecordDelete {
  static constexpr Form kForms[] = {{0x333, "CursorRecordDelete", kCursor, kPacked}};
  uint16_t record_size = 0;
  TnxMemoryStream record{};

  void Request(Fields& f) {
    f.Target();
    f.Number("RecordSize", record_size);
  }
  void Reply(Fields& f) {
    f.Rest(record);
    f.ShowRecord(record.Memory());
  }
};

// Keys and ranges

struct SetToKey {
  static constexpr Form kForms[] = {{0x373, "CursorSetToKey", kCursor, kPacked}};
  TnxSearchKeyAction action{};
  KeyValue key{};

  void Request(Fields& f) {
    f.Target();
    f.Number("FldCount", key.field_count, INT32_MAX);
    f.Number("PartLen", key.partial_length, INT32_MAX);
    f.Choice("Action", action, kSearchActions);
    f.ShowFirst();
    f.Flag("DirectKey", key.direct, kAllBits);
    f.Rest(key.data);
  }
};

struct RangeReset : ToCursor {
  static constexpr Form kForms[] = {{0x375, "CursorRangeReset", kCursor, kPacked}};
};

// A key without data is the open end of the range.
struct RangeSet {
  static constexpr Form kForms[] = {{0x376, "CursorRangeSet", kCursor, kPacked}};
  RangeEnd start{}, end{};

  void Request(Fields& f) {
    f.Target();
    f.Number("FldCount1", start.key.field_count, INT32_MAX);
    f.Number("PartLen1", start.key.partial_length, INT32_MAX);
    const size_t start_length = f.Length("KeyLen1", start.key.data.size());
    f.Flag("KeyIncl1", start.inclusive);
    f.Flag("DirectKey1", start.key.direct, kAllBits);
    f.Number("FldCount2", end.key.field_count, INT32_MAX);
    f.Number("PartLen2", end.key.partial_length, INT32_MAX);
    const size_t end_length = f.Length("KeyLen2", end.key.data.size());
    f.Flag("KeyIncl2", end.inclusive);
    f.Flag("DirectKey2", end.key.direct, kAllBits);
    f.Raw(start.key.data, start_length);
    f.Raw(end.key.data, end_length);
  }
  // The server answers a SetToBegin along with this, even if the range was refused.
  void Ahead(bool /*failed*/, MessageRef::Follow follow) const { follow(SetToBegin{}); }
};

struct CompareKeys {
  static constexpr Form kForms[] = {
      {0x377, "CursorCompareKeys", kCursor, kPacked, kPacked, 0, Unlogged::kResult}};
  KeyValue a{}, b{};  // compares as many fields as `a` says
  int8_t order = 0;

  void Request(Fields& f) {
    f.Target();
    f.Number("FldCount", a.field_count, INT32_MAX);
    f.Number("PartLen", a.partial_length, INT32_MAX);
    const size_t a_length = f.Length("KeyLen1", a.data.size());
    f.Flag("DirectKey1", a.direct, kAllBits);
    const size_t b_length = f.Length("KeyLen2", b.data.size());
    f.Flag("DirectKey2", b.direct, kAllBits);
    f.Raw(a.data, a_length);
    f.Raw(b.data, b_length);
  }
  void Reply(Fields& f) { f.Number("", order); }
};

// Many records

struct BatchRead {
  uint32_t cutoff_size = 0, max_records = 0;  // 0 for no limit of records
  TnxRecordGetBatchExOptions options{};
  TnxMemoryStream batch{};

  void Request(Fields& f) {
    f.Target();
    f.Number("", cutoff_size);
    if (f.Is(0x385)) f.Number("", max_records);
    uint8_t bits = options.gboBlobs | options.gboBookmarks << 1 | options.gboBackwards << 2;
    f.Number("", bits, 7);
    options = {(bits & 1) != 0, (bits & 2) != 0, (bits & 4) != 0};
  }
  void Reply(Fields& f) { f.Rest(batch); }
};
struct RecordGetBatch : BatchRead {
  static constexpr Form kForms[] = {{0x381, "CursorRecordGetBatch", kCursor, kPacked}};
};
struct RecordGetBatch2 : BatchRead {
  static constexpr Form kForms[] = {{0x385, "CursorRecordGetBatch2", kCursor, kPacked}};
};

// The cursor's ID stands in the batch's first four bytes.
struct RecordInsertBatch {
  static constexpr Form kForms[] = {{0x382, "CursorRecordInsertBatch", kCursor, kPacked}};
  Bytes behind_id{};

  void Request(Fields& f) {
    f.Target();
    f.Rest(behind_id);
  }
};

struct CopyRecords {
  static constexpr Form kForms[] = {{0x383, "CursorCopyRecords", kCursor, kPacked}};
  Handle target = 0;
  TnxBlobCopyMode blobs{};
  int32_t max_trans_size = 0;

  void Request(Fields& f) {
    f.Target();
    f.Id("DestCurID", target);
    f.Choice("", blobs, kBlobCopyModes);
    f.Number("MaxTransSz", max_trans_size);
  }
};
struct CopyRecordsEx : CopyRecords {
  static constexpr Form kForms[] = {{0x386, "CursorCopyRecords", kCursor, kPacked}};
  bool validate = false;

  void Request(Fields& f) {
    CopyRecords::Request(f);
    f.Flag("ChkValFld", validate);
  }
};

struct DeleteRecords : ToCursor {
  static constexpr Form kForms[] = {{0x384, "CursorDeleteRecords", kCursor, kPacked}};
};

}  // namespace nx::message
