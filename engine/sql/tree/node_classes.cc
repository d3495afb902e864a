#include "engine/sql/tree/node_classes.h"

#include <fmt/format.h>

#include <unordered_map>

#include "engine/base/text.h"
#include "engine/sql/tree/column_names.h"
#include "engine/sql/tree/node_list.h"

namespace nx {
namespace {

struct HashIgnoringAsciiCase {
  size_t operator()(std::string_view name) const {
    size_t hash = 0;
    for (const char c : name) hash = hash * 31 + static_cast<unsigned char>(AsciiUpper(c));
    return hash;
  }
};

// The keys point to constants of the classes. Each copy of a node looks for its class here.
auto& Classes() {
  static std::unordered_map<std::string_view, MakeSqlNode, HashIgnoringAsciiCase,
                            decltype(&EqualIgnoringAsciiCase)>
      classes(0, {}, EqualIgnoringAsciiCase);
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
