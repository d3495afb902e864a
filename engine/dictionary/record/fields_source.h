#pragma once

#include <cstdint>
#include <string_view>

#include "engine/base/bytes.h"
#include "engine/base/value/native_value.h"
#include "engine/base/value/variant.h"

namespace nx {

class TnxAbstractCursor;
class TnxLocaleDescriptor;

// What readers of values may ask about a field, be it a field of a table or of a key.
class InxFieldDescriptor {
 public:
  [[nodiscard]] virtual std::string_view Name() const = 0;
  [[nodiscard]] virtual TnxFieldType FieldType() const = 0;
  [[nodiscard]] virtual int32_t Units() const = 0;
  [[nodiscard]] virtual int32_t DecPl() const = 0;
  // Null when no locale applies.
  [[nodiscard]] virtual const TnxLocaleDescriptor* UsedLocaleDescriptor() const = 0;
  [[nodiscard]] virtual uint16_t UsedStorageCodePage() const = 0;

 protected:
  ~InxFieldDescriptor() = default;
};

// Where a field stands in every buffer of one layout: all that it takes to read it.
struct FieldSlot {
  FieldShape shape;
  uint32_t offset = 0;
  uint32_t null_byte = 0;
  uint8_t null_mask = 0;  // the null flag in that byte; 0: the field is never null
  // True for a token in a key. The two bytes before the token hold its length, and a token of
  // length 0 is null. Only filter expressions read tokens through slots, and they respect this
  // flag.
  bool counted = false;

  [[nodiscard]] bool IsNull(const std::byte* buffer) const {
    return (Load<uint8_t>(buffer + null_byte) & null_mask) != 0;
  }
  void SetNull(std::byte* buffer, bool is_null) const {
    const auto flags = Load<uint8_t>(buffer + null_byte);
    Store<uint8_t>(buffer + null_byte, is_null ? flags | null_mask : flags & ~null_mask);
  }
  [[nodiscard]] Bytes Value(const std::byte* buffer) const {
    return {buffer + offset, shape.length};
  }
  [[nodiscard]] MutableBytes Value(std::byte* buffer) const {
    return {buffer + offset, shape.length};
  }
  [[nodiscard]] Variant AsVariant(const std::byte* buffer) const {
    return IsNull(buffer) ? Variant::Null() : nxFieldToVariant(shape, Value(buffer));
  }
};

// Buffers whose fields can be read one by one: a table's records, an index's keys, the records of a
// cursor. Filters and SQL conditions see nothing else of them.
class InxFieldsSource {
 public:
  // The field that a stored filter expression means; -1 when there is none. Records go by the
  // number, keys by the name if one is given.
  [[nodiscard]] virtual int32_t GetFieldForFilter(int32_t number, std::string_view name) const = 0;
  // For fields 0 to MaxFieldCount - 1 only, like the next ones.
  [[nodiscard]] virtual FieldSlot SlotAt(int32_t field) const = 0;
  [[nodiscard]] virtual const InxFieldDescriptor& FieldDescriptorAt(int32_t field) const = 0;
  // Gives the content of a BLOB if CanReadBlobs().
  [[nodiscard]] virtual Variant FieldByIndexAsVariant(const std::byte* buffer,
                                                      int32_t field) const = 0;
  [[nodiscard]] virtual int32_t MaxFieldCount() const = 0;
  // -1 when there is none; ignores case.
  [[nodiscard]] virtual int32_t GetFieldFromName(std::string_view name) const = 0;
  [[nodiscard]] virtual bool CanReadBlobs() const { return false; }
  [[nodiscard]] virtual TnxAbstractCursor* SourceCursor() const { return nullptr; }

 protected:
  ~InxFieldsSource() = default;
};

}  // namespace nx
