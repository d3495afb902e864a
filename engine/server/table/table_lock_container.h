#pragma once

#include <cstdint>
#include <mutex>
#include <unordered_map>
#include <vector>

#include "engine/interface/engine_types.h"
#include "engine/server/table/lock_wait.h"

namespace nx {

class TableLinks;
class TnxServerTransaction;

enum class TnxLockRequestType : uint8_t { lrtRecordLock, lrtReadLock, lrtWriteLock };
enum class TnxLockResult : uint8_t {
  lrGrantedNew,
  lrGrantedExisting,
  lrConflictUnknown,
  lrConflictCursorWriteLock,
  lrConflictCursorReadLockSingle,
  lrConflictCursorReadLockMultiple,
  lrConflictCursorRecordLockSingle,
  lrConflictCursorRecordLockMultiple,
  lrConflictTransaction,
};
constexpr bool IsGranted(TnxLockResult result) {
  return result <= TnxLockResult::lrGrantedExisting;
}

// The locks that cursors hold on one table and on its records.
//
// Owned by the table; any thread may call, but not inside a gate. A request that conflicts with
// another session waits in line until the thread's deadline, unless both would wait for each other.
// A request that conflicts with nobody passes those that wait before it. A refusal is described in
// `reason`. The transaction is the holder's running one, or null. Holders clear their locks before
// they end.
class TnxTableLockContainer {
 public:
  // The links of the root table.
  explicit TnxTableLockContainer(const TableLinks& links) : links_(links) {}

  // Locks of the whole table are counted, those of records aren't.
  TnxLockResult GetReadLock(const TnxServerTransaction* transaction, const LockHolder& holder,
                            TnxLockFailureReason& reason);
  TnxLockResult GetWriteLock(const TnxServerTransaction* transaction, const LockHolder& holder,
                             TnxLockFailureReason& reason);
  // A conditional request doesn't wait, and may be made inside a gate.
  TnxLockResult GetRecordLock(const TnxServerTransaction* transaction, const LockHolder& holder,
                              int64_t record, TnxLockFailureReason& reason,
                              bool conditional = false);

  // All three answer whether the holder had the lock.
  bool ReleaseReadLock(const LockHolder& holder);
  bool ReleaseWriteLock(const LockHolder& holder);
  // If `changed_by` has changed the record, the whole table stays closed to the locks of others
  // until that transaction gives up its link.
  bool ReleaseRecordLock(const LockHolder& holder, int64_t record,
                         const TnxServerTransaction* changed_by = nullptr);
  void EndTransaction(const TnxServerTransaction& transaction);

  // Release the locks of the whole table, whatever their counts; those of records; both.
  void ClearCursorLocks(const LockHolder& holder);
  void ClearRecordLocks(const LockHolder& holder);
  void ClearAllLocks(const LockHolder& holder);

  [[nodiscard]] TnxLockPresent IsReadLocked(const LockHolder& holder) const;
  [[nodiscard]] TnxLockPresent IsWriteLocked(const LockHolder& holder) const;
  [[nodiscard]] TnxLockPresent IsRecordLocked(const LockHolder& holder, int64_t record) const;

 private:
  struct Wish {
    TnxLockRequestType type;
    const TnxServerTransaction* transaction;
    const LockHolder* holder;
    int64_t record = 0;
  };
  struct Verdict {
    TnxLockResult result;
    const TnxAbstractSession* other = nullptr;  // of a conflict
  };
  struct Waiting;
  struct Locks {
    const LockHolder* holder = nullptr;
    size_t count = 0;
  };
  using RecordLocks = std::unordered_map<int64_t, const LockHolder*>;

  TnxLockResult Acquire(const Wish& wish, TnxLockFailureReason& reason, bool conditional);
  static void Describe(const Wish& wish, const Verdict& verdict, TnxLockFailureReason& reason);
  // These take the lock where they can, and need mutex_ like Serve.
  Verdict Try(const Wish& wish);
  Verdict TryRead(const Wish& wish);
  Verdict TryWrite(const Wish& wish);
  Verdict TryRecord(const Wish& wish);
  [[nodiscard]] bool KeptFrom(const Wish& wish) const;
  [[nodiscard]] bool WrittenByOther(const Wish& wish) const;
  void LockRecord(const Wish& wish);
  void UnlockRecord(RecordLocks::iterator lock);
  void Serve();

  const TableLinks& links_;
  mutable std::mutex mutex_;  // guards what follows
  const TnxServerTransaction* keeper_ = nullptr;
  Locks writer_;
  std::vector<Locks> readers_;
  std::vector<Locks> record_holders_;  // with the number of their records
  RecordLocks records_;
  RecordLocks::node_type spare_;  // most changes lock one record and give it back
  std::vector<Waiting*> line_;
};

}  // namespace nx
