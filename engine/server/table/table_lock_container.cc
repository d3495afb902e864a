#include "engine/server/table/table_lock_container.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/server/table/server_transaction.h"

namespace nx {
namespace {

using enum TnxLockResult;
using enum TnxLockRequestType;

struct Words {
  std::string_view name;
  std::string_view text;
};
constexpr Words kRequestWords[] = {
    {"lrtRecordLock", "record lock"}, {"lrtReadLock", "read lock"}, {"lrtWriteLock", "write lock"}};
constexpr Words kResultWords[] = {{"lrGrantedNew", "unknown"},
                                  {"lrGrantedExisting", "unknown"},
                                  {"lrConflictUnknown", "unknown"},
                                  {"lrConflictCursorWriteLock", "write lock"},
                                  {"lrConflictCursorReadLockSingle", "read lock"},
                                  {"lrConflictCursorReadLockMultiple", "read lock"},
                                  {"lrConflictCursorRecordLockSingle", "record lock"},
                                  {"lrConflictCursorRecordLockMultiple", "record lock"},
                                  {"lrConflictTransaction", "transaction"}};

TnxLockResult ReadConflict(size_t count) {
  return count == 1 ? lrConflictCursorReadLockSingle : lrConflictCursorReadLockMultiple;
}

TnxLockResult RecordConflict(size_t count) {
  return count == 1 ? lrConflictCursorRecordLockSingle : lrConflictCursorRecordLockMultiple;
}

// How many of the locks aren't the holder's, and the session of the first of them.
template <typename Locks>
std::pair<size_t, const TnxAbstractSession*> OfOthers(const Locks& locks,
                                                      const LockHolder* holder) {
  const auto foreign = [&](const auto& lock) { return lock.holder != holder; };
  const auto first = std::ranges::find_if(locks, foreign);
  if (first == locks.end()) return {0, nullptr};
  return {static_cast<size_t>(std::count_if(first, locks.end(), foreign)), first->holder->session};
}

TnxLockPresent Presence(const LockHolder* present, const LockHolder& asking) {
  if (present == nullptr) return TnxLockPresent::lpNotAtAll;
  return present == &asking ? TnxLockPresent::lpYesByUs : TnxLockPresent::lpYesByAnother;
}

}  // namespace

struct TnxTableLockContainer::Waiting {
  const Wish& wish;
  Verdict verdict;
  LockWait wait{};

  // Nobody waits for the own session.
  static bool Final(const Wish& wish, const Verdict& verdict) {
    return IsGranted(verdict.result) || verdict.other == wish.holder->session;
  }
};

TnxLockResult TnxTableLockContainer::GetReadLock(const TnxServerTransaction* transaction,
                                                 const LockHolder& holder,
                                                 TnxLockFailureReason& reason) {
  return Acquire({lrtReadLock, transaction, &holder}, reason, false);
}

TnxLockResult TnxTableLockContainer::GetWriteLock(const TnxServerTransaction* transaction,
                                                  const LockHolder& holder,
                                                  TnxLockFailureReason& reason) {
  return Acquire({lrtWriteLock, transaction, &holder}, reason, false);
}

TnxLockResult TnxTableLockContainer::GetRecordLock(const TnxServerTransaction* transaction,
                                                   const LockHolder& holder, int64_t record,
                                                   TnxLockFailureReason& reason, bool conditional) {
  return Acquire({lrtRecordLock, transaction, &holder, record}, reason, conditional);
}

TnxLockResult TnxTableLockContainer::Acquire(const Wish& wish, TnxLockFailureReason& reason,
                                             bool conditional) {
  std::unique_lock lock(mutex_);
  Verdict verdict = Try(wish);
  if (!Waiting::Final(wish, verdict) && !conditional && LockWait::Allowed()) {
    Waiting waiting{wish, verdict};
    line_.push_back(&waiting);
    if (waiting.wait.Wait(lock)) {
      verdict = waiting.verdict;
    } else {
      std::erase(line_, &waiting);
      Serve();
      verdict = Try(wish);
    }
  }
  if (!IsGranted(verdict.result)) Describe(wish, verdict, reason);
  return verdict.result;
}

// In the order of arrival. Who wants one record doesn't hold up those who want something else.
void TnxTableLockContainer::Serve() {
  for (auto next = line_.begin(); next != line_.end();) {
    Waiting& waiting = **next;
    waiting.verdict = Try(waiting.wish);
    if (Waiting::Final(waiting.wish, waiting.verdict)) {
      next = line_.erase(next);
      waiting.wait.Answer();
    } else if (waiting.wish.type == lrtRecordLock) {
      ++next;
    } else {
      return;
    }
  }
}

auto TnxTableLockContainer::Try(const Wish& wish) -> Verdict {
  if (wish.type == lrtRecordLock) return TryRecord(wish);
  if (KeptFrom(wish)) return {lrConflictTransaction, keeper_->OwningSession()};
  return wish.type == lrtReadLock ? TryRead(wish) : TryWrite(wish);
}

auto TnxTableLockContainer::TryRead(const Wish& wish) -> Verdict {
  if (!records_.empty()) return {RecordConflict(records_.size()), records_.front().holder->session};
  if (WrittenByOther(wish)) return {lrConflictCursorWriteLock, writer_.holder->session};
  if (const auto own = std::ranges::find(readers_, wish.holder, &TableLock::holder);
      own != readers_.end()) {
    ++own->count;
    return {lrGrantedExisting};
  }
  readers_.push_back({wish.holder, 1});
  return {lrGrantedNew};
}

auto TnxTableLockContainer::TryWrite(const Wish& wish) -> Verdict {
  if (WrittenByOther(wish)) return {lrConflictCursorWriteLock, writer_.holder->session};
  if (writer_.holder != nullptr) {
    ++writer_.count;
    return {lrGrantedExisting};
  }
  if (const auto [count, session] = OfOthers(readers_, wish.holder); count > 0)
    return {ReadConflict(count), session};
  if (const auto [count, session] = OfOthers(records_, wish.holder); count > 0)
    return {RecordConflict(count), session};
  writer_ = {wish.holder, 1};
  return {lrGrantedNew};
}

auto TnxTableLockContainer::TryRecord(const Wish& wish) -> Verdict {
  if (WrittenByOther(wish)) return {lrConflictCursorWriteLock, writer_.holder->session};
  if (!readers_.empty()) return {ReadConflict(readers_.size()), readers_.front().holder->session};
  const auto place = std::ranges::lower_bound(records_, wish.record, {}, &RecordLock::record);
  if (place != records_.end() && place->record == wish.record) {
    if (place->holder == wish.holder) return {lrGrantedExisting};
    return {lrConflictCursorRecordLockSingle, place->holder->session};
  }
  if (KeptFrom(wish)) return {lrConflictTransaction, keeper_->OwningSession()};
  records_.insert(place, {wish.record, wish.holder});
  return {lrGrantedNew};
}

bool TnxTableLockContainer::KeptFrom(const Wish& wish) const {
  return keeper_ != nullptr && keeper_ != wish.transaction;
}

bool TnxTableLockContainer::WrittenByOther(const Wish& wish) const {
  return writer_.holder != nullptr && writer_.holder != wish.holder;
}

void TnxTableLockContainer::Describe(const Wish& wish, const Verdict& verdict,
                                     TnxLockFailureReason& reason) {
  const Words& request = kRequestWords[static_cast<size_t>(wish.type)];
  const Words& result = kResultWords[static_cast<size_t>(verdict.result)];
  const bool multiple = result.name.ends_with("Multiple");
  reason.Describe(
      {.conflict = fmt::format(
           "The requested content {} could not be granted due to {} {} {}.{}{}{}", request.text,
           multiple ? "multiple" : "a", result.text, multiple ? "conflicts" : "conflict",
           nxMakeCustomInfo("LockError.Type", "content"),
           nxMakeCustomInfo("LockError.Request", request.name),
           nxMakeCustomInfo("LockError.Result", result.name)),
       .unknown_session = "The conflict occurred with an unknown session.",
       .met = "The conflict occurred with the following session:"},
      wish.holder->session, verdict.other);
}

bool TnxTableLockContainer::ReleaseReadLock(const LockHolder& holder) {
  const std::lock_guard lock(mutex_);
  const auto own = std::ranges::find(readers_, &holder, &TableLock::holder);
  if (own == readers_.end()) return false;
  if (--own->count == 0) readers_.erase(own);
  Serve();
  return true;
}

bool TnxTableLockContainer::ReleaseWriteLock(const LockHolder& holder) {
  const std::lock_guard lock(mutex_);
  if (writer_.holder != &holder) return false;
  if (--writer_.count == 0) writer_ = {};
  Serve();
  return true;
}

bool TnxTableLockContainer::ReleaseRecordLock(const LockHolder& holder, int64_t record,
                                              const TnxServerTransaction* changed_by) {
  const std::lock_guard lock(mutex_);
  // Without a link its end would never be told here.
  if (keeper_ == nullptr && changed_by != nullptr &&
      changed_by->CheckState() == ErrorCode::kSuccess && links_.Has(*changed_by))
    keeper_ = changed_by;
  const auto place = std::ranges::lower_bound(records_, record, {}, &RecordLock::record);
  if (place == records_.end() || place->record != record || place->holder != &holder) return false;
  records_.erase(place);
  Serve();
  return true;
}

void TnxTableLockContainer::EndTransaction(const TnxServerTransaction& transaction) {
  const std::lock_guard lock(mutex_);
  if (keeper_ != &transaction) return;
  keeper_ = nullptr;
  Serve();
}

void TnxTableLockContainer::ClearCursorLocks(const LockHolder& holder) {
  const std::lock_guard lock(mutex_);
  std::erase_if(readers_, [&](const TableLock& reader) { return reader.holder == &holder; });
  if (writer_.holder == &holder) writer_ = {};
  Serve();
}

void TnxTableLockContainer::ClearRecordLocks(const LockHolder& holder) {
  const std::lock_guard lock(mutex_);
  std::erase_if(records_, [&](const RecordLock& record) { return record.holder == &holder; });
  Serve();
}

void TnxTableLockContainer::ClearAllLocks(const LockHolder& holder) {
  ClearRecordLocks(holder);
  ClearCursorLocks(holder);
}

TnxLockPresent TnxTableLockContainer::IsReadLocked(const LockHolder& holder) const {
  const std::lock_guard lock(mutex_);
  if (std::ranges::find(readers_, &holder, &TableLock::holder) != readers_.end())
    return TnxLockPresent::lpYesByUs;
  return readers_.empty() ? TnxLockPresent::lpNotAtAll : TnxLockPresent::lpYesByAnother;
}

TnxLockPresent TnxTableLockContainer::IsWriteLocked(const LockHolder& holder) const {
  const std::lock_guard lock(mutex_);
  return Presence(writer_.holder, holder);
}

TnxLockPresent TnxTableLockContainer::IsRecordLocked(const LockHolder& holder,
                                                     int64_t record) const {
  const std::lock_guard lock(mutex_);
  const auto place = std::ranges::lower_bound(records_, record, {}, &RecordLock::record);
  return Presence(place != records_.end() && place->record == record ? place->holder : nullptr,
                  holder);
}

}  // namespace nx
