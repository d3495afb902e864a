#include "engine/storage/cache/snapshot.h"

#include <algorithm>
#include <limits>
#include <utility>

namespace nx {

void FileSnapshots::Close() {
  for (const Link& link : links_) link->file = nullptr;
  links_.clear();
  FreeKept();
}

FileSnapshots::Link FileSnapshots::Add(const TnxBaseTransaction& transaction, uint64_t commit,
                                       uint32_t used_blocks) {
  const auto link = std::make_shared<TnxFileSnapShotLink>();
  link->file = this;
  link->transaction = &transaction;
  link->commit = commit;
  link->used_blocks = used_blocks;
  links_.push_back(link);
  return link;
}

void FileSnapshots::Remove(const TnxFileSnapShotLink& link) {
  std::erase_if(links_, [&link](const Link& other) { return other.get() == &link; });
  FreeKept();
}

BlockContent* FileSnapshots::Find(const TnxReadOnlyBlock& block, const TnxFileSnapShotLink& link) {
  BlockContent* found = nullptr;
  for (TnxBlockSnapShot* kept = block.kept; kept != nullptr && kept->replaced > link.commit;
       kept = kept->older)
    found = &kept->content;
  return found;
}

bool FileSnapshots::Wants(const TnxReadOnlyBlock& block) const {
  if (links_.empty()) return false;
  const TnxBlockSnapShot* const latest = block.kept;
  return latest == nullptr || latest->replaced <= links_.back()->commit;
}

// A reader looks at the committed version first and at the kept ones then. So the old one has to be
// kept before the new one shows; in between, the block counts as being loaded.
void FileSnapshots::Replace(TnxReadOnlyBlock& block, TnxBlockNumber number, BlockPlace place,
                            uint64_t commit) {
  kept_.push_back(std::make_unique<TnxBlockSnapShot>());
  ++kept_count_;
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

// Blocks that were replaced before the oldest snapshot can't be asked for.
void FileSnapshots::FreeKept() {
  const uint64_t oldest =
      links_.empty() ? std::numeric_limits<uint64_t>::max() : links_.front()->commit;
  while (!kept_.empty() && kept_.front()->replaced <= oldest) {
    std::unique_ptr<TnxBlockSnapShot> kept = std::move(kept_.front());
    kept_.pop_front();
    --kept_count_;
    // It is the oldest of its block.
    std::atomic<TnxBlockSnapShot*>* last = &table_.Find(kept->number)->kept;
    while (last->load() != kept.get()) last = &last->load()->older;
    *last = nullptr;
    cache_.Retire(cache_.Exchange(kept->content, BlockPlace()), block_size_);
    cache_.Retire(std::move(kept));
  }
}

}  // namespace nx
