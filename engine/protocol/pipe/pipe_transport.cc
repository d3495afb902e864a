/*
 * Connects clients to a server through a pipe named after the port and the server, and serves
 * those who connect. Bind reads the security descriptor and creates the pipe, Listen starts
 * accepting, and AcceptSocket asks the access list before it makes a connection. Server
 * connections count themselves in the transport, which the statistics turn into numbers of pipe
 * instances. Each holds a reference to the transport and so must not outlive it.
 */
#include "engine/protocol/pipe/pipe_transport.h"

#include <fmt/format.h>

#include <algorithm>
#include <cerrno>
#include <utility>

#include "engine/base/error.h"
#include "engine/base/text.h"
#include "engine/base/value/value_text.h"
#include "engine/protocol/socket/local_sockets.h"

namespace nx {
namespace {

constexpr const char* kClientConnection = "TnxNamedPipeClientConnection";
constexpr const char* kServerConnection = "TnxNamedPipeServerConnection";

std::string PipeName(uint16_t port, std::string_view server) {
  return fmt::format("\\pipe\\VuzovIZ\\1.0\\{}\\{}", port, server);
}

// An empty host is the case of a server name without "@".
bool IsThisMachine(std::string_view host) {
  return host.empty() || host == "." || EqualIgnoringAsciiCase(host, "localhost") ||
         EqualIgnoringAsciiCase(host, GetComputerName());
}

}  // namespace

// The server's end of a pipe. Counts as a client while it exists.
class TnxNamedPipeTransport::ServerConnection final : public TnxBaseConnection {
 public:
  ServerConnection(TnxNamedPipeTransport& transport, Socket socket)
      : TnxBaseConnection(std::move(socket), Framing::kParts, GetComputerName()),
        transport_(transport) {
    const size_t clients = ++transport_.clients_;
    size_t most = transport_.most_clients_;
    // A failed exchange reloads most. If 5 clients are counted and another thread has meanwhile
    // stored 6, the loop ends without lowering it.
    while (clients > most && !transport_.most_clients_.compare_exchange_weak(most, clients)) {
    }
  }
  ~ServerConnection() { --transport_.clients_; }
  ServerConnection(const ServerConnection&) = delete;
  ServerConnection& operator=(const ServerConnection&) = delete;

 private:
  TnxNamedPipeTransport& transport_;
};

void TnxNamedPipeTransport::SetSecurityDescriptor(std::string_view descriptor) {
  // Throws while the transport is active. The text itself is not examined until Bind, so a
  // malformed one makes Open fail, not this call.
  CheckInactive();
  security_descriptor_ = descriptor;
}

std::vector<std::string> TnxNamedPipeTransport::GetLocalAddresses() const {
  return {GetComputerName()};
}

void TnxNamedPipeTransport::GetStatsValues(Statistics& statistics) const {
  TnxBasePooledTransport::GetStatsValues(statistics);
  const bool listens = Mode() == TnxTransportMode::nxtmListen && Active();
  // After three clients at once there are 4 instances: 1 is idle while they stay, and all 4 once
  // they have left.
  const size_t instances = listens ? most_clients_ + 1 : 0;
  // The counters are read separately, and connections can exist when instances is 0; the minimum
  // keeps the unsigned difference from wrapping.
  const size_t idle = instances - std::min<size_t>(clients_, instances);
  const auto total =
      std::ranges::find(statistics, "Total NamedPipes", &Statistics::value_type::first);
  if (total != statistics.end()) total->second = nxFormatThousands(static_cast<int64_t>(instances));
  // Needs at least two entries from the base class. It comes after the use of total because
  // inserting may invalidate that iterator.
  statistics.emplace(statistics.begin() + 2, "Idle NamedPipes",
                     nxFormatThousands(static_cast<int64_t>(idle)));
}

// "name@host", or the name alone for a server of this machine.
std::shared_ptr<TnxBaseConnection> TnxNamedPipeTransport::OpenConnection(
    std::chrono::milliseconds timeout) {
  // Owns the characters that text and host point into.
  const std::string server = ServerName();
  const std::string_view text = Trim(server);
  const size_t at = text.find('@');
  const std::string_view host = at == text.npos ? "" : text.substr(at + 1);
  // Pipes don't leave the machine, so a foreign host fails at once without an attempt to connect.
  if (!IsThisMachine(host)) nxRaiseLastOSError(EHOSTUNREACH, kClientConnection);
  return std::make_shared<TnxBaseConnection>(
      ConnectPipe(PipeName(Port(), text.substr(0, at)), timeout, kClientConnection),
      Framing::kParts, GetComputerName());
}

uint16_t TnxNamedPipeTransport::Bind() {
  // Comes first, so that a bad descriptor throws before a pipe exists. AcceptSocket relies on
  // access_ being set.
  access_.emplace(security_descriptor_);
  bound_.emplace(ListenPipe(PipeName(Port(), ServerName()), kServerConnection));
  return Port();
}

void TnxNamedPipeTransport::Listen() {
  // Reset before the listener exists, since connections raise it as soon as they are accepted.
  most_clients_ = 0;
  listener_.emplace("TnxListen", std::move(*bound_), kServerConnection,
                    [this](Socket accepted) { AcceptSocket(std::move(accepted)); });
  bound_.reset();
  // Started last, so a client that gets an answer finds a pipe that is already being listened to.
  if (RespondToBroadcasts())
    responder_.emplace("TnxResponder", Port(),
                       TnxBroadcastReply{ServerName(), GetServerGuid(), nxEngineVersion});
}

// Undoes Bind and Listen in reverse, so that no more clients are invited once the listener goes.
// Resetting an empty optional does nothing, which makes this fit for a start that got only part of
// the way.
void TnxNamedPipeTransport::StopListening() noexcept {
  responder_.reset();
  listener_.reset();
  bound_.reset();
}

void TnxNamedPipeTransport::AcceptSocket(Socket socket) {
  // A refused client gets no message; its socket just goes out of scope here.
  if (access_->Allows(ClientOf(socket)))
    Serve(std::make_shared<ServerConnection>(*this, std::move(socket)));
}

std::unique_ptr<InxActiveBroadcast> TnxNamedPipeTransport::StartBroadcast(
    InxBroadcastReplyHandler& handler, uint32_t interval) {
  return std::make_unique<TnxNamedPipeActiveBroadcast>("TnxBroadcast", Port(), handler,
                                                       std::chrono::milliseconds(interval));
}

}  // namespace nx
