#include "engine/base/thread/lock.h"

#include <algorithm>
#include <cassert>
#include <chrono>

namespace nx {
namespace {

// How deep a thread is in one portal.
struct Accesses {
  const TnxInternalReadWritePortal* portal;
  uint32_t reads = 0;
  uint32_t writes = 0;
};

// The portals that this thread is in, the latest at the end.
thread_local std::vector<Accesses> entered;

Accesses& AccessesTo(const TnxInternalReadWritePortal* portal) {
  const auto found = std::ranges::find(entered.rbegin(), entered.rend(), portal, &Accesses::portal);
  return found != entered.rend() ? *found : entered.emplace_back(Accesses{portal});
}

// Forgets the portal when the thread's last access has ended.
bool LeaveIfIdle(Accesses& accesses) {
  if (accesses.reads > 0 || accesses.writes > 0) return false;
  accesses = entered.back();
  entered.pop_back();
  return true;
}

}  // namespace

TnxInternalReadWritePortal::~TnxInternalReadWritePortal() { assert(state_ == 0); }

void TnxInternalReadWritePortal::BeginRead() {
  Accesses& own = AccessesTo(this);
  if (own.reads++ == 0 && own.writes == 0) EnterAsReader();
}

void TnxInternalReadWritePortal::EndRead() {
  Accesses& own = AccessesTo(this);
  assert(own.reads > 0);
  --own.reads;
  if (LeaveIfIdle(own)) LeaveAsReader();
}

bool TnxInternalReadWritePortal::TryCountReader(int32_t step) {
  int32_t state = state_.load(std::memory_order_relaxed);
  while ((state & kWriter) == 0) {
    if (state_.compare_exchange_weak(state, state + step)) return true;
  }
  return false;
}

void TnxInternalReadWritePortal::EnterAsReader() {
  if (TryCountReader(1)) return;
  std::unique_lock lock(mutex_);
  writer_left_.wait(lock, [this] { return TryCountReader(1); });
}

// The last reader to leave lets the waiting writer in, which can't go on before the mutex is free.
void TnxInternalReadWritePortal::LeaveAsReader() {
  if (TryCountReader(-1)) return;
  const std::lock_guard lock(mutex_);
  if (--state_ == kWriter) readers_left_.notify_one();
}

bool TnxInternalReadWritePortal::BeginWrite() {
  Accesses& own = AccessesTo(this);
  if (own.writes++ > 0) return true;
  const uint32_t before = generation_;
  // What this thread reads must not keep it waiting for itself; EndWrite takes it back.
  if (own.reads > 0) LeaveAsReader();
  std::unique_lock lock(mutex_);
  writer_left_.wait(lock, [this] { return !HasWriter(); });
  state_ += kWriter;
  readers_left_.wait(lock, [this] { return state_ == kWriter; });
  return ++generation_ == before + 1;
}

void TnxInternalReadWritePortal::EndWrite() {
  Accesses& own = AccessesTo(this);
  assert(own.writes > 0);
  if (--own.writes > 0) return;
  const bool reads_on = !LeaveIfIdle(own);
  const std::lock_guard lock(mutex_);
  state_ = reads_on ? 1 : 0;
  writer_left_.notify_all();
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
