#include "engine/base/thread/lock.h"

#include <algorithm>
#include <cassert>
#include <chrono>
#include <utility>

#include "engine/base/scope_exit.h"

namespace nx {
namespace {

// How deep a thread is in one portal.
struct Accesses {
  const TnxInternalReadWritePortal* portal;
  uint32_t reads = 0;
  uint32_t writes = 0;
};

// The thread's entry for this portal. `known` has an entry for each portal that the thread is in,
// the latest at the end.
Accesses& FindOrAdd(std::vector<Accesses>& known, const TnxInternalReadWritePortal* portal) {
  std::erase_if(known, [](const Accesses& other) { return other.reads == 0 && other.writes == 0; });
  const auto found = std::ranges::find(known, portal, &Accesses::portal);
  if (found != known.end()) return *found;
  return known.emplace_back(Accesses{portal});
}

constinit thread_local std::vector<Accesses>* known_portals = nullptr;

// An engine in a global variable ends after the main thread's list has. That makes another one,
// which stays until the process has ended.
std::vector<Accesses>& MakeKnownPortals() {
  known_portals = new std::vector<Accesses>;
  thread_local const ScopeExit free_at_the_threads_end(
      [] { delete std::exchange(known_portals, nullptr); });
  return *known_portals;
}

// Entries of portals that the thread has left are removed when it enters another one.
inline Accesses& AccessesTo(const TnxInternalReadWritePortal* portal) {
  std::vector<Accesses>& known = known_portals != nullptr ? *known_portals : MakeKnownPortals();
  return !known.empty() && known.back().portal == portal ? known.back() : FindOrAdd(known, portal);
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
  if (--own.reads == 0 && own.writes == 0) LeaveAsReader();
}

// A reader that meets a writer stays counted, and so goes before the next writer.
void TnxInternalReadWritePortal::EnterAsReader() {
  if (state_++ < kWriter) return;
  std::unique_lock lock(mutex_);
  writer_left_.wait(lock, [this] { return admitted_ > 0; });
  --admitted_;
}

// The last reader to leave lets the waiting writer in, which can't go on before the mutex is free.
void TnxInternalReadWritePortal::LeaveAsReader() {
  if (state_-- < kWriter) return;
  const std::lock_guard lock(mutex_);
  if (--awaited_ == 0) readers_left_.notify_one();
}

bool TnxInternalReadWritePortal::BeginWrite() {
  Accesses& own = AccessesTo(this);
  if (own.writes++ > 0) return true;
  const uint32_t before = generation_;
  // What this thread reads must not keep it waiting for itself; EndWrite takes it back.
  if (own.reads > 0) LeaveAsReader();
  std::unique_lock lock(mutex_);
  writer_left_.wait(lock, [this] { return !HasWriter(); });
  awaited_ = state_.fetch_add(kWriter);
  readers_left_.wait(lock, [this] { return awaited_ == 0; });
  return ++generation_ == before + 1;
}

void TnxInternalReadWritePortal::EndWrite() {
  Accesses& own = AccessesTo(this);
  assert(own.writes > 0);
  if (--own.writes > 0) return;
  const std::lock_guard lock(mutex_);
  admitted_ = state_.fetch_sub(own.reads > 0 ? kWriter - 1 : kWriter) - kWriter;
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
