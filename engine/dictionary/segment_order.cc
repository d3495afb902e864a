/*
 * Compares the segments of keys, with one function for each kind of value. MakeSegmentOrder picks
 * the function by field type, collator and case folding and stores it in a SegmentOrder as
 * pointers: for a whole segment, for its first characters, and for a key from this part on. The
 * functions for single values know neither nulls nor descending order; CompareFrom adds both and
 * goes on to the next part while the values are equal. A KeyPart joins such an order with the
 * place of the field in the record.
 */
#include "engine/dictionary/segment_order.h"

#include <algorithm>
#include <limits>

#include "engine/base/error.h"
#include "engine/base/guid.h"
#include "engine/base/locale/text_buffer.h"
#include "engine/base/value/decimal.h"
#include "engine/base/value/extended.h"

namespace nx {
namespace {

using enum TnxFieldType;

// For types whose bytes are one plain number. The length is ignored, as there is no comparing a
// part of a number.
template <typename T>
int CompareAs(const SegmentOrder&, const std::byte* a, const std::byte* b, uint32_t) {
  return CompareNumbers(Load<T>(a), Load<T>(b));
}

int CompareBooleans(const SegmentOrder&, const std::byte* a, const std::byte* b, uint32_t) {
  // Any byte but zero is true, so 1 and 255 are equal.
  return CompareNumbers<int>(Load<uint8_t>(a) != 0, Load<uint8_t>(b) != 0);
}

int CompareExtendeds(const SegmentOrder&, const std::byte* a, const std::byte* b, uint32_t) {
  return CompareExtended(a, b);
}

// Numbers of one field have their points at the same place, and then their digits compare as bytes.
int CompareDecimals(const SegmentOrder& order, const std::byte* a, const std::byte* b, uint32_t) {
  // The sign bit is in the second byte, so equal first bytes also mean equal signs and one look at
  // it is enough. For negative numbers the result is turned round: the digits 12 come before 34,
  // but -12 is greater than -34.
  if (Load<uint16_t>(a) == Load<uint16_t>(b)) {
    const int digits = CompareNumbers(std::memcmp(a + 2, b + 2, order.size - 2), 0);
    return (Load<uint8_t>(a + 1) & 0x80) != 0 ? -digits : digits;
  }
  return nxBcdCompare(Decimal(Bytes(a, order.size)), Decimal(Bytes(b, order.size)));
}

int CompareByteArrays(const SegmentOrder& order, const std::byte* a, const std::byte* b,
                      uint32_t length) {
  // `length` counts bytes here. With a length of 2, 01 02 03 and 01 02 09 are equal.
  return CompareNumbers(std::memcmp(a, b, std::min(order.size, length)), 0);
}

int CompareGuids(const SegmentOrder&, const std::byte* a, const std::byte* b, uint32_t) {
  return CompareNumbers(std::memcmp(a, b, sizeof(Guid)), 0);
}

// As their texts, which have the first three groups the other way round.
int CompareGuidTexts(const SegmentOrder&, const std::byte* a, const std::byte* b, uint32_t) {
  // On a little-endian machine the bytes 01 00 00 00 are 1 and 00 01 00 00 are 256, so the first
  // value is the smaller one, although memcmp would say the opposite. The last eight bytes are in
  // the order of the text already.
  if (const int order = CompareNumbers(Load<uint32_t>(a), Load<uint32_t>(b))) return order;
  if (const int order = CompareNumbers(Load<uint16_t>(a + 4), Load<uint16_t>(b + 4))) return order;
  if (const int order = CompareNumbers(Load<uint16_t>(a + 6), Load<uint16_t>(b + 6))) return order;
  return CompareNumbers(std::memcmp(a + 8, b + 8, 8), 0);
}

// Texts in the order of their codes. With `fold` a to z count as A to Z.
template <typename Character, bool fold>
int CompareCodes(const std::byte* a, const std::byte* b, uint32_t i) {
  // `i` counts characters and not bytes.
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
  // Byte 0 holds the length, so character i is at byte i and the loop starts at 1. Cutting the
  // length to the capacity keeps a length byte that is too large from leading past the segment.
  const uint32_t most = std::min(order.capacity, characters);
  const uint32_t size_a = std::min<uint32_t>(Load<uint8_t>(a), most);
  const uint32_t size_b = std::min<uint32_t>(Load<uint8_t>(b), most);
  for (uint32_t i = 1; i <= std::min(size_a, size_b); ++i) {
    if (const int result = CompareCodes<uint8_t, fold>(a, b, i)) return result;
  }
  // A text that begins another one comes first: "AB" before "ABC". With `characters` at 2 both
  // have size 2 and are equal.
  return CompareNumbers(size_a, size_b);
}

template <typename Character, bool fold>
int CompareTerminated(const SegmentOrder& order, const std::byte* a, const std::byte* b,
                      uint32_t characters) {
  // A text that fills the segment may lack a terminator, so the loops end here at the latest.
  const uint32_t most = std::min(order.capacity, characters);
  uint32_t i = 0;
  if constexpr (!fold) {
    // Whole words, as long as they are the same and have no terminator.
    constexpr uint32_t kStep = sizeof(uint64_t) / sizeof(Character);
    // A one in each character: 0x0101010101010101 for bytes and 0x0001000100010001 for char16_t.
    // kHighBits moves it to the top bit of each, as in 0x8080808080808080.
    constexpr uint64_t kOnes = ~uint64_t{0} / std::numeric_limits<Character>::max();
    constexpr uint64_t kHighBits = kOnes << (8 * sizeof(Character) - 1);
    for (; i + kStep <= most; i += kStep) {
      const auto x = Load<uint64_t>(a + i * sizeof(Character));
      // The second test is nonzero exactly when a character of x is zero: for a byte, 00 - 01
      // gives FF and leaves 80, while 41 - 01 gives 40 and leaves nothing. Looking at x alone will
      // do, since both words are equal by then. The words themselves can't tell which text is
      // smaller, so `i` stays at their start and the loop below finds the place.
      if (x != Load<uint64_t>(b + i * sizeof(Character)) || ((x - kOnes) & ~x & kHighBits) != 0)
        break;
    }
  }
  for (; i < most; ++i) {
    if (const int result = CompareCodes<Character, fold>(a, b, i)) return result;
    // Both characters are equal here, so one zero ends both texts. What lies behind it must not
    // count.
    if (Load<Character>(a + i * sizeof(Character)) == 0) break;
  }
  return 0;
}

// The characters of a segment or of a field that is like one. The place of the terminator never
// holds a character.
template <TnxFieldType type>
std::u16string_view Characters(const SegmentOrder& order, const std::byte* text,
                               TextBuffer& buffer) {
  if constexpr (type == nxtWideChar) return buffer.CopyWide({text, sizeof(char16_t)});
  if constexpr (type == nxtChar) return buffer.Decode(*order.code_page, {text, 1});
  // Leaves out the room of the terminator: a segment of 12 bytes gives 10 bytes of text. Below,
  // nxtNullString loses one byte and nxtShortString none, as it has a length byte instead.
  if constexpr (type == nxtWideString)
    return buffer.CopyWide(FieldText(type, {text, order.size - sizeof(char16_t)}));
  return buffer.Decode(*order.code_page,
                       FieldText(type, {text, order.size - (type == nxtNullString ? 1 : 0)}));
}

// Most texts are short. Then it is cheapest to take all that the segment has room for, and to leave
// finding the end to the collator.
constexpr uint32_t kShortText = 64;

inline void CopyShort(std::byte* to, const std::byte* from, size_t size) {
  // From 32 to 64 bytes, two copies of a fixed size do. For 40 bytes they take bytes 0 to 31 and 8
  // to 39.
  constexpr size_t kHalf = 32;
  if (size < kHalf || size > 2 * kHalf) {
    std::memmove(to, from, size);
  } else {  // the halves may overlap
    std::memcpy(to, from, kHalf);
    std::memcpy(to + size - kHalf, from + size - kHalf, kHalf);
  }
}

// Returns how many characters there are. Behind a zero among them follows what the segment happens
// to hold, but for short strings, which say themselves where they end.
template <TnxFieldType type>
[[gnu::always_inline]] inline uint32_t ReadShortText(const SegmentOrder& order,
                                                     const std::byte* segment, char16_t* text) {
  // `text` needs room for one character more than the capacity. UseText sees to that by taking
  // this way only up to kShortText.
  uint32_t size = order.capacity;
  if constexpr (type == nxtWideString) {
    CopyShort(reinterpret_cast<std::byte*>(text), segment, size * sizeof(char16_t));
  } else {
    // Takes the length byte and moves on to the first character.
    if constexpr (type == nxtShortString)
      size = std::min<uint32_t>(size, std::to_integer<uint8_t>(*segment++));
    for (uint32_t i = 0; i < size; ++i)
      text[i] = order.characters[std::to_integer<uint8_t>(segment[i])];
  }
  // Ends a text that fills its segment, for CompareTerminated would run on otherwise.
  text[size] = 0;
  return size;
}

template <TnxFieldType type>
[[gnu::always_inline]] inline int CompareShortTexts(const SegmentOrder& order, const std::byte* a,
                                                    const std::byte* b, uint32_t) {
  char16_t text_a[kShortText + 1];
  char16_t text_b[kShortText + 1];
  const uint32_t size_a = ReadShortText<type>(order, a, text_a);
  const uint32_t size_b = ReadShortText<type>(order, b, text_b);
  // A short string may hold a zero as a character, so its size is passed on and not left to a
  // terminator.
  if constexpr (type == nxtShortString)
    return order.collator->Compare({text_a, size_a}, {text_b, size_b});
  return order.collator->CompareTerminated(text_a, text_b);
}

template <TnxFieldType type>
int CompareByLocale(const SegmentOrder& order, const std::byte* a, const std::byte* b,
                    uint32_t characters) {
  // One buffer for each side, as both texts are needed at the same time.
  TextBuffer buffer_a;
  TextBuffer buffer_b;
  // Cut after decoding, so `characters` counts UTF-16 units and not bytes of the code page. A
  // shorter text is taken whole.
  return order.collator->Compare(Characters<type>(order, a, buffer_a).substr(0, characters),
                                 Characters<type>(order, b, buffer_b).substr(0, characters));
}

// One function for each way to compare, so that a key is compared without a loop around them.
template <SegmentOrder::Compare compare>
int CompareFrom(const KeyPart* part, const std::byte* a, const std::byte* b) {
  const int null_a = Load<uint8_t>(a + part->null_byte) & part->null_mask;
  const int null_b = Load<uint8_t>(b + part->null_byte) & part->null_mask;
  int order = 0;
  // Two nulls are equal, and the next part decides.
  if ((null_a | null_b) == 0) {
    order = compare(part->order, a + part->offset, b + part->offset, SegmentOrder::kWhole);
    if (part->order.descending) order = -order;
  } else if (null_a != null_b) {
    // null_order is the result for a null on the left. With -1, a null against 5 gives -1 and 5
    // against a null gives 1. `descending` isn't applied to it, so whoever makes the part has to
    // settle the place of nulls for descending order too.
    order = null_a != 0 ? part->null_order : -part->null_order;
  }
  // part[1] is reached by its address, so the parts of a key must lie in one array, with `last`
  // set on the final one.
  return order != 0 || part->last ? order : part[1](a, b);
}

template <SegmentOrder::Compare compare>
void Use(SegmentOrder& order) {
  order.compare = compare;
  // Fits functions that heed the length and types that have no parts. UseText replaces it where a
  // collator is used.
  order.compare_partly = compare;
  order.compare_from = CompareFrom<compare>;
}

// Texts by their collator if they have one, else by their codes.
template <TnxFieldType type, SegmentOrder::Compare folded, SegmentOrder::Compare by_code>
void UseText(SegmentOrder& order, bool fold) {
  // `fold` counts only without a collator; with one, case is the collator's matter.
  if (order.collator == nullptr) return fold ? Use<folded>(order) : Use<by_code>(order);
  // The short way turns each byte into a character by a table, so without a table the text has to
  // be decoded. Wide strings need none.
  const bool has_end = type == nxtWideString || (order.capacity > 0 && order.characters != nullptr);
  if (has_end && order.capacity <= kShortText)
    Use<CompareShortTexts<type>>(order);
  else
    Use<CompareByLocale<type>>(order);
  // CompareShortTexts ignores the number of characters and would compare the whole text, so Use's
  // choice is replaced here.
  order.compare_partly = CompareByLocale<type>;
}

}  // namespace

// `collator` and `fold` matter only for texts, `as_text` only for GUIDs. Types that hold BLOBs
// have no order and throw.
SegmentOrder MakeSegmentOrder(const FieldShape& segment, bool descending, const Collator* collator,
                              bool fold, bool as_text) {
  SegmentOrder order;
  order.descending = descending;
  order.fold = fold;
  order.type = segment.type;
  order.size = segment.length;
  // Only the pointer is kept, so the collator has to live as long as the order is used.
  order.collator = collator;
  order.code_page = &CodePage::For(segment.code_page);
  // Must be set before the switch, since UseText chooses by it.
  order.characters = order.code_page->SingleByteTable();
  switch (segment.type) {
    case nxtBoolean:
      Use<CompareBooleans>(order);
      break;
    case nxtByte:
      Use<CompareAs<uint8_t>>(order);
      break;
    case nxtWord16:
      Use<CompareAs<uint16_t>>(order);
      break;
    case nxtWord32:
    case nxtAutoInc:
    case nxtRecRev:
      Use<CompareAs<uint32_t>>(order);
      break;
    case nxtInt8:
      Use<CompareAs<int8_t>>(order);
      break;
    case nxtInt16:
      Use<CompareAs<int16_t>>(order);
      break;
    case nxtInt32:
    case nxtDate:
    case nxtTime:
      Use<CompareAs<int32_t>>(order);
      break;
    // These compare as 64-bit integers, nxtBCD among them; only nxtFmtBCD goes by its digits.
    case nxtInt64:
    case nxtCurrency:
    case nxtBCD:
      Use<CompareAs<int64_t>>(order);
      break;
    case nxtSingle:
      Use<CompareAs<float>>(order);
      break;
    case nxtDouble:
    case nxtDateTime:
    case nxtInterval:
      Use<CompareAs<double>>(order);
      break;
    case nxtExtended:
      Use<CompareExtendeds>(order);
      break;
    case nxtFmtBCD:
      Use<CompareDecimals>(order);
      break;
    case nxtByteArray:
      Use<CompareByteArrays>(order);
      break;
    case nxtGuid:
      as_text ? Use<CompareGuidTexts>(order) : Use<CompareGuids>(order);
      break;
    case nxtChar:
      UseText<nxtChar, CompareCharacters<uint8_t, true>, CompareCharacters<uint8_t, false>>(order,
                                                                                            fold);
      break;
    case nxtWideChar:
      UseText<nxtWideChar, CompareCharacters<char16_t, true>, CompareCharacters<char16_t, false>>(
          order, fold);
      break;
    case nxtShortString:
      // One byte is taken by the length: 21 bytes hold 20 characters. This has to come before
      // UseText, which looks at the capacity.
      order.capacity = segment.length - 1;
      UseText<nxtShortString, CompareShortStrings<true>, CompareShortStrings<false>>(order, fold);
      break;
    case nxtNullString:
      order.capacity = segment.length - 1;
      UseText<nxtNullString, CompareTerminated<uint8_t, true>, CompareTerminated<uint8_t, false>>(
          order, fold);
      break;
    case nxtWideString:
      // The length is in bytes and one character is the terminator: 42 bytes give 42 / 2 - 1 = 20
      // characters.
      order.capacity = segment.length / 2 - 1;
      UseText<nxtWideString, CompareTerminated<char16_t, true>, CompareTerminated<char16_t, false>>(
          order, fold);
      break;
    // Listed one by one without a `default`, so that a compiler can point out a new type that has
    // no case yet.
    case nxtBlob:
    case nxtBlobMemo:
    case nxtBlobGraphic:
    case nxtBlobWideMemo:
      throw EnxBaseException(ErrorCode::kNotSupported,
                             "FieldType not supported by TnxCompositeKeyFieldEngine");
  }
  return order;
}

// Counts characters after decoding, as CompareByLocale does, so the result can serve as its limit.
// Types other than the three strings have no length of their own and give kWhole.
uint32_t SegmentOrder::TextLength(const std::byte* segment) const {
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

KeyPart::KeyPart(const SegmentOrder& segment_order, const FieldSlot& slot, int null_rank,
                 bool is_last)
    : order(segment_order),
      offset(slot.offset),
      null_byte(slot.null_byte),
      null_mask(slot.null_mask),
      null_order(static_cast<int8_t>(null_rank)),
      last(is_last) {
  // Only integers of four and eight bytes get a size and a mask; for other types the constructor
  // returns early and leaves both at their defaults.
  bool is_signed = true;
  switch (order.type) {
    case nxtWord32:
    case nxtAutoInc:
    case nxtRecRev:
      is_signed = false;
      break;
    case nxtInt32:
    case nxtDate:
    case nxtTime:
    case nxtInt64:
    case nxtCurrency:
    case nxtBCD:
      break;
    default:
      return;
  }
  integer_size = static_cast<uint8_t>(order.size);
  // Turning the sign bit makes signed numbers compare as unsigned ones. With 32 bits, -1 goes from
  // FFFFFFFF to 7FFFFFFF and 0 to 80000000, so -1 still comes first.
  if (is_signed) flip = uint64_t{1} << (8 * order.size - 1);
  // Turning all the other bits as well reverses the order: XORed with all ones, 1 ends in FE and 2
  // in FD, so 2 comes first. This must follow the sign bit, since it inverts the mask made so far.
  if (order.descending) flip = ~flip;
}

}  // namespace nx
