#pragma once

#include <cstdint>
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
// It belongs to one of the set at least.
inline bool nxIsCharInCategory(char16_t c, TnxCharacterCategories categories) {
  return (CategoriesOf(c) & categories) != 0;
}

// Accented letters in one character each, or in a letter and its marks.
std::u16string Precompose(std::u16string_view text);
std::u16string Decompose(std::u16string_view text);

// At most so many units of the text, without half a character at the end.
std::u16string_view Truncate(std::u16string_view text, size_t max_length);

}  // namespace nx
