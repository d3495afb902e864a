#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "engine/base/function_ref.h"
#include "engine/sql/expression/field_ref.h"
#include "engine/sql/expression/simple_expression.h"
#include "engine/sql/expression/values.h"
#include "engine/sql/value/value_order.h"

namespace nx {

constexpr TnxSqlTriState Truth(bool value) {
  return value ? TnxSqlTriState::kTrue : TnxSqlTriState::kFalse;
}

// "<=" for "<="; the operator for swapped operands, or kNone; the one that says the opposite.
std::string_view OperatorText(SqlOperator operation);
SqlOperator Mirrored(SqlOperator operation);
SqlOperator Negated(SqlOperator operation);

// "column operation argument": what a predicate says of one column, so that an index can find the
// rows for which it may hold.
struct KeyCondition {
  TnxSqlFieldProxy* column;
  SqlOperator operation;
  // A TnxSqlSimpleExpression; for kIn a TnxSqlSimpleExpressionList or a query. It belongs to the
  // predicate.
  TnxSqlNode* argument;
  bool same_case = true;      // false inside UPPER or LOWER, and with IGNORE CASE
  bool matches_null = false;  // IS [NOT] NULL
  // It says all that the predicate says; else rows that fit it must still be tested.
  bool complete = true;
};

// The test in a factor of a condition. Its value is true, false or NULL.
class TnxSqlCP : public TnxSqlExprNode {
 public:
  TnxSqlTriState Test(TnxSqlContext& context) final {
    BindTypes(context);
    return Decide(context);
  }
  RowSet Select(TnxSqlContext& context, const RowBatch& batch, RowSet rows, RowList& room) final {
    return SelectAs(context, batch, rows, true, room);
  }
  // Likewise those of the rows for which it is `wanted`, and not unknown.
  RowSet SelectAs(TnxSqlContext& context, const RowBatch& batch, RowSet rows, bool wanted,
                  RowList& room);
  // Throws when the operands don't go together.
  void BindTypes(TnxSqlContext& context) {
    if (prepared_) return;
    Prepare(context);
    prepared_ = true;
  }

  // Nothing unless one side is a column of the table.
  virtual std::optional<KeyCondition> GetKeyRelation(TnxSqlContext& /*context*/,
                                                     const TnxSqlTableProxy& /*table*/,
                                                     bool /*follow_functions*/) {
    return std::nullopt;
  }
  // Costs so much that no rewriting may copy it.
  virtual bool IsExpensive(TnxSqlContext& /*context*/) { return false; }
  // Can be answered from one record alone, as a filter must.
  virtual bool IsValidCondition(TnxSqlContext& /*context*/) { return true; }

  int32_t GetSize(TnxSqlContext& /*context*/) override { return 1; }
  [[nodiscard]] std::string GetDefaultColumnName(bool /*with_table*/) const override {
    return "COND";
  }
  void ClearBinding() override;

 protected:
  // Once for each binding, before the next two.
  virtual void Prepare(TnxSqlContext& /*context*/) {}
  virtual TnxSqlTriState Decide(TnxSqlContext& context) = 0;
  // For a predicate that changes from row to row. Stands on each row and decides.
  virtual RowSet SelectRows(TnxSqlContext& context, const RowBatch& batch, RowSet rows, bool wanted,
                            RowList& room);

  TnxFieldType DetermineType(TnxSqlContext& /*context*/) override {
    return TnxFieldType::nxtBoolean;
  }
  Variant ComputeValue(TnxSqlContext& context) override;
  bool SimplifyStep(TnxSqlContext& context) override;

 private:
  bool prepared_ = false;
};

// Throws unless values of the two types may be compared; `what` ends the message.
void CheckComparable(TnxSqlContext& context, TnxFieldType left, TnxFieldType right,
                     FunctionRef<std::string()> what);

// A column whose records come with a batch.
struct BatchColumn {
  // False when the expression is anything else.
  BatchColumn(TnxSqlContext& context, TnxSqlExprNode& expression, const RowBatch& batch);
  explicit operator bool() const { return records != nullptr; }

  // Whether one of the rows isn't NULL.
  [[nodiscard]] bool HasValue(RowSet rows) const;

  const FieldSlot* slot = nullptr;
  const std::byte* const* records = nullptr;
};

// The column of the table that the expression is, maybe inside UPPER or LOWER.
TnxSqlFieldRef::ColumnUse ColumnOf(TnxSqlContext& context, TnxSqlSimpleExpression& expression,
                                   const TnxSqlTableProxy& table, bool follow_functions);
// The name that is the whole expression, as it was written; null for anything else, and for a call.
TnxSqlFieldRef* PlainName(TnxSqlSimpleExpression& expression);

}  // namespace nx
