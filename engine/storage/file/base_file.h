#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>

#include "engine/base/function_ref.h"
#include "engine/dictionary/descriptor/storage_descriptors.h"
#include "engine/storage/disk/block_types.h"
#include "engine/storage/disk/file_system.h"
#include "engine/storage/file/encryption_engine.h"
#include "engine/storage/file/file_blocks.h"

namespace nx {

class DiskFile;
class TnxBaseTransaction;
class TnxBaseTransactionMgr;
class TnxBufferManager;
struct TableHeader;

enum TnxFileAttribute : uint8_t {
  nxfaTemporary = 1,  // has no file on the disk
  nxfaMemTable = 2,   // with nxfaTemporary: a table that others use too, not just a result
};
using TnxFileAttributes = uint8_t;

enum class TnxBlockIteratorResult { birContinue, birStop };

// A table file: what its header says, its blocks on the disk in a DiskFile, and in FileBlocks
// everywhere else.
//
// Owned by its table. Opened with OpenFile (unless it is temporary), then made usable with
// AddHeader or ReadHeader. Sub-engines read and change blocks through a TnxBlockAccess only.
class TnxBaseFile final {
 public:
  struct Settings {
    TnxFileAttributes attributes = 0;
    bool for_server = false;  // uses the server's encryption engines
    // Of the folder; has the journals for fail-safe transactions. Without it there are none.
    TnxBaseTransactionMgr* transactions = nullptr;
    // How many blocks of the table's files are kept for snapshots; outlives the file.
    std::atomic<size_t>* kept_blocks = nullptr;
    // How the file grows, in blocks.
    uint32_t initial_size = 1;
    uint32_t grow_size = 1;
    // For new files; existing ones say so themselves.
    TnxBlockSize block_size = TnxBlockSize::nxbs4k;
    int32_t version = 30000;  // of the engine
    std::string encryption_engine{};
    std::string stream_engine{kDefaultEngine};
  };
  using Passwords = TnxBaseEncryptionEngine::Passwords;

  // The name is the full path.
  TnxBaseFile(TnxBufferManager& manager, std::string name, Settings settings);
  // Closes the file; a failure to sync it is lost.
  ~TnxBaseFile();
  TnxBaseFile(const TnxBaseFile&) = delete;
  TnxBaseFile& operator=(const TnxBaseFile&) = delete;

  // The name becomes that on the disk, which may differ in case. A file that may only be read is
  // opened so, whatever was asked. With `write_through` every commit waits for the disk. Throws
  // kWriteFailure for a file that can't be recovered yet after a failure of the disk.
  void OpenFile(TnxOpenMode mode, TnxShareMode share, bool write_through, bool create);
  // Syncs and closes the file, and throws if that fails. Its blocks must not be used any more.
  void CloseFile();

  // Writes block 0 of a new file.
  void AddHeader(TnxBaseTransaction& transaction, Passwords passwords, uint32_t signature);
  // Reads block 0. Returns whether the passwords allow nothing but reading.
  bool ReadHeader(Passwords passwords);

  [[nodiscard]] FileBlocks& Blocks() { return *blocks_; }
  // None for a file that isn't encrypted.
  [[nodiscard]] TnxBaseEncryptionEngine* EncryptionEngine() const { return engine_.get(); }

  [[nodiscard]] const std::string& Name() const { return name_; }
  // For messages; "(memory)" for a temporary file.
  [[nodiscard]] std::string FileName() const { return Has(nxfaTemporary) ? "(memory)" : name_; }
  // The full path for a file name that a client gave. A relative one starts at the folder of the
  // table, also for a table in memory. Either slash separates folders.
  [[nodiscard]] std::string ExpandRelativeFileName(std::string_view name) const;
  [[nodiscard]] TnxOpenMode OpenMode() const;
  [[nodiscard]] bool Has(TnxFileAttribute attribute) const {
    return (settings_.attributes & attribute) != 0;
  }
  // The file must be open.
  void SetGrowth(uint32_t initial_size, uint32_t grow_size);
  [[nodiscard]] uint32_t HeaderSignature() const { return signature_; }
  [[nodiscard]] int32_t Version() const { return settings_.version; }
  [[nodiscard]] const std::string& StreamEngineName() const { return settings_.stream_engine; }
  // The most blocks that the file can have.
  [[nodiscard]] uint32_t MaxBlocks() const;
  // The length of the file on the disk in blocks, used or not.
  [[nodiscard]] uint32_t PhysicalBlockCount() const;
  // In bytes: on the disk, or the usable ones of all blocks of a temporary file.
  [[nodiscard]] uint64_t FileSize();

  // For recovery, which has the file to itself. Visits every block of the file, used or not,
  // whatever it contains, as it was last committed. A block that can't be read comes as an empty
  // one.
  TnxBlockIteratorResult IterateBlocks(
      FunctionRef<TnxBlockIteratorResult(TnxBlockNumber, Bytes)> iterator);

 private:
  [[nodiscard]] uint32_t ReservedSpace(uint32_t signature) const;
  void MakeBlocks(const TableHeader& header);

  TnxBufferManager& manager_;
  std::string name_;
  Settings settings_;
  uint32_t signature_ = 0;

  std::unique_ptr<TnxBaseEncryptionEngine> engine_;
  std::unique_ptr<DiskFile> disk_;  // none of a temporary file
  std::optional<FileBlocks> blocks_;
};

}  // namespace nx
