#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <span>
#include <string>
#include <vector>

#include "engine/storage/cache/block_table.h"
#include "engine/storage/cache/snapshot.h"
#include "engine/storage/disk/block_types.h"
#include "engine/storage/file/block_format.h"
#include "engine/storage/file/changed_file.h"
#include "engine/storage/journal/journalled_file.h"

namespace nx {

class DiskFile;
class TnxBaseTransaction;
class TnxBufferManager;

// The blocks of one open file as its readers and its writer see them: the committed ones, the
// versions of the transaction that changes the file, and what is kept for snapshots.
//
// Blocks are whole here, with what the file format keeps behind the usable bytes. What
// TnxBlockAccess says of its operations holds for those of the same name.
class FileBlocks final : public ChangedFile, public JournalledFile {
 public:
  // Without a disk the blocks are all there is of the file. Of the used blocks that its header
  // counts, the last ones may be missing on the disk; then no block can be added.
  FileBlocks(DiskFile* disk, bool has_snapshots, TnxBufferManager& manager, BlockFormat format,
             uint32_t used_blocks, uint32_t missing_blocks);
  // Forgets every block, those of a transaction that goes on included.
  ~FileBlocks();
  FileBlocks(const FileBlocks&) = delete;
  FileBlocks& operator=(const FileBlocks&) = delete;

  [[nodiscard]] const BlockFormat& Format() const { return format_; }
  void SetMaxID(int32_t id) { format_.max_id = id; }
  [[nodiscard]] DiskFile* Disk() const { return disk_; }

  const std::byte* GetBlock(const TnxBaseTransaction* transaction, TnxBlockNumber number,
                            int32_t owner);
  void ExpectBytes(TnxBlockNumber number, size_t offset, size_t size) const;
  void ExpectPlace(TnxBlockNumber number) const { __builtin_prefetch(table_.Find(number)); }
  std::byte* DirtyBlock(TnxBaseTransaction& transaction, TnxBlockNumber number, int32_t owner);
  // The block begins anew in this level, with nothing but its number and its owner.
  std::byte* AddBlock(TnxBaseTransaction& transaction, TnxBlockNumber number, int32_t owner);
  // The block, which the level has for change, belongs to nobody any more. A file without a disk
  // needn't keep its bytes.
  void DiscardBlock(TnxBaseTransaction& transaction, TnxBlockNumber number);

  // How many blocks there are for the transaction, block 0 included.
  [[nodiscard]] uint32_t UsedBlocks(const TnxBaseTransaction* transaction);
  // The number of the transaction that has changed the committed file last; 0 for a new file.
  [[nodiscard]] TnxLSN LastCommit();
  // The transaction has changed the number in block 0.
  void SetUsedBlocks(uint32_t count) { transaction_used_blocks_ = count; }

  // For a commit whose blocks only a shared journal has: they stay in memory, or in the temporary
  // storage, until a checkpoint has written them.
  void LeaveToCheckpoint() { left_to_checkpoint_ = true; }
  // The committed bytes where the file hasn't got them yet, else nothing.
  Bytes MissingInFile(TnxBlockNumber number);
  // What checkpoints have written since the last commit needn't stay in memory any more.
  void NoteCheckpoints();

  // Called before a commit overwrites a block in the file that others may still want to read. Keeps
  // the old bytes in memory and returns them.
  Bytes KeepCommitted(TnxBlockNumber number);
  // Ends KeepCommitted for a block whose old bytes are still in the file, or are there again.
  void ReleaseCommitted(TnxBlockNumber number);
  // An ordinary commit has failed, and so has its undoing. The old bytes stay kept, and go back to
  // the disk before the next commit, or when the file is closed.
  void OweCommitted(TnxBlockNumber number);
  void WriteOwedBlocks();
  // The bytes of a version, which stays where it is; `room` takes them where that isn't memory.
  Bytes PeekVersion(const TnxModifiedBlock& version, MutableBytes room) const;

  [[nodiscard]] const std::string& Name() const override;
  [[nodiscard]] TnxBaseTransactionMgr* Folder() const override;
  void MakeDurable(std::span<const TnxBlockNumber> blocks) override;
  void Refuse(const std::exception_ptr& reason) override;
  [[nodiscard]] bool Refuses() const override;

  void Publish(TnxModifiedBlock& version, uint64_t commit) override;
  void Rollback(TnxModifiedBlock& version) override;
  bool MoveOut(TnxModifiedBlock& version) override;
  void LevelPublished() override;
  void LevelRolledBack(const TnxBaseTransactionLevel& level) override;
  void LevelMovedOut(const TnxBaseTransactionLevel& level) override;
  void PutAside(TnxModifiedBlock& version) override;
  [[nodiscard]] bool HasSnapshots() const override { return has_snapshots_; }
  [[nodiscard]] FileSnapshots& Snapshots() override { return snapshots_; }

 private:
  [[nodiscard]] bool Attached(const TnxBaseTransaction* transaction) const {
    return transaction != nullptr && transaction_.load(std::memory_order_relaxed) == transaction;
  }
  void Attach(TnxBaseTransaction& transaction);
  void Detach();

  // Null for a transaction that sees what is committed.
  const TnxFileSnapShotLink* SnapshotLink(const TnxBaseTransaction& transaction);
  // Finds a committed or kept block and brings it into memory.
  const std::byte* Bring(TnxBlockNumber number, const TnxFileSnapShotLink* snapshot);
  const std::byte* Load(BlockContent& content, TnxBlockNumber number);
  // The bytes of a version, brought into memory if necessary.
  const std::byte* VersionBytes(TnxModifiedBlock& version);
  // The bytes of the innermost level's version. If there is none yet it is made, with undefined
  // content.
  std::byte* NewVersion(TnxBaseTransaction& transaction, TnxBlockNumber number, int32_t owner);
  // Returns the old place, whose bytes now belong to the caller.
  BlockPlace SetPlace(TnxModifiedBlock& version, BlockPlace place);
  void Retire(BlockPlace place) { cache_.Retire(place, format_.block_size); }
  [[nodiscard]] bool WriteEarly(const TnxModifiedBlock& version);
  void FinishWithDisk() noexcept;
  void LeaveOwedBlocksToRecovery(const std::exception_ptr& reason);

  DiskFile* const disk_;
  TnxBufferManager& manager_;
  BlockCache& cache_;
  BlockFormat format_;
  const bool has_snapshots_;
  BlockTable table_;
  const uint32_t missing_blocks_;
  std::atomic<uint32_t> used_blocks_;
  FileSnapshots snapshots_;

  // The transaction that changes the file, the level that began to, and how many blocks it sees.
  std::atomic<TnxBaseTransaction*> transaction_ = nullptr;
  TnxBaseTransactionLevel* level_ = nullptr;
  uint32_t transaction_used_blocks_ = 0;
  bool left_to_checkpoint_ = false;
  std::vector<TnxBlockNumber> owed_;  // used by whoever commits
  TnxLSN owed_since_ = 0;             // the transaction whose commit has failed

  // The block as this transaction has left it.
  struct Written {
    TnxBlockNumber number;
    TnxLSN lsn;
  };
  std::mutex written_mutex_;
  std::vector<Written> written_;  // by checkpoints; guarded by written_mutex_
};

}  // namespace nx
