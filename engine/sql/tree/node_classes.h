#pragma once

#include <cstddef>
#include <memory>
#include <span>
#include <string_view>
#include <typeinfo>
#include <vector>

#include "engine/sql/tree/node.h"

namespace nx {

using MakeSqlNode = std::unique_ptr<TnxSqlNode> (*)();

// What all nodes of one class have in common. The first node that is asked lists the members, which
// are at the same places in all others.
struct SqlNodeClass {
  // Any thread may call.
  static const SqlNodeClass& Of(TnxSqlNode& node);
  explicit SqlNodeClass(TnxSqlNode& node);

  struct Member {
    [[nodiscard]] void* In(TnxSqlNode& node) const {
      return reinterpret_cast<std::byte*>(&node) + offset;
    }
    [[nodiscard]] const void* In(const TnxSqlNode& node) const {
      return In(const_cast<TnxSqlNode&>(node));
    }

    std::ptrdiff_t offset;
    MemberUse use;
  };
  // A member that is a child or a list of children.
  struct ChildMember {
    [[nodiscard]] std::span<const ChildPlace> PlacesIn(const TnxSqlNode& node) const {
      const void* member = reinterpret_cast<const std::byte*>(&node) + offset;
      if (is_list) return static_cast<const ChildList*>(member)->Places();
      return {static_cast<const ChildPlace*>(member), 1};
    }

    std::ptrdiff_t offset;
    bool is_list;
  };

  const std::type_info* type;
  std::vector<Member> members;
  std::vector<ChildMember> child_members;
  MakeSqlNode make = nullptr;  // null if the class isn't registered
};

// Nodes are made by the names of their classes when they are loaded. Each folder has a function
// that registers all its classes, and RegisterSqlClasses calls these, once, before any SQL runs.
// Only nodes of registered classes can be copied.

// Throws for a name that is registered already.
void RegisterSqlNodeClass(MakeSqlNode make);

template <typename... Nodes>
void RegisterSqlNodeClasses() {
  (RegisterSqlNodeClass([]() -> std::unique_ptr<TnxSqlNode> { return std::make_unique<Nodes>(); }),
   ...);
}

// Returns an empty node. Throws EnxInternalSQLException when no class has the name.
std::unique_ptr<TnxSqlNode> CreateSqlNodeByClassName(std::string_view name);

// The classes of this folder.
void RegisterTreeNodes();

}  // namespace nx
