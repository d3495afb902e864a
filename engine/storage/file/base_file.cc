#include "engine/storage/file/base_file.h"

#include <fmt/format.h>

#include <algorithm>
#include <future>
#include <utility>
#include <vector>

#include "engine/base/text.h"
#include "engine/storage/file/buffer_manager.h"
#include "engine/storage/file/table_header.h"

namespace nx {
namespace {

// With the block size it tells, enough of block 0 to know the rest.
constexpr size_t kFirstRead = BlockSizeBytes(TnxBlockSize::nxbs4k);
// Even the smallest file has room for so many.
constexpr uint32_t kLeastLastBlock = 3;
// Coding so many blocks is worth a thread of its own.
constexpr size_t kBlocksForThread = 8;
constexpr size_t kMostThreads = 4;

void ReadExactly(File& file, const std::string& name, uint64_t offset, MutableBytes to) {
  if (file.ReadAt(offset, to) != to.size())
    throw EnxBaseFileException(
        ErrorCode::kReadFailure,
        fmt::format("INTERNAL: Could not read exact number of bytes from file [{}, {} bytes]", name,
                    to.size()));
}

}  // namespace

TnxBaseFile::TnxBaseFile(TnxBufferManager& manager, std::string name, Settings settings)
    : manager_(manager), name_(std::move(name)), settings_(std::move(settings)) {}

TnxBaseFile::~TnxBaseFile() { TnxFlushThread::Instance().DequeueFlush(*this); }

void TnxBaseFile::OpenFile(TnxOpenMode mode, TnxShareMode share, bool write_through, bool create) {
  FileSystem& system = FileSystem::Instance();
  if (!create) name_ = system.FindName(name_).value_or(name_);
  file_ = system.Open(
      name_, {.mode = mode, .share = share, .create = create, .write_through = write_through});
  new_name_ = create;
}

void TnxBaseFile::CloseFile() {
  StopSyncing();
  blocks_.reset();
  if (file_ == nullptr) return;
  const std::unique_ptr<File> file = std::move(file_);
  file->Close();
  SyncName();
  if (failure_.load() != ErrorCode::kSuccess) throw EnxBaseFileException(failure_);
}

std::string TnxBaseFile::ExpandRelativeFileName(std::string_view name) const {
  std::string path(Trim(name));
  std::ranges::replace(path, '\\', '/');
  return path.starts_with('/') ? path : FolderOf(name_) + path;
}

TnxOpenMode TnxBaseFile::OpenMode() const {
  return file_ == nullptr ? TnxOpenMode::omReadWrite : file_->Mode();
}

void TnxBaseFile::AddHeader(TnxBaseTransaction& transaction, Passwords passwords,
                            uint32_t signature) {
  if (static_cast<uint8_t>(settings_.block_size) >= kFileBlockSizes)
    throw EnxBaseFileException(ErrorCode::kInvalidParameter);
  const std::string& engine = settings_.encryption_engine;
  const uint32_t size = BlockSizeBytes(settings_.block_size);
  TableHeader header{
      .signature = signature,
      .block_size = settings_.block_size,
      .usable = size - ReservedSpace(signature),
      .used_blocks = 0,
      .version = settings_.version,
      .encryption_area = static_cast<uint16_t>(
          TnxBaseEncryptionEngine::ReservedHeaderSpace(engine, settings_.for_server)),
      .encryption_engine = engine,
      .stream_engine = settings_.stream_engine};
  MakeBlocks(header);
  const MutableBytes block{blocks_->AddBlock(transaction, 0, 0), size};
  header.used_blocks = 1;
  WriteTableHeader(block, header);
  blocks_->SetUsedBlocks(1);
  if (!engine.empty())
    engine_ = TnxBaseEncryptionEngine::CreateEngine(engine, passwords, EncryptionArea(block), true,
                                                    settings_.for_server);
}

bool TnxBaseFile::ReadHeader(Passwords passwords) {
  std::vector<std::byte> block(kFirstRead);
  ReadExactly(*file_, name_, 0, block);
  const TableHeader header = ReadTableHeader(block, name_);
  settings_.block_size = header.block_size;
  settings_.version = header.version;
  settings_.encryption_engine = header.encryption_engine;
  settings_.stream_engine = header.stream_engine;
  const uint32_t size = BlockSizeBytes(header.block_size);
  if (header.usable != size - ReservedSpace(header.signature))
    throw EnxBaseFileException(ErrorCode::kCorruptHeader);

  bool read_only = false;
  if (!header.encryption_engine.empty()) {
    block.resize(size);
    ReadExactly(*file_, name_, 0, block);
    engine_ = TnxBaseEncryptionEngine::CreateEngine(
        header.encryption_engine, passwords, EncryptionArea(block), false, settings_.for_server);
    read_only = engine_->AuthenticatePassword(passwords) == ErrorCode::kTableReadOnly;
  }
  physical_blocks_ = static_cast<uint32_t>(std::min<uint64_t>(file_->Size() / size, kNoBlock));
  manager_.RaiseCurrentLSN(Load<TnxLSN>(block, block_header::kLsn));
  MakeBlocks(header);
  return read_only;
}

// What stands behind the usable bytes of each block.
uint32_t TnxBaseFile::ReservedSpace(uint32_t signature) const {
  return GetAdditionalReservedSpace(signature) +
         TnxBaseEncryptionEngine::ReservedSpacePerBlock(settings_.encryption_engine,
                                                        settings_.for_server);
}

void TnxBaseFile::MakeBlocks(const TableHeader& header) {
  signature_ = header.signature;
  if (file_ != nullptr) {
    const uint64_t most = FileSystem::Instance().MaxFileSize(FolderOf(name_));
    max_blocks_ = static_cast<uint32_t>(
        std::min<uint64_t>(most >> BlockSizeShift(header.block_size), kNoBlock));
  }
  blocks_.emplace(*this, manager_,
                  BlockFormat{.block_size = header.block_size,
                              .usable = header.usable,
                              .owners = GetAdditionalReservedSpace(header.signature) != 0,
                              .file_name = FileName()},
                  header.used_blocks,
                  header.used_blocks - std::min(header.used_blocks, physical_blocks_));
}

void TnxBaseFile::SetGrowth(uint32_t initial_size, uint32_t grow_size) {
  settings_.initial_size = initial_size;
  settings_.grow_size = grow_size;
}

uint64_t TnxBaseFile::FileSize() {
  return file_ != nullptr ? file_->Size()
                          : uint64_t{blocks_->UsedBlocks(nullptr)} * blocks_->Format().usable;
}

TnxBlockIteratorResult TnxBaseFile::IterateBlocks(
    FunctionRef<TnxBlockIteratorResult(TnxBlockNumber, Bytes)> iterator) {
  std::vector<std::byte> buffer(blocks_->Format().Size());
  for (TnxBlockNumber number = 0; number < physical_blocks_; ++number) {
    Bytes block = buffer;
    try {
      ReadBlock(number, buffer);
    } catch (const EnxBaseException&) {
      block = {};
    }
    if (iterator(number, block) == TnxBlockIteratorResult::birStop)
      return TnxBlockIteratorResult::birStop;
  }
  return TnxBlockIteratorResult::birContinue;
}

void TnxBaseFile::CheckWritable() const {
  if (failure_.load() != ErrorCode::kSuccess) throw EnxBaseFileException(failure_);
  if (OpenMode() == TnxOpenMode::omReadOnly) throw EnxBaseFileException(ErrorCode::kTableReadOnly);
}

void TnxBaseFile::ReadBlock(TnxBlockNumber number, MutableBytes to) {
  ReadExactly(*file_, name_, uint64_t{number} * to.size(), to);
  ++manager_.Count().blocks_read;
  if (engine_ != nullptr && number != 0)
    engine_->DecodeBlock(to, static_cast<uint32_t>(number * to.size()));
}

// Grows in steps, so that most commits find the space they need.
void TnxBaseFile::PrepareFlushFile(TnxBlockNumber last_block) {
  const uint32_t last = std::max({settings_.initial_size, kLeastLastBlock, last_block});
  if (last < physical_blocks_) return;
  const uint32_t step = std::max(settings_.grow_size, last / 10);
  uint64_t blocks = uint64_t{last} + 1;
  if (step > 1 && settings_.initial_size < last) blocks = (uint64_t{last} / step + 1) * step;
  const uint32_t shift = BlockSizeShift(settings_.block_size);
  try {
    file_->Allocate(std::min<uint64_t>(blocks, max_blocks_) << shift);
  } catch (const EnxBaseFileException&) {
    file_->Allocate((uint64_t{last_block} + 1) << shift);
  }
  physical_blocks_ = static_cast<uint32_t>(file_->Size() >> shift);
}

void TnxBaseFile::WriteBlocks(TnxBlockNumber first, std::span<const Bytes> blocks) {
  manager_.Count().blocks_written += blocks.size();
  const uint64_t offset = uint64_t{first} << BlockSizeShift(settings_.block_size);
  if (engine_ == nullptr) return file_->WriteAt(offset, blocks);
  std::vector<std::byte> coded(blocks.size() * blocks[0].size());
  CodeBlocks(first, blocks, coded);
  file_->WriteAt(offset, coded);
}

void TnxBaseFile::CodeBlocks(TnxBlockNumber first, std::span<const Bytes> blocks,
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
  // Coding takes longer than writing.
  const size_t threads =
      engine_ == nullptr ? 0 : std::min(blocks.size() / kBlocksForThread, kMostThreads);
  std::vector<std::future<void>> others;
  for (size_t thread = 1; thread < threads; ++thread)
    others.push_back(std::async(std::launch::async, [&, thread] {
      for (size_t i = thread; i < blocks.size(); i += threads) code(i);
    }));
  for (size_t i = 0; i < blocks.size(); i += std::max<size_t>(threads, 1)) code(i);
  for (std::future<void>& other : others) other.get();
}

// When it fails, the system may have forgotten writes of earlier commits too, which nobody can
// repeat.
void TnxBaseFile::SyncNow() {
  const bool earlier_writes = unsynced_.exchange(false);
  try {
    file_->Sync();
    SyncName();
  } catch (const EnxServerException& e) {
    if (earlier_writes) Refuse(e.Code());
    throw;
  }
}

void TnxBaseFile::SyncName() {
  if (!new_name_) return;
  FileSystem::Instance().SyncFolder(FolderOf(name_));
  new_name_ = false;
}

void TnxBaseFile::SyncSoon() {
  unsynced_ = true;
  ResumeSyncing();
}

void TnxBaseFile::ResumeSyncing() {
  if (unsynced_ && !Has(nxfaTransWriteThrough)) TnxFlushThread::Instance().EnqueueFlush(*this);
}

void TnxBaseFile::StopSyncing() { TnxFlushThread::Instance().DequeueFlush(*this); }

void TnxBaseFile::FlushFile() noexcept {
  try {
    SyncNow();
  } catch (const EnxServerException&) {
    // The file refuses changes from now on.
  }
}

}  // namespace nx
