#pragma once

#include <cstdint>

#include "engine/base/value/field_types.h"

namespace nx {

// The classes into which SQL and programs sort the types of fields.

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

// Of an nxtBCD field: all digits, and those behind the point.
inline constexpr int32_t kMostBcdDigits = 20;
inline constexpr int32_t kMostBcdDecimals = 4;

}  // namespace nx
