/*
 * Turns a list of fields, or the key of an index, into the chain of key parts by which rows are
 * compared and sorted. Both constructors bring each field into the same form and pass it to the
 * private Add, which looks up its slot, locale and collator. The public Add then appends the part,
 * so earlier fields weigh more.
 */
#include "engine/storage/rows/row_order.h"

#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/dictionary/key/key_field_engine.h"

namespace nx {

RowOrder::RowOrder(const TnxBaseTableDescriptor& table, std::span<const Field> fields) {
  for (const Field& field : fields) Add(table, field);
}

RowOrder::RowOrder(const TnxBaseTableDescriptor& table, const TnxIndexDescriptor& index) {
  using enum TnxNullBehaviour;
  // An index whose key is not a TnxCompKeyDescriptor adds no parts, and the order then finds all
  // rows equal.
  const auto* key = dynamic_cast<const TnxCompKeyDescriptor*>(&index.KeyDescriptor());
  for (int32_t i = 0; key != nullptr && i < key->KeyFieldCount(); ++i) {
    const TnxKeyFieldDescriptor& field = key->KeyFields(i);
    const auto* text = dynamic_cast<const TnxTextKeyFieldDescriptor*>(&field);
    const TnxNullBehaviour nulls = field.kfdNullBehaviour;
    // With nbAsAscend, nulls count as the lowest values: first when ascending, last when
    // descending. nbBottom puts them last in both directions.
    Add(table, {.number = field.FieldNumber(),
                .descending = !field.kfdAscend,
                .nulls_last = nulls == nbBottom || (nulls == nbAsAscend && !field.kfdAscend),
                .ignore_case = text != nullptr && text->tkfIgnoreCase,
                .guid_as_text = text != nullptr,
                .locale = field.LocaleDescriptor()});
  }
}

void RowOrder::Add(const TnxBaseTableDescriptor& table, const Field& field) {
  const TnxFieldsDescriptor& fields = table.FieldsDescriptor();
  // Must come before the slot and the descriptor are looked up by this number.
  if (!fields.HasField(field.number)) throw EnxBaseException(ErrorCode::kInvalidDescriptorNumber);
  const FieldSlot slot = fields.SlotAt(field.number);
  const TnxLocaleDescriptor* locale =
      field.locale != nullptr ? field.locale
                              : fields.FieldDescriptor(field.number).UsedLocaleDescriptor();
  const Collator* collator = KeyCollator(slot.shape.type, locale, field.ignore_case,
                                         table.Dictionary()->UseByteOrderForWideString());
  Add(slot,
      MakeSegmentOrder(slot.shape, {.descending = field.descending,
                                    .collator = collator,
                                    .fold = field.ignore_case,
                                    .guid_as_text = field.guid_as_text}),
      field.nulls_last);
}

void RowOrder::Add(const FieldSlot& slot, const SegmentOrder& order, bool nulls_last) {
  // Exactly one part, the final one, has `last` set; sorting steps from a part to its neighbour in
  // the vector until it meets that mark.
  if (!parts_.empty()) parts_.back().last = false;
  parts_.emplace_back(order, slot, nulls_last ? 1 : -1, true);
}

}  // namespace nx
