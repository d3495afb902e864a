#include <algorithm>

#include "engine/interface/abstract_cursor.h"
#include "engine/interface/abstract_session.h"
#include "engine/protocol/message/record_messages.h"
#include "engine/protocol/server/handlers.h"

namespace nx::message {
namespace {

using enum ErrorCode;
using Cursor = TnxAbstractCursor;

// Makes room for what the engine writes. New room is filled with zeros.
MutableBytes Room(TnxMemoryStream& stream, uint32_t size) {
  stream.SetSize(size);
  return stream.Memory();
}

// The interface takes signed numbers, and would read a number from 2^31 on as negative, which means
// no limit.
int32_t Clamped(uint32_t number) {
  return static_cast<int32_t>(std::min<uint32_t>(number, INT32_MAX));
}

ErrorCode GetBatch(Cursor& c, BatchRead& m) {
  return c.RecordGetBatch(Clamped(m.cutoff_size), m.options, m.batch, Clamped(m.max_records),
                          !m.options.gboBackwards);
}

ErrorCode Copy(Cursor& c, const CopyRecords& m, bool validate) {
  std::shared_ptr<Cursor> target;
  const ErrorCode found = Cursor::LookupByID(c.asoSession()->ID(), m.target, target);
  return found == kSuccess ? c.CopyRecordsEx(*target, m.blobs, m.max_trans_size, validate) : found;
}

}  // namespace

void AddRecordHandlers(Dispatcher& d) {
  d.Add(+[](Cursor& c, GetBookmark& m) { return c.GetBookmark(Room(m.bookmark, m.size)); });
  d.Add(+[](Cursor& c, SetToBookmark& m) { return c.SetToBookmark(m.bookmark); });
  d.Add(+[](Cursor& c, CompareBookmarks& m) {
    int order = 0;
    const ErrorCode code = c.CompareBookmarks(m.a, m.b, order);
    m.order = static_cast<int8_t>(order);
    return code;
  });

  d.Add(
      +[](Cursor& c, RecordGet& m) { return c.RecordGet(m.lock, Room(m.record, m.record_size)); });
  d.Add(+[](Cursor& c, RecordGetNext& m) {
    return c.RecordGetNext(m.lock, Room(m.record, m.record_size));
  });
  d.Add(+[](Cursor& c, RecordGetPrior& m) {
    return c.RecordGetPrior(m.lock, Room(m.record, m.record_size));
  });
  d.Add(+[](Cursor& c, RecordGetForKey& m) {
    return c.RecordGetForKey(m.key, Room(m.record, m.record_size), m.match_first, m.first_call);
  });

  d.Add(+[](Cursor& c, RecordInsert& m) {
    m.stored.Write(m.record);
    return c.RecordInsert(m.lock, m.stored.Memory());
  });
  d.Add(+[](Cursor& c, RecordModify& m) {
    m.stored.Write(m.record);
    return c.RecordModify(m.stored.Memory(), m.release_lock);
  });
  d.Add(+[](Cursor& c, RecordDelete& m) { return c.RecordDelete(Room(m.record, m.record_size)); });

  d.Add(+[](Cursor& c, SetToKey& m) { return c.SetToKey(m.action, m.key); });
  d.Add(+[](Cursor& c, RangeReset&) { return c.RangeReset(); });
  d.Add(+[](Cursor& c, RangeSet& m) { return c.RangeSet(m.start, m.end); });
  d.Add(+[](Cursor& c, CompareKeys& m) {
    int order = 0;
    const ErrorCode code = c.CompareKeys(m.a, m.b, order);
    m.order = static_cast<int8_t>(order);
    return code;
  });

  d.Add(+[](Cursor& c, RecordGetBatch& m) { return GetBatch(c, m); });
  d.Add(+[](Cursor& c, RecordGetBatch2& m) { return GetBatch(c, m); });
  d.Add(+[](Cursor& c, RecordInsertBatch& m) {
    TnxMemoryStream batch;
    batch.Write(std::array<std::byte, record_batch::kCount>{});
    batch.Write(m.behind_id);
    return c.RecordInsertBatch(batch);
  });
  d.Add(+[](Cursor& c, CopyRecords& m) { return Copy(c, m, /*validate=*/true); });
  d.Add(+[](Cursor& c, CopyRecordsEx& m) { return Copy(c, m, m.validate); });
  d.Add(+[](Cursor& c, DeleteRecords&) { return c.DeleteRecords(); });
}

}  // namespace nx::message
