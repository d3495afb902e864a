#pragma once

#include <array>
#include <cstddef>
#include <initializer_list>
#include <type_traits>
#include <vector>

#include "engine/base/function_ref.h"
#include "engine/sql/tree/child.h"
#include "engine/sql/tree/routine_stream.h"
#include "engine/sql/tree/written_text.h"

namespace nx {

class TnxSqlNode;

// Points to a member of a node, whatever its type, if the member holds something that was written:
// a flag, a number, a name, a child.
//
// The type says how the member is stored, copied and compared. Where a class does otherwise it puts
// NotStored, NotCompared, OnlyCopied or Wide around the member.
class NodeMember {
 public:
  NodeMember() = default;  // only an empty place in a list
  template <typename T>
  requires(!std::is_same_v<std::remove_const_t<T>, NodeMember>)
      NodeMember(T& member)  // NOLINT: converts on purpose
      : member_(&member), type_(&kType<T>) {}

  void Stream(RoutineStream& stream) const {
    if (stored_) type_->stream(stream, member_);
  }
  void CopyFrom(const NodeMember& other) const { type_->copy(member_, other.member_); }
  [[nodiscard]] bool Equals(const NodeMember& other) const {
    return !compared_ || type_->equal(member_, other.member_);
  }
  // Asks each child that the member holds, until one answers true.
  bool AnyChild(FunctionRef<bool(TnxSqlNode&)> question) const {
    return type_->any_child != nullptr && type_->any_child(member_, question);
  }

 private:
  friend NodeMember NotStored(NodeMember member);
  friend NodeMember NotCompared(NodeMember member);
  friend NodeMember Wide(WrittenText& text);
  template <typename T>
  friend NodeMember OnlyCopied(T& member);

  struct Type {
    void (*stream)(RoutineStream& stream, void* member);
    void (*copy)(void* to, const void* from);
    bool (*equal)(const void* a, const void* b);
    // Null where the member never has a child.
    bool (*any_child)(const void* member, FunctionRef<bool(TnxSqlNode&)> question);
  };

  template <typename T>
  static const T& As(const void* member) {
    return *static_cast<const T*>(member);
  }
  template <typename T>
  static constexpr auto AskChildrenOf() -> decltype(Type::any_child) {
    if constexpr (requires(const T& member, FunctionRef<bool(TnxSqlNode&)> question) {
                    member.AnyChild(question);
                  }) {
      return [](const void* member, FunctionRef<bool(TnxSqlNode&)> question) {
        return As<T>(member).AnyChild(question);
      };
    }
    return nullptr;
  }
  template <typename T>
  static constexpr Type kType = {
      [](RoutineStream& stream, void* member) { stream(*static_cast<T*>(member)); },
      [](void* to, const void* from) { *static_cast<T*>(to) = As<T>(from); },
      [](const void* a, const void* b) { return As<T>(a) == As<T>(b); },
      AskChildrenOf<T>(),
  };
  template <typename T>
  static constexpr Type kOnlyCopied = {
      [](RoutineStream&, void*) {},
      [](void* to, const void* from) { *static_cast<T*>(to) = As<T>(from); },
      [](const void*, const void*) { return true; },
      nullptr,
  };
  static const Type kWideText;

  NodeMember(void* member, const Type& type) : member_(member), type_(&type) {}

  void* member_ = nullptr;
  const Type* type_ = nullptr;
  bool stored_ = true;
  bool compared_ = true;
};

// What a node lists. Most nodes have few members, and their list takes no memory from the heap.
class NodeMembers {
 public:
  NodeMembers(std::initializer_list<NodeMember> members) : count_(members.size()) {
    if (count_ > few_.size()) {
      many_ = members;
      return;
    }
    for (size_t i = 0; const NodeMember& member : members) few_[i++] = member;
  }

  [[nodiscard]] size_t size() const { return count_; }
  [[nodiscard]] const NodeMember* begin() const {
    return many_.empty() ? few_.data() : many_.data();
  }
  [[nodiscard]] const NodeMember* end() const { return begin() + count_; }
  const NodeMember& operator[](size_t number) const { return begin()[number]; }

 private:
  size_t count_;
  std::array<NodeMember, 5> few_;
  std::vector<NodeMember> many_;
};

inline NodeMember NotStored(NodeMember member) {
  member.stored_ = false;
  return member;
}
inline NodeMember NotCompared(NodeMember member) {
  member.compared_ = false;
  return member;
}
// For a member that holds what simplifying has found out. A copy needs it too.
template <typename T>
NodeMember OnlyCopied(T& member) {
  return {&member, NodeMember::kOnlyCopied<T>};
}
// Stored in UTF-16.
NodeMember Wide(WrittenText& text);

}  // namespace nx
