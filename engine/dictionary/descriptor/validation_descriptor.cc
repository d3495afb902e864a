/*
 * Describes the conditions that field values or whole records must meet, and moves them to and
 * from streams. A validations list creates its items through the class record of each kind, either
 * by AddValidation or while loading, and asks CheckClass first whether that kind may belong to it.
 * Each level of the class hierarchy saves its own part after that of its base, and loading must
 * follow the same order. The checks of actual values are not done here; these items only hold the
 * settings.
 */
#include "engine/dictionary/descriptor/validation_descriptor.h"

#include <fmt/format.h>

#include "engine/dictionary/descriptor/field_descriptor.h"
#include "engine/dictionary/descriptor/item_stream.h"

namespace nx {
namespace {

using Class = TnxBaseFieldValidationDescriptor::Class;

// Gives the constructors of the different kinds one common signature, so that a class record can
// hold a plain function pointer as `create`.
template <typename T>
std::unique_ptr<TnxBaseFieldValidationDescriptor> Make(TnxDictionaryItem& parent,
                                                       std::string_view name) {
  return std::make_unique<T>(parent, name);
}

[[noreturn]] void RaiseDuplicate(std::string_view name) {
  throw EnxBaseException(ErrorCode::kNameNotUnique,
                         fmt::format("Duplicated validation descriptor name: {}", name));
}

}  // namespace

// The records are constant-initialized, so code that runs during static initialization can already
// use them. The flag in the middle is `for_records`: of these three, the SQL condition alone may
// belong to a table.
constinit const Class TnxMinMaxValidationDescriptor::kClass = {
    "TnxMinMaxValidationDescriptor", false, Make<TnxMinMaxValidationDescriptor>};
constinit const Class TnxNoChangeValidationDescriptor::kClass = {
    "TnxNoChangeValidationDescriptor", false, Make<TnxNoChangeValidationDescriptor>};
constinit const Class TnxSqlCheckValidationDescriptor::kClass = {
    "TnxSqlCheckValidationDescriptor", true, Make<TnxSqlCheckValidationDescriptor>};

// Made at the first call, so it exists in time for whoever registers a class, whatever the order
// of static initialization.
ClassRegistry<Class>& TnxBaseFieldValidationDescriptor::Classes() {
  static ClassRegistry<Class> classes;
  return classes;
}

TnxBaseFieldValidationDescriptor::TnxBaseFieldValidationDescriptor(TnxDictionaryItem& parent,
                                                                   std::string_view name)
    : TnxDictionaryItem(&parent), name_(name) {
  CheckIdentifier(name, ErrorCode::kInvalidName);
}

void TnxBaseFieldValidationDescriptor::SetApplyAt(TnxApplyAtSet apply_at) {
  CheckReadOnly();
  apply_at_ = apply_at;
}

void TnxBaseFieldValidationDescriptor::CheckValid(bool /*for_build*/) {
  CheckIdentifier(name_, ErrorCode::kInvalidName);
}

// The virtual getter is compared, not the stored set. Two SQL conditions thus count as alike here
// when one holds server and client and the other just server, as both report server.
bool TnxBaseFieldValidationDescriptor::IsEqual(const TnxDictionaryItem& other) const {
  return TnxDictionaryItem::IsEqual(other) &&
         GetApplyAt() == static_cast<const TnxBaseFieldValidationDescriptor&>(other).GetApplyAt();
}

// Validation part:
//   item part
//   Int      1
//   Bool x2  at the server, at the client
void TnxBaseFieldValidationDescriptor::SaveToWriter(TnxWriter& writer,
                                                    int32_t client_version) const {
  TnxDictionaryItem::SaveToWriter(writer, client_version);
  RefuseOldPeer(client_version < kPeerWithItemIds);
  writer.WriteInteger(1);
  // The set goes out as stored, without the mask that an SQL condition puts on its getter, so a
  // set that was loaded is saved unchanged.
  WriteApplyAt(writer, apply_at_);
}

void TnxBaseFieldValidationDescriptor::LoadFromReader(TnxReader& reader) {
  TnxDictionaryItem::LoadFromReader(reader);
  ReadPartVersion(reader);
  // Assigned directly rather than by SetApplyAt, so an SQL condition may hold the client flag
  // after loading. Its GetApplyAt hides that flag.
  apply_at_ = ReadApplyAt(reader);
}

// Replaces a key field that is already there, which destroys it; references to the old one must
// not be used afterwards.
TnxKeyFieldDescriptor& KeyFieldValidationDescriptor::AddKeyField(
    const TnxKeyFieldDescriptor::Class& type) {
  CheckReadOnly();
  key_field_ = type.create(this, TnxKeyFieldDescriptor::ParentFieldNumber);
  return *key_field_;
}

// Checking can change the descriptor: a missing key field is filled in with the default class, so
// that after a successful check KeyField() isn't null.
void KeyFieldValidationDescriptor::CheckValid(bool for_build) {
  TnxBaseFieldValidationDescriptor::CheckValid(for_build);
  CheckFieldType(*this, kBlobTypes);
  if (key_field_ == nullptr) AddKeyField();
  key_field_->CheckValid(for_build);
}

bool KeyFieldValidationDescriptor::IsEqual(const TnxDictionaryItem& other) const {
  return TnxBaseFieldValidationDescriptor::IsEqual(other) &&
         SameParts(KeyField(), static_cast<const KeyFieldValidationDescriptor&>(other).KeyField());
}

// This class doesn't write the key field in a SaveToWriter of its own, because it stands at the
// end of the derived part, behind the bounds for instance. Derived classes must call this and
// LoadKeyField at the matching place.
void KeyFieldValidationDescriptor::SaveKeyField(TnxWriter& writer, int32_t client_version) const {
  WriteOptional(writer, key_field_.get(), client_version);
}

// The old key field goes first, so that a stream without one leaves null instead of a leftover.
void KeyFieldValidationDescriptor::LoadKeyField(TnxReader& reader) {
  RemoveKeyField();
  if (!reader.ReadBoolean()) return;
  AddKeyField(ReadClass(reader, TnxKeyFieldDescriptor::Classes(), "KeyFieldDescriptor"))
      .LoadFromReader(reader);
}

// A missing bound is passed as an explicit null pointer, since data() of an empty vector need not
// be null.
Variant TnxMinMaxValidationDescriptor::AsVariant(const std::vector<std::byte>& bound) const {
  return OwningField().fdGetBufferAsVariant(bound.empty() ? nullptr : bound.data());
}

// An empty or null value removes the bound. Any other is converted by the owning field, so the
// validation must belong to a field whose type is already set.
void TnxMinMaxValidationDescriptor::Set(FieldValue& bound, const Variant& value) {
  CheckReadOnly();
  bound.Clear();
  if (!value.IsEmptyOrNull()) bound.Set(OwningField(), value);
}

// Bounds are compared as native bytes. A missing bound is an empty vector and so equals only
// another missing one.
bool TnxMinMaxValidationDescriptor::IsEqual(const TnxDictionaryItem& other) const {
  if (!KeyFieldValidationDescriptor::IsEqual(other)) return false;
  const auto& validation = static_cast<const TnxMinMaxValidationDescriptor&>(other);
  return Min() == validation.Min() && Max() == validation.Max();
}

// Minimum and maximum part:
//   validation part
//   Int      1
//   Bool     with minimum, then raw as long as the field
//   Bool     with maximum, likewise
//   Opt      key field
void TnxMinMaxValidationDescriptor::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  KeyFieldValidationDescriptor::SaveToWriter(writer, client_version);
  writer.WriteInteger(1);
  // No length is written, just a flag and the bytes; a missing bound adds nothing after its flag.
  // The reader takes the length from the field, which therefore has to be loaded before its
  // validations.
  for (const auto& bound : {Min(), Max()}) {
    writer.WriteBoolean(!bound.empty());
    writer.Write(bound);
  }
  SaveKeyField(writer, client_version);
}

void TnxMinMaxValidationDescriptor::LoadFromReader(TnxReader& reader) {
  KeyFieldValidationDescriptor::LoadFromReader(reader);
  ReadPartVersion(reader);
  for (FieldValue* bound : {&min_, &max_}) {
    bound->Clear();
    if (reader.ReadBoolean()) bound->Read(reader, OwningField());
  }
  LoadKeyField(reader);
}

// No-change part: validation part, Int 1, Opt key field.
void TnxNoChangeValidationDescriptor::SaveToWriter(TnxWriter& writer,
                                                   int32_t client_version) const {
  KeyFieldValidationDescriptor::SaveToWriter(writer, client_version);
  writer.WriteInteger(1);
  SaveKeyField(writer, client_version);
}

void TnxNoChangeValidationDescriptor::LoadFromReader(TnxReader& reader) {
  KeyFieldValidationDescriptor::LoadFromReader(reader);
  ReadPartVersion(reader);
  LoadKeyField(reader);
}

// Masks whatever is stored: server and client together give server, and client alone gives an
// empty set.
TnxApplyAtSet TnxSqlCheckValidationDescriptor::GetApplyAt() const {
  return TnxBaseFieldValidationDescriptor::GetApplyAt() & aaServer;
}

void TnxSqlCheckValidationDescriptor::SetApplyAt(TnxApplyAtSet apply_at) {
  TnxBaseFieldValidationDescriptor::SetApplyAt(apply_at & aaServer);
}

void TnxSqlCheckValidationDescriptor::SetConstraint(std::string_view condition) {
  CheckReadOnly();
  constraint_ = condition;
}

void TnxSqlCheckValidationDescriptor::SetErrorMessage(std::string_view message) {
  CheckReadOnly();
  error_message_ = message;
}

bool TnxSqlCheckValidationDescriptor::IsEqual(const TnxDictionaryItem& other) const {
  return TnxBaseFieldValidationDescriptor::IsEqual(other) &&
         constraint_ == static_cast<const TnxSqlCheckValidationDescriptor&>(other).constraint_;
}

// SQL condition part: validation part, Int 1, WStr condition, Str message.
void TnxSqlCheckValidationDescriptor::SaveToWriter(TnxWriter& writer,
                                                   int32_t client_version) const {
  TnxBaseFieldValidationDescriptor::SaveToWriter(writer, client_version);
  writer.WriteInteger(1);
  // Text is UTF-8 in memory, but the condition travels as UTF-16 while the message is written as
  // an ordinary string. LoadFromReader has to make the same distinction.
  writer.WriteWideString(ToUtf16(constraint_));
  writer.WriteString(error_message_);
}

void TnxSqlCheckValidationDescriptor::LoadFromReader(TnxReader& reader) {
  TnxBaseFieldValidationDescriptor::LoadFromReader(reader);
  ReadPartVersion(reader);
  constraint_ = ToUtf8(reader.ReadWideString());
  error_message_ = reader.ReadString();
}

// All checks come before `create`, so a refused validation leaves the list as it was. The template
// overload casts the result to T, which holds because the class record of T creates a T.
TnxBaseFieldValidationDescriptor& TnxFieldValidationsDescriptor::AddValidation(
    std::string_view name, const Class& type) {
  CheckReadOnly();
  CheckIdentifier(name, ErrorCode::kInvalidName);
  if (validations_.Find(name) >= 0) RaiseDuplicate(name);
  CheckClass(type);
  return validations_.Add(type.create(*this, name));
}

void TnxFieldValidationsDescriptor::RemoveValidation(int32_t number) {
  CheckReadOnly();
  if (validations_.Has(number)) validations_.Remove(number);
}

void TnxFieldValidationsDescriptor::Clear() {
  CheckReadOnly();
  validations_.Clear();
}

void TnxFieldValidationsDescriptor::CheckValid(bool for_build) {
  validations_.CheckValid(for_build, RaiseDuplicate);
}

bool TnxFieldValidationsDescriptor::IsEqual(const TnxDictionaryItem& other) const {
  return TnxDictionaryItem::IsEqual(other) &&
         validations_.IsEqual(
             static_cast<const TnxFieldValidationsDescriptor&>(other).validations_);
}

// Validations part: item part, Int 1, list of named items.
void TnxFieldValidationsDescriptor::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  TnxDictionaryItem::SaveToWriter(writer, client_version);
  RefuseOldPeer(client_version < kPeerWithItemIds);
  writer.WriteInteger(1);
  validations_.Save(writer, client_version);
}

void TnxFieldValidationsDescriptor::LoadFromReader(TnxReader& reader) {
  TnxDictionaryItem::LoadFromReader(reader);
  ReadPartVersion(reader);
  validations_.Load(reader, [&] {
    const Class& type =
        ReadClass(reader, TnxBaseFieldValidationDescriptor::Classes(), "ValidationDescriptor");
    // The same test as in AddValidation, so a stream can't put a validation that only suits fields
    // into the list of a table. The class stands before the name because it decides what is
    // created.
    CheckClass(type);
    return type.create(*this, reader.ReadString());
  });
}

// Any of the three names is accepted, whichever list is being read; the name found has no effect
// on what is created.
void TnxFieldValidationsDescriptor::SkipClassName(TnxReader& reader) {
  ReadClassName(reader, "ValidationsDescriptor",
                {"TnxFieldValidationsDescriptor", "TnxFieldsValidationsDescriptor",
                 "TnxValidationsDescriptor"});
}

// For a table, min-max and no-change validations are refused and an SQL condition passes.
void TnxFieldsValidationsDescriptor::CheckClass(const Class& type) const {
  if (type.for_records) return;
  throw EnxBaseException(
      ErrorCode::kInvalidParameter,
      fmt::format("{}.AddValidation: aClass must be of type TnxBaseFieldsValidationDescriptor but "
                  "is of type {}",
                  ClassName(), type.name));
}

}  // namespace nx
