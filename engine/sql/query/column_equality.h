#pragma once

#include <memory>

#include "engine/sql/condition/comparison.h"
#include "engine/sql/condition/condition.h"

namespace nx {

// The factor "tested = column" that stands for "tested IN (SELECT column ...)". Its columns belong
// to two queries, so no name could tell both.
class ColumnEquality final : public TnxSqlNode {
 public:
  // Null if "=" might compare the columns in another way than the comparer of the IN.
  static std::unique_ptr<ColumnEquality> Of(TnxSqlContext& context, TnxSqlFieldProxy& tested,
                                            TnxSqlFieldProxy& column, const Comparer& comparer);
  ColumnEquality(TnxSqlFieldProxy& tested, TnxSqlFieldProxy& column);

  [[nodiscard]] std::string_view ClassName() const override { return "ColumnEquality"; }
  NodeMembers Members() override { return {factor}; }
  void Print(SqlText& sql) const override { sql << factor; }
  TnxSqlFieldProxy* ResolveColumn(TnxSqlContext& context, ColumnQuestion& question) override;

  Child<TnxSqlCondFactor> factor{this};

 private:
  TnxSqlFieldProxy& tested_;
  TnxSqlFieldProxy& column_;
};

}  // namespace nx
