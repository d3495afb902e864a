#pragma once

#include <memory>

#include "engine/sql/condition/predicate.h"

namespace nx {

// tested IS [NOT] NULL, TRUE, FALSE or UNKNOWN. Is never unknown itself.
class TnxSqlCPIs final : public TnxSqlCP {
 public:
  enum class Kind { kNull, kTrue, kFalse, kUnknown, kLast = kUnknown };

  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlCPIs"; }
  NodeMembers Members() override { return {kind, tested, negated}; }
  void Print(SqlText& sql) const override;
  [[nodiscard]] std::string GetDefaultColumnName(bool /*with_table*/) const override {
    return "IS";
  }

  // Nothing for IS NOT TRUE and IS NOT FALSE, which are also true for NULL.
  std::optional<KeyCondition> GetKeyRelation(TnxSqlContext& context, const TnxSqlTableProxy& table,
                                             bool follow_functions) override;

  Kind kind = Kind::kNull;
  Child<TnxSqlSimpleExpression> tested{this};
  bool negated = false;

 private:
  void Prepare(TnxSqlContext& context) override;
  TnxSqlTriState Decide(TnxSqlContext& context) override;
  RowSet SelectRows(TnxSqlContext& context, const RowBatch& batch, RowSet rows, bool wanted,
                    RowList& room) override;

  std::unique_ptr<TnxSqlSimpleExpression> key_;
};

}  // namespace nx
