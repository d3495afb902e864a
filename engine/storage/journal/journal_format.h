#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>

#include "engine/storage/disk/block_types.h"
#include "engine/storage/disk/file_system.h"

// The parts of a journal file, as journal.h draws them.
namespace nx::journal_format {

// Of a journal file's name.
inline constexpr std::string_view kExtension = ".n$2";

inline constexpr uint32_t kHeaderSignature = BlockSignature("NXJH");
inline constexpr size_t kFlag = 4;
inline constexpr size_t kKind = 8;
inline constexpr size_t kHeaderSize = 12;
inline constexpr uint32_t kComplete = 0xFFFFFFFF;
inline constexpr uint32_t kIncomplete = 0;

inline constexpr uint32_t kRecordSignature = BlockSignature("NXJR");
inline constexpr size_t kNumber = 4;
inline constexpr size_t kBlockSize = 8;
inline constexpr size_t kImage = 9;
inline constexpr size_t kMarks = 10;
inline constexpr size_t kPath = 12;
inline constexpr size_t kCommitBefore = 220;
inline constexpr size_t kCommitAfter = 228;
inline constexpr size_t kSeal = 236;
inline constexpr size_t kRecordSize = 268;
inline constexpr uint8_t kBefore = 0xFF;
inline constexpr uint16_t kHasCommit = 1;
inline constexpr uint16_t kHasSeal = 2;
inline constexpr size_t kMostPath = 255;
inline constexpr size_t kMostPathWithMarks = kCommitBefore - kPath - 1;
// In a path: the folder of the journal.
inline constexpr std::string_view kOwnFolder = "?/";

inline void WriteFlag(File& journal, uint32_t flag) {
  std::array<std::byte, sizeof(flag)> bytes;
  Store<uint32_t>(bytes, 0, flag);
  journal.WriteAt(kFlag, bytes);
}

}  // namespace nx::journal_format
