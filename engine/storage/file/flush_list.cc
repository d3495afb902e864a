#include "engine/storage/file/flush_list.h"

#include <algorithm>
#include <iterator>
#include <tuple>

#include "engine/storage/cache/block_scope.h"
#include "engine/storage/file/disk_file.h"
#include "engine/storage/file/file_blocks.h"
#include "engine/storage/file/replication_log.h"
#include "engine/storage/journal/own_journals.h"

namespace nx {
namespace {

using Guard = DiskFile::Guard;
using Image = JournalRecords::Image;

// After this many blocks of a large fail-safe commit, the disk is told to begin with the sync while
// the rest is being written.
constexpr size_t kSyncAhead = 1024;
// The most bytes of a journal that are held in memory. A commit with more gets a journal of its
// own: the two more syncs matter little to such a commit, and small commits needn't wait for it.
constexpr size_t kMostRecords = size_t{1} << 20;

// New blocks at the end of the file come first, then changed ones, then blocks 1 and 2, and block 0
// at last.
int WriteOrder(TnxBlockNumber number, uint32_t physical_blocks) {
  if (number == 0) return 3;
  if (number < 3) return 2;
  return number < physical_blocks ? 1 : 0;
}

}  // namespace

TnxFlushList::TnxFlushList(TnxBaseTransaction& transaction)
    : transaction_(transaction),
      fail_safe_(transaction.State().fail_safe),
      guard_(fail_safe_ ? Guard::kOwnSync : Guard::kNone) {
  for (ChangedFile* const file : transaction.Files()) {
    auto* const blocks = static_cast<FileBlocks*>(file);  // there is no other kind
    if (blocks->Disk() == nullptr) continue;
    files_.push_back(blocks);
    journalled_files_.push_back(blocks);
    TnxBaseTransactionMgr* const folder = blocks->Disk()->Folder();
    if (folder != nullptr && std::ranges::find(folders_, folder) == folders_.end())
      folders_.push_back(folder);
  }
}

void TnxFlushList::Flush() {
  nxCheckErrorCode(transaction_.CheckState());
  if (files_.empty()) return;
  CollectChanges();
  const TnxJournalKind kind = Tnx1xJournalEngine::CurrentKind();
  SharedJournals* const shared = Shared(kind);
  PrepareFiles(shared != nullptr);
  if (shared != nullptr) {
    FlushWithSharedJournal(*shared);
  } else {
    FlushAlone(kind);
  }
  if (TnxBaseReplicationLog* log = transaction_.TransBufferManager().ReplicationLog())
    Replicate(*log);
}

void TnxFlushList::CollectChanges() {
  const BlockScope scope;
  for (FileBlocks* const blocks : files_) {
    marks_.push_back({blocks->LastCommit(), transaction_.LSN()});
    std::byte* const header = blocks->DirtyBlock(transaction_, 0, 0);
    Store<TnxLSN>(header + block_header::kLsn, transaction_.LSN());
  }
  for (const auto& version : transaction_.TransLevel().Blocks()) {
    const auto file = std::ranges::find(files_, version->file);
    if (file == files_.end()) continue;
    if (version->place.OnlyInMemory())
      (*file)->Format().ValidateBlock(version->place.Bytes(), version->number);
    changes_.push_back({static_cast<size_t>(file - files_.begin()),
                        WriteOrder(version->number, (*file)->Disk()->BlockCount()), version->number,
                        version.get()});
  }
  // Most changes are in this order already, and a merge sort is quick then.
  std::ranges::stable_sort(changes_, {}, [](const Change& change) {
    return std::tuple(change.file, change.order, change.number);
  });
}

SharedJournals* TnxFlushList::Shared(TnxJournalKind kind) const {
  if (!fail_safe_ || kind != TnxJournalKind::kAfterImages || folders_.size() != 1) return nullptr;
  for (const FileBlocks* const file : files_)
    if (file->Disk()->Folder() == nullptr) return nullptr;
  return ChangedBytes() <= kMostRecords ? &folders_.front()->Shared() : nullptr;
}

size_t TnxFlushList::ChangedBytes() const {
  size_t size = 0;
  for (const Change& change : changes_) size += files_[change.file]->Format().Size();
  return size;
}

// Does everything that can fail while nothing is written yet.
void TnxFlushList::PrepareFiles(bool shared) {
  std::vector<TnxBlockNumber> last_blocks(files_.size());
  for (const Change& change : changes_)
    last_blocks[change.file] = std::max(last_blocks[change.file], change.number);
  for (size_t i = 0; i < files_.size(); ++i) {
    DiskFile& file = *files_[i]->Disk();
    if (!shared && file.Folder() != nullptr) file.Folder()->Shared().Release(file.Name());
    file.CheckWritable();
    files_[i]->NoteCheckpoints();
    files_[i]->WriteOwedBlocks();
    file.MakeUpForFailedSync();
    if (fail_safe_) file.PrepareFailSafe();
    file.PrepareFlushFile(last_blocks[i]);
    file.CheckInPlace();
  }
}

// After a failure the old blocks stay in memory: the tables may not have them yet.
void TnxFlushList::FlushWithSharedJournal(SharedJournals& journals) {
  JournalRecords records;
  std::vector<SharedJournals::Block> blocks;
  records.Reserve(changes_.size(), ChangedBytes());
  for (const Change& change : changes_) {
    AddImage(records, change, Image::kAfter);
    blocks.emplace_back(journalled_files_[change.file], change.number);
  }
  KeepOldBlocks();
  durable_.emplace(journals, blocks, records);
  for (FileBlocks* const file : files_) file->LeaveToCheckpoint();
}

void TnxFlushList::FlushAlone(TnxJournalKind kind) {
  OwnJournals journals;
  Tables tables = Tables::kOld;
  try {
    KeepOldBlocks();
    if (fail_safe_ && !folders_.empty()) WriteJournals(journals, kind);
    tables = Tables::kMixed;
    WriteTables();
    SyncTables();
    tables = Tables::kNew;
    journals.Invalidate();
  } catch (...) {
    if (Undo(journals, tables) || !LeaveToRecovery(journals, kind, tables)) throw;
    return;
  }
  IgnoreFailure([&] { journals.GiveBack(); });
}

// Restores the tables after a failed commit. Returns false if the disk fails again. As long as
// nobody knows whether a journal counts, the tables mustn't be touched.
bool TnxFlushList::Undo(OwnJournals& journals, Tables& tables) {
  if (tables == Tables::kNew) return false;
  try {
    if (tables == Tables::kMixed) RestoreTables();
    tables = Tables::kOld;
    journals.Invalidate();
    ReleaseOldBlocks();
    return true;
  } catch (...) {
    return false;
  }
}

// Memory has the only whole copy, and the files can be read but not changed. An ordinary commit has
// no journals, and writes its old blocks back later. True when the commit stands.
bool TnxFlushList::LeaveToRecovery(OwnJournals& journals, TnxJournalKind kind, Tables tables) {
  if (!fail_safe_) {
    for (const Change& change : changes_)
      if (Existed(change)) files_[change.file]->OweCommitted(change.number);
    return false;
  }
  const Tables recovered = kind == TnxJournalKind::kBeforeImages ? Tables::kOld : Tables::kNew;
  const bool certain = journals.Insist() || tables == recovered;
  journals.Abandon(journalled_files_, std::current_exception());
  if (!certain) RaiseInDoubt();
  if (recovered == Tables::kOld) return false;
  for (FileBlocks* const file : files_) file->LeaveToCheckpoint();
  return true;
}

void TnxFlushList::WriteJournals(OwnJournals& journals, TnxJournalKind kind) {
  journals.PrepareJournals(folders_, kind);
  JournalRecords records(folders_.size() == 1);
  for (const Change& change : changes_) {
    if (files_[change.file]->Disk()->Folder() == nullptr) continue;
    if (records.Content().size() >= kMostRecords) {
      journals.AddRecords(records.Content());
      records.Clear();
    }
    if (kind != TnxJournalKind::kAfterImages) AddImage(records, change, Image::kBefore);
    if (kind != TnxJournalKind::kBeforeImages) AddImage(records, change, Image::kAfter);
  }
  journals.AddRecords(records.Content());
  journals.FinalizeJournals();
}

// The image of a new block before the commit consists of zeros.
void TnxFlushList::AddImage(JournalRecords& records, const Change& change, Image image) {
  FileBlocks& blocks = *files_[change.file];
  const TnxBlockNumber number = change.number;
  const MutableBytes room = records.AddBlock(blocks.Disk()->Name(), marks_[change.file], number,
                                             blocks.Format().block_size, image);
  if (image == Image::kBefore && !Existed(change)) return;
  const BlockScope scope;
  if (!change.version->place.InMemory()) brought_.resize(room.size());
  const Bytes block = image == Image::kBefore
                          ? blocks.KeepCommitted(number)
                          : blocks.PeekVersion(*change.version, MutableBytes(brought_));
  blocks.Disk()->CodeBlocks(number, {&block, 1}, room);
}

// Writes the changed blocks, except those that already went to the disk while the transaction was
// running.
void TnxFlushList::WriteTables() {
  size_t waiting = 0;  // blocks that the disk wasn't told of
  for (auto first = changes_.begin(); first != changes_.end();) {
    size_t count = 0;
    for (auto change = first; change != changes_.end() && count < kMostBlocksInWrite;
         ++change, ++count)
      if (change->file != first->file || change->version->place.OnDisk() ||
          change->number != first->number + count)
        break;
    if (count > 0) WriteRun({first, count});
    if (guard_ == Guard::kOwnSync && (waiting += count) >= kSyncAhead) {
      files_[first->file]->Disk()->ExpectSync();
      waiting = 0;
    }
    first += static_cast<ptrdiff_t>(std::max<size_t>(count, 1));
  }
}

void TnxFlushList::WriteRun(std::span<const Change> run) {
  FileBlocks& blocks = *files_[run.front().file];
  const size_t size = blocks.Format().Size();
  run_.clear();
  for (const Change& change : run) {
    MutableBytes room;
    if (!change.version->place.InMemory()) {
      brought_.resize(run.size() * size);
      room = MutableBytes(brought_).subspan(run_.size() * size, size);
    }
    run_.push_back(blocks.PeekVersion(*change.version, room));
  }
  blocks.Disk()->WriteBlocks(run.front().number, run_, guard_);
}

void TnxFlushList::SyncTables() {
  for (FileBlocks* const blocks : files_) {
    if (fail_safe_) {
      blocks->Disk()->SyncOwnWrites();
    } else {
      blocks->Disk()->SyncSoon();
    }
  }
}

void TnxFlushList::RestoreTables() {
  for (const Change& change : changes_) {
    if (!Existed(change)) continue;
    const BlockScope scope;
    FileBlocks& blocks = *files_[change.file];
    const Bytes block = blocks.KeepCommitted(change.number);
    blocks.Disk()->WriteBlocks(change.number, {&block, 1}, guard_);
  }
  SyncTables();
}

// The commit stands already, so that nothing may fail any more.
void TnxFlushList::Replicate(TnxBaseReplicationLog& log) noexcept {
  const std::lock_guard lock(log.mutex_);
  bool complete = false;
  IgnoreFailure([&] {
    log.BeginTrans(transaction_.LSN());
    WriteTo(log);
    complete = true;
  });
  IgnoreFailure([&] { log.EndTrans(complete); });
}

void TnxFlushList::WriteTo(TnxBaseReplicationLog& log) {
  std::vector<std::byte> coded;
  for (auto change = changes_.begin(); change != changes_.end(); ++change) {
    FileBlocks& blocks = *files_[change->file];
    const size_t size = blocks.Format().Size();
    if (change == changes_.begin() || std::prev(change)->file != change->file)
      log.BeginFile(blocks.Name(), size);
    coded.resize(size);
    brought_.resize(size);
    {
      const BlockScope scope;
      const Bytes block = blocks.PeekVersion(*change->version, brought_);
      blocks.Disk()->CodeBlocks(change->number, {&block, 1}, coded);
    }
    log.WriteBlock(change->number, change->old_lsn, coded);
    if (std::next(change) == changes_.end() || std::next(change)->file != change->file)
      log.EndFile();
  }
}

void TnxFlushList::KeepOldBlocks() {
  for (Change& change : changes_) {
    if (!Existed(change)) continue;
    const BlockScope scope;
    const Bytes block = files_[change.file]->KeepCommitted(change.number);
    change.old_lsn = Load<TnxLSN>(block, block_header::kLsn);
  }
}

void TnxFlushList::ReleaseOldBlocks() {
  for (const Change& change : changes_)
    if (Existed(change)) files_[change.file]->ReleaseCommitted(change.number);
}

bool TnxFlushList::Existed(const Change& change) const {
  return change.number < files_[change.file]->UsedBlocks(nullptr);
}

}  // namespace nx
