/*
 * Keeps the named additions to a table's description: an owner item holds them in a list, creates
 * each through a class entry, and saves and loads the list. Adding and removing start with the
 * read-only check. On loading, the class name in the stream is looked up in the registry and the
 * entry found creates the item, so a class has to be registered before a stream that names it is
 * read.
 */
#include "engine/dictionary/descriptor/custom_descriptor.h"

#include <fmt/format.h>

#include "engine/dictionary/descriptor/item_stream.h"

namespace nx {
namespace {

using Class = TnxBaseCustomDescriptor::Class;

[[noreturn]] void RaiseDuplicate(std::string_view name) {
  throw EnxBaseException(ErrorCode::kNameNotUnique,
                         fmt::format("Duplicated custom descriptor name: {}", name));
}

}  // namespace

constinit const Class TnxBaseCustomDescriptor::kClass = {
    "TnxBaseCustomDescriptor", [](TnxDictionaryItem& parent, std::string_view name) {
      return std::make_unique<TnxBaseCustomDescriptor>(parent, name);
    }};

ClassRegistry<Class>& TnxBaseCustomDescriptor::Classes() {
  static ClassRegistry<Class> classes;
  return classes;
}

TnxBaseCustomDescriptor::TnxBaseCustomDescriptor(TnxDictionaryItem& parent, std::string_view name)
    : TnxDictionaryItem(&parent), name_(name) {
  CheckIdentifier(name, ErrorCode::kInvalidName);
}

void TnxBaseCustomDescriptor::CheckValid(bool /*for_build*/) {
  CheckIdentifier(name_, ErrorCode::kInvalidName);
}

bool TnxBaseCustomDescriptor::IsEqual(const TnxDictionaryItem& other) const {
  return TnxDictionaryItem::IsEqual(other) &&
         name_ == static_cast<const TnxBaseCustomDescriptor&>(other).name_;
}

TnxBaseCustomDescriptor& TnxCustomDescsDescriptor::AddCustom(std::string_view name,
                                                             const Class& type) {
  CheckReadOnly();
  CheckIdentifier(name, ErrorCode::kInvalidName);
  // The name is looked up before the item is created, so a refused name leaves the list as it was.
  if (customs_.Find(name) >= 0) RaiseDuplicate(name);
  return customs_.Add(type.create(*this, name));
}

void TnxCustomDescsDescriptor::RemoveCustom(int32_t number) {
  CheckReadOnly();
  if (customs_.Has(number)) customs_.Remove(number);
}

void TnxCustomDescsDescriptor::CheckValid(bool for_build) {
  customs_.CheckValid(for_build, RaiseDuplicate);
}

bool TnxCustomDescsDescriptor::IsEqual(const TnxDictionaryItem& other) const {
  return TnxDictionaryItem::IsEqual(other) &&
         customs_.IsEqual(static_cast<const TnxCustomDescsDescriptor&>(other).customs_);
}

// Custom descriptors part: item part, Int 1, list of named items.
void TnxCustomDescsDescriptor::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  TnxDictionaryItem::SaveToWriter(writer, client_version);
  // Peers below kPeerWithItemIds get the bare list inside the old dictionary form, so this part
  // must not be written for them.
  RefuseOldPeer(client_version < kPeerWithItemIds);
  writer.WriteInteger(1);
  customs_.Save(writer, client_version);
}

void TnxCustomDescsDescriptor::LoadFromReader(TnxReader& reader) {
  TnxDictionaryItem::LoadFromReader(reader);
  ReadPartVersion(reader);
  LoadCustoms(reader);
}

// Reads the list alone, without item part and version. The old dictionary form stores it that way,
// and LoadFromReader comes here once it has read both.
void TnxCustomDescsDescriptor::LoadCustoms(TnxReader& reader) {
  customs_.Load(reader, [&] {
    // In the stream the class name precedes the item's own name, so these two reads can't change
    // places.
    const Class& type = ReadClass(reader, TnxBaseCustomDescriptor::Classes(), "CustomDescriptor");
    return type.create(*this, reader.ReadString());
  });
}

}  // namespace nx
