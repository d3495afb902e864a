/*
 * Grants, queues and takes back the locks that cursors hold on one table and its records. Each
 * request becomes a Wish that Try checks against the state under mutex_; Try also takes the lock
 * when nothing stands in the way. Otherwise Acquire may put a Waiting from its own stack into
 * line_, and the calls that free something run Serve, which tries the waiting wishes again and
 * answers those that are settled. A transaction that changed a record can become keeper_ and shuts
 * others out until EndTransaction. records_ and record_holders_ describe the same locks and must
 * change together.
 */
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
// Indexed by the value of TnxLockRequestType, so the entries must stay in the order of the enum.
constexpr Words kRequestWords[] = {
    {"lrtRecordLock", "record lock"}, {"lrtReadLock", "read lock"}, {"lrtWriteLock", "write lock"}};
// Indexed by the value of TnxLockResult in the same way. Describe also reads the end of the name:
// a result that ends in "Multiple" gets plural words. The two granted entries only fill their
// places, since Acquire describes nothing but refusals.
constexpr Words kResultWords[] = {{"lrGrantedNew", "unknown"},
                                  {"lrGrantedExisting", "unknown"},
                                  {"lrConflictUnknown", "unknown"},
                                  {"lrConflictCursorWriteLock", "write lock"},
                                  {"lrConflictCursorReadLockSingle", "read lock"},
                                  {"lrConflictCursorReadLockMultiple", "read lock"},
                                  {"lrConflictCursorRecordLockSingle", "record lock"},
                                  {"lrConflictCursorRecordLockMultiple", "record lock"},
                                  {"lrConflictTransaction", "transaction"}};

// Counts holders, not their nested locks: two read locks of one cursor still make a single
// conflict.
constexpr TnxLockResult ReadConflict(size_t count) {
  return count == 1 ? lrConflictCursorReadLockSingle : lrConflictCursorReadLockMultiple;
}

// Counts records, not holders: one cursor with two locked records already makes a multiple
// conflict.
constexpr TnxLockResult RecordConflict(size_t count) {
  return count == 1 ? lrConflictCursorRecordLockSingle : lrConflictCursorRecordLockMultiple;
}

TnxLockPresent Presence(const LockHolder* present, const LockHolder& asking) {
  if (present == nullptr) return TnxLockPresent::lpNotAtAll;
  return present == &asking ? TnxLockPresent::lpYesByUs : TnxLockPresent::lpYesByAnother;
}

}  // namespace

// One blocked request, which lives on the stack of Acquire while line_ points to it. It must be
// out of line_ before Acquire returns: Serve removes it with an answer, Acquire itself when the
// wait ends without one. `wish` refers to the Wish passed to Acquire, which outlives the wait.
struct TnxTableLockContainer::Waiting final : LockWait {
  Waiting(const TnxTableLockContainer& of, const Wish& wanted, const Verdict& first)
      : locks(of), wish(wanted), verdict(first) {}

  // A request that conflicts with its own session is refused at once.
  static bool Final(const Wish& wish, const Verdict& verdict) {
    return IsGranted(verdict.result) || verdict.other == wish.holder->session;
  }

  // ForEachInTheWay reads the container without locking it, so this lock has to be held around
  // that call.
  std::unique_lock<std::mutex> LockLine() const override { return std::unique_lock(locks.mutex_); }
  // Names those who make Try refuse the wish, so its cases must stay in step with TryRead,
  // TryWrite and TryRecord. One holder can be named twice, as when it both writes and reads.
  void ForEachInTheWay(FunctionRef<void(const LockHolder&)> call) const override {
    if (locks.KeptFrom(wish)) call(locks.keeper_->Owner());
    if (locks.WrittenByOther(wish)) call(*locks.writer_.holder);
    // A write wish isn't hindered by locks of its own holder. A read wish is hindered even by its
    // holder's record locks, and a record wish by its holder's read lock.
    const auto call_for = [&](const std::vector<Locks>& list) {
      for (const Locks& of : list)
        if (wish.type != lrtWriteLock || of.holder != wish.holder) call(*of.holder);
    };
    if (wish.type != lrtReadLock) call_for(locks.readers_);
    if (wish.type != lrtRecordLock) {
      call_for(locks.record_holders_);
    } else if (const auto lock = locks.records_.find(wish.record); lock != locks.records_.end()) {
      call(*lock->second);
    }
  }

  [[nodiscard]] Rank RankInCircle() const override {
    return wish.transaction == nullptr ? kNoRank : wish.transaction->TurnRank();
  }

  const TnxTableLockContainer& locks;
  const Wish& wish;
  Verdict verdict;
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
  bool lost = false;
  if (!Waiting::Final(wish, verdict) && !conditional && LockWait::Allowed()) {
    // Compared after the wait to learn whether it met a circle, which the transaction is told once
    // mutex_ is free.
    const uint64_t circles_before = LockWait::CirclesMet();
    Waiting waiting(*this, wish, verdict);
    line_.push_back(&waiting);
    // After an answer Serve has already taken the entry out. Without one it must go here, or line_
    // would keep a pointer to a dead stack object.
    if (!waiting.Wait(lock)) std::erase(line_, &waiting);
    // Serve stores a new verdict even for those it leaves waiting, so a wait that ran out reports
    // the latest conflict, not the first.
    verdict = waiting.verdict;
    lost = LockWait::CirclesMet() != circles_before;
  }
  // Still under mutex_: a holder needs it to clear its locks before it ends, so the session of the
  // conflict can be read here.
  if (!IsGranted(verdict.result)) Describe(wish, verdict, reason);
  lock.unlock();
  if (lost && wish.transaction != nullptr) wish.transaction->NoteLoss();
  return verdict.result;
}

// In the order of arrival.
void TnxTableLockContainer::Serve() {
  if (line_.empty()) return;
  // Try takes the lock when it grants, so the state can change from entry to entry and an earlier
  // one may shut out those behind it. An entry that still conflicts keeps its place without
  // stopping later ones.
  std::erase_if(line_, [this](Waiting* waiting) {
    waiting->verdict = Try(waiting->wish);
    if (!Waiting::Final(waiting->wish, waiting->verdict)) return false;
    waiting->Answer();
    return true;
  });
}

auto TnxTableLockContainer::Try(const Wish& wish) -> Verdict {
  // A record wish meets the keeper last, in TryRecord, so a holder that already has the record
  // gets it confirmed even while another transaction keeps the table.
  if (wish.type == lrtRecordLock) return TryRecord(wish);
  if (KeptFrom(wish)) return {lrConflictTransaction, keeper_->OwningSession()};
  return wish.type == lrtReadLock ? TryRead(wish) : TryWrite(wish);
}

auto TnxTableLockContainer::TryRead(const Wish& wish) -> Verdict {
  // Record locks of the asking holder refuse the read lock too. If the session reported is its
  // own, the refusal is final and nothing waits.
  if (!records_.empty())
    return {RecordConflict(records_.size()), record_holders_.front().holder->session};
  // A holder may read besides its own write lock; it then has an entry in readers_ as well.
  if (WrittenByOther(wish)) return {lrConflictCursorWriteLock, writer_.holder->session};
  if (const auto own = std::ranges::find(readers_, wish.holder, &Locks::holder);
      own != readers_.end()) {
    ++own->count;
    return {lrGrantedExisting};
  }
  readers_.push_back({wish.holder, 1});
  return {lrGrantedNew};
}

auto TnxTableLockContainer::TryWrite(const Wish& wish) -> Verdict {
  if (WrittenByOther(wish)) return {lrConflictCursorWriteLock, writer_.holder->session};
  // After the check above, a writer can only be the asking holder, so this lock is nested.
  if (writer_.holder != nullptr) {
    ++writer_.count;
    return {lrGrantedExisting};
  }
  const auto foreign = [&](const Locks& locks) { return locks.holder != wish.holder; };
  if (const auto other = std::ranges::find_if(readers_, foreign); other != readers_.end())
    return {ReadConflict(static_cast<size_t>(std::ranges::count_if(readers_, foreign))),
            other->holder->session};
  if (const auto other = std::ranges::find_if(record_holders_, foreign);
      other != record_holders_.end()) {
    const auto own = std::ranges::find(record_holders_, wish.holder, &Locks::holder);
    // The asking holder's own records don't count. If it has locked one record and another cursor
    // one, 2 - 1 = 1 is left and the conflict is single.
    return {RecordConflict(records_.size() - (own == record_holders_.end() ? 0 : own->count)),
            other->holder->session};
  }
  writer_ = {wish.holder, 1};
  return {lrGrantedNew};
}

auto TnxTableLockContainer::TryRecord(const Wish& wish) -> Verdict {
  if (WrittenByOther(wish)) return {lrConflictCursorWriteLock, writer_.holder->session};
  // Unlike in TryWrite, the asking holder's own read lock is a conflict here.
  if (!readers_.empty()) return {ReadConflict(readers_.size()), readers_.front().holder->session};
  if (const auto lock = records_.find(wish.record); lock != records_.end()) {
    if (lock->second == wish.holder) return {lrGrantedExisting};
    return {lrConflictCursorRecordLockSingle, lock->second->session};
  }
  if (KeptFrom(wish)) return {lrConflictTransaction, keeper_->OwningSession()};
  LockRecord(wish);
  return {lrGrantedNew};
}

void TnxTableLockContainer::LockRecord(const Wish& wish) {
  // Makes room first, so that nothing can fail once the record is locked.
  record_holders_.reserve(record_holders_.size() + 1);
  // Uses the node that UnlockRecord put aside instead of allocating a new one. TryRecord has found
  // no lock on this record, so the insertion takes the node and leaves spare_ empty.
  if (spare_.empty()) {
    records_.emplace(wish.record, wish.holder);
  } else {
    spare_.key() = wish.record;
    spare_.mapped() = wish.holder;
    records_.insert(std::move(spare_));
  }
  const auto own = std::ranges::find(record_holders_, wish.holder, &Locks::holder);
  if (own != record_holders_.end()) {
    ++own->count;
  } else {
    record_holders_.push_back({wish.holder, 1});
  }
}

// `lock` must point to an entry. Its holder is then in record_holders_ too, with a count equal to
// the number of its records in records_.
void TnxTableLockContainer::UnlockRecord(RecordLocks::iterator lock) {
  const auto own = std::ranges::find(record_holders_, lock->second, &Locks::holder);
  if (--own->count == 0) record_holders_.erase(own);
  spare_ = records_.extract(lock);
}

// Without a keeper nobody is kept out. With one, only its own transaction passes; a wish that has
// no transaction does not.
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
  // Two foreign readers give "multiple read lock conflicts", one gives "a read lock conflict".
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
  const auto own = std::ranges::find(readers_, &holder, &Locks::holder);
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
  // The keeper is set before the record is freed and the line served, so that a waiting request of
  // another transaction can't slip in between. It is set even if the holder turns out not to have
  // the lock and the answer is false. A keeper already there isn't replaced.
  const std::lock_guard lock(mutex_);
  // Only a transaction with a link to the table tells the table of its end.
  if (keeper_ == nullptr && changed_by != nullptr &&
      changed_by->CheckState() == ErrorCode::kSuccess && links_.Has(*changed_by))
    keeper_ = changed_by;
  const auto lock_on_it = records_.find(record);
  if (lock_on_it == records_.end() || lock_on_it->second != &holder) return false;
  UnlockRecord(lock_on_it);
  Serve();
  return true;
}

void TnxTableLockContainer::EndTransaction(const TnxServerTransaction& transaction) {
  const std::lock_guard lock(mutex_);
  // Transactions that changed nothing here, or came after the keeper, end without any effect on
  // the locks.
  if (keeper_ != &transaction) return;
  keeper_ = nullptr;
  Serve();
}

void TnxTableLockContainer::ClearCursorLocks(const LockHolder& holder) {
  const std::lock_guard lock(mutex_);
  std::erase_if(readers_, [&](const Locks& reader) { return reader.holder == &holder; });
  if (writer_.holder == &holder) writer_ = {};
  Serve();
}

void TnxTableLockContainer::ClearRecordLocks(const LockHolder& holder) {
  const std::lock_guard lock(mutex_);
  // Removes the holder's count here and its records below, to keep both in agreement. No count
  // means no records, which spares the walk through records_.
  if (std::erase_if(record_holders_, [&](const Locks& of) { return of.holder == &holder; }) == 0)
    return;
  std::erase_if(records_, [&](const auto& lock_on) { return lock_on.second == &holder; });
  Serve();
}

void TnxTableLockContainer::ClearAllLocks(const LockHolder& holder) {
  // Each call takes mutex_ by itself, so waiting requests can be served between the two, while the
  // holder's locks of the whole table still stand.
  ClearRecordLocks(holder);
  ClearCursorLocks(holder);
}

TnxLockPresent TnxTableLockContainer::IsReadLocked(const LockHolder& holder) const {
  const std::lock_guard lock(mutex_);
  // The holder's own lock decides: where several read, it gets lpYesByUs, not lpYesByAnother.
  if (std::ranges::find(readers_, &holder, &Locks::holder) != readers_.end())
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
  // Looks at record locks alone. A free record gives lpNotAtAll even while a keeper makes
  // GetRecordLock refuse it to others.
  const auto lock_on_it = records_.find(record);
  return Presence(lock_on_it == records_.end() ? nullptr : lock_on_it->second, holder);
}

}  // namespace nx
