#include "engine/protocol/pool/test_server_testing.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <array>
#include <chrono>
#include <utility>
#include <vector>

#include "engine/base/error.h"
#include "engine/base/hex_testing.h"
#include "engine/base/thread/thread_context.h"
#include "engine/protocol/transport/login_key_testing.h"
#include "engine/protocol/wire/login_block.h"
#include "engine/protocol/wire/multipart.h"

namespace nx {
namespace {

using enum TnxMessageKind;

std::array<std::byte, 4> Number(uint32_t number) {
  std::array<std::byte, 4> bytes;
  Store<uint32_t>(bytes.data(), number);
  return bytes;
}

}  // namespace

ErrorCode TestHandler::bchAddSession(TnxBaseTransport& /*transport*/, const Login& login,
                                     TnxSessionID& session, int32_t& server_version) {
  const std::lock_guard lock(mutex_);
  last_user_ = login.user_name;
  if (login.password != "secret") return ErrorCode::kUnknownUser;
  session = ++last_session_;
  sessions_.insert(session);
  server_version = nxEngineVersion;
  return ErrorCode::kSuccess;
}

ErrorCode TestHandler::RemoveSession(TnxBaseTransport& /*transport*/, TnxSessionID session) {
  const std::lock_guard lock(mutex_);
  EXPECT_EQ(sessions_.erase(session), 1U);
  failed_.erase(session);
  return ErrorCode::kSuccess;
}

void TestHandler::SessionFailed(TnxBaseTransport& /*transport*/, TnxSessionID session) {
  const std::lock_guard lock(mutex_);
  EXPECT_TRUE(failed_.insert(session).second);
  changed_.notify_all();
}

std::optional<Answer> TestHandler::ProcessMessage(const TnxDataMessage& message) {
  ++served_;
  Answer answer{message.msg_id};
  answer.SetBody(message.data);
  switch (message.msg_id) {
    case kEcho:
      break;
    case kSilent:
      return std::nullopt;
    case kFail:
      throw EnxBaseException(ErrorCode::kTableDoesNotExist, "no table");
    case kWait:
      Wait(message.session_id);
      break;
    case kCallBack:
      answer.code = TnxBaseTransport::GetCurrentSessionCallback()->RequestDirect(
          kEcho, message.data, answer.body);
      break;
    case kOtherNumber:
      answer.number = kMultipart;
      break;
    default:
      ADD_FAILURE() << "message " << message.msg_id;
  }
  return answer;
}

std::optional<std::shared_ptr<void>> TestHandler::TakeMemory(TnxSessionID /*session*/,
                                                             uint64_t bytes, bool /*alone*/) {
  const std::lock_guard lock(mutex_);
  if (bytes > memory_) {
    lacked_memory_ = true;
    changed_.notify_all();
    return std::nullopt;
  }
  memory_ -= bytes;
  return std::shared_ptr<void>(nullptr, [this, bytes](void*) { memory_ += bytes; });
}

void TestHandler::AwaitLackOfMemory() {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [&] { return lacked_memory_; });
}

void TestHandler::Wait(TnxSessionID session) {
  std::unique_lock lock(mutex_);
  ++waiting_;
  changed_.notify_all();
  // Looks now and then whether it was called off, as waits in the engine do.
  while (!released_ && !failed_.contains(session) && !IsThreadCancelled())
    changed_.wait_for(lock, std::chrono::milliseconds(50));
  --waiting_;
  changed_.notify_all();
}

void TestHandler::Release() {
  const std::lock_guard lock(mutex_);
  released_ = true;
  changed_.notify_all();
}

void TestHandler::AwaitWaiting(int count) {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [&] { return waiting_ == count; });
}

size_t TestHandler::Sessions() const {
  const std::lock_guard lock(mutex_);
  return sessions_.size();
}

std::string TestHandler::LastUser() const {
  const std::lock_guard lock(mutex_);
  return last_user_;
}

std::string RawClient::Next() {
  Bytes body;
  try {
    if (!channel_->Receive(last_, body)) return "gone";
  } catch (const EnxBaseException&) {
    return "gone";
  }
  return fmt::format("{} {}{}{}", static_cast<int>(last_.Kind),
                     static_cast<uint32_t>(last_.ErrorCode), body.empty() ? "" : " ",
                     hex::Of(body));
}

void RawClient::Connect(uint32_t heartbeat_interval) {
  channel_->Send({.Kind = mkConnect}, Number(heartbeat_interval));
  Bytes body;
  ASSERT_TRUE(channel_->Receive(last_, body));
  ASSERT_EQ(last_.Kind, mkConnectReply);
  ASSERT_EQ(body.size(), 4U);
  client = last_.ClientTransportID;
  marker = Load<uint32_t>(body);
}

std::string RawClient::Attach(const RawClient& other) {
  client = other.client;
  marker = other.marker;
  return Ask({.ClientTransportID = client, .Kind = mkAttach}, Number(marker));
}

std::string RawClient::LogIn(std::string_view password) {
  const auto block =
      LoginCipher(kTestLoginKey).Encode({.user_name = "Žofie", .password = std::string(password)});
  const std::string answer =
      Ask({.ClientTransportID = client, .MsgID = 1, .Kind = mkSessionOpen}, block);
  if (last_.ErrorCode == ErrorCode::kSuccess) session = last_.SessionID;
  return answer;
}

void RawClient::SendRequest(uint32_t message, Bytes body) {
  Send({.ClientTransportID = client, .SessionID = session, .MsgID = message, .Kind = mkRequest},
       body);
}

void PlayExchanges(TestHandler& handler,
                   const std::function<std::unique_ptr<MessageChannel>()>& connect) {
  // Stand for the numbers that a server gives out.
  enum : uint32_t { kOwn = 0xAAAA0001, kOther, kNone = 0x12345678 };
  enum Then { kGoesOn, kEnds };
  struct Row {
    std::string_view what;
    TnxMessageHeader message;
    std::string_view body;
    std::string_view answer;  // empty for none
    int served = 0;
    Then then = kGoesOn;
  };
  const auto request = [](uint32_t client, uint32_t session, uint32_t number,
                          TnxMessageKind kind = mkRequest) {
    return TnxMessageHeader{
        .ClientTransportID = client, .SessionID = session, .MsgID = number, .Kind = kind};
  };
  TnxMessageHeader from_the_future = request(kOwn, kOwn, TestHandler::kEcho);
  from_the_future.HeaderVersion = 3;
  TnxMessageHeader future_post = from_the_future;
  future_post.Kind = mkPost;
  TnxMessageHeader packed = request(kOwn, kOwn, TestHandler::kEcho);
  packed.CompressType = 9;
  packed.UncompressedLength = 100;

  const Row kRows[] = {
      {"a request", request(kOwn, kOwn, TestHandler::kEcho), "0102", "2 0 0102", 1},
      {"without a body", request(kOwn, kOwn, TestHandler::kEcho), "", "2 0", 1},
      {"nobody answers", request(kOwn, kOwn, TestHandler::kSilent), "", "2 15522", 1},
      {"its handler throws", request(kOwn, kOwn, TestHandler::kFail), "",
       "2 10024 080000006e006f0020007400610062006c006500", 1},  // "no table"
      {"another client's session", request(kOwn, kOther, TestHandler::kEcho), "", "2 9990"},
      {"another client", request(kOther, kOther, TestHandler::kEcho), "", "2 9990"},
      {"no client", request(0, kOwn, TestHandler::kEcho), "", "2 9990"},
      {"no session", request(kOwn, kNone, TestHandler::kEcho), "", "2 9990"},
      {"a newer version", from_the_future, "", "255 12039"},
      {"an unknown packing", packed, "0102", "gone", 0, kEnds},
      {"an unknown kind", request(kOwn, kOwn, 5, TnxMessageKind{99}), "", "255 12289"},

      {"a post", request(kOwn, kOwn, TestHandler::kEcho, mkPost), "01", "", 1},
      {"a post that fails", request(kOwn, kOwn, TestHandler::kFail, mkPost), "", "", 1},
      {"a post to no session", request(kOwn, kNone, TestHandler::kEcho, mkPost), "", ""},
      {"a post of a newer version", future_post, "", ""},
      {"a heartbeat", request(kOwn, 0, 0, mkHeartbeat), "", ""},
      {"another client's end of a session", request(kOther, kOther, 0, mkSessionClose), "", ""},
      {"its session by this client", request(kOwn, kOther, 0, mkSessionClose), "", ""},

      {"a second registration", request(kOwn, 0, 0, mkConnect), "00000000", "11 9990"},
      {"an attach", request(kOther, 0, 0, mkAttach), "00000000", "11 9990"},
      {"a login without a block", request(kOwn, 0, 1, mkSessionOpen), "0102", "21 9986"},
      {"callbacks of another client", request(kOther, 0, 0, mkCallbackRegister), "", "31 9986"},
      {"callbacks of nobody", request(kNone, 0, 0, mkCallbackRegister), "", "31 9990"},
  };

  RawClient other(connect());
  other.Connect();
  ASSERT_TRUE(other.LogIn().starts_with("21 0 "));
  for (const Row& row : kRows) {
    SCOPED_TRACE(row.what);
    RawClient peer(connect());
    peer.Connect();
    ASSERT_TRUE(peer.LogIn().starts_with("21 0 "));
    const int served = handler.Served();

    TnxMessageHeader message = row.message;
    const auto real = [](uint32_t& number, uint32_t own, uint32_t others) {
      if (number == kOwn) number = own;
      if (number == kOther) number = others;
    };
    real(message.ClientTransportID, peer.client, other.client);
    real(message.SessionID, peer.session, other.session);
    peer.Send(message, hex::Read(row.body));
    if (!row.answer.empty()) {
      EXPECT_EQ(peer.Next(), row.answer);
    }
    // Nothing else may have been sent: the next message must be the answer to the next request.
    if (row.then == kGoesOn) {
      EXPECT_EQ(peer.Request(TestHandler::kEcho, hex::Read("0a0b")), "2 0 0a0b");
      EXPECT_EQ(handler.Served() - served - 1, row.served);
    }
  }
  EXPECT_EQ(other.Request(TestHandler::kEcho), "2 0");

  // Before a login 64 KB are the most. Then other connections of the client may send more, too.
  const std::vector<std::byte> most(MessageChannel::kBlockLength - TnxMessageHeader::kLength);
  const std::vector<std::byte> more(most.size() + 1);
  RawClient stranger(connect());
  stranger.Connect();
  EXPECT_EQ(stranger.Request(TestHandler::kEcho, most), "2 9990");
  EXPECT_EQ(stranger.Request(TestHandler::kEcho, more), "gone");
  RawClient first(connect());
  RawClient second(connect());
  first.Connect();
  first.marker ^= 1;
  EXPECT_EQ(second.Attach(first), "11 9990");
  EXPECT_EQ(second.LastHeader().ClientTransportID, 0U);
  EXPECT_EQ(second.Next(), "gone");
  first.marker ^= 1;
  RawClient third(connect());
  EXPECT_EQ(third.Attach(first), "11 0");
  first.LogIn();
  third.session = first.session;
  EXPECT_EQ(third.Request(TestHandler::kSilent, more), "2 15522");
}

}  // namespace nx
