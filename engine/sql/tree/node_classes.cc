#include "engine/sql/tree/node_classes.h"

#include <fmt/format.h>

#include <algorithm>
#include <unordered_map>

#include "engine/base/text.h"
#include "engine/sql/tree/column_names.h"
#include "engine/sql/tree/node_list.h"

namespace nx {
namespace {

// Each copy of a node looks for its class. So only the ends of the names are hashed, which differ
// most, and a class that gives its own constant is found without comparing the letters.
struct HashOfEnd {
  size_t operator()(std::string_view name) const {
    size_t hash = name.size();
    for (const char c : name.substr(name.size() - std::min<size_t>(name.size(), 4)))
      hash = hash * 31 + static_cast<unsigned char>(AsciiUpper(c));
    return hash;
  }
};
struct SameName {
  bool operator()(std::string_view a, std::string_view b) const {
    return (a.data() == b.data() && a.size() == b.size()) || EqualIgnoringAsciiCase(a, b);
  }
};

// The keys point to constants of the classes.
auto& Classes() {
  static std::unordered_map<std::string_view, MakeSqlNode, HashOfEnd, SameName> classes;
  return classes;
}

}  // namespace

void RegisterSqlNodeClass(MakeSqlNode make) {
  if (!Classes().emplace(make()->ClassName(), make).second)
    throw EnxInternalSQLException("Class already registered");
}

std::unique_ptr<TnxSqlNode> CreateSqlNodeByClassName(std::string_view name) {
  const auto found = Classes().find(name);
  if (found == Classes().end()) {
    throw EnxInternalSQLException(
        fmt::format("Type {} is not registered with the PSM streaming system", name));
  }
  return found->second();
}

void RegisterTreeNodes() {
  RegisterSqlNodeClasses<TnxSqlColumn, TnxSqlInsertItem, TnxSqlNodeList>();
}

}  // namespace nx
