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

inline constexpr uint32_t kRecordSignature = BlockSignature("NXJR");
inline constexpr size_t kNumber = 4;
inline constexpr size_t kBlockSize = 8;
inline constexpr size_t kImage = 9;
inline constexpr size_t kPath = 12;
inline constexpr size_t kRecordSize = 268;
inline constexpr uint8_t kBefore = 0xFF;
inline constexpr size_t kMostPath = 255;
// In a path: the folder of the journal.
inline constexpr std::string_view kOwnFolder = "?/";

inline void WriteFlag(File& journal, bool complete) {
  std::array<std::byte, sizeof(kComplete)> flag;
  Store<uint32_t>(flag, 0, complete ? kComplete : 0);
  journal.WriteAt(kFlag, flag);
}

}  // namespace nx::journal_format
