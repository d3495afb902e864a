#include "engine/dictionary/descriptor/field_rule.h"

#include <fmt/format.h>

#include "engine/dictionary/descriptor/field_descriptor.h"

namespace nx {

void WriteApplyAt(TnxWriter& writer, TnxApplyAtSet apply_at) {
  writer.WriteBoolean((apply_at & aaServer) != 0);
  writer.WriteBoolean((apply_at & aaClient) != 0);
}

TnxApplyAtSet ReadApplyAt(TnxReader& reader) {
  TnxApplyAtSet apply_at = 0;
  if (reader.ReadBoolean()) apply_at |= aaServer;
  if (reader.ReadBoolean()) apply_at |= aaClient;
  return apply_at;
}

std::string UnsupportedFieldType(const TnxDictionaryItem& rule, FieldTypeSet unsupported) {
  const TnxFieldType type = rule.OwningField().FieldType();
  if ((unsupported & FieldTypes({type})) == 0) return {};
  return fmt::format("\"{}\" is not supported for field type \"{}\"", rule.ClassName(),
                     nxFieldTypeEnumName(type));
}

void FieldValue::Set(const TnxFieldDescriptor& field, const Variant& value) {
  std::vector<std::byte> bytes(field.Length());
  field.fdSetBufferAsVariant(bytes.data(), value);
  bytes_ = std::move(bytes);
  SyncWithField(field);
}

std::vector<std::byte> FieldValue::Get(const TnxFieldDescriptor& field) const {
  if (Empty() || shape_ == field.Shape()) return bytes_;
  std::vector<std::byte> bytes(field.Length());
  try {
    field.fdSetBufferAsVariant(bytes.data(), nxFieldToVariant(shape_, bytes_));
  } catch (const EnxBaseException&) {
    throw EnxBaseException(ErrorCode::kInvalidFieldTransformation);
  }
  return bytes;
}

void FieldValue::Read(TnxReader& reader, const TnxFieldDescriptor& field) {
  if (field.Length() > reader.BytesLeft()) throw EnxReadError("Stream read error");
  bytes_.resize(field.Length());
  reader.Read(bytes_);
  SyncWithField(field);
}

void FieldValue::SyncWithField(const TnxFieldDescriptor& field) { shape_ = field.Shape(); }

}  // namespace nx
