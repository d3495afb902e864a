/*
 * Keeps the references between tables as part of a table's description, and moves them to and from
 * streams. A referential integrity descriptor owns references, and each of these owns a target
 * that names the other table, sources that supply the key values and actions that say what a
 * change entails. Saving and loading go down this tree with the base part of an item first, so
 * both directions have to keep the same order.
 */
#include "engine/dictionary/rules/ref_integrity_descriptor.h"

#include <fmt/format.h>

#include <memory>
#include <span>
#include <utility>

#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/dictionary/descriptor/item_stream.h"

namespace nx {
namespace {

using Target = TnxBaseTargetCursorDescriptor;
using Action = TnxBaseActionDescriptor;
using enum Action::Effect;
using enum Action::Event;

constexpr const Target::Class* kTargets[] = {&Target::kClone, &Target::kTable, &Target::kRelative};
// Loading knows just the classes listed here. A new one must be added here as well as defined, or
// ReadOneOf refuses its name.
constexpr const Action::Class* kActions[] = {
    &Action::kCascadeDelete,    &Action::kClearDelete,   &Action::kSetDefaultDelete,
    &Action::kBlockDelete,      &Action::kCascadeModify, &Action::kClearModify,
    &Action::kSetDefaultModify, &Action::kBlockModify,   &Action::kTargetRequired};

// Returns the listed object itself and not a copy, because Target::Is tells classes apart by
// address.
template <typename Class>
const Class& ReadOneOf(TnxReader& reader, std::span<const Class* const> classes,
                       std::string_view kind) {
  const std::string name = reader.ReadString();
  for (const Class* type : classes) {
    if (EqualIgnoringAsciiCase(type->name, name)) return *type;
  }
  RaiseUnknownClass(kind, name);
}

template <typename Part>
void SaveParts(TnxWriter& writer, const ItemList<Part>& parts, int32_t client_version) {
  writer.WriteListBegin();
  for (const auto& part : parts) {
    // The class stands first because the reader must know which object to make before that object
    // can read its part.
    writer.WriteString(part->ClassName());
    part->SaveToWriter(writer, client_version);
  }
  writer.WriteListEnd();
}

// `add` reads what stands in front of an element's part, and makes the element.
void LoadList(TnxReader& reader, FunctionRef<TnxDictionaryItem&()> add) {
  reader.ReadListBegin();
  while (!reader.EndOfList()) add().LoadFromReader(reader);
  reader.ReadListEnd();
}

// Handed to the ItemReference of a source, for when the field it refers to is about to be removed;
// the exception keeps the field in place.
[[noreturn]] void RefuseRemoval(int32_t /*number*/, std::string_view name) {
  throw EnxBaseException(
      ErrorCode::kObjectInUse,
      fmt::format("Cannot remove field {} because it is still referenced by an index", name));
}

}  // namespace

// The address of each object is its identity, and its name is what streams hold, so renaming one
// makes existing streams unreadable.
constinit const Target::Class Target::kClone = {"TnxCloneTargetCursorDescriptor"};
constinit const Target::Class Target::kTable = {"TnxTableTargetCursorDescriptor"};
constinit const Target::Class Target::kRelative = {"TnxRelativeTargetCursorDescriptor"};

void Target::SetTableName(std::string_view name) {
  CheckReadOnly();
  // Checked before the assignment, so a refused name leaves the old one.
  CheckName(name);
  table_name_ = name;
}

void Target::SetPassword(std::string_view password) {
  CheckReadOnly();
  password_ = password;
}

void Target::CheckName(std::string_view name) const {
  if (Is(kTable)) nxCheckErrorCode(CheckTableName(name, Existence::kRequired, SystemNames::kAllow));
  // Looks just at the form of the path. Whether it leads to a table is found out by CheckValid, so
  // a path can be set before its table exists.
  if (Is(kRelative)) nxCheckErrorCode(CheckTableNamePath(name));
}

// For a reference in the table Marks of Pupils, ".:Notes" and "..:Marks:Notes" start at Marks,
// while "Marks:Notes" starts at Pupils; all three lead to Pupils:Marks:Notes. A path that leads to
// no table throws.
const TnxBaseTableDescriptor& Target::FollowPath(std::string_view path) const {
  const TnxBaseTableDescriptor* start = path.starts_with('.') ? Table() : Dictionary();
  return const_cast<TnxBaseTableDescriptor*>(start)->GetChild(path);
}

// A table's name is returned as it was given. For a relative target the path is followed at each
// call, so the call throws while the path leads nowhere.
std::string Target::ReferencedTableName() const {
  if (Is(kTable)) return table_name_;
  return (Is(kClone) ? *Table() : FollowPath(table_name_)).btdFullName();
}

void Target::CheckValid(bool /*for_build*/) {
  CheckName(table_name_);
  if (Is(kRelative)) std::ignore = FollowPath(table_name_);
}

bool Target::IsEqual(const TnxDictionaryItem& other) const {
  // The base comparison has to come first, as the cast counts on an item of the same class.
  return TnxDictionaryItem::IsEqual(other) &&
         EqualIgnoringAsciiCase(table_name_, static_cast<const Target&>(other).table_name_);
}

bool Target::References(const TnxDictionaryItem& item) const {
  const auto* table = dynamic_cast<const TnxBaseTableDescriptor*>(&item);
  // Compares full names and not addresses, so a table of the same name in a copy of the dictionary
  // matches too.
  return table != nullptr && EqualIgnoringAsciiCase(table->btdFullName(), ReferencedTableName());
}

// Target part:
//   item part
//   Int      1
//   Int      1; for a table 2, but for the oldest peers
//   Str      table name, but for a clone
//   WStr     password, in 2
void Target::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  TnxDictionaryItem::SaveToWriter(writer, client_version);
  const bool with_password = Is(kTable) && client_version >= kPeerWithItemIds;
  // Refuses to write for an old peer rather than lose the password without notice.
  RefuseOldPeer(Is(kTable) && !with_password && !password_.empty());
  writer.WriteInteger(1);
  writer.WriteInteger(with_password ? 2 : 1);
  if (!Is(kClone)) writer.WriteString(table_name_);
  if (with_password) writer.WriteWideString(ToUtf16(password_));
}

void Target::LoadFromReader(TnxReader& reader) {
  TnxDictionaryItem::LoadFromReader(reader);
  ReadPartVersion(reader);
  const int32_t version = ReadPartVersion(reader, Is(kTable) ? 2 : 1);
  // Assigned without CheckName, so a bad name in a stream comes to light in CheckValid and not
  // here.
  if (!Is(kClone)) table_name_ = reader.ReadString();
  // Version 1 has no password, so one left from before the load is cleared.
  password_ = version == 2 ? reader.ReadString() : "";
}

void ReferencePart::SetSkipOnNull(bool skip) {
  CheckReadOnly();
  skip_on_null_ = skip;
}

// Source or action part: item part, Int 2 and Bool skip on null; for the oldest peers just Int 1.
void ReferencePart::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  TnxDictionaryItem::SaveToWriter(writer, client_version);
  const bool oldest = client_version < kPeerWithItemIds;
  RefuseOldPeer(oldest && skip_on_null_);
  writer.WriteInteger(oldest ? 1 : 2);
  if (!oldest) writer.WriteBoolean(skip_on_null_);
}

void ReferencePart::LoadFromReader(TnxReader& reader) {
  TnxDictionaryItem::LoadFromReader(reader);
  // The flag is read only if the version is 2. Version 1 has none, and reading on would take a
  // value of the next part.
  skip_on_null_ = ReadPartVersion(reader, 2) == 2 && reader.ReadBoolean();
}

// The base must be set up first, as Fields() needs the parent. The reference is tied to the
// table's field references, so its number follows when other fields are removed: field 1 becomes 0
// once field 0 is gone.
TnxFieldSourceDescriptor::TnxFieldSourceDescriptor(TnxDictionaryItem& parent, int32_t field)
    : ReferencePart(parent), field_(&Fields()->FieldReferences(), RefuseRemoval, field) {}

const TnxFieldDescriptor& TnxFieldSourceDescriptor::Field() const {
  // Also catches -1, the number of a source that has no field yet.
  if (!Fields()->HasField(FieldNumber())) {
    throw EnxBaseException(ErrorCode::kInvalidDescriptor,
                           fmt::format("Invalid field number: {}", FieldNumber()));
  }
  return Fields()->FieldDescriptor(FieldNumber());
}

void TnxFieldSourceDescriptor::CheckValid(bool /*for_build*/) { std::ignore = Field(); }

bool TnxFieldSourceDescriptor::IsEqual(const TnxDictionaryItem& other) const {
  return ReferencePart::IsEqual(other) &&
         FieldNumber() == static_cast<const TnxFieldSourceDescriptor&>(other).FieldNumber();
}

// Field source part: source part, Int 1, Int field number.
void TnxFieldSourceDescriptor::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  ReferencePart::SaveToWriter(writer, client_version);
  writer.WriteInteger(1);
  writer.WriteInteger(FieldNumber());
}

void TnxFieldSourceDescriptor::LoadFromReader(TnxReader& reader) {
  ReferencePart::LoadFromReader(reader);
  ReadPartVersion(reader);
  field_.Set(reader.ReadInteger());
}

constinit const Action::Class
    Action::kCascadeDelete = {"TnxCascadeDeleteActionDescriptor", kDelete, kCascade},
    Action::kClearDelete = {"TnxClearDeleteActionDescriptor", kDelete, kClear},
    Action::kSetDefaultDelete = {"TnxSetDefaultDeleteActionDescriptor", kDelete, kSetDefault},
    Action::kBlockDelete = {"TnxBlockDeleteActionDescriptor", kDelete, kBlock},
    Action::kCascadeModify = {"TnxCascadeModifyActionDescriptor", kModify, kCascade},
    Action::kClearModify = {"TnxClearModifyActionDescriptor", kModify, kClear},
    Action::kSetDefaultModify = {"TnxSetDefaultModifyActionDescriptor", kModify, kSetDefault},
    Action::kBlockModify = {"TnxBlockModifyActionDescriptor", kModify, kBlock},
    Action::kTargetRequired = {"TnxTargetRequiredActionDescriptor", kInsertOrModify, kRequire};

// The part of each class of actions: action part, Int 1.
std::span<const Action::Class* const> Action::Classes() { return kActions; }

void Action::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  ReferencePart::SaveToWriter(writer, client_version);
  // A version is all that an action adds. SaveParts has already written the class name, which
  // settles both event and effect.
  writer.WriteInteger(1);
}

void Action::LoadFromReader(TnxReader& reader) {
  ReferencePart::LoadFromReader(reader);
  ReadPartVersion(reader);
}

TnxFieldSourceDescriptor& TnxReferenceDescriptor::AddSource(int32_t field) {
  CheckReadOnly();
  return sources_.Add(std::make_unique<TnxFieldSourceDescriptor>(*this, field));
}

void TnxReferenceDescriptor::RemoveSource(int32_t number) {
  // A read-only descriptor throws even if there is no such source to remove.
  CheckReadOnly();
  if (sources_.Has(number)) sources_.Remove(number);
}

Action& TnxReferenceDescriptor::AddAction(const Action::Class& type) {
  CheckReadOnly();
  return actions_.Add(std::make_unique<Action>(*this, type));
}

void TnxReferenceDescriptor::RemoveAction(int32_t number) {
  CheckReadOnly();
  if (actions_.Has(number)) actions_.Remove(number);
}

bool TnxReferenceDescriptor::DemandsMaster() const {
  return std::ranges::any_of(actions_, [](const auto& action) {
    return action->GetClass().effect == TnxBaseActionDescriptor::Effect::kRequire;
  });
}

void TnxReferenceDescriptor::CheckValid(bool for_build) {
  target_.CheckValid(for_build);
  for (const auto& source : sources_) source->CheckValid(for_build);
}

bool TnxReferenceDescriptor::IsEqual(const TnxDictionaryItem& other) const {
  if (!TnxDictionaryItem::IsEqual(other)) return false;
  const auto& reference = static_cast<const TnxReferenceDescriptor&>(other);
  return target_.IsEqual(reference.target_) &&
         EqualIgnoringAsciiCase(TargetIndex, reference.TargetIndex) &&
         sources_.IsEqual(reference.sources_) && actions_.IsEqual(reference.actions_);
}

// An index without a table is turned away before its table is used. Names decide, whatever their
// case: an index "byid" of Classes matches the target index "ByID".
bool TnxReferenceDescriptor::References(const TnxDictionaryItem& item) const {
  const auto* index = dynamic_cast<const TnxIndexDescriptor*>(&item);
  return index != nullptr && index->Table() != nullptr &&
         EqualIgnoringAsciiCase(index->Name(), TargetIndex) && target_.References(*index->Table());
}

// Reference part:
//   item part
//   Int      1
//   target part
//   Str      the target's index
//   list     of Str class and source part
//   list     of Str class and action part
void TnxReferenceDescriptor::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  TnxDictionaryItem::SaveToWriter(writer, client_version);
  writer.WriteInteger(1);
  // The target's class isn't written here. The reference needs it in its constructor, so
  // TnxRefIntegrityDescriptor puts it in front of this part.
  target_.SaveToWriter(writer, client_version);
  writer.WriteString(TargetIndex);
  SaveParts(writer, sources_, client_version);
  SaveParts(writer, actions_, client_version);
}

void TnxReferenceDescriptor::LoadFromReader(TnxReader& reader) {
  TnxDictionaryItem::LoadFromReader(reader);
  ReadPartVersion(reader);
  target_.LoadFromReader(reader);
  TargetIndex = reader.ReadString();
  // Loading replaces what the reference had; without Clear here and below, the parts read would be
  // added to the old ones.
  sources_.Clear();
  LoadList(reader, [&]() -> TnxDictionaryItem& {
    ReadClassName(reader, "SourceDescriptor", {TnxFieldSourceDescriptor::kClassName});
    return AddSource();
  });
  actions_.Clear();
  LoadList(reader, [&]() -> TnxDictionaryItem& {
    // An action can't change its class later, so the class is read before the action is made.
    return AddAction(ReadOneOf<Action::Class>(reader, kActions, "ActionDescriptor"));
  });
}

constinit const TnxBaseCustomDescriptor::Class TnxRefIntegrityDescriptor::kClass = {
    "TnxRefIntegrityDescriptor",
    [](TnxDictionaryItem& parent,
       std::string_view name) -> std::unique_ptr<TnxBaseCustomDescriptor> {
      return std::make_unique<TnxRefIntegrityDescriptor>(parent, name);
    }};

TnxReferenceDescriptor& TnxRefIntegrityDescriptor::AddReference(const Target::Class& target) {
  CheckReadOnly();
  return references_.Add(std::make_unique<TnxReferenceDescriptor>(*this, target));
}

void TnxRefIntegrityDescriptor::RemoveReference(int32_t number) {
  CheckReadOnly();
  if (references_.Has(number)) references_.Remove(number);
}

void TnxRefIntegrityDescriptor::CheckValid(bool for_build) {
  TnxBaseCustomDescriptor::CheckValid(for_build);
  for (const auto& reference : references_) reference->CheckValid(for_build);
}

bool TnxRefIntegrityDescriptor::IsEqual(const TnxDictionaryItem& other) const {
  return TnxBaseCustomDescriptor::IsEqual(other) &&
         references_.IsEqual(static_cast<const TnxRefIntegrityDescriptor&>(other).references_);
}

// Referential integrity part: item part, Int 1, list of Str class, Str class of the target and
// reference part.
void TnxRefIntegrityDescriptor::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  TnxBaseCustomDescriptor::SaveToWriter(writer, client_version);
  writer.WriteInteger(1);
  writer.WriteListBegin();
  for (const auto& reference : references_) {
    writer.WriteString(reference->ClassName());
    // LoadFromReader needs both names before it can make the reference: the first must be the one
    // class of references, the second picks the kind of target.
    writer.WriteString(reference->TargetCursor().ClassName());
    reference->SaveToWriter(writer, client_version);
  }
  writer.WriteListEnd();
}

void TnxRefIntegrityDescriptor::LoadFromReader(TnxReader& reader) {
  TnxBaseCustomDescriptor::LoadFromReader(reader);
  ReadPartVersion(reader);
  // The references held so far go away here, so a pointer or reference to one of them must not be
  // kept across a load.
  references_.Clear();
  LoadList(reader, [&]() -> TnxDictionaryItem& {
    ReadClassName(reader, "ReferenceDescriptor", {TnxReferenceDescriptor::kClassName});
    return AddReference(ReadOneOf<Target::Class>(reader, kTargets, "TargetCursorDescriptor"));
  });
}

const TnxRefIntegrityDescriptor* nxFindRefIntegrityDescriptor(const TnxBaseTableDescriptor& table) {
  const TnxCustomDescsDescriptor& customs = table.CustomDescsDescriptor();
  const int32_t number = customs.GetCustomDescriptorFromName(TnxRefIntegrityDescriptor::kName);
  if (number < 0) return nullptr;
  // Also null if the descriptor of that name has another class.
  return dynamic_cast<const TnxRefIntegrityDescriptor*>(&customs.CustomDescriptor(number));
}

TnxRefIntegrityDescriptor* nxFindRefIntegrityDescriptor(TnxBaseTableDescriptor& table) {
  // as_const picks the overload above; without it this function would call itself without end. The
  // const_cast is allowed, as the table came in without const.
  return const_cast<TnxRefIntegrityDescriptor*>(nxFindRefIntegrityDescriptor(std::as_const(table)));
}

TnxRefIntegrityDescriptor& nxEnsureRefIntegrityDescriptor(TnxBaseTableDescriptor& table) {
  if (TnxRefIntegrityDescriptor* found = nxFindRefIntegrityDescriptor(table)) return *found;
  // The static cast relies on AddCustom making the object through kClass.
  return static_cast<TnxRefIntegrityDescriptor&>(table.CustomDescsDescriptor().AddCustom(
      TnxRefIntegrityDescriptor::kName, TnxRefIntegrityDescriptor::kClass));
}

}  // namespace nx
