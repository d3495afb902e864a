#include "engine/protocol/wire/message_channel.h"

#include <gtest/gtest.h>

#include <string>
#include <thread>
#include <vector>

#include "engine/base/error.h"
#include "engine/base/error_testing.h"
#include "engine/protocol/wire/channel_pair_testing.h"

namespace nx {
namespace {

using enum Framing;

// A request with the number 0x322, as far as its length.
const std::string kStart =
    "00000000"
    "00000000"
    "02000000"
    "22030000";
// What follows the length of a message on a stream, and of one that is sent in one part.
const std::string kEnd =
    "00000000"
    "0000"
    "01"
    "00"
    "00000000";
const std::string kOnePart =
    "01000000"
    "0000"
    "01"
    "00"
    "00000000";
const std::string kTwoParts =
    "02000000"
    "0000"
    "01"
    "00"
    "00000000";

std::string Filling(size_t bytes) {
  std::string digits;
  while (bytes-- > 0) digits += "5a";
  return digits;
}

struct Received {
  const char* what;
  Framing framing;
  std::vector<std::string> written;  // by one call each; then the peer leaves
  std::vector<size_t> bodies;        // their lengths
  bool refused;                      // after those
};

const Received kReceived[] = {
    {"nothing", kStream, {}, {}, false},
    {"no body", kStream, {kStart + "20000000" + kEnd}, {0}, false},
    {"a header in pieces",
     kStream,
     {"0000", kStart.substr(4), "23000000" + kEnd, "5a5a5a"},
     {3},
     false},
    {"two messages at once, and a third by and by",
     kStream,
     {kStart + "21000000" + kEnd + "5a" + kStart + "20000000" + kEnd + kStart,
      "22000000" + kEnd + "5a5a"},
     {1, 0, 2},
     false},
    {"a full block between small messages",
     kStream,
     {kStart + "21000000" + kEnd + "5a" + kStart + "00000100" + kEnd + Filling(65504),
      kStart + "20000000" + kEnd},
     {1, 65504, 0},
     false},
    {"the longest", kStream, {kStart + "80841e00" + kEnd + Filling(1999968)}, {1999968}, false},
    {"longer than allowed", kStream, {kStart + "81841e00" + kEnd + Filling(1999969)}, {}, true},
    {"shorter than its header", kStream, {kStart + "1f000000" + kEnd}, {}, true},
    {"an end within the header", kStream, {kStart}, {}, true},
    {"an end within the body", kStream, {kStart + "22000000" + kEnd + "5a"}, {}, true},

    {"nothing", kParts, {}, {}, false},
    {"one part",
     kParts,
     {kStart + "21000000" + kOnePart + "5a", kStart + "20000000" + kOnePart},
     {1, 0},
     false},
    {"a full part", kParts, {kStart + "e0ff0000" + kOnePart + Filling(65472)}, {65472}, false},
    {"one byte more",
     kParts,
     {kStart + "e1ff0000" + kTwoParts + Filling(65472), "5a"},
     {65473},
     false},
    {"a header in pieces", kParts, {"0000", kStart.substr(4), "20000000" + kOnePart}, {}, true},
    {"no count of parts", kParts, {kStart + "20000000" + kEnd}, {}, true},
    {"more parts than the length has",
     kParts,
     {kStart + "21000000" + kTwoParts + "5a", "5a"},
     {},
     true},
    {"fewer parts than the length has",
     kParts,
     {kStart + "e1ff0000" + kOnePart + Filling(65472), "5a"},
     {},
     true},
    {"a long first part", kParts, {kStart + "21000000" + kOnePart + "5a5a"}, {}, true},
    {"a short first part",
     kParts,
     {kStart + "e1ff0000" + kTwoParts + Filling(65471), "5a5a"},
     {},
     true},
    {"a long last part",
     kParts,
     {kStart + "e1ff0000" + kTwoParts + Filling(65472), "5a5a"},
     {},
     true},
    {"no last part", kParts, {kStart + "e1ff0000" + kTwoParts + Filling(65472)}, {}, true},
    {"longer than allowed", kParts, {kStart + "ffffffff" + "22000100" + kEnd.substr(8)}, {}, true},
};

TEST(MessageChannel, KeepsOnlyTheHeaderOfALongMessageThatIsntAdmitted) {
  for (const Framing framing : {kStream, kParts}) {
    ChannelWithPeer ends(framing);
    const std::string end = framing == kParts ? kTwoParts : kEnd;
    const std::string next = kStart + "21000000" + (framing == kParts ? kOnePart : kEnd) + "5a";
    const std::jthread writer([&] {
      ends.peer.Write(kStart + "02000100" + end + Filling(65472));
      ends.peer.Write(Filling(34));
      ends.peer.Write(next);
    });
    TnxMessageHeader header;
    Bytes rest;
    std::vector<uint32_t> asked;
    const auto refuse = [&](const TnxMessageHeader& of) {
      asked.push_back(of.TotalLength);
      return false;
    };
    ASSERT_TRUE(ends.channel.Receive(header, rest, refuse));
    EXPECT_EQ(header.TotalLength, 65538u);
    EXPECT_TRUE(rest.empty());
    ASSERT_TRUE(ends.channel.Receive(header, rest, refuse));
    EXPECT_EQ(hex::Of(rest), "5a");
    EXPECT_EQ(asked, std::vector{65538u});
  }
}

TEST(MessageChannel, ReceivesWholeMessagesAndRefusesTheRest) {
  for (const Received& row : kReceived) {
    SCOPED_TRACE(std::string(row.what) + (row.framing == kParts ? ", in parts" : ""));
    ChannelWithPeer ends(row.framing);
    ends.channel.SetLongest(2'000'000);
    const std::jthread writer([&] {
      IgnoreFailure([&] {
        for (const std::string& digits : row.written) ends.peer.Write(digits);
      });
      ends.peer.Leave();
    });
    TnxMessageHeader header;
    Bytes rest;
    for (const size_t length : row.bodies) {
      ASSERT_TRUE(ends.channel.Receive(header, rest));
      EXPECT_EQ(header.MsgID, 0x322u);
      EXPECT_EQ(hex::Of(rest), Filling(length));
    }
    bool received = false;
    const ErrorCode code = CodeOf([&] { received = ends.channel.Receive(header, rest); });
    EXPECT_EQ(code, row.refused ? ErrorCode::kCommunicationLost : ErrorCode::kSuccess);
    EXPECT_FALSE(received);
    ends.channel.Shutdown();  // lets a writer go that nobody reads any more
  }
}

TEST(MessageChannel, SendsTheTextOfAnErrorInTheFormOfThePeersVersion) {
  struct {
    uint8_t version;
    ErrorCode left_for;
    const char* flags_and_length;
    const char* text;
  } const kRows[] = {
      {2, ErrorCode::kOsError,
       "0300"
       "22030000"
       "29000000",
       "02000000"
       "5a017a00"},
      {1, ErrorCode::kOsError,
       "0100"
       "22030000"
       "27000000",
       "02000000"
       "8c7a"},
      {0, ErrorCode::kOsError,
       "0000"
       "22030000"
       "21000000",
       ""},
      {2, ErrorCode::kTimeout,
       "0000"
       "22030000"
       "21000000",
       ""},
  };
  for (const auto& row : kRows) {
    ChannelWithPeer ends(kStream);
    (void)nxSetMessage(row.left_for, "Śz");
    ends.channel.Send({.ClientTransportID = 0x01020304,
                       .SessionID = 0x05060708,
                       .HeaderVersion = row.version,
                       .Priority = -2,
                       .MsgID = 0x322,
                       .ErrorCode = ErrorCode::kOsError,
                       .Kind = TnxMessageKind::mkReply,
                       .CompressType = 7,
                       .UncompressedLength = 0x0a0b0c0d},
                      std::array{std::byte{0x5a}});
    EXPECT_EQ(ends.peer.Read(), std::string("04030201"
                                            "08070605") +
                                    hex::Of(std::array{std::byte{row.version}}) + "fe" +
                                    row.flags_and_length +
                                    "00000000"
                                    "272b"
                                    "02"
                                    "07"
                                    "0d0c0b0a" +
                                    row.text + "5a");
  }
}

TEST(MessageChannel, CutsMessagesIntoPartsBehindTheTextOfTheirError) {
  const std::string pair = "𝄞";  // two units
  struct {
    std::string text;
    size_t body;
    std::vector<size_t> parts;
    uint32_t units;  // that are left of the text
  } const kRows[] = {
      {"", 65472, {65504}, 0},
      {"", 65473 + 65504, {65504, 65504, 1}, 0},
      {std::string(48, 'x'), 65372, {65504}, 48},
      {std::string(48, 'x'), 65373, {65504, 1}, 48},
      {std::string(40000, 'x'), 5, {65504, 5}, 32734},
      {std::string(32733, 'x') + pair, 5, {65504, 3}, 32733},
  };
  for (const auto& row : kRows) {
    ChannelWithPeer ends(kParts);
    (void)nxSetMessage(ErrorCode::kOsError, row.text);
    ends.channel.Send({.ErrorCode = ErrorCode::kOsError}, std::vector<std::byte>(row.body));
    std::vector<std::byte> first = hex::Read(ends.peer.Read());
    std::vector<size_t> parts = {first.size()};
    while (parts.size() < row.parts.size()) parts.push_back(ends.peer.Read().size() / 2);
    EXPECT_EQ(parts, row.parts);
    const TnxMessageHeader header = TnxMessageHeader::Load(first);
    EXPECT_EQ(header.PartCount, row.parts.size());
    EXPECT_EQ(header.Flags, row.units == 0 ? 0 : 3);
    if (row.units != 0) {
      EXPECT_EQ(Load<uint32_t>(first, 32), row.units);
    }
  }
}

TEST(MessageChannel, LeavesTheTextOfAnErrorForTheReadersThread) {
  struct {
    const char* what;
    uint8_t version;
    uint8_t flags;
    const char* rest;
    const char* text;  // null when it is cut short
    size_t body;
  } const kRows[] = {
      {"in UTF-16", 2, 3,
       "02000000"
       "5a017a00"
       "01",
       "Śz", 1},
      {"in the code page", 1, 1,
       "02000000"
       "8c7a"
       "01",
       "Śz", 1},
      {"none", 2, 0,
       "02000000"
       "5a017a00"
       "01",
       "", 9},
      {"not known to the version", 0, 3,
       "02000000"
       "5a017a00"
       "01",
       "", 9},
      {"without its length", 2, 3, "020000", nullptr, 0},
      {"without its end", 2, 3,
       "02000000"
       "5a017a",
       nullptr, 0},
      {"with a length that overflows", 2, 3,
       "01000080"
       "5a01",
       nullptr, 0},
  };
  for (const auto& row : kRows) {
    SCOPED_TRACE(row.what);
    (void)nxSetMessage(ErrorCode::kOsError, "of other work");
    const std::vector<std::byte> bytes = hex::Read(row.rest);
    Bytes rest = bytes;
    ASSERT_EQ(ReadErrorText({.HeaderVersion = row.version,
                             .Flags = row.flags,
                             .ErrorCode = ErrorCode::kRecordLocked},
                            rest),
              row.text != nullptr);
    if (row.text == nullptr) continue;
    EXPECT_EQ(GetLastConvertedException().message, row.text);
    EXPECT_EQ(rest.size(), row.body);
  }
}

TEST(MessageChannel, SendsAMessageThatCanWaitInFrontOfTheNextOne) {
  for (const Framing framing : {kStream, kParts}) {
    ChannelWithPeer ends(framing);
    const std::string& end = framing == kStream ? kEnd : kOnePart;
    const std::vector<std::byte> body(1, std::byte{0x5A});
    const TnxMessageHeader header{.MsgID = 0x322, .Kind = TnxMessageKind::mkRequest};
    ends.channel.SendWithNext(header, body);
    ends.channel.Send(header, {});
    ends.channel.Send(header, {});
    ends.channel.Shutdown();
    std::string sent;
    for (std::string bytes; !(bytes = ends.peer.Read()).empty();) sent += bytes;
    const std::string without_body = kStart + "20000000" + end;
    EXPECT_EQ(sent, kStart + "21000000" + end + "5a" + without_body + without_body);
  }
}

}  // namespace
}  // namespace nx
