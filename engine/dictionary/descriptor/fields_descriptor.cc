#include "engine/dictionary/descriptor/fields_descriptor.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstring>
#include <limits>
#include <numeric>

#include "engine/dictionary/descriptor/item_stream.h"
#include "engine/dictionary/descriptor/table_descriptor.h"

namespace nx {
namespace {

constexpr int64_t RoundedToWords(int64_t bytes) { return (bytes + 3) / 4 * 4; }
constexpr int64_t NullFlagBytes(int32_t fields) { return (int64_t{fields} + 31) / 32 * 4; }

[[noreturn]] void RaiseDuplicate(std::string_view name) {
  throw EnxBaseException(ErrorCode::kNameNotUnique, fmt::format("Duplicated field name: {}", name));
}

}  // namespace

TnxFieldsDescriptor::TnxFieldsDescriptor(TnxBaseTableDescriptor& parent)
    : TnxDictionaryItem(&parent) {}

TnxFieldsDescriptor::~TnxFieldsDescriptor() = default;

TnxFieldDescriptor& TnxFieldsDescriptor::InsertFieldAt(int32_t number, std::string_view name,
                                                       std::string_view desc,
                                                       const FieldSetup& setup) {
  CheckReadOnly();
  CheckIdentifier(name, ErrorCode::kInvalidFieldName);
  CheckPlace(number, 0, FieldCount());
  if (fields_.Find(name) >= 0) RaiseDuplicate(name);
  return Place(number, std::make_unique<TnxFieldDescriptor>(*this, name, desc, setup));
}

TnxFieldDescriptor& TnxFieldsDescriptor::Place(int32_t number,
                                               std::unique_ptr<TnxFieldDescriptor> field) {
  CheckRecordLength(int64_t{fields_length_} + field->Length());
  TnxFieldDescriptor& placed = fields_.Insert(number, std::move(field));
  UpdateOffsets(number);
  return placed;
}

void TnxFieldsDescriptor::MoveField(int32_t from, int32_t to) {
  CheckReadOnly();
  CheckPlace(from, 0, FieldCount() - 1);
  CheckPlace(to, 0, FieldCount() - 1);
  fields_.Move(from, to);
  UpdateOffsets(std::min(from, to));
}

void TnxFieldsDescriptor::RemoveField(int32_t number) {
  CheckReadOnly();
  if (!HasField(number)) return;
  fields_.Remove(number);
  UpdateOffsets(number);
}

void TnxFieldsDescriptor::Clear() {
  CheckReadOnly();
  fields_.Clear();
  validations_.reset();
  UpdateOffsets(0);
}

void TnxFieldsDescriptor::CheckRecordLength(int64_t fields_length) const {
  if (RoundedToWords(fields_length) + NullFlagBytes(FieldCount() + 1) >
      std::numeric_limits<int32_t>::max())
    throw EnxBaseException(ErrorCode::kRecordTooLong);
}

void TnxFieldsDescriptor::UpdateOffsets(int32_t from) {
  uint32_t offset = 0;
  if (from > 0) offset = fields_[from - 1].offset_ + fields_[from - 1].length_;
  for (int32_t number = from; number < FieldCount(); ++number) {
    fields_[number].offset_ = offset;
    offset += fields_[number].length_;
  }
  fields_length_ = offset;
  padded_ = true;
}

std::optional<int32_t> TnxFieldsDescriptor::FindType(TnxFieldType type) const {
  for (const auto& field : fields_) {
    if (field->FieldType() == type) return field->Number();
  }
  return std::nullopt;
}

std::vector<int32_t> TnxFieldsDescriptor::HasBlobFields() const {
  std::vector<int32_t> numbers;
  for (const auto& field : fields_) {
    if (IsBlobType(field->FieldType())) numbers.push_back(field->Number());
  }
  return numbers;
}

bool TnxFieldsDescriptor::HasSameFields(const TnxFieldsDescriptor& other) const {
  return std::ranges::equal(fields_, other.fields_, [](const auto& a, const auto& b) {
    return a->Length() == b->Length() && FieldTypeCompatibility(a->FieldType(), b->FieldType());
  });
}

RecordLayout TnxFieldsDescriptor::Layout() const {
  RecordLayout layout;
  layout.fields.reserve(static_cast<size_t>(FieldCount()));
  for (int32_t field = 0; field < FieldCount(); ++field) layout.fields.push_back(SlotAt(field));
  layout.null_flags = LogicalRecordLength();
  layout.record_length = RecordLength();
  return layout;
}

uint32_t TnxFieldsDescriptor::LogicalRecordLength() const {
  const bool padded = padded_ && dictionary_->version > 1;
  return padded ? static_cast<uint32_t>(RoundedToWords(fields_length_)) : fields_length_;
}

uint32_t TnxFieldsDescriptor::RecordLength() const {
  const int64_t null_flags =
      dictionary_->version > 1 ? LogicalRecordLength() : RoundedToWords(fields_length_);
  return static_cast<uint32_t>(null_flags + NullFlagBytes(FieldCount()));
}

void TnxFieldsDescriptor::InitRecord(std::byte* record) const {
  nx::InitRecord(record, static_cast<size_t>(FieldCount()), LogicalRecordLength(), RecordLength());
}

bool TnxFieldsDescriptor::IsRecordFieldNull(int32_t field, const std::byte* record) const {
  return GetRecordField(field, record) == nullptr;
}

void TnxFieldsDescriptor::SetRecordFieldNull(int32_t field, std::byte* record, bool is_null) const {
  CheckPlace(field, 0, FieldCount() - 1);
  const FieldSlot slot = SlotAt(field);
  slot.SetNull(record, is_null);
  if (is_null) std::ranges::fill(slot.Value(record), std::byte{0});
}

void TnxFieldsDescriptor::SetRecordField(int32_t field, std::byte* record,
                                         const std::byte* value) const {
  SetRecordFieldNull(field, record, value == nullptr);
  if (value != nullptr)
    std::memcpy(record + fields_[field].Offset(), value, fields_[field].Length());
}

const std::byte* TnxFieldsDescriptor::GetRecordField(int32_t field, const std::byte* record) const {
  CheckPlace(field, 0, FieldCount() - 1);
  if (record == nullptr) return nullptr;
  const FieldSlot slot = SlotAt(field);
  return slot.IsNull(record) ? nullptr : slot.Value(record).data();
}

void TnxFieldsDescriptor::fsdSetFieldByIndexAsVariant(std::byte* record, int32_t field,
                                                      const Variant& value) const {
  CheckPlace(field, 0, FieldCount() - 1);
  const FieldSlot slot = SlotAt(field);
  fields_[field].fdSetBufferAsVariant(slot.Value(record).data(), value);
  slot.SetNull(record, value.IsEmptyOrNull());
}

int32_t TnxFieldsDescriptor::GetFieldForFilter(int32_t number, std::string_view /*name*/) const {
  return HasField(number) ? number : -1;
}

FieldSlot TnxFieldsDescriptor::SlotAt(int32_t field) const {
  return {fields_[field].Shape(), fields_[field].Offset(),
          LogicalRecordLength() + static_cast<uint32_t>(field) / 8,
          static_cast<uint8_t>(1 << field % 8)};
}

Variant TnxFieldsDescriptor::FieldByIndexAsVariant(const std::byte* record, int32_t field) const {
  CheckPlace(field, 0, FieldCount() - 1);
  return record == nullptr ? Variant::Null() : SlotAt(field).AsVariant(record);
}

int32_t TnxFieldsDescriptor::GetFieldFromName(std::string_view name) const {
  if (by_name_.empty()) return fields_.Find(name);
  const auto name_of = [this](int32_t field) { return fields_[field].Name(); };
  const auto found = std::ranges::lower_bound(by_name_, name, LessIgnoringAsciiCase(), name_of);
  return found != by_name_.end() && EqualIgnoringAsciiCase(name_of(*found), name) ? *found : -1;
}

void TnxFieldsDescriptor::CheckValid(bool for_build) {
  if (FieldCount() == 0) {
    throw EnxBaseException(ErrorCode::kInvalidRecordStructure,
                           "FieldsDescriptor requires a minimum of one field");
  }
  fields_.CheckValid(for_build, RaiseDuplicate);
  const auto count = [this](TnxFieldType type) {
    return std::ranges::count(fields_, type, [](const auto& field) { return field->FieldType(); });
  };
  if (count(TnxFieldType::nxtAutoInc) > 1) throw EnxBaseException(ErrorCode::kDuplicateAutoInc);
  if (count(TnxFieldType::nxtRecRev) > 1) throw EnxBaseException(ErrorCode::kDuplicateRecRev);
}

bool TnxFieldsDescriptor::IsEqual(const TnxDictionaryItem& other) const {
  if (!TnxDictionaryItem::IsEqual(other)) return false;
  const auto& fields = static_cast<const TnxFieldsDescriptor&>(other);
  return LogicalRecordLength() == fields.LogicalRecordLength() &&
         SameParts(Validations(), fields.Validations()) && fields_.IsEqual(fields.fields_);
}

// Fields part:
//   item part
//   Int      2
//   Int      count, and for each field:
//     Str x2   class, name
//     Str x2   description, type
//     Int x2   units, decimals
//     Bool     required
//     field part
//   Int x2   length of all fields, place of the null flags
//   Opt      validations, from 2 on
void TnxFieldsDescriptor::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  TnxDictionaryItem::SaveToWriter(writer, client_version);
  RefuseOldPeer(client_version < kPeerWithItemIds);
  writer.WriteInteger(2);
  SaveFields(writer, client_version);
  SaveLengths(writer, /*with_null_flags=*/true);
  WriteOptional(writer, validations_.get(), client_version);
}

void TnxFieldsDescriptor::LoadFromReader(TnxReader& reader) {
  TnxDictionaryItem::LoadFromReader(reader);
  const int32_t version = ReadPartVersion(reader, 2);
  LoadFields(reader);
  LoadLengths(reader, /*with_null_flags=*/true);
  if (version >= 2 && reader.ReadBoolean()) {
    TnxFieldValidationsDescriptor::SkipClassName(reader);
    AddValidations().LoadFromReader(reader);
  }
}

void TnxFieldsDescriptor::SaveFields(TnxWriter& writer, int32_t client_version) const {
  writer.WriteInteger(FieldCount());
  for (const auto& field : fields_) {
    writer.WriteString(field->ClassName());
    writer.WriteString(field->Name());
    writer.WriteString(field->fdDesc);
    writer.WriteString(nxFieldTypeEnumName(field->FieldType()));
    writer.WriteInteger(field->Units());
    writer.WriteInteger(field->DecPl());
    writer.WriteBoolean(field->Required());
    field->SaveToWriter(writer, client_version);
  }
}

void TnxFieldsDescriptor::LoadFields(TnxReader& reader) {
  Clear();
  for (int32_t count = ReadCount(reader); count > 0; --count) {
    ReadClassName(reader, "FieldDescriptor", {"TnxFieldDescriptor"});
    const std::string name = reader.ReadString();
    const std::string desc = reader.ReadString();
    const auto type = nxFieldTypeFromEnumName(reader.ReadString());
    if (!type) throw EnxBaseException(ErrorCode::kIncompatibleStream);
    const int32_t units = reader.ReadInteger();
    const int32_t decimals = reader.ReadInteger();
    const FieldSetup setup{*type, units, decimals, reader.ReadBoolean()};
    Place(FieldCount(), std::make_unique<TnxFieldDescriptor>(*this, name, desc, setup))
        .LoadFromReader(reader);
  }
}

void TnxFieldsDescriptor::SaveLengths(TnxWriter& writer, bool with_null_flags) const {
  writer.WriteInteger(fields_length_);
  if (with_null_flags) writer.WriteInteger(LogicalRecordLength());
}

void TnxFieldsDescriptor::LoadLengths(TnxReader& reader, bool with_null_flags) {
  const auto check = [](std::string_view what, int64_t expected, int64_t found) {
    if (expected == found) return;
    throw EnxBaseException(
        ErrorCode::kInvalidRecordStructure,
        fmt::format("{} is wrong. Expected {} found {}.", what, expected, found));
  };
  check("fsdLogRecLen", fields_length_, reader.ReadInteger());
  if (!with_null_flags) return;
  const int64_t null_flags = reader.ReadInteger();
  padded_ = null_flags != fields_length_;
  check("fsdLogRecLenAlign", LogicalRecordLength(), null_flags);
}

void TnxFieldsDescriptor::ActivateCache() {
  TnxDictionaryItem::ActivateCache();
  by_name_.resize(static_cast<size_t>(FieldCount()));
  std::iota(by_name_.begin(), by_name_.end(), 0);
  std::ranges::stable_sort(by_name_, LessIgnoringAsciiCase(),
                           [this](int32_t field) { return fields_[field].Name(); });
}

void TnxFieldsDescriptor::DeactivateCache() {
  by_name_.clear();
  TnxDictionaryItem::DeactivateCache();
}

}  // namespace nx
