#include "engine/server/table/turns.h"

#include <algorithm>
#include <chrono>

#include "engine/server/table/server_transaction.h"

namespace nx {
namespace {

// In milliseconds.
constexpr Ticks kMemory = 2000;     // a session takes turns for so long after it lost or met others
constexpr Ticks kLongestTurn = 50;  // a slower transaction holds nobody up any more

}  // namespace

void Turns::NoteLoss(const TnxAbstractSession* session) {
  const std::lock_guard lock(mutex_);
  losses_[session] = NowTicks();
  any_loser_ = true;
}

bool Turns::TakesTurns(const TnxAbstractSession* session) {
  const Ticks now = NowTicks();
  std::erase_if(losses_, [&](const auto& loss) { return loss.second + kMemory < now; });
  any_loser_ = !losses_.empty();
  return losses_.contains(session);
}

void Turns::Await(const TnxServerTransaction& transaction) {
  if (!any_loser_) return;
  std::unique_lock lock(mutex_);
  if (!TakesTurns(transaction.OwningSession())) return;
  Waiter waiter{&transaction};
  line_.push_back(&waiter);
  if (running_ == nullptr) return ServeNext();
  const uint32_t spare = GetThreadTimeoutRemaining().value_or(0) / 2;
  while (!waiter.served && GetThreadTimeoutRemaining().value_or(0) > spare) {
    const Ticks taken = NowTicks() - running_since_;
    if (taken >= kLongestTurn) {
      ServeNext();
    } else {
      waiter.changed.wait_for(lock, std::chrono::milliseconds(kLongestTurn - taken));
    }
  }
  if (!waiter.served) std::erase(line_, &waiter);
  losses_[transaction.OwningSession()] = NowTicks();
}

void Turns::GiveUp(const TnxServerTransaction& transaction) {
  const std::lock_guard lock(mutex_);
  if (running_ == &transaction) ServeNext();
}

void Turns::ServeNext() {
  running_ = line_.empty() ? nullptr : line_.front()->transaction;
  running_since_ = NowTicks();
  if (line_.empty()) return;
  line_.front()->served = true;
  line_.front()->changed.notify_one();
  line_.pop_front();
}

}  // namespace nx
