#pragma once

#include <memory>

#include "engine/protocol/remoting/routing_path.h"

namespace nx {

// Through which processes the call has come that a thread makes or serves. So whoever is called can
// tell that a call comes back to a process that it has passed before.
//
// Belongs to the thread that made it, and lives as long as somebody holds it.
class TnxCallContext {
 public:
  static constexpr Guid kInterfaceID = nxGuid("{4BD403B6-C79E-47A3-BAAF-7DF5577E773C}");

  // The thread's newest living one. Without one it begins a chain.
  static std::shared_ptr<TnxCallContext> Current();
  // Of the call that the request belongs to, with this process as the last hop. Throws
  // EnxStatusError where the request doesn't begin with a context that this version knows.
  static std::shared_ptr<TnxCallContext> ReadFrom(TnxReader& reader);

  explicit TnxCallContext(TnxRoutingPath path);

  [[nodiscard]] const TnxRoutingPath& RoutingPath() const { return path_; }
  // The other path leads up to this one, or is the same.
  [[nodiscard]] bool DescendsFrom(const TnxRoutingPath& other) const;

  //   {4BD403B6-…}, version 1, routing path
  void WriteTo(TnxWriter& writer) const;

 private:
  static std::shared_ptr<TnxCallContext> Enter(TnxRoutingPath path);

  TnxRoutingPath path_;
};

}  // namespace nx
