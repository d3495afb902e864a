#include "engine/storage/table/record_compression.h"

#include <algorithm>

namespace nx {
namespace {

// What a text takes beside its characters, in a record as well as here; 0 for what is no text.
constexpr uint32_t TextOverhead(TnxFieldType type) {
  switch (type) {
    case TnxFieldType::nxtShortString:
    case TnxFieldType::nxtNullString:
      return 1;
    case TnxFieldType::nxtWideString:
      return 2;
    default:
      return 0;
  }
}

// Writes a text with what belongs to it, cut to what a field of that length holds. Returns the
// bytes used.
size_t StoreText(TnxFieldType type, Bytes text, uint32_t length, std::byte* to) {
  const uint32_t overhead = TextOverhead(type);
  const size_t size = std::min<size_t>(text.size(), length - overhead);
  if (type == TnxFieldType::nxtShortString) *to++ = static_cast<std::byte>(size);
  to = std::copy_n(text.begin(), size, to);
  if (type != TnxFieldType::nxtShortString) std::fill_n(to, overhead, std::byte{0});
  return size + overhead;
}

// Takes a field from the source to its place in the record. False when the source ends before.
bool RestoreField(const FieldSlot& field, Bytes& source, std::byte* record) {
  const TnxFieldType type = field.shape.type;
  const uint32_t overhead = TextOverhead(type);
  size_t used = field.shape.length;
  if (overhead == 0) {
    if (used > source.size()) return false;
    std::ranges::copy(source.first(used), record + field.offset);
  } else {
    if (overhead > source.size()) return false;
    const Bytes text = FieldText(type, source);
    // A length byte may say more than there is.
    used = overhead + (type == TnxFieldType::nxtShortString ? Load<uint8_t>(source) : text.size());
    if (used > source.size()) return false;
    StoreText(type, text, field.shape.length, record + field.offset);
  }
  source = source.subspan(used);
  return true;
}

size_t NullFlagBytes(const RecordLayout& layout) { return (layout.fields.size() + 7) / 8; }

}  // namespace

uint32_t CompressRecord(const RecordLayout& layout, const std::byte* record, std::byte* target) {
  std::byte* to = std::copy_n(record + layout.null_flags, NullFlagBytes(layout), target);
  for (const FieldSlot& field : layout.fields) {
    if (field.IsNull(record)) continue;
    const Bytes value = field.Value(record);
    if (TextOverhead(field.shape.type) == 0) {
      to = std::ranges::copy(value, to).out;
    } else {
      const Bytes text = FieldText(field.shape.type, value);
      to += StoreText(field.shape.type, text, field.shape.length, to);
    }
  }
  return static_cast<uint32_t>(to - target);
}

bool DecompressRecord(const RecordLayout& layout, Bytes source, std::byte* record) {
  layout.InitRecord(record);
  if (source.size() < NullFlagBytes(layout)) return false;
  std::ranges::copy(source.first(NullFlagBytes(layout)), record + layout.null_flags);
  source = source.subspan(NullFlagBytes(layout));
  bool complete = true;
  for (const FieldSlot& field : layout.fields) {
    if (field.IsNull(record) || RestoreField(field, source, record)) continue;
    record[field.null_byte] |= std::byte{field.null_mask};
    source = {};
    complete = false;
  }
  return complete;
}

}  // namespace nx
