#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "engine/interface/timeout_object.h"

namespace nx {

class TnxAbstractCursor;
class TnxAbstractDatabase;

// What starts and ends transactions: a context, or a database on behalf of its context.
class TnxBaseTransContext : public TnxAbstractTimeoutObject {
 public:
  // Inside a running transaction this begins a nested level, and both flags are ignored. A
  // fail-safe commit is durable and whole whatever happens. A snapshot only reads, and blocks
  // nobody.
  virtual ErrorCode TransactionStart(bool fail_safe, bool snapshot) = 0;
  // Starts a transaction and locks the tables of the cursors all at once, for writing unless it is
  // a snapshot. If it can't get them, no transaction is started.
  virtual ErrorCode TransactionStartWith(bool fail_safe, bool snapshot,
                                         std::span<TnxAbstractCursor* const> cursors) = 0;
  // All that follows concerns the innermost level, and returns kNoTransaction without one. A commit
  // that fails leaves the level as it was.
  virtual ErrorCode TransactionCommit() = 0;
  virtual ErrorCode TransactionRollback() = 0;
  // Marks the level as corrupted, so that only a rollback can end it.
  virtual ErrorCode TransactionCorrupted() = 0;
  // The outermost level is 0.
  virtual ErrorCode TransactionGetLevel(int32_t& level) = 0;

 protected:
  using TnxAbstractTimeoutObject::TnxAbstractTimeoutObject;
};

// Runs one transaction at a time, for all databases of a session that were opened with this
// context. When the context ends, the transaction is rolled back, and each database gets a context
// of its own.
class TnxAbstractTransContext : public TnxBaseTransContext {
 public:
  void FillExceptionData(InxExceptionDataContainer& data) const override;

 protected:
  // With `own_of` the context belongs to that database: it shares the database's lock and ends with
  // it.
  TnxAbstractTransContext(TnxAbstractSession& session, uint32_t timeout,
                          TnxAbstractDatabase* own_of = nullptr);

  void DoEnd() noexcept override;
  // Rolls back every level, without asking extenders.
  virtual void atcForceRollback() noexcept {}

 private:
  friend class TnxAbstractDatabase;

  // False when the context has ended.
  bool Attach(std::shared_ptr<TnxAbstractDatabase> database);
  void Detach(const TnxAbstractDatabase& database);

  std::vector<std::shared_ptr<TnxAbstractDatabase>> databases_;  // guarded by mutex_
};

}  // namespace nx
