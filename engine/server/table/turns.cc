#include "engine/server/table/turns.h"

#include <algorithm>

#include "engine/server/table/courtesy.h"

namespace nx {
namespace {

// In milliseconds.
// How long a session takes turns after it has lost a deadlock or had to wait.
constexpr Ticks kMemory = 2000;
// After this time the next session may begin, too. Each further loss doubles it, since the session
// has lost to a transaction that took longer.
constexpr Ticks kPatience = 50;
constexpr Ticks kLongestPatience = 10'000;

}  // namespace

struct Turns::Waiter final : Courtesy {
  Waiter(Turns& of, const TnxAbstractSession* whose, Rank its_rank, Ticks its_patience)
      : turns(of), session(whose), rank(its_rank), patience(its_patience) {}

  std::unique_lock<std::mutex> LockLine() const override { return std::unique_lock(turns.mutex_); }

  Turns& turns;
  const TnxAbstractSession* const session;
  const Rank rank;
  const Ticks patience;
};

void Turns::NoteLoss(const TnxAbstractSession* session) {
  const std::lock_guard lock(mutex_);
  const auto [loser, first] = losers_.try_emplace(session, Loser{next_rank_, kPatience});
  if (first) {
    ++next_rank_;
  } else {
    loser->second.patience = std::min(2 * loser->second.patience, kLongestPatience);
  }
  loser->second.last = NowTicks();
  any_loser_ = true;
}

Rank Turns::Await(const TnxAbstractSession* session) {
  if (!any_loser_) return kNoRank;
  std::unique_lock lock(mutex_);
  const Ticks now = NowTicks();
  std::erase_if(losers_, [&](const auto& one) {
    return one.second.transactions == 0 && one.second.last + kMemory < now;
  });
  any_loser_ = !losers_.empty();
  const auto found = losers_.find(session);
  if (found == losers_.end()) return kNoRank;
  // Makes room first: once the session counts, nothing may fail.
  line_.reserve(line_.size() + 1);
  running_.reserve(running_.size() + line_.size() + 1);
  Loser& loser = found->second;
  const Rank rank = loser.rank;
  if (loser.transactions++ == 0 && !running_.empty()) {
    AwaitStart(lock, session, loser);
    loser.last = NowTicks();
  } else {
    running_.push_back({session, now});
  }
  return rank;
}

void Turns::AwaitStart(std::unique_lock<std::mutex>& lock, const TnxAbstractSession* session,
                       const Loser& loser) {
  // A thread has at least 1 ms, even after its deadline.
  const uint32_t spare = std::max(GetThreadTimeoutRemaining().value_or(0) / 2, 1U);
  // Near its deadline, a session can't wait for long turns of many others.
  const Ticks patience = std::min(loser.patience, std::max<Ticks>(kPatience, spare / 10));
  Waiter waiter(*this, session, loser.rank, patience);
  line_.insert(std::ranges::upper_bound(line_, waiter.rank, {}, &Waiter::rank), &waiter);
  const auto in_line = [&] { return std::ranges::find(line_, &waiter) != line_.end(); };
  while (in_line() && GetThreadTimeoutRemaining().value_or(0) > spare) {
    waiter.longest = static_cast<uint32_t>(TimeToNextStart());
    if (waiter.longest == 0) {
      Start(*line_.front());
    } else if (waiter.Wait(lock)) {
      break;
    }
  }
  std::erase(line_, &waiter);
}

// The line isn't empty.
Ticks Turns::TimeToNextStart() const {
  if (running_.empty()) return 0;
  const Ticks taken = NowTicks() - running_.back().begin;
  return line_.front()->patience - std::min(taken, line_.front()->patience);
}

void Turns::Start(Waiter& waiter) {
  running_.push_back({waiter.session, NowTicks()});
  std::erase(line_, &waiter);
  waiter.Answer();
}

void Turns::End(const TnxAbstractSession* session, Outcome outcome) {
  const std::lock_guard lock(mutex_);
  Loser& loser = losers_.at(session);
  --loser.transactions;
  if (outcome == Outcome::kCommit) {
    loser.rank = next_rank_++;
    loser.patience = kPatience;
  }
  // Who has waited for too long runs without a turn.
  const auto turn = std::ranges::find(running_, session, &Turn::session);
  if (turn != running_.end()) running_.erase(turn);
  if (!line_.empty() && TimeToNextStart() == 0) Start(*line_.front());
}

}  // namespace nx
