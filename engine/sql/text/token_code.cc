#include "engine/sql/text/token_code.h"

#include <array>
#include <span>

#include "engine/base/text.h"

namespace nx {
namespace {

constexpr size_t kFirstWord = static_cast<size_t>(Token("COUNT"));
constexpr size_t kLongestWord =
    std::ranges::max(std::span(SqlTokenNames).subspan(kFirstWord), {}, &std::string_view::size)
        .size();

// Three letters and the length tell the words apart well enough: few share a slot.
constexpr size_t Slot(std::string_view word) {
  const auto letter = [&](size_t i) { return static_cast<unsigned char>(AsciiUpper(word[i])); };
  return letter(0) * 31u + letter(word.size() - 1) * 28u + letter(word.size() / 2) * 11u +
         word.size();
}

// Open addressing; an empty slot holds 0.
constexpr auto kWords = [] {
  std::array<uint16_t, 1024> slots = {};
  for (size_t code = kFirstWord; code < std::size(SqlTokenNames); ++code) {
    size_t slot = Slot(SqlTokenNames[code]) % slots.size();
    while (slots[slot] != 0) slot = (slot + 1) % slots.size();
    slots[slot] = static_cast<uint16_t>(code);
  }
  return slots;
}();

}  // namespace

TokenCode FindWord(std::string_view word) {
  if (word.empty() || word.size() > kLongestWord) return Token("<identifier>");
  for (size_t slot = Slot(word);; ++slot) {
    const uint16_t code = kWords[slot % kWords.size()];
    if (code == 0) return Token("<identifier>");
    if (EqualIgnoringAsciiCase(SqlTokenNames[code], word)) return TokenCode{code};
  }
}

bool IsReservedWord(std::string_view word) {
  const TokenCode code = FindWord(word);
  return code >= Token("COUNT") && code <= Token("#I");
}

}  // namespace nx
