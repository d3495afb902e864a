#include "engine/base/stream/base64.h"

#include <algorithm>
#include <cstdint>

#include "engine/base/error.h"

namespace nx {
namespace {

constexpr std::string_view kAlphabet =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr uint32_t kOutsider = 61;

uint32_t Value(char c) {
  const size_t value = kAlphabet.find(c);
  return value == kAlphabet.npos ? kOutsider : static_cast<uint32_t>(value);
}

}  // namespace

std::string StrToBase64(Bytes bytes) {
  const size_t groups = std::max<size_t>(1, (bytes.size() + 2) / 3);
  std::string text;
  text.reserve(4 * groups);
  for (size_t group = 0; group < groups; ++group) {
    uint32_t bits = 0;
    for (size_t i = 3 * group; i < 3 * group + 3; ++i)
      bits = bits << 8 | (i < bytes.size() ? std::to_integer<uint32_t>(bytes[i]) : 0);
    for (int shift = 18; shift >= 0; shift -= 6) text += kAlphabet[bits >> shift & 63];
  }
  const size_t filled = 3 * groups - bytes.size();
  text.resize(text.size() - filled);
  return text.append(filled, '=');
}

std::vector<std::byte> Base64ToStr(std::string_view text) {
  if (text.size() < 4 || text.size() % 4 != 0)
    throw EnxBaseException("Base64ToStr: illegal input length!");
  std::vector<std::byte> bytes;
  bytes.reserve(text.size() / 4 * 3);
  for (size_t i = 0; i < text.size(); i += 4) {
    uint32_t bits = 0;
    for (const char c : text.substr(i, 4)) bits = bits << 6 | Value(c);
    for (int shift = 16; shift >= 0; shift -= 8)
      bytes.push_back(static_cast<std::byte>(bits >> shift));
  }
  const size_t filled = text.size() - (text.find_last_not_of('=') + 1);
  bytes.erase(bytes.end() - static_cast<ptrdiff_t>(std::min(filled, bytes.size())), bytes.end());
  return bytes;
}

}  // namespace nx
