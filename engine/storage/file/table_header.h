#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "engine/base/bytes.h"
#include "engine/storage/disk/block_types.h"

namespace nx {

// Block 0 of a table file. Format 2 is written; files of format 1 can still be opened.
//
//     0   4  "NX!1" or "NX!2"
//     4   4  0, the block's number
//     8   8  LSN of the last transaction that changed the file
//    16   1  code of the block size
//    17   2  format 2: length R of the encryption engine's area
//    20   4  U, usable bytes of each block
//    24   4  first block of the free-block map (format 1: of the chain of free blocks), or kNoBlock
//    28   4  free blocks listed in this block (format 1: length of the chain)
//    32   4  used blocks: the file's length without what is reserved behind it
//    36   4  version of the engine that created the file
//    40  32  name of the encryption engine, length first
//    72  32  name of the stream engine, length first
//   104  80  format 2: up to 20 free blocks
//   256   2  format 2: where the sections end, U - R - 1 in a new file
//   258      format 2: directory of the sections, see header_sections.h
//  U-R-1  R  format 2: the encryption engine's area
//
// In format 2 the ID of its owner follows the usable bytes of every other block.
namespace table_header {
inline constexpr uint32_t kFormat1 = BlockSignature("NX!1");
inline constexpr uint32_t kFormat2 = BlockSignature("NX!2");

inline constexpr size_t kBlockSize = 16;
inline constexpr size_t kEncryptionArea = 17;
inline constexpr size_t kUsableBytes = 20;
inline constexpr size_t kFreeHead = 24;
inline constexpr size_t kFreeCount = 28;
inline constexpr size_t kUsedBlocks = 32;
inline constexpr size_t kVersion = 36;
inline constexpr size_t kEncryptionEngine = 40;
inline constexpr size_t kStreamEngine = 72;
inline constexpr size_t kFreeBlocks = 104;
inline constexpr uint32_t kMaxFreeBlocks = 20;
inline constexpr size_t kSectionsEnd = 256;
inline constexpr size_t kSections = 258;
}  // namespace table_header

// What block 0 says about the whole file.
struct TableHeader {
  uint32_t signature = table_header::kFormat2;
  TnxBlockSize block_size = TnxBlockSize::nxbs4k;
  uint32_t usable = 0;
  uint32_t used_blocks = 1;
  int32_t version = 0;
  uint16_t encryption_area = 0;
  std::string encryption_engine{};
  std::string stream_engine{};
};

// Only format 2 is written; another throws kNotSupported.
void WriteTableHeader(MutableBytes block, const TableHeader& header);
// From the first 4 KB of a file. Throws kCannotOpenFile when that is no table file,
// kTableFromNewerVersion, or kCorruptHeader.
TableHeader ReadTableHeader(Bytes block, std::string_view file_name);
// The encryption engine's area; empty where there is none.
MutableBytes EncryptionArea(MutableBytes block);

// What the format adds behind the usable bytes of each block. Throws kHeaderAccessNotSupported for
// an unknown signature.
uint32_t GetAdditionalReservedSpace(uint32_t signature);

}  // namespace nx
