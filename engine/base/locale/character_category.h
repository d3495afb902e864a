#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

namespace nx {

// What a character is in Unicode's eyes: its general category, its direction and some properties.
// The numbers are bits of sets that full-text descriptors store.
enum class TnxCharacterCategory : uint8_t {
  ccLetterUppercase,
  ccLetterLowercase,
  ccLetterTitlecase,
  ccMarkNonSpacing,
  ccMarkSpacingCombining,
  ccMarkEnclosing,
  ccNumberDecimalDigit,
  ccNumberLetter,
  ccNumberOther,
  ccSeparatorSpace,
  ccSeparatorLine,
  ccSeparatorParagraph,
  ccOtherControl,
  ccOtherFormat,
  ccOtherSurrogate,
  ccOtherPrivate,
  ccOtherUnassigned,
  ccLetterModifier,
  ccLetterOther,
  ccPunctuationConnector,
  ccPunctuationDash,
  ccPunctuationOpen,
  ccPunctuationClose,
  ccPunctuationInitialQuote,
  ccPunctuationFinalQuote,
  ccPunctuationOther,
  ccSymbolMath,
  ccSymbolCurrency,
  ccSymbolModifier,
  ccSymbolOther,
  ccLeftToRight,
  ccLeftToRightEmbedding,
  ccLeftToRightOverride,
  ccRightToLeft,
  ccRightToLeftArabic,
  ccRightToLeftEmbedding,
  ccRightToLeftoverride,
  ccPopDirectionalFormat,
  ccEuropeanNumber,
  ccEuropeanNumberSeparator,
  ccEuropeanNumberTerminator,
  ccArabicNumber,
  ccCommonNumberSeparator,
  ccBoundaryNeutral,
  ccSegmentSeparator,
  ccWhiteSpace,
  ccOtherNeutrals,
  ccComposed,
  ccNonBreaking,
  ccSymmetric,
  ccHexDigit,
  ccQuotationMark,
  ccMirroring,
  ccSpaceOther,
  ccAssigned,
};
using TnxCharacterCategories = uint64_t;

// All that the character belongs to.
TnxCharacterCategories CategoriesOf(char16_t c);
// The same for every UTF-16 unit, by its number; made on first use.
std::span<const TnxCharacterCategories> CategoryTable();
// True if the character belongs to at least one of the categories.
inline bool nxIsCharInCategory(char16_t c, TnxCharacterCategories categories) {
  return (CategoryTable()[c] & categories) != 0;
}

// Accented letters in one character each, or in a letter and its marks.
std::u16string Precompose(std::u16string_view text);
std::u16string Decompose(std::u16string_view text);
// A quick look: if true, Precompose changes no part of the text.
bool IsPlainlyPrecomposed(std::u16string_view text);
// Precomposed, with ordinary characters in place of their wide, raised or joined forms.
std::u16string Simplify(std::u16string_view text);

// Cuts the text to at most `max_length` units, but never within a character.
std::u16string_view Truncate(std::u16string_view text, size_t max_length);

}  // namespace nx
