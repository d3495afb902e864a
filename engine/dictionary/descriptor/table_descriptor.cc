#include "engine/dictionary/descriptor/table_descriptor.h"

#include <fmt/format.h>

#include "engine/dictionary/descriptor/file_descriptor.h"
#include "engine/dictionary/descriptor/item_stream.h"

namespace nx {

TnxBaseTableDescriptor::TnxBaseTableDescriptor(TnxDictionaryItem* parent)
    : TnxLocalizedDictionaryItem(parent) {}
TnxBaseTableDescriptor::TnxBaseTableDescriptor(std::shared_ptr<Shared> dictionary)
    : TnxLocalizedDictionaryItem(std::move(dictionary)) {}

TnxBaseRecordDescriptor& TnxBaseTableDescriptor::AddRecordDescriptor(
    const TnxBaseRecordDescriptor::Class& type) {
  CheckReadOnly();
  record_ = type.create(*this, "Record");
  return *record_;
}

TnxBaseBlobDescriptor& TnxBaseTableDescriptor::AddBlobDescriptor(
    const TnxBaseBlobDescriptor::Class& type) {
  CheckReadOnly();
  blob_ = type.create(*this, "Blob");
  return *blob_;
}

TnxBaseAutoIncDescriptor& TnxBaseTableDescriptor::AddAutoIncDescriptor(
    const TnxBaseAutoIncDescriptor::Class& type) {
  CheckReadOnly();
  auto_inc_ = type.create(*this, "AutoInc");
  return *auto_inc_;
}

TnxMainIndicesDescriptor& TnxBaseTableDescriptor::AddIndicesDescriptor() {
  RemoveIndicesDescriptor();
  indices_ = std::make_unique<TnxMainIndicesDescriptor>(*this, "Indices");
  return *indices_;
}

TnxMainIndicesDescriptor& TnxBaseTableDescriptor::EnsureIndicesDescriptor() {
  return indices_ == nullptr ? AddIndicesDescriptor() : *indices_;
}

void TnxBaseTableDescriptor::RemoveIndicesDescriptor() {
  CheckReadOnly();
  if (indices_ != nullptr) indices_->Clear();  // asks whoever refers to an index
  indices_.reset();
}

void TnxBaseTableDescriptor::AddConstraint(TnxDictionaryItem& item, std::string_view name) {
  if (!constraints_.emplace(name, &item).second) {
    throw EnxBaseException(ErrorCode::kNameNotUnique,
                           fmt::format("Constraint name already in use: \"{}\"", name));
  }
}

void TnxBaseTableDescriptor::RemoveConstraint(const TnxDictionaryItem& item) {
  const auto found = constraints_.find(item.ConstraintName());
  if (found != constraints_.end() && found->second == &item) constraints_.erase(found);
}

const TnxDictionaryItem* TnxBaseTableDescriptor::GetConstraintByName(std::string_view name) const {
  const auto found = constraints_.find(name);
  return found == constraints_.end() ? nullptr : found->second;
}

TnxBaseTableDescriptor& TnxBaseTableDescriptor::GetChild(std::string_view path) {
  TnxBaseTableDescriptor* table = this;
  while (!path.empty()) {
    const std::string_view step = path.substr(0, path.find(':'));
    path.remove_prefix(std::min(step.size() + 1, path.size()));
    if (step == "..") {
      const auto* above = table->FindParentOfType<TnxBaseTableDescriptor>();
      if (above == nullptr) throw EnxBaseException(ErrorCode::kTableDoesNotExist);
      table = const_cast<TnxBaseTableDescriptor*>(above);
    } else if (step != ".") {
      table = &table->tables_.GetTableDescriptorFromName(step);
    }
  }
  return *table;
}

uint32_t TnxBaseTableDescriptor::KeyLen(int32_t index) const {
  CheckPlace(index, 0, indices_ == nullptr ? -1 : indices_->IndexCount() - 1);
  return IndicesDescriptor()->IndexDescriptor(index).KeyDescriptor().GetKeyLen();
}

uint32_t TnxBaseTableDescriptor::BookmarkSize(int32_t index) const {
  return kBookmarkHeader + (indices_ == nullptr ? 0 : KeyLen(index));
}

bool TnxBaseTableDescriptor::IsIndexDescValid(const TnxIndexDescriptor& index) const {
  return (index.ConstraintName().empty() || !constraints_.contains(index.ConstraintName())) &&
         index.IsValidForTable(*this);
}

void TnxBaseTableDescriptor::Clear() {
  CheckReadOnly();
  InternalClear(/*only_clear=*/false);
}

// Removes each part before the parts that it refers to.
void TnxBaseTableDescriptor::InternalClear(bool /*only_clear*/) {
  customs_.Clear();
  tables_.Clear();
  RemoveIndicesDescriptor();
  fields_.Clear();
  RemoveRecordDescriptor();
  RemoveBlobDescriptor();
  RemoveAutoIncDescriptor();
  RemoveLocaleDescriptor();
}

void TnxBaseTableDescriptor::AssignOnlyFields(const TnxBaseTableDescriptor& source) {
  const auto copy_locale = [](const TnxLocalizedDictionaryItem& from,
                              TnxLocalizedDictionaryItem& to) {
    if (from.LocaleDescriptor() != nullptr)
      to.AddLocaleDescriptor().Assign(*from.LocaleDescriptor());
  };
  Clear();
  copy_locale(source, *this);
  for (int32_t i = 0; i < source.fields_.FieldCount(); ++i) {
    const TnxFieldDescriptor& field = source.fields_.FieldDescriptor(i);
    copy_locale(field, fields_.AddField(field.Name(), field.fdDesc,
                                        {field.FieldType(), field.Units(), field.DecPl()}));
  }
  for (int32_t i = 0; i < source.tables_.TableCount(); ++i) {
    const TnxNestedTableDescriptor& table = source.tables_.TableDescriptor(i);
    tables_.AddTable(table.Name()).AssignOnlyFields(table);
  }
  auto& record =
      static_cast<TnxHeapRecordDescriptor&>(AddRecordDescriptor(TnxHeapRecordDescriptor::kClass));
  record.SetRecordEngine("Variable");
  record.AddRecordCompressionDescriptor();
}

void TnxBaseTableDescriptor::CheckValid(bool for_build) {
  TnxLocalizedDictionaryItem::CheckValid(for_build);
  if (record_ == nullptr) {
    throw EnxBaseException(ErrorCode::kInvalidDescriptor, "A record descriptor is required");
  }
  fields_.CheckValid(for_build);
  record_->CheckValid(for_build);
  if (blob_ != nullptr) blob_->CheckValid(for_build);
  if (indices_ != nullptr) indices_->CheckValid(for_build);
  if (auto_inc_ != nullptr) auto_inc_->CheckValid(for_build);
  customs_.CheckValid(for_build);
  tables_.CheckValid(for_build);
}

bool TnxBaseTableDescriptor::IsEqual(const TnxDictionaryItem& other) const {
  if (!TnxLocalizedDictionaryItem::IsEqual(other)) return false;
  const auto& table = static_cast<const TnxBaseTableDescriptor&>(other);
  return fields_.IsEqual(table.fields_) &&
         SameParts(RecordDescriptor(), table.RecordDescriptor()) &&
         SameParts(BlobDescriptor(), table.BlobDescriptor()) &&
         SameParts(AutoIncDescriptor(), table.AutoIncDescriptor()) &&
         SameParts(IndicesDescriptor(), table.IndicesDescriptor()) &&
         customs_.IsEqual(table.customs_) && tables_.IsEqual(table.tables_);
}

// Table part:
//   item part
//   Int      1
//   Ident "LocaleDescriptor", locale
//   Ident "RecordDescriptor", Opt
//   Ident "BlobDescriptor", Opt
//   Ident "FieldsDescriptor", Opt, always there
//   Ident "IndicesDescriptor", Opt
//   Ident "AutoIncDescriptor", Opt
//   Ident "CustomDescsDescriptor", Opt, always there
//   Ident "TablesDescriptor", Opt, always there
void TnxBaseTableDescriptor::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  TnxLocalizedDictionaryItem::SaveToWriter(writer, client_version);
  RefuseOldPeer(client_version < kPeerWithItemIds);
  writer.WriteInteger(1);
  writer.WriteIdent("LocaleDescriptor");
  SaveLocaleToWriter(writer, client_version);
  const std::pair<std::string_view, const TnxDictionaryItem*> parts[] = {
      {"RecordDescriptor", record_.get()},    {"BlobDescriptor", blob_.get()},
      {"FieldsDescriptor", &fields_},         {"IndicesDescriptor", indices_.get()},
      {"AutoIncDescriptor", auto_inc_.get()}, {"CustomDescsDescriptor", &customs_},
      {"TablesDescriptor", &tables_},
  };
  for (const auto& [name, part] : parts) {
    writer.WriteIdent(name);
    WriteOptional(writer, part, client_version);
  }
}

void TnxBaseTableDescriptor::LoadFromReader(TnxReader& reader) {
  const auto has_part = [&](std::string_view name) {
    ReadKnownIdent(reader, name);
    return reader.ReadBoolean();
  };
  const auto load_part = [&](std::string_view name, TnxDictionaryItem& part) {
    if (!has_part(name)) throw EnxBaseException(ErrorCode::kIncompatibleStream);
    ReadClassName(reader, name, {part.ClassName()});
    part.LoadFromReader(reader);
  };

  TnxBaseTableDescriptor::InternalClear(/*only_clear=*/true);
  TnxLocalizedDictionaryItem::LoadFromReader(reader);
  ReadPartVersion(reader);
  ReadKnownIdent(reader, "LocaleDescriptor");
  LoadLocaleFromReader(reader);
  if (has_part("RecordDescriptor")) LoadRecordDescriptor(reader);
  if (has_part("BlobDescriptor")) LoadBlobDescriptor(reader);
  load_part("FieldsDescriptor", fields_);
  if (has_part("IndicesDescriptor")) {
    ReadClassName(reader, "IndicesDescriptor", {"TnxMainIndicesDescriptor"});
    AddIndicesDescriptor().LoadFromReader(reader);
  }
  if (has_part("AutoIncDescriptor")) {
    AddAutoIncDescriptor(
        ReadClass(reader, TnxBaseAutoIncDescriptor::Classes(), "AutoIncDescriptor"))
        .LoadFromReader(reader);
  }
  load_part("CustomDescsDescriptor", customs_);
  load_part("TablesDescriptor", tables_);
}

void TnxBaseTableDescriptor::LoadRecordDescriptor(TnxReader& reader) {
  AddRecordDescriptor(ReadClass(reader, TnxBaseRecordDescriptor::Classes(), "RecordDescriptor"))
      .LoadFromReader(reader);
}

void TnxBaseTableDescriptor::LoadBlobDescriptor(TnxReader& reader) {
  AddBlobDescriptor(ReadClass(reader, TnxBaseBlobDescriptor::Classes(), "BlobDescriptor"))
      .LoadFromReader(reader);
}

}  // namespace nx
