#include "engine/server/table/former_blobs.h"

#include <algorithm>

#include "engine/server/table/server_root_table.h"
#include "engine/server/table/server_transaction.h"
#include "engine/storage/file/transaction.h"

namespace nx {
namespace {

constexpr uint32_t kLongestKept = 1 << 20;
constexpr size_t kMostKept = 16 << 20;  // bytes for each table
constexpr size_t kEntrySize = 128;      // what an entry takes beside its content, in bytes

}  // namespace

FormerBlobs::Moment FormerBlobs::Count(RefNr blob) {
  LastChange(blob) = ++count_;
  return count_;
}

void FormerBlobs::BlobAdded(TnxBaseTransaction& transaction, RefNr blob) {
  std::vector<std::shared_ptr<std::atomic<bool>>> flags;
  {
    const std::lock_guard lock(mutex_);
    Count(blob);
    newest_ = blob;
    for (auto [at, end] = watched_.equal_range(blob); at != end; ++at)
      if (auto used_again = at->second.lock(); used_again != nullptr && !*used_again)
        flags.push_back(std::move(used_again));
  }
  if (flags.empty()) return;
  dynamic_cast<TnxServerTransaction&>(transaction).OnRollback([flags] {
    for (const auto& used_again : flags) *used_again = false;
  });
  for (const auto& used_again : flags) *used_again = true;
}

// The newest BLOB is known to somebody else now.
void FormerBlobs::AddWatcher(BlobWatcher& watcher) {
  if (newest_ != 0) newest_ = 0;
  const std::lock_guard lock(mutex_);
  watchers_.push_back(&watcher);
}

void FormerBlobs::RemoveWatcher(BlobWatcher& watcher) noexcept {
  const std::lock_guard lock(mutex_);
  std::erase(watchers_, &watcher);
}

std::shared_ptr<const std::atomic<bool>> FormerBlobs::WatchNumber(RefNr blob) {
  const auto used_again = std::make_shared<std::atomic<bool>>(false);
  const std::lock_guard lock(mutex_);
  if (watched_.size() >= most_watched_) {
    std::erase_if(watched_, [](const auto& entry) { return entry.second.expired(); });
    most_watched_ = 2 * watched_.size() + 16;
  }
  watched_.emplace(blob, used_again);
  return used_again;
}

// Calls Count before it looks for results: one that is made after that finds the BLOB changed, and
// copies it instead of linking to it.
void FormerBlobs::BeforeChange(const TnxBaseTransaction& transaction, RefNr blob) {
  if (blob == newest_) return;
  std::vector<BlobWatcher*> watchers;
  std::shared_ptr<Store> store;
  Former former{};
  {
    const std::lock_guard lock(mutex_);
    watchers = watchers_;
    former.changed = Count(blob);
    store = store_.lock();
    if (store != nullptr) {
      const auto known = store->blobs.find(blob);
      if (store->full || (known != store->blobs.end() && known->second.back().changed > settled_))
        store.reset();
    }
  }
  for (BlobWatcher* const watcher : watchers) watcher->BeforeChange(transaction, blob);
  if (store == nullptr) return;
  TnxMemoryStream content;
  if (engine_.ReadShort(transaction, blob, kLongestKept, content))
    former.content.emplace(content.Memory().begin(), content.Memory().end());
  const std::lock_guard lock(mutex_);
  store->size += kEntrySize + content.Memory().size();
  if (store->size <= kMostKept) {
    store->blobs[blob].push_back(std::move(former));
  } else {
    store->full = true;
    store->blobs.clear();
  }
}

void FormerBlobs::Settle() {
  const std::lock_guard lock(mutex_);
  newest_ = 0;
  settled_ = count_;
}

std::shared_ptr<FormerBlobs::Store> FormerBlobs::StoreForResult() {
  const std::lock_guard lock(mutex_);
  std::shared_ptr<Store> store = store_.lock();
  if (store == nullptr || store->full) store_ = store = std::make_shared<Store>();
  return store;
}

// A snapshot sees the changes that were settled before it began. A transaction that isn't a
// snapshot keeps others from committing to the table, so it sees all settled changes.
LinkedBlobs::LinkedBlobs(const TnxServerBaseTable& table, const TnxBaseTransaction& reader)
    : former_(table.Former()), store_(former_->StoreForResult()), since_(former_->settled_) {
  if (!reader.State().snapshot) return;
  snapshot_ = reader.LSN();
  if (table.Root().LastChange(nullptr) > snapshot_) since_ = 0;
}

bool LinkedBlobs::MayLink(const TnxServerBaseTable& table, RefNr blob) const {
  return table.Former() == former_ && !store_->full && !ChangedSince(since_, blob);
}

bool LinkedBlobs::MayLink(const LinkedBlobs& other, RefNr blob) const {
  return other.former_ == former_ && !store_->full &&
         !ChangedSince(std::min(since_, other.since_), blob);
}

std::optional<std::vector<std::byte>> LinkedBlobs::FindFormer(const TnxServerBaseTable& table,
                                                              const TnxBaseTransaction& reader,
                                                              RefNr blob) const {
  if (reader.State().snapshot && reader.LSN() == snapshot_) return std::nullopt;
  // Reading the LSN fixes the version of the table that the reader sees. Later commits don't matter
  // to it.
  (void)table.sbtCurrentLSN(&reader);
  if (table.Former() != former_) throw EnxServerException(ErrorCode::kBlobModified);
  if (!ChangedSince(since_, blob)) return std::nullopt;
  const std::lock_guard lock(former_->mutex_);
  const auto known = store_->blobs.find(blob);
  if (known != store_->blobs.end()) {
    const auto first =
        std::ranges::upper_bound(known->second, since_, {}, &FormerBlobs::Former::changed);
    if (first != known->second.end() && first->content) return first->content;
    if (first == known->second.end()) return std::nullopt;
  } else if (!store_->full) {
    return std::nullopt;
  }
  throw EnxServerException(ErrorCode::kBlobModified);
}

}  // namespace nx
