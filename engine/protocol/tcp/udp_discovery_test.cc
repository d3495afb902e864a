#include "engine/protocol/tcp/udp_discovery.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <fstream>
#include <future>
#include <thread>

#include "engine/base/error.h"
#include "engine/protocol/transport/discovery_testing.h"

namespace nx {
namespace {

using namespace std::chrono_literals;
using namespace std::string_literals;
using testing::Each;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::IsSupersetOf;
using enum Ipv4Address;

const Guid kGuid = *nxStrToGuid("{01234567-89AB-CDEF-0123-456789ABCDEF}");
const TnxBroadcastReply kServer{"Škola", kGuid, 31100};
const std::string kAnswer =
    "Vovev/nxWinsock/Server:\x8Akola\0{01234567-89AB-CDEF-0123-456789ABCDEF}\0"
    "31100\0"s;

TEST(UdpDiscovery, TheServerAnswersRequestsTwiceAndNothingElse) {
  const uint16_t port = OwnPort();
  Arrivals<std::string> arrivals;
  const DatagramThread client(
      "client", BindUdp(port + 1, "client"),
      [&](const Socket&, const Datagram& datagram) { arrivals.Add(AsText(datagram.content)); });
  const auto send = [&](const std::string& text, uint16_t to) {
    SendUdp(client.GetSocket(), {kLoopback, to}, kLoopback, AsBytes(text));
  };
  {
    const TnxWinsockServerBroadcastThread server("server", port, {kAll}, kServer);
    send("Vovev/nxWinsock/Clients", port);
    send("", port);
    send("Vovev/nxWinsock/Client\0"s + std::string(398, 'x'), port);
    send("VOVEV/NXWINSOCK/CLIENT", port);
    send("Vovev/nxWinsock/Client\0more"s, port);
    arrivals.WaitFor(4);
  }
  send("the end", port + 1);
  EXPECT_THAT(arrivals.WaitFor(5), ElementsAre(kAnswer, kAnswer, kAnswer, kAnswer, "the end"));
}

TEST(UdpDiscovery, TheClientReadsAnswersWithinTheirDatagram) {
  const uint16_t port = OwnPort();
  FoundServers answers;
  TnxWinsockActiveBroadcast run("client", port, {kLoopback}, answers, 1h);
  const Socket server = BindUdp(0, "server");
  const std::string texts[] = {
      "Vovev/nxWinsock/Server:\0\0"
      "1\0"s,                       // no name
      "Vovev/nxWinsock/Client\0"s,  // no answer
      "Vovev/nxWinsock/Server:A\0{0123}\0"
      "31100\0"s,                           // no GUID
      "VOVEV/nxwinsock/server:B\0\0x1\0"s,  // no number
      "Vovev/nxWinsock/Server:C"s,          // an early end
      kAnswer,
  };
  for (const std::string& text : texts)
    SendUdp(server, {kLoopback, static_cast<uint16_t>(port + 1)}, kLoopback, AsBytes(text));
  EXPECT_THAT(answers.WaitFor(3), ElementsAre("B@127.0.0.1 00000000 0", "C@127.0.0.1 00000000 0",
                                              "Škola@127.0.0.1 01234567 31100"));
  run.Stop();
}

constexpr int kMayNot = 77;

// A command of the system, in the network of the calling thread.
bool Run(const std::string& command) {
  return std::system((command + " >/dev/null 2>&1").c_str()) == 0;
}

bool EnterOwnNetwork() {
  if (unshare(CLONE_NEWNET) == 0) return true;
  const std::string same_user = "0 " + std::to_string(geteuid()) + " 1";
  if (unshare(CLONE_NEWUSER | CLONE_NEWNET) != 0) return false;
  std::ofstream("/proc/self/uid_map") << same_user;
  return true;
}

constexpr uint16_t kOnAll = 16000;
constexpr uint16_t kOnTwo = 16100;
constexpr uint16_t kOnLoopback = 16200;
const Ipv4Address kClientsAddress = *ParseAddress("10.99.0.1");
const Ipv4Address kServersAddress = *ParseAddress("10.99.0.2");
const Ipv4Address kServersSecondAddress = *ParseAddress("10.99.0.3");

void BroadcastFromTheClient() {
  FoundServers on_all;
  FoundServers on_two;
  FoundServers on_loopback;
  const auto run = [](uint16_t port, FoundServers& answers) {
    return std::make_unique<TnxWinsockActiveBroadcast>("client", port, HostAddresses(), answers,
                                                       20ms);
  };
  const auto third = run(kOnLoopback, on_loopback);
  const auto first = run(kOnAll, on_all);
  const auto second = run(kOnTwo, on_two);
  EXPECT_THAT(on_all.WaitFor(4), Each("Škola@10.99.0.2 01234567 31100"));
  EXPECT_THAT(on_two.WaitFor(4),
              IsSupersetOf({"Škola@10.99.0.2 01234567 31100", "Škola@10.99.0.3 01234567 31100"}));
  EXPECT_THAT(on_loopback.WaitFor(0), IsEmpty());
}

// A request that may have come through a router gets no answer.
void AskFromANetworkFarAway() {
  const std::string request = "Vovev/nxWinsock/Client";
  Arrivals<Ipv4Address> answered;
  const DatagramThread client(
      "client", BindUdp(kOnAll + 1, "client"),
      [&](const Socket&, const Datagram& datagram) { answered.Add(datagram.destination); });
  for (const Ipv4Address from : {*ParseAddress("192.0.2.1"), kClientsAddress})
    SendUdp(client.GetSocket(), {kServersAddress, kOnAll}, from, AsBytes(request));
  EXPECT_THAT(answered.WaitFor(2), ElementsAre(kClientsAddress, kClientsAddress));
}

// The calling thread is on the client's machine, and a second one on the server's.
int TryBetweenMachines() {
  if (!EnterOwnNetwork()) return kMayNot;
  std::promise<pid_t> server_thread;
  std::promise<bool> connected;
  std::promise<void> started;
  std::promise<void> done;
  const std::jthread server([&] {
    if (!EnterOwnNetwork()) return server_thread.set_value(0);
    server_thread.set_value(gettid());
    if (!connected.get_future().get()) return;
    EXPECT_TRUE(
        Run("ip link set lo up && ip link set far up && ip address add 10.99.0.2/24 dev far && "
            "ip address add 10.99.0.3/24 dev far && ip route add 192.0.2.0/24 dev far"));
    const TnxWinsockServerBroadcastThread first("server", kOnAll, {kAll}, kServer);
    const TnxWinsockServerBroadcastThread second("server", kOnTwo,
                                                 {kServersAddress, kServersSecondAddress}, kServer);
    const TnxWinsockServerBroadcastThread third("server", kOnLoopback, {kLoopback}, kServer);
    started.set_value();
    done.get_future().wait();
  });
  const pid_t thread = server_thread.get_future().get();
  const bool may = thread != 0 &&
                   Run("ip link add near type veth peer name far netns " + std::to_string(thread));
  connected.set_value(may);
  if (!may) return kMayNot;
  EXPECT_TRUE(
      Run("ip link set near up && ip address add 10.99.0.1/24 dev near && "
          "ip address add 192.0.2.1/32 dev near"));
  started.get_future().wait();
  BroadcastFromTheClient();
  AskFromANetworkFarAway();
  done.set_value();
  return testing::Test::HasFailure() ? 1 : 0;
}

TEST(UdpDiscovery, FindsServersOnOtherMachinesOfTheNetwork) {
  const pid_t child = fork();
  if (child == 0) _exit(TryBetweenMachines());
  int status = -1;
  ASSERT_EQ(waitpid(child, &status, 0), child);
  if (WIFEXITED(status) && WEXITSTATUS(status) == kMayNot)
    GTEST_SKIP() << "This user may not make networks of his own, or there is no program \"ip\".";
  EXPECT_EQ(status, 0);
}

}  // namespace
}  // namespace nx
