/*
 * Runs clients and a server in one process over real pipes. The fixture prepares a listening
 * server but leaves opening it to each test, so that a test can first set a descriptor or turn on
 * the answers to broadcasts. Clients use the same port and pick the server by name. The tests
 * cover exchanges, large and interrupted requests, names, access, statistics and discovery.
 */
#include "engine/protocol/pipe/pipe_transport.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <future>
#include <list>
#include <stop_token>

#include "engine/base/error_testing.h"
#include "engine/protocol/pool/test_server_testing.h"
#include "engine/protocol/socket/local_sockets.h"
#include "engine/protocol/transport/discovery_testing.h"
#include "engine/protocol/transport/login_key_testing.h"

namespace nx {
namespace {

using enum TnxTransportMode;
using namespace std::chrono_literals;

class PipeTransport : public testing::Test {
 protected:
  PipeTransport() { Prepare(server, handler); }

  static void Prepare(TnxNamedPipeTransport& transport, TestHandler& commands) {
    transport.SetMode(nxtmListen);
    transport.SetCommandHandler(&commands);
    transport.SetPort(OwnPort());
  }
  // Gives the client the fixture's port, so that the name alone decides whether it finds the
  // server.
  static void Open(TnxNamedPipeTransport& client, std::string_view server_name) {
    client.SetPort(OwnPort());
    client.SetServerNameRuntime(server_name);
    client.Open();
  }
  static TnxSessionID LogIn(TnxNamedPipeTransport& client) {
    TnxSessionID session = 0;
    int32_t version = 0;
    nxCheckErrorCode(client.SessionOpen(0, {.password = "secret"}, session, version));
    return session;
  }
  // Gives "missing" for an unknown caption, so a comparison fails with a readable text.
  [[nodiscard]] std::string Statistic(std::string_view caption) const {
    TnxComponent::Statistics statistics;
    server.GetStatsValues(statistics);
    const auto found =
        std::ranges::find(statistics, caption, [](const auto& s) { return s.first; });
    return found == statistics.end() ? "missing" : found->second;
  }

  // Declared before server, which holds a pointer to it, and so destroyed after it.
  TestHandler handler;
  TnxNamedPipeTransport server;
};

TEST_F(PipeTransport, AnswersGoodAndBadExchanges) {
  server.Open();
  PlayExchanges(handler, [] {
    // Spelled out instead of taken from the transport, so a change to the format of pipe names
    // shows up here.
    const std::string name = fmt::format("\\pipe\\VuzovIZ\\1.0\\{}\\test", OwnPort());
    return std::make_unique<MessageChannel>(ConnectPipe(name, 5s, "test"), Framing::kParts);
  });
}

TEST_F(PipeTransport, CarriesMessagesOfSeveralParts) {
  server.Open();
  TnxNamedPipeTransport client;
  Open(client, "test");
  const TnxSessionID session = LogIn(client);
  // A million bytes, meant to need more than one part; the echo has to bring all of them back.
  const std::vector<std::byte> large(1'000'000, std::byte{7});
  TnxMemoryStream answer;
  EXPECT_EQ(TakeAnswer(client.PostRequest(
                           {.session = session, .msg_id = TestHandler::kEcho, .body = large}),
                       TestHandler::kEcho, answer),
            ErrorCode::kSuccess);
  EXPECT_TRUE(std::ranges::equal(answer.Memory(), large));
}

TEST_F(PipeTransport, ARequestEndsWithItsConnection) {
  server.Open();
  TnxNamedPipeTransport client;
  Open(client, "test");
  const TnxSessionID session = LogIn(client);
  std::stop_source stop;
  // The future is declared last and so destroyed first, and its destructor waits for the task,
  // which uses client, session and stop by reference.
  const auto waits = std::async(std::launch::async, [&] {
    return client.PostRequest(
        {.session = session, .msg_id = TestHandler::kWait, .stop = stop.get_token()});
  });
  // The stop must come when the handler is already waiting, or the test would not show that a
  // running request ends.
  handler.AwaitWaiting(1);
  stop.request_stop();
  // Returns when the handler has left the request on the server's side too.
  handler.AwaitWaiting(0);
}

TEST_F(PipeTransport, ConnectsToNamesOfThisMachine) {
  server.Open();
  std::string host = GetComputerName();
  std::ranges::transform(host, host.begin(), [](char c) { return AsciiUpper(c); });
  // The three names try a host in capitals, the dot for this machine with a server name in
  // capitals, and blanks around the name.
  for (const std::string& name : {"test@" + host, std::string("TEST@."), std::string(" test ")}) {
    TnxNamedPipeTransport client;
    EXPECT_NO_THROW(Open(client, name)) << name;
  }
  // The first is turned away because of its host, the second because no pipe has that name; the
  // caller sees the same error.
  for (const char* name : {"test@elsewhere", "other"}) {
    TnxNamedPipeTransport client;
    EXPECT_EQ(CodeOf([&] { Open(client, name); }), ErrorCode::kServerNotFound) << name;
  }
}

TEST_F(PipeTransport, LetsInWhomTheSecurityDescriptorNames) {
  // CO is the user the server runs as, and so also the client's user, as both are in this process.
  // The denial stands first, so the entry for everybody can't help.
  server.SetSecurityDescriptor("D:(D;;GA;;;CO)(A;;GA;;;WD)");
  server.Open();
  TnxNamedPipeTransport client;
  EXPECT_EQ(CodeOf([&] { Open(client, "test"); }), ErrorCode::kServerNotFound);
  // Even a valid descriptor is refused while the server is open.
  EXPECT_THROW(server.SetSecurityDescriptor(""), EnxStateComponentException);
  server.Close();
  // The setter takes the text as it is; Open fails when Bind reads it.
  server.SetSecurityDescriptor("nonsense");
  EXPECT_EQ(CodeOf([&] { server.Open(); }), ErrorCode::kOsError);
}

TEST_F(PipeTransport, CountsOneMoreInstanceThanThereWereClients) {
  server.Open();
  // Nobody has connected yet, so the one instance is the one waiting for a client.
  EXPECT_EQ(Statistic("Idle NamedPipes"), "1");
  std::list<TnxNamedPipeTransport> clients(3);
  for (TnxNamedPipeTransport& client : clients) {
    client.SetHeartbeatInterval(0);
    Open(client, "test");
  }
  // Three clients make 3 + 1 = 4 instances, of which 3 are in use.
  EXPECT_EQ(Statistic("Idle NamedPipes"), "1");
  EXPECT_EQ(Statistic("Total NamedPipes"), "4");
  // The server's connections end a little later than the clients, so the idle count has to be
  // polled until it reaches 4.
  clients.clear();
  while (Statistic("Idle NamedPipes") != "4") std::this_thread::yield();  // soon
  // The total follows the most clients there were at once and doesn't fall when they leave.
  EXPECT_EQ(Statistic("Total NamedPipes"), "4");
}

TEST_F(PipeTransport, IsFoundByClientsWithoutAServerName) {
  server.SetRespondToBroadcasts(true);
  server.Open();
  TnxNamedPipeTransport client;
  client.SetTimeout(200);
  Open(client, "");
  // The discovery has filled in the name, with the host that the listener adds to its answer.
  EXPECT_EQ(client.ServerName(), "test@" + GetComputerName());

  TestHandler others;
  TnxNamedPipeTransport second;
  Prepare(second, others);
  // With a name of its own the second server gets its pipe. The mailslot's name depends on the
  // port alone, so that is where the two collide.
  second.SetServerNameRuntime("second");
  second.SetRespondToBroadcasts(true);  // the mailslot is taken
  EXPECT_EQ(CodeOf([&] { second.Open(); }), ErrorCode::kOsError);
  // The failure came after the pipe was bound, and must still leave the transport closed.
  EXPECT_FALSE(second.Active());
}

}  // namespace
}  // namespace nx
