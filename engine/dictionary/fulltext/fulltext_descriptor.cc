/*
 * Builds, checks, compares and streams the full-text part of a table's dictionary. A table holds
 * one descriptor under a fixed name; it owns the full-text indices and, where needed, the BLOB and
 * the indices for bit arrays. A full-text index depends on a main index of the table for its
 * locations, so the setter, the getter of the location field and the validity check pass through
 * the same test. Loading goes through the public add methods, so a stream has to satisfy the same
 * rules as a caller.
 */
#include "engine/dictionary/fulltext/fulltext_descriptor.h"

#include <fmt/format.h>

#include <utility>

#include "engine/dictionary/descriptor/table_descriptor.h"

namespace nx {
namespace {

// The field that gives locations in this index; -1 when it isn't a location index.
int32_t LocationFieldOf(const TnxMainIndicesDescriptor* indices, int32_t number) {
  // The range test also takes in -1, so a caller can pass a default index number without looking
  // at it first.
  if (indices == nullptr || number < 0 || number >= indices->IndexCount()) return -1;
  const TnxIndexDescriptor& index = indices->IndexDescriptor(number);
  const auto* key = dynamic_cast<const TnxCompKeyDescriptor*>(&index.KeyDescriptor());
  // With idAll, several records could share a key and so a location. A key of another class, such
  // as a token key, fails the cast and doesn't qualify either.
  if (index.idDups == TnxIndexDups::idAll || key == nullptr || key->KeyFieldCount() != 1) return -1;
  const TnxFieldDescriptor* field = key->KeyFields(0).GetField();
  const bool fits = field != nullptr && (field->FieldType() == TnxFieldType::nxtWord32 ||
                                         field->FieldType() == TnxFieldType::nxtAutoInc);
  return fits ? field->Number() : -1;
}

// The default index wins if it fits, otherwise the lowest fitting number. With index 0 allowing
// duplicates and index 1 unique over one nxtWord32 field, the result is 1 when the default index
// doesn't fit.
int32_t DefaultLocationIndex(const TnxMainIndicesDescriptor* indices) {
  if (indices == nullptr) return -1;
  if (LocationFieldOf(indices, indices->DefaultIndex()) >= 0) return indices->DefaultIndex();
  for (int32_t number = 0; number < indices->IndexCount(); ++number)
    if (LocationFieldOf(indices, number) >= 0) return number;
  return -1;
}

// Turns the -1 of LocationFieldOf into an exception. A failed default choice ends here too, with
// -1 in the message.
int32_t CheckLocationIndex(const TnxDictionaryItem& item, int32_t number) {
  const int32_t field = LocationFieldOf(item.Table()->IndicesDescriptor(), number);
  if (field >= 0) return field;
  throw EnxBaseException(ErrorCode::kInvalidDescriptor,
                         fmt::format("Invalid location index ({})", number));
}

}  // namespace

// The parent must already belong to a table, because choosing and checking the location index
// looks up the table's indices.
TnxFulltextIndexDescriptor::TnxFulltextIndexDescriptor(TnxDictionaryItem& parent,
                                                       int32_t location_index,
                                                       std::string_view name)
    : TnxLocalizedDictionaryItem(&parent), name_(name), location_index_(ReferToMainIndex(*this)) {
  CheckIdentifier(name, ErrorCode::kInvalidName);
  SetLocationIndexNumber(location_index);
}

void TnxFulltextIndexDescriptor::SetLocationIndexNumber(int32_t number) {
  CheckReadOnly();
  if (number < 0) number = DefaultLocationIndex(Table()->IndicesDescriptor());
  // The check stands before Set, so a refused number leaves the earlier one in place.
  CheckLocationIndex(*this, number);
  location_index_.Set(number);
}

int32_t TnxFulltextIndexDescriptor::LocationField() const {
  // The index is examined again at each call, so one that no longer fits throws here instead of
  // handing out -1 as a field number.
  return CheckLocationIndex(*this, LocationIndexNumber());
}

void TnxFulltextIndexDescriptor::CheckValid(bool for_build) {
  TnxLocalizedDictionaryItem::CheckValid(for_build);
  CheckLocationIndex(*this, LocationIndexNumber());
  extractors_.CheckValid(for_build);
  filters_.CheckValid(for_build);
  indices_.CheckValid(for_build);
}

bool TnxFulltextIndexDescriptor::IsEqual(const TnxDictionaryItem& other) const {
  if (!TnxLocalizedDictionaryItem::IsEqual(other)) return false;
  // The cast needs the base comparison to have turned away items of another class.
  const auto& index = static_cast<const TnxFulltextIndexDescriptor&>(other);
  return LocationIndexNumber() == index.LocationIndexNumber() &&
         extractors_.IsEqual(index.extractors_) && filters_.IsEqual(index.filters_) &&
         indices_.IsEqual(index.indices_);
}

// Full-text index part: item part, Int 1 x2, the parts of the three hubs.
void TnxFulltextIndexDescriptor::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  // Name and location index are not in this part. The owning descriptor writes them ahead of it,
  // because the constructor needs both before the rest can be loaded.
  TnxDictionaryItem::SaveToWriter(writer, client_version);
  writer.WriteInteger(1);
  writer.WriteInteger(1);
  extractors_.SaveToWriter(writer, client_version);
  filters_.SaveToWriter(writer, client_version);
  indices_.SaveToWriter(writer, client_version);
}

void TnxFulltextIndexDescriptor::LoadFromReader(TnxReader& reader) {
  TnxDictionaryItem::LoadFromReader(reader);
  // Takes the two integers that SaveToWriter puts between the item part and the hubs; the reads
  // must keep the order of the writes.
  ReadPartVersion(reader);
  ReadPartVersion(reader);
  extractors_.LoadFromReader(reader);
  filters_.LoadFromReader(reader);
  indices_.LoadFromReader(reader);
}

// constinit makes the compiler refuse a run-time initializer, so the class object is ready before
// dynamic initialization in other source files can use it.
constinit const TnxBaseCustomDescriptor::Class TnxFulltextDescriptor::kClass = {
    "TnxFulltextDescriptor",
    [](TnxDictionaryItem& parent,
       std::string_view name) -> std::unique_ptr<TnxBaseCustomDescriptor> {
      return std::make_unique<TnxFulltextDescriptor>(parent, name);
    }};

TnxFulltextDescriptor& TnxFulltextDescriptor::AddTo(TnxBaseTableDescriptor& table) {
  // The cast holds because kClass creates this very type. The name is the one
  // FindFulltextDescriptor looks for.
  return static_cast<TnxFulltextDescriptor&>(
      table.CustomDescsDescriptor().AddCustom(kName, kClass));
}

TnxFulltextIndexDescriptor& TnxFulltextDescriptor::AddFulltextIndex(std::string_view name,
                                                                    int32_t location_index) {
  CheckReadOnly();
  // An empty name becomes a default one before the search, so a second unnamed index throws
  // kNameNotUnique just as a repeated explicit name does.
  name = NameOrDefault(name);
  if (fulltext_indices_.Find(name) >= 0) throw EnxBaseException(ErrorCode::kNameNotUnique);
  return fulltext_indices_.Add(
      std::make_unique<TnxFulltextIndexDescriptor>(*this, location_index, name));
}

void TnxFulltextDescriptor::RemoveFulltextIndex(int32_t number) {
  CheckReadOnly();
  // Covers the negative number that the overload by name passes on when Find has no match.
  if (!fulltext_indices_.Has(number)) return;
  // Must run while the hub still exists. The reverse indices of its token indices stand in this
  // descriptor's own indices, not in the hub, and would otherwise stay behind.
  fulltext_indices_[number].TokenIndexHub().RemoveBelongings();
  fulltext_indices_.Remove(number);
}

TnxBaseBlobDescriptor& TnxFulltextDescriptor::AddBlobDescriptor(
    const TnxBaseBlobDescriptor::Class& type) {
  CheckReadOnly();
  // Replaces and destroys an earlier BLOB descriptor, so references to that one must not be kept.
  blob_ = type.create(*this, "Fulltext$Blob");
  return *blob_;
}

void TnxFulltextDescriptor::CheckValid(bool for_build) {
  TnxBaseCustomDescriptor::CheckValid(for_build);
  // The full-text indices go first, so that a BLOB or indices descriptor added during their check
  // is itself checked in the same pass.
  for (const auto& index : fulltext_indices_) index->CheckValid(for_build);
  if (blob_ != nullptr) blob_->CheckValid(for_build);
  if (indices_ != nullptr) indices_->CheckValid(for_build);
}

bool TnxFulltextDescriptor::IsEqual(const TnxDictionaryItem& other) const {
  if (!TnxBaseCustomDescriptor::IsEqual(other)) return false;
  const auto& fulltext = static_cast<const TnxFulltextDescriptor&>(other);
  return fulltext_indices_.IsEqual(fulltext.fulltext_indices_) &&
         SameParts(BlobDescriptor(), fulltext.BlobDescriptor()) &&
         SameParts(IndicesDescriptor(), fulltext.IndicesDescriptor());
}

// Full-text part:
//   item part
//   Int      1
//   list     for each full-text index Str class, Str name, Int location index, and its part
//   Opt x2   the BLOBs, the indices
void TnxFulltextDescriptor::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  TnxDictionaryItem::SaveToWriter(writer, client_version);
  writer.WriteInteger(1);
  writer.WriteListBegin();
  for (const auto& index : fulltext_indices_) {
    writer.WriteString(index->ClassName());
    writer.WriteString(index->Name());
    writer.WriteInteger(index->LocationIndexNumber());
    index->SaveToWriter(writer, client_version);
  }
  writer.WriteListEnd();
  WriteOptional(writer, blob_.get(), client_version);
  WriteOptional(writer, indices_.get(), client_version);
}

void TnxFulltextDescriptor::LoadFromReader(TnxReader& reader) {
  TnxDictionaryItem::LoadFromReader(reader);
  ReadPartVersion(reader);
  // Emptied first, since AddFulltextIndex would refuse a name that is still present. Clear skips
  // RemoveBelongings; the reverse indices go with the whole indices descriptor two lines below.
  fulltext_indices_.Clear();
  RemoveBlobDescriptor();
  RemoveIndicesDescriptor();
  for (reader.ReadListBegin(); !reader.EndOfList();) {
    ReadClassName(reader, "FulltextIndexDescriptor", {"TnxFulltextIndexDescriptor"});
    // Read in a statement of its own: the order in which function arguments are evaluated is
    // unspecified, so two reads within one call could swap name and number.
    const std::string name = reader.ReadString();
    AddFulltextIndex(name, reader.ReadInteger()).LoadFromReader(reader);
  }
  reader.ReadListEnd();
  if (reader.ReadBoolean()) {
    AddBlobDescriptor(ReadClass(reader, TnxBaseBlobDescriptor::Classes(), "BlobDescriptor"))
        .LoadFromReader(reader);
  }
  if (reader.ReadBoolean()) {
    ReadClassName(reader, "IndicesDescriptor", {"TnxTokenIndicesDescriptor"});
    AddIndicesDescriptor().LoadFromReader(reader);
  }
}

const TnxFulltextDescriptor* FindFulltextDescriptor(const TnxBaseTableDescriptor& table) {
  const TnxCustomDescsDescriptor& customs = table.CustomDescsDescriptor();
  const int32_t number = customs.GetCustomDescriptorFromName(TnxFulltextDescriptor::kName);
  if (number < 0) return nullptr;
  // Also null when a descriptor of another class stands under the name.
  return dynamic_cast<const TnxFulltextDescriptor*>(&customs.CustomDescriptor(number));
}

TnxFulltextDescriptor* FindFulltextDescriptor(TnxBaseTableDescriptor& table) {
  // as_const selects the const overload; without it the function would call itself without end.
  // Casting const away is allowed because the caller's table isn't const.
  return const_cast<TnxFulltextDescriptor*>(FindFulltextDescriptor(std::as_const(table)));
}

}  // namespace nx
