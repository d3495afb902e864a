#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "engine/base/error_code.h"
#include "engine/base/value/field_types.h"
#include "engine/interface/cursor_types.h"

namespace nx {

class TnxAbstractCursor;
class TnxBaseFilterEngine;
class TnxServerTableCursor;
class Variant;

constexpr bool IsError(ErrorCode code) { return code != ErrorCode::kSuccess; }

// What an insert does to a record beside storing it.
struct TnxInsertOptions {
  bool ioSetDefault = true;
  bool ioSetAutoInc = true;
  bool ioValidate = true;
};

// The work of a server cursor, for those who are in its session already: SQL, tasks, references,
// and the cursor's own public operations. Here is what depends on the form in which the cursor
// shows its records; all else is asked of its TableCursor.
//
// Unless more is said, each sbc operation does what the public one of the same name does, but sets
// no deadline and checks no record buffer: it has the records' length, and a null one isn't read
// into. Each returns what it refuses, and may throw what goes wrong below it; either way it has
// undone its work or marked the transaction corrupted.
class CursorOperations {
 public:
  // The cursor that has the position, the locks and the BLOBs: this one, or the one whose records
  // this one shows.
  [[nodiscard]] virtual TnxServerTableCursor& TableCursor() = 0;
  // Renames a field. Only for a result that no other cursor uses.
  virtual ErrorCode sbcRenameField(int32_t field, std::string_view name) = 0;

  virtual ErrorCode sbcSetToFilter(const TnxBaseFilterEngine* filter,
                                   const TnxBaseFilterEngine* key_filter, bool forward) = 0;
  virtual ErrorCode sbcGetBookmark(MutableBytes bookmark) = 0;
  virtual ErrorCode sbcSetToBookmark(Bytes bookmark) = 0;
  virtual ErrorCode sbcCompareBookmarks(Bytes a, Bytes b, int& order) = 0;
  virtual ErrorCode sbcBookmarkAsVariant(Bytes bookmark, Variant& value) = 0;

  virtual ErrorCode sbcRecordGet(TnxLockType lock, std::byte* record) = 0;
  virtual ErrorCode sbcRecordGetNext(TnxLockType lock, std::byte* record) = 0;
  virtual ErrorCode sbcRecordGetPrior(TnxLockType lock, std::byte* record) = 0;
  // These three throw nothing. The delete gives the record that it removed.
  virtual ErrorCode sbcRecordInsert(TnxLockType lock, TnxInsertOptions options,
                                    std::byte* record) = 0;
  virtual ErrorCode sbcRecordModify(std::byte* record, bool release_lock) = 0;
  virtual ErrorCode sbcRecordDelete(std::byte* record) = 0;

  virtual ErrorCode sbcSwitchToIndex(std::string_view name, int32_t number,
                                     bool stay_on_record) = 0;
  [[nodiscard]] virtual int32_t sbcGetIndexID() = 0;
  // These two take no memory for whole keys. Keys and records that are too short are refused here.
  virtual ErrorCode sbcSetToKey(TnxSearchKeyAction action, const KeyValue& key) = 0;
  virtual ErrorCode sbcRecordGetForKey(const KeyValue& key, std::byte* record, bool match_first,
                                       bool first_call) = 0;
  virtual void sbcRangeReset() = 0;
  virtual ErrorCode sbcRangeSet(const RangeEnd& start, const RangeEnd& end) = 0;
  virtual ErrorCode sbcCompareKeys(const KeyValue& a, const KeyValue& b, int& order) = 0;

  // Writes into the batch what the engine adds to its records.
  virtual ErrorCode sbcRecordInsertBatch(MutableBytes batch) = 0;
  virtual ErrorCode sbcCopyRecords(TnxAbstractCursor& target, TnxBlobCopyMode blobs,
                                   int32_t max_trans_size, bool validate) = 0;
  // With `force_write` a cursor that only reads may have a duplicate that writes.
  virtual ErrorCode sbcDuplicate(TnxOpenMode mode, std::shared_ptr<TnxServerTableCursor>& cursor,
                                 bool force_write) = 0;

 protected:
  ~CursorOperations() = default;
};

}  // namespace nx
