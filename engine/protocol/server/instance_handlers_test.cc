#include <gtest/gtest.h>

#include "engine/base/hex_testing.h"
#include "engine/base/service/component_info.h"
#include "engine/protocol/remoting/channel.h"
#include "engine/protocol/remoting/register_remoting.h"
#include "engine/protocol/server/exchange_testing.h"
#include "engine/protocol/server/handlers.h"
#include "engine/protocol/server/silent_client_testing.h"

namespace nx {
namespace {

using namespace std::string_literals;

const std::string kContext =
    "0a10000000b603d44b9ec7a347baaf7df5577e773c"
    "0201"
    "0d";
const std::string kObjects = "0a10000000560dd44d2a40a4419d68207a1b78768e";

std::string Of(const Guid& guid) { return "0a10000000" + hex::Of(guid.bytes); }

class InstanceHandlersTest : public ExchangeTest {
 protected:
  InstanceHandlersTest() {
    RegisterRemoting();
    message::AddInstanceHandlers(dispatcher);
  }

  // Who can serve the class, the path, class and interface, the client's process.
  [[nodiscard]] std::string Asking(const std::string& path, const Guid& class_id) const {
    return "0201" + kObjects + Digits(Str(path)) + Of(class_id) +
           Of(InxComponentInfo31000::kInterfaceID) + Of(client_process);
  }
  std::string Answer(uint32_t number, const std::string& request, TnxSessionID asking) {
    const ServingSilentClient context(*transport);
    const std::vector<std::byte> body = hex::Read(request);
    const auto answer = dispatcher.Process({asking, number, body});
    return answer->code == ErrorCode::kSuccess
               ? hex::Of(answer->body.Memory())
               : fmt::format("{:x}", static_cast<uint32_t>(answer->code));
  }

  message::Dispatcher dispatcher;
  const Guid client_process = nxNewGuid();
};

TEST_F(InstanceHandlersTest, GiveAClientTheEnginesInfo) {
  const std::string reply =
      Answer(0x161, kContext + Asking("<ServerEngine>", TnxComponentInfo::kClassID), client);
  // The exit and the object's own half of the path are random.
  const std::string process = Of(ProcessIdentity());
  ASSERT_EQ(reply.size(), 2 * (5 + 3 * 21 + 3 + 2 * 21 + 1 + 2));
  EXPECT_EQ(reply.substr(0, 2 * 26), "0400000000" + process);
  EXPECT_EQ(reply.substr(2 * 47, 2 * 45), kObjects +
                                              "01"
                                              "0201" +
                                              process);
  EXPECT_EQ(reply.substr(2 * 113),
            "00"
            "0201");
  EXPECT_EQ(TnxChannelExit::Count(), 0u) << "the session has ended with its context";
}

TEST_F(InstanceHandlersTest, RefuseWhatIsntThere) {
  const std::string good = Asking("<ServerEngine>", TnxComponentInfo::kClassID);
  const std::string other_version = kContext.substr(0, kContext.size() - 4) +
                                    "02"
                                    "0d";
  EXPECT_EQ(Answer(0x161, other_version + good, client), "80010110");
  EXPECT_EQ(Answer(0x161, kContext + good, client + 1), "80070006");
  EXPECT_EQ(Answer(0x261, kContext + "0205" + good, client), "0406000780");
  EXPECT_EQ(Answer(0x161, kContext + Asking("Nobody", TnxComponentInfo::kClassID), client),
            "0402400080");
  EXPECT_EQ(Answer(0x161,
                   kContext +
                       "03810"
                       "00a10080000" +
                       std::string(2 * 129 * 16, '0'),
                   client),
            "0457000780");
  EXPECT_EQ(Answer(0x161, kContext + good.substr(2), client), "3ca1");
}

}  // namespace
}  // namespace nx
