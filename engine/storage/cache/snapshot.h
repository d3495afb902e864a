#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <vector>

#include "engine/storage/cache/block_table.h"
#include "engine/storage/disk/block_types.h"

namespace nx {

class FileSnapshots;
class TnxBaseTransaction;

// What a snapshot transaction sees of a file: the blocks as one commit left them.
struct TnxFileSnapShotLink {
  std::atomic<FileSnapshots*> file;  // none once the file is closed
  const TnxBaseTransaction* transaction;
  uint64_t commit;
  uint32_t used_blocks;
  // Memory was missing to keep all that the snapshot sees. Whoever reads with it gets bad_alloc.
  std::atomic<bool> lost = false;
};

// The snapshots that have looked into a file, and the blocks that commits replaced since.
//
// The buffer manager's commit lock guards everything but the search for a kept block, which any
// thread within a scope may do at any time.
class FileSnapshots {
 public:
  // `used_blocks` is the file's count of committed blocks.
  FileSnapshots(BlockCache& cache, BlockTable& table, TnxBlockSize block_size,
                const std::atomic<uint32_t>& used_blocks)
      : cache_(cache), table_(table), block_size_(block_size), used_blocks_(used_blocks) {}
  FileSnapshots(const FileSnapshots&) = delete;
  FileSnapshots& operator=(const FileSnapshots&) = delete;
  // The file is about to be closed: nothing is kept any more.
  void Close();

  using Link = std::shared_ptr<TnxFileSnapShotLink>;
  [[nodiscard]] const std::vector<Link>& Links() const { return links_; }
  Link Add(const TnxBaseTransaction& transaction, uint64_t commit);
  // Frees the blocks that no other snapshot sees.
  void Remove(const TnxFileSnapShotLink& link);

  // The content that the snapshot sees: the one that the first commit after the snapshot has
  // replaced. Null when no commit has. Then the committed version counts, which the caller must
  // have looked up before. Throws std::bad_alloc for a snapshot that is lost.
  static BlockContent* Find(const TnxReadOnlyBlock& block, const TnxFileSnapShotLink& link);

  // True if a snapshot may still ask for the committed version.
  [[nodiscard]] bool Wants(const TnxReadOnlyBlock& block) const;
  // Puts the new version into the block and keeps the old one. Should memory run out, the
  // snapshots of the file are lost instead.
  void Replace(TnxReadOnlyBlock& block, TnxBlockNumber number, BlockPlace place, uint64_t commit);

  [[nodiscard]] size_t KeptBlocks() const { return kept_.size(); }
  // Adds the number of kept blocks to `total` from now on. The server engine keeps the table open
  // until that is 0.
  void CountKeptBlocksIn(std::atomic<size_t>& total) { total_kept_ = &total; }

 private:
  // Of the blocks that the commits behind `first` and up to `last` have replaced, frees those that
  // the snapshot `earlier` doesn't see; all of them without one.
  void FreeKept(uint64_t first, uint64_t last, const TnxFileSnapShotLink* earlier);

  BlockCache& cache_;
  BlockTable& table_;
  const TnxBlockSize block_size_;
  const std::atomic<uint32_t>& used_blocks_;
  std::vector<Link> links_;                             // the latest commit last
  std::deque<std::unique_ptr<TnxBlockSnapShot>> kept_;  // in the order in which they were replaced
  std::atomic<size_t>* total_kept_ = nullptr;
};

}  // namespace nx
