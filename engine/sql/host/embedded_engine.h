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

}  // namespace nx
