#include "engine/dictionary/descriptor/field_descriptor.h"

#include <fmt/format.h>

#include <algorithm>
#include <limits>

#include "engine/base/thread/thread_context.h"
#include "engine/base/value/decimal.h"
#include "engine/dictionary/descriptor/fields_descriptor.h"
#include "engine/dictionary/descriptor/item_stream.h"
#include "engine/dictionary/descriptor/table_descriptor.h"

namespace nx {
namespace {

using enum TnxFieldType;

// The most digits of the integer types.
int32_t MostDigits(TnxFieldType type) {
  switch (type) {
    case nxtByte:
    case nxtInt8:
      return 3;
    case nxtWord16:
    case nxtInt16:
      return 5;
    case nxtWord32:
    case nxtInt32:
      return 10;
    default:
      return 20;
  }
}

template <typename Value>
void CheckStored(std::string_view what, const TnxFieldDescriptor& field, Value expected,
                 Value found) {
  if (expected == found) return;
  throw EnxBaseException(ErrorCode::kInvalidRecordStructure,
                         fmt::format("{} is wrong for field {} ({}). Expected {} found {}.", what,
                                     field.Number(), field.Name(), expected, found));
}

}  // namespace

FieldSetup SetupField(FieldSetup setup) {
  int32_t& units = setup.units;
  int32_t& decimals = setup.dec_pl;
  switch (setup.type) {
    case nxtChar:
    case nxtWideChar:
      units = 1;
      decimals = 0;
      break;
    case nxtByte:
    case nxtInt8:
    case nxtWord16:
    case nxtInt16:
    case nxtWord32:
    case nxtInt32:
    case nxtInt64:
      if (units < 1 || units > MostDigits(setup.type)) units = MostDigits(setup.type);
      decimals = 0;
      break;
    case nxtAutoInc:
    case nxtRecRev:
      units = 10;
      decimals = 0;
      setup.required = false;
      break;
    case nxtSingle:
    case nxtDouble:
    case nxtExtended:
      break;
    case nxtCurrency:
    case nxtBCD:
      if (decimals < 0 || decimals > 4) decimals = 4;
      if (units <= 0 || units > decimals + 16) units = decimals + 16;
      units = std::max(units, decimals + 1);
      break;
    case nxtFmtBCD:
      decimals = std::clamp(decimals, 0, 63);
      units = std::clamp(units, decimals + 1, 64);
      break;
    case nxtByteArray:
      decimals = 0;
      break;
    case nxtShortString:
      units = std::min(units, 255);
      [[fallthrough]];
    case nxtNullString:
    case nxtWideString:
      if (decimals > 0) decimals = units;
      break;
    default:
      units = 0;
      decimals = 0;
  }
  return setup;
}

int64_t FieldLength(const FieldSetup& setup) {
  const int64_t units = std::max(setup.units, 0);
  switch (setup.type) {
    case nxtByteArray:
      return units;
    case nxtShortString:
    case nxtNullString:
      return units + 1;
    case nxtWideString:
      return (units + 1) * 2;
    case nxtFmtBCD:
      return nxFmtBcdSize(units);
    default:
      return FixedFieldSize(setup.type);
  }
}

TnxFieldDescriptor::TnxFieldDescriptor(TnxFieldsDescriptor& parent, std::string_view name,
                                       std::string_view desc, const FieldSetup& setup)
    : TnxLocalizedDictionaryItem(&parent), fdDesc(desc), name_(name), setup_(SetupField(setup)) {
  CheckIdentifier(name, ErrorCode::kInvalidFieldName);
  const int64_t length = FieldLength(setup_);
  if (length > std::numeric_limits<int32_t>::max())
    throw EnxBaseException(ErrorCode::kRecordTooLong);
  length_ = static_cast<uint32_t>(length);
}

TnxFieldDescriptor::~TnxFieldDescriptor() = default;

void TnxFieldDescriptor::ChangeName(std::string_view name) {
  CheckReadOnly();
  CheckIdentifier(name, ErrorCode::kInvalidFieldName);
  if (Fields()->GetFieldFromName(name) >= 0) throw EnxBaseException(ErrorCode::kNameNotUnique);
  name_ = name;
}

void TnxFieldDescriptor::ChangeSetup(const FieldSetup& setup) {
  CheckReadOnly();
  const FieldSetup changed = SetupField(setup);
  const int64_t length = FieldLength(changed);
  TnxFieldsDescriptor& fields = *Fields();
  fields.CheckRecordLength(fields.fields_length_ - int64_t{length_} + length);
  setup_ = changed;
  length_ = static_cast<uint32_t>(length);
  fields.UpdateOffsets(Number());
}

FieldShape TnxFieldDescriptor::Shape() const {
  return {setup_.type, UsedStorageCodePage(), setup_.units, setup_.dec_pl, length_};
}

TnxBaseDefaultValueDescriptor& TnxFieldDescriptor::AddDefaultValue(
    const TnxBaseDefaultValueDescriptor::Class& type) {
  CheckReadOnly();
  default_value_ = type.create(*this, type);
  return *default_value_;
}

Variant TnxFieldDescriptor::fdGetBufferAsVariant(const std::byte* field) const {
  return field == nullptr ? Variant::Null() : nxFieldToVariant(Shape(), {field, length_});
}

void TnxFieldDescriptor::fdSetBufferAsVariant(std::byte* field, const Variant& value) const {
  const MutableBytes bytes(field, length_);
  if (!value.IsEmptyOrNull()) {
    try {
      return nxVariantToField(Shape(), value, bytes);
    } catch (...) {
      std::ranges::fill(bytes, std::byte{0});
      throw;
    }
  }
  std::ranges::fill(bytes, std::byte{0});
}

std::string TnxFieldDescriptor::ToString() const {
  std::string text =
      fmt::format("[{}] {} - {}", Number(), name_, nxFieldTypeEnumName(setup_.type).substr(3));
  switch (setup_.type) {
    case nxtByteArray:
    case nxtShortString:
    case nxtNullString:
    case nxtWideString:
      return text + fmt::format("({})", setup_.units);
    case nxtFmtBCD:
      return text + fmt::format("({},{})", setup_.units, setup_.dec_pl);
    default:
      return text;
  }
}

void TnxFieldDescriptor::CheckValid(bool for_build) {
  TnxLocalizedDictionaryItem::CheckValid(for_build);
  CheckIdentifier(name_, ErrorCode::kInvalidFieldName);
  if (default_value_ != nullptr) default_value_->CheckValid(for_build);
  if (validations_ != nullptr) validations_->CheckValid(for_build);
  TnxBaseTableDescriptor& table = *Table();
  switch (setup_.type) {
    case nxtAutoInc:
      if (table.AutoIncDescriptor() == nullptr) table.AddAutoIncDescriptor();
      break;
    case nxtBlob:
    case nxtBlobMemo:
    case nxtBlobGraphic:
    case nxtBlobWideMemo:
      if (table.BlobDescriptor() == nullptr) table.AddBlobDescriptor();
      break;
    case nxtByteArray:
    case nxtShortString:
    case nxtNullString:
    case nxtWideString:
      if (setup_.units <= 0) {
        throw EnxBaseException(ErrorCode::kInvalidFieldDescriptor, "Units must be > 0");
      }
      break;
    default:
      break;
  }
}

bool TnxFieldDescriptor::IsEqual(const TnxDictionaryItem& other) const {
  if (!TnxLocalizedDictionaryItem::IsEqual(other)) return false;
  const auto& field = static_cast<const TnxFieldDescriptor&>(other);
  return name_ == field.name_ && fdDesc == field.fdDesc &&
         FieldTypeCompatibility(setup_.type, field.setup_.type) &&
         setup_.units == field.setup_.units && setup_.dec_pl == field.setup_.dec_pl &&
         offset_ == field.offset_ && length_ == field.length_ &&
         setup_.required == field.setup_.required &&
         SameParts(DefaultValue(), field.DefaultValue()) &&
         SameParts(Validations(), field.Validations()) &&
         fdNoClientAccess == field.fdNoClientAccess;
}

// Field part:
//   item part
//   Int      3, or 1 for the oldest peers
//   Int x2   offset, length
//   Opt      default value
//   Bool     not for clients
//   locale   from 2 on
//   Opt      validations, from 3 on
void TnxFieldDescriptor::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  TnxLocalizedDictionaryItem::SaveToWriter(writer, client_version);
  const bool oldest = client_version < kPeerWithItemIds;
  RefuseOldPeer(oldest && (LocaleDescriptor() != nullptr || validations_ != nullptr));
  writer.WriteInteger(oldest ? 1 : 3);
  writer.WriteInteger(offset_);
  writer.WriteInteger(length_);
  WriteOptional(writer, default_value_.get(), client_version);
  writer.WriteBoolean(fdNoClientAccess);
  if (oldest) return;
  SaveLocaleToWriter(writer, client_version);
  WriteOptional(writer, validations_.get(), client_version);
}

void TnxFieldDescriptor::LoadFromReader(TnxReader& reader) {
  TnxLocalizedDictionaryItem::LoadFromReader(reader);
  const int32_t version = ReadPartVersion(reader, 3);
  const int32_t offset = reader.ReadInteger();
  // A field that is copied into another table gets an offset of its own there.
  if (!CopyingScope::Active()) CheckStored("fdOffset", *this, int64_t{offset_}, int64_t{offset});
  CheckStored("fdLength", *this, int64_t{length_}, int64_t{reader.ReadInteger()});
  RemoveDefaultValue();
  if (reader.ReadBoolean()) {
    AddDefaultValue(
        ReadClass(reader, TnxBaseDefaultValueDescriptor::Classes(), "DefaultValueDescriptor"))
        .LoadFromReader(reader);
  }
  fdNoClientAccess = reader.ReadBoolean();
  if (version >= 2) LoadLocaleFromReader(reader);
  if (default_value_ != nullptr) default_value_->SyncWithField();
  RemoveValidations();
  if (version >= 3 && reader.ReadBoolean()) {
    TnxFieldValidationsDescriptor::SkipClassName(reader);
    AddValidations().LoadFromReader(reader);
  }
}

}  // namespace nx
