#pragma once

#include <atomic>
#include <cstdint>
#include <exception>
#include <memory>
#include <mutex>
#include <span>
#include <string>

#include "engine/base/function_ref.h"
#include "engine/storage/disk/block_types.h"
#include "engine/storage/disk/file_system.h"
#include "engine/storage/disk/flush_thread.h"
#include "engine/storage/file/buffer_manager.h"
#include "engine/storage/file/encryption_engine.h"
#include "engine/storage/file/known_commits.h"
#include "engine/storage/file/unsynced_writes.h"

namespace nx {

// The most neighbouring blocks that are written at once. The system may keep what came in one write
// as one piece of its cache, and later writes of single blocks take longer the larger the piece is.
inline constexpr size_t kMostBlocksInWrite = 128;

class TnxBaseTransactionMgr;

// The blocks of a table file on the disk: read, coded, written and synced. It knows which writes
// aren't durable yet, repeats them after a failed sync, and refuses changes once one is lost.
//
// Owned by its TnxBaseFile. Any thread may read, sync or make it refuse; the rest is for the one
// whose transaction changes the file.
class DiskFile final : private TnxFlushRequest {
 public:
  // Without a folder there are no journals. With `write_through` every commit waits for the disk.
  DiskFile(std::string name, FileSystem::OpenOptions options, TnxBaseTransactionMgr* folder,
           TnxBufferManager::Counters& counters);
  // Closes the file; a failure to sync it is lost.
  ~DiskFile();
  DiskFile(const DiskFile&) = delete;
  DiskFile& operator=(const DiskFile&) = delete;
  // Syncs and closes the file, and throws if that fails.
  void Close();

  // All that concerns blocks needs their size first. The engine outlives the file.
  void SetBlockSize(TnxBlockSize size);
  void SetEncryptionEngine(const TnxBaseEncryptionEngine* engine) { engine_ = engine; }
  // In blocks.
  void SetGrowth(uint32_t initial_size, uint32_t grow_size);

  [[nodiscard]] const std::string& Name() const { return name_; }
  [[nodiscard]] TnxBaseTransactionMgr* Folder() const { return folder_; }
  [[nodiscard]] TnxOpenMode Mode() const { return file_->Mode(); }
  [[nodiscard]] uint64_t Size() const { return file_->Size(); }
  // False once somebody has removed, moved or replaced the file, or copied another over it.
  // The latter may go unnoticed until the next sync or checkpoint.
  [[nodiscard]] bool IsUntouched() const {
    return file_->IsUntouched(name_) && !(Refuses() && WasReplaced());
  }
  // Throws once somebody has copied another table over this one, or another state of the same
  // table. Whoever writes asks first, once for many blocks.
  void CheckNotReplaced() const;
  // For a commit. A file without its name would take it too, and nobody would ever see it. But a
  // checkpoint goes on: somebody may have moved the file, and want it whole.
  void CheckInPlace() const;
  // The length of the file in blocks, used or not.
  [[nodiscard]] uint32_t BlockCount() const { return block_count_; }
  [[nodiscard]] uint32_t MaxBlocks() const { return max_blocks_; }

  // The first bytes of the file, undecoded.
  void ReadHeader(MutableBytes to);
  // Throws also for a block whose last write the disk has lost.
  void ReadBlock(TnxBlockNumber number, MutableBytes to);

  // Throws where no change could ever get to the disk.
  void CheckWritable() const;
  [[nodiscard]] bool Refuses() const { return refuses_; }
  // From now on. Everybody who wants to change the file hears the first reason.
  void Refuse(const std::exception_ptr& reason);
  // For a checkpoint, which leaves a replaced file alone. Returns true if the file is one.
  bool RefuseIfReplaced();

  // Takes the disk space for blocks up to this one, and for some more.
  void PrepareFlushFile(TnxBlockNumber last_block);
  // The bytes of neighbouring blocks as they stand on the disk, one behind the other.
  void CodeBlocks(TnxBlockNumber first, std::span<const Bytes> blocks, MutableBytes coded) const;
  // What makes a write durable.
  enum class Guard {
    kNone,           // a sync some time later: for ordinary commits, and early writes
    kSharedJournal,  // its journal, until a checkpoint syncs the file
    kOwnSync,        // SyncOwnWrites, before anybody reads the block
  };
  // Writes neighbouring blocks. `first` is the number of the first one.
  void WriteBlocks(TnxBlockNumber first, std::span<const Bytes> blocks, Guard guard);
  // The same for a checkpoint, on any thread. Asks at a moment when nobody else writes whether the
  // blocks are still the committed ones; otherwise it writes nothing and returns false.
  bool WriteCommitted(TnxBlockNumber first, std::span<const Bytes> blocks,
                      FunctionRef<bool()> are_current) {
    CheckNotReplaced();
    return WriteCoded(first, blocks, Guard::kSharedJournal, are_current);
  }
  // Called between transactions: the file has `count` committed blocks. Nobody needs what was
  // written behind them.
  void SetUsedBlocks(uint32_t count);

  // Called before every commit. Repeats a sync that failed, so that no commit builds on lost
  // writes.
  void MakeUpForFailedSync();
  // Makes durable what a fail-safe commit builds on: the name of the file and all earlier writes.
  void PrepareFailSafe();
  // After a failure the next one writes the unsynced blocks again, as it reads them back. If the
  // system has forgotten one meanwhile, the file refuses changes; for one behind the used blocks,
  // syncs only fail until its transaction has ended.
  void Sync();
  // For a fail-safe commit, when all unsynced writes are its own. After a failure it writes all of
  // those blocks again that are in use, or makes the file refuse.
  void SyncOwnWrites();
  void ExpectSync() noexcept { file_->ExpectSync(); }
  // After an ordinary commit.
  void SyncSoon();

 private:
  [[nodiscard]] bool WasReplaced() const { return !commits_.Fit(*file_); }
  bool WriteCoded(TnxBlockNumber first, std::span<const Bytes> blocks, Guard guard,
                  FunctionRef<bool()> are_current);
  // Both with write_mutex_ held.
  void WriteToFile(TnxBlockNumber first, std::span<const Bytes> blocks);
  void WriteAgain();
  void SyncName();
  void FlushFile() noexcept override;

  FileSystem& system_ = FileSystem::Instance();
  const std::string name_;
  TnxBaseTransactionMgr* const folder_;
  TnxBufferManager::Counters& counters_;
  const bool write_through_;
  std::unique_ptr<File> file_;
  const TnxBaseEncryptionEngine* engine_ = nullptr;

  uint32_t block_shift_ = 0;
  std::atomic<uint32_t> block_count_ = 0;
  std::atomic<uint32_t> used_blocks_ = 0;
  uint32_t written_end_ = 0;  // behind the last block that the running transaction has written
  uint32_t max_blocks_ = kNoBlock;
  uint32_t initial_size_ = 1;
  uint32_t grow_size_ = 1;

  std::atomic<bool> new_name_;  // the folder isn't synced since the file was made
  // False until PrepareFailSafe has run: an earlier program may have left the file and its name
  // unsynced.
  bool fail_safe_prepared_ = false;
  bool unprotected_writes_ = true;  // some writes since the last fail-safe commit are in no journal
  std::atomic<bool> refuses_ = false;
  std::once_flag refused_;
  std::exception_ptr reason_;  // set once, before refuses_

  // The system reports a lost write to one sync only, so no other may run until that is noted.
  std::mutex sync_mutex_;
  std::atomic<bool> sync_failed_ = false;  // the last one
  // Keeps a repeated write, and that of a checkpoint, from coming over a newer one.
  std::mutex write_mutex_;
  UnsyncedWrites unsynced_;
  KnownCommits commits_;
};

}  // namespace nx
