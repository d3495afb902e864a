#include "engine/storage/file/table_header.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/locale/code_page.h"
#include "engine/base/thread/thread_context.h"

namespace nx {
namespace {

constexpr size_t kNameLength = 31;

void StoreName(MutableBytes block, size_t offset, std::string_view name) {
  name = name.substr(0, kNameLength);
  Store<uint8_t>(block, offset, static_cast<uint8_t>(name.size()));
  std::ranges::copy(std::as_bytes(std::span(name)), block.begin() + offset + 1);
}

std::string LoadName(Bytes block, size_t offset) {
  const size_t length = Load<uint8_t>(block, offset);
  if (length > kNameLength) throw EnxServerException(ErrorCode::kCorruptHeader);
  return FromAnsi(AnsiText(block.subspan(offset + 1, length)));
}

}  // namespace

void WriteTableHeader(MutableBytes block, const TableHeader& header) {
  if (header.signature != table_header::kFormat2)
    throw EnxServerException(ErrorCode::kNotSupported, "Can't create new files with v1 header");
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
  Store<uint16_t>(block, table_header::kSectionsEnd,
                  static_cast<uint16_t>(header.usable - header.encryption_area - 1));
}

TableHeader ReadTableHeader(Bytes block, std::string_view file_name) {
  TableHeader header{.signature = Load<uint32_t>(block)};
  if (header.signature != table_header::kFormat1 && header.signature != table_header::kFormat2)
    throw EnxServerException(
        ErrorCode::kCannotOpenFile,
        fmt::format("\"{}\" is not a VuzovIZ formatted file, or its file header is corrupt",
                    file_name));
  header.version = Load<int32_t>(block, table_header::kVersion);
  if (header.version > nxEngineVersion)
    throw EnxServerException(
        ErrorCode::kTableFromNewerVersion,
        fmt::format("Table \"{}\" was created with version {:5.4f} of VuzovIZ, which is newer than "
                    "this server's version ({:5.4f}).",
                    file_name, header.version / 10000.0, nxEngineVersion / 10000.0));
  header.block_size = Load<TnxBlockSize>(block, table_header::kBlockSize);
  header.usable = Load<uint32_t>(block, table_header::kUsableBytes);
  header.used_blocks = Load<uint32_t>(block, table_header::kUsedBlocks);
  if (static_cast<uint8_t>(header.block_size) >= kFileBlockSizes || header.used_blocks == 0)
    throw EnxServerException(ErrorCode::kCorruptHeader);
  header.encryption_area = Load<uint16_t>(block, table_header::kEncryptionArea);
  header.encryption_engine = LoadName(block, table_header::kEncryptionEngine);
  header.stream_engine = LoadName(block, table_header::kStreamEngine);
  return header;
}

MutableBytes EncryptionArea(MutableBytes block) {
  if (Load<uint32_t>(block) == table_header::kFormat1) return {};
  const size_t size = Load<uint16_t>(block, table_header::kEncryptionArea);
  const size_t end = Load<uint32_t>(block, table_header::kUsableBytes) - 1;
  if (size > end - table_header::kSections) throw EnxServerException(ErrorCode::kCorruptHeader);
  return block.subspan(end - size, size);
}

uint32_t GetAdditionalReservedSpace(uint32_t signature) {
  switch (signature) {
    case table_header::kFormat1:
      return 0;
    case table_header::kFormat2:
      return 4;
    default:
      throw EnxServerException(ErrorCode::kHeaderAccessNotSupported);
  }
}

}  // namespace nx
