#pragma once

#include <algorithm>
#include <cstddef>
#include <memory>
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

template <typename T>
class Children {
 public:
  explicit Children(TnxSqlNode* owner) : owner_(owner) {}
  Children& operator=(const Children& other) {
    if (this == &other) return *this;
    Clear();
    for (const auto& child : other) AddPlace() = child;
    return *this;
  }

  T& Add(std::unique_ptr<T> node) { return *(AddPlace() = std::move(node)); }
  // Adds an empty node.
  T& Add() { return Add(std::make_unique<T>()); }
  // The new place must be filled at once.
  Child<T>& AddPlace() { return places_.emplace_back(owner_); }
  T& Insert(size_t i, std::unique_ptr<T> node) {
    return *(*places_.emplace(places_.begin() + static_cast<ptrdiff_t>(i), owner_) =
                 std::move(node));
  }
  // Removes a child from the list and returns it.
  std::unique_ptr<T> Take(size_t i) {
    std::unique_ptr<T> node = places_[i].Take();
    places_.erase(places_.begin() + static_cast<ptrdiff_t>(i));
    return node;
  }
  // Asks about each child in turn. Returns true when any was removed.
  bool RemoveIf(FunctionRef<bool(T&)> unwanted) {
    std::vector<bool> goes;
    for (const Child<T>& place : places_) goes.push_back(unwanted(*place));
    const auto is_marked = [&](const Child<T>& place) { return goes[&place - places_.data()]; };
    return std::erase_if(places_, is_marked) != 0;
  }
  void Clear() { places_.clear(); }

  Child<T>& Place(size_t i) { return places_[i]; }
  [[nodiscard]] bool Empty() const { return places_.empty(); }
  [[nodiscard]] size_t Count() const { return places_.size(); }
  T& operator[](size_t i) const { return *places_[i]; }
  auto begin() const { return places_.begin(); }
  auto end() const { return places_.end(); }
  auto begin() { return places_.begin(); }
  auto end() { return places_.end(); }

  friend bool operator==(const Children& a, const Children& b) { return a.places_ == b.places_; }

  bool AnyChild(FunctionRef<bool(TnxSqlNode&)> question) const {
    return std::any_of(begin(), end(), [&](const auto& child) { return child.AnyChild(question); });
  }

 private:
  TnxSqlNode* owner_;
  std::vector<Child<T>> places_;
};

// A list of children that has at least one in a complete node.
template <typename T>
class SomeChildren : public Children<T> {
 public:
  using Children<T>::Children;
};

}  // namespace nx
