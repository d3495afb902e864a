#pragma once

#include <cstdint>
#include <string>

#include "engine/storage/block_types.h"
#include "engine/storage/file_blocks.h"

namespace nx {

class TnxBaseTransaction;
class TnxBufferManager;

enum TnxFileAttribute : uint8_t {
  nxfaTemporary = 1,          // has no file on the disk
  nxfaMemTable = 2,           // with nxfaTemporary: a table that others use too, not just a result
  nxfaTransWriteThrough = 4,  // is being filled, and synced when it is closed
};
using TnxFileAttributes = uint8_t;

// A table file: its form, its place on the disk and its blocks.
//
// Owned by its table and closed when no cursor is left. Sub-engines read and change blocks through
// a TnxBlockAccess only.
class TnxBaseFile {
 public:
  struct Settings {
    TnxFileAttributes attributes = 0;
    // For a new file; an existing one says so itself.
    TnxBlockSize block_size = TnxBlockSize::nxbs4k;
    int32_t version = 30000;
    std::string stream_engine{};
  };

  TnxBaseFile(TnxBufferManager& manager, std::string name, Settings settings);
  TnxBaseFile(const TnxBaseFile&) = delete;
  TnxBaseFile& operator=(const TnxBaseFile&) = delete;

  // Writes block 0 of a new file.
  void AddHeader(TnxBaseTransaction& transaction, uint32_t signature);

  [[nodiscard]] FileBlocks& Blocks() { return blocks_; }

  // "(memory)" for a temporary file.
  [[nodiscard]] std::string FileName() const { return Temporary() ? "(memory)" : name_; }
  [[nodiscard]] bool Temporary() const { return (settings_.attributes & nxfaTemporary) != 0; }
  [[nodiscard]] uint32_t HeaderSignature() const { return signature_; }
  // The most blocks that the file can have.
  [[nodiscard]] uint32_t MaxBlocks() const { return max_blocks_; }
  // Of the engine that created the file.
  [[nodiscard]] int32_t Version() const { return settings_.version; }

 private:
  TnxBufferManager& manager_;
  const std::string name_;
  Settings settings_;
  uint32_t signature_ = 0;
  uint32_t max_blocks_ = kNoBlock;
  FileBlocks blocks_;
};

}  // namespace nx
