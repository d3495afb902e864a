/*
 * Builds, compares and reads back index keys of two forms: the bare 64-bit reference number of a
 * record, and a row of fields that may have null bits in front. For the second form the
 * constructor works out where each field lies in the record and in the key, and the later methods
 * follow that layout. BuildKey tries a plain copy first and falls back to building field by field.
 * CompareKey and CompareRecord share one routine, so that keys and records are ranked by the same
 * rules for nulls and field order.
 */
#include "engine/dictionary/comp_key_engine.h"

#include <algorithm>

#include "engine/dictionary/fields_descriptor.h"
#include "engine/dictionary/key_descriptor.h"

namespace nx {
namespace {

using enum TnxFieldType;

template <typename Engine>
std::unique_ptr<TnxBaseKeyEngine> Make(const TnxBaseKeyDescriptor& descriptor) {
  return std::make_unique<Engine>(descriptor);
}

constexpr std::string_view kRefName = "RefNr";
constexpr FieldShape kRefShape = {nxtInt64, 0, 0, 0, sizeof(int64_t)};

class RefField final : public InxFieldDescriptor {
 public:
  [[nodiscard]] std::string_view Name() const override { return kRefName; }
  [[nodiscard]] TnxFieldType FieldType() const override { return kRefShape.type; }
  [[nodiscard]] int32_t Units() const override { return kRefShape.units; }
  [[nodiscard]] int32_t DecPl() const override { return kRefShape.decimals; }
  [[nodiscard]] const TnxLocaleDescriptor* UsedLocaleDescriptor() const override { return nullptr; }
  [[nodiscard]] uint16_t UsedStorageCodePage() const override { return kRefShape.code_page; }
};

[[noreturn]] void RaiseNoSuchField() {
  throw EnxBaseException(ErrorCode::kInvalidDescriptorNumber);
}

}  // namespace

constinit const TnxBaseKeyEngine::Class TnxRefKeyEngine::kClass = {
    "TnxRefKeyEngine", Make<TnxRefKeyEngine>, [](const TnxBaseKeyDescriptor&) {}};

TnxRefKeyEngine::TnxRefKeyEngine(const TnxBaseKeyDescriptor& descriptor)
    : TnxBaseKeyEngine(descriptor, kRefShape.length),
      part_(MakeSegmentOrder(kRefShape, false, nullptr, false, false), {kRefShape}, 0, true) {
  first_part_ = &part_;
}

void TnxRefKeyEngine::ClearKey(std::byte* key) const { Store<int64_t>(key, 0); }

ErrorCode TnxRefKeyEngine::BuildKey(const std::byte* record, int64_t ref, std::byte* key,
                                    bool ignore_filters) const {
  // The record serves the filter alone; with ignore_filters it isn't read.
  if (!ignore_filters && FilteredOut(record)) return kNotIndexed;
  Store<int64_t>(key, ref);
  return ErrorCode::kSuccess;
}

int TnxRefKeyEngine::CompareKey(const std::byte* a, const std::byte* b, uint32_t /*field_count*/,
                                uint32_t /*partial_length*/) const {
  return CompareKey(a, b);
}

int TnxRefKeyEngine::CompareRecord(const std::byte* /*record_a*/, int64_t ref_a,
                                   const std::byte* /*record_b*/, int64_t ref_b,
                                   uint32_t /*field_count*/, uint32_t /*partial_length*/) const {
  return CompareNumbers(ref_a, ref_b);
}

Variant TnxRefKeyEngine::KeyAsVariant(const std::byte* key, int32_t field) const {
  // -1 stands for the whole key, which here is the same value as field 0.
  if (field < -1 || field > 0) RaiseNoSuchField();
  return Variant(Load<int64_t>(key));
}

int32_t TnxRefKeyEngine::GetFieldFromName(std::string_view name) const {
  // Callers must check for -1 before they go on to KeyAsVariant, which takes it as the whole key.
  return EqualIgnoringAsciiCase(name, kRefName) ? 0 : -1;
}

FieldSlot TnxRefKeyEngine::SlotAt(int32_t /*field*/) const { return {kRefShape}; }

const InxFieldDescriptor& TnxRefKeyEngine::FieldDescriptorAt(int32_t /*field*/) const {
  static const RefField field;
  return field;
}

constinit const TnxBaseKeyEngine::Class TnxCompKeyEngine::kClass = {
    "TnxCompKeyEngine", Make<TnxCompKeyEngine>, CheckValidBase};
// Both names make the same engine; the constructor sees from the descriptor's type whether the key
// has null bits.
constinit const TnxBaseKeyEngine::Class TnxCompKeyEngine::kNoNullClass = {
    "TnxNoNullCompKeyEngine", Make<TnxCompKeyEngine>, CheckValidBase};

void TnxCompKeyEngine::CheckValidBase(const TnxBaseKeyDescriptor& descriptor) {
  const auto& key = dynamic_cast<const TnxCompKeyDescriptor&>(descriptor);
  for (int32_t i = 0; i < key.KeyFieldCount(); ++i)
    TnxCompositeKeyFieldEngine::CheckValidBase(key.KeyFields(i));
}

TnxCompKeyEngine::Part::Part(const TnxKeyFieldDescriptor& descriptor)
    : field(descriptor), name(field.Name()) {
  using enum TnxNullBehaviour;
  const TnxNullBehaviour nulls = descriptor.kfdNullBehaviour;
  const bool at_bottom = nulls == nbBottom || (nulls == nbAsAscend && !descriptor.kfdAscend);
  // The result of a comparison when the first value alone is null: 1 puts nulls last, -1 first.
  // With nbAsAscend they come first in an ascending field and last in a descending one.
  null_order = at_bottom ? 1 : -1;
  filter_null = nulls == nbFilterNull;
  filter_non_null = nulls == nbFilterNonNull;
  if (!descriptor.kfdKeyFieldEngine.empty()) name += "_" + descriptor.kfdKeyFieldEngine;
}

TnxCompKeyEngine::TnxCompKeyEngine(const TnxBaseKeyDescriptor& descriptor)
    : TnxBaseKeyEngine(descriptor, descriptor.GetKeyLen()) {
  const auto& key = dynamic_cast<const TnxCompKeyDescriptor&>(descriptor);
  const TnxFieldsDescriptor& fields = Fields();
  const bool has_nulls = dynamic_cast<const TnxNoNullCompKeyDescriptor*>(&descriptor) == nullptr;
  const auto count = static_cast<uint32_t>(key.KeyFieldCount());
  if (count == 0) throw EnxBaseException(ErrorCode::kInvalidDescriptor);
  null_bytes_ = has_nulls ? (count + 7) / 8 : 0;

  uint32_t offset = null_bytes_;
  parts_.reserve(count);
  for (uint32_t i = 0; i < count; ++i) {
    const TnxKeyFieldDescriptor& key_field = key.KeyFields(static_cast<int32_t>(i));
    Part& part = parts_.emplace_back(key_field);
    part.record = fields.SlotAt(key_field.FieldNumber());
    // Field 10 has its bit in byte 1 with the mask 4. The values follow each other without
    // padding.
    part.key = {part.field.Segment(), offset, i / 8, static_cast<uint8_t>(1 << i % 8)};
    // With masks of 0, BuildKey's clearing of a null bit changes nothing. That matters, as without
    // null bytes the byte it touches belongs to a field's value.
    if (!has_nulls) part.record.null_mask = part.key.null_mask = 0;
    offset += part.key.shape.length;
    nls_version_changed_ |= part.field.NLSVersionChanged();
  }

  // Needs the finished parts_, since the last part is told by its address. first_part_ is taken
  // after the loop because growth could move the elements.
  for (const Part& part : parts_)
    ordered_.emplace_back(part.field.Order(), part.key, part.null_order, &part == &parts_.back());
  first_part_ = ordered_.data();

  if (!CanCopy()) return;
  // 3 fields give 0xF8: their bits are clear and the unused ones set, just as BuildKey leaves them
  // after ClearKey. Both ways must yield the same null byte.
  if (has_nulls) no_nulls_ = static_cast<std::byte>(0xFF << count);
  for (const Part& part : parts_)
    copied_.push_back({part.record.offset, part.key.offset, part.key.shape.length,
                       part.record.null_byte, part.record.null_mask,
                       part.field.Builder().terminator});
}

// Records aren't left out, and one byte has all null flags.
bool TnxCompKeyEngine::CanCopy() const {
  // CopyFields runs before BuildKey looks at the filters, so a key with any filter must not use
  // it.
  return filter_ == nullptr && null_bytes_ <= 1 &&
         std::ranges::all_of(parts_, [](const Part& part) {
           return part.field.Builder().only_copies && !part.filter_null && !part.filter_non_null;
         });
}

// Leaves every field null where the key has null bits, and its value zero, so that BuildKey can
// simply skip nulls.
void TnxCompKeyEngine::ClearKey(std::byte* key) const {
  std::memset(key, 0, KeyLength());
  std::memset(key, 0xFF, null_bytes_);
}

ErrorCode TnxCompKeyEngine::BuildKey(const std::byte* record, int64_t /*ref*/, std::byte* key,
                                     bool ignore_filters) const {
  if (record == nullptr) return ErrorCode::kInvalidParameter;
  // A null may stop the copy halfway; ClearKey below then wipes what it wrote.
  if (CopyFields(record, key)) return ErrorCode::kSuccess;
  if (!ignore_filters && FilteredOut(record)) return kNotIndexed;
  ClearKey(key);
  for (const Part& part : parts_) {
    const bool is_null = part.record.IsNull(record);
    // The key may be partly filled by now, so it means nothing when kNotIndexed is returned.
    if (!ignore_filters && (is_null ? part.filter_null : part.filter_non_null)) return kNotIndexed;
    if (is_null) continue;
    part.field.BuildKey(record + part.record.offset, key + part.key.offset);
    key[part.key.null_byte] &= std::byte{static_cast<uint8_t>(~part.key.null_mask)};
  }
  return ErrorCode::kSuccess;
}

bool TnxCompKeyEngine::CopyFields(const std::byte* record, std::byte* key) const {
  if (copied_.empty()) return false;
  for (const Copied& field : copied_) {
    if ((std::to_integer<uint8_t>(record[field.null_byte]) & field.null_mask) != 0) return false;
    std::byte* to = key + field.to;
    const std::byte* from = record + field.from;
    switch (field.size) {
      case 4:
        std::memcpy(to, from, 4);
        break;
      case 8:
        std::memcpy(to, from, 8);
        break;
      default:
        std::memcpy(to, from, field.size);
    }
    // Zeroes the tail of the value: a size of 10 with a terminator of 2 clears bytes 8 and 9.
    for (uint32_t i = field.size - field.terminator; i < field.size; ++i) to[i] = std::byte{0};
  }
  if (null_bytes_ > 0) key[0] = no_nulls_;
  return true;
}

template <FieldSlot TnxCompKeyEngine::Part::*slot>
int TnxCompKeyEngine::ComparePartly(const std::byte* a, const std::byte* b, uint32_t field_count,
                                    uint32_t partial_length) const {
  const auto compare = [&](const Part& part, uint32_t characters) {
    const bool null_a = (part.*slot).IsNull(a);
    const bool null_b = (part.*slot).IsNull(b);
    // Seen from a: if b is the null one and null_order is -1, the result is 1 and a comes later.
    // Two nulls are equal.
    if (null_a != null_b) return null_a ? part.null_order : -part.null_order;
    if (null_a) return 0;
    const std::byte* value_a = a + (part.*slot).offset;
    const std::byte* value_b = b + (part.*slot).offset;
    if constexpr (slot == &Part::key) {
      return part.field.PartialCompareKey(value_a, value_b, characters);
    } else {
      return part.field.PartialCompareFieldDirect(value_a, value_b, characters);
    }
  };
  const auto count = static_cast<uint32_t>(parts_.size());
  // A partial length needs one field left to apply to, so at most count - 1 are compared whole. Of
  // 3 fields, field_count 3 with length 4 compares two whole and the third by 4; field_count 0
  // applies the 4 to the first field, and 0 without a length compares all.
  const uint32_t most = partial_length == 0 ? count : count - 1;
  uint32_t whole = std::min(field_count, most);
  if (field_count == 0) whole = partial_length == 0 ? count : 0;
  for (uint32_t i = 0; i < whole; ++i) {
    if (const int order = compare(parts_[i], SegmentOrder::kWhole)) return order;
  }
  return partial_length == 0 ? 0 : compare(parts_[whole], partial_length);
}

int TnxCompKeyEngine::CompareKey(const std::byte* a, const std::byte* b, uint32_t field_count,
                                 uint32_t partial_length) const {
  return ComparePartly<&Part::key>(a, b, field_count, partial_length);
}

int TnxCompKeyEngine::CompareRecord(const std::byte* record_a, int64_t /*ref_a*/,
                                    const std::byte* record_b, int64_t /*ref_b*/,
                                    uint32_t field_count, uint32_t partial_length) const {
  // The reference numbers don't break ties: records with equal fields give 0.
  return ComparePartly<&Part::record>(record_a, record_b, field_count, partial_length);
}

Variant TnxCompKeyEngine::KeyAsVariant(const std::byte* key, int32_t field) const {
  if (field < -1 || field >= MaxFieldCount()) RaiseNoSuchField();
  if (field >= 0) return parts_[static_cast<size_t>(field)].key.AsVariant(key);
  // A single field comes as its bare value, several as an array in key order.
  if (parts_.size() == 1) return KeyAsVariant(key, 0);
  std::vector<Variant> values;
  for (int32_t i = 0; i < MaxFieldCount(); ++i) values.push_back(KeyAsVariant(key, i));
  return Variant(values);
}

bool TnxCompKeyEngine::KeyContainsNulls(const std::byte* key) const {
  return std::ranges::any_of(parts_, [&](const Part& part) { return part.key.IsNull(key); });
}

int32_t TnxCompKeyEngine::GetFieldFromName(std::string_view name) const {
  const auto found = std::ranges::find_if(
      parts_, [&](const Part& part) { return EqualIgnoringAsciiCase(part.name, name); });
  return found == parts_.end() ? -1 : static_cast<int32_t>(found - parts_.begin());
}

FieldSlot TnxCompKeyEngine::SlotAt(int32_t field) const {
  // Unlike KeyAsVariant, this takes no -1: field must be an index into parts_.
  return parts_[static_cast<size_t>(field)].key;
}

const InxFieldDescriptor& TnxCompKeyEngine::FieldDescriptorAt(int32_t field) const {
  return parts_[static_cast<size_t>(field)].field;
}

}  // namespace nx
