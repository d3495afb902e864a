#pragma once

#include "engine/sql/tree/node.h"

namespace nx {

// A list that is a node of its own, and is stored as such.
template <typename Item>
class NodeList : public TnxSqlNode {
 public:
  NodeMembers Members() override { return {items}; }
  void Print(SqlText& sql) const override { sql.List(items, ", "); }

  Children<Item> items{this};
};

class TnxSqlNodeList final : public NodeList<TnxSqlNode> {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlNodeList"; }
};

}  // namespace nx
