#pragma once

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/error.h"
#include "engine/base/fast_cast.h"
#include "engine/base/function_ref.h"
#include "engine/base/stream/value_stream.h"

namespace nx {

class TnxBaseTableDescriptor;
class TnxDataDictionary;
class TnxFieldDescriptor;
class TnxFieldsDescriptor;
class TnxFilesDescriptor;

enum class TnxIteratorResult { irContinue, irStop };

// A part of a data dictionary, which describes one table completely: a field, a file, an index, the
// choice of an engine.
//
// Items form a tree. An item is owned by the one that made it, its parent, and describes itself,
// not what was made from it. One thread builds a dictionary; once it is read-only, any number of
// threads share it and every change is refused with kDictionaryReadOnly. Settings without a rule of
// their own are public fields, which nothing guards: who shares a dictionary shares it as const.
class TnxDictionaryItem {
 public:
  TnxDictionaryItem(const TnxDictionaryItem&) = delete;
  TnxDictionaryItem& operator=(const TnxDictionaryItem&) = delete;
  virtual ~TnxDictionaryItem();

  // The name by which streams call the item's class, and after which its engine is named.
  [[nodiscard]] virtual std::string_view ClassName() const = 0;

  // Unique in the dictionary and the same for the life of the table, since the blocks of a file
  // name their owner by it. Later items have higher IDs. 0 outside a dictionary.
  [[nodiscard]] int32_t ID() const { return id_; }
  // The item's place in the list that holds it.
  [[nodiscard]] int32_t Number() const { return number_; }

  // Lines of any content that are stored with the item.
  [[nodiscard]] const std::vector<std::string>& CustomStrings() const { return custom_strings_; }
  void SetCustomStrings(std::vector<std::string> lines);

  // Names the constraint that the item stands for; empty when it is none. Throws kNameNotUnique for
  // the name of any constraint of the table, in whatever case, the item's own one among them.
  [[nodiscard]] const std::string& ConstraintName() const { return constraint_name_; }
  void SetConstraintName(std::string_view name);

  // The dictionary and the innermost table that contain this item, or the item itself if it is one,
  // and the fields and files that belong to them. Null when there is none.
  [[nodiscard]] const TnxDataDictionary* Dictionary() const;
  [[nodiscard]] const TnxBaseTableDescriptor* Table() const;
  [[nodiscard]] const TnxFieldsDescriptor* Fields() const;
  [[nodiscard]] const TnxFilesDescriptor* Files() const;
  [[nodiscard]] TnxDataDictionary* Dictionary();
  [[nodiscard]] TnxBaseTableDescriptor* Table();
  [[nodiscard]] TnxFieldsDescriptor* Fields();
  [[nodiscard]] TnxFilesDescriptor* Files();
  // The field that a default value or a validation belongs to. Throws kObjectNotFound outside one.
  [[nodiscard]] const TnxFieldDescriptor& OwningField() const;

  // The nearest item of a class above this one, or null.
  template <typename T>
  [[nodiscard]] const T* FindParentOfType() const {
    for (const TnxDictionaryItem* item = parent_; item != nullptr; item = item->parent_) {
      if (const auto* found = FastCast<const T>(item)) return found;
    }
    return nullptr;
  }

  // Refuses a change of a read-only dictionary.
  void CheckReadOnly() const;

  // Throws for the first fault that makes the table impossible. Adds missing parts that have a
  // default. `for_build` is set before a table is built: then the description also takes the newest
  // version and the present rules for sorting text.
  virtual void CheckValid(bool /*for_build*/) {}

  // True if both items describe the same. IDs, custom strings and constraint names don't count.
  [[nodiscard]] virtual bool IsEqual(const TnxDictionaryItem& other) const;

  // True if the table must be built anew, because rules that it was built under have changed, such
  // as the order of text.
  [[nodiscard]] bool RequiresPack() const;

  // Takes everything but the identity from an item of the same class. Other classes are refused.
  virtual void Assign(const TnxDictionaryItem& source);

  // The item's part of the dictionary stream, in the form that a peer of the given version reads.
  // Throws kIncompatibleVersion when that form can't say it.
  virtual void SaveToWriter(TnxWriter& writer, int32_t client_version) const;
  // Throws kIncompatibleStream, kUnsupportedDescriptor or EnxReadError and leaves the item half
  // read.
  virtual void LoadFromReader(TnxReader& reader);

  // True if this item needs the other one, as a key field needs its field.
  [[nodiscard]] virtual bool References(const TnxDictionaryItem& /*item*/) const { return false; }
  // Calls the iterator for every child that references the item, with `recursive` for every
  // descendant, until it stops the walk.
  TnxIteratorResult IterateReferencing(FunctionRef<TnxIteratorResult(TnxDictionaryItem&)> iterator,
                                       const TnxDictionaryItem& item, bool recursive);

 protected:
  // What all items of a dictionary share.
  struct Shared {
    int32_t version = 3;
    uint32_t current_id = 0;      // the last one given out
    int32_t highest_read_id = 0;  // in the stream that was read last
    bool read_only = false;
  };

  explicit TnxDictionaryItem(TnxDictionaryItem* parent);
  explicit TnxDictionaryItem(std::shared_ptr<Shared> dictionary);  // makes the root

  // Descriptions of this class and the other say the same things, so that one may be assigned to or
  // equal the other.
  [[nodiscard]] virtual bool IsCompatibleClass(const TnxDictionaryItem& other) const;
  [[nodiscard]] virtual bool ItemRequiresPack() const { return false; }

  // AddPart makes an optional part, in place of an existing one. RemovePart takes it away.
  template <typename Part>
  Part& AddPart(std::unique_ptr<Part>& part) {
    CheckReadOnly();
    part = std::make_unique<Part>(*this);
    return *part;
  }
  template <typename Part>
  void RemovePart(std::unique_ptr<Part>& part) {
    CheckReadOnly();
    part.reset();
  }

  // Stores what is asked often and can't change while the dictionary is read-only.
  virtual void ActivateCache();
  virtual void DeactivateCache();

  std::shared_ptr<Shared> dictionary_;  // null outside a dictionary
  int32_t id_ = 0;
  int32_t number_ = 0;

 private:
  template <typename Item>
  friend class ItemList;

  TnxDictionaryItem* parent_;
  std::vector<TnxDictionaryItem*> children_;  // in the order of their making
  std::vector<std::string> custom_strings_;
  std::string constraint_name_;
};

// Removes an element from a list. Searches from the end, since the youngest elements usually go
// first.
template <typename Element>
void EraseLast(std::vector<Element*>& list, const Element* element) {
  const auto found = std::find(list.rbegin(), list.rend(), element);
  if (found != list.rend()) list.erase(std::next(found).base());
}

// Optional parts are the same when both are missing or both say the same.
template <typename Item>
[[nodiscard]] bool SameParts(const Item* a, const Item* b) {
  return a != nullptr && b != nullptr ? a->IsEqual(*b) : a == b;
}

}  // namespace nx
