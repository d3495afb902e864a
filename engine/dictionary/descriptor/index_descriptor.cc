#include "engine/dictionary/descriptor/index_descriptor.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/dictionary/descriptor/file_descriptor.h"
#include "engine/dictionary/descriptor/item_stream.h"
#include "engine/dictionary/descriptor/table_descriptor.h"

namespace nx {
namespace {

constexpr int32_t kMostIndices = 256;

[[noreturn]] void RefuseRemoval(int32_t number, std::string_view /*name*/) {
  throw EnxBaseException(
      ErrorCode::kObjectInUse,
      fmt::format("Cannot remove file {} because it is still referenced by an index", number));
}

[[noreturn]] void RaiseDuplicate(ErrorCode code, std::string_view name) {
  throw EnxBaseException(code, fmt::format("Duplicated index name: {}", name));
}

// The classes of an index and of its key, which both come before anything else of the index.
const TnxBaseKeyDescriptor::Class& ReadIndexClasses(TnxReader& reader) {
  ReadClassName(reader, "IndexDescriptor", {"TnxIndexDescriptor"});
  return ReadClass(reader, TnxBaseKeyDescriptor::Classes(), "KeyDescriptor");
}

}  // namespace

TnxIndexDescriptor::TnxIndexDescriptor(TnxDictionaryItem* parent, std::string_view name,
                                       int32_t file, const TnxBaseKeyDescriptor::Class& key)
    : TnxDictionaryItem(parent),
      name_(name),
      file_(Files() == nullptr ? nullptr : &Files()->FileReferences(), RefuseRemoval, file),
      key_(key.create(*this)) {}

std::unique_ptr<TnxIndexDescriptor> TnxIndexDescriptor::CreateStandalone(
    int32_t number, std::string_view name, int32_t file, const TnxBaseKeyDescriptor::Class& key) {
  auto index = std::make_unique<TnxIndexDescriptor>(nullptr, name, file, key);
  index->number_ = number;
  return index;
}

bool TnxIndexDescriptor::IsValidForTable(const TnxBaseTableDescriptor& table) const {
  return table.Files()->HasFile(FileNumber()) && key_->IsValidForTable(table);
}

void TnxIndexDescriptor::CheckValid(bool for_build) {
  CheckIdentifier(name_, ErrorCode::kInvalidIndexName);
  CheckFileNumber(*this, FileNumber());
  key_->CheckValid(for_build);
}

bool TnxIndexDescriptor::IsEqual(const TnxDictionaryItem& other) const {
  if (!TnxDictionaryItem::IsEqual(other)) return false;
  const auto& index = static_cast<const TnxIndexDescriptor&>(other);
  return name_ == index.name_ && EqualIgnoringAsciiCase(idIndexEngine, index.idIndexEngine) &&
         idDesc == index.idDesc && FileNumber() == index.FileNumber() && idDups == index.idDups &&
         key_->IsEqual(*index.key_);
}

// Index part:
//   item part
//   Int      1 or 2
//   Str x2   engine, description
//   Bool     duplicates allowed                     in 1
//   Int      duplicates as a number of TnxIndexDups in 2
//   the key's part
void TnxIndexDescriptor::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  TnxDictionaryItem::SaveToWriter(writer, client_version);
  const bool null_dups = idDups == TnxIndexDups::idNull;
  RefuseOldPeer(null_dups && client_version < kPeerWithNullDups);
  writer.WriteInteger(null_dups ? 2 : 1);
  writer.WriteString(idIndexEngine);
  writer.WriteString(idDesc);
  if (null_dups) {
    writer.WriteInteger(static_cast<int32_t>(idDups));
  } else {
    writer.WriteBoolean(idDups == TnxIndexDups::idAll);
  }
  key_->SaveToWriter(writer, client_version);
}

void TnxIndexDescriptor::LoadFromReader(TnxReader& reader) {
  TnxDictionaryItem::LoadFromReader(reader);
  const int32_t version = ReadPartVersion(reader, 2);
  idIndexEngine = reader.ReadString();
  idDesc = reader.ReadString();
  if (version == 1) {
    idDups = reader.ReadBoolean() ? TnxIndexDups::idAll : TnxIndexDups::idNone;
  } else {
    const int32_t dups = reader.ReadInteger();
    if (dups < 0 || dups > static_cast<int32_t>(TnxIndexDups::idAll))
      throw EnxBaseException(ErrorCode::kIncompatibleStream);
    idDups = static_cast<TnxIndexDups>(dups);
  }
  key_->LoadFromReader(reader);
}

// An index on its own: Str class, Str class of the key, Int number, Str name, Int file, index part.
void TnxIndexDescriptor::SaveStandalone(TnxWriter& writer, int32_t client_version) const {
  writer.WriteString(ClassName());
  writer.WriteString(key_->ClassName());
  writer.WriteInteger(Number());
  writer.WriteString(name_);
  writer.WriteInteger(FileNumber());
  SaveToWriter(writer, client_version);
}

std::unique_ptr<TnxIndexDescriptor> TnxIndexDescriptor::CreateStandaloneFromReader(
    TnxReader& reader) {
  const auto& key = ReadIndexClasses(reader);
  const int32_t number = reader.ReadInteger();
  const std::string name = reader.ReadString();
  auto index = CreateStandalone(number, name, reader.ReadInteger(), key);
  index->LoadFromReader(reader);
  return index;
}

const TnxIndexDescriptor* TnxBaseIndicesDescriptor::GetDescriptorFromName(
    std::string_view name) const {
  const int32_t number = GetIndexFromName(name);
  return number < 0 ? nullptr : &indices_[number];
}

TnxIndexDescriptor& TnxBaseIndicesDescriptor::InsertIndexAt(
    int32_t number, std::string_view name, int32_t file, TnxIndexDups dups, std::string_view desc,
    const TnxBaseKeyDescriptor::Class& key) {
  CheckReadOnly();
  CheckIdentifier(name, ErrorCode::kInvalidIndexName);
  CheckPlace(number, 0, IndexCount());
  if (GetIndexFromName(name) >= 0) RaiseDuplicate(ErrorCode::kIndexExists, name);
  CheckFileNumber(*this, file);
  auto index = std::make_unique<TnxIndexDescriptor>(this, name, file, key);
  index->idDups = dups;
  index->idDesc = desc;
  TnxIndexDescriptor& added = indices_.Insert(number, std::move(index));
  IndicesChanged();
  return added;
}

TnxIndexDescriptor& TnxBaseIndicesDescriptor::AddIndex(TnxIndexDescriptor& source) {
  TnxIndexDescriptor& added = AddIndex(source.Name(), source.FileNumber(), source.idDups,
                                       source.idDesc, source.KeyDescriptor().GetClass());
  try {
    added.Assign(source);
  } catch (...) {
    RemoveIndex(added.Number());
    throw;
  }
  source.id_ = added.ID();
  return added;
}

void TnxBaseIndicesDescriptor::MoveIndex(int32_t from, int32_t to) {
  CheckReadOnly();
  CheckPlace(from, 0, IndexCount() - 1);
  CheckPlace(to, 0, IndexCount() - 1);
  indices_.Move(from, to);
  IndicesChanged();
}

void TnxBaseIndicesDescriptor::RemoveIndex(int32_t number) {
  CheckReadOnly();
  if (!indices_.Has(number)) return;
  indices_.Remove(number);
  IndicesChanged();
}

void TnxBaseIndicesDescriptor::Clear() {
  CheckReadOnly();
  indices_.Clear();
  IndicesEngine = kDefaultEngine;
}

void TnxBaseIndicesDescriptor::CheckValid(bool for_build) {
  if (IndexCount() == 0) {
    throw EnxBaseException(ErrorCode::kInvalidIndexDescriptors,
                           "IndicesDescriptor requires a minimum of one index");
  }
  if (IndexCount() > kMostIndices) throw EnxBaseException(ErrorCode::kTooManyIndices);
  indices_.CheckValid(
      for_build, [](std::string_view name) { RaiseDuplicate(ErrorCode::kNameNotUnique, name); });
}

bool TnxBaseIndicesDescriptor::IsEqual(const TnxDictionaryItem& other) const {
  if (!TnxDictionaryItem::IsEqual(other)) return false;
  const auto& indices = static_cast<const TnxBaseIndicesDescriptor&>(other);
  return EqualIgnoringAsciiCase(IndicesEngine, indices.IndicesEngine) &&
         indices_.IsEqual(indices.indices_);
}

// Base indices part:
//   item part
//   Int      1
//   Str      engine
//   Int      count, and for each index:
//     Str x3   class, class of the key, name
//     Int      file
//     index part
void TnxBaseIndicesDescriptor::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  TnxDictionaryItem::SaveToWriter(writer, client_version);
  RefuseOldPeer(client_version < kPeerWithItemIds);
  writer.WriteInteger(1);
  writer.WriteString(IndicesEngine);
  SaveIndices(writer, client_version);
}

void TnxBaseIndicesDescriptor::LoadFromReader(TnxReader& reader) {
  TnxDictionaryItem::LoadFromReader(reader);
  ReadPartVersion(reader);
  IndicesEngine = reader.ReadString();
  LoadIndices(reader);
}

void TnxBaseIndicesDescriptor::SaveIndices(TnxWriter& writer, int32_t client_version) const {
  writer.WriteInteger(IndexCount());
  for (const auto& index : indices_) {
    writer.WriteString(index->ClassName());
    writer.WriteString(index->KeyDescriptor().ClassName());
    writer.WriteString(index->Name());
    writer.WriteInteger(index->FileNumber());
    index->SaveToWriter(writer, client_version);
  }
}

void TnxBaseIndicesDescriptor::LoadIndices(TnxReader& reader) {
  indices_.Load(reader, [&] {
    const auto& key = ReadIndexClasses(reader);
    const std::string name = reader.ReadString();
    return std::make_unique<TnxIndexDescriptor>(this, name, reader.ReadInteger(), key);
  });
  IndicesChanged();
}

TnxMainIndicesDescriptor::TnxMainIndicesDescriptor(TnxDictionaryItem& parent,
                                                   std::string_view header_section)
    : TnxBaseIndicesDescriptor(parent, header_section),
      default_index_(&IndexReferences(), nullptr, -1) {}

void TnxMainIndicesDescriptor::SetDefaultIndex(int32_t number) {
  CheckReadOnly();
  if (number >= IndexCount() && IndexCount() > 0) {
    throw EnxBaseException(ErrorCode::kInvalidDescriptorNumber,
                           fmt::format("Invalid default index number: {}", number));
  }
  default_index_.Set(IndexCount() == 0 ? -1 : std::max(number, 0));
}

void TnxMainIndicesDescriptor::IndicesChanged() {
  if (default_index_.Get() < 0 && IndexCount() > 0) default_index_.Set(0);
}

bool TnxMainIndicesDescriptor::IsEqual(const TnxDictionaryItem& other) const {
  return TnxBaseIndicesDescriptor::IsEqual(other) &&
         DefaultIndex() == static_cast<const TnxMainIndicesDescriptor&>(other).DefaultIndex();
}

// Main indices part: base indices part, Int 1, Int default index.
void TnxMainIndicesDescriptor::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  TnxBaseIndicesDescriptor::SaveToWriter(writer, client_version);
  writer.WriteInteger(1);
  writer.WriteInteger(DefaultIndex());
}

void TnxMainIndicesDescriptor::LoadFromReader(TnxReader& reader) {
  TnxBaseIndicesDescriptor::LoadFromReader(reader);
  ReadPartVersion(reader);
  SetDefaultIndex(reader.ReadInteger());
}

}  // namespace nx
