#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "engine/base/bytes.h"
#include "engine/base/error_code.h"

namespace nx {

enum class TnxMessageKind : uint8_t {
  mkRequest = 1,
  mkReply = 2,
  mkPost = 3,  // a request that is never answered
  mkConnect = 10,
  mkConnectReply = 11,
  mkAttach = 12,
  mkSessionOpen = 20,
  mkSessionOpenReply = 21,
  mkSessionClose = 22,
  mkCallbackRegister = 30,
  mkCallbackRegisterReply = 31,
  mkHeartbeat = 254,
  mkError = 255,
};

// What every message begins with; docs/format/wire_format.md tells what the fields mean.
struct TnxMessageHeader {
  static constexpr size_t kLength = 32;
  static constexpr uint8_t kVersion = 2;  // the newest

  // The buffer must have at least kLength bytes.
  static TnxMessageHeader Load(Bytes from);
  [[nodiscard]] std::array<std::byte, kLength> Store() const;

  uint32_t ClientTransportID = 0;
  uint32_t SessionID = 0;
  uint8_t HeaderVersion = kVersion;
  int8_t Priority = 0;
  uint8_t Flags = 0;
  uint32_t MsgID = 0;
  uint32_t TotalLength = kLength;
  uint32_t PartCount = 0;
  nx::ErrorCode ErrorCode{};  // 16 bits of it travel
  TnxMessageKind Kind = TnxMessageKind::mkRequest;
  uint8_t CompressType = 0;
  uint32_t UncompressedLength = 0;
};

// The text of an error travels between header and body. It is the one that a thread has left for
// the code with nxSetMessage, and it is left for the reader's thread likewise.

// The block for a message with this header, empty for none; sets the header's flags. The thread's
// text is used up. Texts are cut between characters so that the block isn't longer than `room`.
std::string TakeErrorText(TnxMessageHeader& header, size_t room);
// Takes the block off the front of what came behind the header. Without one, the thread's text is
// cleared. False when the text is cut short.
[[nodiscard]] bool ReadErrorText(const TnxMessageHeader& header, Bytes& rest);

}  // namespace nx
