#include "engine/base/text.h"

#include <unicode/utf16.h>
#include <unicode/utf8.h>

#include <algorithm>

namespace nx {

size_t AsciiPrefix(std::string_view text) {
  size_t i = 0;
  for (; i + 8 <= text.size(); i += 8) {
    if (Load<uint64_t>(reinterpret_cast<const std::byte*>(text.data() + i)) & 0x8080808080808080)
      break;
  }
  while (i < text.size() && static_cast<signed char>(text[i]) >= 0) ++i;
  return i;
}

std::u16string ToUtf16(std::string_view text) {
  const size_t ascii = AsciiPrefix(text);
  std::u16string result(text.begin(), text.begin() + static_cast<ptrdiff_t>(ascii));
  const size_t size = text.size();
  for (size_t i = ascii; i < size;) {
    UChar32 c;
    U8_NEXT_OR_FFFD(text.data(), i, size, c);
    if (U_IS_BMP(c)) {
      result.push_back(static_cast<char16_t>(c));
    } else {
      result.push_back(U16_LEAD(c));
      result.push_back(U16_TRAIL(c));
    }
  }
  return result;
}

std::string ToUtf8(std::u16string_view text) {
  char16_t all_bits = 0;
  for (const char16_t unit : text) all_bits |= unit;
  if (all_bits < 0x80) return {text.begin(), text.end()};
  std::string result;
  result.reserve(text.size());
  const size_t size = text.size();
  for (size_t i = 0; i < size;) {
    UChar32 c;
    U16_NEXT_OR_FFFD(text.data(), i, size, c);
    char encoded[U8_MAX_LENGTH];
    size_t length = 0;
    U8_APPEND_UNSAFE(encoded, length, c);
    result.append(encoded, length);
  }
  return result;
}

size_t Utf16Length(std::string_view text) {
  const size_t size = text.size();
  size_t length = AsciiPrefix(text);
  for (size_t i = length; i < size;) {
    UChar32 c;
    U8_NEXT_OR_FFFD(text.data(), i, size, c);
    length += U16_LENGTH(c);
  }
  return length;
}

int CompareIgnoringAsciiCase(std::string_view a, std::string_view b) {
  const size_t common = std::min(a.size(), b.size());
  for (size_t i = 0; i < common; ++i) {
    if (a[i] == b[i]) continue;
    const auto x = static_cast<unsigned char>(AsciiUpper(a[i]));
    const auto y = static_cast<unsigned char>(AsciiUpper(b[i]));
    if (x != y) return x < y ? -1 : 1;
  }
  return a.size() == b.size() ? 0 : a.size() < b.size() ? -1 : 1;
}

bool EqualIgnoringAsciiCase(std::string_view a, std::string_view b) {
  return std::ranges::equal(
      a, b, [](char x, char y) { return x == y || AsciiUpper(x) == AsciiUpper(y); });
}

std::string_view Trim(std::string_view text) {
  const auto blank = [](char c) { return static_cast<unsigned char>(c) <= ' '; };
  while (!text.empty() && blank(text.front())) text.remove_prefix(1);
  while (!text.empty() && blank(text.back())) text.remove_suffix(1);
  return text;
}

}  // namespace nx
