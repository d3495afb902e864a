#include "engine/storage/file/base_file.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "engine/base/text.h"
#include "engine/storage/cache/block_scope.h"
#include "engine/storage/file/buffer_manager.h"
#include "engine/storage/file/disk_file.h"
#include "engine/storage/file/table_header.h"

namespace nx {
namespace {

// The first read of block 0. It tells the block size, so that the whole block can be read.
constexpr size_t kFirstRead = BlockSizeBytes(TnxBlockSize::nxbs4k);

}  // namespace

TnxBaseFile::TnxBaseFile(TnxBufferManager& manager, std::string name, Settings settings)
    : manager_(manager), name_(std::move(name)), settings_(std::move(settings)) {}

TnxBaseFile::~TnxBaseFile() = default;

void TnxBaseFile::OpenFile(TnxOpenMode mode, TnxShareMode share, bool write_through, bool create) {
  if (!create) name_ = FileSystem::Instance().FindName(name_).value_or(name_);
  const FileSystem::OpenOptions options{
      .mode = mode, .share = share, .create = create, .write_through = write_through};
  disk_ = std::make_unique<DiskFile>(name_, options, settings_.transactions, manager_.Count());
  disk_->SetGrowth(settings_.initial_size, settings_.grow_size);
}

void TnxBaseFile::CloseFile() {
  blocks_.reset();
  if (disk_ != nullptr) std::exchange(disk_, nullptr)->Close();
}

std::string TnxBaseFile::ExpandRelativeFileName(std::string_view name) const {
  std::string path(Trim(name));
  std::ranges::replace(path, '\\', '/');
  return path.starts_with('/') ? path : FolderOf(name_) + path;
}

TnxOpenMode TnxBaseFile::OpenMode() const {
  return disk_ == nullptr ? TnxOpenMode::omReadWrite : disk_->Mode();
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
  if (disk_ != nullptr) disk_->SetEncryptionEngine(engine_.get());
}

bool TnxBaseFile::ReadHeader(Passwords passwords) {
  std::vector<std::byte> block(kFirstRead);
  disk_->ReadHeader(block);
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
    disk_->ReadHeader(block);
    engine_ = TnxBaseEncryptionEngine::CreateEngine(
        header.encryption_engine, passwords, EncryptionArea(block), false, settings_.for_server);
    read_only = engine_->AuthenticatePassword(passwords) == ErrorCode::kTableReadOnly;
  }
  disk_->SetEncryptionEngine(engine_.get());
  manager_.RaiseCurrentLSN(Load<TnxLSN>(block, block_header::kLsn));
  MakeBlocks(header);
  return read_only;
}

// The bytes of a block that aren't usable: the file format and the encryption engine need them.
uint32_t TnxBaseFile::ReservedSpace(uint32_t signature) const {
  return GetAdditionalReservedSpace(signature) +
         TnxBaseEncryptionEngine::ReservedSpacePerBlock(settings_.encryption_engine,
                                                        settings_.for_server);
}

void TnxBaseFile::MakeBlocks(const TableHeader& header) {
  signature_ = header.signature;
  if (!header.encryption_engine.empty()) manager_.TempStorage().Encrypt();
  if (disk_ != nullptr) disk_->SetBlockSize(header.block_size);
  blocks_.emplace(disk_.get(), !Has(nxfaTemporary) || Has(nxfaMemTable), manager_,
                  BlockFormat{.block_size = header.block_size,
                              .usable = header.usable,
                              .owners = GetAdditionalReservedSpace(header.signature) != 0,
                              .file_name = FileName()},
                  header.used_blocks,
                  header.used_blocks - std::min(header.used_blocks, PhysicalBlockCount()));
  if (settings_.kept_blocks != nullptr)
    blocks_->Snapshots().CountKeptBlocksIn(*settings_.kept_blocks);
}

void TnxBaseFile::SetGrowth(uint32_t initial_size, uint32_t grow_size) {
  if (disk_ != nullptr) disk_->SetGrowth(initial_size, grow_size);
}

uint32_t TnxBaseFile::MaxBlocks() const { return disk_ == nullptr ? kNoBlock : disk_->MaxBlocks(); }

uint32_t TnxBaseFile::PhysicalBlockCount() const {
  return disk_ == nullptr ? 0 : disk_->BlockCount();
}

uint64_t TnxBaseFile::FileSize() {
  return disk_ != nullptr ? disk_->Size()
                          : uint64_t{blocks_->UsedBlocks(nullptr)} * blocks_->Format().usable;
}

TnxBlockIteratorResult TnxBaseFile::IterateBlocks(
    FunctionRef<TnxBlockIteratorResult(TnxBlockNumber, Bytes)> iterator) {
  std::vector<std::byte> buffer(blocks_->Format().Size());
  for (TnxBlockNumber number = 0; number < PhysicalBlockCount(); ++number) {
    Bytes block = buffer;
    try {
      const BlockScope scope;
      const Bytes newer = blocks_->MissingInFile(number);
      if (newer.empty()) {
        disk_->ReadBlock(number, buffer);
      } else {
        std::ranges::copy(newer, buffer.begin());
      }
    } catch (const EnxBaseException&) {
      block = {};
    }
    if (iterator(number, block) == TnxBlockIteratorResult::birStop)
      return TnxBlockIteratorResult::birStop;
  }
  return TnxBlockIteratorResult::birContinue;
}

}  // namespace nx
