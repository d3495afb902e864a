#include "engine/base/locale/text_mapping.h"

#include <fmt/format.h>
#include <unicode/translit.h>
#include <unicode/uchar.h>
#include <unicode/unistr.h>

#include <algorithm>
#include <memory>
#include <utility>
#include <vector>

#include "engine/base/error.h"
#include "engine/base/locale/character_category.h"
#include "engine/base/locale/letter_case.h"

namespace nx {
namespace {

constexpr uint32_t kMapSortKey = 0x400;

// Only ligatures that Unicode doesn't take apart itself. The others are folded like all compatible
// characters.
constexpr std::pair<char16_t, std::u16string_view> kLigatures[] = {
    {u'Æ', u"AE"}, {u'Þ', u"TH"}, {u'ß', u"ss"}, {u'æ', u"ae"},
    {u'þ', u"th"}, {u'Œ', u"OE"}, {u'œ', u"oe"}, {u'ẞ', u"SS"}};

bool IsEncodedLigature(char16_t c) {
  return c == u'Ĳ' || c == u'ĳ' || (c >= u'Ǆ' && c <= u'ǌ') || (c >= u'Ǳ' && c <= u'ǳ') ||
         (c >= u'ﬀ' && c <= u'ﬆ');
}

std::u16string ExpandLigatures(std::u16string_view text) {
  std::u16string expanded;
  for (const char16_t c : text) {
    const auto* known = std::ranges::find(kLigatures, c, [](const auto& l) { return l.first; });
    if (known != std::end(kLigatures)) {
      expanded += known->second;
    } else if (IsEncodedLigature(c)) {
      expanded += Simplify({&c, 1});
    } else {
      expanded += c;
    }
  }
  return expanded;
}

// In the order in which they are applied. The names are ICU's.
constexpr std::pair<uint32_t, const char16_t*> kTransliterations[] = {
    {kMapHalfwidth, u"Fullwidth-Halfwidth"},
    {kMapFullwidth, u"Halfwidth-Fullwidth"},
    {kMapSimplifiedChinese, u"Traditional-Simplified"},
    {kMapTraditionalChinese, u"Simplified-Traditional"}};
constexpr uint32_t kTransliterationFlags =
    kMapHalfwidth | kMapFullwidth | kMapSimplifiedChinese | kMapTraditionalChinese;

// Making a transliterator takes long, since it reads its rules. So all are made at the first use of
// any, and kept.
const icu::Transliterator& TransliteratorFor(size_t number) {
  using Transliterators = std::vector<std::unique_ptr<const icu::Transliterator>>;
  static const Transliterators all = [] {
    Transliterators made;
    for (const auto& [flag, name] : kTransliterations) {
      UErrorCode status = U_ZERO_ERROR;
      made.emplace_back(icu::Transliterator::createInstance(name, UTRANS_FORWARD, status));
      if (U_FAILURE(status)) throw EnxBaseException(ErrorCode::kNotSupported, u_errorName(status));
    }
    return made;
  }();
  return *all[number];
}

std::u16string Transliterate(std::u16string_view text, uint32_t flags) {
  icu::UnicodeString mapped(text.data(), static_cast<int32_t>(text.size()));
  for (size_t i = 0; i < std::size(kTransliterations); ++i)
    if ((flags & kTransliterations[i].first) != 0) TransliteratorFor(i).transliterate(mapped);
  return {mapped.getBuffer(), static_cast<size_t>(mapped.length())};
}

// Each character has one partner in the other kana, if it has one at all. ICU's transliterations
// would also spell out long vowels.
std::u16string ChangeKana(std::u16string text, uint32_t flags) {
  constexpr char16_t kDistance = u'ァ' - u'ぁ';
  const auto has_partner = [](char16_t hiragana) {
    return (hiragana >= u'ぁ' && hiragana <= u'\u3096') || hiragana == u'ゝ' || hiragana == u'ゞ';
  };
  for (char16_t& c : text) {
    const auto lower = static_cast<char16_t>(c - kDistance);
    if ((flags & kMapHiragana) != 0 && has_partner(lower)) c = lower;
    if ((flags & kMapKatakana) != 0 && has_partner(c)) c = static_cast<char16_t>(c + kDistance);
  }
  return text;
}

// With linguistic casing Turkish and Azeri have their own partners of I and i.
std::u16string ChangeCase(std::u16string_view text, uint32_t flags, LocaleId locale) {
  const bool lower = (flags & kMapLowercase) != 0;
  if (!lower && (flags & kMapUppercase) == 0) return std::u16string(text);
  std::u16string mapped = lower ? LowerCase(text) : UpperCase(text);
  constexpr LocaleId kLanguage = 0x3FF;
  constexpr LocaleId kTurkish = 0x1F;
  constexpr LocaleId kAzeri = 0x2C;
  const LocaleId language = locale & kLanguage;
  if ((flags & kMapLinguisticCasing) == 0 || (language != kTurkish && language != kAzeri))
    return mapped;
  for (size_t i = 0; i < text.size(); ++i) {
    if (lower && text[i] == u'I') mapped[i] = u'ı';
    if (lower && text[i] == u'İ') mapped[i] = u'i';
    if (!lower && text[i] == u'i') mapped[i] = u'İ';
    if (!lower && text[i] == u'ı') mapped[i] = u'I';
  }
  return mapped;
}

std::u16string Without(std::u16string text, uint32_t general_categories) {
  std::erase_if(text, [&](char16_t c) { return (U_GET_GC_MASK(c) & general_categories) != 0; });
  return text;
}

void CheckKnown(std::string_view kind, uint32_t flags, uint32_t known) {
  if ((flags & ~known) == 0) return;
  throw EnxBaseException(ErrorCode::kNotSupported,
                         fmt::format("{} flags {:#x} are not supported", kind, flags & ~known));
}

}  // namespace

std::u16string MapText(std::u16string_view text, uint32_t flags, LocaleId locale) {
  std::u16string mapped = ChangeKana(ChangeCase(text, flags, locale), flags);
  if ((flags & kTransliterationFlags) != 0) mapped = Transliterate(mapped, flags);
  if ((flags & kMapWithoutMarks) != 0)
    mapped = Precompose(Without(Decompose(mapped), U_GC_MN_MASK));
  if ((flags & kMapWithoutSymbols) != 0)
    mapped = Without(std::move(mapped), U_GC_P_MASK | U_GC_S_MASK | U_GC_Z_MASK | U_GC_CC_MASK);
  return mapped;
}

std::u16string FoldText(std::u16string_view text, uint32_t flags) {
  std::u16string folded((flags & kFoldLigatures) != 0 ? ExpandLigatures(text) : text);
  if ((flags & kFoldCompatible) != 0) folded = Simplify(folded);
  if ((flags & kFoldPrecompose) != 0) folded = Precompose(folded);
  if ((flags & kFoldDecompose) != 0) folded = Decompose(folded);
  if ((flags & kFoldDigits) == 0) return folded;
  for (char16_t& c : folded)
    if (const int32_t digit = u_charDigitValue(c); digit >= 0)
      c = static_cast<char16_t>(u'0' + digit);
  return folded;
}

void CheckMapFlags(uint32_t flags) {
  if ((flags & kMapSortKey) != 0) {
    throw EnxBaseException(
        ErrorCode::kNotSupported,
        "LCMAP_SORTKEY is not supported by TnxWideStringLocaleMappingTransformer");
  }
  CheckKnown("Mapping", flags,
             kMapWithoutMarks | kMapWithoutSymbols | kMapLowercase | kMapUppercase |
                 kMapLinguisticCasing | kMapHiragana | kMapKatakana | kTransliterationFlags);
}

void CheckFoldFlags(uint32_t flags) {
  CheckKnown("Folding", flags,
             kFoldCompatible | kFoldPrecompose | kFoldDecompose | kFoldDigits | kFoldLigatures);
}

}  // namespace nx
