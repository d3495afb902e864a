/*
 * Implements the default values of fields: which field types each kind allows, when a value
 * applies, and how both are compared and streamed. Kinds without data of their own share the base
 * class and differ only in their Class constant, while the constant value adds stored bytes.
 * Saving and loading run from the item part through the rules to the value, and each level calls
 * the one below it first, so both sides must keep the same order. The owning field gives the type
 * and length by which a constant is read and shown.
 */
#include "engine/dictionary/descriptor/default_value_descriptor.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/dictionary/descriptor/field_descriptor.h"
#include "engine/dictionary/descriptor/item_stream.h"

namespace nx {
namespace {

using enum TnxFieldType;
using Class = TnxBaseDefaultValueDescriptor::Class;

// Gives every Class a plain function pointer for making its object; the type is handed on so that
// one C++ class can serve several kinds.
template <typename T>
std::unique_ptr<TnxBaseDefaultValueDescriptor> Make(TnxFieldDescriptor& field, const Class& type) {
  return std::make_unique<T>(field, type);
}

}  // namespace

// The set names the types that are refused, so the complement allows just the three listed. For
// kEmpty the set is written without the complement, and the types listed there are the refused
// ones.
constinit const Class TnxBaseDefaultValueDescriptor::kCurrentDateTime = {
    "TnxCurrentDateTimeDefaultValueDescriptor", ~FieldTypes({nxtDate, nxtTime, nxtDateTime}),
    Make<TnxBaseDefaultValueDescriptor>};
constinit const Class TnxBaseDefaultValueDescriptor::kCurrentUser = {
    "TnxCurrentUserDefaultValueDescriptor",
    ~FieldTypes({nxtShortString, nxtNullString, nxtWideString}),
    Make<TnxBaseDefaultValueDescriptor>};
constinit const Class TnxBaseDefaultValueDescriptor::kAutoGuid = {
    "TnxAutoGuidDefaultValueDescriptor", ~FieldTypes({nxtGuid}),
    Make<TnxBaseDefaultValueDescriptor>};
constinit const Class TnxBaseDefaultValueDescriptor::kEmpty = {
    "TnxEmptyDefaultValueDescriptor",
    FieldTypes({nxtDate, nxtTime, nxtDateTime, nxtInterval, nxtBlob, nxtBlobMemo, nxtBlobGraphic}),
    Make<TnxBaseDefaultValueDescriptor>};
constinit const Class TnxConstDefaultValueDescriptor::kClass = {
    "TnxConstDefaultValueDescriptor", kBlobTypes, Make<TnxConstDefaultValueDescriptor>};

ClassRegistry<Class>& TnxBaseDefaultValueDescriptor::Classes() {
  // Made on the first call, so it can be used during static initialization whatever the order of
  // the source files.
  static ClassRegistry<Class> classes;
  return classes;
}

TnxBaseDefaultValueDescriptor::TnxBaseDefaultValueDescriptor(TnxFieldDescriptor& field,
                                                             const Class& type)
    : TnxDictionaryItem(&field), class_(type) {
  // Only BLOB fields are refused here; the limits of the kind itself wait for CheckValid. If this
  // throws, the base destructor takes the item out of the field's children again.
  CheckFieldType(*this, kBlobTypes);
}

void TnxBaseDefaultValueDescriptor::SetRules(const Rules& rules) {
  CheckReadOnly();
  rules_ = rules;
}

void TnxBaseDefaultValueDescriptor::CheckValid(bool /*for_build*/) {
  CheckFieldType(*this, class_.unsupported_field_types);
}

bool TnxBaseDefaultValueDescriptor::IsEqual(const TnxDictionaryItem& other) const {
  // The class comparison must come first, as the cast relies on it.
  return TnxDictionaryItem::IsEqual(other) &&
         rules_ == static_cast<const TnxBaseDefaultValueDescriptor&>(other).rules_;
}

// Default value part:
//   item part
//   nothing more for the oldest peers, else:
//   Ident    "BDVD"
//   Int      1
//   Bool x5  on insert, on modify, also over a value, at the server, at the client
void TnxBaseDefaultValueDescriptor::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  TnxDictionaryItem::SaveToWriter(writer, client_version);
  if (client_version < kPeerWithItemIds) {
    // The oldest form has no place for rules, so leaving them out is right only while they equal
    // the defaults.
    RefuseOldPeer(rules_ != Rules());
    return;
  }
  writer.WriteIdent("BDVD");
  writer.WriteInteger(1);
  writer.WriteBoolean(rules_.ApplyOnInsert);
  writer.WriteBoolean(rules_.ApplyOnModify);
  writer.WriteBoolean(rules_.OverwriteNonNull);
  WriteApplyAt(writer, rules_.ApplyAt);
}

void TnxBaseDefaultValueDescriptor::LoadFromReader(TnxReader& reader) {
  TnxDictionaryItem::LoadFromReader(reader);
  rules_ = Rules();
  // Without an identifier the rules were not written and the defaults set above stand. The value
  // seen is not consumed: for a constant it is the Int 1 that the derived class reads next as its
  // part version.
  if (reader.NextValue() != ValueTag::vaIdent) return;
  reader.ReadIdent();
  ReadPartVersion(reader);
  rules_.ApplyOnInsert = reader.ReadBoolean();
  rules_.ApplyOnModify = reader.ReadBoolean();
  rules_.OverwriteNonNull = reader.ReadBoolean();
  rules_.ApplyAt = ReadApplyAt(reader);
}

std::vector<std::byte> TnxConstDefaultValueDescriptor::Value() const {
  const TnxFieldDescriptor& field = OwningField();
  // An unset value becomes zeros in the field's present length, such as four zero bytes for an
  // nxtInt32 field.
  return value_.Empty() ? std::vector<std::byte>(field.Length()) : value_.Get(field);
}

Variant TnxConstDefaultValueDescriptor::GetAsVariant() const {
  return OwningField().fdGetBufferAsVariant(Value().data());
}

void TnxConstDefaultValueDescriptor::SetAsVariant(const Variant& value) {
  CheckReadOnly();
  value_.Set(OwningField(), value);
}

bool TnxConstDefaultValueDescriptor::IsEqual(const TnxDictionaryItem& other) const {
  // Compares the bytes in the form of each field, so a value never set equals one set to zeros of
  // the same length.
  return TnxBaseDefaultValueDescriptor::IsEqual(other) &&
         Value() == static_cast<const TnxConstDefaultValueDescriptor&>(other).Value();
}

// Constant default value part:
//   default value part
//   Int      1
//   raw      the value, as long as the field
void TnxConstDefaultValueDescriptor::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  TnxBaseDefaultValueDescriptor::SaveToWriter(writer, client_version);
  writer.WriteInteger(1);
  // No length goes before the bytes; the reader has to take it from the field.
  writer.Write(Value());
}

void TnxConstDefaultValueDescriptor::LoadFromReader(TnxReader& reader) {
  TnxBaseDefaultValueDescriptor::LoadFromReader(reader);
  ReadPartVersion(reader);
  value_.Read(reader, OwningField());
}

}  // namespace nx
