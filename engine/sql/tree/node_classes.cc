#include "engine/sql/tree/node_classes.h"

#include <fmt/format.h>

#include <map>

#include "engine/base/text.h"
#include "engine/sql/tree/column_names.h"
#include "engine/sql/tree/node_list.h"

namespace nx {
namespace {

// The keys point to constants of the classes.
auto& Classes() {
  static std::map<std::string_view, MakeSqlNode, LessIgnoringAsciiCase> classes;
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
