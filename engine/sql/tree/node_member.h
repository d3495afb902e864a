#pragma once

#include <cstdint>
#include <type_traits>
#include <vector>

#include "engine/sql/tree/child.h"
#include "engine/sql/tree/routine_stream.h"
#include "engine/sql/tree/written_text.h"

namespace nx {

// What can be done with a member of a node, whatever its type.
struct MemberUse {
  void (*stream)(RoutineStream& stream, void* member) = nullptr;  // null if the member isn't stored
  void (*copy)(void* to, const void* from) = nullptr;
  bool (*equal)(const void* a, const void* b) = nullptr;  // null if the member isn't compared
  enum class Children : uint8_t { kNone, kOne, kList } children = Children::kNone;
};

template <typename T>
constexpr MemberUse UseOf() {
  MemberUse use{
      [](RoutineStream& stream, void* member) { stream(*static_cast<T*>(member)); },
      [](void* to, const void* from) { *static_cast<T*>(to) = *static_cast<const T*>(from); },
      [](const void* a, const void* b) {
        return *static_cast<const T*>(a) == *static_cast<const T*>(b);
      }};
  if (std::is_base_of_v<ChildPlace, T>) use.children = MemberUse::Children::kOne;
  if (std::is_base_of_v<ChildList, T>) use.children = MemberUse::Children::kList;
  return use;
}

// A member that holds something that was written: a flag, a number, a name, a child.
//
// The type says how the member is stored, copied and compared. Where a class does otherwise it puts
// NotStored, NotCompared, Exact, OnlyCopied or Wide around the member.
struct NodeMember {
  template <typename T>
  requires(!std::is_same_v<std::remove_const_t<T>, NodeMember>)
      NodeMember(T& member)  // NOLINT: converts on purpose
      : address(&member), use(UseOf<T>()) {}
  NodeMember(void* member, const MemberUse& its_use) : address(member), use(its_use) {}

  void* address;
  MemberUse use;
};

using NodeMembers = std::vector<NodeMember>;

inline NodeMember NotStored(NodeMember member) {
  member.use.stream = nullptr;
  return member;
}
inline NodeMember NotCompared(NodeMember member) {
  member.use.equal = nullptr;
  return member;
}
// For a WrittenText that isn't a name, so that letter case counts.
inline NodeMember Exact(NodeMember member) {
  member.use.equal = [](const void* a, const void* b) {
    return static_cast<const WrittenText*>(a)->Text() == static_cast<const WrittenText*>(b)->Text();
  };
  return member;
}
// For a member that holds what simplifying has found out. A copy needs it too.
template <typename T>
NodeMember OnlyCopied(T& member) {
  const auto copy = [](void* to, const void* from) {
    *static_cast<T*>(to) = *static_cast<const T*>(from);
  };
  return {&member, {.copy = copy}};
}
// Stored in UTF-16.
inline NodeMember Wide(WrittenText& text) {
  NodeMember member(text);
  member.use.stream = [](RoutineStream& stream, void* wide) {
    stream.Wide(*static_cast<WrittenText*>(wide));
  };
  return member;
}

}  // namespace nx
