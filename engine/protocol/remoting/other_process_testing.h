#pragma once

#include <memory>
#include <vector>

#include "engine/protocol/remoting/interface_filer.h"
#include "engine/protocol/tcp/tcp_transport.h"

namespace nx {

// Another process: this test program, told to do nothing else. It ends with this object.
class OtherProcess {
 public:
  enum class Role : uint8_t {
    kServer,  // serves a sampler
    kClient,  // gets the sampler of a server, and holds it
  };
  // Waits until the process does that.
  explicit OtherProcess(Role role, uint16_t server_port = 0);
  ~OtherProcess();
  OtherProcess(const OtherProcess&) = delete;
  OtherProcess& operator=(const OtherProcess&) = delete;

  // Of a server.
  [[nodiscard]] uint16_t Port() const { return port_; }

 private:
  int process_;
  uint16_t port_ = 0;
};

// A session with a process that serves a sampler, over TCP.
class SamplerSession final : public InxSessionRequests {
 public:
  explicit SamplerSession(uint16_t port);
  ~SamplerSession() override;

  // The server's sampler, which has the interface.
  template <typename Interface>
  static std::shared_ptr<Interface> Sampler(const std::shared_ptr<SamplerSession>& session) {
    return nxQueryInterface<Interface>(GetSampler(session, Interface::kInterfaceID));
  }
  // How many objects the server's clients hold.
  static int32_t CountExits(const std::shared_ptr<SamplerSession>& session);

  ErrorCode RequestDirect(uint32_t message, Bytes request, TnxMemoryStream& reply) override;
  [[nodiscard]] TnxSessionNotifications& SessionNotifications() override { return notifications_; }
  [[nodiscard]] SessionAddress Address() const override { return {&transport_, session_}; }

 private:
  static std::shared_ptr<InxInterface> GetSampler(const std::shared_ptr<SamplerSession>& session,
                                                  const Guid& interface_id);

  TnxWinsockTransport transport_;
  TnxSessionID session_ = 0;
  TnxSessionNotifications notifications_;
};

}  // namespace nx
