/*
 * Makes objects in a server by way of an isolator, which the client shares with its callers.
 * CreateInstance and the activator both end up there: it fetches the session under its lock, then
 * sends the request without it.
 */
#include "engine/protocol/remoting/remoting_client.h"

#include "engine/protocol/remoting/remote_instance.h"

namespace nx {
namespace {

constexpr uint32_t kCreateInstance = 0x1200;

}  // namespace

class TnxRemotingClient::TnxClassActivatorIsolator final
    : public InterfacedObject<InxClassActivator> {
 public:
  explicit TnxClassActivatorIsolator(const TnxRemotingClient& client) : client_(&client) {}

  // Waits for a CreateInstance that is just using the client. Later ones find null.
  void Disconnect() {
    const std::lock_guard lock(mutex_);
    client_ = nullptr;
  }

  HResult CreateInstance(const InstanceRequest& request,
                         std::shared_ptr<InxInterface>& instance) override {
    instance = nullptr;
    std::shared_ptr<InxSessionRequests> session;
    {
      // The lock isn't held during the request, so the component may have ended in the meantime.
      const std::lock_guard lock(mutex_);
      if (client_ == nullptr) return HResult::RPC_E_DISCONNECTED;
      client_->CheckStarted();
      // The shared pointer keeps the session object alive once the lock is released.
      session = client_->SessionRequests();
    }
    return CreateRemoteInstance(session, {kCreateInstance}, request, instance);
  }

 private:
  std::mutex mutex_;  // guards client_
  const TnxRemotingClient* client_;
};

TnxRemotingClient::TnxRemotingClient()
    : isolator_(std::make_shared<TnxClassActivatorIsolator>(*this)) {}

TnxRemotingClient::~TnxRemotingClient() {
  // Comes first, so that no caller reaches the client through the isolator while it is being taken
  // down.
  isolator_->Disconnect();
  PrepareDestroy();
}

HResult TnxRemotingClient::CreateInstance(const InstanceRequest& request,
                                          std::shared_ptr<InxInterface>& instance) {
  return isolator_->CreateInstance(request, instance);
}

std::shared_ptr<InxClassActivator> TnxRemotingClient::ClassActivator() const { return isolator_; }

}  // namespace nx
