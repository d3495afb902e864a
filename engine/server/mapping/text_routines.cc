#include <algorithm>
#include <cstring>

#include "engine/base/guid.h"
#include "engine/base/locale/text_buffer.h"
#include "engine/server/mapping/routines.h"

namespace nx::mapping {
namespace {

using enum TnxFieldType;

size_t UnitSize(TnxFieldType type) { return IsWide(type) ? sizeof(char16_t) : 1; }

// The part of a string field that holds characters.
MutableBytes Room(const FieldShape& shape, std::byte* field) {
  return {field + (shape.type == nxtShortString ? 1 : 0), shape.length - UnitSize(shape.type)};
}

// A string of fixed length is stored without the blanks that pad it.
bool Trims(const FieldPair& pair) {
  return pair.target.shape.decimals > 0 && pair.source.shape.decimals == 0;
}

Bytes WithoutTrailingBlanks(Bytes text, TnxFieldType type) {
  const size_t unit = UnitSize(type);
  while (text.size() >= unit &&
         (unit == 1 ? Load<uint8_t>(text.last(1)) : Load<char16_t>(text.last(2))) == u' ')
    text = text.first(text.size() - unit);
  return text;
}

// Writes the length or the final zero of a string whose text of `size` bytes is already in the
// target.
void Finish(const FieldPair& pair, size_t size, std::byte* target) {
  const FieldShape& shape = pair.target.shape;
  const MutableBytes room = Room(shape, target);
  if (Trims(pair)) size = WithoutTrailingBlanks(room.first(size), shape.type).size();
  std::fill(room.data() + size, target + shape.length, std::byte{0});
  if (shape.type == nxtShortString) Store<uint8_t>(target, static_cast<uint8_t>(size));
}

// Takes text that is encoded as the target's is.
Mapped CopyText(const FieldPair& pair, Bytes text, std::byte* target) {
  const MutableBytes room = Room(pair.target.shape, target);
  const size_t size = std::min(text.size(), room.size());
  std::copy_n(text.data(), size, room.data());
  Finish(pair, size, target);
  return Stored(pair, size == text.size());
}

// Bytes can't be copied between code pages, nor be cut where a character may have several.
bool Converts(const FieldPair& pair) {
  const FieldShape& source = pair.source.shape;
  const FieldShape& target = pair.target.shape;
  if (IsWide(source.type) || IsWide(target.type)) return IsWide(source.type) != IsWide(target.type);
  const bool may_cut = IsBlobType(source.type) || target.length < source.length;
  return PagesDiffer(pair) || (may_cut && pair.target.page->MaxCharacterSize() > 1);
}

Mapped MapString(const FieldPair& pair, const std::byte* source, std::byte* target) {
  const FieldShape& shape = pair.source.shape;
  return StoreSourceText(pair, FieldText(shape.type, {source, shape.length}), target);
}

// A byte array or a character is text from its first byte to its last.
Mapped MapWholeField(const FieldPair& pair, const std::byte* source, std::byte* target) {
  const FieldShape& shape = pair.source.shape;
  const bool is_empty =
      Converts(pair) &&
      FieldText(IsWide(shape.type) ? nxtWideString : nxtNullString, {source, shape.length}).empty();
  return StoreSourceText(pair, {source, is_empty ? 0 : shape.length}, target);
}

char16_t LoadCharacter(const FieldPair& pair, const std::byte* source) {
  if (pair.source.shape.type == nxtWideChar) return Load<char16_t>(source);
  return TextBuffer().Decode(*pair.source.page, {source, 1}).front();
}

Mapped MapCharacter(const FieldPair& pair, const std::byte* source, std::byte* target) {
  const char16_t character = LoadCharacter(pair, source);
  return StoreText(pair, {&character, 1}, target);
}

Mapped MapBetweenPages(const FieldPair& pair, const std::byte* source, std::byte* target) {
  const char16_t character = LoadCharacter(pair, source);
  const CodePage::Encoded encoded = pair.target.page->Encode({&character, 1}, {target, 1});
  return encoded.size == 1 ? Stored(pair, encoded.fit == CodePage::Fit::kWhole) : Mapped::kLost;
}

Mapped MapDigit(const FieldPair& pair, const std::byte* source, std::byte* target) {
  const char16_t character = LoadCharacter(pair, source);
  const bool is_digit = character >= u'0' && character <= u'9';
  if (!is_digit && !pair.best_fit) return Mapped::kLost;
  return StoreInteger(pair, is_digit ? character - u'0' : 0, target);
}

Mapped MapYesOrNo(const FieldPair& pair, const std::byte* source, std::byte* target) {
  const auto letter = Load<char>(source);
  const bool is_no = letter == '0' || letter == 'F' || letter == 'N';
  StoreBoolean(target, !is_no);
  return Stored(pair, is_no || letter == '1' || letter == 'T' || letter == 'Y');
}

Mapped MapGuidToText(const FieldPair& pair, const std::byte* source, std::byte* target) {
  Guid guid;
  std::memcpy(guid.bytes.data(), source, guid.bytes.size());
  return StoreText(pair, ToUtf16(nxGuidToStr(guid)), target);
}

}  // namespace

Mapped StoreText(const FieldPair& pair, std::u16string_view text, std::byte* target) {
  const FieldShape& shape = pair.target.shape;
  const bool is_character = shape.type == nxtWideChar || shape.type == nxtChar;
  // An empty string of fixed length is all blanks.
  if (is_character && text.empty() && pair.source.shape.decimals > 0) text = u" ";
  if (shape.type == nxtWideChar) {
    Store<char16_t>(target, text.empty() ? 0 : text.front());
    return Mapped::kStored;
  }
  if (shape.type == nxtChar) {
    *target = std::byte{0};  // stays where the character has no code of one byte
    const CodePage::Fit fit = pair.target.page->Encode(text.substr(0, 1), {target, 1}).fit;
    return Stored(pair, fit == CodePage::Fit::kWhole);
  }
  if (shape.type == nxtWideString) return CopyText(pair, std::as_bytes(std::span(text)), target);
  const CodePage::Encoded encoded = pair.target.page->Encode(text, Room(shape, target));
  Finish(pair, encoded.size, target);
  return Stored(pair, encoded.fit == CodePage::Fit::kWhole);
}

Mapped StoreSourceText(const FieldPair& pair, Bytes text, std::byte* target) {
  const TnxFieldType type = pair.source.shape.type;
  if (Trims(pair)) text = WithoutTrailingBlanks(text, type);
  if (!Converts(pair)) return CopyText(pair, text, target);
  TextBuffer buffer;
  return StoreText(pair, DecodeSource(pair, text, buffer), target);
}

Routine ChooseBetweenTexts(const FieldPair& /*pair*/) { return MapString; }

Routine ChooseForCharacter(const FieldPair& pair) {
  const FieldShape& source = pair.source.shape;
  const FieldShape& target = pair.target.shape;
  if (IsString(target.type)) return MapWholeField;
  switch (target.type) {
    case nxtByteArray:
      return target.length >= source.length ? CopyBytes : nullptr;
    case nxtChar:
    case nxtWideChar:
      if (source.type != target.type) return MapCharacter;
      return source.type == nxtChar && PagesDiffer(pair) ? MapBetweenPages : CopyBytes;
    case nxtBoolean:
      return source.type == nxtChar ? MapYesOrNo : MapDigit;
    default:
      return MapDigit;
  }
}

Routine ChooseForBytes(const FieldPair& pair) {
  const uint32_t size = pair.source.shape.length;
  const FieldShape& target = pair.target.shape;
  if (target.type == nxtByteArray)
    return pair.best_fit || size <= target.length ? CopyBytes : nullptr;
  if (target.type == nxtGuid) return pair.best_fit || size >= target.length ? CopyBytes : nullptr;
  const bool always_fits = size < target.length / UnitSize(target.type);
  const bool may_fit = target.type != nxtWideString && Converts(pair);
  return pair.best_fit || always_fits || may_fit ? MapWholeField : nullptr;
}

Routine ChooseForGuid(const FieldPair& pair) {
  constexpr int32_t kTextLength = 38;
  const FieldShape& target = pair.target.shape;
  if (IsString(target.type)) return target.units > kTextLength ? MapGuidToText : nullptr;
  return target.length >= pair.source.shape.length ? CopyBytes : nullptr;
}

}  // namespace nx::mapping
