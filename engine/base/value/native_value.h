#pragma once

#include <cstdint>
#include <string>
#include <type_traits>
#include <vector>

#include "engine/base/bytes.h"
#include "engine/base/locale/format_settings.h"
#include "engine/base/value/field_types.h"
#include "engine/base/value/variant.h"

namespace nx {

struct FormatSettings;

// What a field's bytes mean: the same in a record, in a key and in a stored constant.
struct FieldShape {
  TnxFieldType type = TnxFieldType::nxtBoolean;
  uint16_t code_page = 0;  // of 8-bit text; 0: the process's ANSI code page
  int32_t units = 0;       // digits of a decimal, characters of a text
  int32_t decimals = 0;    // of a decimal; above 0 a text has a fixed length of so many characters
  uint32_t length = 0;     // bytes
  friend bool operator==(const FieldShape&, const FieldShape&) = default;
};

// The characters of a text field, without its length byte or terminator. Records come from clients:
// whatever a length says and whether a terminator is there, nothing behind the field is read.
Bytes FieldText(TnxFieldType type, Bytes field);

// The order of two numbers as -1, 0 or 1. A NaN stands before every number and equals only a NaN.
template <typename T>
requires std::is_arithmetic_v<T>
constexpr int CompareNumbers(T a, T b) {
  if constexpr (std::is_floating_point_v<T>) {
    if (a != a || b != b) return static_cast<int>(b != b) - static_cast<int>(a != a);
  }
  return a < b ? -1 : a > b ? 1 : 0;
}

// The value that a field's bytes hold. Text of a fixed length is padded with blanks.
Variant nxFieldToVariant(const FieldShape& shape, Bytes field);

// Writes a value that is neither empty nor null into a field. What the field can't hold is refused
// with an exception and may leave the field half written; text that is too long is cut instead when
// truncation is allowed. The short form reads text in the process's regional format.
void nxVariantToField(const FieldShape& shape, const Variant& value, MutableBytes field);
void nxVariantToFieldFmt(const FormatSettings& format, const FieldShape& shape,
                         bool allow_truncation, const Variant& value, MutableBytes field);

// The bytes of a value outside a record, as long as the value needs. Nothing for null.
std::vector<std::byte> nxVariantToFieldBytes(const FieldShape& shape, const Variant& value);

// What the text functions of SQL make of a byte array: each byte is the code of one character.
std::u16string nxVarByteArrayToStr(const Variant& value);

}  // namespace nx
