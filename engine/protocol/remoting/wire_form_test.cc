// What the two sides of a remoted call write, byte for byte, and what they make of bytes that no
// proper peer would send.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <deque>

#include "engine/base/error_testing.h"
#include "engine/base/hex_testing.h"
#include "engine/protocol/remoting/channel.h"
#include "engine/protocol/remoting/invoke_registry.h"
#include "engine/protocol/remoting/register_remoting.h"
#include "engine/protocol/remoting/remote_interfaces.h"
#include "engine/protocol/remoting/remoting_client.h"
#include "engine/protocol/remoting/sampler_testing.h"

namespace nx {
namespace {

const std::string kContext =
    "0a10000000b603d44b9ec7a347baaf7df5577e773c"
    "0201";
const std::string kInvokable = "0a1000000008e7d2034c2a7d478ead214f46c7178f";
const std::string kObjects = "0a10000000560dd44d2a40a4419d68207a1b78768e";
const std::string kSamplerID =
    "0a10000000"
    "22222222222222222222222222222222";

std::string Of(const Guid& guid) { return "0a10000000" + hex::Of(guid.bytes); }

// Answers with what it is told, and remembers what it was asked.
class Session final : public InxSessionRequests {
 public:
  explicit Session(TnxSessionID id = 1) : id_(id) {}
  ErrorCode RequestDirect(uint32_t message, Bytes request, TnxMemoryStream& reply) override {
    EXPECT_EQ(message, expected_message);
    requests.push_back(hex::Of(request));
    if (replies.empty()) return ErrorCode::kCommunicationLost;
    reply.Write(hex::Read(replies.front()));
    reply.Seek(0, TnxStream::Origin::kStart);
    replies.pop_front();
    return ErrorCode::kSuccess;
  }
  TnxSessionNotifications& SessionNotifications() override { return notifications; }
  [[nodiscard]] SessionAddress Address() const override { return {nullptr, id_}; }

  uint32_t expected_message = 0x1201;
  std::deque<std::string> requests;
  std::deque<std::string> replies;
  TnxSessionNotifications notifications;

 private:
  const TnxSessionID id_;
};

class WireFormTest : public testing::Test {
 protected:
  WireFormTest() {
    RegisterRemoting();
    InvokeRegistry().RegisterInterface<InxListener>();
    InvokeRegistry().RegisterInterface<InxSafeSampler>();
  }
  ~WireFormTest() override { session->notifications.Disconnected(); }

  const std::shared_ptr<Session> session = std::make_shared<Session>();
};

// An object of this process, and a peer that calls it.
class ServedObjectTest : public WireFormTest {
 protected:
  // Behind the call context, up to the command.
  [[nodiscard]] std::string ToExit() const {
    return Of(ProcessIdentity()) + Of(exit->GetIdentity());
  }
  [[nodiscard]] std::string Calling(const std::string& operation) const {
    const TnxObjectIdentity& object = stub->RoutingPath().back();
    return kContext + "0d" + ToExit() + "0201" + "0201" + Of(object.oiServerID) +
           Of(object.oiInstanceID) + operation;
  }
  std::string Answer(const std::string& request, TnxSessionID from = 1) {
    std::vector<std::byte> body = hex::Read(request);
    TnxStaticMemoryStream stream(body);
    TnxMemoryStream reply;
    const ErrorCode code = ServeChannelRequest({nullptr, from}, stream, reply);
    return code == ErrorCode::kSuccess ? hex::Of(reply.Memory())
                                       : std::to_string(static_cast<uint32_t>(code));
  }

  const std::shared_ptr<InxInterface> sampler = MakeSampler();
  const std::shared_ptr<InxClassStub> stub =
      ClassStubFactoryRegistry().All().front()->CreateStub({}, sampler);
  const std::shared_ptr<TnxChannelExit> exit = TnxChannelExit::Create({session, nxNewGuid()}, stub);
  const std::string query = "0200" + kSamplerID + "0201" + kInvokable;
  // Split("a b"): the interface, who serves it, versions, slot, parameters, stack, values.
  const std::string split = "0201" + kSamplerID + kInvokable +
                            "0201"
                            "0200"
                            "0208"
                            "0204"
                            "0204"
                            "1203000000"
                            "610020006200";
};

TEST_F(ServedObjectTest, AnswersEachOperation) {
  EXPECT_EQ(Answer(Calling(split)), "0409000180");  // nobody has asked for the interface
  EXPECT_EQ(Answer(Calling(query)), "0400000000" + kInvokable + "0201");
  EXPECT_EQ(Answer(Calling(split)),
            "0400000000"
            "1201000000"
            "6100"
            "1201000000"
            "6200");
  const std::string unknown =
      "0a10000000"
      "99999999999999999999999999999999";
  const std::string several =
      "0202"
      "01" +
      kSamplerID + "0201" + kInvokable + unknown + "0201" + kInvokable + "00";
  EXPECT_EQ(Answer(Calling(several)),
            "0401000000"
            "0200" +
                kInvokable +
                "0201"
                "0402400080");
  EXPECT_EQ(Answer(kContext + "0d" + ToExit() + "0200"), "0400000000");
  EXPECT_EQ(Answer(Calling(split)), "0408010180");
  EXPECT_EQ(TnxChannelExit::Count(), 0u);
}

TEST_F(ServedObjectTest, RefusesWhatItCantServe) {
  const auto with = [](std::string text, const std::string& part, const std::string& other) {
    EXPECT_NE(text.find(part), std::string::npos) << part;
    return text.replace(text.find(part), part.size(), other);
  };
  ASSERT_EQ(Answer(Calling(query)).substr(0, 10), "0400000000");
  const std::string good = Calling(split);
  const std::string exit_id = Of(exit->GetIdentity());
  std::string wrong_check = exit_id;
  wrong_check.back() = wrong_check.back() == '0' ? '1' : '0';
  const struct {
    std::string request;
    std::string answer;
  } kCases[] = {
      {with(good, kContext, Of(Guid()) + "0201"), "0411010180"},
      {with(good, kContext + "0d", kContext.substr(0, kContext.size() - 2) + "020d"), "0410010180"},
      {with(good, Of(ProcessIdentity()), Of(Guid())), "0409000180"},
      {with(good, exit_id, wrong_check), "0411010180"},
      {with(good, exit_id, Of(MakeInstanceIdentity(CheckWord::kLast))), "0408010180"},
      {with(good, exit_id + "0201", exit_id + "0202"), "0409000180"},          // command
      {with(good, exit_id + "02010201", exit_id + "02010202"), "0409000180"},  // version
      {with(good, Of(stub->RoutingPath().back().oiInstanceID), Of(Guid())), "0409000180"},
      {with(good, "0201" + kSamplerID, "0203" + kSamplerID), "0409000180"},  // operation
      {with(good, "020002080204", "020102080204"), "0407010180"},            // kind of call
      {with(good, "020802040204", "027f02040204"), "0407010180"},            // slot
      {with(good, "020802040204", "020802050204"), "0409000180"},            // parameters
      {with(good, "020802040204", "020802040208"), "0409000180"},            // stack
      {good.substr(0, good.size() - 2), "15521"},
      {Calling("0200" + kSamplerID + "0381000a10080000") + std::string(2 * 129 * 16, '0'),
       "0457000780"},  // 129 identities
  };
  for (const auto& [request, answer] : kCases) EXPECT_EQ(Answer(request), answer) << request;
  EXPECT_EQ(Answer(good, 2), "0408010180") << "another session";

  DisconnectObjectStub(*sampler);
  EXPECT_EQ(Answer(good), "04fd010480");
  session->notifications.Disconnected();
  EXPECT_EQ(Answer(good), "0408010180");
  EXPECT_EQ(TnxChannelExit::Count(), 0u);
}

// An object elsewhere, of which this process gets a reference.
class ProxyTest : public WireFormTest {
 protected:
  // Reads a reference, followed by the value 5.
  std::shared_ptr<InxInterface> ReadReference(const Guid& interface_id) {
    std::vector<std::byte> reference = hex::Read(Of(Guid()) + kObjects +
                                                 "01"
                                                 "0201" +
                                                 Of(process) + Of(object) + "00" + Of(exit) +
                                                 "0201"
                                                 "0205");
    TnxStaticMemoryStream stream(reference);
    TnxInterfaceReader reader(stream, {session, process});
    auto proxy = reader.ReadInterface(interface_id);
    EXPECT_EQ(reader.ReadInteger(), 5);
    return proxy;
  }

  // Without the call context, whose last half is random.
  std::string NextRequest() {
    const std::string context = kContext +
                                "01"
                                "0201" +
                                Of(ProcessIdentity()) + "0a10000000";
    const std::string request = session->requests.front();
    session->requests.pop_front();
    EXPECT_EQ(request.substr(0, context.size()), context);
    return request.substr(context.size() + 32);
  }

  const Guid process = nxNewGuid();
  const Guid object = MakeInstanceIdentity(CheckWord::kLast);
  const Guid exit = MakeInstanceIdentity(CheckWord::kLast);
  const std::string to_exit = "00" + Of(process) + Of(exit);
  const std::string to_object = to_exit +
                                "0201"
                                "0201" +
                                Of(process) + Of(object);
  const std::string listener_id =
      "0a10000000"
      "11111111111111111111111111111111";
};

TEST_F(ProxyTest, AsksForEachInterfaceOnceAndLetsGo) {
  session->replies = {"0400000000" + kInvokable + "0201",
                      "0400000000"
                      "1201000000"
                      "6100"
                      "1201000000"
                      "6200",
                      "0400000000"};
  auto sampler = nxQueryInterface<InxSampler>(ReadReference(InxSampler::kInterfaceID));
  std::string head;
  std::string tail;
  sampler->Split("a b", head, tail);
  EXPECT_EQ(head + tail, "ab");
  sampler = nullptr;

  EXPECT_EQ(NextRequest(), to_object + "0200" + kSamplerID + "0201" + kInvokable);
  EXPECT_EQ(NextRequest(), to_object + "0201" + kSamplerID + kInvokable +
                               "0201"
                               "0200"
                               "0208"
                               "0204"
                               "0204"
                               "1203000000"
                               "610020006200");
  EXPECT_EQ(NextRequest(), to_exit + "0200");
  EXPECT_TRUE(session->requests.empty());
}

TEST_F(ProxyTest, AsksForSeveralInterfacesAtOnce) {
  const auto proxy = nxQueryInterface<IMultiQI>(ReadReference(InxInterface::kInterfaceID));
  session->replies = {
      "0401000000"
      "0200" +
      kInvokable +
      "0201"
      "0402400080"};
  IMultiQI::Query queries[] = {{InxSampler::kInterfaceID}, {Guid()}, {InxListener::kInterfaceID}};
  EXPECT_EQ(proxy->QueryMultipleInterfaces(queries), HResult::S_FALSE);
  EXPECT_NE(queries[0].interface, nullptr);
  EXPECT_EQ(queries[1].status, HResult::E_NOINTERFACE) << "nobody here could call it";
  EXPECT_EQ(queries[2].status, HResult::E_NOINTERFACE);
  EXPECT_EQ(NextRequest(), to_object +
                               "0202"
                               "01" +
                               kSamplerID + "0201" + kInvokable + listener_id + "0201" +
                               kInvokable + "00");
  EXPECT_NE(nxQueryInterface<InxSampler>(proxy), nullptr) << "known now";
  EXPECT_TRUE(session->requests.empty());
}

TEST_F(ProxyTest, EndsWithItsSession) {
  session->replies = {"0400000000" + kInvokable + "0201"};
  auto listener = nxQueryInterface<InxListener>(ReadReference(InxListener::kInterfaceID));
  EXPECT_EQ(CodeOf([&] { listener->Hear("a"); }), ErrorCode::kCommunicationLost);
  session->notifications.Disconnected();
  session->requests.clear();
  EXPECT_EQ(CodeOf([&] { listener->Hear("a"); }),
            static_cast<ErrorCode>(HResult::RPC_E_DISCONNECTED));
  listener = nullptr;
  EXPECT_TRUE(session->requests.empty()) << "there is nobody left to tell";
}

// Where the server itself makes objects.
TEST_F(WireFormTest, AClassActivatorOutlivesItsClient) {
  struct SessionComponent final : TnxStateComponent, InxSessionHolder {
    ~SessionComponent() override { PrepareDestroy(); }
    [[nodiscard]] std::string_view ClassName() const override { return "SessionComponent"; }
    std::shared_ptr<InxSessionRequests> SessionRequests() override { return requests; }
    std::shared_ptr<InxSessionRequests> requests;
  } component;
  component.requests = session;
  std::shared_ptr<InxClassActivator> activator;
  std::shared_ptr<InxInterface> instance;
  const InstanceRequest request{Guid(), InxSampler::kInterfaceID};
  {
    TnxRemotingClient client;
    client.SetSession(&component);
    activator = client.ClassActivator();
    EXPECT_THROW((void)activator->CreateInstance(request, instance), EnxStateComponentException);
    client.Open();
    const InstanceRequest wrong{Guid(), InxSampler::kInterfaceID, activator};
    EXPECT_EQ(activator->CreateInstance(wrong, instance), HResult::E_INVALIDARG);
    EXPECT_TRUE(session->requests.empty());
    session->expected_message = 0x1200;
    EXPECT_EQ(nxErrorCodeOf(activator->CreateInstance(request, instance)),
              ErrorCode::kCommunicationLost);
    const std::string sent = session->requests.front();
    EXPECT_EQ(sent.substr(sent.size() - 2 * (2 + 21 + 3 * 21)),
              "0201" + kObjects + Of(Guid()) + kSamplerID + Of(ProcessIdentity()));
  }
  EXPECT_EQ(activator->CreateInstance(request, instance), HResult::RPC_E_DISCONNECTED);
}

}  // namespace
}  // namespace nx
