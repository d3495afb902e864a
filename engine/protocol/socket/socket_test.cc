#include "engine/protocol/socket/socket.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <future>
#include <string>
#include <thread>

#include "engine/base/error.h"
#include "engine/base/error_testing.h"
#include "engine/protocol/socket/datagrams.h"
#include "engine/protocol/socket/listener.h"
#include "engine/protocol/socket/local_sockets.h"
#include "engine/protocol/socket/silence.h"
#include "engine/protocol/socket/tcp_sockets.h"
#include "engine/protocol/socket/unplug_testing.h"

namespace nx {
namespace {

using namespace std::chrono_literals;

using enum Ipv4Address;

std::string ReceiveText(Socket& socket) {
  std::array<std::byte, 16> bytes;
  return {reinterpret_cast<const char*>(bytes.data()), socket.Receive(bytes)};
}

void SendText(Socket& socket, std::string_view text) {
  socket.Send(std::array{std::as_bytes(std::span(text))});
}

TEST(Listener, HandsOverConnectionsUntilItEnds) {
  std::promise<Socket> accepted;
  Endpoint endpoint;
  {
    int calls = 0;
    const Listener listener("test", ListenTcp({kLoopback, 0}, "listener"), "server",
                            [&](Socket socket) {
                              if (++calls == 1) throw SilentAbort();  // no thread for the first one
                              accepted.set_value(std::move(socket));
                            });
    endpoint = listener.LocalEndpoint();
    Socket refused = ConnectTcp(endpoint, 5s, "client");
    EXPECT_EQ(ReceiveText(refused), "");
    Socket client = ConnectTcp(endpoint, 5s, "client");
    Socket server = accepted.get_future().get();
    EXPECT_EQ(server.PeerEndpoint(), client.LocalEndpoint());
    SendText(client, "Ahoj");
    EXPECT_EQ(ReceiveText(server), "Ahoj");
  }
  EXPECT_EQ(CodeOf([&] { ConnectTcp(endpoint, 5s, "client"); }), ErrorCode::kOsError);
}

TEST(Silence, GrowsOnlyWhileTheOtherMachineDoesntAnswer) {
  Socket listener = ListenTcp({kLoopback, 0}, "listener");
  Socket client = ConnectTcp(listener.LocalEndpoint(), 5s, "client");
  std::optional<Socket> server = listener.Accept("server");
  Silence silence;
  EXPECT_EQ(silence.Length(client), 0U);
  Unplug(*server);
  SendText(client, "Ahoj");
  while (silence.Length(client) == 0) std::this_thread::yield();
  PlugInAgain(*server);
  while (silence.Length(client) > 0) std::this_thread::yield();

  // Nobody reads there. So the system asks after 200, 400 and 800 ms whether it may go on.
  client.SetDeadline(NowTicks() + 200);
  EXPECT_EQ(CodeOf([&] {
              for (;;) SendText(client, std::string(60000, 'x'));
            }),
            ErrorCode::kOsError);
  for (const Ticks end = NowTicks() + 1000; NowTicks() < end;)
    ASSERT_EQ(silence.Length(client), 0U);
}

TEST(Socket, ShuttingDownWakesWhoeverWaits) {
  const std::string name = "\\pipe\\test\\" + std::to_string(getpid());
  const std::string much(60000, 'x');
  for (int round = 0; round < 50; ++round) {  // some begin to wait before it, and some after it
    Socket listening = ListenPipe(name, "listener");
    Socket client = ConnectPipe(name, 5s, "client");
    Socket server = *listening.Accept("server");
    const std::jthread receives([&] { EXPECT_EQ(ReceiveText(server), ""); });
    const std::jthread watches([&] { server.WaitForHangUp(); });
    const std::jthread accepts([&] { EXPECT_FALSE(listening.Accept("server")); });
    const std::jthread sends([&] {
      EXPECT_EQ(CodeOf([&] {
                  for (;;) SendText(server, much);
                }),
                ErrorCode::kOsError);
    });
    server.Shutdown();
    listening.Shutdown();
  }
}

TEST(Socket, ADeadlineEndsTheWait) {
  Socket listening = ListenTcp({kLoopback, 0}, "listener");
  Socket client = ConnectTcp(listening.LocalEndpoint(), 5s, "client");
  client.SetDeadline(NowTicks() + 30);
  EXPECT_EQ(CodeOf([&] { ReceiveText(client); }), ErrorCode::kOsError);
}

TEST(Addresses, AreReadAsTextAndNamesMustBeKnown) {
  EXPECT_EQ(ParseAddress("10.0.0.1:9999"), Ipv4Address{0x0A000001});
  EXPECT_EQ(ToText(Endpoint{Ipv4Address{0x0A0000FE}, 16000}), "10.0.0.254:16000");
  for (const char* text : {"", "*", "10.0.0", "10.0.0.256", "10.0.0.1x", "localhost"})
    EXPECT_FALSE(ParseAddress(text)) << text;
  EXPECT_EQ(ResolveHostAddress("localhost"), kLoopback);
  EXPECT_EQ(CodeOf([] { (void)ResolveHostAddress("no-such-host.invalid"); }), ErrorCode::kOsError);
}

TEST(LocalSockets, FindEachOtherByNameWithoutRegardToCase) {
  const std::string id = std::to_string(getpid());
  const std::string start = "\\pipe\\" + id + std::string(120, 'x');
  Socket listening = ListenPipe(start + "škola", "listener");
  const Socket client = ConnectPipe(start + "ŠKOLA", 5s, "client");
  const Socket server = *listening.Accept("server");
  EXPECT_EQ(ClientOf(server).user, geteuid());
  EXPECT_EQ(ClientOf(server).groups.back(), getegid());
  EXPECT_EQ(CodeOf([&] { ListenPipe(start + "ŠKOLA", "other"); }), ErrorCode::kOsError);
  EXPECT_EQ(CodeOf([&] { ConnectPipe(start + "škole", 5s, "client"); }), ErrorCode::kOsError);
}

TEST(LocalSockets, AMailslotThatNobodyReadsHoldsNobodyUp) {
  const std::string start = "\\mailslot\\" + std::to_string(getpid());
  const std::string text = "Ahoj";
  const Bytes message = std::as_bytes(std::span(text));
  const Socket full = CreateMailslot(start + "full", "slot");
  for (int i = 0; i < 2000; ++i) WriteMailslot(start + "full", message);
  WriteMailslot(start + "absent", message);

  std::promise<std::string> received;
  const DatagramThread reader(
      "test", CreateMailslot(start, "slot"), [&](const Socket&, const Datagram& datagram) {
        const Bytes bytes = datagram.content;
        received.set_value({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
      });
  const std::vector<std::byte> too_long(421);
  WriteMailslot(start, too_long);
  WriteMailslot(start, message);
  EXPECT_EQ(received.get_future().get(), text);
}

TEST(SocketTest, GivesUpAPeerThatFallsSilent) {
  int ends[2];
  ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
  Socket waiting(ends[0], "test");
  const Socket silent(ends[1], "peer");
  LimitSilence(waiting, std::chrono::seconds(1));
  std::array<std::byte, 1> byte;
  EXPECT_EQ(CodeOf([&] { (void)waiting.Receive(byte); }), ErrorCode::kOsError);
}

}  // namespace
}  // namespace nx
