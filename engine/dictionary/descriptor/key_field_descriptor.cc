#include "engine/dictionary/descriptor/key_field_descriptor.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>

#include "engine/base/process_settings.h"
#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/dictionary/descriptor/fields_descriptor.h"
#include "engine/dictionary/descriptor/item_stream.h"

namespace nx {
namespace {

using enum TnxFieldType;
using Class = TnxKeyFieldDescriptor::Class;

template <typename T>
std::unique_ptr<TnxKeyFieldDescriptor> Make(TnxDictionaryItem* parent, int32_t field) {
  return std::make_unique<T>(parent, field);
}

constexpr std::string_view kSortVersionName = "$SortVersion=";

constexpr std::array<std::string_view, 5> kNullBehaviourNames = {"nbTop", "nbBottom", "nbAsAscend",
                                                                 "nbFilterNull", "nbFilterNonNull"};

constexpr FieldTypeSet kTextTypes = FieldTypes({nxtChar, nxtWideChar, nxtBlobMemo, nxtShortString,
                                                nxtNullString, nxtWideString, nxtBlobWideMemo});

[[noreturn]] void RefuseRemoval(int32_t /*number*/, std::string_view name) {
  throw EnxBaseException(
      ErrorCode::kObjectInUse,
      fmt::format("Cannot remove field {} because it is still referenced by an index", name));
}

}  // namespace

constinit const Class TnxKeyFieldDescriptor::kClass = {"TnxKeyFieldDescriptor",
                                                       Make<TnxKeyFieldDescriptor>};
constinit const Class TnxTextKeyFieldDescriptor::kClass = {"TnxTextKeyFieldDescriptor",
                                                           Make<TnxTextKeyFieldDescriptor>};
constinit const Class TnxExtTextKeyFieldDescriptor::kClass = {"TnxExtTextKeyFieldDescriptor",
                                                              Make<TnxExtTextKeyFieldDescriptor>};

ClassRegistry<Class>& TnxKeyFieldDescriptor::Classes() {
  static ClassRegistry<Class> classes;
  return classes;
}

TnxKeyFieldDescriptor::TnxKeyFieldDescriptor(TnxDictionaryItem* parent, int32_t field)
    : TnxLocalizedDictionaryItem(parent),
      field_(Fields() == nullptr ? nullptr : &Fields()->FieldReferences(), RefuseRemoval, field) {}

void TnxKeyFieldDescriptor::SetFieldNumber(int32_t number) {
  CheckReadOnly();
  field_.Set(number);
}

const TnxFieldDescriptor* TnxKeyFieldDescriptor::GetField() const {
  if (FieldNumber() == ParentFieldNumber) return FindParentOfType<TnxFieldDescriptor>();
  const TnxFieldsDescriptor* fields = Fields();
  return fields != nullptr && fields->HasField(FieldNumber())
             ? &fields->FieldDescriptor(FieldNumber())
             : nullptr;
}

void TnxKeyFieldDescriptor::SetOverrideLengthBytes(int32_t length) {
  if (length == override_length_bytes_) return;
  CheckReadOnly();
  override_length_bytes_ = length;
}

void TnxKeyFieldDescriptor::SetOverrideLengthChars(int32_t length) {
  if (length == override_length_chars_) return;
  CheckReadOnly();
  override_length_chars_ = length;
}

uint32_t TnxKeyFieldDescriptor::GetKeyLength() const {
  const TnxFieldDescriptor* field = GetField();
  if (field == nullptr) return 0;
  const auto override_bytes = static_cast<uint32_t>(std::max(override_length_bytes_, 0));
  const bool fewer_chars = GetKeyChars() < static_cast<uint32_t>(std::max(field->Units(), 0));
  switch (field->FieldType()) {
    case nxtByteArray:
      return override_bytes == 0 ? field->Length() : std::min(override_bytes, field->Length());
    case nxtShortString:
    case nxtNullString:
      return std::max(fewer_chars ? GetKeyChars() + 1 : field->Length(), override_bytes);
    case nxtWideString:
      return fewer_chars ? (GetKeyChars() + 1) * 2 : field->Length();
    default:
      return field->Length();
  }
}

uint32_t TnxKeyFieldDescriptor::GetKeyChars() const {
  const TnxFieldDescriptor* field = GetField();
  if (field == nullptr || (FieldTypes({field->FieldType()}) &
                           FieldTypes({nxtShortString, nxtNullString, nxtWideString})) == 0)
    return 0;
  const int32_t units = std::max(field->Units(), 0);
  return static_cast<uint32_t>(override_length_chars_ > 0 ? std::min(override_length_chars_, units)
                                                          : units);
}

bool TnxKeyFieldDescriptor::UseByteOrderForWideString() const {
  const TnxDataDictionary* dictionary = Dictionary();
  return dictionary != nullptr ? dictionary->UseByteOrderForWideString()
                               : !GetProcessSettings().disable_locale_fixes;
}

bool TnxKeyFieldDescriptor::CanContainNulls() const {
  if (kfdNullBehaviour == TnxNullBehaviour::nbFilterNull) return false;
  const TnxFieldDescriptor* field = GetField();
  return field == nullptr || !field->Required();
}

bool TnxKeyFieldDescriptor::IsValidForTable(const TnxBaseTableDescriptor& table) const {
  return table.FieldsDescriptor().HasField(FieldNumber());
}

const TnxLocaleDescriptor* TnxKeyFieldDescriptor::FindInheritedLocaleDescriptor() const {
  const TnxFieldDescriptor* field = GetField();
  return field != nullptr ? field->UsedLocaleDescriptor()
                          : TnxLocalizedDictionaryItem::FindInheritedLocaleDescriptor();
}

std::string TnxKeyFieldDescriptor::SortVersionLine() const {
  const TnxDataDictionary* dictionary = Dictionary();
  const TnxFieldDescriptor* field = GetField();
  const bool in_index = FieldNumber() != ParentFieldNumber;
  if (dictionary == nullptr || dictionary->Version() >= 4 || field == nullptr || !in_index)
    return {};
  const LocaleId locale = UsedLocaleDescriptor() == nullptr ? 0 : UsedLocaleDescriptor()->Locale();
  FieldTypeSet collated = kTextTypes;
  if (locale == 0)
    collated = UseByteOrderForWideString() ? 0 : FieldTypes({nxtWideChar, nxtWideString});
  if ((FieldTypes({field->FieldType()}) & collated) == 0) return {};
  const SortVersion rules = CurrentSortVersion(locale);
  return fmt::format("{}{}.{}.{}", kSortVersionName, rules.nls_version, rules.defined_version,
                     rules.effective_locale);
}

void TnxKeyFieldDescriptor::RenewSortVersionLine() {
  std::vector<std::string> lines = CustomStrings();
  std::erase_if(lines, [](const std::string& line) { return line.starts_with(kSortVersionName); });
  if (std::string line = SortVersionLine(); !line.empty()) lines.push_back(std::move(line));
  if (lines != CustomStrings()) SetCustomStrings(std::move(lines));
}

bool TnxKeyFieldDescriptor::ItemRequiresPack() const {
  if (const std::string line = SortVersionLine(); !line.empty())
    return std::ranges::find(CustomStrings(), line) == CustomStrings().end();
  const TnxFieldDescriptor* field = GetField();
  const TnxLocaleDescriptor* locale = UsedLocaleDescriptor();
  return locale != nullptr && field != nullptr &&
         (FieldTypes({field->FieldType()}) & kTextTypes) != 0 &&
         !locale->CurrentLocaleVersionEqualToBuildVersion();
}

void TnxKeyFieldDescriptor::CheckValid(bool for_build) {
  TnxLocalizedDictionaryItem::CheckValid(for_build);
  if (GetField() == nullptr && (FieldNumber() == ParentFieldNumber || Fields() != nullptr)) {
    throw EnxBaseException(ErrorCode::kInvalidDescriptorNumber,
                           fmt::format("Invalid field number: {}", FieldNumber()));
  }
  if (for_build) RenewSortVersionLine();
}

bool TnxKeyFieldDescriptor::IsEqual(const TnxDictionaryItem& other) const {
  if (!TnxLocalizedDictionaryItem::IsEqual(other)) return false;
  const auto& key_field = static_cast<const TnxKeyFieldDescriptor&>(other);
  return FieldNumber() == key_field.FieldNumber() && kfdDesc == key_field.kfdDesc &&
         EqualIgnoringAsciiCase(kfdKeyFieldEngine, key_field.kfdKeyFieldEngine) &&
         kfdAscend == key_field.kfdAscend &&
         override_length_bytes_ == key_field.override_length_bytes_ &&
         override_length_chars_ == key_field.override_length_chars_ &&
         kfdNullBehaviour == key_field.kfdNullBehaviour;
}

// Key field part:
//   item part
//   Int      2, or 1 for the oldest peers
//   Str x2   description, engine
//   Bool     ascending
//   locale   from 2 on, like all that follows
//   Int x2   length in place of the field's: bytes, characters
//   Str      null behaviour
void TnxKeyFieldDescriptor::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  TnxLocalizedDictionaryItem::SaveToWriter(writer, client_version);
  const bool oldest = client_version < kPeerWithItemIds;
  RefuseOldPeer(oldest && ((LocaleDescriptor() != nullptr && !CarriesOwnLocale()) ||
                           override_length_bytes_ > 0 || override_length_chars_ > 0));
  writer.WriteInteger(oldest ? 1 : 2);
  writer.WriteString(kfdDesc);
  writer.WriteString(kfdKeyFieldEngine);
  writer.WriteBoolean(kfdAscend);
  if (oldest) return;
  SaveLocaleToWriter(writer, client_version);
  writer.WriteInteger(override_length_bytes_);
  writer.WriteInteger(override_length_chars_);
  writer.WriteString(kNullBehaviourNames[static_cast<size_t>(kfdNullBehaviour)]);
}

void TnxKeyFieldDescriptor::LoadFromReader(TnxReader& reader) {
  TnxLocalizedDictionaryItem::LoadFromReader(reader);
  const int32_t version = ReadPartVersion(reader, 2);
  kfdDesc = reader.ReadString();
  kfdKeyFieldEngine = reader.ReadString();
  kfdAscend = reader.ReadBoolean();
  if (version < 2) return;
  LoadLocaleFromReader(reader);
  override_length_bytes_ = reader.ReadInteger();
  override_length_chars_ = reader.ReadInteger();
  const auto name = std::ranges::find(kNullBehaviourNames, reader.ReadString());
  if (name == kNullBehaviourNames.end()) throw EnxBaseException(ErrorCode::kIncompatibleStream);
  kfdNullBehaviour = static_cast<TnxNullBehaviour>(name - kNullBehaviourNames.begin());
}

bool TnxTextKeyFieldDescriptor::IsEqual(const TnxDictionaryItem& other) const {
  return TnxKeyFieldDescriptor::IsEqual(other) &&
         tkfIgnoreCase == static_cast<const TnxTextKeyFieldDescriptor&>(other).tkfIgnoreCase;
}

// Text key field part: key field part, Int 1, Bool case ignored.
void TnxTextKeyFieldDescriptor::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  TnxKeyFieldDescriptor::SaveToWriter(writer, client_version);
  writer.WriteInteger(1);
  writer.WriteBoolean(tkfIgnoreCase);
}

void TnxTextKeyFieldDescriptor::LoadFromReader(TnxReader& reader) {
  TnxKeyFieldDescriptor::LoadFromReader(reader);
  ReadPartVersion(reader);
  tkfIgnoreCase = reader.ReadBoolean();
}

// Extended text key field part:
//   text key field part
//   Int      2, or 1 for the oldest peers
//   locale   in 2
//   Int      locale, or 0             in 1, like what follows
//   Bool x5  the locale's flags, if there is one
void TnxExtTextKeyFieldDescriptor::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  TnxTextKeyFieldDescriptor::SaveToWriter(writer, client_version);
  if (client_version >= kPeerWithItemIds) {
    writer.WriteInteger(2);
    SaveLocaleToWriter(writer, client_version);
    return;
  }
  const TnxLocaleDescriptor* locale = LocaleDescriptor();
  RefuseOldPeer(locale != nullptr && locale->ldOverrideStorageCodepage != 0);
  const LocaleId id = locale == nullptr ? 0 : locale->Locale();
  writer.WriteInteger(1);
  writer.WriteInteger(static_cast<int32_t>(id));
  if (id != 0) TnxLocaleDescriptor::WriteFlags(writer, locale->Flags());
}

void TnxExtTextKeyFieldDescriptor::LoadFromReader(TnxReader& reader) {
  TnxTextKeyFieldDescriptor::LoadFromReader(reader);
  if (ReadPartVersion(reader, 2) == 2) return LoadLocaleFromReader(reader);
  RemoveLocaleDescriptor();
  const auto id = static_cast<LocaleId>(reader.ReadInteger());
  if (id != 0) {
    TnxLocaleDescriptor& locale = AddLocaleDescriptor();
    locale.SetLocale(id);
    locale.SetFlags(TnxLocaleDescriptor::ReadFlags(reader));
  } else if (reader.BytesLeft() > 0 &&
             (reader.NextValue() == ValueTag::vaFalse || reader.NextValue() == ValueTag::vaTrue)) {
    TnxLocaleDescriptor::ReadFlags(reader);  // which some writers gave without a locale too
  }
}

}  // namespace nx
