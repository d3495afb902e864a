#include "engine/server/table/blob_edits.h"

#include <algorithm>
#include <utility>

#include "engine/base/thread/thread_context.h"
#include "engine/server/table/server_root_table.h"
#include "engine/server/table/server_transaction.h"

namespace nx {

BlobEdits::Edit BlobEdits::Find(RefNr blob) const {
  const auto found = edits_.find(blob);
  return found == edits_.end() ? Edit() : found->second;
}

void BlobEdits::Set(RefNr blob, const Edit& edit) {
  Map next;
  if (edit.state != State::kUntouched) next.emplace(blob, edit);
  Replace(blob, next);
  lost_.erase(blob);
}

void BlobEdits::GiveUp(RefNr blob, bool undo_steps) {
  Set(blob, {});
  if (!undo_steps) return given_up_.clear();
  given_up_[blob] = ++given_up_count_;
}

void BlobEdits::Restore(RefNr blob, Map& earlier, uint64_t moment) noexcept {
  const auto given_up = given_up_.find(blob);
  if (given_up != given_up_.end() && given_up->second > moment)
    std::erase_if(earlier, [](const auto& edit) { return edit.second.state != State::kCreated; });
  Map::node_type undone = Replace(blob, earlier);
  const State state = undone.empty() ? State::kUntouched : undone.mapped().state;
  if (edits_.contains(blob)) {
    lost_.erase(blob);
  } else if (state == State::kCreated || state == State::kCopied) {
    lost_.insert(std::move(undone));
  }
}

BlobEdits::Map::node_type BlobEdits::Replace(RefNr blob, Map& next) noexcept {
  Map::node_type before = edits_.extract(blob);
  if (!before.empty() && before.mapped().state == State::kCreated) --created_;
  edits_.merge(next);
  if (Find(blob).state == State::kCreated) ++created_;
  return before;
}

void LeftBlobs::Add(const TnxServerBaseTable& table, std::shared_ptr<const BlobEdits> edits) {
  const std::lock_guard lock(mutex_);
  left_.push_back({&table, std::move(edits)});
  any_ = true;
}

void LeftBlobs::Delete(TnxServerRootTable& table) noexcept {
  // Checked before the list, which grows with each cursor that a long transaction uses.
  if (!any_ || table.Links().Any() != nullptr) return;
  {
    const std::lock_guard lock(mutex_);
    std::erase_if(left_, [](const Left& left) {
      return left.edits.use_count() == 1 && left.edits->CreatedCount() == 0;
    });
    any_ = !left_.empty();
    if (std::ranges::all_of(left_,
                            [](const Left& left) { return left.edits->CreatedCount() == 0; }))
      return;
  }
  IgnoreFailure([&] {
    const UninterruptedWork waits_for_nobody;
    TnxServerTransaction transaction(table.BufferManager(), {.fail_safe = true});
    transaction.Link(table, /*exclusive=*/true);
    std::vector<Left> left;
    {
      const std::lock_guard lock(mutex_);
      left.swap(left_);
      any_ = false;
    }
    for (const auto& [its_table, edits] : left)
      for (const auto& [blob, edit] : edits->All())
        if (edit.state == BlobEdits::State::kCreated)
          its_table->BlobEngine()->DeleteBlob(transaction, blob);
    transaction.Commit();
  });
}

}  // namespace nx
