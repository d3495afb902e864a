#include "engine/base/thread/lock.h"

#include <algorithm>
#include <cassert>
#include <chrono>

namespace nx {

struct TnxInternalReadWritePortal::Holder {
  const TnxInternalReadWritePortal* portal;
  uint32_t reads = 0;
  uint32_t writes = 0;
};

TnxInternalReadWritePortal::~TnxInternalReadWritePortal() { assert(state_ == 0); }

// A thread holds few portals at once, the latest at the end. Entries that hold nothing are reused.
TnxInternalReadWritePortal::Holder& TnxInternalReadWritePortal::HolderOfThisThread() {
  thread_local std::vector<Holder> holders;
  for (auto holder = holders.rbegin(); holder != holders.rend(); ++holder)
    if (holder->portal == this) return *holder;
  for (Holder& holder : holders)
    if (holder.reads == 0 && holder.writes == 0) return holder = {this};
  return holders.emplace_back(Holder{this});
}

void TnxInternalReadWritePortal::BeginRead() {
  Holder& holder = HolderOfThisThread();
  if (holder.reads++ > 0 || holder.writes > 0) return;
  while (state_.fetch_add(1) < 0) {
    LeaveAsReader();
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return state_ >= 0; });
  }
}

void TnxInternalReadWritePortal::EndRead() {
  Holder& holder = HolderOfThisThread();
  assert(holder.reads > 0);
  if (--holder.reads == 0 && holder.writes == 0) LeaveAsReader();
}

// The last reader to leave lets the waiting writer in.
void TnxInternalReadWritePortal::LeaveAsReader() {
  if (state_.fetch_sub(1) - 1 != -kWriter) return;
  const std::lock_guard lock(mutex_);
  changed_.notify_all();
}

bool TnxInternalReadWritePortal::BeginWrite() {
  Holder& holder = HolderOfThisThread();
  if (holder.writes++ > 0) return true;
  const uint32_t before = generation_;
  // What this thread reads must not keep it waiting for itself; EndWrite takes it back.
  if (holder.reads > 0) LeaveAsReader();
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [this] { return !writing_; });
  writing_ = true;
  state_ -= kWriter;
  changed_.wait(lock, [this] { return state_ == -kWriter; });
  return ++generation_ == before + 1;
}

void TnxInternalReadWritePortal::EndWrite() {
  Holder& holder = HolderOfThisThread();
  assert(holder.writes > 0);
  if (--holder.writes > 0) return;
  const std::lock_guard lock(mutex_);
  state_ += kWriter + (holder.reads > 0 ? 1 : 0);
  writing_ = false;
  changed_.notify_all();
}

void TnxEvent::WaitFor(std::optional<uint32_t> milliseconds) {
  if (!WaitForQuietly(milliseconds)) throw EnxBaseException(ErrorCode::kTimeout);
}

bool TnxEvent::WaitForQuietly(std::optional<uint32_t> milliseconds) {
  std::unique_lock lock(mutex_);
  const auto signalled = [this] { return signalled_; };
  if (!milliseconds) {
    condition_.wait(lock, signalled);
  } else if (!condition_.wait_for(lock, std::chrono::milliseconds(*milliseconds), signalled)) {
    return false;
  }
  signalled_ = false;
  return true;
}

void TnxEvent::SignalEvent() {
  const std::lock_guard lock(mutex_);
  signalled_ = true;
  condition_.notify_one();
}

}  // namespace nx
