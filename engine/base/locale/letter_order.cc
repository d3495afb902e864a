/*
 * Turns the primary weights of an ICU collator into ranks of one byte, so that texts can be
 * compared, cut into prefixes and hashed by table lookup. The constructor collects the weights of
 * the table's characters and pairs, sorts them and numbers them from 1; rank 0 is left for the end
 * of a text. Compare, HeadOf and HashOf all read texts through Next, which yields the ranks of one
 * character or pair. Where the table can't decide, Compare gives 0, HeadOf reports an unknown text
 * and HashOf works from the collator itself.
 */
#include "engine/base/locale/letter_order.h"

#include <unicode/coleitr.h>
#include <unicode/tblcoll.h>
#include <unicode/ucol.h>

#include <algorithm>
#include <bit>
#include <map>
#include <set>

#include "engine/base/locale/collator.h"

namespace nx {
namespace {

// All that the code pages of Latin script have: letters, accents on their own, punctuation, signs.
constexpr std::pair<char16_t, char16_t> kCharacters[] = {
    {0x0001, 0x017F}, {0x0192, 0x0192}, {0x0218, 0x021B}, {0x02C6, 0x02C7},
    {0x02D8, 0x02DD}, {0x2013, 0x2014}, {0x2018, 0x2022}, {0x2026, 0x2026},
    {0x2030, 0x2030}, {0x2039, 0x203A}, {0x20AC, 0x20AC}, {0x2122, 0x2122}};

bool IsInTable(char16_t c) {
  return std::ranges::any_of(kCharacters,
                             [c](auto some) { return c >= some.first && c <= some.second; });
}

// The primary weights of a text, in which accents and case make no difference.
std::vector<uint32_t> WeightsOf(const icu::RuleBasedCollator& collator, std::u16string_view text) {
  const std::unique_ptr<icu::CollationElementIterator> elements(
      collator.createCollationElementIterator(
          icu::UnicodeString(text.data(), static_cast<int32_t>(text.size()))));
  if (elements == nullptr) throw std::bad_alloc();
  constexpr int32_t kSecondHalf = 0xC0;  // of a long weight
  std::vector<uint32_t> weights;
  UErrorCode error = U_ZERO_ERROR;
  // An element has its primary weight in the upper 16 bits. A long weight comes as two elements,
  // the second one marked in its low byte: upper halves 0x2A10 and 0x5400 are joined to
  // 0x2A105400. Elements with a primary weight of 0, such as those of accents, add nothing.
  for (int32_t e; (e = elements->next(error)) != icu::CollationElementIterator::NULLORDER;) {
    const uint32_t weight = static_cast<uint32_t>(e) >> 16;
    if ((e & kSecondHalf) == kSecondHalf && !weights.empty() && (weights.back() & 0xFFFF) == 0) {
      weights.back() |= weight;
    } else if (weight != 0) {
      weights.push_back(weight << 16);
    }
  }
  return weights;
}

// The characters of the table, and the pairs of them that the order treats as one. Nothing for an
// order that the table can't stand for.
std::vector<std::u16string> Spellings(const icu::RuleBasedCollator& collator,
                                      const std::vector<std::u16string>& contractions) {
  UErrorCode error = U_ZERO_ERROR;
  // With no room for the codes, getReorderCodes still returns how many there are. The overflow
  // that it then sets in `error` doesn't matter here.
  if (collator.getAttribute(UCOL_ALTERNATE_HANDLING, error) == UCOL_SHIFTED ||
      collator.getReorderCodes(nullptr, 0, error) != 0)
    return {};
  std::vector<std::u16string> spellings;
  for (const auto& [first, last] : kCharacters)
    for (char16_t c = first; c <= last; ++c) spellings.push_back({c});

  for (const std::u16string& contraction : contractions) {
    // A contraction with a character outside the table can be left out, because a reader meets
    // that character as unknown and gives up there anyway. One of three characters within the
    // table, such as "dzs" in Hungarian, rules out the whole table, since Next looks just one
    // character ahead.
    if (!std::ranges::all_of(contraction, IsInTable)) continue;
    if (contraction.size() > 2) return {};
    spellings.push_back(contraction);
  }
  return spellings;
}

}  // namespace

// A member because `collator_` is private and Collator has LetterOrder as its friend. The cast
// throws std::bad_cast if the collator isn't rule based.
const icu::RuleBasedCollator& LetterOrder::RulesOf(const Collator& collator) {
  return dynamic_cast<const icu::RuleBasedCollator&>(*collator.collator_);
}

LetterOrder::LetterOrder(const Collator& collator) : collator_(collator) {
  const auto& rules = RulesOf(collator);
  std::map<std::u16string, std::vector<uint32_t>> weights;
  std::set<uint32_t> all;
  for (const std::u16string& spelling : Spellings(rules, collator.Contractions())) {
    const auto& its = weights[spelling] = WeightsOf(rules, spelling);
    all.insert(its.begin(), its.end());
  }
  // A rank must fit in a byte beside the 0 for the end, so 255 weights are the limit. Returning
  // here leaves `single_` empty, which makes all characters unknown and sends HashOf to the sort
  // key.
  if (weights.empty() || all.size() > UINT8_MAX) return;

  weights_.assign(all.begin(), all.end());
  // A pair comes behind its first character.
  single_.resize(weights.rbegin()->first[0] + size_t{1});
  // The order of the map matters: the entry for "c" is assigned whole, so it would wipe out
  // `begins_pair` if "ch" had come before it.
  for (const auto& [spelling, its] : weights) {
    // `ranks` has room for four bytes; a spelling with more weights is marked as unknown. Two
    // weights ranked 20 and 30 give a count of 2 and ranks of 0x141E. A spelling without weights
    // is known and has a count of 0.
    Letters letters{.count = static_cast<uint8_t>(its.size()), .known = its.size() <= 4};
    for (const uint32_t weight : its)
      letters.ranks = letters.ranks << 8 |
                      static_cast<uint32_t>(1 + std::distance(all.begin(), all.find(weight)));
    if (spelling.size() == 1) {
      single_[spelling[0]] = letters;
    } else {
      single_[spelling[0]].begins_pair = true;
      pairs_.push_back({spelling[0], spelling[1], letters});
    }
  }
}

LetterOrder::Head LetterOrder::HeadOf(Bytes text, const char16_t* characters,
                                      uint32_t depth) const {
  if (characters != nullptr)
    return ReadHead(
        text.size(), [&](size_t i) { return characters[Load<uint8_t>(text, i)]; }, depth);
  return ReadHead(
      text.size() / 2, [&](size_t i) { return Load<char16_t>(text, 2 * i); }, depth);
}

int LetterOrder::Compare(Bytes a, Bytes b, const char16_t* characters, size_t same) const {
  // `same` counts characters and not bytes, so for UTF-16 the sizes are halved and `same` is
  // passed on as it is.
  if (characters != nullptr) {
    const auto characters_of = [characters](Bytes text) {
      return [=](size_t i) { return characters[Load<uint8_t>(text, i)]; };
    };
    return CompareFrom(same, a.size(), characters_of(a), b.size(), characters_of(b));
  }
  const auto characters_of = [](Bytes text) {
    return [=](size_t i) { return Load<char16_t>(text, 2 * i); };
  };
  return CompareFrom(same, a.size() / 2, characters_of(a), b.size() / 2, characters_of(b));
}

// A character that the table lacks may change the letter before it.
template <typename Characters>
int LetterOrder::CompareFrom(size_t from, size_t size_a, Characters at_a, size_t size_b,
                             Characters at_b) const {
  while (from > 0 && BeginsPair(at_a(from - 1))) --from;
  // The step back above keeps pairs whole: for "cg" and "ch" in Czech with `same` 1, reading
  // starts again at the c. An unknown character right before the start could join with what
  // follows, which the table can't tell.
  if (from > 0 && !Knows(at_a(from - 1))) return 0;
  size_t next_a = from;
  size_t next_b = from;
  Letters a;
  Letters b;
  for (;;) {
    // Letters left over from the last character are used up before more text is read. Characters
    // without letters are passed over.
    while (a.count == 0 && next_a < size_a) {
      a = Next(size_a, at_a, next_a);
      if (!a.known) return 0;
    }
    while (b.count == 0 && next_b < size_b) {
      b = Next(size_b, at_b, next_b);
      if (!b.known) return 0;
    }
    const uint32_t rank_a = a.TakeFirst();
    const uint32_t rank_b = b.TakeFirst();
    if (rank_a != rank_b) {
      // A rank of 0 means that the text has ended, so "ab" comes before "abc". The difference
      // counts only if the next character on both sides leaves the letter alone; an accent outside
      // the table, for one, could still turn it into another letter.
      const bool sure = (next_a == size_a || StandsAlone(at_a(next_a))) &&
                        (next_b == size_b || StandsAlone(at_b(next_b)));
      return !sure ? 0 : rank_a < rank_b ? -1 : 1;
    }
    // Both texts have ended with the same letters. What is left is accents, case or ignored
    // characters, which the collator has to weigh.
    if (rank_a == 0) return 0;
  }
}

template <typename Characters>
LetterOrder::Letters LetterOrder::Next(size_t size, Characters at, size_t& i) const {
  // `i` moves on even for an unknown character, so loops over a text come to an end.
  const char16_t c = at(i++);
  if (c >= single_.size()) return {};
  if (single_[c].begins_pair && i < size) {
    const auto pair = std::ranges::find_if(
        pairs_, [c, next = at(i)](const Pair& p) { return p.second == next && p.first == c; });
    if (pair != pairs_.end()) {
      ++i;
      return pair->letters;
    }
  }
  return single_[c];
}

// A text with a character that the table lacks may equal one without it, such as a text with an
// invisible hyphen. So it is hashed by the same letters, which the collator then has to tell.
uint64_t LetterOrder::HashOf(std::u16string_view text) const {
  uint64_t hash = 0;
  const auto add = [&hash](uint32_t letter) {
    hash = (std::rotl(hash, 29) ^ letter) * 0x9E3779B97F4A7C15;
  };
  if (single_.empty()) {
    for (const std::byte one : collator_.SortKey(text)) add(std::to_integer<uint32_t>(one));
    return hash;
  }
  for (size_t i = 0; i < text.size();) {
    // The short way for the usual case. A character that may begin a pair has to go through Next,
    // which looks at the one behind it.
    if (const char16_t c = text[i]; c < single_.size() && single_[c].IsOneLetter()) {
      add(single_[c].ranks);
      ++i;
      continue;
    }
    const Letters letters = Next(
        text.size(), [text](size_t at) { return text[at]; }, i);
    if (letters.known) {
      // Highest byte first, so that a character of two letters hashes like those letters written
      // one by one.
      for (int left = letters.count; left-- > 0;) add(letters.ranks >> 8 * left & 0xFF);
      continue;
    }
    // Starts over for the whole text, since the unknown character may have changed letters already
    // added. Weights in the table are added by their rank, as above, so a text with an ignored
    // character gets the hash of the same text without it.
    hash = 0;
    for (const uint32_t weight : WeightsOf(RulesOf(collator_), text)) {
      const auto known = std::ranges::lower_bound(weights_, weight);
      const bool is_known = known != weights_.end() && *known == weight;
      add(is_known ? static_cast<uint32_t>(1 + (known - weights_.begin())) : weight);
    }
    return hash;
  }
  return hash;
}

// Reads one letter more than is wanted, since a character that the table lacks may change the one
// before it.
template <typename Characters>
LetterOrder::Head LetterOrder::ReadHead(size_t size, Characters at, uint32_t depth) const {
  const uint32_t wanted = 8 * (depth + 1);
  uint64_t head = 0;
  uint32_t count = 0;
  for (size_t i = 0; i < size;) {
    const Letters letters = Next(size, at, i);
    if (!letters.known) return {.known = false};
    // With 8 wanted, 7 read and a character of two letters, there is room for one: the first is
    // taken and the second shows that more follow. Earlier letters have been shifted out at the
    // top, so the last eight remain. The widening to 64 bits is needed when there is no room, as a
    // shift by 32 is undefined for a 32-bit value.
    if (count + letters.count > wanted) {
      const uint32_t room = wanted - count;
      return {head << 8 * room | uint64_t{letters.ranks} >> 8 * (letters.count - room), true};
    }
    head = head << 8 * letters.count | letters.ranks;
    count += letters.count;
  }
  // Three letters at depth 0 are shifted by 40 bits to the top. If eight or more are missing, the
  // text has no letters at this depth, and a shift by 64 would be undefined.
  return {wanted - count >= 8 ? 0 : head << 8 * (wanted - count)};
}

}  // namespace nx
