#include "engine/protocol/pool/message_memory.h"

#include <chrono>
#include <optional>
#include <utility>

#include "engine/base/scope_exit.h"
#include "engine/base/thread/thread_context.h"
#include "engine/protocol/transport/base_transport.h"

namespace nx {
namespace {

constexpr Ticks kLongestWait = 300'000;  // milliseconds
// How long a waiting thread sleeps before it asks again.
constexpr std::chrono::milliseconds kPause(20);

}  // namespace

class MessageMemory::Taken {
 public:
  Taken(MessageMemory& line, std::shared_ptr<void> memory)
      : line_(line), memory_(std::move(memory)) {
    const std::lock_guard lock(line_.mutex_);
    ++line_.holds_;
  }
  Taken(const Taken&) = delete;
  Taken& operator=(const Taken&) = delete;
  ~Taken() {
    memory_.reset();
    const std::lock_guard lock(line_.mutex_);
    --line_.holds_;
    line_.changed_.notify_all();
  }

 private:
  MessageMemory& line_;
  std::shared_ptr<void> memory_;
};

MessageMemory::Hold MessageMemory::Take(uint64_t bytes, FunctionRef<bool()> given_up) {
  TnxBaseCommandHandler* const handler = transport_.CommandHandler();
  const Ticks deadline = NowTicks() + kLongestWait;
  std::unique_lock lock(mutex_);
  const auto place = line_.insert(line_.end(), bytes);
  const ScopeExit leave([&] {
    if (!lock.owns_lock()) lock.lock();
    line_.erase(place);
    changed_.notify_all();
  });
  for (;; changed_.wait_for(lock, kPause)) {
    const bool first = place == line_.begin();
    const bool alone = holds_ == 0;
    lock.unlock();  // neither the engine nor the system is asked under a lock
    if (first) {
      std::optional<std::shared_ptr<void>> memory =
          handler == nullptr ? nullptr : handler->TakeMemory(bytes, alone);
      if (memory) return std::make_shared<Taken>(*this, std::move(*memory));
      if (alone) return nullptr;
    }
    if (given_up() || NowTicks() >= deadline) return nullptr;
    lock.lock();
  }
}

}  // namespace nx
