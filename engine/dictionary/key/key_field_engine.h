#pragma once

#include <cstdint>
#include <string_view>

#include "engine/base/bytes.h"
#include "engine/base/error.h"
#include "engine/base/locale/code_page.h"
#include "engine/dictionary/key/segment_order.h"
#include "engine/dictionary/record/fields_source.h"

namespace nx {

class TnxKeyFieldDescriptor;

// What orders the text of a field under a locale, which may be missing; null for the order of its
// codes. `wide_by_codes` is the dictionary's rule for wide text without a locale.
const Collator* KeyCollator(TnxFieldType type, const TnxLocaleDescriptor* locale, bool ignore_case,
                            bool wide_by_codes);

// How a segment is made from the bytes of its field. The segment must be all zeros before.
struct SegmentBuilder {
  using Build = void (*)(const SegmentBuilder& builder, const std::byte* field, std::byte* segment);

  void operator()(const std::byte* field, std::byte* segment) const {
    build(*this, field, segment);
  }

  Build build = nullptr;
  uint32_t copied = 0;       // bytes of the field that fit into the segment
  uint8_t terminator = 0;    // how many of the copied bytes, at their end, are always zero
  bool only_copies = false;  // true if copying these bytes fills the segment
  FieldShape from;
  FieldShape to;
  const CodePage* from_page = nullptr;  // of 8-bit text
  const CodePage* to_page = nullptr;
};

// Turns the values of one field into segments of a key, and orders them.
//
// Made for a key field's descriptor, which outlives it; never changes, and any number of threads
// use it. Field bytes and segments may hold anything: nothing is read outside of them.
class TnxCompositeKeyFieldEngine final : public InxFieldDescriptor {
 public:
  // In place of a partial length: as many characters as the first or the second text has.
  static constexpr uint32_t PartialLenOfKey1 = 0x7FFFFFFE;
  static constexpr uint32_t PartialLenOfKey2 = 0x7FFFFFFD;

  // Throws kSubEngineNotSupported for an unknown engine name, kNotSupported for a BLOB field.
  explicit TnxCompositeKeyFieldEngine(const TnxKeyFieldDescriptor& descriptor);
  static void CheckValidBase(const TnxKeyFieldDescriptor& descriptor);

  [[nodiscard]] const SegmentOrder& Order() const { return order_; }
  [[nodiscard]] const SegmentBuilder& Builder() const { return builder_; }
  // How a segment reads.
  [[nodiscard]] const FieldShape& Segment() const { return builder_.to; }
  // True if the system has sorted the field's text in another way when the table was built.
  [[nodiscard]] bool NLSVersionChanged() const { return nls_version_changed_; }

  // The segment must be all zeros before.
  void BuildKey(const std::byte* field, std::byte* segment) const { builder_(field, segment); }

  // A segment has the bytes of its field: not cut, not converted, nothing left out.
  [[nodiscard]] bool KeySameAsRecordFormat() const { return same_as_record_; }

  // Two segments. Of texts and byte arrays only the first characters may count.
  [[nodiscard]] int CompareKey(const std::byte* a, const std::byte* b,
                               uint32_t characters = SegmentOrder::kWhole) const {
    if (characters == PartialLenOfKey1) characters = order_.TextLength(a);
    if (characters == PartialLenOfKey2) characters = order_.TextLength(b);
    return order_(a, b, characters);
  }
  // Two values of the field itself, in the order that their segments have.
  [[nodiscard]] int CompareFieldDirect(const std::byte* a, const std::byte* b,
                                       uint32_t characters = SegmentOrder::kWhole) const {
    return same_as_field_ ? CompareKey(a, b, characters) : CompareByBuilding(a, b, characters);
  }

  [[nodiscard]] std::string_view Name() const override { return name_; }
  [[nodiscard]] TnxFieldType FieldType() const override { return Segment().type; }
  [[nodiscard]] int32_t Units() const override { return Segment().units; }
  [[nodiscard]] int32_t DecPl() const override { return Segment().decimals; }
  [[nodiscard]] const TnxLocaleDescriptor* UsedLocaleDescriptor() const override { return locale_; }
  [[nodiscard]] uint16_t UsedStorageCodePage() const override { return Segment().code_page; }

 private:
  void ChooseBuild(bool only_digits);
  [[nodiscard]] int CompareByBuilding(const std::byte* a, const std::byte* b,
                                      uint32_t characters) const;

  std::string_view name_;
  const TnxLocaleDescriptor* locale_;
  SegmentOrder order_;
  SegmentBuilder builder_;
  bool nls_version_changed_;
  bool same_as_record_ = false;
  bool same_as_field_ = false;  // the field's bytes compare like its segment
};

}  // namespace nx
