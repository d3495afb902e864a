#pragma once

#include <memory>
#include <string_view>

#include "engine/interface/abstract_database.h"
#include "engine/server/session/server_engine.h"
#include "engine/sql/sql_engine.h"

namespace nx {

// A server engine with SQL in this process, as a program should run it: every commit is on the
// disk when it is reported. Stops when it ends; its connections end before it.
class EmbeddedEngine {
 public:
  // `configure` may change the settings of both before they start.
  explicit EmbeddedEngine(FunctionRef<void(TnxServerEngine&, TnxSqlEngine&)> configure =
                              [](auto&, auto&) {});

  [[nodiscard]] TnxServerEngine& Server() { return server_; }

 private:
  TnxSqlEngine sql_;
  TnxServerEngine server_;
};

// A session with one database, on a folder that exists. Used by one thread at a time.
class Connection {
 public:
  // A time-out of 0 would never wait for a lock.
  static constexpr uint32_t kTimeout = 24 * 60 * 60 * 1000;

  Connection(TnxBaseServerEngine& engine, std::string_view folder, uint32_t timeout = kTimeout);

  [[nodiscard]] TnxAbstractSession& Session() const { return *session_; }
  [[nodiscard]] TnxAbstractDatabase& Database() const { return *database_; }
  // Any thread: calls off the statement that runs, or the next one.
  void Cancel() const { session_->Failed(false); }

 private:
  Owned<TnxAbstractSession> session_;
  std::shared_ptr<TnxAbstractDatabase> database_;
};

}  // namespace nx
