#include "engine/storage/file/value_memory.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <thread>

#include "engine/base/error.h"
#include "engine/base/memory_status.h"
#include "engine/base/thread/thread_context.h"
#include "engine/storage/file/buffer_manager.h"

namespace nx {
namespace {

constexpr uint32_t kShort = 1 << 20;
// The BLOB as it is read, its value, and the result of the expression.
constexpr uint64_t kCopies = 3;
constexpr Ticks kLongestWait = 5'000;  // milliseconds
constexpr std::chrono::milliseconds kPause(20);

// Where shares are small, one BLOB at a time may take more.
std::atomic<bool> one_beyond_share = false;

}  // namespace

ValueMemory::ValueMemory(TnxBufferManager& manager, uint32_t length) : share_(manager.Cache()) {
  if (length < kShort) return;
  const Ticks patience =
      std::min<Ticks>(kLongestWait, GetThreadTimeoutRemaining().value_or(2 * kLongestWait) / 2);
  for (const Ticks end = NowTicks() + patience; !Take(manager, kCopies * length);) {
    if (NowTicks() >= end || IsThreadCancelled()) throw EnxBaseException(ErrorCode::kOutOfMemory);
    std::this_thread::sleep_for(kPause);
  }
}

ValueMemory::~ValueMemory() {
  if (beyond_share_) one_beyond_share = false;
}

// Leaves half of what is free to other work.
bool ValueMemory::Take(const TnxBufferManager& manager, uint64_t bytes) {
  if (bytes > nxGetMemoryStatus().available / 2) return false;
  if (share_.Reserve(bytes)) return true;
  if (one_beyond_share.exchange(true)) return false;
  beyond_share_ = bytes <= manager.AvailableRAM() / 2;
  if (!beyond_share_) one_beyond_share = false;
  return beyond_share_;
}

}  // namespace nx
