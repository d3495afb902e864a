// Requests over TCP, from clients to a server in the same process. The peer makes the same exchange
// over bare sockets: a thread for each, which reads and answers.

#include <array>
#include <atomic>
#include <deque>
#include <list>
#include <string>
#include <thread>
#include <vector>

#include "bench/bench.h"
#include "engine/protocol/socket/listener.h"
#include "engine/protocol/socket/tcp_sockets.h"
#include "engine/protocol/tcp/tcp_transport.h"

namespace {

using namespace nx;
using namespace std::chrono_literals;

constexpr size_t kHeaderLength = TnxMessageHeader::kLength;
constexpr uint32_t kEmpty = 1;
constexpr uint32_t kLarge = 2;  // is answered with 1 MB

// Filled on the first call and then shared by both sides, so that filling 1,048,576 bytes is not
// part of each answer.
const std::vector<std::byte>& LargeBody() {
  static const std::vector<std::byte> body(1 << 20, std::byte{1});
  return body;
}

class Commands final : public TnxBaseCommandHandler {
 public:
  // Called here because last_session_ and the overrides of this class are gone by the time the
  // base destructor runs.
  ~Commands() override { PrepareDestroy(); }
  [[nodiscard]] std::string_view ClassName() const override { return "Commands"; }
  [[nodiscard]] Guid GetServerGuid() const override { return {}; }
  [[nodiscard]] std::string GetServerName() const override { return "bench"; }

  ErrorCode bchAddSession(TnxBaseTransport& /*transport*/, const Login& /*login*/,
                          TnxSessionID& session, int32_t& server_version) override {
    // Atomic, so that two logins at once get different ids. The first is 1, which leaves 0 for a
    // client without a session.
    session = ++last_session_;
    server_version = nxEngineVersion;
    return ErrorCode::kSuccess;
  }
  std::optional<Answer> ProcessMessage(const TnxDataMessage& message) override {
    Answer answer{message.msg_id};
    if (message.msg_id == kLarge) answer.SetBody(LargeBody());
    return answer;
  }

 private:
  std::atomic<TnxSessionID> last_session_ = 0;
};

class Engine {
 public:
  explicit Engine(int clients) {
    server_.SetMode(TnxTransportMode::nxtmListen);
    server_.SetCommandHandler(&commands_);
    server_.SetListenAddresses({"127.0.0.1"});
    // Port 0 lets the system pick a free one, which is known only after Open; the clients ask for
    // it below.
    server_.SetPort(0);
    server_.Open();
    for (int i = 0; i < clients; ++i) {
      // A deque leaves its elements where they are as it grows at the end, so the transports never
      // have to move.
      Client& client = clients_.emplace_back();
      client.transport.SetServerNameRuntime("127.0.0.1");
      client.transport.SetPort(server_.Port());
      client.transport.SetHeartbeatInterval(0);
      client.transport.Open();
      int32_t version = 0;
      nxCheckErrorCode(client.transport.SessionOpen(0, {}, client.session, version));
    }
  }

  void Ask(size_t client, uint32_t message) {
    Client& asking = clients_[client];
    nxCheckErrorCode(
        asking.transport.PostRequest({.session = asking.session, .msg_id = message}).code);
  }

 private:
  struct Client {
    TnxWinsockTransport transport;
    TnxSessionID session = 0;
  };
  // Destroyed from the bottom up: the clients, then the server, then the handler that the server
  // was given.
  Commands commands_;
  TnxWinsockTransport server_;
  std::deque<Client> clients_;
};

class BareSockets {
 public:
  explicit BareSockets(int clients)
      : listener_("bare", ListenTcp({Ipv4Address::kLoopback, 0}, "bare"), "bare",
                  [this](Socket socket) { Serve(std::move(socket)); }) {
    for (int i = 0; i < clients; ++i)
      clients_.push_back(ConnectTcp(listener_.LocalEndpoint(), 5s, "bare"));
  }
  ~BareSockets() {
    // Ends the receiving loops in Serve, so that the jthreads in threads_ can be joined.
    for (Socket& client : clients_) client.Shutdown();
  }

  void Ask(size_t client, uint32_t message) {
    std::array<std::byte, kHeaderLength> request{std::byte(message)};
    clients_[client].Send(std::array{Bytes(request)});
    // One buffer for each asking thread, large enough for either answer and allocated only once.
    thread_local std::vector<std::byte> reply(kHeaderLength + LargeBody().size());
    const size_t length = message == kLarge ? reply.size() : kHeaderLength;
    // An answer may arrive in pieces: after 65,536 bytes of a large one, the next Receive writes
    // behind them.
    for (size_t received = 0; received < length;)
      received += clients_[client].Receive(MutableBytes(reply).first(length).subspan(received));
  }

 private:
  void Serve(Socket accepted) {
    // The thread owns the socket and serves it until Receive returns 0, which happens once the
    // client has shut down.
    threads_.emplace_back([socket = std::move(accepted)]() mutable {
      std::array<std::byte, kHeaderLength> header;
      while (socket.Receive(header) > 0) {
        const Bytes body = header[0] == std::byte{kLarge} ? Bytes(LargeBody()) : Bytes();
        socket.Send(std::array{Bytes(header), body});
      }
    });
  }

  // Declared before the listener, whose callback adds to it, and so still there while the listener
  // is destroyed.
  std::list<std::jthread> threads_;
  Listener listener_;
  std::vector<Socket> clients_;
};

// Each client asks so many times, all at once.
template <typename Wire>
void AskAtOnce(Wire& wire, size_t clients, int times) {
  // Their destructors join, so the function returns only after the last answer, and the measured
  // time covers all clients.
  std::vector<std::jthread> threads;
  for (size_t client = 0; client < clients; ++client)
    threads.emplace_back([&, client] {
      for (int i = 0; i < times; ++i) wire.Ask(client, kEmpty);
    });
}

}  // namespace

void protocol_bench(Bench& bench) {
  if (!bench.WantsSomeOf("protocol.")) return;
  constexpr size_t kClients = 200;
  constexpr int kTimes = 50;
  Engine engine(kClients);
  BareSockets bare(kClients);
  const auto repeat = [](auto& wire, uint32_t message, int times) {
    return [&wire, message, times] {
      for (int i = 0; i < times; ++i) wire.Ask(0, message);
    };
  };
  bench.Compare("protocol.empty", 2000, repeat(engine, kEmpty, 2000), repeat(bare, kEmpty, 2000));
  // 10,000 requests in all, 50 from each of 200 threads; starting the threads counts on both
  // sides.
  bench.Compare(
      "protocol.empty.200", kClients * kTimes, [&] { AskAtOnce(engine, kClients, kTimes); },
      [&] { AskAtOnce(bare, kClients, kTimes); });
  bench.Compare("protocol.bulk", 100, repeat(engine, kLarge, 100), repeat(bare, kLarge, 100));
}
