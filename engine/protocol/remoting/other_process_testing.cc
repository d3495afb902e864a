#include "engine/protocol/remoting/other_process_testing.h"

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <string>

#include "engine/protocol/remoting/channel.h"
#include "engine/protocol/remoting/invoke_registry.h"
#include "engine/protocol/remoting/register_remoting.h"
#include "engine/protocol/remoting/sampler_testing.h"
#include "engine/protocol/transport/login_key_testing.h"
#include "engine/protocol/transport/message_streams.h"

namespace nx {
namespace {

// What a server is asked beside the calls of its objects.
enum Question : uint32_t { kGetSampler = 1, kCountExits = 2 };

// "PIPE PORT", with the port of its server for a client, and 0 for a server.
constexpr const char* kTask = "NX_OTHER_PROCESS";

void RegisterSampler() {
  RegisterRemoting();
  InvokeRegistry().RegisterInterface<InxListener>();
  InvokeRegistry().RegisterInterface<InxSafeSampler>();
}

class SamplerHandler final : public TnxBaseCommandHandler {
 public:
  ~SamplerHandler() override { PrepareDestroy(); }
  [[nodiscard]] std::string_view ClassName() const override { return "SamplerHandler"; }
  [[nodiscard]] Guid GetServerGuid() const override { return {}; }
  [[nodiscard]] std::string GetServerName() const override { return "sampler"; }

  ErrorCode bchAddSession(TnxBaseTransport& /*transport*/, const Login& /*login*/,
                          TnxSessionID& session, int32_t& server_version) override {
    session = ++sessions_;
    server_version = nxEngineVersion;
    return ErrorCode::kSuccess;
  }
  ErrorCode RemoveSession(TnxBaseTransport& /*transport*/, TnxSessionID /*session*/) override {
    return ErrorCode::kSuccess;
  }
  void SessionFailed(TnxBaseTransport& /*transport*/, TnxSessionID /*session*/) override {}

  std::optional<Answer> ProcessMessage(const TnxDataMessage& message) override {
    TnxDataMessageStream request(message.data);
    Answer answer{message.msg_id};
    answer.code = ServeRemotedRequest(request, answer.body, [&](auto& reader, auto& writer) {
      if (message.msg_id == kGetSampler) {
        writer.SetPeer({TnxBaseTransport::GetCurrentSessionCallback(), reader.ReadGuid()});
        writer.WriteGuid(ProcessIdentity());
        writer.WriteInterface(MakeSampler());
      } else {
        writer.WriteInteger(static_cast<int64_t>(TnxChannelExit::Count()));
      }
      return HResult::S_OK;
    });
    return answer;
  }

 private:
  std::atomic<TnxSessionID> sessions_ = 0;
};

void Tell(int pipe, uint16_t port) {
  ASSERT_EQ(write(pipe, &port, sizeof(port)), ssize_t{sizeof(port)});
  for (;;) pause();
}

// The other process.
TEST(OtherProcess, DISABLED_Runs) {
  const char* const task = std::getenv(kTask);
  ASSERT_NE(task, nullptr);
  char* rest = nullptr;
  const auto pipe = static_cast<int>(std::strtol(task, &rest, 10));
  const auto port = static_cast<uint16_t>(std::strtol(rest, nullptr, 10));
  RegisterSampler();
  if (port != 0) {
    const auto session = std::make_shared<SamplerSession>(port);
    const auto sampler = SamplerSession::Sampler<InxSampler>(session);
    return Tell(pipe, 0);
  }
  SamplerHandler handler;
  TnxWinsockTransport server;
  server.SetMode(TnxTransportMode::nxtmListen);
  server.SetCommandHandler(&handler);
  server.SetPort(0);
  server.SetListenAddresses({"127.0.0.1"});
  // Gives up a lost client at once.
  server.SetLostConnectionTimeout(1);
  server.SetWatchdogInterval(10);
  server.Open();
  Tell(pipe, server.Port());
}

}  // namespace

OtherProcess::OtherProcess(Role role, uint16_t server_port) {
  int pipes[2];
  if (pipe(pipes) != 0) std::abort();
  std::string task =
      fmt::format("{}={} {}", kTask, pipes[1], role == Role::kClient ? server_port : 0);
  char program[] = "/proc/self/exe";
  char filter[] = "--gtest_filter=OtherProcess.DISABLED_Runs";
  char disabled[] = "--gtest_also_run_disabled_tests";
  char brief[] = "--gtest_brief=1";
  char* const arguments[] = {program, filter, disabled, brief, nullptr};
  char* const environment[] = {task.data(), nullptr};
  process_ = fork();
  if (process_ == 0) {
    execve(program, arguments, environment);
    _exit(1);
  }
  close(pipes[1]);
  EXPECT_EQ(read(pipes[0], &port_, sizeof(port_)), ssize_t{sizeof(port_)});
  close(pipes[0]);
}

OtherProcess::~OtherProcess() {
  kill(process_, SIGKILL);
  waitpid(process_, nullptr, 0);
}

SamplerSession::SamplerSession(uint16_t port) {
  RegisterSampler();
  transport_.SetServerNameRuntime("sampler@127.0.0.1");
  transport_.SetPort(port);
  transport_.SetCallbackThreadCount(1);
  transport_.Open();
  int32_t version = 0;
  EXPECT_EQ(transport_.SessionOpen(0, {}, session_, version), ErrorCode::kSuccess);
}

SamplerSession::~SamplerSession() {
  notifications_.Disconnected();
  transport_.SessionClosed(0, session_, 0);
}

ErrorCode SamplerSession::RequestDirect(uint32_t message, Bytes request, TnxMemoryStream& reply) {
  return TakeAnswer(
      transport_.PostRequest({.session = session_, .msg_id = message, .body = request}), message,
      reply);
}

std::shared_ptr<InxInterface> SamplerSession::GetSampler(
    const std::shared_ptr<SamplerSession>& session, const Guid& interface_id) {
  TnxInterfacedRequestWriter request({session, {}});
  request.WriteGuid(ProcessIdentity());
  const auto reply = request.Send(kGetSampler);
  reply->SetPeer({session, reply->ReadGuid()});
  return reply->ReadInterface(interface_id);
}

int32_t SamplerSession::CountExits(const std::shared_ptr<SamplerSession>& session) {
  return TnxInterfacedRequestWriter({session, {}}).Send(kCountExits)->ReadInteger();
}

}  // namespace nx
