#include "engine/storage/file/known_commits.h"

#include <algorithm>
#include <optional>

#include "engine/storage/journal/commit_mark.h"

namespace nx {

void KnownCommits::NoteRead(TnxLSN commit) {
  const std::lock_guard lock(mutex_);
  if (commits_.empty()) commits_.push_back(commit);
}

void KnownCommits::BeginWrite(TnxLSN commit) {
  const std::lock_guard lock(mutex_);
  commits_.push_back(commit);
}

void KnownCommits::EndWrite() {
  const std::lock_guard lock(mutex_);
  certain_ = forgotten_ + commits_.size() - 1;
}

uint64_t KnownCommits::BeginSync() const {
  const std::lock_guard lock(mutex_);
  return certain_;
}

void KnownCommits::EndSync(uint64_t begun) {
  const std::lock_guard lock(mutex_);
  for (; forgotten_ < begun; ++forgotten_) commits_.pop_front();
}

void KnownCommits::SyncFailed() {
  const std::lock_guard lock(mutex_);
  certain_ = forgotten_;
}

bool KnownCommits::Fit(File& file) const {
  const std::lock_guard lock(mutex_);
  if (commits_.empty()) return true;
  const std::optional<TnxLSN> last = LastCommitIn(file);
  return !last || std::find(commits_.rbegin(), commits_.rend(), *last) != commits_.rend();
}

}  // namespace nx
