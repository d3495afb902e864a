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

// OperatorText gives the operator as it is written. Mirrored gives the one for swapped operands, or
// kNone. Negated gives the one that is true where this one is false.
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
  // Whether it says all that the predicate says. If not, the rows that fit must still be tested.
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
  // Returns the rows for which the test gives `wanted`; never those for which it is unknown.
  RowSet SelectAs(TnxSqlContext& context, const RowBatch& batch, RowSet rows, bool wanted,
                  RowList& room);
  // Throws when the operands don't go together.
  void BindTypes(TnxSqlContext& context) {
    if (prepared_) return;
    Prepare(context);
    prepared_ = true;
  }

  // What the predicate says of one column of the table. Nothing unless one side is such a column.
  virtual std::optional<KeyCondition> GetKeyRelation(TnxSqlContext& /*context*/,
                                                     const TnxSqlTableProxy& /*table*/,
                                                     bool /*follow_functions*/) {
    return std::nullopt;
  }
  // Whether it costs so much that simplifying must not copy it.
  virtual bool IsExpensive(TnxSqlContext& /*context*/) { return false; }
  // Whether one record alone is enough to answer it, as a filter needs it.
  virtual bool IsValidCondition(TnxSqlContext& /*context*/) { return true; }

  int32_t GetSize(TnxSqlContext& /*context*/) override { return 1; }
  [[nodiscard]] std::string GetDefaultColumnName(bool /*with_table*/) const override {
    return "COND";
  }
  void ClearBinding() override;

 protected:
  // Called once for each binding, before Decide and SelectRows.
  virtual void Prepare(TnxSqlContext& /*context*/) {}
  virtual TnxSqlTriState Decide(TnxSqlContext& context) = 0;
  // SelectAs for a predicate whose answer changes from row to row. Moves the tables to each row and
  // calls Decide.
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

// A column whose records are in a batch.
struct BatchColumn {
  // Becomes false when the expression is no such column.
  BatchColumn(TnxSqlContext& context, TnxSqlExprNode& expression, const RowBatch& batch);
  explicit operator bool() const { return records != nullptr; }

  // Whether the column has a value in one of the rows.
  [[nodiscard]] bool HasValue(RowSet rows) const;

  const FieldSlot* slot = nullptr;
  const std::byte* const* records = nullptr;
};

// The column of the table, if the expression is one, maybe inside UPPER or LOWER.
TnxSqlFieldRef::ColumnUse ColumnOf(TnxSqlContext& context, TnxSqlSimpleExpression& expression,
                                   const TnxSqlTableProxy& table, bool follow_functions);
// The name, if the expression is nothing but a name as it was written; null for anything else, also
// for a call.
TnxSqlFieldRef* PlainName(TnxSqlSimpleExpression& expression);

}  // namespace nx
