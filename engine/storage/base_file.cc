/*
 * Sets up a table file and, for a new one, writes block 0, whose header records the block size,
 * usable size and version that the file was created with.
 */
#include "engine/storage/base_file.h"

#include <utility>

#include "engine/storage/buffer_manager.h"
#include "engine/storage/table_header.h"

namespace nx {

// blocks_ is declared last, so the name and settings are already in place when it gets *this.
TnxBaseFile::TnxBaseFile(TnxBufferManager& manager, std::string name, Settings settings)
    : manager_(manager),
      name_(std::move(name)),
      settings_(std::move(settings)),
      blocks_(*this, manager.Cache()) {}

void TnxBaseFile::AddHeader(TnxBaseTransaction& transaction, uint32_t signature) {
  signature_ = signature;
  const uint32_t size = BlockSizeBytes(settings_.block_size);
  const uint32_t reserved = GetAdditionalReservedSpace(signature);
  // The format has to be set before AddBlock, which is given no size of its own.
  blocks_.SetFormat(
      {.size = size, .usable = size - reserved, .owners = reserved != 0, .file_name = FileName()});
  WriteTableHeader({blocks_.AddBlock(transaction, 0, 0), size},
                   {.signature = signature,
                    .block_size = settings_.block_size,
                    .usable = size - reserved,
                    .version = settings_.version,
                    .stream_engine = settings_.stream_engine});
  blocks_.SetUsedBlocks(1);
}

}  // namespace nx
