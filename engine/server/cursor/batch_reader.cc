/*
 * Packs many records into one stream: a result and a count in front, then entries made of a
 * length, the record, and on request a bookmark and BLOBs. Read picks a way for each round:
 * AddPlainEntries copies groups of records straight from a walk through the table, AddEntry
 * fetches one through the cursor. Both append with Grow and address the stream by offset, and
 * count_ rises only for finished entries.
 */
#include "engine/server/cursor/batch_reader.h"

#include <algorithm>
#include <cstring>

#include "engine/dictionary/descriptor/fields_descriptor.h"
#include "engine/server/cursor/table_cursor.h"
#include "engine/storage/file/value_memory.h"

namespace nx {

using namespace record_batch;

// A bookmark size of 0 and an empty field list also serve as the signs that bookmarks or BLOBs
// aren't wanted.
BatchReader::BatchReader(TnxServerBaseCursor& cursor, TnxRecordGetBatchExOptions options,
                         bool forward, TnxMemoryStream& batch)
    : cursor_(cursor),
      table_cursor_(cursor.TableCursor()),
      forward_(forward),
      batch_(batch),
      bookmark_size_(options.gboBookmarks ? table_cursor_.sbcGetBookmarkSize() : 0) {
  if (!options.gboBlobs) return;
  for (const int32_t field : cursor.Fields().HasBlobFields())
    blob_fields_.push_back(cursor.SlotAt(field));
}

ErrorCode BatchReader::Read(int32_t cutoff_size, int32_t max_records) {
  const TnxServerTableCursor::Reading reading(table_cursor_);
  batch_.Clear();
  Grow(kEntries);
  // A negative cutoff becomes 0, which yields no entries. For the number of records, 0 or less
  // means no limit.
  const auto cutoff = static_cast<size_t>(std::max(cutoff_size, 0));
  const uint32_t most = max_records > 0 ? static_cast<uint32_t>(max_records) : UINT32_MAX;
  const size_t plain_entry = kLengthSize + cursor_.RecordLength();
  ErrorCode ended = ErrorCode::kSuccess;
  while (!IsError(ended) && Size() < cutoff && count_ < most) {
    // Asked anew each round, as one AddEntry may bring the cursor to a position from which it can
    // walk.
    if (IsPlain()) {
      // Rounds up, because the entry that crosses the cutoff still belongs to the batch. With
      // entries of 104 bytes, a cutoff of 1000 and 8 bytes used, 1095 / 104 gives 10 entries,
      // ending at 1048; 9 would stop at 944.
      const size_t fitting = (cutoff - Size() + plain_entry - 1) / plain_entry;
      ended = AddPlainEntries(static_cast<uint32_t>(std::min<size_t>(fitting, most - count_)));
    } else {
      ended = AddEntry();
    }
  }
  // An entry that could not be read keeps only its length field.
  if (IsError(ended)) {
    const size_t unfinished = Grow(kLengthSize);
    Store<uint32_t>(batch_.Memory(), unfinished, cursor_.RecordLength() + bookmark_size_);
  }
  Store<ErrorCode>(batch_.Memory(), kResult, ended);
  Store<uint32_t>(batch_.Memory(), kCount, count_);
  batch_.Seek(0, TnxStream::Origin::kStart);
  // Other errors, such as the end of the table, travel in the batch's result field while the call
  // succeeds.
  return ended == ErrorCode::kFilterTimeout && count_ == 0 ? ended : ErrorCode::kSuccess;
}

// Returns an offset, since resizing may move the memory and make earlier pointers invalid.
size_t BatchReader::Grow(size_t size) {
  const size_t end = Size();
  batch_.SetSize(static_cast<int64_t>(end + size));
  return end;
}

ErrorCode BatchReader::AddEntry() {
  const size_t entry = Grow(kLengthSize + cursor_.RecordLength() + bookmark_size_);
  const size_t record = entry + kLengthSize;
  ErrorCode error;
  try {
    // This pointer holds only while the batch keeps its size, so AddBlob gets the offset instead.
    std::byte* const to = &batch_.Memory()[record];
    error = forward_ ? cursor_.sbcRecordGetNext(TnxLockType::nxltNoLock, to)
                     : cursor_.sbcRecordGetPrior(TnxLockType::nxltNoLock, to);
    if (!IsError(error) && bookmark_size_ != 0)
      error = cursor_.sbcGetBookmark({to + cursor_.RecordLength(), bookmark_size_});
  } catch (...) {
    error = cursor_.asoConvertException();
  }
  if (IsError(error)) {
    batch_.SetSize(static_cast<int64_t>(entry));
    return error;
  }
  for (const FieldSlot& field : blob_fields_) AddBlob(record, field);
  // Written last, when the BLOBs have been added; it counts everything after the length field.
  Store<uint32_t>(batch_.Memory(), entry, static_cast<uint32_t>(Size() - record));
  ++count_;
  return ErrorCode::kSuccess;
}

// A BLOB that is empty or damaged travels as null. The whole call fails where time or memory runs
// out, or where a result no longer has the BLOB, since the client would take null for the truth.
void BatchReader::AddBlob(size_t record, const FieldSlot& field) {
  if (field.IsNull(&batch_.Memory()[record])) return;
  const auto blob = Load<RefNr>(batch_.Memory(), record + field.offset);
  const size_t block = Grow(kLengthSize);
  uint32_t length = 0;
  bool read = false;
  try {
    // sbcBlobRead writes at the stream's position, which must be the end, right behind the block's
    // length field.
    batch_.Seek(0, TnxStream::Origin::kEnd);
    if (!IsError(table_cursor_.Blobs().sbcBlobGetLength(blob, length)) && length > 0) {
      const ValueMemory memory(cursor_.ServerDatabase().BufferManager(), length);
      read = !IsError(table_cursor_.Blobs().sbcBlobRead(blob, 0, length, batch_)) &&
             Size() == block + kLengthSize + length;
    }
  } catch (const EnxBaseException& error) {
    if (StopsOperation(error) || error.Code() == ErrorCode::kBlobModified) throw;
  }
  if (read) {
    Store<uint32_t>(batch_.Memory(), block, length);
  } else {
    batch_.SetSize(static_cast<int64_t>(block));
    field.SetNull(&batch_.Memory()[record], true);
  }
  // The BLOB number gives way to the block's offset in the batch. No block can start at 0, where
  // the header is.
  Store<uint64_t>(batch_.Memory(), record + field.offset, read ? block : 0);
}

// At a crack or at the far end the walk can't start, so AddEntry takes over and finds the record
// or the error.
bool BatchReader::IsPlain() const {
  const TnxBaseIndexPath& from = table_cursor_.IndexPath();
  const bool can_walk = !from.IsOnCrack() && !(forward_ ? from.IsEof() : from.IsBof());
  return can_walk && &cursor_ == &table_cursor_ && bookmark_size_ == 0 && blob_fields_.empty() &&
         !table_cursor_.HasFilters() && !cursor_.ExtendersWant(TnxEngineAction::eaRecordGet);
}

ErrorCode BatchReader::AddPlainEntries(uint32_t count) {
  const uint32_t length = cursor_.RecordLength();
  const auto add = [&](RecordBatch& records) {
    size_t entry = Grow(records.Count() * (kLengthSize + length));
    for (const std::byte* record : records.Records()) {
      Store<uint32_t>(batch_.Memory(), entry, length);
      std::memcpy(&batch_.Memory()[entry + kLengthSize], record, length);
      entry += kLengthSize + length;
    }
    count_ += records.Count();
    count -= records.Count();
    records.Expect(count);
    // False stops the walk once the quota is used up.
    return count > 0;
  };
  try {
    return table_cursor_.stcWalkOn(forward_, add) ? EndOfTable(forward_) : ErrorCode::kSuccess;
  } catch (...) {
    return cursor_.asoConvertException();
  }
}

}  // namespace nx
