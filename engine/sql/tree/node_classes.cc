#include "engine/sql/tree/node_classes.h"

#include <fmt/format.h>

#include <array>
#include <atomic>
#include <deque>
#include <map>
#include <mutex>

#include "engine/base/text.h"
#include "engine/sql/tree/column_names.h"
#include "engine/sql/tree/node_list.h"

namespace nx {
namespace {

// The classes that have been met. Each parsed node looks for its class, so that takes no lock.
class KnownClasses {
 public:
  SqlNodeClass& Of(TnxSqlNode& node) {
    const std::type_info& type = typeid(node);
    if (SqlNodeClass* found = Place(type).load(std::memory_order_acquire)) return *found;
    const std::lock_guard guard(adding_);
    std::atomic<SqlNodeClass*>& place = Place(type);
    if (place == nullptr) place.store(&classes_.emplace_back(node), std::memory_order_release);
    return *place;
  }

 private:
  // A hash table with many more places than there are classes.
  std::atomic<SqlNodeClass*>& Place(const std::type_info& type) {
    size_t i = reinterpret_cast<uintptr_t>(&type) / sizeof(void*);
    for (;; ++i) {
      std::atomic<SqlNodeClass*>& place = places_[i % places_.size()];
      const SqlNodeClass* its_class = place.load(std::memory_order_acquire);
      if (its_class == nullptr || its_class->type == &type) return place;
    }
  }

  std::array<std::atomic<SqlNodeClass*>, 1024> places_{};
  std::mutex adding_;
  std::deque<SqlNodeClass> classes_;  // guarded by `adding_`; each stays where it is
};

KnownClasses& Classes() {
  static KnownClasses classes;
  return classes;
}

auto& Makers() {
  static std::map<std::string_view, MakeSqlNode, LessIgnoringAsciiCase> makers;
  return makers;
}

}  // namespace

SqlNodeClass::SqlNodeClass(TnxSqlNode& node) : type(&typeid(node)) {
  for (const NodeMember& member : node.Members()) {
    const auto* address = static_cast<const std::byte*>(member.address);
    const std::ptrdiff_t offset = address - reinterpret_cast<const std::byte*>(&node);
    members.push_back({offset, member.use});
    if (member.use.children != MemberUse::Children::kNone)
      child_members.push_back({offset, member.use.children == MemberUse::Children::kList});
  }
}

const SqlNodeClass& SqlNodeClass::Of(TnxSqlNode& node) { return Classes().Of(node); }

void RegisterSqlNodeClass(MakeSqlNode make) {
  const std::unique_ptr<TnxSqlNode> node = make();
  if (!Makers().emplace(node->ClassName(), make).second)
    throw EnxInternalSQLException("Class already registered");
  Classes().Of(*node).make = make;
}

std::unique_ptr<TnxSqlNode> CreateSqlNodeByClassName(std::string_view name) {
  const auto found = Makers().find(name);
  if (found == Makers().end()) {
    throw EnxInternalSQLException(
        fmt::format("Type {} is not registered with the PSM streaming system", name));
  }
  return found->second();
}

void RegisterTreeNodes() {
  RegisterSqlNodeClasses<TnxSqlColumn, TnxSqlInsertItem, TnxSqlNodeList>();
}

}  // namespace nx
