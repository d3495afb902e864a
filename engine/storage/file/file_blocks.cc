#include "engine/storage/file/file_blocks.h"

#include <fmt/format.h>

#include <algorithm>
#include <cassert>
#include <utility>

#include "engine/storage/cache/block_scope.h"
#include "engine/storage/file/buffer_manager.h"
#include "engine/storage/file/disk_file.h"
#include "engine/storage/file/table_header.h"
#include "engine/storage/file/transaction.h"
#include "engine/storage/journal/own_journals.h"
#include "engine/storage/journal/transaction_manager.h"

namespace nx {
namespace {

// The content of freed blocks of a file without a disk.
alignas(64) std::byte zero_block[BlockSizeBytes(TnxBlockSize::nxbs64k)];

}  // namespace

FileBlocks::FileBlocks(DiskFile* disk, bool has_snapshots, TnxBufferManager& manager,
                       BlockFormat format, uint32_t used_blocks, uint32_t missing_blocks)
    : disk_(disk),
      manager_(manager),
      cache_(manager.Cache()),
      format_(std::move(format)),
      has_snapshots_(has_snapshots),
      table_(format_.block_size),
      missing_blocks_(missing_blocks),
      used_blocks_(used_blocks - missing_blocks),
      snapshots_(cache_, table_, format_.block_size, used_blocks_) {
  if (disk_ != nullptr) disk_->SetUsedBlocks(used_blocks_);
  cache_.Add(table_);
}

FileBlocks::~FileBlocks() {
  if (disk_ != nullptr) FinishWithDisk();
  cache_.Remove(table_);
  {
    const std::lock_guard lock(manager_.CommitLock());
    snapshots_.Close();
  }
  table_.ForEach(std::max(used_blocks_.load(), transaction_used_blocks_),
                 [this](TnxReadOnlyBlock& block) {
                   while (block.newest != nullptr) {
                     TnxModifiedBlock& version = *block.newest;
                     Rollback(version);
                     version.file = nullptr;
                   }
                   Retire(block.committed.place);
                 });
  Detach();
}

// What fails here is reported when the file is closed. There will be no further try, so journals
// that still name the file are left to recovery. Should memory run out then, the process ends.
void FileBlocks::FinishWithDisk() noexcept {
  const auto release = [this](bool last_try) {
    if (disk_->Folder() != nullptr) disk_->Folder()->Shared().Release(disk_->Name(), last_try);
  };
  try {
    WriteOwedBlocks();
    release(/*last_try=*/false);
  } catch (...) {
    const std::exception_ptr reason = std::current_exception();
    if (!owed_.empty()) LeaveOwedBlocksToRecovery(reason);
    disk_->Refuse(reason);
    release(/*last_try=*/true);
  }
}

// The file has a part of a commit that has failed. A journal of the old blocks lets recovery undo
// it before anybody opens the table again.
void FileBlocks::LeaveOwedBlocksToRecovery(const std::exception_ptr& reason) try {
  TnxBaseTransactionMgr* const folder = disk_->Folder();
  if (folder == nullptr || disk_->RefuseIfReplaced()) return;
  OwnJournals journal;
  journal.PrepareJournals({&folder, 1}, TnxJournalKind::kBeforeImages);
  JournalRecords records;
  for (const TnxBlockNumber number : owed_) {
    const BlockScope scope;
    const Bytes block = KeepCommitted(number);
    records.Clear();
    disk_->CodeBlocks(number, {&block, 1},
                      records.AddBlock(Name(), {LastCommit(), owed_since_}, number,
                                       format_.block_size, JournalRecords::Image::kBefore));
    journal.AddRecords(records.Content());
  }
  journal.FinalizeJournals();
  JournalledFile* const file = this;
  journal.Abandon({&file, 1}, reason);
} catch (const std::exception&) {
  disk_->Refuse(std::make_exception_ptr(EnxBaseFileException(
      ErrorCode::kWriteFailure,
      fmt::format("INTERNAL: The table is damaged. The disk has taken a part of a commit, and then "
                  "neither the old blocks nor a journal of them [{}]",
                  Name()))));
}

const std::string& FileBlocks::Name() const { return disk_->Name(); }
TnxBaseTransactionMgr* FileBlocks::Folder() const { return disk_->Folder(); }
void FileBlocks::Refuse(const std::exception_ptr& reason) { disk_->Refuse(reason); }
bool FileBlocks::Refuses() const { return disk_->Refuses(); }

uint32_t FileBlocks::UsedBlocks(const TnxBaseTransaction* transaction) {
  if (transaction == nullptr) return used_blocks_;
  if (Attached(transaction)) return transaction_used_blocks_;
  const TnxFileSnapShotLink* const snapshot = SnapshotLink(*transaction);
  return snapshot == nullptr ? used_blocks_.load() : snapshot->used_blocks;
}

TnxLSN FileBlocks::LastCommit() {
  if (used_blocks_ == 0) return 0;
  return nx::Load<TnxLSN>(GetBlock(nullptr, 0, 0) + block_header::kLsn);
}

const std::byte* FileBlocks::GetBlock(const TnxBaseTransaction* transaction, TnxBlockNumber number,
                                      int32_t owner) {
  assert(BlockScope::Current() != 0);
  const TnxFileSnapShotLink* snapshot = nullptr;
  TnxReadOnlyBlock* const block = table_.Find(number);
  if (transaction != nullptr) {
    if (!Attached(transaction)) {
      snapshot = SnapshotLink(*transaction);
    } else if (block != nullptr && block->newest != nullptr) {
      const std::byte* const bytes = VersionBytes(*block->newest);
      if (block->newest->owner != owner) format_.VerifyID(bytes, number, owner);
      return bytes;
    }
  }
  if (block != nullptr && (snapshot == nullptr || number < snapshot->used_blocks)) {
    BlockContent* content = &block->committed;
    BlockPlace place = content->place;
    if (snapshot != nullptr) {
      // After the committed block: a commit keeps the old content before it shows the new one.
      if (BlockContent* const kept = FileSnapshots::Find(*block, *snapshot)) {
        content = kept;
        place = kept->place;
      }
    }
    if (place.InMemory()) {
      if (content->owner.load(std::memory_order_relaxed) != owner)
        format_.VerifyID(place.Bytes(), number, owner);
      if (!content->used.load(std::memory_order_relaxed))
        content->used.store(true, std::memory_order_relaxed);
      BlockScope::CountHit();
      return place.Bytes();
    }
  }
  const std::byte* const bytes = Bring(number, snapshot);
  format_.VerifyID(bytes, number, owner);
  return bytes;
}

void FileBlocks::ExpectBytes(TnxBlockNumber number, size_t offset, size_t size) const {
  constexpr size_t kCacheLine = 64;
  const TnxReadOnlyBlock* const block = table_.Find(number);
  if (block == nullptr) return;
  const BlockPlace place = block->committed.place.load(std::memory_order_relaxed);
  if (!place.InMemory()) return;
  __builtin_prefetch(place.Bytes());
  for (size_t at = offset & ~(kCacheLine - 1); at < offset + size; at += kCacheLine)
    __builtin_prefetch(place.Bytes() + at);
}

const TnxFileSnapShotLink* FileBlocks::SnapshotLink(const TnxBaseTransaction& transaction) {
  return transaction.State().snapshot && has_snapshots_ ? &transaction.SnapshotLink(snapshots_)
                                                        : nullptr;
}

const std::byte* FileBlocks::Bring(TnxBlockNumber number, const TnxFileSnapShotLink* snapshot) {
  if (number >= (snapshot == nullptr ? used_blocks_.load() : snapshot->used_blocks))
    throw EnxServerException(
        ErrorCode::kBlockNumberOutOfRange,
        fmt::format("Block number is either < 0, or >= number of blocks in file [{}, block {}]",
                    format_.file_name, number));
  TnxReadOnlyBlock& block = table_.Get(number);
  const std::byte* const committed = Load(block.committed, number);
  if (snapshot == nullptr) return committed;
  BlockContent* const kept = FileSnapshots::Find(block, *snapshot);
  return kept == nullptr ? committed : Load(*kept, number);
}

const std::byte* FileBlocks::Load(BlockContent& content, TnxBlockNumber number) {
  if (content.place.load() == BlockPlace::Zeros()) return zero_block;
  return cache_.Load(content, format_.block_size, [&](MutableBytes bytes) {
    disk_->ReadBlock(number, bytes);
    content.owner = format_.GetID(bytes.data(), number);
  });
}

std::byte* FileBlocks::DirtyBlock(TnxBaseTransaction& transaction, TnxBlockNumber number,
                                  int32_t owner) {
  assert(BlockScope::Current() != 0);
  if (Attached(&transaction)) {
    const TnxReadOnlyBlock* const block = table_.Find(number);
    TnxModifiedBlock* const version = block == nullptr ? nullptr : block->newest;
    if (version != nullptr && version->level == &transaction.TransLevel() &&
        version->place.OnlyInMemory()) {
      if (version->owner != owner) format_.VerifyID(version->place.Bytes(), number, owner);
      version->scope = BlockScope::Current();
      return version->place.Bytes();
    }
  }
  const std::byte* const old = GetBlock(&transaction, number, owner);
  const TnxReadOnlyBlock& block = table_.Get(number);
  const bool first = block.newest == nullptr;
  std::byte* const bytes = NewVersion(transaction, number, owner);
  if (bytes != old) std::copy_n(old, format_.Size(), bytes);
  block.newest->owner = format_.GetID(bytes, number);
  if (first) Store<TnxLSN>(bytes + block_header::kLsn, transaction.LSN());
  return bytes;
}

std::byte* FileBlocks::AddBlock(TnxBaseTransaction& transaction, TnxBlockNumber number,
                                int32_t owner) {
  std::byte* const bytes = NewVersion(transaction, number, owner);
  std::fill_n(bytes, format_.Size(), std::byte{0});
  Store<uint32_t>(bytes + block_header::kNumber, number);
  Store<TnxLSN>(bytes + block_header::kLsn, transaction.LSN());
  if (number != 0) format_.SetID(bytes, owner);
  return bytes;
}

void FileBlocks::DiscardBlock(TnxBaseTransaction& transaction, TnxBlockNumber number) {
  std::byte* const bytes = NewVersion(transaction, number, 0);
  format_.SetID(bytes, 0);
  if (disk_ != nullptr) return;
  TnxModifiedBlock& version = *table_.Get(number).newest;
  Retire(SetPlace(version, BlockPlace::Zeros()));
  version.owner = BlockFormat::kNobody;
}

std::byte* FileBlocks::NewVersion(TnxBaseTransaction& transaction, TnxBlockNumber number,
                                  int32_t owner) {
  Attach(transaction);
  TnxReadOnlyBlock& block = table_.Get(number);
  const bool exists = block.newest != nullptr && block.newest->level == &transaction.TransLevel();
  if (!exists || !block.newest->place.InMemory()) {
    transaction.MakeRoom();
    const BlockPlace place = BlockPlace::Memory(cache_.Allocate(format_.block_size));
    if (!exists) block.newest = &transaction.AddVersion(*this, number, block.newest);
    Retire(SetPlace(*block.newest, place));
  }
  TnxModifiedBlock& version = *block.newest;
  version.place = BlockPlace::Memory(version.place.Bytes());
  version.owner = owner;
  version.scope = BlockScope::Current();
  return version.place.Bytes();
}

BlockPlace FileBlocks::SetPlace(TnxModifiedBlock& version, BlockPlace place) {
  const auto memory = [this](BlockPlace at) { return at.InMemory() ? int64_t{format_.Size()} : 0; };
  version.level->Transaction().CountMemory(memory(place) - memory(version.place));
  return std::exchange(version.place, place);
}

const std::byte* FileBlocks::VersionBytes(TnxModifiedBlock& version) {
  if (version.place.InMemory()) return version.place.Bytes();
  version.level->Transaction().MakeRoom();
  BlockContent content{version.place};
  const std::byte* const bytes = Load(content, version.number);
  SetPlace(version, content.place);
  return bytes;
}

// Block 0 stays: a rollback has to look into it, and must not fail.
void FileBlocks::PutAside(TnxModifiedBlock& version) {
  if (!version.place.InMemory() || version.scope == BlockScope::Current() || version.number == 0)
    return;
  const BlockPlace old = version.place;
  const BlockPlace next = old.OnDisk() || WriteEarly(version)
                              ? BlockPlace::InFile()
                              : cache_.Store(old, format_.block_size);
  if (next != old) Retire(SetPlace(version, next));
}

// A block behind the committed end of the file can go to its place at once: whatever becomes of the
// transaction, nobody else reads it there. But an enclosing version may have it already, or
// a failed commit that recovery will let stand.
bool FileBlocks::WriteEarly(const TnxModifiedBlock& version) {
  if (disk_ == nullptr || version.number < used_blocks_ || version.previous != nullptr)
    return false;
  try {
    disk_->CheckWritable();
    disk_->CheckNotReplaced();
    const Bytes bytes{version.place.Bytes(), format_.Size()};
    format_.ValidateBlock(bytes.data(), version.number);
    disk_->PrepareFlushFile(version.number);
    disk_->WriteBlocks(version.number, {&bytes, 1}, DiskFile::Guard::kNone);
    return true;
  } catch (const EnxServerException&) {
    return false;  // the commit will say what is wrong with the disk
  }
}

Bytes FileBlocks::MissingInFile(TnxBlockNumber number) {
  if (number >= used_blocks_) return {};
  BlockContent& committed = table_.Get(number).committed;
  if (committed.place.load().OnDisk()) return {};
  return {Load(committed, number), format_.Size()};
}

// Other transactions go on meanwhile. One of them may free a block at the end of the file, and the
// next one may use the block again and write it early. So WriteCommitted compares the bytes once
// more while nobody else can write.
//
// A file that has taken the place of this one is left alone, and the checkpoint goes on without it.
void FileBlocks::MakeDurable(std::span<const TnxBlockNumber> blocks) {
  if (disk_->RefuseIfReplaced()) return;
  std::vector<Written> written;
  std::vector<Bytes> run;
  size_t most = kMostBlocksInWrite;
  for (size_t i = 0; i < blocks.size();) {
    const BlockScope scope;
    run.clear();
    for (size_t next = i;
         next < blocks.size() && run.size() < most && blocks[next] == blocks[i] + run.size();
         ++next) {
      const Bytes missing = MissingInFile(blocks[next]);
      if (missing.empty()) break;
      run.push_back(missing);
    }
    if (run.empty()) {
      ++i;
      continue;
    }
    const auto are_current = [&] {
      for (size_t at = 0; at < run.size(); ++at) {
        const auto number = static_cast<TnxBlockNumber>(blocks[i] + at);
        if (number >= used_blocks_ ||
            table_.Find(number)->committed.place.load() != BlockPlace::Memory(run[at].data()))
          return false;
      }
      return true;
    };
    if (!disk_->WriteCommitted(blocks[i], run, are_current)) {
      most = 1;  // memory is short: loading the next block may have evicted the last one
      continue;
    }
    for (size_t at = 0; at < run.size(); ++at)
      written.push_back({blocks[i + at], nx::Load<TnxLSN>(run[at], block_header::kLsn)});
    i += run.size();
  }
  disk_->Sync();
  const std::lock_guard lock(written_mutex_);
  written_.insert(written_.end(), written.begin(), written.end());
}

// Only the thread that changes the file calls this, so no committed block changes meanwhile.
void FileBlocks::NoteCheckpoints() {
  std::unique_lock lock(written_mutex_);
  const std::vector<Written> written = std::exchange(written_, {});
  lock.unlock();
  const BlockScope scope;
  IgnoreFailure([&] {  // the blocks only take room then
    for (const auto& [number, lsn] : written) {
      const Bytes committed = MissingInFile(number);
      if (committed.empty() || nx::Load<TnxLSN>(committed, block_header::kLsn) != lsn) continue;
      BlockPlace place = BlockPlace::Memory(committed.data());
      table_.Find(number)->committed.place.compare_exchange_strong(
          place, BlockPlace::MemoryAndDisk(committed.data()));
    }
  });
}

Bytes FileBlocks::KeepCommitted(TnxBlockNumber number) {
  BlockContent& committed = table_.Get(number).committed;
  for (;;) {
    const Bytes bytes{Load(committed, number), format_.Size()};
    BlockPlace place = committed.place;
    if (place.InMemory() && place.OnDisk()) {
      const BlockPlace kept = BlockPlace::Memory(place.Bytes());
      if (committed.place.compare_exchange_strong(place, kept)) return bytes;
    }
    // Others may have moved it meanwhile, and be about to read it from the disk again.
    if (place.OnlyInMemory() || place.InTempStorage()) return bytes;
  }
}

void FileBlocks::ReleaseCommitted(TnxBlockNumber number) {
  BlockContent& committed = table_.Get(number).committed;
  BlockPlace place = cache_.Exchange(committed, BlockPlace::Loading());
  if (place.InMemory()) {
    committed.place = BlockPlace::MemoryAndDisk(place.Bytes());
  } else {
    committed.place = BlockPlace::InFile();
    Retire(place);
  }
  committed.place.notify_all();
}

void FileBlocks::OweCommitted(TnxBlockNumber number) {
  owed_.push_back(number);
  owed_since_ = transaction_.load()->LSN();
}

void FileBlocks::WriteOwedBlocks() {
  if (owed_.empty()) return;
  disk_->CheckNotReplaced();
  for (; !owed_.empty(); owed_.pop_back()) {
    const BlockScope scope;
    const Bytes block = KeepCommitted(owed_.back());
    disk_->WriteBlocks(owed_.back(), {&block, 1}, DiskFile::Guard::kNone);
    ReleaseCommitted(owed_.back());
  }
  disk_->SyncSoon();
}

Bytes FileBlocks::PeekVersion(const TnxModifiedBlock& version, MutableBytes room) const {
  if (version.place.InMemory()) return {version.place.Bytes(), format_.Size()};
  if (version.place.InTempStorage()) {
    cache_.TempStorage().PeekBlock(version.place.Number(), room);
  } else {
    disk_->ReadBlock(version.number, room);
  }
  format_.ValidateBlock(room.data(), version.number);
  return room;
}

void FileBlocks::Attach(TnxBaseTransaction& transaction) {
  if (Attached(&transaction)) return;
  assert(transaction_ == nullptr);
  if (disk_ != nullptr) disk_->CheckWritable();
  transaction.AddFile(*this);
  transaction_ = &transaction;
  level_ = &transaction.TransLevel();
  transaction_used_blocks_ = used_blocks_;
}

void FileBlocks::Detach() {
  if (transaction_ == nullptr) return;
  if (disk_ != nullptr) disk_->SetUsedBlocks(used_blocks_);
  transaction_.load()->RemoveFile(*this);
  transaction_ = nullptr;
  level_ = nullptr;
  transaction_used_blocks_ = 0;
  left_to_checkpoint_ = false;
}

// The commit has written the bytes to the file, unless there is none or a checkpoint will do it.
void FileBlocks::Publish(TnxModifiedBlock& version, uint64_t commit) {
  TnxReadOnlyBlock& block = *table_.Find(version.number);
  BlockPlace place = SetPlace(version, BlockPlace::Nowhere());
  if (disk_ != nullptr && !left_to_checkpoint_) {
    if (place.InTempStorage()) Retire(std::exchange(place, BlockPlace::InFile()));
    if (place.InMemory()) place = BlockPlace::MemoryAndDisk(place.Bytes());
  }
  if (has_snapshots_ && version.number < used_blocks_ && snapshots_.Wants(block)) {
    snapshots_.Replace(block, version.number, place, commit);
  } else {
    Retire(cache_.Exchange(block.committed, place));
  }
  block.committed.owner = version.owner;
  block.committed.used = true;
  block.newest = nullptr;
}

void FileBlocks::Rollback(TnxModifiedBlock& version) {
  table_.Find(version.number)->newest = version.previous;
  Retire(SetPlace(version, BlockPlace::Nowhere()));
}

bool FileBlocks::MoveOut(TnxModifiedBlock& version) {
  TnxModifiedBlock* const outer = version.previous;
  if (outer == nullptr || outer->level != version.level->Enclosing()) {
    version.level = version.level->Enclosing();
    return true;
  }
  Retire(SetPlace(*outer, SetPlace(version, BlockPlace::Nowhere())));
  outer->owner = version.owner;
  outer->scope = version.scope;
  table_.Find(version.number)->newest = outer;
  return false;
}

void FileBlocks::LevelPublished() {
  used_blocks_ = transaction_used_blocks_;
  Detach();
}

void FileBlocks::LevelRolledBack(const TnxBaseTransactionLevel& level) {
  if (level_ == &level) return Detach();
  const TnxModifiedBlock* const header = table_.Get(0).newest;
  transaction_used_blocks_ =
      header == nullptr
          ? used_blocks_.load()
          : nx::Load<uint32_t>(header->place.Bytes() + table_header::kUsedBlocks) - missing_blocks_;
}

void FileBlocks::LevelMovedOut(const TnxBaseTransactionLevel& level) {
  if (level_ == &level) level_ = level.Enclosing();
}

}  // namespace nx
