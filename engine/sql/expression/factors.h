#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <utility>

#include "engine/sql/expression/aggregate.h"
#include "engine/sql/expression/field_ref.h"
#include "engine/sql/expression/literals.h"
#include "engine/sql/expression/simple_expression.h"

namespace nx {

// CASE, CAST and the other functions with a syntax of their own.
class TnxSqlSimpleFunc : public TnxSqlExprNode {
 public:
  // Accepts the function's own type and all types of one kind with it.
  void CheckResultType(TnxSqlContext& context, TnxFieldType expected) override;
};

// The kinds of factors differ in what they hold. That with a subquery stands beside the queries.
template <typename Operand>
class FactorOf : public TnxSqlFac {
 public:
  NodeMembers Members() override { return {operation, negated, operand}; }
  void Print(SqlText& sql) const override {
    PrintSign(sql);
    sql << operand;
  }

  [[nodiscard]] TnxSqlExprNode* OnlyOperand() const override {
    return negated ? nullptr : &*operand;
  }
  int32_t GetSize(TnxSqlContext& context) override { return operand->GetSize(context); }
  int32_t GetDecimals(TnxSqlContext& context) override { return operand->GetDecimals(context); }
  void CheckResultType(TnxSqlContext& context, TnxFieldType expected) override {
    operand->CheckResultType(context, expected);
  }
  [[nodiscard]] std::string GetDefaultColumnName(bool with_table) const override {
    return operand->GetDefaultColumnName(with_table);
  }
  [[nodiscard]] bool IsAggregate(bool strict) const override {
    return operand->IsAggregate(strict);
  }

  Child<Operand> operand{this};

 private:
  TnxFieldType DetermineType(TnxSqlContext& context) override {
    return WithSign(operand->GetType(context));
  }
  Variant ComputeValue(TnxSqlContext& context) override {
    return WithSign(operand->GetValue(context));
  }
  void ComputeValues(TnxSqlContext& context, const RowBatch& batch, RowSet rows,
                     Values& values) override {
    operand->Evaluate(context, batch, rows, values);
    WithSign(values, rows);
  }
};

class TnxSqlFacLit final : public FactorOf<TnxSqlLiteral> {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlFacLit"; }
};

class TnxSqlFacColumn final : public FactorOf<TnxSqlFieldRef> {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlFacColumn"; }
};

class TnxSqlFacAgg final : public FactorOf<TnxSqlAggregate> {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlFacAgg"; }
};

class TnxSqlFacFunc final : public FactorOf<TnxSqlSimpleFunc> {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlFacFunc"; }
};

// Whatever stands in brackets, but for a query. The operand is a TnxSqlCondExp.
class TnxSqlFacCond final : public FactorOf<TnxSqlExprNode> {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlFacCond"; }
  void Print(SqlText& sql) const override {
    PrintSign(sql);
    sql << " (" << operand << ")";
  }
};

template <typename Factor, typename Operand>
std::unique_ptr<Factor> MakeFactor(std::unique_ptr<Operand> operand) {
  auto factor = std::make_unique<Factor>();
  factor->operand = std::move(operand);
  return factor;
}

// Expressions for code that rewrites a tree. The column's name is never taken for that of a
// function.
std::unique_ptr<TnxSqlSimpleExpression> LiteralExpression(std::unique_ptr<TnxSqlLiteral> literal);
std::unique_ptr<TnxSqlSimpleExpression> ColumnExpression(std::string_view table,
                                                         std::string_view column);

}  // namespace nx
