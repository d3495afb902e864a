/*
 * Runs real listeners and discoveries against each other on a port of the test's own. One test
 * checks that a discovery finds a server that starts later, the other that the listener answers
 * just the names a client's discovery would use.
 */
#include "engine/protocol/pipe/mailslot_discovery.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <list>

#include "engine/base/error_testing.h"
#include "engine/protocol/socket/local_sockets.h"
#include "engine/protocol/transport/discovery_testing.h"

namespace nx {
namespace {

using namespace std::chrono_literals;
using namespace std::string_literals;

const TnxBroadcastReply kServer{"Škola", *nxStrToGuid("{01234567-89AB-CDEF-0123-456789ABCDEF}"),
                                31100};

TEST(MailslotDiscovery, FindsTheServerOfThisMachine) {
  const uint16_t port = OwnPort();
  FoundServers found;
  TnxNamedPipeActiveBroadcast run("client", port, found, 10ms);  // waits for a server to come
  const TnxNamedPipeBroadcastListener server("server", port, kServer);
  // The listener has added the host to the name; of the GUID, the expected text has the first
  // eight digits.
  EXPECT_EQ(found.WaitFor(1).at(0), "Škola@" + GetComputerName() + " 01234567 31100");
  run.Stop();
  // The first listener still holds the mailslot of this port, so a second one can't be created.
  EXPECT_EQ(CodeOf([&] { TnxNamedPipeBroadcastListener("other", port, kServer); }),
            ErrorCode::kOsError);
}

// Whoever can write to the server's mailslot must not make the server write wherever he likes.
TEST(MailslotDiscovery, AnswersOnlyToMailslotsOfClients) {
  const uint16_t port = OwnPort();
  const std::string host = "\\\\" + GetComputerName();
  const std::string folder = fmt::format("\\mailslot\\VuzovIZ\\1.0\\{}\\", port);
  // All but the last are near misses: another folder, missing or malformed numbers, one number too
  // many, and the right shape under another port.
  const std::string names[] = {
      folder + "Other",
      folder + "Client\\",
      folder + "Client\\1",
      folder + "Client\\1_",
      folder + "Client\\1_2x",
      folder + "Client\\1_2_3",
      fmt::format("\\mailslot\\VuzovIZ\\1.0\\{}\\Client\\1_2", port + 1),
      folder + "Client\\1_2",
  };
  // Declared before the slots, so that it is destroyed after the threads that add to it.
  Arrivals<std::string> arrivals;
  std::list<DatagramThread> slots;
  for (const std::string& name : names)
    slots.emplace_back("slot", CreateMailslot(name, "slot"),
                       [&](const Socket&, const Datagram& datagram) {
                         // Here name means the element of names, not a loop copy, so the capture
                         // stays valid after the loop.
                         arrivals.Add(name + ": " + AsText(datagram.content));
                       });
  {
    const TnxNamedPipeBroadcastListener server("server", port, kServer);
    const auto ask = [&](const std::string& request) {
      WriteMailslot(folder + "Server", AsBytes(request + "\0"s));
    };
    // The good name without a host, and then with a foreign host, must get no answer either.
    ask(names[7]);
    ask("\\\\elsewhere" + names[7]);
    for (const std::string& name : names) ask(host + name);
    // The one good request was written last. Its answer is awaited before the block ends and the
    // listener goes away.
    arrivals.WaitFor(1);
  }
  // The listener is gone by now, so a wrong answer would already lie in its slot ahead of "end"
  // and show up among the arrivals.
  for (const std::string& name : names) WriteMailslot(name, AsBytes("end"s));
  std::vector<std::string> expected;
  for (const std::string& name : names) expected.push_back(name + ": end");
  // The answer has Š as the single byte 8A. The literal is split before "31100" because "\0"
  // followed by "31" would be read as one octal escape, and the suffix keeps the zeros inside the
  // text.
  expected.push_back(names[7] + ": \x8Akola@" + GetComputerName() +
                     "\0{01234567-89AB-CDEF-0123-456789ABCDEF}\0"
                     "31100\0"s);
  EXPECT_THAT(arrivals.WaitFor(expected.size()), testing::UnorderedElementsAreArray(expected));
}

}  // namespace
}  // namespace nx
