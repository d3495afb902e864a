#include "engine/protocol/pool/registrations.h"

#include <gmock/gmock.h>
#include <sys/socket.h>

#include "engine/protocol/pool/test_server_testing.h"
#include "engine/protocol/tcp/tcp_transport.h"

namespace nx {
namespace {

class RegistrationsTest : public testing::Test {
 protected:
  RegistrationsTest() { transport.SetCommandHandler(&handler); }
  // As a stop does: clients and their connections hold each other.
  ~RegistrationsTest() override {
    registrations.CloseAll();
    for (const Registrations::Connection& connection : connections_)
      registrations.Remove(connection);
  }

  Registrations::Connection Connection() {
    int ends[2];
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
    peers_.emplace_back(ends[1], "peer");
    return connections_.emplace_back(
        std::make_shared<TnxBaseConnection>(Socket(ends[0], "test"), Framing::kStream, ""));
  }
  // Of a client that sends a heartbeat each second.
  Registrations::Connection Admitted(size_t most = 100) {
    Registrations::Connection connection = Connection();
    EXPECT_TRUE(registrations.Admit(connection, most));
    return connection;
  }
  Registrations::Session LogIn(const Registrations::Client& client) {
    TnxSessionID session = 0;
    int32_t version = 0;
    EXPECT_EQ(transport.btAddSession({.password = "secret"}, session, version),
              ErrorCode::kSuccess);
    return registrations.AddSession(client, session, version);
  }
  // Ends the last connection at the client's side.
  void HangUp() { peers_.pop_back(); }
  // What the watchdog does so many milliseconds from now.
  void Later(Ticks milliseconds) { registrations.CloseDead(NowTicks() + milliseconds, 5000); }

  TestHandler handler;
  TnxWinsockTransport transport;
  Registrations registrations{transport};

 private:
  std::vector<Socket> peers_;
  std::vector<Registrations::Connection> connections_;
};

TEST_F(RegistrationsTest, ClosesClientsThatAreSilent) {
  const auto client = registrations.Connect(Admitted(), 1000, 2);
  const auto quiet = registrations.Connect(Admitted(), 0, 2);  // sends no heartbeats
  LogIn(client);
  LogIn(quiet);
  Later(1500);
  EXPECT_EQ(registrations.ClientCount(), 2U);
  {
    const TnxBaseRemoteTransport::Working post(*client);
    Later(2500);
    EXPECT_EQ(registrations.ClientCount(), 2U);
  }
  // A heartbeat that had come in time was read late.
  Later(2500);
  for (const Ticks before = NowTicks(); NowTicks() == before;) continue;
  client->Touch();
  Later(2500);
  EXPECT_EQ(registrations.ClientCount(), 2U);
  Later(2500);
  EXPECT_EQ(registrations.ClientCount(), 1U);
  EXPECT_EQ(handler.Sessions(), 1U);
  Later(1'000'000);
  EXPECT_EQ(registrations.Find(quiet->ID()), quiet);
  EXPECT_EQ(LogIn(client), nullptr);
  EXPECT_EQ(handler.Sessions(), 1U);
}

TEST_F(RegistrationsTest, KeepsSessionsOfALostClientForAWhile) {
  const auto connection = Admitted();
  const auto client = registrations.Connect(connection, 0, 2);
  LogIn(client);
  registrations.Remove(connection);
  Later(4000);
  EXPECT_EQ(handler.Sessions(), 1U);

  const auto again = Admitted();
  EXPECT_EQ(registrations.Attach(again, client->ID(), client->ConnectMarker() + 1), nullptr);
  EXPECT_EQ(registrations.Attach(again, client->ID(), client->ConnectMarker()), client);
  Later(1'000'000);
  EXPECT_EQ(handler.Sessions(), 1U);

  registrations.Remove(again);
  Later(6000);
  EXPECT_EQ(handler.Sessions(), 0U);
  EXPECT_EQ(registrations.Attach(Admitted(), client->ID(), client->ConnectMarker()), nullptr);

  // Without a session nothing is kept.
  const auto other = Admitted();
  registrations.Connect(other, 0, 2);
  EXPECT_EQ(registrations.ClientCount(), 1U);
  registrations.Remove(other);
  EXPECT_EQ(registrations.ClientCount(), 0U);
}

TEST_F(RegistrationsTest, KeepsAClientThatHasOnlyConnectionsForCalls) {
  const auto connection = Admitted();
  LogIn(registrations.Connect(connection, 0, 2));
  registrations.MakeCallback(connection);
  Later(0);
  Later(1'000'000);
  EXPECT_EQ(registrations.ClientCount(), 1U);
}

// A request keeps its connection's thread from reading, and so from finding the end of it.
TEST_F(RegistrationsTest, NoticesALostClientWhoseRequestRuns) {
  const auto client = registrations.Connect(Admitted(), 0, 2);
  const auto session = LogIn(client);
  const TnxBaseRemoteTransport::Working post(*client);
  HangUp();
  Later(0);
  Later(4000);
  EXPECT_EQ(registrations.ClientCount(), 1U);
  Later(6000);
  EXPECT_EQ(registrations.ClientCount(), 0U);
}

TEST_F(RegistrationsTest, LetsStrangersMakeRoom) {
  const auto known = Admitted(2);
  LogIn(registrations.Connect(known, 0, 2));
  const auto stranger = Admitted(2);
  const auto newcomer = Admitted(2);
  EXPECT_TRUE(stranger->channel.IsShutDown());
  EXPECT_FALSE(known->channel.IsShutDown());

  LogIn(registrations.Connect(newcomer, 0, 2));
  EXPECT_FALSE(registrations.Admit(Connection(), 2));
  EXPECT_FALSE(newcomer->channel.IsShutDown());
}

}  // namespace
}  // namespace nx
