/*
 * Ties a database to the transaction context that carries its transactions: one that was passed
 * in, or one made for this database alone. Open attaches the database and DoEnd detaches it. The
 * transaction calls are forwarded to the context, which HoldContext fetches under mutex_ because
 * it can be swapped meanwhile.
 */
#include "engine/interface/abstract_database.h"

#include "engine/base/text.h"
#include "engine/interface/abstract_session.h"

namespace nx {

// Only stores the context. Attaching waits for Open, since shared_from_this doesn't work on the
// database before it is constructed and owned.
TnxAbstractDatabase::TnxAbstractDatabase(TnxAbstractSession& session,
                                         TnxAbstractTransContext* context, uint32_t timeout,
                                         TnxSimpleLock* lock)
    : TnxBaseTransContext(ObjectKind::kDatabase, session, timeout, lock),
      admission_(session.ServerEngine()) {
  if (context != nullptr) context_ = {context->shared_from_this(), context};
}

void TnxAbstractDatabase::Open() {
  if (context_ == nullptr) return adUseOwnTransContext();
  // Compares addresses: both must use the very same lock, so a database with a lock of its own
  // can't join a context that uses the session's.
  if (&context_->Lock() != &Lock()) throw EnxBaseException(ErrorCode::kDifferentSessions);
  if (!context_->Attach({shared_from_this(), this}))
    throw EnxBaseException(ErrorCode::kInvalidHandle);
}

void TnxAbstractDatabase::adUseOwnTransContext() {
  std::shared_ptr<TnxAbstractTransContext> context = MakeOwnContext();
  (void)context->Attach({shared_from_this(), this});
  {
    const std::lock_guard lock(mutex_);
    // If the database has ended meanwhile, DoEnd may be past and would miss the new context, so it
    // is detached and ended below.
    if (!Ended()) {
      // The previous context moves into the local variable, which outlives the lock guard, so it
      // is let go after mutex_ is released.
      context_.swap(context);
      owns_context_ = true;
      return;
    }
  }
  context->Detach(*this);
  context->End();
}

void TnxAbstractDatabase::DoEnd() noexcept {
  if (context_ == nullptr) return;
  context_->Detach(*this);
  // A context that was passed in is only detached.
  if (owns_context_) context_->End();
}

void TnxAbstractDatabase::SetTimeout(uint32_t timeout) {
  TnxBaseTransContext::SetTimeout(timeout);
  std::unique_lock lock(mutex_);
  // Only an owned context follows the database's timeout. The copy keeps it alive while it is
  // called without mutex_.
  const auto own = owns_context_ ? context_ : nullptr;
  lock.unlock();
  if (own != nullptr) own->SetTimeout(timeout);
}

bool TnxAbstractDatabase::ExplicitAllowSystem() const {
  std::string value;
  return esoOptionGet("ALLOWSYSTEMTABLEACCESS", value) == ErrorCode::kSuccess && value == "1";
}

// The caller isn't in the session yet, so another thread may be replacing the context.
std::shared_ptr<TnxAbstractTransContext> TnxAbstractDatabase::HoldContext() const {
  const std::lock_guard lock(mutex_);
  if (Ended()) throw EnxBaseException(ErrorCode::kInvalidHandle);
  return context_;
}

ErrorCode TnxAbstractDatabase::TransactionStart(bool fail_safe, bool snapshot) {
  return HoldContext()->TransactionStart(fail_safe, snapshot);
}

ErrorCode TnxAbstractDatabase::TransactionStartWith(bool fail_safe, bool snapshot,
                                                    std::span<TnxAbstractCursor* const> cursors) {
  return HoldContext()->TransactionStartWith(fail_safe, snapshot, cursors);
}

ErrorCode TnxAbstractDatabase::TransactionCommit() { return HoldContext()->TransactionCommit(); }

ErrorCode TnxAbstractDatabase::TransactionRollback() {
  return HoldContext()->TransactionRollback();
}

ErrorCode TnxAbstractDatabase::TransactionCorrupted() {
  return HoldContext()->TransactionCorrupted();
}

ErrorCode TnxAbstractDatabase::TransactionGetLevel(int32_t& level) {
  return HoldContext()->TransactionGetLevel(level);
}

// Unlike HoldContext this doesn't throw once the database has ended, so exception data can still
// be collected. The result may be null.
std::shared_ptr<TnxAbstractTransContext> TnxAbstractDatabase::TransContext() const {
  const std::lock_guard lock(mutex_);
  return context_;
}

std::shared_ptr<const TnxExtendableServerObject> TnxAbstractDatabase::esoOptionParent() const {
  return TransContext();
}

TnxExtendableServerObject* TnxAbstractDatabase::ObjectAt(const Inside& inside,
                                                         std::string_view step) {
  return EqualIgnoringAsciiCase(step, "<TransContext>")
             ? context_.get()
             : TnxBaseTransContext::ObjectAt(inside, step);
}

void TnxAbstractDatabase::FillExceptionData(InxExceptionDataContainer& data) const {
  TnxBaseTransContext::FillExceptionData(data);
  if (const auto context = TransContext()) data.AddObject("TransContext", *context);
}

}  // namespace nx
