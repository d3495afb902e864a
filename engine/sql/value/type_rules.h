#pragma once

#include <cstdint>
#include <optional>

#include "engine/base/value/field_types.h"

namespace nx {

// The classes into which SQL sorts the types of fields, and the type that results when two meet.

constexpr bool IsIntegerFieldType(TnxFieldType type) {
  using enum TnxFieldType;
  return (type >= nxtByte && type <= nxtAutoInc) || type == nxtRecRev;
}
constexpr bool IsFloatFieldType(TnxFieldType type) {
  return type >= TnxFieldType::nxtSingle && type <= TnxFieldType::nxtExtended;
}
constexpr bool IsDecimalFieldType(TnxFieldType type) {
  return type == TnxFieldType::nxtBCD || type == TnxFieldType::nxtFmtBCD;
}
constexpr bool IsNumericFieldType(TnxFieldType type) {
  return IsIntegerFieldType(type) || IsFloatFieldType(type) || IsDecimalFieldType(type) ||
         type == TnxFieldType::nxtCurrency;
}
// A number that can be calculated and assigned: the revision of a record is none.
constexpr bool IsQuantityFieldType(TnxFieldType type) {
  return IsNumericFieldType(type) && type != TnxFieldType::nxtRecRev;
}
constexpr bool IsDateTimeFieldType(TnxFieldType type) {
  return type >= TnxFieldType::nxtDate && type <= TnxFieldType::nxtDateTime;
}
constexpr bool IsCharacterFieldType(TnxFieldType type) {
  using enum TnxFieldType;
  return type == nxtChar || type == nxtWideChar || type == nxtBlobMemo ||
         (type >= nxtShortString && type <= nxtWideString) || type == nxtBlobWideMemo;
}
constexpr bool IsBinaryBlobFieldType(TnxFieldType type) {
  return type == TnxFieldType::nxtBlob || type == TnxFieldType::nxtBlobGraphic;
}
constexpr bool IsBinaryFieldType(TnxFieldType type) {
  return IsBinaryBlobFieldType(type) || type == TnxFieldType::nxtByteArray;
}
constexpr bool IsCharacterOrBlobFieldType(TnxFieldType type) {
  return IsCharacterFieldType(type) || IsBinaryBlobFieldType(type);
}
constexpr bool IsOrderedNonTemporalFieldType(TnxFieldType type) {
  return IsNumericFieldType(type) || IsCharacterFieldType(type);
}
constexpr bool IsOrderedFieldType(TnxFieldType type) {
  return IsOrderedNonTemporalFieldType(type) || IsDateTimeFieldType(type);
}

inline constexpr int32_t kSizeOfNumberAsText = 40;

// Of an nxtBCD field, before and behind the point.
inline constexpr int32_t kMostBcdDigits = 20;
// At least `size`, and room for every result with so many decimals, as far as a field has it.
int32_t SizeOfCalculatedDecimal(int32_t size, int32_t decimals);

// Of a number with a minus before it: an unsigned integer needs a wider type then.
TnxFieldType NegatedType(TnxFieldType type);

// Of a calculation. Two integers give nxtInt64, an integer yields to any other type, and two other
// types that differ give nxtExtended.
TnxFieldType NumericResultType(TnxFieldType a, TnxFieldType b);
// Of a concatenation with the character type b; `a` itself when that is no character type.
TnxFieldType CharacterResultType(TnxFieldType a, TnxFieldType b);

// Of a value that is either of two, as in COALESCE or the common column of a join: a type that
// holds both where both are numbers or both are characters, else `a`.
TnxFieldType CombinedFieldType(TnxFieldType a, TnxFieldType b);
// Whether of two such operands the right one is the wider.
bool IsWiderOperand(TnxFieldType right, TnxFieldType left);

// Of the results of a CASE or a column of a UNION; nothing when the next type can't join those so
// far.
std::optional<TnxFieldType> SqlTypeUnion(TnxFieldType so_far, TnxFieldType next);

// "CHARACTER VARYING" for a string that isn't padded, and so on.
std::string_view SqlTypeName(TnxFieldType type, int32_t decimals);

}  // namespace nx
