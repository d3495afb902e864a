#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <unordered_map>
#include <vector>

#include "engine/storage/table/blob_engine.h"

namespace nx {

class TnxServerBaseTable;

// What the BLOBs of a table held before somebody changed or deleted them, for results that link to
// them.
//
// The result of "SELECT id, memo FROM t" has links in place of the memos. While it lives, whoever
// changes or deletes a memo leaves the old text here first. The number of the memo tells nothing,
// since the next new one may get it.
//
// Owned by the table, and by the results that may still ask. All changes come from the transaction
// with the table's exclusive link.
class FormerBlobs final : public BlobWatcher {
 public:
  explicit FormerBlobs(const TnxBaseBlobEngine& engine) : engine_(engine) {}

  void BlobAdded(TnxBaseTransaction& transaction, RefNr blob) override;
  void BeforeChange(const TnxBaseTransaction& transaction, RefNr blob) override;
  // Called when the changes since the last call have become visible to everybody, or were rolled
  // back.
  void Settle();
  // The watcher hears of each change that its own session makes, until it is removed. Nobody else
  // may be able to change the table meanwhile.
  void AddWatcher(BlobWatcher& watcher);
  void RemoveWatcher(BlobWatcher& watcher) noexcept;
  // The flag is true once another BLOB has the number, unless that is rolled back. For any thread.
  std::shared_ptr<const std::atomic<bool>> WatchNumber(RefNr blob);

 private:
  friend class LinkedBlobs;
  using Moment = uint64_t;  // how many changes there had been
  struct Former {
    Moment changed;
    std::optional<std::vector<std::byte>> content;  // nothing where it was too long
  };
  // Shared by the results that were made since somebody first asked for it, or it was full.
  struct Store {
    std::unordered_map<RefNr, std::vector<Former>> blobs;  // these two are guarded by mutex_
    size_t size = 0;
    std::atomic<bool> full = false;
  };

  std::atomic<Moment>& LastChange(RefNr blob) {
    return last_changes_[static_cast<uint64_t>(blob) * 0x9E3779B97F4A7C15 >> 52];
  }
  Moment Count(RefNr blob);
  std::shared_ptr<Store> StoreForResult();

  const TnxBaseBlobEngine& engine_;
  RefNr newest_ = 0;  // the last new one, of which nobody else knows before Settle
  std::atomic<Moment> settled_ = 0;
  // Several BLOBs share a place, so one may seem to have changed with another.
  std::array<std::atomic<Moment>, 4096> last_changes_ = {};

  std::mutex mutex_;
  Moment count_ = 0;                                                          // guarded by mutex_
  std::weak_ptr<Store> store_;                                                // guarded by mutex_
  std::vector<BlobWatcher*> watchers_;                                        // guarded by mutex_
  std::unordered_multimap<RefNr, std::weak_ptr<std::atomic<bool>>> watched_;  // guarded by mutex_
  size_t most_watched_ = 0;  // then WatchNumber drops the flags that nobody has any more
};

// The BLOBs of one table as the maker of a result sees them. Kept by the result, which links to
// them.
class LinkedBlobs {
 public:
  // With what the maker reads the table.
  LinkedBlobs(const TnxServerBaseTable& table, const TnxBaseTransaction& reader);

  // Whether a link will do for a BLOB that the maker has just read. If not, because it has changed
  // meanwhile or may be rolled back, the result needs a copy.
  [[nodiscard]] bool MayLink(const TnxServerBaseTable& table, RefNr blob) const;
  // The same for a BLOB to which another result links.
  [[nodiscard]] bool MayLink(const LinkedBlobs& other, RefNr blob) const;

  // The old content of a BLOB that has changed since; nothing where the reader still finds it in
  // the table. Throws kBlobModified when the content is known no more.
  [[nodiscard]] std::optional<std::vector<std::byte>> FindFormer(const TnxServerBaseTable& table,
                                                                 const TnxBaseTransaction& reader,
                                                                 RefNr blob) const;

 private:
  [[nodiscard]] bool ChangedSince(FormerBlobs::Moment moment, RefNr blob) const {
    return former_->LastChange(blob) > moment;
  }

  std::shared_ptr<FormerBlobs> former_;
  std::shared_ptr<FormerBlobs::Store> store_;
  FormerBlobs::Moment since_ = 0;
  TnxLSN snapshot_ = 0;  // of the maker, if it reads with one
};

}  // namespace nx
