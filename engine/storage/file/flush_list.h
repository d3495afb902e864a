#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "engine/storage/disk/block_types.h"
#include "engine/storage/file/disk_file.h"
#include "engine/storage/file/transaction.h"
#include "engine/storage/journal/commit_mark.h"
#include "engine/storage/journal/shared_journals.h"

namespace nx {

class FileBlocks;
class JournalRecords;
class OwnJournals;
class TnxBaseReplicationLog;
class TnxBaseTransactionMgr;
enum class TnxJournalKind : uint32_t;

// Brings an outermost commit to the disk, before it becomes visible.
//
// docs/design/commit.md follows a commit step by step. Used once, by the transaction's thread,
// which holds the table locks meanwhile; others go on reading the old blocks. Must be destroyed
// only when readers see the new blocks, since checkpoints wait for that.
class TnxFlushList {
 public:
  explicit TnxFlushList(TnxBaseTransaction& transaction);

  // Afterwards CommitTransaction makes the commit visible and can't fail. That of a fail-safe
  // transaction is durable, any other soon will be. When this throws, the files are as they were,
  // or will be before their next commit, and the transaction may go on; or they refuse all further
  // changes until recovery has made them so. Only where the message says that it is in doubt,
  // recovery may find the whole commit instead. What CheckState objects to is refused with its
  // code.
  void Flush();

 private:
  struct Change {
    size_t file;  // in files_
    int order;    // blocks of a lower order are written first
    TnxBlockNumber number;
    const TnxModifiedBlock* version;
    TnxLSN old_lsn = 0;  // that of the block before the commit; 0 for a new one
  };

  void CollectChanges();
  // Null where the commit can't share the journals of its folder.
  [[nodiscard]] SharedJournals* Shared(TnxJournalKind kind) const;
  [[nodiscard]] size_t ChangedBytes() const;
  void PrepareFiles(bool shared);

  void FlushWithSharedJournal(SharedJournals& journals);
  void FlushAlone(TnxJournalKind kind);
  enum class Tables { kOld, kMixed, kNew };  // what they hold on the disk
  bool Undo(OwnJournals& journals, Tables& tables);
  bool LeaveToRecovery(OwnJournals& journals, TnxJournalKind kind, Tables tables);
  void WriteJournals(OwnJournals& journals, TnxJournalKind kind);
  void AddImage(JournalRecords& records, const Change& change, JournalRecords::Image image);
  void WriteTables();
  void WriteRun(std::span<const Change> run);
  void SyncTables();
  void RestoreTables();

  void Replicate(TnxBaseReplicationLog& log) noexcept;
  void WriteTo(TnxBaseReplicationLog& log);

  // Keeps the blocks that will be overwritten: readers still see them, and an undo needs them.
  void KeepOldBlocks();
  // Called when the table files still have the old blocks, or have them again.
  void ReleaseOldBlocks();
  // True if the block had a content before the transaction.
  [[nodiscard]] bool Existed(const Change& change) const;

  TnxBaseTransaction& transaction_;
  const bool fail_safe_;
  const DiskFile::Guard guard_;
  std::vector<FileBlocks*> files_;
  std::vector<JournalledFile*> journalled_files_;  // the same
  std::vector<CommitMark> marks_;                  // of the same
  std::vector<TnxBaseTransactionMgr*> folders_;
  std::vector<Change> changes_;  // in the order in which they are written
  std::vector<Bytes> run_;
  std::vector<std::byte> brought_;  // blocks that had left memory
  std::optional<SharedJournals::Commit> durable_;
};

}  // namespace nx
