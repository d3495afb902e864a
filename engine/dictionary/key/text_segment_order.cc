/*
 * Orders the text segments of keys, either by the codes of their characters or through a collator.
 * UseTextComparison works out how many characters fit and binds one template instance chosen by
 * type, code page and fold. Orders by code mostly walk the stored units in place. Orders by
 * collator look for the first difference, try to decide by letters there, and convert whole texts
 * only when that settles nothing. A limit on the number of characters counts decoded characters,
 * so code pages with several bytes per character need a path of their own.
 */
#include <algorithm>
#include <bit>
#include <limits>

#include "engine/base/locale/text_buffer.h"
#include "engine/dictionary/key/segment_comparison.h"

namespace nx {
namespace {

using enum TnxFieldType;

// Texts in the order of their codes. With `fold` a to z count as A to Z.
template <typename Character, bool fold>
int CompareCodes(const std::byte* a, const std::byte* b, uint32_t i) {
  // `i` counts units of Character, not bytes. The units are unsigned, so bytes from 0x80 on come
  // after ASCII.
  auto x = Load<Character>(a + i * sizeof(Character));
  auto y = Load<Character>(b + i * sizeof(Character));
  if constexpr (fold) {
    x = static_cast<Character>(AsciiUpper(char16_t{x}));
    y = static_cast<Character>(AsciiUpper(char16_t{y}));
  }
  return CompareNumbers(x, y);
}

template <typename Character, bool fold>
int CompareCharacters(const SegmentOrder&, const std::byte* a, const std::byte* b, uint32_t) {
  return CompareCodes<Character, fold>(a, b, 0);
}

template <bool fold>
int CompareShortStrings(const SegmentOrder& order, const std::byte* a, const std::byte* b,
                        uint32_t characters) {
  const uint32_t most = std::min(order.capacity, characters);
  // The length byte may hold anything, so it is capped by the capacity: in a segment of 11 bytes a
  // stored length of 200 counts as 10, and the loop stays inside.
  const uint32_t size_a = std::min<uint32_t>(Load<uint8_t>(a), most);
  const uint32_t size_b = std::min<uint32_t>(Load<uint8_t>(b), most);
  // Byte 0 is the length, so the characters start at 1 and the last index is the size itself.
  for (uint32_t i = 1; i <= std::min(size_a, size_b); ++i) {
    if (const int result = CompareCodes<uint8_t, fold>(a, b, i)) return result;
  }
  // When one text begins with the other, the shorter comes first: "AB" against "ABC" compares 2
  // with 3.
  return CompareNumbers(size_a, size_b);
}

// The place of the first character that differs, or of the terminator; `most` if there is neither.
template <typename Character>
size_t FirstDifference(const std::byte* a, const std::byte* b, size_t most) {
  constexpr size_t kStep = sizeof(uint64_t) / sizeof(Character);
  // A one in the lowest bit of each unit: 0x0101010101010101 for bytes, 0x0001000100010001 for
  // 16-bit units. kHighBits moves these to the top bit of each unit.
  constexpr uint64_t kOnes = ~uint64_t{0} / std::numeric_limits<Character>::max();
  constexpr uint64_t kHighBits = kOnes << (8 * sizeof(Character) - 1);
  size_t i = 0;
  for (; i + kStep <= most; i += kStep) {
    const auto x = Load<uint64_t>(a + i * sizeof(Character));
    // The XOR leaves bits where the units differ, and the second term marks zero units of `x`. Its
    // subtraction can borrow into units above a zero and mark them wrongly, but not into those
    // below, so the lowest mark counts. For "AB" against "AC" in bytes the XOR has its lowest bit
    // at 8, and 8 / 8 gives place 1. A zero in `b` alone shows up as a difference.
    const uint64_t stops =
        (x ^ Load<uint64_t>(b + i * sizeof(Character))) | ((x - kOnes) & ~x & kHighBits);
    if (stops != 0)  // the lowest one is right
      return i + static_cast<size_t>(std::countr_zero(stops)) / (8 * sizeof(Character));
  }
  // Fewer than kStep units are left; another 8-byte load would read past `most`.
  for (; i < most; ++i) {
    const auto x = Load<Character>(a + i * sizeof(Character));
    if (x == 0 || x != Load<Character>(b + i * sizeof(Character))) break;
  }
  return i;
}

template <typename Character, bool fold>
int CompareTerminated(const SegmentOrder& order, const std::byte* a, const std::byte* b,
                      uint32_t characters) {
  const uint32_t most = std::min(order.capacity, characters);
  if constexpr (!fold) {
    const size_t i = FirstDifference<Character>(a, b, most);
    // The place found may be a terminator that both texts share; then the codes are equal and the
    // result is 0. A terminator against a character is the smaller code, so a text comes before
    // its own extensions.
    return i < most ? CompareCodes<Character, fold>(a, b, static_cast<uint32_t>(i)) : 0;
  }
  // FirstDifference can't serve here, as it would stop at "a" against "A", which are equal when
  // folded.
  for (uint32_t i = 0; i < most; ++i) {
    if (const int result = CompareCodes<Character, fold>(a, b, i)) return result;
    // Looking at `a` is enough: the units were equal, so a zero there is a zero in `b` too.
    if (Load<Character>(a + i * sizeof(Character)) == 0) break;
  }
  return 0;
}

// The characters of a segment or of a field that is like one. The place of the terminator never
// holds a character.
template <TnxFieldType type>
std::u16string_view Characters(const SegmentOrder& order, const std::byte* text,
                               TextBuffer& buffer) {
  // The view may point into `buffer`, so the buffer has to live as long as the text is used.
  if constexpr (type == nxtWideChar) return buffer.CopyWide({text, sizeof(char16_t)});
  if constexpr (type == nxtChar) return buffer.Decode(*order.code_page, {text, 1});
  if constexpr (type == nxtWideString)
    return buffer.CopyWide(FieldText(type, {text, order.size - sizeof(char16_t)}));
  return buffer.Decode(*order.code_page,
                       FieldText(type, {text, order.size - (type == nxtNullString ? 1 : 0)}));
}

template <TnxFieldType type>
int CompareByLocale(const SegmentOrder& order, const std::byte* a, const std::byte* b,
                    uint32_t characters) {
  TextBuffer buffer_a;
  TextBuffer buffer_b;
  // The limit is applied after decoding, so it counts UTF-16 units and not bytes. kWhole lies
  // beyond the end of the text, and substr then takes all of it.
  return order.collator->Compare(Characters<type>(order, a, buffer_a).substr(0, characters),
                                 Characters<type>(order, b, buffer_b).substr(0, characters));
}

// Texts up to this size are copied as a whole, with whatever follows the terminator. That is
// cheaper than to look for the end first, and the collator finds the end anyway.
constexpr uint32_t kShortText = 64;

inline void CopyShort(std::byte* to, const std::byte* from, size_t size) {
  constexpr size_t kHalf = 32;
  // Sizes from 32 to 64 take two copies of fixed size. For 40 bytes they cover 0 to 31 and 8 to
  // 39, and the bytes from 8 to 31 are written twice with the same values.
  if (size < kHalf || size > 2 * kHalf) {
    std::memmove(to, from, size);
  } else {  // the halves may overlap
    std::memcpy(to, from, kHalf);
    std::memcpy(to + size - kHalf, from + size - kHalf, kHalf);
  }
}

// Copies all characters that the segment has room for and returns their number. The text may end
// earlier, with a zero. Only short strings store their length, so that their number is exact.
template <TnxFieldType type>
[[gnu::always_inline]] inline uint32_t ReadShortText(const SegmentOrder& order,
                                                     const std::byte* segment, char16_t* text) {
  // Callers must have checked that the capacity is at most kShortText, because `text` has room for
  // just that and the zero.
  uint32_t size = order.capacity;
  if constexpr (type == nxtWideString) {
    CopyShort(reinterpret_cast<std::byte*>(text), segment, size * sizeof(char16_t));
  } else {
    // Stepping over the length byte makes index 0 the first character for both kinds of string.
    if constexpr (type == nxtShortString)
      size = std::min<uint32_t>(size, std::to_integer<uint8_t>(*segment++));
    for (uint32_t i = 0; i < size; ++i)
      text[i] = order.characters[std::to_integer<uint8_t>(segment[i])];
  }
  // A text that fills its segment brings no terminator along, and CollateShortTexts lets the
  // collator run until it finds one.
  text[size] = 0;
  return size;
}

template <TnxFieldType type>
int CollateShortTexts(const SegmentOrder& order, const std::byte* a, const std::byte* b) {
  char16_t text_a[kShortText + 1];
  char16_t text_b[kShortText + 1];
  const uint32_t size_a = ReadShortText<type>(order, a, text_a);
  const uint32_t size_b = ReadShortText<type>(order, b, text_b);
  if constexpr (type == nxtShortString)
    return order.collator->Compare({text_a, size_a}, {text_b, size_b});
  return order.collator->CompareTerminated(text_a, text_b);
}

// For texts of which each unit is a character. Most pairs differ in a letter and need no collator.
template <TnxFieldType type>
int CompareByLetters(const SegmentOrder& order, const std::byte* a, const std::byte* b,
                     uint32_t characters) {
  if (characters != SegmentOrder::kWhole) return CompareByLocale<type>(order, a, b, characters);
  using Character = std::conditional_t<type == nxtWideString, char16_t, uint8_t>;
  constexpr size_t kSize = sizeof(Character);
  const std::byte* text_a = a;
  const std::byte* text_b = b;
  size_t size_a = order.capacity;
  size_t size_b = order.capacity;
  if constexpr (type == nxtShortString) {
    size_a = std::min<size_t>(size_a, Load<uint8_t>(text_a++));
    size_b = std::min<size_t>(size_b, Load<uint8_t>(text_b++));
  }
  const size_t same = FirstDifference<Character>(text_a, text_b, std::min(size_a, size_b));
  if constexpr (type != nxtShortString) {
    // Only now is it known whether a text ends here. For "AB" against "ABC" `same` is 2 and size_a
    // becomes 2, while size_b stays the capacity: a limit for reading, not the length of the text.
    if (same < size_a && Load<Character>(text_a + same * kSize) == 0) size_a = same;
    if (same < size_b && Load<Character>(text_b + same * kSize) == 0) size_b = same;
  }
  // Both texts ended without a difference, so they are equal. A zero inside two short strings can
  // stop the search early as well; then `same` is below the sizes and the comparison goes on.
  if (same == size_a && same == size_b) return 0;
  const int letters =
      order.collator->CompareLetters({text_a, size_a * kSize}, {text_b, size_b * kSize},
                                     type == nxtWideString ? nullptr : order.characters, same);
  // A 0 here means that the letters didn't decide, not that the texts are equal.
  if (letters != 0) return letters;
  return order.capacity <= kShortText ? CollateShortTexts<type>(order, a, b)
                                      : CompareByLocale<type>(order, a, b, characters);
}

// The bytes of the first characters of a text, in a code page where a character may take several.
template <TnxFieldType type>
Bytes FirstCharacters(const SegmentOrder& order, const std::byte* segment, uint32_t characters) {
  const Bytes bytes = FieldText(type, {segment, order.size - (type == nxtNullString ? 1 : 0)});
  const Bytes one_each = bytes.first(std::min<size_t>(characters, bytes.size()));
  // When the first bytes are all ASCII, each is one character and nothing has to be decoded.
  if (std::ranges::all_of(one_each, [](std::byte b) { return b < std::byte{0x80}; }))
    return one_each;
  TextBuffer buffer;
  const std::u16string_view text = buffer.Decode(*order.code_page, bytes);
  if (text.size() <= characters) return bytes;
  // A low surrogate right behind the limit means that the limit cuts a pair in two. The other half
  // is taken along, since half a pair can't be encoded.
  const bool splits_pair = (text[characters] & 0xFC00) == 0xDC00;
  // Encoding the beginning again tells how many of the stored bytes it takes. In UTF-8, "äb" with
  // a limit of 1 is C3 A4 62, and "ä" encodes to 2 bytes, so C3 A4 is returned. Bytes that didn't
  // decode cleanly may encode to more than was stored, hence the minimum.
  const size_t size =
      order.code_page->Encode(text.substr(0, characters + (splits_pair ? 1 : 0))).Size();
  return bytes.first(std::min(size, bytes.size()));
}

template <TnxFieldType type, bool fold>
int CompareMultiByte(const SegmentOrder& order, const std::byte* a, const std::byte* b,
                     uint32_t characters) {
  // Without a limit no characters have to be counted, and the bytes can be compared where they
  // are.
  if (characters == SegmentOrder::kWhole) {
    return type == nxtShortString ? CompareShortStrings<fold>(order, a, b, characters)
                                  : CompareTerminated<uint8_t, fold>(order, a, b, characters);
  }
  const Bytes first_a = FirstCharacters<type>(order, a, characters);
  const Bytes first_b = FirstCharacters<type>(order, b, characters);
  for (uint32_t i = 0; i < std::min(first_a.size(), first_b.size()); ++i) {
    if (const int result = CompareCodes<uint8_t, fold>(first_a.data(), first_b.data(), i))
      return result;
  }
  return CompareNumbers(first_a.size(), first_b.size());
}

template <bool fold>
void UseCodes(SegmentOrder& order) {
  // With one byte for each character, a limit in characters is also one in bytes, so the plain
  // comparisons can apply it directly.
  const bool single_byte = order.characters != nullptr;
  switch (order.type) {
    case nxtChar:
      return UseComparison<CompareCharacters<uint8_t, fold>>(order);
    case nxtWideChar:
      return UseComparison<CompareCharacters<char16_t, fold>>(order);
    case nxtShortString:
      if (single_byte) return UseComparison<CompareShortStrings<fold>>(order);
      return UseComparison<CompareMultiByte<nxtShortString, fold>>(order);
    case nxtNullString:
      if (single_byte) return UseComparison<CompareTerminated<uint8_t, fold>>(order);
      return UseComparison<CompareMultiByte<nxtNullString, fold>>(order);
    default:
      return UseComparison<CompareTerminated<char16_t, fold>>(order);
  }
}

template <TnxFieldType type>
void UseCollatorForString(SegmentOrder& order) {
  // CompareByLetters looks at single units and reads 8-bit text through the table, so a code page
  // without a table has to go through decoding.
  const bool unit_each = type == nxtWideString || order.characters != nullptr;
  unit_each ? UseComparison<CompareByLetters<type>>(order)
            : UseComparison<CompareByLocale<type>>(order);
}

void UseCollator(SegmentOrder& order) {
  switch (order.type) {
    case nxtChar:
      return UseComparison<CompareByLocale<nxtChar>>(order);
    case nxtWideChar:
      return UseComparison<CompareByLocale<nxtWideChar>>(order);
    case nxtShortString:
      return UseCollatorForString<nxtShortString>(order);
    case nxtNullString:
      return UseCollatorForString<nxtNullString>(order);
    default:
      return UseCollatorForString<nxtWideString>(order);
  }
}

}  // namespace

void UseTextComparison(SegmentOrder& order) {
  // One byte goes to the length or the terminator, and in wide strings one 16-bit unit: 22 bytes
  // hold 10 characters. Single characters keep a capacity of 0, which their comparisons don't
  // read.
  if (order.type == nxtShortString || order.type == nxtNullString) order.capacity = order.size - 1;
  if (order.type == nxtWideString) order.capacity = order.size / 2 - 1;
  // A collator takes precedence, and `fold` then has no effect.
  if (order.collator != nullptr) return UseCollator(order);
  order.fold ? UseCodes<true>(order) : UseCodes<false>(order);
}

uint32_t SegmentOrder::TextLength(const std::byte* segment) const {
  // The text is decoded for counting, so the result is in the unit that the `length` of a
  // comparison uses: a character of two bytes counts once, a surrogate pair twice.
  TextBuffer buffer;
  switch (type) {
    case nxtShortString:
      return static_cast<uint32_t>(Characters<nxtShortString>(*this, segment, buffer).size());
    case nxtNullString:
      return static_cast<uint32_t>(Characters<nxtNullString>(*this, segment, buffer).size());
    case nxtWideString:
      return static_cast<uint32_t>(Characters<nxtWideString>(*this, segment, buffer).size());
    default:
      return kWhole;
  }
}

}  // namespace nx
