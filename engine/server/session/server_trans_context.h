#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <utility>

#include "engine/interface/abstract_trans_context.h"
#include "engine/server/table/server_transaction.h"

namespace nx {

class ReadView;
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

  // What follows is for the thread that is in the session, and throws.

  // Null while none runs.
  [[nodiscard]] TnxServerTransaction* Transaction() const { return transaction_.get(); }
  // For reading a stored table: the transaction, or the snapshot of a ReadView, or null.
  [[nodiscard]] TnxServerTransaction* ForReading() const;
  // False if the next read has to agree with others: with those of the transaction or a ReadView.
  // `only_read` promises that nothing else is read while the innermost ReadView exists.
  [[nodiscard]] bool ReadsAlone(bool only_read) const;
  // True if the running transaction began for a WorkInView.
  [[nodiscard]] bool ChangesInView() const;

  struct Start {
    bool fail_safe = false;
    bool snapshot = false;
    bool no_more_nested = false;  // starts inside the new level are only counted
    bool force_nested = false;    // makes a level even inside such a one
    bool of_view = false;         // for what the routines of a ReadView do
  };
  void stcTransactionStart(const Start& start);
  void stcTransactionStartWith(const Start& start, std::span<TnxAbstractCursor* const> cursors);
  // Both throw kSystemReentered while an operation runs in the level.
  void stcTransactionCommit();
  void stcTransactionRollback();
  void stcTransactionMarkCorrupted();

 private:
  friend class ReadView;
  friend class TransactionLevel;
  friend class WorkInView;

  void DoEnd() noexcept override;
  void atcForceRollback() noexcept override;
  void BeginLevel(const Start& start, FunctionRef<void()> take_tables);
  // Doesn't ask whether an operation runs in the level.
  void RollBackLevel() noexcept;
  [[nodiscard]] TnxServerTransaction& Running() const;
  [[nodiscard]] TnxServerTransaction& Idle() const;

  TnxBufferManager& manager_;
  Turns& turns_;
  const bool force_fail_safe_;
  std::unique_ptr<TnxServerTransaction> transaction_;
  ReadView* view_ = nullptr;
  std::unique_ptr<TnxServerTransaction> spare_snapshot_;  // of the last view, for the next one
};

// A transaction level for the work of one operation, nested in the running transaction or in one of
// its own. It is rolled back unless it was committed. Nobody else can end it meanwhile.
class TransactionLevel {
 public:
  explicit TransactionLevel(TnxServerTransContext& context,
                            const TnxServerTransContext::Start& start = {.no_more_nested = true});
  ~TransactionLevel();
  TransactionLevel(const TransactionLevel&) = delete;
  TransactionLevel& operator=(const TransactionLevel&) = delete;

  [[nodiscard]] TnxServerTransaction& Transaction() const { return *context_.Transaction(); }
  // After an exception, the level is still there.
  void Commit();

 private:
  TnxServerTransContext& context_;
  TnxBaseTransactionLevel* level_;  // null once it is committed
  int32_t number_;
};

// Makes reading consistent outside transactions. While a ReadView exists, the context's databases
// read each stored table as it was at the first look, so every commit is seen whole or not at all.
// Inside another view it changes nothing. Used by the thread in the session. Only what runs inside
// a WorkInView may change stored tables meanwhile.
class ReadView {
 public:
  explicit ReadView(TnxServerTransContext& context);
  ~ReadView() {
    if (context_.view_ == this) {
      if (changes_ != nullptr) EndChanges();
      context_.view_ = nullptr;
      if (snapshot_ != nullptr) EndSnapshot();
    } else if (--context_.view_->inner_ == context_.view_->working_at_) {
      context_.view_->ResumeChanges();
    }
  }
  ReadView(const ReadView&) = delete;
  ReadView& operator=(const ReadView&) = delete;

  // Commits what was changed inside WorkInViews, after the last read. Without it, the end of the
  // view rolls that back. Inside another view, leaves both to that one.
  void Commit() {
    if (changes_ != nullptr) CommitChanges();
  }

 private:
  friend class TnxServerTransContext;
  friend class WorkInView;
  static constexpr uint32_t kNobodyWorks = UINT32_MAX;

  TnxServerTransaction& Snapshot();
  void EndSnapshot() noexcept;
  void BeginChanges(bool kept);
  // Called when a transaction begins. If a routine begins it, it becomes a level of the changes,
  // since the routine may call another one there that changes tables.
  void BeginFor(const TnxServerTransContext::Start& start) {
    if (working_at_ == inner_ && !start.of_view && !start.snapshot) BeginChanges(/*kept=*/false);
  }
  // True if the changes may end before the view: there are none, and no level is open in them.
  [[nodiscard]] bool IsIdle() const;
  void ResumeChanges() {
    if (suspended_ != nullptr) context_.transaction_ = std::move(suspended_);
  }
  void CommitChanges();
  void EndChanges() noexcept;

  TnxServerTransContext& context_;
  std::unique_ptr<TnxServerTransaction> snapshot_;  // made for the first read that needs it
  uint32_t inner_ = 0;                              // other views exist inside this one
  // The rest is about the outermost view.
  uint32_t working_at_ = kNobodyWorks;         // `inner_` where the innermost WorkInView began
  std::unique_ptr<TransactionLevel> changes_;  // what was done inside WorkInViews
  bool kept_ = false;                          // until the view ends, even if there are none
  std::unique_ptr<TnxServerTransaction> suspended_;  // its transaction, while the view reads
};

// Lets a routine that a query calls change stored tables in the middle of the query's ReadView:
//
//   SELECT pupil FROM wishes WHERE enrol(course)
//
// The changes of all such routines are one transaction. A routine that `may_change` tables works in
// it from the start, so that nobody else changes what the routine has read. Once there is that
// transaction, every routine works in it, and sees what was changed for earlier rows. What a
// routine begins itself, as by START TRANSACTION or TRY, is a level of it. The query goes on
// reading the tables as it first saw them, and so never meets the rows that its routines add.
//
// Does nothing outside a ReadView, nor in another transaction.
class WorkInView {
 public:
  WorkInView(TnxServerTransContext& context, bool may_change);
  ~WorkInView();
  WorkInView(const WorkInView&) = delete;
  WorkInView& operator=(const WorkInView&) = delete;

 private:
  TnxServerTransContext& context_;
  ReadView* view_ = nullptr;  // null if there is nothing to do
  uint32_t working_before_ = 0;
};

inline TnxServerTransaction* TnxServerTransContext::ForReading() const {
  if (transaction_ != nullptr || view_ == nullptr) return transaction_.get();
  return &view_->Snapshot();
}

inline bool TnxServerTransContext::ReadsAlone(bool only_read) const {
  if (transaction_ != nullptr) return false;
  return view_ == nullptr || (only_read && view_->inner_ == 0 && view_->snapshot_ == nullptr);
}

}  // namespace nx
