#pragma once

#include <memory>
#include <optional>
#include <utility>

#include "engine/protocol/pool/connection.h"

namespace nx {

// Who hands out connections for single exchanges.
class ConnectionOwner {
 public:
  // The connection is free again, or was shut down.
  virtual void GiveBack(const std::shared_ptr<TnxBaseConnection>& connection) noexcept = 0;

 protected:
  ~ConnectionOwner() = default;
};

// Gives a connection to one exchange of messages alone. If the exchange ends before its reply has
// come, the connection is shut down: the next exchange would take the late reply for its own. A
// deadline of the channel ends with the exchange.
class Lease {
 public:
  Lease(ConnectionOwner& owner, std::shared_ptr<TnxBaseConnection> connection)
      : owner_(&owner), connection_(std::move(connection)) {}
  Lease(Lease&&) = default;
  Lease& operator=(Lease&&) = delete;
  ~Lease() {
    if (connection_ == nullptr) return;
    if (!finished_) connection_->channel.Shutdown();
    connection_->channel.Release();
    connection_->channel.SetDeadline(std::nullopt);
    owner_->GiveBack(connection_);
  }

  [[nodiscard]] const std::shared_ptr<TnxBaseConnection>& Connection() const { return connection_; }
  TnxBaseConnection& operator*() const { return *connection_; }
  TnxBaseConnection* operator->() const { return connection_.get(); }

  // The exchange is complete, so the connection can be used again.
  void Finish() { finished_ = true; }

 private:
  ConnectionOwner* owner_;
  std::shared_ptr<TnxBaseConnection> connection_;
  bool finished_ = false;
};

}  // namespace nx
