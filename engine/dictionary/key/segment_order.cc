/*
 * Binds each key field to the function that compares two of its stored segments, so that the type
 * is looked at once and not for each pair. MakeSegmentOrder copies the shape and the rules into a
 * SegmentOrder and picks a comparison by type; texts go on to UseTextComparison, which relies on
 * the members filled in before the switch. KeyPart then joins such an order with the field's
 * offset and null flag and prepares integers for an unsigned comparison. The comparisons here work
 * in ascending order, because SegmentOrder::operator() negates their result for descending fields.
 */
#include "engine/dictionary/key/segment_order.h"

#include <algorithm>

#include "engine/base/error.h"
#include "engine/base/guid.h"
#include "engine/base/value/decimal.h"
#include "engine/base/value/extended.h"
#include "engine/dictionary/key/segment_comparison.h"

namespace nx {
namespace {

using enum TnxFieldType;

template <typename T>
int CompareAs(const SegmentOrder&, const std::byte* a, const std::byte* b, uint32_t) {
  return CompareNumbers(Load<T>(a), Load<T>(b));
}

int CompareBooleans(const SegmentOrder&, const std::byte* a, const std::byte* b, uint32_t) {
  // A nonzero byte counts as true whatever its value, so 1 and 255 are equal here.
  return CompareNumbers<int>(Load<uint8_t>(a) != 0, Load<uint8_t>(b) != 0);
}

int CompareExtendeds(const SegmentOrder&, const std::byte* a, const std::byte* b, uint32_t) {
  return CompareExtended(a, b);
}

// The numbers of one field usually have the same digits behind the point. Then their bytes compare
// like the numbers.
int CompareDecimals(const SegmentOrder& order, const std::byte* a, const std::byte* b, uint32_t) {
  // Equal words also mean equal signs, since the sign is the top bit of the second byte. Of two
  // negative numbers the one with the larger digits is the smaller: for -2 against -1 `digits` is
  // positive and the result negative.
  if (Load<uint16_t>(a) == Load<uint16_t>(b)) {
    const int digits = CompareNumbers(std::memcmp(a + 2, b + 2, order.size - 2), 0);
    return (Load<uint8_t>(a + 1) & 0x80) != 0 ? -digits : digits;
  }
  // With different first words the digits don't line up, as in 1.5 against 1.50, so both numbers
  // are decoded and compared by value.
  return nxBcdCompare(Decimal(Bytes(a, order.size)), Decimal(Bytes(b, order.size)));
}

int CompareByteArrays(const SegmentOrder& order, const std::byte* a, const std::byte* b,
                      uint32_t length) {
  // kWhole is the largest uint32_t, so the minimum is then the size of the segment.
  return CompareNumbers(std::memcmp(a, b, std::min(order.size, length)), 0);
}

int CompareGuids(const SegmentOrder&, const std::byte* a, const std::byte* b, uint32_t) {
  return CompareNumbers(std::memcmp(a, b, sizeof(Guid)), 0);
}

// Orders GUIDs like their texts, which show the first three groups with the highest byte first.
int CompareGuidTexts(const SegmentOrder&, const std::byte* a, const std::byte* b, uint32_t) {
  // Loading a group as an integer makes its last byte the highest. The bytes 01 00 00 00 load as 1
  // and 00 00 00 01 as 0x01000000, so the second GUID is greater, while CompareGuids would put it
  // first.
  if (const int order = CompareNumbers(Load<uint32_t>(a), Load<uint32_t>(b))) return order;
  if (const int order = CompareNumbers(Load<uint16_t>(a + 4), Load<uint16_t>(b + 4))) return order;
  if (const int order = CompareNumbers(Load<uint16_t>(a + 6), Load<uint16_t>(b + 6))) return order;
  return CompareNumbers(std::memcmp(a + 8, b + 8, 8), 0);
}

}  // namespace

SegmentOrder MakeSegmentOrder(const FieldShape& segment, const SegmentRules& rules) {
  SegmentOrder order;
  order.descending = rules.descending;
  order.fold = rules.fold;
  order.type = segment.type;
  order.size = segment.length;
  order.collator = rules.collator;
  order.code_page = &CodePage::For(segment.code_page);
  order.characters = order.code_page->SingleByteTable();
  // A new field type needs a case here: there is no default, and without a case `compare` stays
  // null.
  switch (segment.type) {
    case nxtBoolean:
      UseComparison<CompareBooleans>(order);
      break;
    case nxtByte:
      UseComparison<CompareAs<uint8_t>>(order);
      break;
    case nxtWord16:
      UseComparison<CompareAs<uint16_t>>(order);
      break;
    case nxtWord32:
    case nxtAutoInc:
    case nxtRecRev:
      UseComparison<CompareAs<uint32_t>>(order);
      break;
    case nxtInt8:
      UseComparison<CompareAs<int8_t>>(order);
      break;
    case nxtInt16:
      UseComparison<CompareAs<int16_t>>(order);
      break;
    case nxtInt32:
    // A date is a day number and a time a number of milliseconds, so both order like plain signed
    // integers.
    case nxtDate:
    case nxtTime:
      UseComparison<CompareAs<int32_t>>(order);
      break;
    case nxtInt64:
    case nxtCurrency:
    case nxtBCD:
      UseComparison<CompareAs<int64_t>>(order);
      break;
    case nxtSingle:
      UseComparison<CompareAs<float>>(order);
      break;
    case nxtDouble:
    case nxtDateTime:
    case nxtInterval:
      UseComparison<CompareAs<double>>(order);
      break;
    case nxtExtended:
      UseComparison<CompareExtendeds>(order);
      break;
    case nxtFmtBCD:
      UseComparison<CompareDecimals>(order);
      break;
    case nxtByteArray:
      UseComparison<CompareByteArrays>(order);
      break;
    case nxtGuid:
      rules.guid_as_text ? UseComparison<CompareGuidTexts>(order)
                         : UseComparison<CompareGuids>(order);
      break;
    case nxtChar:
    case nxtWideChar:
    case nxtShortString:
    case nxtNullString:
    case nxtWideString:
      UseTextComparison(order);
      break;
    case nxtBlob:
    case nxtBlobMemo:
    case nxtBlobGraphic:
    case nxtBlobWideMemo:
      throw EnxBaseException(ErrorCode::kNotSupported,
                             "FieldType not supported by TnxCompositeKeyFieldEngine");
  }
  return order;
}

KeyPart::KeyPart(const SegmentOrder& segment_order, const FieldSlot& slot, int null_rank,
                 bool is_last)
    : order(segment_order),
      offset(slot.offset),
      null_byte(slot.null_byte),
      null_mask(slot.null_mask),
      null_order(static_cast<int8_t>(null_rank)),
      last(is_last) {
  // Turning over the sign bit makes signed integers order like unsigned ones: as int32, -1 is
  // 0xFFFFFFFF and becomes 0x7FFFFFFF, which is below 0x80000000 for 0. For a descending field the
  // other bits are turned over instead, so that 0 becomes 0x7FFFFFFF and 1 becomes 0x7FFFFFFE,
  // which comes first.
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
    // Smaller integers leave here too, as only sizes 4 and 8 have the shortcut; integer_size stays
    // 0 and the bound comparison decides.
    default:
      return;
  }
  integer_size = static_cast<uint8_t>(order.size);
  if (is_signed) flip = uint64_t{1} << (8 * order.size - 1);
  if (order.descending) flip = ~flip;
}

}  // namespace nx
