#pragma once

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/error.h"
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

  // Numbers the items of a dictionary in the order of their making, and stays with an item for the
  // life of the table: it names the owner of blocks. 0 outside a dictionary.
  [[nodiscard]] int32_t ID() const { return id_; }
  // The item's place in the list that holds it.
  [[nodiscard]] int32_t Number() const { return number_; }

  // Free lines that travel with the item.
  [[nodiscard]] const std::vector<std::string>& CustomStrings() const { return custom_strings_; }
  void SetCustomStrings(std::vector<std::string> lines);

  // Names the constraint that the item stands for; empty when it is none. Throws kNameNotUnique for
  // the name of any constraint of the table, in whatever case, the item's own one among them.
  [[nodiscard]] const std::string& ConstraintName() const { return constraint_name_; }
  void SetConstraintName(std::string_view name);

  // The nearest of its kind, be it the item itself or above it, and what that one holds. Null when
  // there is none.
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
      if (const auto* found = dynamic_cast<const T*>(item)) return found;
    }
    return nullptr;
  }

  // Refuses a change of a read-only dictionary.
  void CheckReadOnly() const;

  // Throws at the first thing that makes the table impossible. Before a table is built
  // (`for_build`) the description is brought up to date; missing parts that have a default are
  // added always.
  virtual void CheckValid(bool /*for_build*/) {}

  // Describes the same: identities, custom strings and constraint names don't count.
  [[nodiscard]] virtual bool IsEqual(const TnxDictionaryItem& other) const;

  // The table was built under rules that have changed since, and must be built anew.
  [[nodiscard]] bool RequiresPack() const;

  // Takes everything but the identity from an item of the same class. Other classes are refused.
  virtual void Assign(const TnxDictionaryItem& source);

  // The item's part of the dictionary stream, in the form that a peer of the given version reads.
  // Throws kIncompatibleVersion when that form can't say it.
  virtual void SaveToWriter(TnxWriter& writer, int32_t client_version) const;
  // Throws kIncompatibleStream, kUnsupportedDescriptor or EnxReadError and leaves the item half
  // read.
  virtual void LoadFromReader(TnxReader& reader);

  // The item names the other one as something that it can't do without.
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
  explicit TnxDictionaryItem(std::shared_ptr<Shared> dictionary);  // its root

  // Descriptions of this class and the other say the same things, so that one may be assigned to or
  // equal the other.
  [[nodiscard]] virtual bool IsCompatibleClass(const TnxDictionaryItem& other) const;
  [[nodiscard]] virtual bool ItemRequiresPack() const { return false; }

  // Makes a part that the item may lack, in place of an existing one, and takes it away.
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

// Takes an element out of a list in which the youngest ones go first.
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
