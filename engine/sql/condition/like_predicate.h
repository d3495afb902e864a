#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "engine/sql/condition/like_pattern.h"
#include "engine/sql/condition/predicate.h"

namespace nx {

// tested [NOT] LIKE pattern [ESCAPE escape] [IGNORE CASE]
//
// A padded text is matched without the blanks at both its ends. A NULL pattern is the empty one.
class TnxSqlCPLike final : public TnxSqlCP {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlCPLike"; }
  NodeMembers Members() override { return {escape, ignore_case, negated, pattern, tested}; }
  void Print(SqlText& sql) const override;
  [[nodiscard]] std::string GetDefaultColumnName(bool /*with_table*/) const override {
    return "LIKE";
  }

  // The key is the text before the first "%", or the whole pattern without one. Nothing for a
  // pattern that has a "_" or isn't constant.
  std::optional<KeyCondition> GetKeyRelation(TnxSqlContext& context, const TnxSqlTableProxy& table,
                                             bool follow_functions) override;
  // False only for a literal pattern that begins with fixed text and has a "%" behind that.
  bool IsExpensive(TnxSqlContext& context) override;

  OptionalChild<TnxSqlSimpleExpression> escape{this};
  bool ignore_case = false;
  bool negated = false;
  Child<TnxSqlSimpleExpression> pattern{this};
  Child<TnxSqlSimpleExpression> tested{this};

 private:
  void Prepare(TnxSqlContext& context) override;
  TnxSqlTriState Decide(TnxSqlContext& context) override;
  RowSet SelectRows(TnxSqlContext& context, const RowBatch& batch, RowSet rows, bool wanted,
                    RowList& room) override;
  // UPPER(x) LIKE p is x LIKE p IGNORE CASE.
  bool SimplifyStep(TnxSqlContext& context) override;

  TnxSqlLikePattern& Compiled(TnxSqlContext& context);

  bool trim_ = false;
  Steadiness steadiness_ = Steadiness::kRow;  // how long the compiled pattern stays valid
  std::optional<TnxSqlLikePattern> compiled_;
  uint64_t compiled_run_ = 0;
  std::unique_ptr<TnxSqlSimpleExpression> key_;
};

}  // namespace nx
