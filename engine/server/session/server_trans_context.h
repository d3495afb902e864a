#pragma once

#include <memory>
#include <span>

#include "engine/interface/abstract_trans_context.h"
#include "engine/server/table/server_transaction.h"

namespace nx {

class TnxServerSession;

// The transaction of one or more databases. With the engine's option ForceFailSafe each one is
// fail-safe.
class TnxServerTransContext final : public TnxAbstractTransContext {
 public:
  TnxServerTransContext(TnxServerSession& session, uint32_t timeout,
                        TnxAbstractDatabase* own_of = nullptr);

  ErrorCode TransactionStart(bool fail_safe, bool snapshot) override;
  ErrorCode TransactionStartWith(bool fail_safe, bool snapshot,
                                 std::span<TnxAbstractCursor* const> cursors) override;
  ErrorCode TransactionCommit() override;
  ErrorCode TransactionRollback() override;
  ErrorCode TransactionCorrupted() override;
  ErrorCode TransactionGetLevel(int32_t& level) override;

  // The rest is for the thread that is in the session, and throws.

  // Null while none runs.
  [[nodiscard]] TnxServerTransaction* Transaction() const { return transaction_.get(); }

  struct Start {
    bool fail_safe = false;
    bool snapshot = false;
    bool no_more_nested = false;  // starts inside the new level are only counted
    bool force_nested = false;    // makes a level even inside such a one
  };
  void stcTransactionStart(const Start& start);
  void stcTransactionStartWith(const Start& start, std::span<TnxAbstractCursor* const> cursors);
  // Both refuse a level in which an operation runs with kSystemReentered.
  void stcTransactionCommit();
  void stcTransactionRollback();
  void stcTransactionMarkCorrupted();

 private:
  friend class TransactionLevel;

  void atcForceRollback() noexcept override;
  void BeginLevel(const Start& start, FunctionRef<void()> take_tables);
  // Without asking whether the level is in use.
  void RollBackLevel() noexcept;
  [[nodiscard]] TnxServerTransaction& Running() const;
  [[nodiscard]] TnxServerTransaction& Idle() const;

  TnxBufferManager& manager_;
  const bool force_fail_safe_;
  std::unique_ptr<TnxServerTransaction> transaction_;
};

// A level for the work of one operation, in the running transaction or in one of its own. Rolled
// back unless it was committed. Nobody else can end it meanwhile.
class TransactionLevel {
 public:
  explicit TransactionLevel(TnxServerTransContext& context,
                            const TnxServerTransContext::Start& start = {.no_more_nested = true});
  ~TransactionLevel();
  TransactionLevel(const TransactionLevel&) = delete;
  TransactionLevel& operator=(const TransactionLevel&) = delete;

  [[nodiscard]] TnxServerTransaction& Transaction() const { return *context_.Transaction(); }
  // When it throws, the level is still there.
  void Commit();

 private:
  TnxServerTransContext& context_;
  TnxBaseTransactionLevel* level_;  // null once it is committed
  int32_t number_;
};

}  // namespace nx
