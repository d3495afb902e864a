#include "engine/protocol/tcp/tcp_transport.h"

#include <gmock/gmock.h>
#include <nss.h>

#include <atomic>
#include <cerrno>
#include <filesystem>
#include <future>
#include <map>
#include <thread>

#include "engine/base/hex_testing.h"
#include "engine/base/setting_testing.h"
#include "engine/protocol/pool/test_server_testing.h"
#include "engine/protocol/socket/tcp_sockets.h"
#include "engine/protocol/socket/unplug_testing.h"
#include "engine/protocol/transport/login_key_testing.h"
#include "engine/protocol/wire/channel_pair_testing.h"
#include "engine/protocol/wire/multipart.h"

namespace nx {
namespace {

using enum TnxTransportMode;
using testing::ElementsAre;

class TcpTransport : public testing::Test {
 protected:
  TcpTransport() {
    server.SetMode(nxtmListen);
    server.SetCommandHandler(&handler);
    server.SetPort(0);
    server.SetListenAddresses({"127.0.0.1"});
  }

  void Start(TnxWinsockTransport& client) {
    server.Open();
    client.SetServerNameRuntime("test@127.0.0.1");
    client.SetPort(server.Port());
    client.Open();
  }
  [[nodiscard]] Socket Connect() const {
    return ConnectTcp({Ipv4Address::kLoopback, server.Port()}, std::chrono::seconds(5), "test");
  }
  [[nodiscard]] std::unique_ptr<MessageChannel> ConnectChannel() const {
    return std::make_unique<MessageChannel>(Connect(), Framing::kStream);
  }

  TestHandler handler;
  TnxWinsockTransport server;
};

TnxSessionID LogIn(TnxBaseTransport& client) {
  TnxSessionID session = 0;
  int32_t version = 0;
  EXPECT_EQ(client.SessionOpen(0, {.user_name = "Žofie", .password = "secret"}, session, version),
            ErrorCode::kSuccess);
  EXPECT_EQ(version, nxEngineVersion);
  return session;
}

// The code and the body of the reply, as "0 0102".
std::string Ask(TnxBaseTransport& client, TnxSessionID session, uint32_t message,
                std::string_view body = {}, const std::stop_token& stop = {}) {
  TnxMemoryStream answer;
  const std::vector<std::byte> bytes = hex::Read(body);
  const ErrorCode code = TakeAnswer(
      client.PostRequest({.session = session, .msg_id = message, .body = bytes, .stop = stop}),
      message, answer);
  return fmt::format("{} {}", static_cast<uint32_t>(code), hex::Of(answer.Memory()));
}

// Opens a client of this machine's server at the port; 0 for no heartbeats.
void StartAt(TnxWinsockTransport& client, uint16_t port, uint32_t heartbeat_interval = 0) {
  client.SetServerNameRuntime("127.0.0.1");
  client.SetPort(port);
  client.SetHeartbeatInterval(heartbeat_interval);
  client.Open();
}

constexpr std::chrono::seconds kPatience(10);

// Whether only so many requests wait after the time that a server may need to notice something.
bool Ends(TestHandler& handler, int count) {
  auto end = std::async(std::launch::async, [&] { handler.AwaitWaiting(count); });
  const bool in_time = end.wait_for(kPatience) == std::future_status::ready;
  handler.Release();
  return in_time;
}

TEST_F(TcpTransport, AnswersGoodAndBadExchanges) {
  server.Open();
  PlayExchanges(handler, [this] { return ConnectChannel(); });
}

// The numbers of client, marker and session are the server's choice.
TEST_F(TcpTransport, SpeaksTheGivenBytes) {
  server.Open();
  RawPeer peer(Connect());
  peer.Write(
      "00000000"
      "00000000"
      "02"
      "05"
      "00"
      "00"
      "00000000"
      "24000000"
      "00000000"
      "0000"
      "0a"
      "00"
      "00000000"
      "10270000");
  const std::string connected = peer.Read();
  const std::string client = connected.substr(0, 8);
  const std::string marker = connected.substr(64);
  EXPECT_EQ(connected, client +
                           "00000000"
                           "02"
                           "05"
                           "0000"
                           "00000000"
                           "24000000"
                           "00000000"
                           "0000"
                           "0b"
                           "00"
                           "00000000" +
                           marker);
  EXPECT_EQ(marker.size(), 8U);

  RawPeer second(Connect());
  second.Write(client +
               "00000000"
               "02000000"
               "00000000"
               "24000000"
               "00000000"
               "0000"
               "0c"
               "00"
               "00000000" +
               marker);
  EXPECT_EQ(second.Read(), client +
                               "00000000"
                               "02000000"
                               "00000000"
                               "20000000"
                               "00000000"
                               "0000"
                               "0b"
                               "00"
                               "00000000");
  // Without a session, 9990.
  second.Write(client +
               "11223344"
               "02000000"
               "01010000"
               "21000000"
               "00000000"
               "0000"
               "01"
               "00"
               "00000000"
               "ff");
  EXPECT_EQ(second.Read(), client +
                               "11223344"
                               "02000000"
                               "01010000"
                               "20000000"
                               "00000000"
                               "0627"
                               "02"
                               "00"
                               "00000000");
}

TEST_F(TcpTransport, CarriesRequestsOfAClient) {
  TnxWinsockTransport client;
  Start(client);
  TnxSessionID session = 0;
  int32_t version = 0;
  EXPECT_EQ(client.SessionOpen(0, {.user_name = "a", .password = "b"}, session, version),
            ErrorCode::kUnknownUser);
  EXPECT_EQ(client.SessionOpen(0, {.user_name = std::string(255, 'a')}, session, version),
            ErrorCode::kInvalidParameter);
  session = LogIn(client);
  EXPECT_EQ(handler.LastUser(), "Žofie");

  EXPECT_EQ(Ask(client, session, TestHandler::kEcho, "0102"), "0 0102");
  EXPECT_EQ(Ask(client, session, TestHandler::kFail), "10024 ");
  EXPECT_EQ(EnxBaseException(ErrorCode::kTableDoesNotExist).ErrorString(), "no table");
  EXPECT_EQ(Ask(client, session, TestHandler::kOtherNumber), "15522 ");
  const std::string large(600'000, '7');
  EXPECT_EQ(Ask(client, session, TestHandler::kEcho, large), "0 " + large);

  client.SessionClosed(0, session, 0);
  EXPECT_EQ(Ask(client, session, TestHandler::kEcho), "9990 ");
  EXPECT_EQ(handler.Sessions(), 0U);
}

// A second connection is made for the second thread, and both belong to one client.
TEST_F(TcpTransport, ServesRequestsOfOneClientAtOnce) {
  TnxWinsockTransport client;
  Start(client);
  const TnxSessionID waiting = LogIn(client);
  const TnxSessionID session = LogIn(client);
  auto waits = std::async(std::launch::async,
                          [&] { return Ask(client, waiting, TestHandler::kWait, "01"); });
  handler.AwaitWaiting(1);
  EXPECT_EQ(Ask(client, session, TestHandler::kEcho, "02"), "0 02");
  EXPECT_EQ(server.ConnectionCount(), 1U);
  handler.Release();
  EXPECT_EQ(waits.get(), "0 01");
}

// The connection ends with the wait. So the server calls the request off, though client and session
// live on over another connection.
TEST_F(TcpTransport, StopsAWaitAtItsCallersWish) {
  TnxWinsockTransport client;
  Start(client);
  const TnxSessionID session = LogIn(client);
  std::stop_source stop;
  auto waits = std::async(std::launch::async, [&] {
    return Ask(client, session, TestHandler::kWait, "01", stop.get_token());
  });
  handler.AwaitWaiting(1);
  stop.request_stop();
  EXPECT_EQ(waits.get(), "11276 ");
  EXPECT_TRUE(Ends(handler, 0));
  EXPECT_EQ(Ask(client, session, TestHandler::kEcho, "01"), "0 01");
  client.SessionClosed(0, session, 0);
  while (handler.Sessions() > 0) std::this_thread::yield();
  EXPECT_EQ(Ask(client, LogIn(client), TestHandler::kEcho, "02"), "0 02");
}

TEST_F(TcpTransport, LongMessagesWaitUntilThereIsMemoryForThem) {
  server.Open();
  RawClient first(ConnectChannel());
  RawClient second(ConnectChannel());
  for (RawClient* const client : {&first, &second}) {
    client->Connect();
    client->LogIn();
  }
  handler.SetMemory(500'000);
  const std::vector<std::byte> film(100'000);
  first.SendRequest(TestHandler::kWait, film);
  handler.AwaitWaiting(1);
  second.SendRequest(TestHandler::kSilent, film);
  handler.AwaitLackOfMemory();
  EXPECT_EQ(handler.Served(), 1);
  // Others don't wait for long behind a message that has to.
  RawClient third(ConnectChannel());
  third.Connect();
  third.LogIn();
  EXPECT_EQ(third.Request(TestHandler::kSilent, std::vector<std::byte>(66'000)), "2 15522");
  handler.Release();
  EXPECT_TRUE(first.Next().starts_with("2 0 "));
  EXPECT_EQ(second.Next(), "2 15522");

  // One that never fits is refused, and its connection goes on.
  EXPECT_EQ(second.Request(TestHandler::kEcho, std::vector<std::byte>(200'000)), "2 9473");
  EXPECT_EQ(second.Request(TestHandler::kEcho, hex::Read("0102")), "2 0 0102");
}

// Three connections of one client, which has logged in. What a fault leaves waiting doesn't keep a
// test from its end.
class ClosedSession : public TcpTransport {
 protected:
  ClosedSession() {
    server.Open();
    for (std::optional<RawClient>* const peer : {&first, &second, &called})
      peer->emplace(ConnectChannel());
    first->Connect();
    EXPECT_TRUE(first->LogIn().starts_with("21 0 "));
    second->Attach(*first);
    called->Attach(*first);
    EXPECT_EQ(called->Ask(
                  {.ClientTransportID = first->client, .Kind = TnxMessageKind::mkCallbackRegister}),
              "31 0");
  }
  ~ClosedSession() override { handler.Release(); }

  void CloseSession() {
    second->Send({.ClientTransportID = first->client,
                  .SessionID = first->session,
                  .Kind = TnxMessageKind::mkSessionClose});
  }
  // The answer to the first connection. It fails if the server's stop must bring it.
  std::string Answer() {
    auto answer = std::async(std::launch::async, [this] { return first->Next(); });
    const bool in_time = answer.wait_for(kPatience) == std::future_status::ready;
    EXPECT_TRUE(in_time);
    if (!in_time) server.Close();
    return answer.get();
  }

  std::optional<RawClient> first, second, called;
};

TEST_F(ClosedSession, CallsOffTheRequestThatRunsInIt) {
  first->SendRequest(TestHandler::kWait);
  handler.AwaitWaiting(1);
  CloseSession();
  EXPECT_TRUE(Ends(handler, 0));
}

TEST_F(ClosedSession, CallsOffACallThatItsClientNeverAnswers) {
  first->SendRequest(TestHandler::kCallBack);
  EXPECT_EQ(called->Next(), "1 0");
  CloseSession();
  EXPECT_TRUE(Answer().starts_with("2 11276"));
}

TEST_F(ClosedSession, AClientWithoutConnectionsForCallsIsntWaitedFor) {
  called.reset();
  first->SendRequest(TestHandler::kCallBack);
  EXPECT_TRUE(Answer().starts_with("2 11276"));
}

TEST_F(TcpTransport, CallsItsClientBack) {
  TestHandler at_client;
  TnxWinsockTransport client;
  client.SetCommandHandler(&at_client);
  client.SetCallbackThreadCount(1);
  Start(client);
  const TnxSessionID session = LogIn(client);
  EXPECT_EQ(Ask(client, session, TestHandler::kCallBack, "0102"), "0 0102");
  EXPECT_EQ(at_client.Served(), 1);
  server.PostToAllSessions(TestHandler::kEcho, TnxThreadPriority::kNormal, {}, 1000);
  EXPECT_EQ(Ask(client, session, TestHandler::kCallBack, "03"), "0 03");
  EXPECT_EQ(at_client.Served(), 3);

  TnxWinsockTransport deaf;
  StartAt(deaf, server.Port());
  EXPECT_EQ(Ask(deaf, LogIn(deaf), TestHandler::kCallBack), "11276 ");
}

TEST_F(TcpTransport, OpensSessionsOnItsClient) {
  TestHandler at_client;
  TnxWinsockTransport client;
  client.SetCommandHandler(&at_client);
  client.SetCallbackThreadCount(1);
  Start(client);
  const Handle there = server.RemoteTransports().at(0);
  TnxSessionID session = 0;
  int32_t version = 0;
  EXPECT_EQ(server.SessionOpen(there, {.password = "wrong"}, session, version),
            ErrorCode::kUnknownUser);
  ASSERT_EQ(server.SessionOpen(there, {.password = "secret"}, session, version),
            ErrorCode::kSuccess);
  const std::vector<std::byte> body = hex::Read("0102");
  const auto ask = [&] {
    return server
        .PostRequest({.remote_transport = there,
                      .session = session,
                      .msg_id = TestHandler::kEcho,
                      .body = body})
        .code;
  };
  EXPECT_EQ(ask(), ErrorCode::kSuccess);
  server.SessionClosed(there, session, 0);
  EXPECT_EQ(ask(), ErrorCode::kInvalidHandle);
  EXPECT_EQ(at_client.Sessions(), 0U);

  ASSERT_EQ(server.SessionOpen(there, {.password = "secret"}, session, version),
            ErrorCode::kSuccess);
  client.Close();
  EXPECT_EQ(at_client.Sessions(), 0U);
}

// Answers as it is told, in place of a server.
class WrongServer {
 public:
  explicit WrongServer(std::function<void(TnxMessageHeader& answer)> change)
      : change_(std::move(change)),
        listener_("WrongServer", ListenTcp({Ipv4Address::kLoopback, 0}, "test"), "test",
                  [this](Socket socket) { Serve(std::move(socket)); }) {}

  [[nodiscard]] uint16_t Port() const { return listener_.LocalEndpoint().port; }

  std::atomic<bool> works = false;      // on a request, without an end
  std::atomic<bool> frozen = false;     // greets nobody
  std::atomic<bool> forgetful = false;  // doesn't know the client any more
  std::atomic<int> requests = 0;
  std::atomic<int> greeted = 0;  // further connections

 private:
  // Handshakes and logins are answered well, and requests with a changed header.
  void Serve(Socket socket) {
    threads_.emplace_back([this, shared = std::make_shared<MessageChannel>(std::move(socket),
                                                                           Framing::kStream)] {
      TnxMessageHeader header;
      Bytes body;
      while (shared->Receive(header, body)) {
        const bool login = header.Kind == TnxMessageKind::mkSessionOpen;
        const bool request = header.Kind == TnxMessageKind::mkRequest;
        const bool attach = header.Kind == TnxMessageKind::mkAttach;
        requests += request ? 1 : 0;
        greeted += attach && !frozen ? 1 : 0;
        if (header.Kind == TnxMessageKind::mkHeartbeat || (request && works) || (attach && frozen))
          continue;
        header.ClientTransportID = 5;
        header.Kind = request ? TnxMessageKind::mkReply
                      : login ? TnxMessageKind::mkSessionOpenReply
                              : TnxMessageKind::mkConnectReply;
        if (request) change_(header);
        if (attach && forgetful) header.ErrorCode = ErrorCode::kInvalidHandle;
        shared->Send(header, hex::Read(request || attach ? ""
                                       : login           ? "070000007c790000"
                                                         : "01020304"));
      }
    });
  }

  const std::function<void(TnxMessageHeader&)> change_;
  std::vector<std::jthread> threads_;
  Listener listener_;
};

TEST(TcpTransportClient, TrustsNoWrongAnswer) {
  const std::pair<const char*, std::function<void(TnxMessageHeader&)>> kCases[] = {
      {"0 ", [](TnxMessageHeader&) {}},
      {"15522 ", [](TnxMessageHeader& answer) { answer.MsgID = kMultipart; }},
      {"11276 ", [](TnxMessageHeader& answer) { ++answer.MsgID; }},
      {"11276 ", [](TnxMessageHeader& answer) { ++answer.SessionID; }},
      {"11276 ", [](TnxMessageHeader& answer) { answer.Kind = TnxMessageKind::mkError; }},
  };
  for (const auto& [answer, change] : kCases) {
    WrongServer server(change);
    TnxWinsockTransport client;
    StartAt(client, server.Port());
    const TnxSessionID session = LogIn(client);
    EXPECT_EQ(Ask(client, session, 3), answer);
    client.Close();
  }
}

TEST(TcpTransportClient, GivesUpAFrozenServerWhenAnAnswerIsDue) {
  for (const bool cancel : {false, true}) {
    WrongServer server([](TnxMessageHeader&) {});
    TnxWinsockTransport client;
    client.SetTimeout(500);
    StartAt(client, server.Port(), /*heartbeat_interval=*/500);
    const TnxSessionID session = LogIn(client);
    server.works = true;
    auto answer = std::async(std::launch::async, [&] {
      return client.PostRequest({.session = session, .msg_id = 3, .timeout = cancel ? 0U : 1U});
    });
    while (server.requests == 0) std::this_thread::yield();
    if (!cancel) {
      while (server.greeted < 3) std::this_thread::yield();
      EXPECT_EQ(answer.wait_for(std::chrono::seconds(0)), std::future_status::timeout);
    }
    server.frozen = true;
    if (cancel) {
      EXPECT_EQ(client.PostRequest({.session = session, .msg_id = 4, .cancels = true}).code,
                ErrorCode::kCommunicationLost);
    }
    EXPECT_EQ(answer.get().code, ErrorCode::kCommunicationLost);
    client.Close();
  }
}

// The first heartbeat that finds no free connection makes one, and gives the server 1250 ms to
// greet it. The seventh comes later than that.
TEST(TcpTransportClient, ARequestMayTakeItsTimeOverTheConnectionOfAHeartbeat) {
  WrongServer server([](TnxMessageHeader&) {});
  TnxWinsockTransport client;
  StartAt(client, server.Port(), /*heartbeat_interval=*/500);
  const TnxSessionID session = LogIn(client);
  server.works = true;
  const auto ask = [&](uint32_t timeout) {
    return std::async(std::launch::async, [&, timeout] {
      return client.PostRequest({.session = session, .msg_id = 3, .timeout = timeout}).code;
    });
  };
  const auto overdue = ask(1);
  while (server.greeted < 2) std::this_thread::yield();
  const auto waits = ask(0);
  while (server.greeted < 7) std::this_thread::yield();
  EXPECT_EQ(waits.wait_for(std::chrono::seconds(0)), std::future_status::timeout);
  client.Close();
}

// As behind a firewall that has forgotten a connection while a laptop slept: nothing comes back
// over it, and the server has closed the client meanwhile.
TEST(TcpTransportClient, WaitsForNoAnswerOfAServerThatHasForgottenIt) {
  WrongServer server([](TnxMessageHeader&) {});
  TnxWinsockTransport client;
  StartAt(client, server.Port());
  const TnxSessionID session = LogIn(client);
  server.works = server.forgetful = true;
  auto waits = std::async(std::launch::async, [&] { return Ask(client, session, 3); });
  while (server.requests == 0) std::this_thread::yield();
  EXPECT_EQ(Ask(client, session, 4), "11276 ");  // needs a further connection
  EXPECT_EQ(waits.wait_for(kPatience), std::future_status::ready);
  client.Close();
}

// The server's end of a client with heartbeats, whose messages the test answers itself.
class BriefOutage : public testing::Test {
 protected:
  BriefOutage() {
    const auto opens = std::async(std::launch::async, [&] {
      StartAt(client, listener.LocalEndpoint().port, /*heartbeat_interval=*/1000);
    });
    first.emplace(*listener.Accept("test"), Framing::kStream);
    Answer(*first, TnxMessageKind::mkConnect, TnxMessageKind::mkConnectReply, "01020304");
  }
  // The next message but heartbeats must be of this kind.
  static void Answer(MessageChannel& channel, TnxMessageKind kind, TnxMessageKind answer,
                     std::string_view body) {
    TnxMessageHeader header;
    Bytes unused;
    do {
      ASSERT_TRUE(channel.Receive(header, unused));
    } while (header.Kind == TnxMessageKind::mkHeartbeat);
    ASSERT_EQ(header.Kind, kind);
    header.ClientTransportID = 5;
    header.Kind = answer;
    channel.Send(header, hex::Read(body));
  }
  void ExpectFurtherConnection() {
    MessageChannel further(*listener.Accept("test"), Framing::kStream);
    Answer(further, TnxMessageKind::mkAttach, TnxMessageKind::mkConnectReply, "");
  }

  Socket listener = ListenTcp({Ipv4Address::kLoopback, 0}, "test");
  TnxWinsockTransport client;
  std::optional<MessageChannel> first;
};

// The system repeats a lost heartbeat less and less often. Meanwhile the server would take the
// client for dead.
TEST_F(BriefOutage, ShowsTheServerThatAClientLivesWhenAHeartbeatIsLost) {
  Unplug(first->GetSocket());
  ExpectFurtherConnection();
  client.Close();
}

TEST_F(BriefOutage, DoesntDisturbARequestWhenNoHeartbeatCanBeSent) {
  auto answer = std::async(std::launch::async,
                           [&] { return client.PostRequest({.session = 7, .msg_id = 3}).code; });
  TnxMessageHeader header;
  Bytes unused;
  do {
    ASSERT_TRUE(first->Receive(header, unused));
  } while (header.Kind != TnxMessageKind::mkRequest);
  for (int attempt = 0; attempt < 2; ++attempt) (void)listener.Accept("test");  // and closes it
  ExpectFurtherConnection();
  header.Kind = TnxMessageKind::mkReply;
  first->Send(header, {});
  EXPECT_EQ(answer.get(), ErrorCode::kSuccess);
  client.Close();
}

// The message has no answer, and a server keeps a session as long as the client has others.
TEST(TcpTransportClient, ClosesASessionAfterItsConnectionWasCut) {
  using enum TnxMessageKind;
  Socket listener = ListenTcp({Ipv4Address::kLoopback, 0}, "test");
  // Accepts a connection, and cuts it after a message of this kind. Gives the session of that.
  const auto serve_until = [&](TnxMessageKind last) {
    return std::async(std::launch::async, [&listener, last]() -> TnxSessionID {
      std::optional<Socket> socket = listener.Accept("test");
      if (!socket) return 0;
      MessageChannel channel(std::move(*socket), Framing::kStream);
      TnxMessageHeader header;
      Bytes body;
      while (channel.Receive(header, body)) {
        const TnxMessageKind kind = header.Kind;
        if (kind == mkSessionClose) return header.SessionID;
        header.ClientTransportID = 5;
        header.Kind = kind == mkSessionOpen ? mkSessionOpenReply : mkConnectReply;
        channel.Send(header, hex::Read(kind == mkSessionOpen ? "070000007c790000"
                                       : kind == mkConnect   ? "01020304"
                                                             : ""));
        if (kind == last) break;
      }
      return 0;
    });
  };
  auto cut = serve_until(mkSessionOpen);
  TnxWinsockTransport client;
  StartAt(client, listener.LocalEndpoint().port);
  const TnxSessionID session = LogIn(client);
  cut.wait();

  auto closed = serve_until(mkSessionClose);
  client.SessionClosed(0, session, 0);
  client.Close();
  listener.Shutdown();
  EXPECT_EQ(closed.get(), session);
}

TEST_F(TcpTransport, StaysFailedWhenTheServerIsGone) {
  TnxWinsockTransport client;
  client.SetHeartbeatInterval(0);
  Start(client);
  const TnxSessionID session = LogIn(client);
  const uint16_t port = server.Port();
  server.Close();
  EXPECT_EQ(Ask(client, session, TestHandler::kEcho), "11276 ");
  EXPECT_EQ(Ask(client, session, TestHandler::kEcho), "11276 ");  // finds nobody to connect to
  EXPECT_FALSE(client.IsConnected());
  server.SetPort(port);
  server.Open();
  EXPECT_EQ(Ask(client, session, TestHandler::kEcho), "11276 ");
  client.Close();
  client.Open();
  EXPECT_EQ(Ask(client, LogIn(client), TestHandler::kEcho, "01"), "0 01");

  client.Close();
  server.Close();
  EXPECT_THAT([&] { client.Open(); }, testing::Throws<EnxTransportException>(testing::Property(
                                          &EnxBaseException::Code, ErrorCode::kServerNotFound)));
}

// A client whose machine has no way to the server now and then, or loses it at once.
class RoamingClient final : public TnxWinsockTransport {
 public:
  ~RoamingClient() override { PrepareDestroy(); }
  std::atomic<int> refusals = 0;  // that still come
  std::atomic<bool> cut_next = false;
  std::atomic<bool> slow = false;  // in finding the server
  std::atomic<bool> full = false;  // has no free descriptor

 private:
  std::shared_ptr<TnxBaseConnection> OpenConnection(std::chrono::milliseconds timeout) override {
    if (slow) std::this_thread::sleep_for(timeout);
    if (full) nxRaiseLastOSError(EMFILE, "test");
    if (refusals > 0) {
      --refusals;
      nxRaiseLastOSError(ENETUNREACH, "test");
    }
    auto connection = TnxWinsockTransport::OpenConnection(timeout);
    if (cut_next.exchange(false)) connection->channel.Shutdown();
    return connection;
  }
};

// If the client failed, all its sessions would be lost, and the server would keep their locks.
TEST_F(TcpTransport, WaitsForANetworkThatIsGoneForAMoment) {
  RoamingClient client;
  Start(client);
  const TnxSessionID session = LogIn(client);
  std::stop_source stop;
  stop.request_stop();
  EXPECT_EQ(Ask(client, session, TestHandler::kEcho, "", stop.get_token()), "11276 ");
  client.refusals = 3;  // the first one is never waited for
  EXPECT_EQ(Ask(client, session, TestHandler::kEcho, "01"), "0 01");

  EXPECT_EQ(Ask(client, session, TestHandler::kEcho, "", stop.get_token()), "11276 ");
  client.cut_next = true;
  EXPECT_EQ(Ask(client, session, TestHandler::kEcho, "01"), "11276 ");
  EXPECT_EQ(Ask(client, session, TestHandler::kEcho, "01"), "0 01");
}

TEST_F(TcpTransport, NeedsNoNameServerOnceItsServerWasFound) {
  server.Open();
  TnxWinsockTransport client;
  client.SetServerNameRuntime("test@localhost");
  client.SetPort(server.Port());
  client.Open();
  const TnxSessionID session = LogIn(client);
  __nss_configure_lookup("hosts", "nowhere");
  std::stop_source stop;
  stop.request_stop();
  EXPECT_EQ(Ask(client, session, TestHandler::kEcho, "", stop.get_token()), "11276 ");
  EXPECT_EQ(Ask(client, session, TestHandler::kEcho, "01"), "0 01");  // over another connection
  client.Close();
  EXPECT_THROW(client.Open(), EnxTransportException);
  __nss_configure_lookup("hosts", "files dns");
}

TEST_F(TcpTransport, WaitsForASlowNameServer) {
  RoamingClient client;
  client.SetTimeout(1000);
  client.slow = true;
  EXPECT_NO_THROW(Start(client));
}

TEST_F(TcpTransport, KeepsItsServerWhileNoDescriptorIsFree) {
  RoamingClient client;
  client.SetHeartbeatInterval(500);
  Start(client);
  const TnxSessionID waiting = LogIn(client);
  const TnxSessionID session = LogIn(client);
  auto waits = std::async(std::launch::async, [&] {
    return client.PostRequest({.session = waiting, .msg_id = TestHandler::kWait}).code;
  });
  handler.AwaitWaiting(1);
  client.full = true;
  EXPECT_EQ(Ask(client, session, TestHandler::kEcho, "01"), "11276 ");
  client.SessionClosed(0, session, 0);
  client.full = false;
  while (handler.Sessions() > 1) std::this_thread::yield();  // a heartbeat ends the session
  handler.Release();
  EXPECT_EQ(waits.get(), ErrorCode::kSuccess);
  EXPECT_EQ(Ask(client, waiting, TestHandler::kEcho, "02"), "0 02");
}

// How many threads and descriptors this process has.
std::pair<size_t, size_t> Resources() {
  const auto count = [](const char* folder) {
    return static_cast<size_t>(std::distance(std::filesystem::directory_iterator(folder), {}));
  };
  return {count("/proc/self/task"), count("/proc/self/fd")};
}

// A fifth each: stall within a header, stall within a body, never read their answers, are called
// back, and wait in a request.
TEST_F(TcpTransport, StopsAmongPeersThatDoNothing) {
  const int each = static_cast<int>(TestSetting("NX_PEERS", 400)) / 5;
  server.Open();
  const auto before = Resources();
  {
    std::vector<std::unique_ptr<RawPeer>> stalled;
    std::vector<std::unique_ptr<RawClient>> clients;
    const auto make_client = [&]() -> RawClient& {
      RawClient& client = *clients.emplace_back(std::make_unique<RawClient>(ConnectChannel()));
      client.Connect();
      return client;
    };
    const std::vector<std::byte> large(400'000);  // more than the system keeps for a reader
    for (int i = 0; i < each; ++i) {
      stalled.push_back(std::make_unique<RawPeer>(Connect()));
      stalled.back()->Write("0000000000");
      stalled.push_back(std::make_unique<RawPeer>(Connect()));
      stalled.back()->Write(
          "00000000"
          "00000000"
          "02000000"
          "00000000"
          "0000ffff"
          "00000000");

      RawClient& deaf = make_client();
      deaf.LogIn();
      deaf.SendRequest(TestHandler::kEcho, large);

      RawClient& waiting = make_client();
      waiting.LogIn();
      waiting.SendRequest(TestHandler::kWait);

      RawClient& called = make_client();
      called.LogIn();
      RawClient& back = *clients.emplace_back(std::make_unique<RawClient>(ConnectChannel()));
      back.Attach(called);
      EXPECT_EQ(
          back.Ask({.ClientTransportID = back.client, .Kind = TnxMessageKind::mkCallbackRegister}),
          "31 0");
      called.SendRequest(TestHandler::kCallBack);
    }
    handler.AwaitWaiting(each);

    RawClient newcomer(ConnectChannel());
    newcomer.Connect();
    EXPECT_TRUE(newcomer.LogIn().starts_with("21 0 "));
    EXPECT_EQ(newcomer.Request(TestHandler::kEcho), "2 0");
    server.Close();
    EXPECT_EQ(newcomer.Next(), "gone");
  }
  EXPECT_EQ(handler.Sessions(), 0U);
  server.Open();
  EXPECT_EQ(Resources(), before);
}

class LocalFilter final : public TnxBaseConnectionFilter {
 public:
  ~LocalFilter() override { PrepareDestroy(); }
  [[nodiscard]] std::string_view ClassName() const override { return "LocalFilter"; }
  bool AllowConnection(TnxBaseTransport& /*transport*/, const Endpoint& local,
                       const Endpoint& remote) override {
    EXPECT_EQ(ToText(remote.address), "127.0.0.1");
    EXPECT_NE(local.port, 0);
    return false;
  }
};

TEST_F(TcpTransport, AsksAnActiveFilter) {
  auto filter = std::make_unique<LocalFilter>();
  server.SetConnectionFilter(filter.get());
  server.Open();
  const auto ask = [this] { return RawClient(ConnectChannel()).Ask({.Kind = TnxMessageKind{99}}); };
  EXPECT_EQ(ask(), "255 12289");
  filter->Open();
  EXPECT_EQ(ask(), "gone");
  filter.reset();
  EXPECT_FALSE(server.Active());
  EXPECT_EQ(server.ConnectionFilter(), nullptr);
}

TEST(TcpTransportSettings, AreStoredUnderTheGivenNames) {
  struct Configuration final : TnxBaseComponentConfiguration {
    Variant GetValue(std::string_view name, const Variant& otherwise) override {
      const auto found = values.find(std::string(name));
      return found == values.end() ? otherwise : found->second;
    }
    void SetValue(std::string_view name, const Variant& value) override {
      values[std::string(name)] = value;
    }
    void AppendErrorText(std::string_view text) override { errors += text; }
    std::map<std::string, Variant> values;
    std::string errors;
  };
  TnxWinsockTransport saved;
  saved.SetPort(22000);
  saved.SetWatchdogInterval(7);
  saved.SetListenAddresses({"10.0.0.1", "10.0.0.2"});
  saved.SetListenThreadPriority(ThreadPriority::tpHigher);
  saved.SetBroadcastThreadPriority(ThreadPriority::tpLower);
  Configuration configuration;
  saved.SaveConfig(configuration);
  EXPECT_EQ(configuration.values.at("Port").ToInt32(), 22000);
  EXPECT_EQ(configuration.values.at("WatchdogInterval").ToInt32(), 7);
  EXPECT_EQ(configuration.values.at("ListenAddresses").ToText(), u"10.0.0.1,10.0.0.2");
  EXPECT_EQ(configuration.values.at("ListenThreadPriority").ToInt32(), 4);

  configuration.values["Port"] = Variant(70000);
  TnxWinsockTransport loaded;
  loaded.LoadConfig(configuration);
  EXPECT_EQ(loaded.Port(), 16000);
  EXPECT_EQ(configuration.errors, "Port can't be 70000");
  EXPECT_THAT(loaded.ListenAddresses(), ElementsAre("10.0.0.1", "10.0.0.2"));

  // What stands behind the settings that all components have.
  TnxMemoryStream stream;
  {
    TnxWriter writer(stream);
    saved.SaveSettingsToStream(writer);
  }
  TnxMemoryStream expected;
  {
    TnxWriter writer(expected);
    for (const int number : {2, 512, 22000, 0}) writer.WriteInteger(number);
    writer.WriteString("tpNormal");
    writer.WriteInteger(2);
    writer.WriteString("tpHigher");
    writer.WriteString("tpLower");
  }
  EXPECT_TRUE(hex::Of(stream.Memory()).ends_with(hex::Of(expected.Memory())));
  stream.Seek(0, TnxStream::Origin::kStart);
  TnxReader reader(stream);
  loaded.LoadSettingsFromStream(reader);
  EXPECT_EQ(loaded.Port(), 22000);
}

}  // namespace
}  // namespace nx
