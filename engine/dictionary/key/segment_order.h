#pragma once

#include <cstdint>

#include "engine/base/bytes.h"
#include "engine/base/locale/code_page.h"
#include "engine/base/locale/collator.h"
#include "engine/base/value/native_value.h"
#include "engine/dictionary/record/fields_source.h"

namespace nx {

struct KeyPart;

// How two segments of a key compare. Everything that depends on the field is decided beforehand, so
// that comparing leaves nothing to ask. Segments may hold anything: nothing is read outside of
// them.
struct SegmentOrder {
  static constexpr uint32_t kWhole = UINT32_MAX;

  // Of texts only so many characters count, of byte arrays so many bytes; other types count whole.
  int operator()(const std::byte* a, const std::byte* b, uint32_t length = kWhole) const {
    const int result = compare(*this, a, b, length);
    return descending ? -result : result;
  }

  // The characters that a string segment holds; kWhole for other types.
  [[nodiscard]] uint32_t TextLength(const std::byte* segment) const;

  // In ascending order.
  using Compare = int (*)(const SegmentOrder& order, const std::byte* a, const std::byte* b,
                          uint32_t length);
  Compare compare = nullptr;
  // The same comparison compiled into that of whole keys, from this segment on.
  int (*compare_from)(const KeyPart* part, const std::byte* a, const std::byte* b) = nullptr;

  bool descending = false;
  bool fold = false;
  TnxFieldType type = TnxFieldType::nxtBoolean;
  uint32_t size = 0;                     // bytes of a segment
  uint32_t capacity = 0;                 // characters that fit into a string segment
  const Collator* collator = nullptr;    // null for texts in the order of their codes
  const CodePage* code_page = nullptr;   // of 8-bit text for the collator
  const char16_t* characters = nullptr;  // its characters by byte; null when a byte isn't enough
};

// The choices that a segment's type leaves open.
struct SegmentRules {
  bool descending = false;
  const Collator* collator = nullptr;  // for text; null for the order of its codes
  bool fold = false;                   // without a collator, a to z count as A to Z
  bool guid_as_text = false;           // GUIDs are ordered like their texts
};
// How the segments of a field are ordered. Throws kNotSupported for BLOBs.
SegmentOrder MakeSegmentOrder(const FieldShape& segment, const SegmentRules& rules = {});

// A segment in its place in a key. The parts of a key stand side by side, in the order in which
// they decide.
struct KeyPart {
  // `null_rank` is the order of a null against a value.
  KeyPart(const SegmentOrder& segment_order, const FieldSlot& slot, int null_rank, bool is_last);

  // Compares two keys from this part on.
  int operator()(const std::byte* a, const std::byte* b) const {
    return order.compare_from(this, a, b);
  }

  // Where at least one of two values is null.
  [[nodiscard]] int CompareNulls(bool null_a, bool null_b) const {
    return null_a == null_b ? 0 : null_a ? null_order : -null_order;
  }

  SegmentOrder order;
  uint32_t offset;
  uint32_t null_byte;
  uint8_t null_mask;  // 0: never null
  int8_t null_order;
  bool last;
  // The bytes of an integer, 4 or 8, and the bits that have to be turned over for integers to order
  // like unsigned ones. 0 for other types.
  uint8_t integer_size = 0;
  uint64_t flip = 0;
};

}  // namespace nx
