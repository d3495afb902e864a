#include "engine/storage/file/disk_file.h"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <future>
#include <system_error>
#include <utility>
#include <vector>

#include "engine/storage/journal/transaction_manager.h"

namespace nx {
namespace {

// Even the smallest file has blocks 0 to 3.
constexpr uint32_t kLeastLastBlock = 3;
// From this number of blocks on, another thread that helps to encode them saves time.
constexpr size_t kBlocksForThread = 8;
constexpr size_t kMostThreads = 4;

EnxBaseFileException Replaced(std::string_view file) {
  return {ErrorCode::kCannotAccessFile,
          fmt::format("INTERNAL: Somebody has moved or replaced the table's file [{}]", file)};
}

EnxBaseFileException LostWrite(ErrorCode code, std::string_view file, TnxBlockNumber number) {
  return {code,
          fmt::format("INTERNAL: The disk has lost the last write [{}, block {}]", file, number)};
}

}  // namespace

DiskFile::DiskFile(std::string name, FileSystem::OpenOptions options, TnxBaseTransactionMgr* folder,
                   TnxBufferManager::Counters& counters)
    : name_(std::move(name)),
      folder_(folder),
      counters_(counters),
      write_through_(std::exchange(options.write_through, false)),
      new_name_(options.create) {
  if (folder_ != nullptr) folder_->Settle(name_);
  file_ = system_.Open(name_, options);
}

DiskFile::~DiskFile() {
  if (file_ != nullptr) IgnoreFailure([this] { Close(); });
}

void DiskFile::Close() {
  TnxFlushThread::Instance().DequeueFlush(*this);
  bool replaced = false;
  try {
    replaced = Refuses() && WasReplaced();
    MakeUpForFailedSync();
  } catch (...) {
    Refuse(std::current_exception());
  }
  try {
    std::exchange(file_, nullptr)->Close();
    SyncName();
  } catch (...) {
    Refuse(std::current_exception());  // unless there is an earlier reason, which says more
  }
  if (replaced) throw Replaced(name_);
  if (Refuses()) throw AsFileException(reason_);
}

void DiskFile::SetBlockSize(TnxBlockSize size) {
  block_shift_ = BlockSizeShift(size);
  const auto blocks = [this](uint64_t bytes) {
    return static_cast<uint32_t>(std::min<uint64_t>(bytes >> block_shift_, kNoBlock));
  };
  block_count_ = blocks(file_->Size());
  max_blocks_ = blocks(system_.MaxFileSize(FolderOf(name_)));
}

void DiskFile::SetGrowth(uint32_t initial_size, uint32_t grow_size) {
  initial_size_ = initial_size;
  grow_size_ = grow_size;
}

void DiskFile::CheckNotReplaced() const {
  if (WasReplaced()) throw Replaced(name_);
}

void DiskFile::CheckInPlace() const {
  if (!file_->HasName(name_)) throw Replaced(name_);
  CheckNotReplaced();
}

void DiskFile::ReadHeader(MutableBytes to) {
  ReadFileExactAt(*file_, name_, 0, to);
  commits_.NoteRead(Load<TnxLSN>(to, block_header::kLsn));
}

void DiskFile::ReadBlock(TnxBlockNumber number, MutableBytes to) {
  ReadFileExactAt(*file_, name_, uint64_t{number} << block_shift_, to);
  if (unsynced_.Contradict(number, to)) throw LostWrite(ErrorCode::kReadFailure, name_, number);
  ++counters_.blocks_read;
  if (engine_ != nullptr && number != 0) engine_->DecodeBlock(to, number << block_shift_);
}

void DiskFile::CheckWritable() const {
  if (Refuses()) {
    const EnxBaseFileException reason = AsFileException(reason_);
    throw EnxBaseFileException(
        reason.Code(), fmt::format("{} (since then the table refuses changes until nobody uses it)",
                                   reason.ProcessedErrorString()));
  }
  if (Mode() == TnxOpenMode::omReadOnly) throw EnxBaseFileException(ErrorCode::kTableReadOnly);
}

void DiskFile::Refuse(const std::exception_ptr& reason) {
  std::call_once(refused_, [&] {
    reason_ = reason;
    refuses_ = true;
  });
}

bool DiskFile::RefuseIfReplaced() {
  if (!WasReplaced()) return false;
  Refuse(std::make_exception_ptr(Replaced(name_)));
  return true;
}

// Grows in steps, so that most commits find the space they need.
void DiskFile::PrepareFlushFile(TnxBlockNumber last_block) {
  const uint32_t last = std::max({initial_size_, kLeastLastBlock, last_block});
  if (last < block_count_) return;
  const uint32_t step = std::max(grow_size_, last / 10);
  uint64_t blocks = uint64_t{last} + 1;
  if (step > 1 && initial_size_ < last) blocks = (uint64_t{last} / step + 1) * step;
  try {
    file_->Allocate(std::min<uint64_t>(blocks, max_blocks_) << block_shift_);
  } catch (const EnxBaseFileException&) {
    file_->Allocate((uint64_t{last_block} + 1) << block_shift_);
  }
  block_count_ = static_cast<uint32_t>(file_->Size() >> block_shift_);
}

void DiskFile::CodeBlocks(TnxBlockNumber first, std::span<const Bytes> blocks,
                          MutableBytes coded) const {
  const size_t size = blocks[0].size();
  const auto code = [&](size_t i) {
    const MutableBytes to = coded.subspan(i * size, size);
    if (engine_ == nullptr || first + i == 0) {
      std::ranges::copy(blocks[i], to.begin());
    } else {
      engine_->CodeBlock(blocks[i], to, static_cast<uint32_t>((first + i) * size));
    }
  };
  // Coding takes longer than writing, so other threads help where the system has any to give.
  std::atomic<size_t> next = 0;
  const auto code_the_rest = [&] {
    for (size_t i = next++; i < blocks.size(); i = next++) code(i);
  };
  const size_t threads =
      engine_ == nullptr ? 0 : std::min(blocks.size() / kBlocksForThread, kMostThreads);
  std::vector<std::future<void>> others;
  try {
    while (others.size() + 1 < threads)
      others.push_back(std::async(std::launch::async, code_the_rest));
  } catch (const std::system_error&) {
  }
  code_the_rest();
  for (std::future<void>& other : others) other.get();
}

void DiskFile::WriteBlocks(TnxBlockNumber first, std::span<const Bytes> blocks, Guard guard) {
  written_end_ = std::max(written_end_, first + static_cast<uint32_t>(blocks.size()));
  if (guard == Guard::kNone) unprotected_writes_ = true;
  (void)WriteCoded(first, blocks, guard, [] { return true; });
}

// Notes the write only when it is over. Otherwise a sync that began earlier would count it as
// durable.
bool DiskFile::WriteCoded(TnxBlockNumber first, std::span<const Bytes> blocks, Guard guard,
                          FunctionRef<bool()> are_current) {
  std::vector<std::byte> coded;
  std::vector<Bytes> coded_blocks;
  if (engine_ != nullptr) {
    coded.resize(blocks.size() << block_shift_);
    CodeBlocks(first, blocks, coded);
    for (size_t i = 0; i < blocks.size(); ++i)
      coded_blocks.push_back(Bytes(coded).subspan(i << block_shift_, blocks[i].size()));
    blocks = coded_blocks;
  }
  const std::lock_guard writing(write_mutex_);
  if (!are_current()) return false;
  counters_.blocks_written += blocks.size();
  try {
    WriteToFile(first, blocks);
  } catch (...) {
    unsynced_.Remove(first, blocks.size());
    throw;
  }
  if (guard != Guard::kOwnSync) unsynced_.Add(first, blocks);
  return true;
}

void DiskFile::WriteToFile(TnxBlockNumber first, std::span<const Bytes> blocks) {
  if (first == 0) commits_.BeginWrite(Load<TnxLSN>(blocks[0], block_header::kLsn));
  file_->WriteAt(uint64_t{first} << block_shift_, blocks);
  if (first == 0) commits_.EndWrite();
}

void DiskFile::SetUsedBlocks(uint32_t count) {
  const std::lock_guard writing(write_mutex_);
  const uint32_t end = std::max(std::exchange(written_end_, 0), used_blocks_.exchange(count));
  if (end > count) unsynced_.Remove(count, end - count);
}

void DiskFile::WriteAgain() {
  const std::lock_guard writing(write_mutex_);
  std::vector<std::byte> block(size_t{1} << block_shift_);
  for (const TnxBlockNumber number : unsynced_.Blocks()) {
    if (file_->ReadAt(uint64_t{number} << block_shift_, block) != block.size() ||
        unsynced_.Contradict(number, block)) {
      const EnxBaseFileException lost = LostWrite(ErrorCode::kWriteFailure, name_, number);
      if (number < used_blocks_) Refuse(std::make_exception_ptr(lost));
      throw lost;
    }
    const Bytes bytes = block;
    WriteToFile(number, {&bytes, 1});
  }
}

void DiskFile::MakeUpForFailedSync() {
  if (sync_failed_) Sync();
}

void DiskFile::PrepareFailSafe() {
  if (!fail_safe_prepared_) system_.SyncFolder(FolderOf(name_));
  fail_safe_prepared_ = true;
  new_name_ = false;
  if (!unprotected_writes_) return;
  Sync();
  TnxFlushThread::Instance().DequeueFlush(*this);
  unprotected_writes_ = false;
}

void DiskFile::Sync() {
  const std::lock_guard syncing(sync_mutex_);
  if (Refuses()) throw AsFileException(reason_);
  const uint64_t writes = unsynced_.Count();
  if (sync_failed_) WriteAgain();
  try {
    SyncOwnWrites();
  } catch (...) {
    sync_failed_ = true;
    throw;
  }
  sync_failed_ = false;
  unsynced_.Synced(writes);
  // The file's time of change doesn't tell who has made the changes that were synced.
  (void)RefuseIfReplaced();
}

void DiskFile::SyncOwnWrites() {
  const uint64_t begun = commits_.BeginSync();
  try {
    file_->Sync();
  } catch (...) {
    commits_.SyncFailed();
    throw;
  }
  commits_.EndSync(begun);
}

void DiskFile::SyncSoon() {
  if (!write_through_) return TnxFlushThread::Instance().EnqueueFlush(*this);
  Sync();
  SyncName();
}

void DiskFile::SyncName() {
  if (!new_name_) return;
  system_.SyncFolder(FolderOf(name_));
  new_name_ = false;
}

// Repeats a failed sync soon, since the system may not keep the unwritten blocks for long.
void DiskFile::FlushFile() noexcept {
  try {
    Sync();
    SyncName();
  } catch (...) {
    if (!Refuses()) TnxFlushThread::Instance().EnqueueFlush(*this);
  }
}

}  // namespace nx
