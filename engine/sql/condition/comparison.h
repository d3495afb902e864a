#pragma once

#include <memory>

#include "engine/sql/condition/comparer.h"

namespace nx {

// What follows the operator in "x > ALL (query)" or "x = ANY (query)".
class Quantifier : public TnxSqlNode {
 public:
  // Throws unless the query's values may be compared with the tested expression.
  virtual void Prepare(TnxSqlContext& context, TnxSqlSimpleExpression& tested) = 0;
  // The value isn't NULL.
  virtual TnxSqlTriState Evaluate(TnxSqlContext& context, SqlOperator operation,
                                  const Variant& value) = 0;
  virtual bool IsCorrelated(TnxSqlContext& context) = 0;
  // The only value that decides whether the comparison is true, as the greatest one does for
  // "x > ALL (query)". Nothing if there is no such value.
  virtual std::optional<Variant> FindDecidingValue(TnxSqlContext& context,
                                                   SqlOperator operation) = 0;
  // The query if the comparison says the same as IN, so that an index can be searched for its
  // values; else null.
  virtual TnxSqlNode* GetKeySource(TnxSqlContext& context, SqlOperator operation) = 0;
  // Needs Prepare.
  [[nodiscard]] virtual const Comparer& GetComparer() const = 0;
};

// A comparison of two expressions, or of one with ALL or ANY (query). Or a bare value: a lone
// expression, of any type, where a predicate may stand.
class TnxSqlCPSimple final : public TnxSqlCP {
 public:
  using Operand = std::unique_ptr<TnxSqlSimpleExpression>;
  static std::unique_ptr<TnxSqlCPSimple> Of(Operand left, SqlOperator operation, Operand right);

  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlCPSimple"; }
  NodeMembers Members() override { return {left, operation, right, quantifier}; }
  void Stream(RoutineStream& stream) override;
  void Print(SqlText& sql) const override;

  [[nodiscard]] bool IsPlainValue() const { return operation == SqlOperator::kNone; }
  [[nodiscard]] TnxSqlExprNode* OnlyOperand() const override {
    return IsPlainValue() ? &*left : nullptr;
  }
  int32_t GetSize(TnxSqlContext& context) override;
  void CheckResultType(TnxSqlContext& context, TnxFieldType expected) override;
  [[nodiscard]] std::string GetDefaultColumnName(bool with_table) const override;
  bool IsCorrelated(TnxSqlContext& context) override {
    return quantifier && quantifier->IsCorrelated(context);
  }
  std::optional<KeyCondition> GetKeyRelation(TnxSqlContext& context, const TnxSqlTableProxy& table,
                                             bool follow_functions) override;
  // Needs BindTypes.
  [[nodiscard]] const Comparer& GetComparer() const {
    return quantifier ? quantifier->GetComparer() : comparer_;
  }

  Child<TnxSqlSimpleExpression> left{this};
  SqlOperator operation = SqlOperator::kNone;
  // A comparison has one of these two, a bare value none.
  OptionalChild<TnxSqlSimpleExpression> right{this};
  OptionalChild<Quantifier> quantifier{this};

 private:
  void Prepare(TnxSqlContext& context) override;
  TnxSqlTriState Decide(TnxSqlContext& context) override;
  RowSet SelectRows(TnxSqlContext& context, const RowBatch& batch, RowSet rows, bool wanted,
                    RowList& room) override;
  // SelectRows for ALL and ANY.
  RowSet SelectByQuery(TnxSqlContext& context, const RowBatch& batch, RowSet rows, RowList& room);
  // SelectRows for a bare value.
  RowSet SelectByTruth(TnxSqlContext& context, const RowBatch& batch, RowSet rows, bool wanted,
                       RowList& room);
  TnxFieldType DetermineType(TnxSqlContext& context) override;

  Comparer comparer_;
};

// tested [NOT] BETWEEN low AND high
class TnxSqlCPBetween final : public TnxSqlCP {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlCPBetween"; }
  NodeMembers Members() override { return {negated, tested, low, high}; }
  void Print(SqlText& sql) const override;
  [[nodiscard]] std::string GetDefaultColumnName(bool /*with_table*/) const override {
    return "BETWEEN";
  }

  bool negated = false;
  Child<TnxSqlSimpleExpression> tested{this};
  Child<TnxSqlSimpleExpression> low{this};
  Child<TnxSqlSimpleExpression> high{this};

 private:
  void Prepare(TnxSqlContext& context) override;
  TnxSqlTriState Decide(TnxSqlContext& context) override;
  RowSet SelectRows(TnxSqlContext& context, const RowBatch& batch, RowSet rows, bool wanted,
                    RowList& room) override;

  Comparer with_low_;
  Comparer with_high_;
};

}  // namespace nx
