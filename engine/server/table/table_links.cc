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

struct TableLinks::Request {
  TnxServerTransaction& transaction;
  const bool exclusive;
  const bool upgrade;  // it has a shared link
  bool granted = false;
  LockWait* wait = nullptr;
};

ErrorCode TableLinks::Acquire(TnxServerTransaction& transaction, Mode mode,
                              TnxLockFailureReason& reason, FunctionRef<std::string()> table_name) {
  std::unique_lock lock(mutex_);
  if (mode == Mode::kSnapshot) {
    snapshots_.push_back(&transaction);
    return ErrorCode::kSuccess;
  }
  Request request{transaction, mode == Mode::kExclusive,
                  std::ranges::find(granted_, &transaction) != granted_.end()};
  if (request.upgrade && upgrade_ != nullptr) return ErrorCode::kDeadlock;
  const Conflict conflict = Judge(request);
  if (conflict.with == nullptr) {
    Grant(request);
    return ErrorCode::kSuccess;
  }
  Describe(request, conflict, table_name(), reason);
  if (conflict.hopeless || !LockWait::Allowed()) return ErrorCode::kLockTimeout;

  LockWait wait;
  request.wait = &wait;
  if (request.upgrade) {
    upgrade_ = &request;
  } else {
    line_.push_back(&request);
  }
  if (!wait.Wait(lock)) {
    if (upgrade_ == &request) upgrade_ = nullptr;
    std::erase(line_, &request);
    Serve();
  }
  return request.granted ? ErrorCode::kSuccess : ErrorCode::kLockTimeout;
}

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

void TableLinks::Grant(Request& request) {
  if (!request.upgrade) granted_.push_back(&request.transaction);
  exclusive_ = request.exclusive;
  request.granted = true;
}

bool TableLinks::Answer(Request& request) {
  const Conflict conflict = Judge(request);
  if (conflict.with != nullptr && !conflict.hopeless) return false;
  if (conflict.with == nullptr) Grant(request);
  request.wait->Answer();
  return true;
}

void TableLinks::Serve() {
  if (upgrade_ != nullptr && !Answer(*upgrade_)) return;
  upgrade_ = nullptr;
  auto next = line_.begin();
  while (next != line_.end() && Answer(**next)) ++next;
  line_.erase(line_.begin(), next);
}

void TableLinks::Release(const TnxServerTransaction& transaction) {
  const std::lock_guard lock(mutex_);
  if (std::erase(snapshots_, &transaction) > 0) return;
  std::erase(granted_, &transaction);
  exclusive_ = false;
  Serve();
}

void TableLinks::Describe(const Request& request, const Conflict& conflict, std::string_view table,
                          TnxLockFailureReason& reason) const {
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

TnxServerTransaction* TableLinks::Any() const {
  const std::lock_guard lock(mutex_);
  return granted_.empty() ? nullptr : granted_.front();
}

bool TableLinks::Empty() const {
  const std::lock_guard lock(mutex_);
  return granted_.empty() && snapshots_.empty();
}

bool TableLinks::HasSnapshots() const {
  const std::lock_guard lock(mutex_);
  return !snapshots_.empty();
}

}  // namespace nx
