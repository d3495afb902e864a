#pragma once

#include <memory>
#include <optional>
#include <string_view>

#include "engine/interface/server_object.h"
#include "engine/protocol/remoting/interface_filer.h"

namespace nx {

// Where in the server an object is to be made: at one of the engine's objects, along a path from
// there, or by the server itself.
struct RemoteInstanceTarget {
  uint32_t message;
  std::optional<uint32_t> object_id{};  // none for the session
  std::optional<std::string_view> path{};
};

// The message that asks for an object at one of a kind: 0x161 for a session, 0x261 for a database.
uint32_t CreateInstanceMessage(ObjectKind kind);

// Makes an object in the server's process, and what stands for it here. Every failure is a status,
// also one of the connection: nxErrorCodeOf tells its code. The server never hears of an outer
// object, which only the proxy becomes a part of.
//
//   request  object, proxies that serve the class here, path, class, interface, this process
//   reply    the server's process, exit, stub, routing path, what the stub says of itself
HResult CreateRemoteInstance(const std::shared_ptr<InxSessionRequests>& session,
                             const RemoteInstanceTarget& target, const InstanceRequest& request,
                             std::shared_ptr<InxInterface>& instance);

}  // namespace nx
