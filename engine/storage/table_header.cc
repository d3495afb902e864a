/*
 * Writes the header block of a new table file, and tells how many more bytes a header format
 * reserves.
 */
#include "engine/storage/table_header.h"

#include <algorithm>

namespace nx {
namespace {

constexpr size_t kNameLength = 31;

// A name takes a length byte and up to 31 characters. A longer one is cut without an error: 40
// characters are stored as 31.
void StoreName(MutableBytes block, size_t offset, std::string_view name) {
  name = name.substr(0, kNameLength);
  Store<uint8_t>(block, offset, static_cast<uint8_t>(name.size()));
  std::ranges::copy(std::as_bytes(std::span(name)), block.begin() + offset + 1);
}

}  // namespace

void WriteTableHeader(MutableBytes block, const TableHeader& header) {
  if (header.signature != table_header::kFormat2)
    throw EnxServerException(ErrorCode::kNotSupported, "Can't create new files with v1 header");
  // Clears the block first, so fields not set below and the space behind short names read as zero.
  std::ranges::fill(block, std::byte{0});
  Store<uint32_t>(block, block_header::kSignature, header.signature);
  Store<TnxBlockSize>(block, table_header::kBlockSize, header.block_size);
  Store<uint16_t>(block, table_header::kEncryptionArea, header.encryption_area);
  Store<uint32_t>(block, table_header::kUsableBytes, header.usable);
  Store<uint32_t>(block, table_header::kFreeHead, kNoBlock);
  Store<uint32_t>(block, table_header::kUsedBlocks, header.used_blocks);
  Store<int32_t>(block, table_header::kVersion, header.version);
  StoreName(block, table_header::kEncryptionEngine, header.encryption_engine);
  StoreName(block, table_header::kStreamEngine, header.stream_engine);
  // The offset of the last byte before the encryption area: 4092 usable bytes and no such area
  // give 4091.
  Store<uint16_t>(block, table_header::kSectionsEnd,
                  static_cast<uint16_t>(header.usable - header.encryption_area - 1));
}

uint32_t GetAdditionalReservedSpace(uint32_t signature) {
  switch (signature) {
    case table_header::kFormat1:
      return 0;
    case table_header::kFormat2:
      return 4;
    default:
      // An unknown signature throws, as answering 0 would pass it off as the first format.
      throw EnxServerException(ErrorCode::kHeaderAccessNotSupported);
  }
}

}  // namespace nx
