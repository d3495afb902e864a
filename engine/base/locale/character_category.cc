/*
 * Turns ICU's character properties into 64-bit sets, one bit per category, and normalizes and cuts
 * UTF-16 text. CategoriesOf asks ICU about a single unit and joins the answers; CategoryTable does
 * that once for all 65536 units, after which nxIsCharInCategory is an array read and a mask. The
 * three normalizing functions differ just in the ICU form they hand to Normalize, which sizes the
 * result and turns failures into exceptions.
 */
#include "engine/base/locale/character_category.h"

#include <unicode/uchar.h>
#include <unicode/unorm2.h>
#include <unicode/utf16.h>

#include <algorithm>
#include <new>
#include <vector>

namespace nx {
namespace {

using enum TnxCharacterCategory;

// By ICU's general category.
constexpr TnxCharacterCategory kGeneral[U_CHAR_CATEGORY_COUNT] = {
    ccOtherUnassigned,
    ccLetterUppercase,
    ccLetterLowercase,
    ccLetterTitlecase,
    ccLetterModifier,
    ccLetterOther,
    ccMarkNonSpacing,
    ccMarkEnclosing,
    ccMarkSpacingCombining,
    ccNumberDecimalDigit,
    ccNumberLetter,
    ccNumberOther,
    ccSeparatorSpace,
    ccSeparatorLine,
    ccSeparatorParagraph,
    ccOtherControl,
    ccOtherFormat,
    ccOtherPrivate,
    ccOtherSurrogate,
    ccPunctuationDash,
    ccPunctuationOpen,
    ccPunctuationClose,
    ccPunctuationConnector,
    ccPunctuationOther,
    ccSymbolMath,
    ccSymbolCurrency,
    ccSymbolModifier,
    ccSymbolOther,
    ccPunctuationInitialQuote,
    ccPunctuationFinalQuote,
};

// The one has to be 64 bits wide before the shift: ccAssigned is number 54, beyond the bits of an
// int.
constexpr TnxCharacterCategories Set(TnxCharacterCategory category) {
  return TnxCharacterCategories{1} << static_cast<int>(category);
}

// Directions that came later, and those of marks and paragraph ends, have no category.
TnxCharacterCategories DirectionOf(char16_t c) {
  switch (u_charDirection(c)) {
    case U_LEFT_TO_RIGHT:
      return Set(ccLeftToRight);
    case U_LEFT_TO_RIGHT_EMBEDDING:
      return Set(ccLeftToRightEmbedding);
    case U_LEFT_TO_RIGHT_OVERRIDE:
      return Set(ccLeftToRightOverride);
    case U_RIGHT_TO_LEFT:
      return Set(ccRightToLeft);
    case U_RIGHT_TO_LEFT_ARABIC:
      return Set(ccRightToLeftArabic);
    case U_RIGHT_TO_LEFT_EMBEDDING:
      return Set(ccRightToLeftEmbedding);
    case U_RIGHT_TO_LEFT_OVERRIDE:
      return Set(ccRightToLeftoverride);
    case U_POP_DIRECTIONAL_FORMAT:
      return Set(ccPopDirectionalFormat);
    case U_EUROPEAN_NUMBER:
      return Set(ccEuropeanNumber);
    case U_EUROPEAN_NUMBER_SEPARATOR:
      return Set(ccEuropeanNumberSeparator);
    case U_EUROPEAN_NUMBER_TERMINATOR:
      return Set(ccEuropeanNumberTerminator);
    case U_ARABIC_NUMBER:
      return Set(ccArabicNumber);
    case U_COMMON_NUMBER_SEPARATOR:
      return Set(ccCommonNumberSeparator);
    case U_BOUNDARY_NEUTRAL:
      return Set(ccBoundaryNeutral);
    case U_SEGMENT_SEPARATOR:
      return Set(ccSegmentSeparator);
    case U_WHITE_SPACE_NEUTRAL:
      return Set(ccWhiteSpace);
    case U_OTHER_NEUTRAL:
      return Set(ccOtherNeutrals);
    default:
      return 0;
  }
}

// The first try has a buffer as long as the text. If the result is longer, ICU reports the size it
// needs and the second round has it: three units of "ǖ" decompose to nine, so the sizes are 3,
// then 9. A result that just fills the buffer, without a final zero, counts as success.
std::u16string Normalize(std::u16string_view text, const UNormalizer2* (*form)(UErrorCode*)) {
  std::u16string result(text.size(), u'\0');
  for (;;) {
    // Cleared in every round, since ICU does nothing when it is handed an earlier failure.
    UErrorCode error = U_ZERO_ERROR;
    const int32_t size =
        unorm2_normalize(form(&error), text.data(), static_cast<int32_t>(text.size()),
                         result.data(), static_cast<int32_t>(result.size()), &error);
    if (U_FAILURE(error) && error != U_BUFFER_OVERFLOW_ERROR) throw std::bad_alloc();
    result.resize(static_cast<size_t>(size));
    if (U_SUCCESS(error)) return result;
  }
}

}  // namespace

TnxCharacterCategories CategoriesOf(char16_t c) {
  // A unit of a surrogate pair is judged alone, so characters beyond U+FFFF show up as
  // ccOtherSurrogate.
  const TnxCharacterCategory general = kGeneral[u_charType(c)];
  TnxCharacterCategories categories = Set(general) | DirectionOf(c);
  const auto add = [&](bool belongs, TnxCharacterCategory category) {
    if (belongs) categories |= Set(category);
  };
  const int32_t decomposition = u_getIntPropertyValue(c, UCHAR_DECOMPOSITION_TYPE);
  add(decomposition == U_DT_CANONICAL, ccComposed);
  add(decomposition == U_DT_NOBREAK, ccNonBreaking);
  add(u_hasBinaryProperty(c, UCHAR_HEX_DIGIT), ccHexDigit);
  add(u_hasBinaryProperty(c, UCHAR_QUOTATION_MARK), ccQuotationMark);
  add(u_isMirrored(c), ccMirroring);
  add(u_isUWhiteSpace(c), ccSpaceOther);
  add(general != ccOtherUnassigned, ccAssigned);
  return categories;
}

std::span<const TnxCharacterCategories> CategoryTable() {
  static const std::vector<TnxCharacterCategories> table = [] {
    std::vector<TnxCharacterCategories> all(size_t{UINT16_MAX} + 1);
    // The counter is wider than char16_t, which would wrap to 0 after 0xFFFF and never end the
    // loop.
    for (size_t c = 0; c < all.size(); ++c) all[c] = CategoriesOf(static_cast<char16_t>(c));
    return all;
  }();
  return table;
}

std::u16string Precompose(std::u16string_view text) {
  return Normalize(text, unorm2_getNFCInstance);
}
std::u16string Decompose(std::u16string_view text) {
  return Normalize(text, unorm2_getNFDInstance);
}

std::u16string Simplify(std::u16string_view text) {
  return Normalize(text, unorm2_getNFKCInstance);
}

// False only means that a closer look is needed: "表" is above the limit and still would not
// change. Empty text gives true.
bool IsPlainlyPrecomposed(std::u16string_view text) {
  constexpr char16_t kFirstMark = 0x300;
  return std::ranges::all_of(text, [](char16_t c) { return c < kFirstMark; });
}

std::u16string_view Truncate(std::u16string_view text, size_t max_length) {
  if (text.size() <= max_length) return text;
  // A lead surrogate just before the cut has lost its trail unit, so it goes too: "ab😀" cut to 3
  // would end in one and becomes "ab". At 0 there is no unit before the cut to look at.
  if (max_length > 0 && U16_IS_LEAD(text[max_length - 1])) --max_length;
  return text.substr(0, max_length);
}

}  // namespace nx
