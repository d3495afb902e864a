#pragma once

#include <fmt/format.h>

#include <algorithm>
#include <cstdint>
#include <memory>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/base/error.h"
#include "engine/base/identifiers.h"
#include "engine/base/text.h"
#include "engine/dictionary/descriptor/dictionary_item.h"
#include "engine/dictionary/descriptor/item_stream.h"

namespace nx {

class ItemReference;

// The references to the elements of one list.
class ItemReferences {
 public:
  ItemReferences() = default;
  ItemReferences(const ItemReferences&) = delete;
  ItemReferences& operator=(const ItemReferences&) = delete;
  ~ItemReferences();

 protected:
  // Lets every reference to the element refuse its removal by throwing.
  void AskToRemove(int32_t number, std::string_view name) const;
  // The highest number below `count` whose element something refers to, or -1.
  [[nodiscard]] int32_t LastNeeded(int32_t count) const;
  // An element went from one place to another; -1 stands for outside the list.
  void TellMoved(int32_t from, int32_t to);
  void TellCleared();

 private:
  friend class ItemReference;
  std::vector<ItemReference*> references_;
};

// The number by which an item knows a field, a file or an index of its table.
//
// Follows the element when others are inserted, moved or removed, and keeps it from being removed.
// A negative number names nothing and stays.
class ItemReference {
 public:
  // Throws kObjectInUse and says who still needs the element.
  using Refuse = void (*)(int32_t number, std::string_view name);

  // Without a list, as in an item that stands alone, the number is just kept.
  ItemReference(ItemReferences* list, Refuse refuse, int32_t number = 0);
  ItemReference(const ItemReference&) = delete;
  ItemReference& operator=(const ItemReference&) = delete;
  ~ItemReference();

  [[nodiscard]] int32_t Get() const { return number_; }
  void Set(int32_t number) { number_ = number; }

 private:
  friend class ItemReferences;
  ItemReferences* list_;
  Refuse refuse_;
  int32_t number_;
};

// All names in a dictionary follow one rule; a leading "$" is the engine's own.
inline void CheckIdentifier(std::string_view name, ErrorCode error,
                            EmptyNames empty_names = EmptyNames::kRefuse) {
  if (nxCheckIdentifier(name, error, empty_names, SystemNames::kAllow) != ErrorCode::kSuccess)
    throw EnxBaseException(error);
}

// Refuses a place that isn't from `first` to `last`.
inline void CheckPlace(int32_t place, int32_t first, int32_t last) {
  if (place < first || place > last)
    throw EnxBaseException(ErrorCode::kInvalidDescriptorNumber,
                           fmt::format("Index out of bounds: {}", place));
}

// Items that belong together and are known by name, ignoring case, and by their place.
//
// Whoever references an element is asked before it is removed, and told after any change; a refusal
// leaves the list as it was. Callers have checked names and places.
template <typename Item>
class ItemList : public ItemReferences {
 public:
  ItemList() = default;
  ~ItemList() { RemoveAll(); }

  [[nodiscard]] int32_t Count() const { return static_cast<int32_t>(items_.size()); }
  [[nodiscard]] bool Has(int32_t place) const { return place >= 0 && place < Count(); }
  [[nodiscard]] Item& operator[](int32_t place) { return *items_[static_cast<size_t>(place)]; }
  [[nodiscard]] const Item& operator[](int32_t place) const {
    return *items_[static_cast<size_t>(place)];
  }

  // The first of that name; -1 when there is none.
  [[nodiscard]] int32_t Find(std::string_view name) const {
    const auto found = std::ranges::find_if(
        items_, [&](const auto& item) { return EqualIgnoringAsciiCase(item->Name(), name); });
    return found == items_.end() ? -1 : static_cast<int32_t>(found - items_.begin());
  }

  Item& Add(std::unique_ptr<Item> item) { return Insert(Count(), std::move(item)); }

  Item& Insert(int32_t place, std::unique_ptr<Item> item) {
    Item& added = **items_.insert(items_.begin() + place, std::move(item));
    Renumber(place);
    if (place + 1 < Count()) TellMoved(-1, place);  // at the end it moves no other one
    return added;
  }

  void Move(int32_t from, int32_t to) {
    const auto first = items_.begin();
    if (from < to) {
      std::rotate(first + from, first + from + 1, first + to + 1);
    } else {
      std::rotate(first + to, first + from, first + from + 1);
    }
    Renumber(std::min(from, to));
    TellMoved(from, to);
  }

  void Remove(int32_t place) {
    AskToRemove(place, NameOf((*this)[place]));
    const std::unique_ptr<Item> removed = std::move(items_[static_cast<size_t>(place)]);
    items_.erase(items_.begin() + place);
    Renumber(place);
    TellMoved(place, -1);
  }

  // Removes all items, or none if one of them is still needed.
  void Clear() {
    if (items_.empty()) return;
    const int32_t needed = LastNeeded(Count());
    if (needed >= 0) AskToRemove(needed, NameOf((*this)[needed]));
    RemoveAll();
    TellCleared();
  }

  // Checks each element in its turn, and that no two have the same name.
  void CheckValid(bool for_build, void (*raise_duplicate)(std::string_view name)) {
    std::vector<std::string_view> names;
    names.reserve(items_.size());
    for (const auto& item : items_) {
      item->CheckValid(for_build);
      names.push_back(item->Name());
    }
    std::ranges::sort(names, LessIgnoringAsciiCase());
    const auto twice = std::ranges::adjacent_find(names, EqualIgnoringAsciiCase);
    if (twice != names.end()) raise_duplicate(*twice);
  }

  [[nodiscard]] bool IsEqual(const ItemList& other) const {
    return std::ranges::equal(items_, other.items_,
                              [](const auto& a, const auto& b) { return a->IsEqual(*b); });
  }

  // Writes a list of named items, as item_stream.h draws it.
  void Save(TnxWriter& writer, int32_t client_version) const {
    writer.WriteInteger(Count());
    for (const auto& item : items_) {
      writer.WriteString(item->ClassName());
      writer.WriteString(item->Name());
      item->SaveToWriter(writer, client_version);
    }
  }

  // Reads a list that Save wrote, or one that has other values before each item's part. `make`
  // reads these values and makes the item.
  template <typename Make>
  void Load(TnxReader& reader, Make make) {
    Clear();
    const int32_t count = ReadCount(reader);
    while (Count() < count) Add(make()).LoadFromReader(reader);
  }

  [[nodiscard]] auto begin() const { return items_.begin(); }
  [[nodiscard]] auto end() const { return items_.end(); }

 private:
  static std::string_view NameOf(const Item& item) {
    if constexpr (requires { item.Name(); }) {
      return item.Name();
    } else {
      return {};  // the fields of a key, for example, have no names
    }
  }

  // Removes the last element first, since a parent searches its children from the end.
  void RemoveAll() {
    while (!items_.empty()) items_.pop_back();
  }

  void Renumber(int32_t from) {
    for (int32_t place = from; place < Count(); ++place) (*this)[place].number_ = place;
  }

  std::vector<std::unique_ptr<Item>> items_;
};

}  // namespace nx
