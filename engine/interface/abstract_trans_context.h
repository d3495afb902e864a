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
  // Inside a running transaction a level begins, and both flags are ignored. A fail-safe commit is
  // durable and whole whatever happens; a snapshot only reads, and blocks nobody.
  virtual ErrorCode TransactionStart(bool fail_safe, bool snapshot) = 0;
  // Takes the tables of the cursors at once, for writing unless it is a snapshot; or starts
  // nothing.
  virtual ErrorCode TransactionStartWith(bool fail_safe, bool snapshot,
                                         std::span<TnxAbstractCursor* const> cursors) = 0;
  // The rest is about the innermost level, and kNoTransaction without one. A commit that fails
  // leaves the level as it was.
  virtual ErrorCode TransactionCommit() = 0;
  virtual ErrorCode TransactionRollback() = 0;
  // Only a rollback can end the level then.
  virtual ErrorCode TransactionCorrupted() = 0;
  // The outermost one is 0.
  virtual ErrorCode TransactionGetLevel(int32_t& level) = 0;

 protected:
  using TnxAbstractTimeoutObject::TnxAbstractTimeoutObject;
};

// At most one transaction at a time, for all databases of a session that were opened with it. When
// it ends, it rolls back, and each of them goes on with a context of its own.
class TnxAbstractTransContext : public TnxBaseTransContext {
 public:
  void FillExceptionData(InxExceptionDataContainer& data) const override;

 protected:
  // That of one database has the database's lock, and ends with it.
  TnxAbstractTransContext(TnxAbstractSession& session, uint32_t timeout,
                          TnxAbstractDatabase* own_of = nullptr);

  void DoEnd() noexcept override;
  // Every level, without asking anybody.
  virtual void atcForceRollback() noexcept {}

 private:
  friend class TnxAbstractDatabase;

  // False when the context has ended.
  bool Attach(std::shared_ptr<TnxAbstractDatabase> database);
  void Detach(const TnxAbstractDatabase& database);

  std::vector<std::shared_ptr<TnxAbstractDatabase>> databases_;  // guarded by mutex_
};

}  // namespace nx
