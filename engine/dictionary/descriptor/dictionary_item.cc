/*
 * Carries what all parts of a dictionary have in common: their place in the tree, their number,
 * custom strings, a constraint name, and the basis for comparing, copying and streaming. Items
 * hook themselves into their parent when made and unhook when destroyed, and they find their
 * table, field or dictionary by walking up. The state shared by one tree holds the number counter
 * and the read-only mark. Copying is saving followed by loading, so whatever a derived class
 * streams is also what gets copied.
 */
#include "engine/dictionary/descriptor/dictionary_item.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "engine/base/fast_cast.h"
#include "engine/base/thread/thread_context.h"
#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/dictionary/descriptor/item_list.h"
#include "engine/dictionary/descriptor/item_stream.h"

namespace nx {
namespace {

// The item or the nearest one of class T above it, or null.
template <typename T>
const T* Nearest(const TnxDictionaryItem* item, TnxDictionaryItem* TnxDictionaryItem::*parent) {
  // The item itself is tried first, so a table asked for its table gives itself, and a field in a
  // nested table gets that one and not the root.
  for (; item != nullptr; item = item->*parent)
    if (const auto* found = FastCast<const T>(item)) return found;
  return nullptr;
}

}  // namespace

TnxDictionaryItem::TnxDictionaryItem(TnxDictionaryItem* parent) : parent_(parent) {
  if (parent_ == nullptr) return;
  dictionary_ = parent_->dictionary_;
  // Counts up before use: with current_id at 10 the new item gets 11. Under a parent that belongs
  // to no dictionary no number is taken.
  if (dictionary_ != nullptr) id_ = static_cast<int32_t>(++dictionary_->current_id);
  parent_->children_.push_back(this);
}

// For the top of a tree: it brings the shared state that items below take over from their parents,
// and draws no number itself.
TnxDictionaryItem::TnxDictionaryItem(std::shared_ptr<Shared> dictionary)
    : dictionary_(std::move(dictionary)), parent_(nullptr) {}

TnxDictionaryItem::~TnxDictionaryItem() {
  if (parent_ == nullptr) return;
  if (!constraint_name_.empty()) {
    if (TnxBaseTableDescriptor* table = parent_->Table()) table->RemoveConstraint(*this);
  }
  // The parent holds plain pointers, so one left behind would be followed by the next walk over
  // the children.
  EraseLast(parent_->children_, this);
}

const TnxDataDictionary* TnxDictionaryItem::Dictionary() const {
  return Nearest<TnxDataDictionary>(this, &TnxDictionaryItem::parent_);
}
const TnxBaseTableDescriptor* TnxDictionaryItem::Table() const {
  return Nearest<TnxBaseTableDescriptor>(this, &TnxDictionaryItem::parent_);
}
const TnxFieldsDescriptor* TnxDictionaryItem::Fields() const {
  const TnxBaseTableDescriptor* table = Table();
  return table == nullptr ? nullptr : &table->FieldsDescriptor();
}
const TnxFilesDescriptor* TnxDictionaryItem::Files() const {
  const TnxDataDictionary* dictionary = Dictionary();
  return dictionary == nullptr ? nullptr : &dictionary->FilesDescriptor();
}

TnxDataDictionary* TnxDictionaryItem::Dictionary() {
  // Casting is sound because the walk started from an item that isn't const here.
  return const_cast<TnxDataDictionary*>(std::as_const(*this).Dictionary());
}
TnxBaseTableDescriptor* TnxDictionaryItem::Table() {
  return const_cast<TnxBaseTableDescriptor*>(std::as_const(*this).Table());
}
TnxFieldsDescriptor* TnxDictionaryItem::Fields() {
  return const_cast<TnxFieldsDescriptor*>(std::as_const(*this).Fields());
}
TnxFilesDescriptor* TnxDictionaryItem::Files() {
  return const_cast<TnxFilesDescriptor*>(std::as_const(*this).Files());
}

const TnxFieldDescriptor& TnxDictionaryItem::OwningField() const {
  if (const auto* field = FindParentOfType<TnxFieldDescriptor>()) return *field;
  throw EnxBaseException(ErrorCode::kObjectNotFound,
                         "No related Descriptor of type TnxFieldDescriptor could be found");
}

void TnxDictionaryItem::CheckReadOnly() const {
  // The mark lies in the shared state, so setting it once locks the whole tree. An item without a
  // dictionary is never locked.
  if (dictionary_ != nullptr && dictionary_->read_only)
    throw EnxBaseException(ErrorCode::kDictionaryReadOnly);
}

void TnxDictionaryItem::SetCustomStrings(std::vector<std::string> lines) {
  CheckReadOnly();
  custom_strings_ = std::move(lines);
}

void TnxDictionaryItem::SetConstraintName(std::string_view name) {
  CheckReadOnly();
  CheckIdentifier(name, ErrorCode::kInvalidName, EmptyNames::kAllow);
  if (name == constraint_name_) return;
  // Copied before the table is touched, so the text no longer depends on what the caller's view
  // points to.
  std::string new_name(name);
  if (TnxBaseTableDescriptor* table = Table()) {
    // Adding comes before removing: if the table refuses the new name by throwing, the item keeps
    // its old name and its old entry. An empty name is not entered, it only removes the old one.
    if (!name.empty()) table->AddConstraint(*this, name);
    table->RemoveConstraint(*this);
  }
  constraint_name_ = std::move(new_name);
}

bool TnxDictionaryItem::IsCompatibleClass(const TnxDictionaryItem& other) const {
  return ClassName() == other.ClassName();
}

bool TnxDictionaryItem::IsEqual(const TnxDictionaryItem& other) const {
  // Asked both ways, because a derived class may accept another that doesn't accept it in return.
  return IsCompatibleClass(other) || other.IsCompatibleClass(*this);
}

bool TnxDictionaryItem::RequiresPack() const {
  return ItemRequiresPack() || std::ranges::any_of(children_, [](const TnxDictionaryItem* child) {
           return child->RequiresPack();
         });
}

void TnxDictionaryItem::Assign(const TnxDictionaryItem& source) {
  CheckReadOnly();
  if (!IsCompatibleClass(source)) {
    throw EnxBaseException(
        fmt::format("Cannot assign a {} to a {}", source.ClassName(), ClassName()));
  }
  TnxMemoryStream stream;
  {
    TnxWriter writer(stream);
    // Written in the current version, so that no part is left out or refused for the sake of an
    // older peer.
    source.SaveToWriter(writer, nxEngineVersion);
    // The writer buffers, so the stream is complete only after this.
    writer.FlushBuffer();
  }
  stream.Seek(0, TnxStream::Origin::kStart);
  TnxReader reader(stream);
  // While this scope lives, loading leaves the numbers alone; without it the copy would take over
  // the number of its source.
  const CopyingScope copying;
  LoadFromReader(reader);
}

// Item part:
//   Int      3, or 1 for peers that know no identities
//   list     of Str, the custom strings
//   Int      identity         from 2 on
//   Str      constraint name  from 3 on
void TnxDictionaryItem::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  const bool with_id = client_version >= kPeerWithItemIds;
  // Version 2, with a number but no constraint name, is never written here, but the loading side
  // still takes it.
  writer.WriteInteger(with_id ? 3 : 1);
  writer.WriteStrings(custom_strings_);
  if (!with_id) return;
  writer.WriteInteger(id_);
  writer.WriteString(constraint_name_);
}

void TnxDictionaryItem::LoadFromReader(TnxReader& reader) {
  const int32_t version = ReadPartVersion(reader, 3);
  custom_strings_ = reader.ReadStrings();
  if (version >= 2) {
    const int32_t id = ReadItemID(reader);
    if (!CopyingScope::Active()) id_ = id;
    if (!CopyingScope::Active() && dictionary_ != nullptr) {
      dictionary_->highest_read_id = std::max(dictionary_->highest_read_id, id);
      // The oldest dictionaries don't say how far their numbers went.
      dictionary_->current_id = std::max(dictionary_->current_id, static_cast<uint32_t>(id));
    }
  }
  // Goes through the setter so that the name is also checked and entered in the table.
  if (version >= 3) SetConstraintName(reader.ReadString());
}

TnxIteratorResult TnxDictionaryItem::IterateReferencing(
    FunctionRef<TnxIteratorResult(TnxDictionaryItem&)> iterator, const TnxDictionaryItem& item,
    bool recursive) {
  TnxIteratorResult result = TnxIteratorResult::irContinue;
  for (TnxDictionaryItem* child : children_) {
    // A child is reported before the items below it, and the starting item itself is not asked.
    // The callback must not add or remove items in the lists being walked, as that would
    // invalidate the loop.
    if (child->References(item)) result = iterator(*child);
    if (result == TnxIteratorResult::irContinue && recursive)
      result = child->IterateReferencing(iterator, item, /*recursive=*/true);
    // A stop found at any depth comes back as the result of the inner call, so it ends the loops
    // of all levels above too.
    if (result == TnxIteratorResult::irStop) break;
  }
  return result;
}

void TnxDictionaryItem::ActivateCache() {
  // Only hands the call down; an override that doesn't call this cuts off everything below it.
  for (TnxDictionaryItem* child : children_) child->ActivateCache();
}

void TnxDictionaryItem::DeactivateCache() {
  for (TnxDictionaryItem* child : children_) child->DeactivateCache();
}

}  // namespace nx
