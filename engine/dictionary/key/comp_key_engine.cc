/*
 * Builds, compares and reads back index keys made of field segments, usually behind a few bytes of
 * null flags. The constructor works out all offsets, masks and null orders once, and the other
 * methods only read them. BuildKey first tries a plain copy and falls back to converting field by
 * field when one is null or takes more than copying. Whole keys are compared through the array
 * behind first_part_. Partial keys go field by field through CompareLeading, which records use
 * too, so that a record and its key sort alike.
 */
#include "engine/dictionary/key/comp_key_engine.h"

#include <algorithm>

#include "engine/dictionary/descriptor/fields_descriptor.h"
#include "engine/dictionary/descriptor/key_descriptor.h"

namespace nx {
namespace {

std::unique_ptr<TnxBaseKeyEngine> Make(const TnxBaseKeyDescriptor& descriptor) {
  return std::make_unique<TnxCompKeyEngine>(descriptor);
}

// How a null compares with a value.
int NullOrder(const TnxKeyFieldDescriptor& field) {
  using enum TnxNullBehaviour;
  // nbTop and nbBottom hold in either direction, while nbAsAscend turns with it: -1 when
  // ascending, 1 when descending. The two filtering behaviours end at -1, which matters for keys
  // built with filters ignored.
  const TnxNullBehaviour nulls = field.kfdNullBehaviour;
  return nulls == nbBottom || (nulls == nbAsAscend && !field.kfdAscend) ? 1 : -1;
}

}  // namespace

constinit const TnxBaseKeyEngine::Class TnxCompKeyEngine::kClass = {"TnxCompKeyEngine", Make,
                                                                    CheckValidBase};
constinit const TnxBaseKeyEngine::Class TnxCompKeyEngine::kNoNullClass = {"TnxNoNullCompKeyEngine",
                                                                          Make, CheckValidBase};

void TnxCompKeyEngine::CheckValidBase(const TnxBaseKeyDescriptor& descriptor) {
  // The cast to a reference throws std::bad_cast if the descriptor is no composite key.
  const auto& key = dynamic_cast<const TnxCompKeyDescriptor&>(descriptor);
  for (int32_t i = 0; i < key.KeyFieldCount(); ++i)
    TnxCompositeKeyFieldEngine::CheckValidBase(key.KeyFields(i));
}

TnxCompKeyEngine::Part::Part(const TnxKeyFieldDescriptor& descriptor)
    : field(descriptor), field_number(descriptor.FieldNumber()), name(field.Name()) {
  using enum TnxNullBehaviour;
  const TnxNullBehaviour nulls = descriptor.kfdNullBehaviour;
  filter_null = nulls == nbFilterNull;
  filter_non_null = nulls == nbFilterNonNull;
  // A field with an engine of its own is known only by the longer name: F0 with NumbersOnly
  // becomes F0_NumbersOnly, and GetFieldFromName doesn't find it as F0.
  if (!descriptor.kfdKeyFieldEngine.empty()) name += "_" + descriptor.kfdKeyFieldEngine;
}

TnxCompKeyEngine::TnxCompKeyEngine(const TnxBaseKeyDescriptor& descriptor)
    : TnxBaseKeyEngine(descriptor, descriptor.GetKeyLen()) {
  const auto& key = dynamic_cast<const TnxCompKeyDescriptor&>(descriptor);
  // Throws kObjectNotFound for a key without a table, even if it has no fields either, because the
  // count is checked later.
  const TnxFieldsDescriptor& fields = Fields();
  const bool has_nulls = dynamic_cast<const TnxNoNullCompKeyDescriptor*>(&descriptor) == nullptr;
  const auto count = static_cast<uint32_t>(key.KeyFieldCount());
  // There must be at least one part: VisitOrder dereferences first_part_ without a check, and
  // CompareLeading may subtract one from the number of parts.
  if (count == 0) throw EnxBaseException(ErrorCode::kInvalidDescriptor);
  // One bit for each field, rounded up to bytes: 8 fields need 1 byte, 9 need 2.
  null_bytes_ = has_nulls ? (count + 7) / 8 : 0;

  uint32_t offset = null_bytes_;
  parts_.reserve(count);
  for (uint32_t i = 0; i < count; ++i) {
    const TnxKeyFieldDescriptor& key_field = key.KeyFields(static_cast<int32_t>(i));
    Part& part = parts_.emplace_back(key_field);
    part.record = fields.SlotAt(key_field.FieldNumber());
    // For i = 9 this gives byte 1 and mask 2.
    part.key = {part.field.Segment(), offset, i / 8, static_cast<uint8_t>(1 << i % 8)};
    if (!has_nulls) {
      // With a zero mask CopyFields finds no nulls and the flag update in BuildKey changes
      // nothing, which it must not, as byte 0 of such a key belongs to the first segment. The
      // filters go too, or nbFilterNonNull would leave out every record.
      part.record.null_mask = part.key.null_mask = 0;
      part.filter_null = part.filter_non_null = false;
    }
    ordered_.emplace_back(part.field.Order(), part.key, NullOrder(key_field), i + 1 == count);
    // Only integers can be restored from a key. Equal values of other types can differ in their
    // bytes, and the key may still have those of an earlier value.
    part.restorable = has_nulls && ordered_.back().integer_size == part.record.shape.length &&
                      part.field.Builder().only_copies;
    offset += part.key.shape.length;
    nls_version_changed_ |= part.field.NLSVersionChanged();
  }
  // Taken only now, since ordered_ may have moved its elements while it grew. They must stay in
  // one block, as IntegerFirst reaches the next part by its address.
  first_part_ = ordered_.data();

  // copied_ then stays empty, by which CopyFields knows that it has to refuse.
  if (!CanCopy()) return;
  // The cast keeps the low byte: 3 fields give 0xF8, 8 give 0. CanCopy allows no more than 8 here.
  if (has_nulls) no_nulls_ = static_cast<std::byte>(0xFF << count);
  for (const Part& part : parts_)
    copied_.push_back({part.record.offset, part.key.offset, part.key.shape.length,
                       part.record.null_byte, part.record.null_mask,
                       part.field.Builder().terminator});
}

bool TnxCompKeyEngine::HasAllRecords() const {
  return filter_ == nullptr && std::ranges::none_of(parts_, [](const Part& part) {
           return part.filter_null || part.filter_non_null;
         });
}

// True if a key is a plain copy of its fields. Then the index must not leave out any record, and
// all null flags must fit into one byte.
bool TnxCompKeyEngine::CanCopy() const {
  return HasAllRecords() && null_bytes_ <= 1 && std::ranges::all_of(parts_, [](const Part& part) {
           return part.field.Builder().only_copies;
         });
}

void TnxCompKeyEngine::ClearKey(std::byte* key) const {
  std::memset(key, 0, KeyLength());
  // Must follow the zeroing, which covers the flags too.
  std::memset(key, 0xFF, null_bytes_);
}

ErrorCode TnxCompKeyEngine::BuildKey(const std::byte* record, int64_t /*ref*/, std::byte* key,
                                     bool ignore_filters) const {
  if (record == nullptr) return ErrorCode::kInvalidParameter;
  // Filters needn't be asked before this, because copied_ is filled only for keys without any. A
  // copy that stops at a null leaves a half-written key, which ClearKey wipes below.
  if (CopyFields(record, key)) return ErrorCode::kSuccess;
  if (!ignore_filters && FilteredOut(record)) return kNotIndexed;
  // Every field starts as null, and the loop fills in the others. With a null in the middle of
  // three fields the flags go from 0xFF over 0xFE to 0xFA.
  ClearKey(key);
  for (const Part& part : parts_) {
    const bool is_null = part.record.IsNull(record);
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
    // The terminator is written and not taken from the record. With size 4 and terminator 1 only
    // to[3] is cleared.
    for (uint32_t i = field.size - field.terminator; i < field.size; ++i) to[i] = std::byte{0};
  }
  // Keys without flags must skip this, because their byte 0 already holds part of the first
  // segment.
  if (null_bytes_ > 0) key[0] = no_nulls_;
  return true;
}

bool TnxCompKeyEngine::HoldsField(int32_t field) const {
  return std::ranges::any_of(
      parts_, [&](const Part& part) { return part.restorable && part.field_number == field; });
}

void TnxCompKeyEngine::RestoreFields(const std::byte* key, std::byte* record) const {
  for (const Part& part : parts_) {
    if (!part.restorable) continue;
    std::byte* const to = record + part.record.offset;
    const std::byte* const from = key + part.key.offset;
    // Whatever isn't 4 bytes long is copied as 8, so no part of another length may be restorable.
    part.key.shape.length == 4 ? std::memcpy(to, from, 4) : std::memcpy(to, from, 8);
    part.record.SetNull(record, part.key.IsNull(key));
  }
}

template <typename Compare>
int TnxCompKeyEngine::CompareLeading(uint32_t field_count, uint32_t partial_length,
                                     Compare compare) const {
  // A partial length needs a field to apply to, so the last one is kept back for it. With 3
  // fields, field_count 9 and partial_length 2, two fields count whole and then two characters of
  // the third.
  const size_t most = parts_.size() - (partial_length == 0 ? 0 : 1);
  const size_t whole =
      field_count == 0 && partial_length == 0 ? most : std::min<size_t>(field_count, most);
  for (size_t field = 0; field < whole; ++field) {
    if (const int order = compare(field, SegmentOrder::kWhole)) return order;
  }
  return partial_length == 0 ? 0 : compare(whole, partial_length);
}

int TnxCompKeyEngine::CompareKey(const std::byte* a, const std::byte* b, uint32_t field_count,
                                 uint32_t partial_length) const {
  if (partial_length == 0 && (field_count == 0 || field_count >= ordered_.size()))
    return CompareKey(a, b);
  return CompareLeading(field_count, partial_length, [&](size_t field, uint32_t characters) {
    const FieldSlot& slot = parts_[field].key;
    if (slot.IsNull(a) || slot.IsNull(b))
      return ordered_[field].CompareNulls(slot.IsNull(a), slot.IsNull(b));
    return parts_[field].field.CompareKey(a + slot.offset, b + slot.offset, characters);
  });
}

int TnxCompKeyEngine::CompareRecord(const std::byte* a, int64_t /*ref_a*/, const std::byte* b,
                                    int64_t /*ref_b*/, uint32_t field_count,
                                    uint32_t partial_length) const {
  // Reads the records as they are, without building keys. Nulls go through the same ordered_
  // entries as in CompareKey, or records and keys would sort differently.
  return CompareLeading(field_count, partial_length, [&](size_t field, uint32_t characters) {
    const FieldSlot& slot = parts_[field].record;
    if (slot.IsNull(a) || slot.IsNull(b))
      return ordered_[field].CompareNulls(slot.IsNull(a), slot.IsNull(b));
    return parts_[field].field.CompareFieldDirect(a + slot.offset, b + slot.offset, characters);
  });
}

Variant TnxCompKeyEngine::KeyAsVariant(const std::byte* key, int32_t field) const {
  if (field < -1 || field >= MaxFieldCount())
    throw EnxBaseException(ErrorCode::kInvalidDescriptorNumber);
  if (field >= 0) return parts_[static_cast<size_t>(field)].key.AsVariant(key);
  if (parts_.size() == 1) return KeyAsVariant(key, 0);
  std::vector<Variant> values;
  for (int32_t i = 0; i < MaxFieldCount(); ++i) values.push_back(KeyAsVariant(key, i));
  return Variant(values);
}

bool TnxCompKeyEngine::KeyContainsNulls(const std::byte* key) const {
  return std::ranges::any_of(parts_, [&](const Part& part) { return part.key.IsNull(key); });
}

int32_t TnxCompKeyEngine::GetFieldFromName(std::string_view name) const {
  // The result is a place in the key, which can differ from the field's number in the table.
  const auto found = std::ranges::find_if(
      parts_, [&](const Part& part) { return EqualIgnoringAsciiCase(part.name, name); });
  return found == parts_.end() ? -1 : static_cast<int32_t>(found - parts_.begin());
}

FieldSlot TnxCompKeyEngine::SlotAt(int32_t field) const {
  return parts_[static_cast<size_t>(field)].key;
}

const InxFieldDescriptor& TnxCompKeyEngine::FieldDescriptorAt(int32_t field) const {
  return GetKeyFieldEngine(field);
}

}  // namespace nx
