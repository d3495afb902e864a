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
// How long the others leave the memory to the first in line. Ordinary messages have given theirs
// back by then. Those that haven't may wait for a lock or for their client, perhaps for long.
constexpr Ticks kTurn = 5'000;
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

MessageMemory::Hold MessageMemory::Take(TnxSessionID session, uint64_t bytes,
                                        FunctionRef<bool()> given_up) {
  TnxBaseCommandHandler* const handler = transport_.CommandHandler();
  const Ticks deadline = NowTicks() + kLongestWait;
  std::unique_lock lock(mutex_);
  const auto place = line_.insert(line_.end(), NowTicks());
  const ScopeExit leave([&] {
    if (!lock.owns_lock()) lock.lock();
    const bool was_first = place == line_.begin();
    line_.erase(place);
    if (was_first && !line_.empty()) line_.front() = NowTicks();
    changed_.notify_all();
  });
  for (;; changed_.wait_for(lock, kPause)) {
    const bool first = place == line_.begin();
    const bool may_take = first || NowTicks() - line_.front() >= kTurn;
    const bool alone = first && holds_ == 0;
    lock.unlock();  // neither the engine nor the system is asked under a lock
    if (may_take) {
      std::optional<std::shared_ptr<void>> memory =
          handler == nullptr ? nullptr : handler->TakeMemory(session, bytes, alone);
      if (memory) return std::make_shared<Taken>(*this, std::move(*memory));
      if (alone) return nullptr;
    }
    if (given_up() || NowTicks() >= deadline) return nullptr;
    lock.lock();
  }
}

}  // namespace nx
