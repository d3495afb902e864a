#include "engine/server/integrity/master_key_field.h"

#include <algorithm>

#include "engine/base/value/type_classes.h"
#include "engine/dictionary/descriptor/field_descriptor.h"
#include "engine/dictionary/descriptor/key_field_descriptor.h"

namespace nx {
namespace {

using Details = MasterKeyField::Details;
using enum TnxFieldType;

constexpr bool IsPadded(const FieldShape& shape) { return shape.decimals > 0; }

// True if two texts that are equal in one key are always equal in the other.
bool TreatTextAlike(const TnxCompositeKeyFieldEngine& a, const TnxCompositeKeyFieldEngine& b) {
  if (a.Order().collator != b.Order().collator || a.Order().fold != b.Order().fold) return false;
  if (a.KeySameAsRecordFormat() && b.KeySameAsRecordFormat()) return true;
  const SegmentBuilder& x = a.Builder();
  const SegmentBuilder& y = b.Builder();
  return x.build == y.build && x.from.code_page == y.from.code_page &&
         x.to.code_page == y.to.code_page && x.to.units == y.to.units;
}

Details FindTexts(const TnxCompositeKeyFieldEngine& master,
                  const TnxCompositeKeyFieldEngine& detail) {
  const bool alike = TreatTextAlike(master, detail);
  const bool whole = master.KeySameAsRecordFormat();
  if (alike && whole && IsPadded(master.Builder().from) == IsPadded(detail.Builder().from))
    return Details::kAlone;
  // If the master's key compares the exact text, all details have the same text as their master.
  const bool exact = whole && master.Order().collator == nullptr && !master.Order().fold;
  return alike || exact ? Details::kTogether : Details::kScattered;
}

Details FindValues(const TnxCompositeKeyFieldEngine& master,
                   const TnxCompositeKeyFieldEngine& detail) {
  const TnxFieldType to = master.Segment().type;
  const TnxFieldType from = detail.Segment().type;
  if (IsCharacterFieldType(to) && IsCharacterFieldType(from)) return FindTexts(master, detail);
  if (to == from) return Details::kAlone;
  // Floating-point values can be rounded, so that details with different values refer to one
  // master.
  const bool exact = IsNumericFieldType(to) && IsNumericFieldType(from) && !IsFloatFieldType(to) &&
                     !IsFloatFieldType(from);
  return exact ? Details::kAlone : Details::kScattered;
}

void PadWithBlanks(const FieldShape& shape, std::byte* field) {
  const size_t used = FieldText(shape.type, {field, shape.length}).size();
  if (shape.type == nxtWideString) {
    for (size_t i = used; i + 2 * sizeof(char16_t) <= shape.length; i += sizeof(char16_t))
      Store<char16_t>(field + i, u' ');
  } else if (shape.type == nxtNullString) {
    std::fill(field + used, field + shape.length - 1, std::byte{' '});
  } else if (shape.type == nxtShortString) {
    std::fill(field + 1 + used, field + shape.length, std::byte{' '});
    Store<uint8_t>(field, static_cast<uint8_t>(shape.length - 1));
  }
}

}  // namespace

MasterKeyField::MasterKeyField(const TnxKeyFieldDescriptor& master, const FieldSlot& master_slot,
                               const TnxKeyFieldDescriptor& detail, const FieldSlot& detail_slot)
    : key_(master),
      master_(master_slot),
      detail_(detail_slot),
      to_master_(
          TnxFieldMapper::CreateMapper(*detail.GetField(), nullptr, *master.GetField(), nullptr)),
      to_detail_(
          TnxFieldMapper::CreateMapper(*master.GetField(), nullptr, *detail.GetField(), nullptr)),
      details_(to_detail_ ? FindValues(key_, TnxCompositeKeyFieldEngine(detail))
                          : Details::kScattered),
      descending_(!detail.kfdAscend),
      converted_(master_slot.shape.length) {}

bool MasterKeyField::IsReferredTo(const std::byte* master, const std::byte* detail) {
  const bool is_null = master_.IsNull(master);
  if (is_null || detail_.IsNull(detail)) return is_null == detail_.IsNull(detail);
  std::ranges::fill(converted_, std::byte{0});
  return to_master_ &&
         to_master_->Map(detail + detail_.offset, converted_.data()) == Mapped::kStored &&
         key_.CompareFieldDirect(converted_.data(), master + master_.offset) == 0;
}

bool MasterKeyField::IsSame(const std::byte* master_a, const std::byte* master_b) const {
  const bool is_null = master_.IsNull(master_a);
  if (is_null || master_.IsNull(master_b)) return is_null == master_.IsNull(master_b);
  return key_.CompareFieldDirect(master_a + master_.offset, master_b + master_.offset) == 0;
}

Details MasterKeyField::FindDetails(const std::byte* master, std::byte* first,
                                    std::byte* last) const {
  if (details_ == Details::kScattered) return details_;
  const bool is_null = master_.IsNull(master);
  for (std::byte* const record : {first, last}) {
    std::ranges::fill(detail_.Value(record), std::byte{0});
    detail_.SetNull(record, is_null);
  }
  if (is_null) return Details::kAlone;
  // The master's value doesn't fit into the detail's field. But a locale's order may ignore some of
  // its characters, and a detail may refer to this master with a text that lacks them.
  if (to_detail_->Map(master + master_.offset, first + detail_.offset) != Mapped::kStored)
    return key_.Order().collator == nullptr ? Details::kNone : Details::kScattered;
  std::ranges::copy(detail_.Value(first), last + detail_.offset);
  if (IsPadded(master_.shape) && !IsPadded(detail_.shape))
    PadWithBlanks(detail_.shape, (descending_ ? first : last) + detail_.offset);
  return details_;
}

}  // namespace nx
