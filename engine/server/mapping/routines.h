#pragma once

#include <cstdint>
#include <string_view>

#include "engine/base/bytes.h"
#include "engine/base/locale/text_buffer.h"
#include "engine/server/mapping/field_mapper.h"

// The families of routines behind TnxFieldMapper, and what they use of each other.
namespace nx::mapping {

using Routine = TnxFieldMapper::Routine;

// Each chooses the routine for a pair that the conversion matrix gives to it; null when it
// declines, as for a target that is too short.
Routine ChooseForNumber(const FieldPair& pair);
Routine ChooseForBoolean(const FieldPair& pair);
Routine ChooseForPackedDecimal(const FieldPair& pair);
Routine ChooseForTime(const FieldPair& pair);
Routine ChooseBetweenTexts(const FieldPair& pair);
Routine ChooseForCharacter(const FieldPair& pair);
Routine ChooseForParsing(const FieldPair& pair);
Routine ChooseForBytes(const FieldPair& pair);
Routine ChooseForGuid(const FieldPair& pair);
Routine ChooseForBlob(const FieldPair& pair);

// Copies as many bytes as the shorter of the two fields has.
Mapped CopyBytes(const FieldPair& pair, const std::byte* source, std::byte* target);

constexpr bool IsString(TnxFieldType type) {
  return type == TnxFieldType::nxtShortString || type == TnxFieldType::nxtNullString ||
         type == TnxFieldType::nxtWideString;
}
constexpr bool IsWide(TnxFieldType type) {
  return type == TnxFieldType::nxtWideChar || type == TnxFieldType::nxtWideString ||
         type == TnxFieldType::nxtBlobWideMemo;
}
// Of 8-bit text, whose bytes are then other letters in the target.
constexpr bool PagesDiffer(const FieldPair& pair) { return pair.source.page != pair.target.page; }

// The outcome once the target holds the nearest value that it can.
constexpr Mapped StoredNearest(const FieldPair& pair) {
  return pair.best_fit ? Mapped::kStored : Mapped::kLost;
}
constexpr Mapped Stored(const FieldPair& pair, bool exactly) {
  return exactly ? Mapped::kStored : StoredNearest(pair);
}

inline void StoreBoolean(std::byte* target, bool value) {
  Store<uint8_t>(target, value ? 0xFF : 0);
}

// Into a target of any numeric type.
Mapped StoreInteger(const FieldPair& pair, int64_t value, std::byte* target);
Mapped StoreReal(const FieldPair& pair, long double value, std::byte* target);
// Into an nxtBCD target.
Mapped StoreDecimal(const FieldPair& pair, const Decimal& value, std::byte* target);

// Text as the source stores it: in UTF-16 or in its code page.
inline std::u16string_view DecodeSource(const FieldPair& pair, Bytes text, TextBuffer& buffer) {
  return IsWide(pair.source.shape.type) ? buffer.CopyWide(text)
                                        : buffer.Decode(*pair.source.page, text);
}
// Into a string or, for its first character, a character field. A letter that the target's code
// page lacks is a loss, and else becomes "?".
Mapped StoreText(const FieldPair& pair, std::u16string_view text, std::byte* target);
// Into a string, from text as the source stores it.
Mapped StoreSourceText(const FieldPair& pair, Bytes text, std::byte* target);

}  // namespace nx::mapping
