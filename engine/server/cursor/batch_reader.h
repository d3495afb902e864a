#pragma once

#include <cstdint>
#include <vector>

#include "engine/base/error_code.h"
#include "engine/base/stream/stream.h"
#include "engine/dictionary/record/fields_source.h"
#include "engine/interface/cursor_types.h"

namespace nx {

class TnxServerBaseCursor;
class TnxServerTableCursor;

// One call of RecordGetBatch: fills a stream with the cursor's next records, all as of one moment.
class BatchReader {
 public:
  BatchReader(TnxServerBaseCursor& cursor, TnxRecordGetBatchExOptions options, bool forward,
              TnxMemoryStream& batch);

  // The code that ended the reading is stored in the batch. It is also returned if a filter has
  // found nothing in its time.
  ErrorCode Read(int32_t cutoff_size, int32_t max_records);

 private:
  [[nodiscard]] size_t Size() const { return batch_.Memory().size(); }
  // Makes room at the end and returns where it begins.
  size_t Grow(size_t size);
  ErrorCode AddEntry();
  void AddBlob(size_t record, const FieldSlot& field);
  // True if the batch gets nothing but plain records, no filter or extender has to be asked, and a
  // walk can begin where the cursor stands.
  [[nodiscard]] bool IsPlain() const;
  ErrorCode AddPlainEntries(uint32_t count);

  TnxServerBaseCursor& cursor_;
  TnxServerTableCursor& table_cursor_;
  const bool forward_;
  TnxMemoryStream& batch_;
  const uint32_t bookmark_size_;
  std::vector<FieldSlot> blob_fields_;
  uint32_t count_ = 0;
};

}  // namespace nx
