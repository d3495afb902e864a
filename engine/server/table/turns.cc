#include "engine/server/table/turns.h"

#include <algorithm>
#include <chrono>

#include "engine/server/table/courtesy.h"
#include "engine/server/table/server_transaction.h"

namespace nx {
namespace {

// In milliseconds.
// How long a session takes turns after it has lost a deadlock or had to wait.
constexpr Ticks kMemory = 2000;
constexpr Ticks kLongestTurn = 50;  // after this time the next session may begin, too

}  // namespace

struct Turns::Waiter final : Courtesy {
  Waiter(Turns& of, const TnxServerTransaction& whose) : turns(of), transaction(whose) {}

  std::unique_lock<std::mutex> LockLine() const override { return std::unique_lock(turns.mutex_); }

  Turns& turns;
  const TnxServerTransaction& transaction;
};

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
  if (running_ == &transaction || !TakesTurns(transaction.OwningSession())) return;
  Waiter waiter(*this, transaction);
  line_.push_back(&waiter);
  if (running_ == nullptr) return ServeNext();
  // A thread has at least 1 ms, even after its deadline.
  const uint32_t spare = std::max(GetThreadTimeoutRemaining().value_or(0) / 2, 1U);
  for (bool may_go = false; !may_go && GetThreadTimeoutRemaining().value_or(0) > spare;) {
    if (NowTicks() - running_since_ >= kLongestTurn) ServeNext();
    const Ticks taken = std::min(NowTicks() - running_since_, kLongestTurn);
    waiter.longest = static_cast<uint32_t>(kLongestTurn - taken);
    may_go = waiter.Wait(lock);
  }
  std::erase(line_, &waiter);
  losses_[transaction.OwningSession()] = NowTicks();
}

void Turns::GiveUp(const TnxServerTransaction& transaction) {
  const std::lock_guard lock(mutex_);
  if (running_ == &transaction) ServeNext();
}

void Turns::ServeNext() {
  running_ = line_.empty() ? nullptr : &line_.front()->transaction;
  running_since_ = NowTicks();
  if (line_.empty()) return;
  line_.front()->Answer();
  line_.pop_front();
}

}  // namespace nx
