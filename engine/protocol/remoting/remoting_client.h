#pragma once

#include <memory>
#include <mutex>

#include "engine/base/service/class_factories.h"
#include "engine/protocol/transport/plugin_engine.h"

namespace nx {

// Makes objects of a server's classes, which belong to none of its sessions, databases or cursors.
// A server must know the message for that; those of this system don't, and answer kUnknownMessage.
class TnxRemotingClient final : public TnxBasePluginEngine {
 public:
  TnxRemotingClient();
  ~TnxRemotingClient() override;
  [[nodiscard]] std::string_view ClassName() const override { return "TnxRemotingClient"; }

  // Throws while the component isn't started. Every other failure is a status.
  HResult CreateInstance(const InstanceRequest& request, std::shared_ptr<InxInterface>& instance);
  // Makes instances like CreateInstance, for callers who may outlive the component. Answers
  // RPC_E_DISCONNECTED once the component has ended.
  [[nodiscard]] std::shared_ptr<InxClassActivator> ClassActivator() const;

 protected:
  [[nodiscard]] bool PluginAvailable() const override { return true; }

 private:
  class TnxClassActivatorIsolator;

  const std::shared_ptr<TnxClassActivatorIsolator> isolator_;
};

}  // namespace nx
