#pragma once

#include <memory>
#include <span>

#include "engine/interface/abstract_trans_context.h"
#include "engine/protocol/client/remote_object.h"

namespace nx {

class TnxRemoteDatabase;

// A transaction context in the server.
//
// The server ends a database's own context together with the database. When a shared context is
// closed, the server gives each of its databases a new one without telling its ID. Requests to such
// a context name the database instead.
class TnxRemoteTransContext final : public RemoteTimed<TnxAbstractTransContext> {
 public:
  // A context that the client has created.
  TnxRemoteTransContext(Counterpart counterpart, TnxAbstractSession& session, uint32_t timeout);
  // The own context of a database. Without an ID, its requests name the database.
  TnxRemoteTransContext(Counterpart counterpart, TnxRemoteDatabase& database);

  ErrorCode TransactionStart(bool fail_safe, bool snapshot) override;
  ErrorCode TransactionStartWith(bool fail_safe, bool snapshot,
                                 std::span<TnxAbstractCursor* const> cursors) override;
  ErrorCode TransactionCommit() override;
  ErrorCode TransactionRollback() override;
  ErrorCode TransactionCorrupted() override;
  ErrorCode TransactionGetLevel(int32_t& level) override;

 private:
  void Open() override;
  void DoEnd() noexcept override;

  const bool is_own_;
};

}  // namespace nx
