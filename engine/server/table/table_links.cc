/*
 * Keeps the links between a table and the transactions that use it: any number of shared ones or a
 * single exclusive one, and snapshots, which conflict with neither. Acquire grants a link, refuses
 * it or waits, and Release serves those who wait. Judge, Grant, Answer and Serve work on the
 * shared lists and need mutex_ to be held.
 */
#include "engine/server/table/table_links.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/server/table/server_transaction.h"

namespace nx {
namespace {

std::string_view KindOf(bool exclusive) { return exclusive ? "exclusive" : "shared"; }

std::string Flag(std::string_view name, bool value) {
  return nxMakeCustomInfo(name, value ? "1" : "0");
}

}  // namespace

// A request that waits, on the stack of its thread. upgrade_ or line_ points to it, so it must be
// out of both before Acquire returns. Through the overrides LockWait learns who blocks it and can
// find circles.
struct TableLinks::Waiting final : LockWait {
  Waiting(const TableLinks& of, const Request& wanted) : links(of), request(wanted) {}

  std::unique_lock<std::mutex> LockLine() const override { return std::unique_lock(links.mutex_); }
  void ForEachInTheWay(FunctionRef<void(const LockHolder&)> call) const override {
    for (const TnxServerTransaction* const other : links.granted_)
      if (other != &request.transaction) call(other->Owner());
  }

  [[nodiscard]] Rank RankInCircle() const override { return request.transaction.TurnRank(); }

  const TableLinks& links;
  const Request& request;
  bool granted = false;
};

ErrorCode TableLinks::Acquire(TnxServerTransaction& transaction, Mode mode,
                              TnxLockFailureReason& reason, FunctionRef<std::string()> table_name) {
  std::unique_lock lock(mutex_);
  if (mode == Mode::kSnapshot) {
    snapshots_.push_back(&transaction);
    return ErrorCode::kSuccess;
  }
  // Whoever holds a link already asks for an upgrade and keeps the shared link while waiting.
  const Request request{transaction, mode == Mode::kExclusive,
                        std::ranges::find(granted_, &transaction) != granted_.end()};
  Waiting* const rival = request.upgrade ? upgrade_ : nullptr;
  // Two upgrades would each wait for the other's shared link, so one must give way. With a rival
  // of rank 5, a transaction of rank 5 or 7 is refused here, while one of rank 3 goes on and the
  // rival is refused below.
  if (rival != nullptr &&
      (transaction.TurnRank() >= rival->RankInCircle() || !LockWait::Allowed())) {
    LockWait::CountCircle();
    return ErrorCode::kDeadlock;
  }
  const Conflict conflict = Judge(request);
  if (conflict.with == nullptr) {
    Grant(request);
    return ErrorCode::kSuccess;
  }
  // Written before the wait, while the holders in the way are still known. The name is asked for
  // only here, so a link granted at once doesn't need it.
  Describe(request, conflict, table_name(), reason);
  // A holder of the same session can't end while that session waits, so waiting would be in vain.
  if (conflict.hopeless || !LockWait::Allowed()) return ErrorCode::kLockTimeout;

  // Read before the wait, so that a difference afterwards tells a deadlock from a timeout.
  const uint64_t deadlocks_before = LockWait::CirclesMet();
  Waiting waiting(*this, request);
  if (rival != nullptr) rival->Refuse();
  if (request.upgrade) {
    upgrade_ = &waiting;
  } else {
    line_.push_back(&waiting);
  }
  if (!waiting.Wait(lock)) {
    // A rival that was refused may find its successor here and must leave it alone.
    if (upgrade_ == &waiting) upgrade_ = nullptr;
    std::erase(line_, &waiting);
  }
  if (waiting.granted) return ErrorCode::kSuccess;
  return LockWait::CirclesMet() == deadlocks_before ? ErrorCode::kLockTimeout
                                                    : ErrorCode::kDeadlock;
}

// A shared request conflicts only with an exclusive link, whose holder is alone in the list. An
// exclusive one conflicts with all holders but itself, and one of the same session is preferred as
// the answer, because it makes the case hopeless.
auto TableLinks::Judge(const Request& request) const -> Conflict {
  if (!request.exclusive) return {exclusive_ ? granted_.front() : nullptr};
  const TnxAbstractSession* const session = request.transaction.OwningSession();
  Conflict conflict;
  for (const TnxServerTransaction* const other : granted_) {
    if (other == &request.transaction) continue;
    conflict = {other, session != nullptr && other->OwningSession() == session};
    if (conflict.hopeless) break;
  }
  return conflict;
}

// Only for a request without conflict. An upgrade is in the list already, and a second entry would
// count it twice.
void TableLinks::Grant(const Request& request) {
  if (!request.upgrade) granted_.push_back(&request.transaction);
  exclusive_ = request.exclusive;
}

// True when the wait is over, be it granted or hopeless, and the request has to leave its queue.
bool TableLinks::Answer(Waiting& waiting) {
  const Conflict conflict = Judge(waiting.request);
  if (conflict.with != nullptr && !conflict.hopeless) return false;
  if (conflict.with == nullptr) {
    Grant(waiting.request);
    waiting.granted = true;
  }
  waiting.Answer();
  return true;
}

// The upgrade goes first: it holds a shared link, so no exclusive request in the line could
// succeed before it. With two shared requests and an exclusive one waiting, the shared ones are
// granted together and the other stays.
void TableLinks::Serve() {
  if (upgrade_ != nullptr && Answer(*upgrade_)) upgrade_ = nullptr;
  std::erase_if(line_, [this](Waiting* waiting) { return Answer(*waiting); });
}

void TableLinks::Release(const TnxServerTransaction& transaction) {
  const std::lock_guard lock(mutex_);
  // A snapshot was in nobody's way, so nobody needs to be served.
  if (std::erase(snapshots_, &transaction) > 0) return;
  std::erase(granted_, &transaction);
  // An exclusive holder was the only one, and among shared links the flag is false anyway.
  exclusive_ = false;
  Serve();
}

void TableLinks::Describe(const Request& request, const Conflict& conflict, std::string_view table,
                          TnxLockFailureReason& reason) const {
  // Does not count the asker's own link: of 3 holders an upgrade meets 2, which is multiple, but
  // of 2 it meets only 1.
  const bool multiple = granted_.size() - (request.upgrade ? 1 : 0) > 1;
  const std::string cause =
      multiple ? fmt::format("multiple conflicting {} locks", KindOf(exclusive_))
               : fmt::format("a conflicting {} transaction lock", KindOf(exclusive_));
  reason.Describe(
      {.conflict = fmt::format(
           "The requested {} transaction lock{}for table \"{}\" could not be granted due to "
           "{}.{}{}{}{}",
           KindOf(request.exclusive), request.upgrade ? " upgrade " : " ", table, cause,
           nxMakeCustomInfo("LockError.Type", "transaction"),
           Flag("LockError.RequestExclusive", request.exclusive),
           Flag("LockError.ConflictExclusive", exclusive_),
           Flag("LockError.ConflictMultiple", multiple)),
       .unknown_session = "The conflict occured with an unknown session.",
       .met = multiple ? "One of the conflicting Sessions is:"
                       : "The conflict occured with the following session:"},
      request.transaction.OwningSession(), conflict.with->OwningSession());
}

bool TableLinks::Has(const TnxServerTransaction& transaction) const {
  const std::lock_guard lock(mutex_);
  return std::ranges::find(granted_, &transaction) != granted_.end();
}

// Snapshots don't count. The lock is gone on return, so the caller has to know that the
// transaction still exists.
TnxServerTransaction* TableLinks::Any() const {
  const std::lock_guard lock(mutex_);
  return granted_.empty() ? nullptr : granted_.front();
}

bool TableLinks::HeldBeside(const TnxAbstractSession* session) const {
  const std::lock_guard lock(mutex_);
  return std::ranges::any_of(granted_, [session](const TnxServerTransaction* holder) {
    return holder->OwningSession() != session;
  });
}

bool TableLinks::Empty() const {
  const std::lock_guard lock(mutex_);
  return granted_.empty() && snapshots_.empty();
}

bool TableLinks::HasSnapshots() const {
  const std::lock_guard lock(mutex_);
  return !snapshots_.empty();
}

// May name a session twice or contain null, so it serves for comparison only.
std::vector<const void*> TableLinks::Sessions() const {
  const std::lock_guard lock(mutex_);
  std::vector<const void*> sessions;
  for (const TnxServerTransaction* const reader : granted_)
    sessions.push_back(reader->OwningSession());
  for (const TnxServerTransaction* const reader : snapshots_)
    sessions.push_back(reader->OwningSession());
  return sessions;
}

}  // namespace nx
