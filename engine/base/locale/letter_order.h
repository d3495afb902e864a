#pragma once

#include <unicode/uversion.h>

#include <cstdint>
#include <string_view>
#include <vector>

#include "engine/base/bytes.h"

U_NAMESPACE_BEGIN
class RuleBasedCollator;
U_NAMESPACE_END

namespace nx {

class Collator;

// One byte for each letter of a text in Latin script, many times cheaper than a sort key. The bytes
// compare like the texts do in everything but accents and case, so that the collator is needed only
// where two texts have the same letters. Two characters may make one letter, as "ch" does in Czech.
//
// Immutable; belongs to its collator. It knows no character at all for orders that skip symbols,
// put another script first, or make one letter of three characters.
class LetterOrder {
 public:
  explicit LetterOrder(const Collator& collator);

  struct Head {
    uint64_t letters = 0;  // the first one in the highest byte; filled up with zeros
    bool more = false;     // letters follow
    bool known = true;     // else the text has a character that isn't in the table
  };
  // The letters from the number 8 * depth on. The text is UTF-16, or 8-bit text if the characters
  // of its code page are given by their byte.
  [[nodiscard]] Head HeadOf(Bytes text, const char16_t* characters, uint32_t depth) const;

  // What the first letters that differ say about two texts whose first `same` characters are the
  // same: -1 or 1, or 0 where the collator has to be asked. The texts are given as for HeadOf.
  // After the character at `same` each may end with a zero.
  [[nodiscard]] int Compare(Bytes a, Bytes b, const char16_t* characters, size_t same) const;

  // The same number for all texts that the collator calls equal. Mostly it is the same for texts
  // that differ in accents or case, too.
  [[nodiscard]] uint64_t HashOf(std::u16string_view text) const;

 private:
  // What one character, or a pair of them, stands for.
  struct Letters {
    [[nodiscard]] bool IsOneLetter() const { return count == 1 && known && !begins_pair; }
    // 0 if there is none left.
    uint32_t TakeFirst() { return count == 0 ? 0 : ranks >> 8 * --count & 0xFF; }

    uint32_t ranks = 0;  // a byte for each, the last one lowest
    uint8_t count = 0;
    bool known = false;
    bool begins_pair = false;
  };
  struct Pair {
    char16_t first;
    char16_t second;
    Letters letters;
  };

  // The letters of the character at `i`, or of the pair that begins there. Moves `i` behind them.
  template <typename Characters>
  [[nodiscard]] Letters Next(size_t size, Characters at, size_t& i) const;
  [[nodiscard]] bool BeginsPair(char16_t c) const {
    return c < single_.size() && single_[c].begins_pair;
  }
  [[nodiscard]] bool Knows(char16_t c) const { return c < single_.size() && single_[c].known; }
  // Whether the character leaves the letter before it as it is. So does the zero behind a text.
  [[nodiscard]] bool StandsAlone(char16_t c) const { return c == 0 || Knows(c); }
  template <typename Characters>
  [[nodiscard]] int CompareFrom(size_t from, size_t size_a, Characters at_a, size_t size_b,
                                Characters at_b) const;
  static const icu::RuleBasedCollator& RulesOf(const Collator& collator);
  template <typename Characters>
  [[nodiscard]] Head ReadHead(size_t size, Characters at, uint32_t depth) const;

  const Collator& collator_;       // lives as long as the process, like all of them
  std::vector<uint32_t> weights_;  // of the letters, by their bytes less one
  std::vector<Letters> single_;    // by character
  std::vector<Pair> pairs_;
};

}  // namespace nx
