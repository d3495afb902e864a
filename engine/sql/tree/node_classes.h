#pragma once

#include <memory>
#include <string_view>

#include "engine/sql/tree/node.h"

namespace nx {

// Nodes are made by the names of their classes, when they are loaded and when they are copied. Each
// folder has a function that registers all its classes, and RegisterSqlClasses calls these, once,
// before any SQL runs.

using MakeSqlNode = std::unique_ptr<TnxSqlNode> (*)();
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
