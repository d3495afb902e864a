#include "engine/base/locale/prefix_range.h"

#include <unicode/uchar.h>
#include <unicode/ucol.h>
#include <unicode/uniset.h>
#include <unicode/usetiter.h>
#include <unicode/utf16.h>

#include <algorithm>
#include <map>
#include <mutex>
#include <vector>

#include "engine/base/locale/collator.h"

namespace nx {
namespace {

using Texts = std::vector<std::u16string>;

constexpr std::u16string_view kPlainCharacters = u"0123456789abcdefghijklmnopqrstuvwxyz";
// Every locale sorts this character behind all others.
constexpr char16_t kLastCharacter = 0xFFFF;

// The runs of characters that a locale doesn't order one by one.
Texts FindContractions(LocaleId locale) {
  UErrorCode error = U_ZERO_ERROR;
  const icu::LocalUCollatorPointer collator(ucol_open(IcuLocaleName(locale).c_str(), &error));
  icu::UnicodeSet found;
  ucol_getContractionsAndExpansions(collator.getAlias(), found.toUSet(), nullptr, true, &error);
  if (U_FAILURE(error)) throw std::bad_alloc();
  Texts contractions;
  for (icu::UnicodeSetIterator item(found); item.next();) {
    const icu::UnicodeString& text = item.getString();
    if (item.isString()) contractions.emplace_back(text.getBuffer(), text.length());
  }
  return contractions;
}

const Texts& ContractionsOf(LocaleId locale) {
  static std::mutex mutex;
  static std::map<LocaleId, Texts> known;
  const std::lock_guard lock(mutex);
  const auto found = known.find(locale);
  if (found != known.end()) return found->second;
  return known.emplace(locale, FindContractions(locale)).first->second;
}

// Accents that follow may be sorted in among those at the end, also where one is part of a letter.
std::u16string_view WithoutOpenEnd(std::u16string_view prefix) {
  const auto is_open = [](char16_t c) {
    return U16_IS_SURROGATE(c) ||
           u_getIntPropertyValue(c, UCHAR_TRAIL_CANONICAL_COMBINING_CLASS) != 0;
  };
  while (!prefix.empty() && is_open(prefix.back())) prefix.remove_suffix(1);
  return prefix;
}

// The prefix, and the prefix with the rest of each contraction that begins in it. A text with the
// prefix begins with the letters of one of them.
Texts Beginnings(LocaleId locale, std::u16string_view prefix) {
  Texts beginnings = {std::u16string(prefix)};
  for (const std::u16string_view contraction : ContractionsOf(locale)) {
    for (size_t inside = 1; inside < contraction.size(); ++inside) {
      if (prefix.ends_with(contraction.substr(0, inside)))
        beginnings.emplace_back(prefix).append(contraction.substr(inside));
    }
  }
  return beginnings;
}

// A part of the prefix and one plain character, as near as can be to the limit on its one side,
// which is -1 or 1. Empty when there is none.
std::u16string NearestBeside(const Collator& letters, std::u16string_view prefix,
                             std::u16string_view limit, int side) {
  std::u16string best;
  // The last letter may have several characters.
  for (size_t kept = prefix.size(); kept-- > 0 && (best.empty() || kept + 3 >= prefix.size());) {
    for (const char16_t last : kPlainCharacters) {
      std::u16string text = std::u16string(prefix.substr(0, kept)) + last;
      if (letters.Compare(text, limit) == side &&
          (best.empty() || letters.Compare(best, text) == side))
        best = std::move(text);
    }
  }
  return best;
}

}  // namespace

PrefixRange RangeOfPrefix(LocaleId locale, uint32_t flags, std::u16string_view prefix,
                          size_t longest) {
  // What differs in its letters is in the same order whatever else counts.
  const Collator& letters = Collator::For(locale, flags | kIgnoreCase | kIgnoreNonSpace);
  const auto before = [&](std::u16string_view a, std::u16string_view b) {
    return letters.Compare(a, b) < 0;
  };
  prefix = prefix.substr(0, longest);
  Texts beginnings = Beginnings(ConvertDefaultLocale(locale), WithoutOpenEnd(prefix));
  const std::u16string least = std::ranges::min(beginnings, before);
  for (std::u16string& beginning : beginnings) beginning += kLastCharacter;

  PrefixRange range{NearestBeside(letters, prefix, least, -1),
                    NearestBeside(letters, prefix, std::ranges::max(beginnings, before), 1)};
  // "aaz" is nearer to "ab" than "aa" is.
  if (range.low.size() < longest && before(range.low + u'z', least)) range.low += u'z';
  return range;
}

}  // namespace nx
