#pragma once

#include <memory>

#include "engine/protocol/remoting/routing_path.h"

namespace nx {

// The list of processes through which a remote call has come. With it, an object can tell that a
// call returns to a process that it has already passed through.
//
// Belongs to the thread that made it, and lives as long as somebody holds it.
class TnxCallContext {
 public:
  static constexpr Guid kInterfaceID = nxGuid("{4BD403B6-C79E-47A3-BAAF-7DF5577E773C}");

  // The thread's newest context that still exists. If there is none, makes one that begins a new
  // list.
  static std::shared_ptr<TnxCallContext> Current();
  // Reads the context of the call to which the request belongs, and adds this process to its path.
  // Throws EnxStatusError if the request doesn't begin with a context of a known version.
  static std::shared_ptr<TnxCallContext> ReadFrom(TnxReader& reader);

  explicit TnxCallContext(TnxRoutingPath path);

  [[nodiscard]] const TnxRoutingPath& RoutingPath() const { return path_; }
  // True if this path begins with the other one, or equals it.
  [[nodiscard]] bool DescendsFrom(const TnxRoutingPath& other) const;

  //   {4BD403B6-…}, version 1, routing path
  void WriteTo(TnxWriter& writer) const;

 private:
  static std::shared_ptr<TnxCallContext> Enter(TnxRoutingPath path);

  TnxRoutingPath path_;
};

}  // namespace nx
