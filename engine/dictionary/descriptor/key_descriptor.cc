#include "engine/dictionary/descriptor/key_descriptor.h"

#include <fmt/format.h>

#include <algorithm>
#include <limits>

#include "engine/dictionary/descriptor/fields_descriptor.h"
#include "engine/dictionary/descriptor/item_stream.h"

namespace nx {
namespace {

using Class = TnxBaseKeyDescriptor::Class;

template <typename T>
std::unique_ptr<TnxBaseKeyDescriptor> Make(TnxDictionaryItem& parent) {
  return std::make_unique<T>(parent);
}

}  // namespace

constinit const Class TnxRefKeyDescriptor::kClass = {"TnxRefKeyDescriptor",
                                                     Make<TnxRefKeyDescriptor>};
constinit const Class TnxCompKeyDescriptor::kClass = {"TnxCompKeyDescriptor",
                                                      Make<TnxCompKeyDescriptor>};
constinit const Class TnxNoNullCompKeyDescriptor::kClass = {"TnxNoNullCompKeyDescriptor",
                                                            Make<TnxNoNullCompKeyDescriptor>};

ClassRegistry<Class>& TnxBaseKeyDescriptor::Classes() {
  static ClassRegistry<Class> classes;
  return classes;
}

// Base key part:
//   item part
//   nothing more for the oldest peers, else:
//   Ident    "BKD"
//   Int      1
//   Bool     with filter, then Int length and raw the filter's own stream
void TnxBaseKeyDescriptor::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  TnxDictionaryItem::SaveToWriter(writer, client_version);
  if (client_version < kPeerWithItemIds) return RefuseOldPeer(Filter != nullptr);
  writer.WriteIdent("BKD");
  writer.WriteInteger(1);
  writer.WriteBoolean(Filter != nullptr);
  if (Filter == nullptr) return;
  TnxMemoryStream stream;
  Filter->WriteToStream(stream, client_version);
  writer.WriteInteger(stream.Size());
  writer.Write(stream.Memory());
}

void TnxBaseKeyDescriptor::LoadFromReader(TnxReader& reader) {
  TnxDictionaryItem::LoadFromReader(reader);
  Filter.reset();
  if (reader.NextValue() != ValueTag::vaIdent) return;
  reader.ReadIdent();
  ReadPartVersion(reader);
  if (!reader.ReadBoolean()) return;
  std::vector<std::byte> bytes(static_cast<size_t>(ReadCount(reader)));
  reader.Read(bytes);
  TnxStaticMemoryStream stream(bytes);
  Filter = TnxBaseFilterDescriptor::CreateFromStream(stream);
}

// Reference key part: base key part, Int 1.
void TnxRefKeyDescriptor::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  TnxBaseKeyDescriptor::SaveToWriter(writer, client_version);
  writer.WriteInteger(1);
}

void TnxRefKeyDescriptor::LoadFromReader(TnxReader& reader) {
  TnxBaseKeyDescriptor::LoadFromReader(reader);
  ReadPartVersion(reader);
}

TnxKeyFieldDescriptor& TnxCompKeyDescriptor::Add(std::string_view field,
                                                 const TnxKeyFieldDescriptor::Class& type) {
  return Add(Fields() == nullptr ? -1 : Fields()->GetFieldFromName(field), type);
}

TnxKeyFieldDescriptor& TnxCompKeyDescriptor::Insert(int32_t number, int32_t field,
                                                    const TnxKeyFieldDescriptor::Class& type) {
  CheckReadOnly();
  CheckPlace(number, 0, KeyFieldCount());
  return key_fields_.Insert(number, type.create(this, field));
}

void TnxCompKeyDescriptor::Delete(int32_t number) {
  CheckReadOnly();
  CheckPlace(number, 0, KeyFieldCount() - 1);
  key_fields_.Remove(number);
}

void TnxCompKeyDescriptor::Move(int32_t from, int32_t to) {
  CheckReadOnly();
  CheckPlace(from, 0, KeyFieldCount() - 1);
  CheckPlace(to, 0, KeyFieldCount() - 1);
  key_fields_.Move(from, to);
}

void TnxCompKeyDescriptor::Clear() {
  CheckReadOnly();
  key_fields_.Clear();
}

uint32_t TnxCompKeyDescriptor::GetKeyLen() const {
  if (key_length_) return *key_length_;
  uint64_t length = NullFlagBytes();
  for (const auto& key_field : key_fields_) length += key_field->GetKeyLength();
  if (length > std::numeric_limits<int32_t>::max()) throw EnxBaseException(ErrorCode::kKeyTooLong);
  return static_cast<uint32_t>(length);
}

uint32_t TnxCompKeyDescriptor::NullFlagBytes() const {
  return static_cast<uint32_t>(KeyFieldCount() + 7) / 8;
}

bool TnxCompKeyDescriptor::CanContainNulls() const {
  return std::ranges::any_of(key_fields_,
                             [](const auto& key_field) { return key_field->CanContainNulls(); });
}

bool TnxCompKeyDescriptor::IsValidForTable(const TnxBaseTableDescriptor& table) const {
  return KeyFieldCount() > 0 && std::ranges::all_of(key_fields_, [&](const auto& key_field) {
           return key_field->IsValidForTable(table);
         });
}

void TnxCompKeyDescriptor::CheckValid(bool for_build) {
  if (KeyFieldCount() == 0) {
    throw EnxBaseException(ErrorCode::kInvalidDescriptor,
                           "Composite key requires a minimum of one field");
  }
  for (const auto& key_field : key_fields_) key_field->CheckValid(for_build);
}

bool TnxCompKeyDescriptor::IsEqual(const TnxDictionaryItem& other) const {
  return TnxBaseKeyDescriptor::IsEqual(other) &&
         key_fields_.IsEqual(static_cast<const TnxCompKeyDescriptor&>(other).key_fields_);
}

// Composite key part:
//   base key part
//   Int      1
//   Int      count, and for each key field:
//     Str      class
//     Int      field number
//     key field part
void TnxCompKeyDescriptor::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  TnxBaseKeyDescriptor::SaveToWriter(writer, client_version);
  writer.WriteInteger(1);
  writer.WriteInteger(KeyFieldCount());
  for (const auto& key_field : key_fields_) {
    writer.WriteString(key_field->ClassName());
    writer.WriteInteger(key_field->FieldNumber());
    key_field->SaveToWriter(writer, client_version);
  }
}

void TnxCompKeyDescriptor::LoadFromReader(TnxReader& reader) {
  TnxBaseKeyDescriptor::LoadFromReader(reader);
  ReadPartVersion(reader);
  key_fields_.Load(reader, [&] {
    const auto& type = ReadClass(reader, TnxKeyFieldDescriptor::Classes(), "KeyFieldDescriptor");
    return type.create(this, reader.ReadInteger());
  });
}

void TnxCompKeyDescriptor::ActivateCache() {
  TnxBaseKeyDescriptor::ActivateCache();
  key_length_ = GetKeyLen();
}

void TnxCompKeyDescriptor::DeactivateCache() {
  key_length_.reset();
  TnxBaseKeyDescriptor::DeactivateCache();
}

void TnxNoNullCompKeyDescriptor::CheckValid(bool for_build) {
  TnxCompKeyDescriptor::CheckValid(for_build);
  for (int32_t i = 0; i < KeyFieldCount(); ++i) {
    const TnxFieldDescriptor* field = KeyFields(i).GetField();
    if (field == nullptr || field->Required()) continue;
    throw EnxBaseException(ErrorCode::kInvalidDescriptor,
                           fmt::format("Field \"{}\" is not marked as required", field->Name()));
  }
}

// Composite key part without null flags: composite key part, Int 1.
void TnxNoNullCompKeyDescriptor::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  TnxCompKeyDescriptor::SaveToWriter(writer, client_version);
  writer.WriteInteger(1);
}

void TnxNoNullCompKeyDescriptor::LoadFromReader(TnxReader& reader) {
  TnxCompKeyDescriptor::LoadFromReader(reader);
  ReadPartVersion(reader);
}

}  // namespace nx
