#include "engine/protocol/client/remote_trans_context.h"

#include <vector>

#include "engine/interface/abstract_cursor.h"
#include "engine/protocol/client/remote_database.h"
#include "engine/protocol/message/transaction_messages.h"

namespace nx {

using enum ErrorCode;
using enum TnxEngineAction;

TnxRemoteTransContext::TnxRemoteTransContext(Counterpart counterpart, TnxAbstractSession& session,
                                             uint32_t timeout)
    : RemoteTimed(std::move(counterpart), session, timeout), is_own_(false) {}

TnxRemoteTransContext::TnxRemoteTransContext(Counterpart counterpart, TnxRemoteDatabase& database)
    : RemoteTimed(std::move(counterpart), database.Session(), database.Timeout(), &database),
      is_own_(true) {}

void TnxRemoteTransContext::Open() {
  link_->AddContext(Target());
  RemoteTimed::Open();
}

void TnxRemoteTransContext::DoEnd() noexcept {
  link_->RemoveContext(Target());
  is_own_ ? TnxAbstractTransContext::DoEnd() : RemoteTimed::DoEnd();
}

ErrorCode TnxRemoteTransContext::TransactionStart(bool fail_safe, bool snapshot) {
  return Ask(message::TransactionStart{fail_safe, snapshot}, eaTransactionStart, fail_safe,
             snapshot);
}

ErrorCode TnxRemoteTransContext::TransactionStartWith(bool fail_safe, bool snapshot,
                                                      std::span<TnxAbstractCursor* const> cursors) {
  message::TransactionStartWith request{fail_safe, snapshot};
  for (TnxAbstractCursor* const cursor : cursors) {
    const auto* const remote = dynamic_cast<const InxRemoteObject*>(cursor);
    if (remote == nullptr || cursor->asoSession() != asoSession()) return kInvalidHandle;
    request.cursors.push_back(remote->RemoteID());
  }
  return Ask(request, eaTransactionStart, fail_safe, snapshot);
}

ErrorCode TnxRemoteTransContext::TransactionCommit() {
  return Ask(message::TransactionCommit{}, eaTransactionCommit);
}

// Callers ignore the answer, and a rollback that gets lost leaves the tables locked. So it is only
// sent once the server is heard.
//
// Extenders can't refuse a rollback, so their answer is ignored.
ErrorCode TnxRemoteTransContext::TransactionRollback() {
  return InSessionUntimed([&] {
    message::TransactionGetLevel level;
    if (const ErrorCode code = link_->AskUntilHeard(Target(), level); code != kSuccess) return code;
    (void)NotifyExtenders(eaTransactionRollback, /*before=*/true);
    const ErrorCode code = Send(message::TransactionRollback{});
    if (code == kSuccess) NotifyAfter(eaTransactionRollback);
    return code;
  });
}

ErrorCode TnxRemoteTransContext::TransactionCorrupted() {
  return Ask(message::TransactionCorrupted{});
}

ErrorCode TnxRemoteTransContext::TransactionGetLevel(int32_t& level) {
  message::TransactionGetLevel reply;
  const ErrorCode code = Ask(reply);
  if (code == kSuccess) level = reply.level;
  return code;
}

}  // namespace nx
