#pragma once

#include <cstdint>

#include "engine/base/bytes.h"
#include "engine/interface/engine_types.h"

namespace nx {

// What the operations of cursors take and answer. The numbers of the enumerators are sent to peers.

// What becomes of BLOBs when records are copied: null, a copy, or a link to the original.
enum class TnxBlobCopyMode : uint8_t { nxbcmNoCopy, nxbcmCopyFull, nxbcmCreateLink };

// Each option leaves out what the option before it leaves out, and more.
enum class TnxRecordCountOption : uint8_t {
  rcoTotalRecordCount,
  rcoTotalKeyCount,
  rcoRangedKeyCount,
  rcoServerFilteredKeyCount,
  rcoClientFilteredKeyCount,
};

struct TnxRecordGetBatchExOptions {
  bool gboBlobs = false;
  bool gboBookmarks = false;
  bool gboBackwards = false;  // travels with requests; the direction is an argument of its own
};

// The first fields of a key of the cursor's index.
struct KeyValue {
  Bytes data;           // a record that has the values; empty for the open end of a range
  bool direct = false;  // the data are a key, not a record
  // Only the first `field_count` fields count, and then the first `partial_length` characters of
  // the next field. If both are 0, all fields count.
  uint32_t field_count = 0;
  uint32_t partial_length = 0;
};

struct RangeEnd {
  KeyValue key;
  bool inclusive = true;
};

// Records travel in batches of this form, both ways:
//
//   0  4  the code that ended the reading; means nothing to an insert
//   4  4  number of entries
//   8     the entries, each:
//           4  length of the rest of the entry
//              the record
//              its bookmark, if it was asked for
//              for each BLOB field that isn't null: 4 bytes of length, and the content
//
// Where BLOBs travel, their fields hold the offset of their length in the batch.
namespace record_batch {
inline constexpr size_t kResult = 0;
inline constexpr size_t kCount = 4;
inline constexpr size_t kEntries = 8;
inline constexpr size_t kLengthSize = 4;
}  // namespace record_batch

}  // namespace nx
