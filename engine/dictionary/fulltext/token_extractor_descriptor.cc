/*
 * Implements the extractors that begin the way from record to token, above all the one that reads
 * a single field. An extractor refers to its field by number through a reference registered with
 * the table's fields, which follows renumbering and blocks removal. Numbers are checked by one
 * helper whether they come from a caller, a stream or the validity check. In a stream an
 * extractor's part contains the part of its own filter hub, with the field number last.
 */
#include "engine/dictionary/fulltext/token_extractor_descriptor.h"

#include <fmt/format.h>

#include "engine/dictionary/descriptor/fields_descriptor.h"

namespace nx {
namespace {

using Class = TnxBaseTokenExtractorDescriptor::Class;
using FieldExtractor = TnxFieldTokenExtractorDescriptor;

// Handed to the field reference as its callback for a removal; throwing is what keeps the field in
// the table.
[[noreturn]] void RefuseRemoval(int32_t /*number*/, std::string_view name) {
  throw EnxBaseException(
      ErrorCode::kObjectInUse,
      fmt::format("Cannot remove field {} because it is still referenced by an index", name));
}

const TnxFieldDescriptor& FieldOf(const TnxDictionaryItem& item, int32_t number) {
  const TnxFieldsDescriptor* fields = item.Fields();
  // An item without any fields descriptor fails in the same way as an unknown number, so callers
  // can use the result without a null test.
  if (fields != nullptr && fields->HasField(number)) return fields->FieldDescriptor(number);
  throw EnxBaseException(ErrorCode::kInvalidDescriptorNumber,
                         fmt::format("Invalid field number: {}", number));
}

}  // namespace

constinit const Class FieldExtractor::kClass =
    Class::Of<FieldExtractor>("TnxFieldTokenExtractorDescriptor");
constinit const Class TnxTokenExtractorHubDescriptor::kClass =
    Class::Of<TnxTokenExtractorHubDescriptor>("TnxTokenExtractorHubDescriptor");

ClassRegistry<Class>& TnxBaseTokenExtractorDescriptor::Classes() {
  // Created at the first call, so classes can be registered from any source file's static
  // initialization, whatever the order.
  static ClassRegistry<Class> classes;
  return classes;
}

// Extractor part: stage part, Int 1 x2, the part of its filter hub.
void TnxBaseTokenExtractorDescriptor::SaveToWriter(TnxWriter& writer,
                                                   int32_t client_version) const {
  TokenStage::SaveToWriter(writer, client_version);
  writer.WriteInteger(1);
  writer.WriteInteger(1);
  TokenFilterHub().SaveToWriter(writer, client_version);
}

void TnxBaseTokenExtractorDescriptor::LoadFromReader(TnxReader& reader) {
  TokenStage::LoadFromReader(reader);
  ReadPartVersion(reader);
  ReadPartVersion(reader);
  TokenFilterHub().LoadFromReader(reader);
}

FieldExtractor::TnxFieldTokenExtractorDescriptor(TnxDictionaryItem& parent, std::string_view name)
    : TnxBaseTokenExtractorDescriptor(parent, name),
      field_(Fields() == nullptr ? nullptr : &Fields()->FieldReferences(), RefuseRemoval, -1) {}

void FieldExtractor::SetFieldNumber(int32_t number) {
  CheckReadOnly();
  // -1 skips the check and clears the reference; another number must exist, or the old one stays.
  field_.Set(number == -1 ? -1 : FieldOf(*this, number).Number());
}

const TnxFieldDescriptor& FieldExtractor::Field() const { return FieldOf(*this, FieldNumber()); }

void FieldExtractor::CheckValid(bool for_build) {
  FilteredTokenStage::CheckValid(for_build);
  // Called only for its exception: an extractor still at -1 fails here.
  FieldOf(*this, FieldNumber());
}

bool FieldExtractor::IsEqual(const TnxDictionaryItem& other) const {
  return FilteredTokenStage::IsEqual(other) &&
         FieldNumber() == static_cast<const FieldExtractor&>(other).FieldNumber();
}

// Extractor part, Int 1, Int field.
void FieldExtractor::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  TnxBaseTokenExtractorDescriptor::SaveToWriter(writer, client_version);
  writer.WriteInteger(1);
  writer.WriteInteger(FieldNumber());
}

void FieldExtractor::LoadFromReader(TnxReader& reader) {
  TnxBaseTokenExtractorDescriptor::LoadFromReader(reader);
  ReadPartVersion(reader);
  // Needs the table's fields to be loaded already. With fields 0 to 2, a stored 3 throws
  // kInvalidDescriptorNumber, while -1 loads and is refused only by CheckValid.
  SetFieldNumber(reader.ReadInteger());
}

FieldExtractor& TnxTokenExtractorHubDescriptor::AddFieldTokenExtractor(int32_t field,
                                                                       std::string_view name) {
  // Looked up before anything is added, so a bad number leaves the hub unchanged. For field 2
  // named "Text" and a blank name, the extractor is called "Text".
  const std::string_view field_name = FieldOf(*this, field).Name();
  name = Trim(name);
  auto& extractor =
      static_cast<FieldExtractor&>(AddTokenExtractor(name.empty() ? field_name : name));
  extractor.SetFieldNumber(field);
  return extractor;
}

}  // namespace nx
