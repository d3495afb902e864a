#pragma once

#include <memory>
#include <span>

#include "engine/interface/abstract_trans_context.h"
#include "engine/protocol/client/remote_object.h"

namespace nx {

class TnxRemoteDatabase;

// A transaction context in the server.
//
// A database's own one ends there with the database. When a shared context is closed, its databases
// get new ones, whose IDs the server doesn't tell: such a context speaks as its database.
class TnxRemoteTransContext final : public RemoteTimed<TnxAbstractTransContext> {
 public:
  // One that the client has made.
  TnxRemoteTransContext(Counterpart counterpart, TnxAbstractSession& session, uint32_t timeout);
  // The database's own one. Without an ID it speaks as the database.
  TnxRemoteTransContext(Counterpart counterpart, TnxRemoteDatabase& database);

  ErrorCode TransactionStart(bool fail_safe, bool snapshot) override;
  ErrorCode TransactionStartWith(bool fail_safe, bool snapshot,
                                 std::span<TnxAbstractCursor* const> cursors) override;
  ErrorCode TransactionCommit() override;
  ErrorCode TransactionRollback() override;
  ErrorCode TransactionCorrupted() override;
  ErrorCode TransactionGetLevel(int32_t& level) override;

 private:
  void DoEnd() noexcept override;

  const bool is_own_;
};

}  // namespace nx
