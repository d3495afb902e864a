#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "engine/base/bytes.h"
#include "engine/storage/journal/journal_format.h"

namespace nx {

// Says whether a journal is whole. So its flag needn't wait until its records are durable: both are
// written together, and synced once.
//
// The seal stands in the first record, at the end of the field for the path. No disk writes it
// without the flag, since both are in one sector:
//
//   236   8  number in the name of this journal
//   244   8  number of the last journal of the folder that was durable before it, or 0
//   252   8  size of all records; copies of the last one may follow
//   260   8  XXH3 checksum of all records, without these 8 bytes
struct JournalSeal {
  // Nothing if this record, the first one of a journal, has no seal.
  static std::optional<JournalSeal> In(Bytes record);

  // Only where the path leaves room, as for a CommitMark.
  static bool HasRoom(Bytes record) {
    return Load<uint8_t>(record, journal_format::kPath) <= journal_format::kMostPathWithMarks;
  }
  // The pieces are all records; the first piece is `record`.
  static void WriteTo(MutableBytes record, std::span<const Bytes> pieces, uint64_t number,
                      uint64_t durable_before);
  // True if these are the records that were sealed.
  [[nodiscard]] bool Holds(Bytes records) const;

  // The number in the name of a journal.
  static uint64_t NumberOf(std::string_view path);

  uint64_t number;
  uint64_t durable_before;
  uint64_t size;
  uint64_t checksum;
};

}  // namespace nx
