#include "engine/protocol/wire/message_header.h"

#include <algorithm>

#include "engine/base/error.h"
#include "engine/base/locale/code_page.h"
#include "engine/base/text.h"

namespace nx {
namespace {

enum Flag : uint8_t { mfErrorText = 1, mfWideErrorText = 2 };

constexpr size_t kCountLength = sizeof(uint32_t);

std::string Block(size_t count, Bytes characters) {
  std::string block(kCountLength, '\0');
  Store<uint32_t>(std::as_writable_bytes(std::span(block)), 0, static_cast<uint32_t>(count));
  return block.append(reinterpret_cast<const char*>(characters.data()), characters.size());
}

// Cuts the text so that it fits into `room` bytes, but never within a surrogate pair.
std::u16string_view Cut(std::u16string_view text, size_t room) {
  if (text.size() <= room / 2) return text;
  text = text.substr(0, room / 2);
  const bool half = !text.empty() && (text.back() & 0xFC00) == 0xD800;
  return text.substr(0, text.size() - (half ? 1 : 0));
}

}  // namespace

TnxMessageHeader TnxMessageHeader::Load(Bytes from) {
  return {.ClientTransportID = nx::Load<uint32_t>(from, 0),
          .SessionID = nx::Load<uint32_t>(from, 4),
          .HeaderVersion = nx::Load<uint8_t>(from, 8),
          .Priority = nx::Load<int8_t>(from, 9),
          .Flags = nx::Load<uint8_t>(from, 10),
          .MsgID = nx::Load<uint32_t>(from, 12),
          .TotalLength = nx::Load<uint32_t>(from, 16),
          .PartCount = nx::Load<uint32_t>(from, 20),
          .ErrorCode = nx::ErrorCode{nx::Load<uint16_t>(from, 24)},
          .Kind = nx::Load<TnxMessageKind>(from, 26),
          .CompressType = nx::Load<uint8_t>(from, 27),
          .UncompressedLength = nx::Load<uint32_t>(from, 28)};
}

std::array<std::byte, TnxMessageHeader::kLength> TnxMessageHeader::Store() const {
  std::array<std::byte, kLength> to{};
  nx::Store<uint32_t>(to, 0, ClientTransportID);
  nx::Store<uint32_t>(to, 4, SessionID);
  nx::Store<uint8_t>(to, 8, HeaderVersion);
  nx::Store<int8_t>(to, 9, Priority);
  nx::Store<uint8_t>(to, 10, Flags);
  nx::Store<uint32_t>(to, 12, MsgID);
  nx::Store<uint32_t>(to, 16, TotalLength);
  nx::Store<uint32_t>(to, 20, PartCount);
  nx::Store<uint16_t>(to, 24, static_cast<uint16_t>(ErrorCode));
  nx::Store<TnxMessageKind>(to, 26, Kind);
  nx::Store<uint8_t>(to, 27, CompressType);
  nx::Store<uint32_t>(to, 28, UncompressedLength);
  return to;
}

std::string TakeErrorText(TnxMessageHeader& header, size_t room) {
  header.Flags = 0;
  const ConvertedException& left = GetLastConvertedException();
  if (header.ErrorCode == ErrorCode::kSuccess || header.HeaderVersion == 0 ||
      left.code != header.ErrorCode || left.message.empty())
    return {};
  const std::u16string wide = ToUtf16(left.message);
  (void)nxSetMessage(ErrorCode::kSuccess, {});
  room -= kCountLength;
  if (header.HeaderVersion == 1) {
    header.Flags = mfErrorText;
    std::vector<std::byte> text(std::min(room, wide.size() * 4));
    text.resize(CodePage::For(0).Encode(wide, text).size);
    return Block(text.size(), text);
  }
  header.Flags = mfErrorText | mfWideErrorText;
  const std::u16string_view text = Cut(wide, room);
  return Block(text.size(), std::as_bytes(std::span(text)));
}

bool ReadErrorText(const TnxMessageHeader& header, Bytes& rest) {
  (void)nxSetMessage(ErrorCode::kSuccess, {});
  if (header.HeaderVersion == 0 || (header.Flags & mfErrorText) == 0) return true;
  if (rest.size() < kCountLength) return false;
  const bool wide = (header.Flags & mfWideErrorText) != 0;
  const uint64_t length = uint64_t{nx::Load<uint32_t>(rest)} * (wide ? 2 : 1);
  rest = rest.subspan(kCountLength);
  if (length > rest.size()) return false;
  const Bytes text = rest.first(length);
  rest = rest.subspan(length);
  if (wide) {
    std::u16string units(text.size() / 2, u'\0');
    std::ranges::copy(text, std::as_writable_bytes(std::span(units)).begin());
    (void)nxSetMessage(header.ErrorCode, ToUtf8(units));
  } else {
    (void)nxSetMessage(header.ErrorCode, FromAnsi(AnsiText(text)));
  }
  return true;
}

}  // namespace nx
