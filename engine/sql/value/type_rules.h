#pragma once

#include <cstdint>
#include <optional>

#include "engine/base/value/type_classes.h"

namespace nx {

// The type that results when values of two types meet.

inline constexpr int32_t kSizeOfNumberAsText = 40;

// At least `size`, and room for every result with so many decimals, as far as a field has it.
int32_t SizeOfCalculatedDecimal(int32_t size, int32_t decimals);

// True for two numbers, for two texts or BLOBs, and for two points in time. A value of one type may
// stand where the other is expected, and the value is converted then.
bool AreOfOneKind(TnxFieldType a, TnxFieldType b);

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
// True if the types differ, and CombinedFieldType chooses the right one.
bool IsWiderOperand(TnxFieldType right, TnxFieldType left);

// Of the results of a CASE or a column of a UNION; nothing when the next type can't join those so
// far.
std::optional<TnxFieldType> SqlTypeUnion(TnxFieldType so_far, TnxFieldType next);

// "CHARACTER VARYING" for a string that isn't padded, and so on.
std::string_view SqlTypeName(TnxFieldType type, int32_t decimals);

}  // namespace nx
