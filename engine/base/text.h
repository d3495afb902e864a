#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "engine/base/bytes.h"

namespace nx {

// Names, messages, SQL text and paths are UTF-8 in std::string. Text values of columns and SQL
// expressions are UTF-16 in std::u16string. 8-bit text in a code page is an AnsiText.

// 8-bit text as it is stored or sent: bytes that mean something only together with a code page.
// Converted to and from real text by the functions of code_page.h alone.
class AnsiText {
 public:
  AnsiText() = default;
  explicit AnsiText(Bytes bytes)
      : bytes_(reinterpret_cast<const char*>(bytes.data()), bytes.size()) {}

  [[nodiscard]] Bytes Content() const { return std::as_bytes(std::span(bytes_)); }
  [[nodiscard]] size_t Size() const { return bytes_.size(); }
  [[nodiscard]] bool Empty() const { return bytes_.empty(); }

  friend bool operator==(const AnsiText&, const AnsiText&) = default;

 private:
  std::string bytes_;
};

// Between the two Unicode forms. Malformed input (a lone surrogate, a broken sequence) becomes
// U+FFFD, so the result is always well-formed.
std::u16string ToUtf16(std::string_view text);
std::string ToUtf8(std::u16string_view text);

// How many bytes at the start are ASCII, which reads the same in every encoding the engine knows.
size_t AsciiPrefix(std::string_view text);

// The number of UTF-16 units that ToUtf16 would return: how the engine counts characters wherever a
// limit or a position of a text is meant.
size_t Utf16Length(std::string_view text);

// Comparisons by bytes in which the letters a to z equal A to Z and nothing else is folded: for
// names of classes, fields, tables, settings and keywords. Returns below, at or above zero.
constexpr char AsciiUpper(char c) {
  return c >= 'a' && c <= 'z' ? static_cast<char>(c - ('a' - 'A')) : c;
}
constexpr char16_t AsciiUpper(char16_t c) {
  return c >= u'a' && c <= u'z' ? static_cast<char16_t>(c - (u'a' - u'A')) : c;
}
int CompareIgnoringAsciiCase(std::string_view a, std::string_view b);
bool EqualIgnoringAsciiCase(std::string_view a, std::string_view b);

// Order for maps and sorted lists of names.
struct LessIgnoringAsciiCase {
  using is_transparent = void;
  bool operator()(std::string_view a, std::string_view b) const {
    return CompareIgnoringAsciiCase(a, b) < 0;
  }
};

// Without the blanks and control characters (up to and including U+0020) at both ends.
std::string_view Trim(std::string_view text);

}  // namespace nx
