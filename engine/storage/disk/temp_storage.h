#pragma once

#include <atomic>
#include <bitset>
#include <condition_variable>
#include <cstdint>
#include <future>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "engine/storage/disk/block_types.h"
#include "engine/storage/disk/file_system.h"

namespace nx {

class AesStream;

// The place of a block in temporary storage.
using TnxBlockTmpNum = uint32_t;

// Where the block cache puts what no longer fits in memory and stands in no table file as it is:
// changes that aren't committed, and temporary tables. Nothing in it outlives the process.
//
// Any thread may call; a block that is written or read meanwhile is its caller's alone.
class TnxBaseTempStorage {
 public:
  virtual ~TnxBaseTempStorage() = default;

  // Whether WriteBlock can be tried at all.
  [[nodiscard]] virtual bool HasSpaceFor(TnxBlockSize size) const = 0;
  // Keeps a copy. The length is one of the block sizes. Throws kOsError when the disk doesn't take
  // it.
  virtual TnxBlockTmpNum WriteBlock(Bytes block) = 0;
  // Throws kTempStorageInvalidBlock when no block of this length stands at the number.
  virtual void PeekBlock(TnxBlockTmpNum number, MutableBytes block) = 0;
  // The number is invalid afterwards. Takes no memory, and throws only what PeekBlock throws for a
  // wrong number.
  virtual void ReleaseBlock(TnxBlockTmpNum number, TnxBlockSize size) = 0;

  // What is written from now on is enciphered, under a key that stands in memory only. Rows of one
  // table go into results and sorts with those of others, so it holds for every block.
  void Encrypt() { encrypts_ = true; }
  [[nodiscard]] bool Encrypts() const { return encrypts_; }

  // In bytes: what the storage occupies, and how much of that holds blocks.
  [[nodiscard]] virtual uint64_t Size() const = 0;
  [[nodiscard]] virtual uint64_t InUse() const = 0;

  // Appends captions with their values, as the server shows them.
  using Statistics = std::vector<std::pair<std::string, std::string>>;
  virtual void AddStatistics(Statistics& lines) const;

 private:
  std::atomic<bool> encrypts_ = false;
};

// Has no space for anything, so that all blocks stay in memory.
class TnxNullTempStorage final : public TnxBaseTempStorage {
 public:
  [[nodiscard]] bool HasSpaceFor(TnxBlockSize) const override { return false; }
  TnxBlockTmpNum WriteBlock(Bytes block) override;
  void PeekBlock(TnxBlockTmpNum number, MutableBytes block) override;
  void ReleaseBlock(TnxBlockTmpNum number, TnxBlockSize size) override;
  [[nodiscard]] uint64_t Size() const override { return 0; }
  [[nodiscard]] uint64_t InUse() const override { return 0; }
};

// Keeps blocks in one nameless file.
//
// The file is an array of chunks of 4 MB. A chunk holds blocks of one size as long as it holds any;
// block numbers count 4 KB steps from the start of the file. Chunks at the end are cut off once
// they are empty; others give their disk space back. For a large file that takes long, and so
// another thread does it.
class TnxChunkedTempStorage final : public TnxBaseTempStorage {
 public:
  // Throws kOsError when the folder doesn't take a file.
  explicit TnxChunkedTempStorage(std::string_view folder);
  ~TnxChunkedTempStorage() override;

  [[nodiscard]] bool HasSpaceFor(TnxBlockSize) const override { return true; }
  TnxBlockTmpNum WriteBlock(Bytes block) override;
  void PeekBlock(TnxBlockTmpNum number, MutableBytes block) override;
  void ReleaseBlock(TnxBlockTmpNum number, TnxBlockSize size) override;
  [[nodiscard]] uint64_t Size() const override;
  [[nodiscard]] uint64_t InUse() const override { return in_use_; }
  void AddStatistics(Statistics& lines) const override;

 private:
  struct Chunk {
    size_t block_length = 0;
    std::bitset<1024> used;               // places of 4 KB at which a block begins
    std::vector<uint32_t> free;           // places for further blocks, the next one last
    std::vector<uint64_t> vectors;        // by place; 0 for a block in the clear
    std::set<uint32_t>::node_type entry;  // of partial_chunks_, kept here while the chunk is full
  };

  const AesStream& Cipher();
  TnxBlockTmpNum TakePlace(size_t block_length, uint64_t vector);
  void FreePlace(TnxBlockTmpNum number, size_t block_length);
  Chunk& CheckBlockNumber(TnxBlockTmpNum number, size_t block_length);
  void TakeChunk(size_t block_length);
  [[nodiscard]] uint32_t NextChunk() const;
  void ChunkEmptied(uint32_t number, std::unique_lock<std::mutex>& lock);
  void GiveSpaceBack(std::unique_lock<std::mutex>& lock);

  std::unique_ptr<File> file_;
  std::once_flag keyed_;
  std::unique_ptr<const AesStream> cipher_;  // made when it is first needed
  std::atomic<uint64_t> last_vector_ = 0;
  std::atomic<uint64_t> in_use_ = 0;
  std::atomic<uint64_t> total_written_ = 0;
  std::atomic<uint64_t> total_read_ = 0;

  mutable std::mutex mutex_;  // guards everything below, and the length of the file
  std::vector<Chunk> chunks_;
  std::set<uint32_t> empty_chunks_;
  std::map<size_t, std::set<uint32_t>> partial_chunks_;  // with free places, by block length

  std::set<uint32_t> unreleased_;      // chunks that are empty or cut off, but have their space
  std::optional<uint32_t> releasing_;  // the one that is losing it, and can't be taken meanwhile
  std::condition_variable released_;
  bool too_long_ = false;     // the file, for its chunks
  bool giving_back_ = false;  // some thread is in GiveSpaceBack
  std::future<void> helper_;  // the last member: it uses the others
};

}  // namespace nx
