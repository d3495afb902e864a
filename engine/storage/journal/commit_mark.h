#pragma once

#include <optional>

#include "engine/storage/disk/block_types.h"
#include "engine/storage/disk/file_system.h"

namespace nx {

// What a commit does to a table file, told by the file itself: its block 0 has the number of the
// transaction that changed it last. So a journal knows its table files by more than their names.
struct CommitMark {
  TnxLSN before = 0;  // 0 for a new file
  TnxLSN after = 0;
  bool operator==(const CommitMark&) const = default;
};

// The number in block 0. Nothing for a file that doesn't begin like a table: it is new, or damaged.
std::optional<TnxLSN> LastCommitIn(File& file);

}  // namespace nx
