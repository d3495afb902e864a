#include "engine/storage/cache/snapshot.h"

#include <algorithm>
#include <iterator>
#include <limits>
#include <new>
#include <utility>

namespace nx {
namespace {

constexpr uint64_t kNoCommit = std::numeric_limits<uint64_t>::max();

}  // namespace

void FileSnapshots::Close() {
  for (const Link& link : links_) link->file = nullptr;
  links_.clear();
  FreeKept(0, kNoCommit, nullptr);
}

FileSnapshots::Link FileSnapshots::Add(const TnxBaseTransaction& transaction, uint64_t commit) {
  const auto link = std::make_shared<TnxFileSnapShotLink>();
  link->file = this;
  link->transaction = &transaction;
  link->commit = commit;
  link->used_blocks = used_blocks_;
  links_.push_back(link);
  return link;
}

// Frees the blocks that only this snapshot sees: commits replaced them after it began and before
// the next one did.
void FileSnapshots::Remove(const TnxFileSnapShotLink& link) {
  const uint64_t commit = link.commit;
  const auto next = links_.erase(std::ranges::find(links_, &link, &Link::get));
  FreeKept(commit, next == links_.end() ? kNoCommit : (*next)->commit,
           next == links_.begin() ? nullptr : std::prev(next)->get());
}

BlockContent* FileSnapshots::Find(const TnxReadOnlyBlock& block, const TnxFileSnapShotLink& link) {
  BlockContent* found = nullptr;
  for (TnxBlockSnapShot* kept = block.kept; kept != nullptr && kept->replaced > link.commit;
       kept = kept->older)
    found = &kept->content;
  if (link.lost) throw std::bad_alloc();
  return found;
}

bool FileSnapshots::Wants(const TnxReadOnlyBlock& block) const {
  if (links_.empty()) return false;
  const TnxBlockSnapShot* const latest = block.kept;
  return latest == nullptr || latest->replaced <= links_.back()->commit;
}

// Readers look at the committed version first, and then at the kept ones. So the old version must
// be kept before the new one appears. In between, the block counts as being loaded.
void FileSnapshots::Replace(TnxReadOnlyBlock& block, TnxBlockNumber number, BlockPlace place,
                            uint64_t commit) {
  try {
    kept_.push_back(std::make_unique<TnxBlockSnapShot>());
  } catch (const std::bad_alloc&) {
    for (const Link& link : links_) link->lost = true;
    return cache_.Retire(cache_.Exchange(block.committed, place), block_size_);
  }
  if (total_kept_ != nullptr) ++*total_kept_;
  TnxBlockSnapShot& kept = *kept_.back();
  kept.number = number;
  kept.replaced = commit;
  kept.older = block.kept.load();
  kept.content.owner = block.committed.owner.load();
  kept.content.place = cache_.Exchange(block.committed, BlockPlace::Loading());
  block.kept = &kept;
  block.committed.place = place;
  block.committed.place.notify_all();
}

// A reader may be looking at a block that is freed here. It still leads him to the older ones.
void FileSnapshots::FreeKept(uint64_t first, uint64_t last, const TnxFileSnapShotLink* earlier) {
  const auto replaced = [](const auto& kept) { return kept->replaced; };
  const auto begin = std::ranges::upper_bound(kept_, first, {}, replaced);
  const auto end = std::ranges::upper_bound(kept_, last, {}, replaced);
  for (auto kept = begin; kept != end; ++kept) {
    TnxBlockSnapShot* const older = (*kept)->older;
    if (earlier != nullptr && (older == nullptr || older->replaced <= earlier->commit)) continue;
    std::atomic<TnxBlockSnapShot*>* way = &table_.Find((*kept)->number)->kept;
    while (way->load() != kept->get()) way = &way->load()->older;
    *way = older;
    cache_.Retire(cache_.Exchange((*kept)->content, BlockPlace::Nowhere()), block_size_);
    cache_.Retire(std::move(*kept));
  }
  const size_t kept_before = kept_.size();
  kept_.erase(std::remove(begin, end, nullptr), end);
  if (total_kept_ != nullptr) *total_kept_ -= kept_before - kept_.size();
}

}  // namespace nx
