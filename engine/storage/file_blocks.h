#pragma once

#include <atomic>
#include <cstdint>

#include "engine/storage/block_format.h"
#include "engine/storage/block_table.h"
#include "engine/storage/block_types.h"

namespace nx {

class TnxBaseFile;
class TnxBaseTransaction;
class TnxBaseTransactionLevel;

// The blocks of one file as its readers and its writer see them: the committed ones, the versions
// of the transaction that changes the file, and what is kept for snapshots.
//
// Blocks are whole here, with what the file format keeps behind the usable bytes. What
// TnxBlockAccess says of its operations holds for those of the same name.
class FileBlocks {
 public:
  FileBlocks(TnxBaseFile& file, BlockCache& cache);
  ~FileBlocks();
  FileBlocks(const FileBlocks&) = delete;
  FileBlocks& operator=(const FileBlocks&) = delete;

  // Once the header says how, before any other use.
  void SetFormat(BlockFormat format);
  [[nodiscard]] const BlockFormat& Format() const { return format_; }

  const std::byte* GetBlock(const TnxBaseTransaction* transaction, TnxBlockNumber number,
                            int32_t owner);
  std::byte* DirtyBlock(TnxBaseTransaction& transaction, TnxBlockNumber number, int32_t owner);
  // The block begins anew in this level, with nothing but its number and its owner.
  std::byte* AddBlock(TnxBaseTransaction& transaction, TnxBlockNumber number, int32_t owner);
  // Nobody reads the block's bytes any more; a temporary file needn't keep them.
  void DiscardBlock(TnxBaseTransaction& transaction, TnxBlockNumber number);

  // How many blocks there are for the transaction, block 0 included.
  [[nodiscard]] uint32_t UsedBlocks(const TnxBaseTransaction* transaction) const {
    return Attached(transaction) ? transaction_used_blocks_ : used_blocks_.load();
  }
  // The transaction has changed the number in block 0.
  void SetUsedBlocks(uint32_t count) { transaction_used_blocks_ = count; }

  // The ends of a version, for the buffer manager: everybody reads it, nobody does, or it goes to
  // the enclosing level. There a version of the same block may take its bytes over, which returns
  // false.
  void Publish(TnxModifiedBlock& version);
  void Rollback(TnxModifiedBlock& version);
  bool MoveOut(TnxModifiedBlock& version);
  // What follows when all versions of a level have gone that way.
  void LevelPublished();
  void LevelRolledBack(const TnxBaseTransactionLevel& level);
  void LevelMovedOut(const TnxBaseTransactionLevel& level);

 private:
  [[nodiscard]] bool Attached(const TnxBaseTransaction* transaction) const {
    return transaction != nullptr && transaction_.load(std::memory_order_relaxed) == transaction;
  }

  void Attach(TnxBaseTransaction& transaction);
  void Detach();
  // In the innermost level; its bytes are still to be filled.
  TnxModifiedBlock& NewVersion(TnxBaseTransaction& transaction, TnxBlockNumber number);
  const std::byte* Committed(TnxBlockNumber number);

  TnxBaseFile& file_;
  BlockCache& cache_;
  BlockFormat format_;
  BlockTable table_;

  std::atomic<uint32_t> used_blocks_ = 0;
  // The transaction that changes the file, the level that began to, and how many blocks it sees.
  std::atomic<TnxBaseTransaction*> transaction_ = nullptr;
  TnxBaseTransactionLevel* level_ = nullptr;
  uint32_t transaction_used_blocks_ = 0;
};

}  // namespace nx
