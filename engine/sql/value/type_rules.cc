#include "engine/sql/value/type_rules.h"

#include <algorithm>

#include "engine/sql/value/letters.h"

namespace nx {
namespace {

using enum TnxFieldType;

bool IsSigned(TnxFieldType integer) { return integer >= nxtInt8 && integer <= nxtInt64; }

bool HoldsAllOf(TnxFieldType integer, TnxFieldType other) {
  if (IsSigned(integer) == IsSigned(other)) return FixedFieldSize(integer) >= FixedFieldSize(other);
  return IsSigned(integer) && FixedFieldSize(integer) > FixedFieldSize(other);
}

TnxFieldType IntegerThatHolds(TnxFieldType a, TnxFieldType b) {
  for (const TnxFieldType type : {a, b, nxtInt16, nxtInt32})
    if (HoldsAllOf(type, a) && HoldsAllOf(type, b)) return type;
  return nxtInt64;
}

TnxFieldType NumberThatHolds(TnxFieldType a, TnxFieldType b) {
  if (IsIntegerFieldType(a)) return IsIntegerFieldType(b) ? IntegerThatHolds(a, b) : b;
  if (IsIntegerFieldType(b)) return a;
  // Both the floating and the exact types are numbered from the narrow to the wide.
  if (IsFloatFieldType(a) == IsFloatFieldType(b)) return std::max(a, b);
  return a == nxtExtended || b == nxtExtended ? nxtExtended : nxtDouble;
}

TnxFieldType NumericUnion(TnxFieldType a, TnxFieldType b) {
  if (a == nxtByte && b == nxtByte) return nxtWord16;
  if ((a == nxtCurrency && IsFloatFieldType(b)) || (b == nxtCurrency && IsFloatFieldType(a)))
    return nxtCurrency;
  return NumberThatHolds(a, b);
}

TnxFieldType CharacterUnion(TnxFieldType a, TnxFieldType b) {
  if (a == nxtChar || b == nxtBlobWideMemo) return b;
  if (a == nxtBlobMemo || b == nxtChar || b == nxtWideChar) return a;
  return CharacterResultType(a, b);
}

}  // namespace

int32_t SizeOfCalculatedDecimal(int32_t size, int32_t decimals) {
  constexpr int32_t kWholeDigitsOfCurrency = 15;
  return std::min(std::max(size, kWholeDigitsOfCurrency + std::min(decimals, kMostBcdDigits)),
                  kMostBcdDigits);
}

bool AreOfOneKind(TnxFieldType a, TnxFieldType b) {
  return (IsNumericFieldType(a) && IsNumericFieldType(b)) ||
         (IsCharacterOrBlobFieldType(a) && IsCharacterOrBlobFieldType(b)) ||
         (IsDateTimeFieldType(a) && IsDateTimeFieldType(b));
}

TnxFieldType NegatedType(TnxFieldType type) {
  return IsIntegerFieldType(type) ? IntegerThatHolds(type, nxtInt8) : type;
}

TnxFieldType NumericResultType(TnxFieldType a, TnxFieldType b) {
  if (IsIntegerFieldType(a)) return IsIntegerFieldType(b) ? nxtInt64 : b;
  return a == b || IsIntegerFieldType(b) ? a : nxtExtended;
}

TnxFieldType CharacterResultType(TnxFieldType a, TnxFieldType b) {
  if (!IsCharacterFieldType(a)) return a;
  const bool wide = IsWideTextType(a) || IsWideTextType(b);
  if (IsBlobType(a) || IsBlobType(b)) return wide ? nxtBlobWideMemo : nxtBlobMemo;
  if (wide) return nxtWideString;
  return a == nxtShortString && b != nxtNullString ? nxtShortString : nxtNullString;
}

TnxFieldType CombinedFieldType(TnxFieldType a, TnxFieldType b) {
  if (IsNumericFieldType(a) && IsNumericFieldType(b)) return NumberThatHolds(a, b);
  if (a == b || !IsCharacterFieldType(a) || !IsCharacterFieldType(b)) return a;
  return CharacterResultType(a, b);
}

bool IsWiderOperand(TnxFieldType right, TnxFieldType left) {
  return right != left && CombinedFieldType(left, right) == right;
}

std::optional<TnxFieldType> SqlTypeUnion(TnxFieldType so_far, TnxFieldType next) {
  if (IsNumericFieldType(so_far) && IsNumericFieldType(next)) return NumericUnion(so_far, next);
  if (so_far == next) return so_far;
  if (IsCharacterFieldType(so_far) && so_far != nxtWideChar && IsCharacterFieldType(next))
    return CharacterUnion(so_far, next);
  if (IsBinaryBlobFieldType(so_far) && IsBinaryBlobFieldType(next)) return nxtBlob;
  if (so_far == nxtInterval && next == nxtDateTime) return nxtDateTime;
  return std::nullopt;
}

std::string_view SqlTypeName(TnxFieldType type, int32_t decimals) {
  const std::string_view varying = nxFieldTypeVaryingSqlName(type);
  return decimals == 0 && !varying.empty() ? varying : nxFieldTypeSqlName(type);
}

}  // namespace nx
