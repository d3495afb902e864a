// Clients and servers in processes of their own, over TCP on loopback.

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <netinet/in.h>
#include <signal.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "engine/base/hex_testing.h"
#include "engine/host/connection.h"
#include "engine/host/query.h"
#include "engine/protocol/client/network_engine.h"
#include "engine/protocol/client/remote_object.h"
#include "engine/protocol/server/network_server.h"
#include "engine/protocol/transport/login_key_testing.h"
#include "engine/server/crowd_testing.h"
#include "engine/server/register_classes.h"
#include "engine/server/table/waiting_testing.h"
#include "engine/sql/host/embedded_engine.h"

namespace nx {
namespace {

using enum ErrorCode;

// The current test in another process. There the setting is in its environment.
class OtherProcess {
 public:
  explicit OtherProcess(std::string setting) {
    const testing::TestInfo& test = *testing::UnitTest::GetInstance()->current_test_info();
    std::string program = "/proc/self/exe";
    std::string filter = fmt::format("--gtest_filter={}.{}", test.test_suite_name(), test.name());
    std::string quiet = "--gtest_brief=1";
    char* const arguments[] = {program.data(), filter.data(), quiet.data(), nullptr};
    char* const environment[] = {setting.data(), nullptr};
    EXPECT_EQ(posix_spawn(&id_, program.c_str(), nullptr, nullptr, arguments, environment), 0);
  }
  ~OtherProcess() { Kill(); }
  OtherProcess(const OtherProcess&) = delete;
  OtherProcess& operator=(const OtherProcess&) = delete;

  void Kill() {
    if (id_ <= 0) return;
    kill(id_, SIGKILL);
    waitpid(std::exchange(id_, 0), nullptr, 0);
  }

 private:
  pid_t id_ = 0;
};

template <typename Condition>
bool ComesTrue(Condition condition) {
  for (const Ticks limit = NowTicks() + 60'000; !condition();
       std::this_thread::sleep_for(std::chrono::milliseconds(5)))
    if (NowTicks() > limit) return false;
  return true;
}

void Start(TnxServerEngine& engine) {
  RegisterServerClasses();
  engine.SetOptions(seoForceFailSafe);
  engine.SetMaxRAM(10);
  engine.Open();
}

struct Client {
  Client(TnxBaseServerEngine& engine, const std::string& folder, uint32_t timeout = 60'000) {
    std::shared_ptr<TnxAbstractSession> opened;
    nxCheckErrorCode(engine.SessionOpen(opened, "", "", "", timeout));
    session = opened;
    nxCheckErrorCode(opened->DatabaseOpen(database, "Path", folder, nullptr,
                                          TnxOpenMode::omReadWrite, TnxShareMode::smShared,
                                          timeout));
  }
  Owned<TnxAbstractSession> session;
  std::shared_ptr<TnxAbstractDatabase> database;
};

TEST(NetworkThreadsTest, ManyRemoteClientsSeeWhatWasCommittedAndLoseNothing) {
  TestServer server({}, {});
  const NetworkServer network(server.engine, {.port = 0, .any_folder = true});
  NetworkEngine engine(fmt::format("127.0.0.1:{}", network.Port()));
  History history(nullptr);
  Crowd crowd(server.engine, engine.Server(), "/db", history);
  for (uint32_t seed = 1; history.ReportedAge() < 20 && !HasFailure(); ++seed)
    crowd.Run(seed, 5, 3, 40);
  history.ExpectIn(*server.Connect());
}

// What a session posts must be served before its next request, whichever connections they get.
TEST(NetworkThreadsTest, ManySessionsQueryAtOnce) {
  EmbeddedEngine embedded;
  const NetworkServer network(embedded.Server(), {.port = 0, .any_folder = true});
  NetworkEngine engine(fmt::format("127.0.0.1:{}", network.Port()));
  std::vector<std::jthread> clients;
  for (int i = 0; i < 16; ++i) {
    clients.emplace_back([&] {
      const Connection client(engine.Server(), "#memory");
      const auto query = [&] { return Query::RunOnce(client.Database(), "SELECT 1 FROM #dummy"); };
      EXPECT_EQ(CodeOf([&] {
                  for (int run = 0; run < 300; ++run) EXPECT_TRUE(query().Next());
                }),
                kSuccess);
    });
  }
}

// This server has no memory for two films at once. Both are for a table that one client has locked.
TEST(NetworkThreadsTest, WhoHasATableStoresAFilmBesideThoseThatWaitForIt) {
  EmbeddedEngine embedded([](TnxServerEngine& server, auto&) { server.SetMaxRAM(10); });
  const NetworkServer network(embedded.Server(), {.port = 0, .any_folder = true});
  NetworkEngine engine(fmt::format("127.0.0.1:{}", network.Port()));
  const Connection first(engine.Server(), "#memory", 60'000);
  const Connection second(engine.Server(), "#memory", 10'000);
  const std::vector<std::byte> film(2'000'000);
  const auto store = [&](const Connection& client) {
    return CodeOf([&] {
      Query::RunOnce(client.Database(), "INSERT INTO films VALUES (?)",
                     {{Variant(Bytes(film)), TnxFieldType::nxtBlob}});
    });
  };
  Query::RunOnce(first.Database(), "CREATE TABLE films (film BLOB)");
  Query::RunOnce(first.Database(), "START TRANSACTION");
  ASSERT_EQ(store(first), kSuccess);
  auto waited = StartWaiting([&] { return store(second); });
  EXPECT_EQ(store(first), kSuccess);
  Query::RunOnce(first.Database(), "COMMIT");
  EXPECT_EQ(waited.get(), kSuccess);
}

TEST(NetworkThreadsTest, ACancelEndsACallThatWaitsAtTheServer) {
  TestServer server;
  const NetworkServer network(server.engine, {.port = 0, .any_folder = true});
  NetworkEngine engine(fmt::format("127.0.0.1:{}", network.Port()));
  const Client client(engine.Server(), "/db/");
  BuildPairs(*client.database, "T");
  Pairs mine(*client.database, "T");
  const auto holder = server.Connect();
  Pairs theirs(*holder, "T");
  ASSERT_EQ(holder->TransactionStart(false, false), kSuccess);
  theirs.Put(1, 1);

  // Once the server has been busy with the client's session for some time.
  std::jthread canceller([&] {
    int looks = 0;
    const auto is_busy = [](const std::shared_ptr<TnxAbstractSession>& session) {
      return session->Lock().Holder() != nullptr;  // entering it would get in the client's way
    };
    EXPECT_TRUE(ComesTrue([&] {
      looks = std::ranges::any_of(server.engine.Sessions(), is_busy) ? looks + 1 : 0;
      return looks == 5;
    }));
    client.session->Failed(false);
  });
  const Ticks begin = NowTicks();
  EXPECT_EQ(CodeOf([&] { mine.Put(2, 2); }), kTimeout);
  EXPECT_LT(NowTicks() - begin, 30'000);  // of the 60 seconds that it would have waited
  canceller.join();
  ASSERT_EQ(holder->TransactionRollback(), kSuccess);
  mine.Put(2, 2);
  EXPECT_EQ(mine.Walk(), (Pairs::Map{{2, 2}}));
}

TEST(NetworkTest, ANewConnectionReachesAServerThatIsBack) {
  TestServer server;
  NetworkServer::Settings settings{.port = 0, .any_folder = true};
  std::optional<NetworkServer> network(std::in_place, server.engine, settings);
  settings.port = network->Port();
  NetworkEngine engine(fmt::format("127.0.0.1:{}", settings.port));
  const Client old(engine.Server(), "/db/");
  for (int outage = 0; outage < 2; ++outage) {
    network.reset();
    EXPECT_EQ(CodeOf([&] { const Client none(engine.Server(), "/db/"); }), kCommunicationLost);
    network.emplace(server.engine, settings);
    const Client again(engine.Server(), "/db/");
    int32_t level = 0;
    EXPECT_EQ(again.database->TransactionGetLevel(level), kNoTransaction);
    EXPECT_EQ(old.database->TransactionGetLevel(level), kCommunicationLost);
  }
}

// Ends the connections of this process to the port.
void BreakConnections(uint16_t port) {
  for (int file = 3; file < 200; ++file) {
    sockaddr_in peer = {};
    socklen_t size = sizeof peer;
    if (getpeername(file, reinterpret_cast<sockaddr*>(&peer), &size) == 0 &&
        ntohs(peer.sin_port) == port)
      shutdown(file, SHUT_RDWR);
  }
}

// The close of a result travels with the next request, here with one that never arrives.
TEST(NetworkTest, ALostConnectionLeavesNoCursorsAtTheServer) {
  EmbeddedEngine embedded;
  const NetworkServer network(embedded.Server(), {.port = 0, .any_folder = true});
  NetworkEngine engine(fmt::format("127.0.0.1:{}", network.Port()));
  const Connection client(engine.Server(), "#memory");
  for (int i = 0; i < 30; ++i) {
    EXPECT_TRUE(Query::RunOnce(client.Database(), "SELECT 1").Next());
    BreakConnections(network.Port());
    EXPECT_EQ(CodeOf([&] { Query::RunOnce(client.Database(), "SELECT 1"); }), kCommunicationLost);
  }
  EXPECT_LT(embedded.Server().CursorCount(), 20);
}

TEST(NetworkTest, AKilledClientLeavesNothingAtTheServer) {
  if (const char* const server = std::getenv("SERVER_OF_KILLED_CLIENT")) {
    NetworkEngine engine(server);
    const Client client(engine.Server(), "/db/");
    ASSERT_EQ(client.database->TransactionStart(false, false), kSuccess);
    Pairs(*client.database, "T").Put(1, 1);
    for (;;) pause();
  }
  TestServer server;
  const NetworkServer network(server.engine,
                              {.port = 0, .lost_client_timeout = 100, .any_folder = true});
  const auto database = server.Connect();
  BuildPairs(*database, "T");
  Pairs t(*database, "T");
  const auto is_free = [&] { return CodeOf([&] { t.Put(2, 2); }) == kSuccess; };

  OtherProcess client(fmt::format("SERVER_OF_KILLED_CLIENT=127.0.0.1:{}", network.Port()));
  ASSERT_TRUE(ComesTrue([&] { return !is_free(); }));
  client.Kill();
  EXPECT_TRUE(ComesTrue(is_free));
  EXPECT_TRUE(ComesTrue([&] { return server.engine.SessionCount() == 1; }));
  EXPECT_EQ(server.engine.CursorCount(), 1);
  EXPECT_EQ(t.Walk(), (Pairs::Map{{2, 2}}));
}

// Answers the client's message with the text backwards.
class Mirror final : public TnxCommandHandlerPlugin {
 public:
  static constexpr uint32_t kMessage = 0x5001;

  ~Mirror() override { PrepareDestroy(); }
  [[nodiscard]] std::string_view ClassName() const override { return "Mirror"; }
  std::optional<Answer> ProcessMessage(const TnxDataMessage& message) override {
    if (message.msg_id != kMessage) return std::nullopt;
    Answer answer{message.msg_id};
    answer.SetBody(std::vector<std::byte>(message.data.rbegin(), message.data.rend()));
    return answer;
  }
};

TEST(NetworkTest, APluginAnswersAHostsOwnMessage) {
  TestServer server;
  Mirror mirror;
  const NetworkServer network(server.engine, {.port = 0, .any_folder = true, .plugins = {&mirror}});
  NetworkEngine engine(fmt::format("127.0.0.1:{}", network.Port()));
  const Client client(engine.Server(), "/db/");

  const std::string text = "olleH";
  const auto requests = dynamic_cast<InxRemoteObject&>(*client.session).SessionRequests();
  TnxMemoryStream reply;
  EXPECT_EQ(requests->RequestDirect(Mirror::kMessage, std::as_bytes(std::span(text)), reply),
            kSuccess);
  EXPECT_EQ(hex::Of(reply.Memory()), "48656c6c6f");
}

// Runs until it is killed.
void Serve(const std::string& folder) {
  TnxServerEngine engine;
  Start(engine);
  const NetworkServer network(engine, {.port = 0, .any_folder = true});
  std::ofstream(folder + "draft") << network.Port() << std::endl;
  std::filesystem::rename(folder + "draft", folder + "port");
  for (;;) pause();
}

TEST(NetworkTest, AKilledServerLosesNoCommitAndLeavesNoClientWaiting) {
  if (const char* const folder = std::getenv("FOLDER_OF_KILLED_SERVER")) return Serve(folder);
  constexpr int32_t kClients = 200;
  const TestFolder folder;
  OtherProcess server("FOLDER_OF_KILLED_SERVER=" + folder / "");
  uint16_t port = 0;
  ASSERT_TRUE(ComesTrue([&] { return bool(std::ifstream(folder / "port") >> port); }));
  NetworkEngine engine(fmt::format("127.0.0.1:{}", port));
  BuildPairs(*Client(engine.Server(), folder / "").database, "T");

  std::array<std::atomic<int32_t>, kClients> reported{};
  std::atomic<int32_t> commits = 0;
  {
    std::vector<std::jthread> clients;
    for (int32_t i = 0; i < kClients; ++i) {
      clients.emplace_back([&, i] {
        const ErrorCode end = CodeOf([&] {
          const Client client(engine.Server(), folder / "");
          Pairs t(*client.database, "T");
          for (int32_t value = 1;; ++value) {
            t.Put(i, value);
            reported[i] = value;
            ++commits;
          }
        });
        EXPECT_EQ(end, kCommunicationLost);
      });
    }
    EXPECT_TRUE(ComesTrue([&] { return commits > kClients; }));
    server.Kill();
  }

  TnxServerEngine restarted;
  Start(restarted);
  const Pairs::Map stored = Pairs(*Client(restarted, folder / "").database, "T").Walk();
  for (const auto& [id, value] : stored) EXPECT_GE(value, reported.at(static_cast<size_t>(id)));
  const auto told = std::ranges::count_if(reported, [](const auto& value) { return value > 0; });
  EXPECT_GE(std::ssize(stored), told);
}

}  // namespace
}  // namespace nx
