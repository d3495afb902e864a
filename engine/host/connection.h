#pragma once

#include <memory>
#include <string_view>

#include "engine/interface/abstract_database.h"
#include "engine/interface/abstract_session.h"
#include "engine/interface/base_server_engine.h"

namespace nx {

// A session with one database. Used by one thread at a time.
class Connection {
 public:
  // A time-out of 0 would never wait for a lock.
  static constexpr uint32_t kTimeout = 24 * 60 * 60 * 1000;

  // Whether `database` is a folder's path or an alias of the server. A path that begins with "#"
  // names a database in memory.
  static constexpr std::string_view kFolder = "Path";
  static constexpr std::string_view kAlias = "Name";

  Connection(TnxBaseServerEngine& engine, std::string_view database, uint32_t timeout = kTimeout,
             std::string_view named_by = kFolder);

  [[nodiscard]] TnxAbstractSession& Session() const { return *session_; }
  [[nodiscard]] TnxAbstractDatabase& Database() const { return *database_; }
  // Any thread: calls off the statement that runs, or the next one.
  void Cancel() const { session_->Failed(/*permanent=*/false); }

 private:
  Owned<TnxAbstractSession> session_;
  std::shared_ptr<TnxAbstractDatabase> database_;
};

}  // namespace nx
