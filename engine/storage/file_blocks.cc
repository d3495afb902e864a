/*
 * Holds the blocks of a file in two layers: a committed place that everybody can read, and above
 * it a chain of versions that one transaction builds, newest first. NewVersion adds a link for the
 * innermost level and attaches the file to the transaction; DirtyBlock, AddBlock and DiscardBlock
 * go through it. GetBlock looks at the chain for the attached transaction and at the committed
 * place for others. When a level ends, each version goes through Publish, Rollback or MoveOut, and
 * afterwards the matching Level method corrects the block count and the attachment.
 */
#include "engine/storage/file_blocks.h"

#include <fmt/format.h>

#include <algorithm>
#include <cassert>
#include <utility>

#include "engine/storage/base_file.h"
#include "engine/storage/block_scope.h"
#include "engine/storage/table_header.h"
#include "engine/storage/transaction.h"

namespace nx {
namespace {

// What a block shows that has no content.
alignas(64) std::byte zero_block[BlockSizeBytes(TnxBlockSize::nxbs64k)];

// A version without bytes must read as zeros. A null pointer would send GetBlock on to the
// committed block, which this version hides.
const std::byte* BytesOf(const TnxModifiedBlock& version) {
  return version.bytes == nullptr ? zero_block : version.bytes;
}

}  // namespace

FileBlocks::FileBlocks(TnxBaseFile& file, BlockCache& cache) : file_(file), cache_(cache) {
  cache_.Add(table_);
}

FileBlocks::~FileBlocks() {
  cache_.Remove(table_);
  // An open transaction may have added blocks beyond the committed count, so the larger of the two
  // covers both.
  const uint32_t count = std::max(used_blocks_.load(), transaction_used_blocks_);
  table_.ForEach(count, [this](TnxReadOnlyBlock& block) {
    // Rollback makes the previous version the newest, which moves the loop along the chain.
    while (block.newest != nullptr) {
      TnxModifiedBlock& version = *block.newest;
      Rollback(version);
      // The version object belongs to its level and outlives this one, so it must not keep a
      // pointer here.
      version.blocks = nullptr;
    }
    cache_.Retire(block.committed.place, format_.size);
  });
  Detach();
}

void FileBlocks::SetFormat(BlockFormat format) {
  format_ = std::move(format);
  table_.SetBlockSize(format_.size);
}

const std::byte* FileBlocks::GetBlock(const TnxBaseTransaction* transaction, TnxBlockNumber number,
                                      int32_t owner) {
  assert(BlockScope::Current() != 0);
  TnxReadOnlyBlock* const block = table_.Find(number);
  const std::byte* bytes = nullptr;
  int32_t found_owner = BlockFormat::kNobody;
  if (block != nullptr) {
    // Versions are for the attached transaction alone; other readers, and those without a
    // transaction, get the committed state.
    if (Attached(transaction) && block->newest != nullptr) {
      bytes = BytesOf(*block->newest);
      found_owner = block->newest->owner;
    } else if (const BlockPlace place = block->committed.place; place.InMemory()) {
      bytes = place.Bytes();
      found_owner = block->committed.owner.load(std::memory_order_relaxed);
      if (!block->committed.used.load(std::memory_order_relaxed))
        block->committed.used.store(true, std::memory_order_relaxed);
    }
  }
  if (bytes == nullptr) bytes = Committed(number);
  // An owner already known to match spares the look into the bytes. Blocks that come from
  // Committed have kNobody here and are verified for any real owner.
  if (found_owner != owner) format_.VerifyID(bytes, number, owner);
  return bytes;
}

// The slow way to a committed block.
const std::byte* FileBlocks::Committed(TnxBlockNumber number) {
  // This is the committed count, even for the writer: with 10 blocks, number 9 passes and 10
  // throws, unless the writer has a version of block 10 and never gets here.
  if (number >= used_blocks_)
    throw EnxServerException(
        ErrorCode::kBlockNumberOutOfRange,
        fmt::format("Block number is either < 0, or >= number of blocks in file [{}, block {}]",
                    format_.file_name, number));
  const BlockPlace place = table_.Get(number).committed.place;
  return place.InMemory() ? place.Bytes() : zero_block;
}

std::byte* FileBlocks::DirtyBlock(TnxBaseTransaction& transaction, TnxBlockNumber number,
                                  int32_t owner) {
  assert(BlockScope::Current() != 0);
  if (Attached(&transaction)) {
    const TnxReadOnlyBlock* const block = table_.Find(number);
    const TnxModifiedBlock* const version = block == nullptr ? nullptr : block->newest;
    // A second change in the same level works on the same bytes. A version from an outer level
    // must stay as it is, since a rollback of this level returns to it.
    if (version != nullptr && version->level == &transaction.TransLevel() &&
        version->bytes != nullptr) {
      if (version->owner != owner) format_.VerifyID(version->bytes, number, owner);
      return version->bytes;
    }
  }
  // The old bytes are fetched before NewVersion, which puts a block with unfilled bytes in front
  // of them.
  const std::byte* const old = GetBlock(&transaction, number, owner);
  TnxModifiedBlock& version = NewVersion(transaction, number);
  std::copy_n(old, format_.size, version.bytes);
  version.owner = format_.GetID(old, number);
  // A version directly above the committed block is stamped; a nested one copies the version below
  // with whatever stamp that has.
  if (version.previous == nullptr)
    Store<TnxLSN>(version.bytes + block_header::kLsn, transaction.LSN());
  return version.bytes;
}

// Unlike DirtyBlock, it neither reads nor verifies the former content, and a version that this
// level already has is wiped and used again. The block count stays as it is until SetUsedBlocks.
std::byte* FileBlocks::AddBlock(TnxBaseTransaction& transaction, TnxBlockNumber number,
                                int32_t owner) {
  TnxModifiedBlock& version = NewVersion(transaction, number);
  std::fill_n(version.bytes, format_.size, std::byte{0});
  Store<uint32_t>(version.bytes + block_header::kNumber, number);
  Store<TnxLSN>(version.bytes + block_header::kLsn, transaction.LSN());
  format_.SetID(version.bytes, owner);
  version.owner = owner;
  return version.bytes;
}

void FileBlocks::DiscardBlock(TnxBaseTransaction& transaction, TnxBlockNumber number) {
  if (!file_.Temporary()) return;
  // The empty version stays in the chain, so that rolling back this level uncovers the previous
  // content.
  TnxModifiedBlock& version = NewVersion(transaction, number);
  cache_.Retire(std::exchange(version.bytes, nullptr), format_.size);
  version.owner = BlockFormat::kNobody;
}

TnxModifiedBlock& FileBlocks::NewVersion(TnxBaseTransaction& transaction, TnxBlockNumber number) {
  Attach(transaction);
  TnxReadOnlyBlock& block = table_.Get(number);
  TnxBaseTransactionLevel& level = transaction.TransLevel();
  if (block.newest == nullptr || block.newest->level != &level) {
    // The level owns the version and the chain merely points to it. Being allocated singly, it
    // keeps its address when the vector grows.
    level.blocks_.push_back(std::make_unique<TnxModifiedBlock>(
        TnxModifiedBlock{this, number, 0, &level, block.newest, nullptr}));
    block.newest = level.blocks_.back().get();
  }
  TnxModifiedBlock& version = *block.newest;
  // Bytes are missing in a version just made and in one that was discarded earlier in this level.
  if (version.bytes == nullptr) version.bytes = cache_.Allocate(format_.size);
  return version;
}

void FileBlocks::Attach(TnxBaseTransaction& transaction) {
  if (Attached(&transaction)) return;
  // A file has one writing transaction at a time; the previous one must have detached.
  assert(transaction_ == nullptr);
  transaction.files_.push_back(this);
  transaction_ = &transaction;
  level_ = &transaction.TransLevel();
  transaction_used_blocks_ = used_blocks_;
}

void FileBlocks::Detach() {
  if (transaction_ == nullptr) return;
  std::erase(transaction_.load()->files_, this);
  transaction_ = nullptr;
  level_ = nullptr;
  transaction_used_blocks_ = 0;
}

// Expects the version to be the last in its chain, because the chain is emptied rather than set to
// the previous version.
void FileBlocks::Publish(TnxModifiedBlock& version) {
  TnxReadOnlyBlock& block = *table_.Find(version.number);
  const bool on_disk = !file_.Temporary();
  block.committed.owner = version.owner;
  block.committed.used = true;
  const BlockPlace place =
      version.bytes == nullptr ? BlockPlace() : BlockPlace::Memory(version.bytes, on_disk);
  // The version's bytes now belong to the committed block; what is retired is the place they
  // replace.
  cache_.Retire(cache_.Exchange(block.committed, place), format_.size);
  block.newest = nullptr;
}

// The version must be the newest of its block, or newer ones would drop out of the chain.
void FileBlocks::Rollback(TnxModifiedBlock& version) {
  table_.Find(version.number)->newest = version.previous;
  if (version.bytes != nullptr) cache_.Retire(version.bytes, format_.size);
}

bool FileBlocks::MoveOut(TnxModifiedBlock& version) {
  TnxModifiedBlock* const outer = version.previous;
  // If level 3 ends and the next older version is of level 1, this one is just relabelled as level
  // 2. If level 2 has its own version, that one takes over bytes and owner, and its former bytes
  // are retired.
  if (outer == nullptr || outer->level != version.level->Enclosing()) {
    version.level = version.level->Enclosing();
    return true;
  }
  if (outer->bytes != nullptr) cache_.Retire(outer->bytes, format_.size);
  outer->bytes = version.bytes;
  outer->owner = version.owner;
  table_.Find(version.number)->newest = outer;
  return false;
}

void FileBlocks::LevelPublished() {
  // Has to precede Detach, which resets the transaction's count to 0.
  used_blocks_ = transaction_used_blocks_;
  Detach();
}

void FileBlocks::LevelRolledBack(const TnxBaseTransactionLevel& level) {
  if (level_ == &level) {
    Detach();
  } else if (const TnxModifiedBlock* const header = table_.Get(0).newest) {
    transaction_used_blocks_ = Load<uint32_t>(header->bytes + table_header::kUsedBlocks);
  } else {
    transaction_used_blocks_ = used_blocks_;
  }
}

void FileBlocks::LevelMovedOut(const TnxBaseTransactionLevel& level) {
  // The changes live on in the enclosing level. If level_ stayed behind, a rollback of that level
  // wouldn't detach the file.
  if (level_ == &level) level_ = level.Enclosing();
}

}  // namespace nx
