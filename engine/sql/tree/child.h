#pragma once

#include <algorithm>
#include <cstddef>
#include <memory>
#include <span>
#include <utility>
#include <vector>

#include "engine/base/function_ref.h"

namespace nx {

class TnxSqlNode;

// A node's place for a child. Whatever is put there gets the node as its parent, so that nobody
// else sets parents and no child has a wrong one. Copying a place copies the child.
class ChildPlace {
 public:
  explicit ChildPlace(TnxSqlNode* owner);
  ChildPlace(ChildPlace&& other) noexcept;
  ChildPlace& operator=(const ChildPlace& other);
  ChildPlace& operator=(ChildPlace&& other) noexcept;
  ~ChildPlace();

  void Put(std::unique_ptr<TnxSqlNode> node);
  [[nodiscard]] TnxSqlNode* Get() const { return node_.get(); }
  [[nodiscard]] TnxSqlNode* Owner() const { return owner_; }
  explicit operator bool() const { return node_ != nullptr; }

  // Equal if both are empty, or if their children are equal.
  friend bool operator==(const ChildPlace& a, const ChildPlace& b);

  // Asks the child, if there is one.
  bool AnyChild(FunctionRef<bool(TnxSqlNode&)> question) const { return node_ && question(*node_); }

 protected:
  std::unique_ptr<TnxSqlNode> TakeNode();

 private:
  TnxSqlNode* owner_;
  std::unique_ptr<TnxSqlNode> node_;
};

// A child that a complete node always has.
template <typename T>
class Child : public ChildPlace {
 public:
  using ChildPlace::ChildPlace;

  Child& operator=(std::unique_ptr<T> node) {
    Put(std::move(node));
    return *this;
  }
  // Leaves the place empty.
  std::unique_ptr<T> Take() { return std::unique_ptr<T>(static_cast<T*>(TakeNode().release())); }
  T& operator*() const { return static_cast<T&>(*Get()); }
  T* operator->() const { return static_cast<T*>(Get()); }
};

template <typename T>
class OptionalChild : public Child<T> {
 public:
  using Child<T>::Child;
  using Child<T>::operator=;
};

// The places of a list of children. A list of one child, as most are, takes no memory from the heap
// for itself.
class ChildList {
 public:
  explicit ChildList(TnxSqlNode* owner) : only_(owner) {}
  ChildList& operator=(const ChildList& other);

  void Clear();
  [[nodiscard]] bool Empty() const { return Count() == 0; }
  [[nodiscard]] size_t Count() const { return places_.empty() ? (only_ ? 1 : 0) : places_.size(); }
  [[nodiscard]] std::span<const ChildPlace> Places() const {
    return {places_.empty() ? &only_ : places_.data(), Count()};
  }

  friend bool operator==(const ChildList& a, const ChildList& b) {
    return std::ranges::equal(a.Places(), b.Places());
  }

  // Asks the children in turn until one answers true.
  bool AnyChild(FunctionRef<bool(TnxSqlNode&)> question) const {
    return std::ranges::any_of(Places(),
                               [&](const ChildPlace& place) { return place.AnyChild(question); });
  }

 protected:
  // The new place must be filled at once.
  ChildPlace& AddPlace(size_t i);
  void RemovePlace(size_t i);
  void RemoveMarked(const std::vector<bool>& marked);

 private:
  ChildPlace only_;                 // of a list that has one child and never had more
  std::vector<ChildPlace> places_;  // of any other list
};

template <typename T>
class Children : public ChildList {
 public:
  using ChildList::ChildList;

  T& Add(std::unique_ptr<T> node) { return *(AddPlace() = std::move(node)); }
  // Adds an empty node.
  T& Add() { return Add(std::make_unique<T>()); }
  // The new place must be filled at once.
  Child<T>& AddPlace() { return Typed(ChildList::AddPlace(Count())); }
  T& Insert(size_t i, std::unique_ptr<T> node) {
    return *(Typed(ChildList::AddPlace(i)) = std::move(node));
  }
  // Removes a child from the list and returns it.
  std::unique_ptr<T> Take(size_t i) {
    std::unique_ptr<T> node = Place(i).Take();
    RemovePlace(i);
    return node;
  }
  // Asks about each child in turn. Returns true when any was removed.
  bool RemoveIf(FunctionRef<bool(T&)> unwanted) {
    std::vector<bool> marked;
    for (const Child<T>& place : *this) marked.push_back(unwanted(*place));
    const bool any = std::ranges::find(marked, true) != marked.end();
    if (any) RemoveMarked(marked);
    return any;
  }

  Child<T>& Place(size_t i) { return begin()[i]; }
  T& operator[](size_t i) const { return *begin()[i]; }
  const Child<T>* begin() const { return &Typed(*Places().data()); }
  const Child<T>* end() const { return begin() + Count(); }
  Child<T>* begin() { return const_cast<Child<T>*>(std::as_const(*this).begin()); }
  Child<T>* end() { return begin() + Count(); }

 private:
  // A Child<T> is a place that knows the type of its node, and nothing more.
  static_assert(sizeof(Child<T>) == sizeof(ChildPlace));
  static const Child<T>& Typed(const ChildPlace& place) {
    return static_cast<const Child<T>&>(place);
  }
  static Child<T>& Typed(ChildPlace& place) { return static_cast<Child<T>&>(place); }
};

// A list of children that has at least one in a complete node.
template <typename T>
class SomeChildren : public Children<T> {
 public:
  using Children<T>::Children;
};

}  // namespace nx
