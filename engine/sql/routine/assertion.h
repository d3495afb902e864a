#pragma once

#include "engine/sql/tree/root_node.h"

namespace nx {

// ASSERT TABLE a = TABLE b [IGNORE ORDER]: throws at the first difference of columns or rows.
class TnxSqlAssertion final : public TnxSqlRootNode {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlAssertion"; }
  NodeMembers Members() override { return {first, second, ignore_order}; }
  void Print(SqlText& sql) const override {
    sql << "ASSERT TABLE " << first << " = " << second << (ignore_order ? " IGNORE ORDER" : "");
  }
  bool ReferencesTable(std::string_view table) override {
    return first.Is(table) || second.Is(table);
  }
  void Execute(TnxSqlContext& context, StatementResult& result) override;

  WrittenText first;
  WrittenText second;
  bool ignore_order = false;
};

}  // namespace nx
