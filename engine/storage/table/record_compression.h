#pragma once

#include "engine/dictionary/record/record_layout.h"

namespace nx {

// Records without the bytes that say nothing. The null flags of all fields come first; fields that
// are null take no more, and texts only their characters:
//
//   nxtShortString  a length byte, the characters
//   nxtNullString   the characters, a zero byte
//   nxtWideString   the characters, a zero character
//   others          the field as it is
//
// Writes at most a record's length; returns how much.
uint32_t CompressRecord(const RecordLayout& layout, const std::byte* record, std::byte* target);

// Returns false when the bytes end before the record does: the fields that are missing are null
// then.
bool DecompressRecord(const RecordLayout& layout, Bytes source, std::byte* record);

}  // namespace nx
