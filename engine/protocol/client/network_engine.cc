/*
 * Connects the client's engine to a server over TCP, and opens sessions that survive one lost
 * connection. SessionOpenEx tries the current transport and, if that has lost its connection, a
 * new one from Replace. The mutex guards only which transport is current, not the slow work of
 * connecting.
 */
#include "engine/protocol/client/network_engine.h"

#include <fmt/format.h>

#include <charconv>

#include "engine/protocol/client/register_classes.h"

namespace nx {
namespace {

std::shared_ptr<TnxWinsockTransport> TransportTo(std::string_view server, uint16_t port) {
  auto transport = std::make_shared<TnxWinsockTransport>();
  transport->SetName(server);  // shown in messages
  transport->SetPort(port);
  transport->SetServerNameRuntime(server);
  return transport;
}

std::shared_ptr<TnxWinsockTransport> TransportTo(std::string_view server) {
  // "db:12005" gives the name "db" and port 12005, and "db" alone gets port 22000.
  const size_t colon = server.rfind(':');
  if (colon == std::string_view::npos) return TransportTo(server, 22000);
  const std::string_view digits = server.substr(colon + 1);
  uint16_t port = 0;
  const auto [end, error] = std::from_chars(digits.begin(), digits.end(), port);
  // Parsing stops at the first character that is no digit, so the end is checked too: "12x" is
  // refused, as are an empty port and 70000, which doesn't fit 16 bits.
  if (error != std::errc() || end != digits.end())
    throw EnxBaseException(ErrorCode::kInvalidParameter, fmt::format("\"{}\" is no port", digits));
  return TransportTo(server.substr(0, colon), port);
}

}  // namespace

NetworkEngine::NetworkEngine(std::string_view server, uint8_t calls_at_once)
    : first_(TransportTo(server)) {
  RegisterClientClasses();
  first_->SetCallbackThreadCount(calls_at_once);
  // The engine gets a bare pointer here; `first_` keeps the transport alive.
  engine_.SetTransport(first_.get());
  engine_.Open();
}

ErrorCode NetworkEngine::Engine::SessionOpenEx(std::shared_ptr<TnxAbstractSession>& session,
                                               const Login& login) {
  TcpTransport transport;
  {
    const std::lock_guard lock(mutex_);
    // The copy keeps the transport alive while this thread uses it, even if another thread
    // replaces it meanwhile.
    transport = current_;
  }
  const ErrorCode code = OpenSession(transport, session, login);
  if (code != ErrorCode::kCommunicationLost) return code;
  try {
    // Tried once more only. If that throws, the caller gets the code of the first loss with the
    // message of the second attempt.
    return OpenSession(Replace(transport), session, login);
  } catch (const EnxBaseException& error) {
    return nxSetMessage(code, error.ErrorString());
  }
}

// Holds no lock while it connects. So threads that reconnect at the same time don't wait for each
// other, and those that come second drop their transport.
auto NetworkEngine::Engine::Replace(const TcpTransport& lost) -> TcpTransport {
  // Connects to the name that was set for messages, so that must remain the server's plain name.
  TcpTransport next = TransportTo(lost->Name(), lost->Port());
  next->SetCallbackThreadCount(lost->CallbackThreadCount());
  next->Open();
  const std::lock_guard lock(mutex_);
  // If two threads lose T1 and the first installs T2, the second finds T2 here, returns it and
  // drops its own T3. The lock is declared after `next` and so is released before T3 is destroyed.
  if (current_ == lost) current_ = std::move(next);
  return current_;
}

}  // namespace nx
