/*
 * Runs the operations of an object between Lock and Unlock of its session's lock, and closes the
 * object or the whole session. Once Enter has succeeded, WorkAndLeave unlocks exactly once,
 * whether the work returns or throws.
 */
#include "engine/interface/timeout_object.h"

namespace nx {

void TnxAbstractTimeoutObject::Enter() {
  lock_.Lock();
  // Asked only with the lock held, as another thread could end the object before that. The error
  // passed to Unlock stays as it is even if a cancel came.
  if (!Ended()) return;
  ErrorCode result = ErrorCode::kInvalidHandle;
  lock_.Unlock(result);
  throw EnxBaseException(result);
}

ErrorCode TnxAbstractTimeoutObject::WorkAndLeave(FunctionRef<ErrorCode()> work) {
  // Stays in place if the work throws. As it isn't success, a cancel neither replaces it nor runs
  // the undo function.
  ErrorCode result = ErrorCode::kUnexpectedException;
  try {
    result = work();
  } catch (...) {
    lock_.Unlock(result);
    throw;
  }
  lock_.Unlock(result);
  return result;
}

ErrorCode TnxAbstractTimeoutObject::InSessionThrowing(uint32_t timeout,
                                                      FunctionRef<ErrorCode()> work) {
  Enter(timeout);
  return WorkAndLeave(work);
}

ErrorCode TnxAbstractTimeoutObject::Exclusively(FunctionRef<ErrorCode(const Inside&)> work) {
  Enter();
  return WorkAndLeave([&] { return work(Inside()); });
}

ErrorCode TnxAbstractTimeoutObject::Close() {
  if (Ended()) return ErrorCode::kSystemReentered;
  try {
    lock_.Lock();
  } catch (const EnxBaseException& refusal) {
    // The session has failed for good, and its clean-up ends the object.
    if (refusal.Code() == ErrorCode::kInvalidHandle) return ErrorCode::kSuccess;
    throw;
  }
  return WorkAndLeave([this] {
    if (Kind() != ObjectKind::kSession) return TnxExtendableServerObject::Close();
    // This thread is inside, so the call only records the failure. The clean-up follows when the
    // thread leaves for the last time.
    lock_.Failed(/*permanent=*/true, /*wait=*/false);
    return ErrorCode::kSuccess;
  });
}

void TnxAbstractTimeoutObject::FillExceptionData(InxExceptionDataContainer& data) const {
  TnxExtendableServerObject::FillExceptionData(data);
  data.AddInteger("Timeout", Timeout());
}

}  // namespace nx
