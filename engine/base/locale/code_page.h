#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/bytes.h"
#include "engine/base/text.h"

namespace nx {

// Converts 8-bit text of one code page. Immutable and shared, like a Collator.
class CodePage {
 public:
  // 0 gives the process's ANSI code page. Throws kInvalidLocale for an unknown one.
  static const CodePage& For(uint16_t number);

  CodePage(const CodePage&) = delete;
  CodePage& operator=(const CodePage&) = delete;

  [[nodiscard]] uint16_t Number() const { return number_; }
  [[nodiscard]] uint32_t MaxCharacterSize() const { return max_character_size_; }
  // The characters by their byte where each has one; else null.
  [[nodiscard]] const char16_t* SingleByteTable() const {
    return max_character_size_ == 1 ? characters_.data() : nullptr;
  }

  // Malformed input becomes the replacement character.
  [[nodiscard]] std::u16string Decode(Bytes text) const;
  // Decodes into a buffer and returns the units used; throws kNumberOutOfRange when there is no
  // room.
  size_t Decode(Bytes text, std::span<char16_t> to) const;

  enum class Fit {
    kWhole,     // everything stands in the buffer
    kReplaced,  // likewise, but units that the code page lacks became "?"
    kNoRoom,    // the buffer holds as many whole characters as fit
  };
  struct Encoded {
    size_t size;  // bytes written
    Fit fit;
  };
  Encoded Encode(std::u16string_view text, MutableBytes to) const;
  // Units that the code page lacks become "?".
  [[nodiscard]] AnsiText Encode(std::u16string_view text) const;

 private:
  CodePage(uint16_t number, const char* converter);
  void AddCode(char16_t character, int code);

  uint16_t number_;
  uint32_t max_character_size_ = 1;
  std::array<char16_t, 256> characters_{};  // by byte
  std::vector<char16_t> pair_characters_;   // by lead and trail byte; empty without pairs
  // Codes by character: blocks of 256 by its low byte, found by its high byte. 0 is none.
  std::vector<std::array<uint16_t, 256>> codes_;
  std::array<uint8_t, 256> blocks_{};
};

// Between UTF-8 and the process's ANSI code page.
AnsiText ToAnsi(std::string_view text);
std::string FromAnsi(const AnsiText& text);

// Display names, as settings and messages show them. Look-ups by name ignore case.
struct NamedCodePage {
  std::string name;
  uint16_t number;
};
const std::vector<NamedCodePage>& nxCodePageList();  // sorted by name
bool nxIsKnownCodePage(uint16_t number);
std::string nxCodePageName(uint16_t number);        // "<Unknown>" when there is none
int32_t nxCodePageFromName(std::string_view name);  // -1 when there is none

}  // namespace nx
