#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <utility>

#include "engine/sql/expression/expr_node.h"
#include "engine/sql/tree/node_list.h"

namespace nx {

// An expression is a sum of terms, a term a product of factors, and a factor one operand, which may
// have a minus before it. Terms and factors have the position of the operator before them.
//
// A NULL ends a sum or a product: what stands behind it isn't evaluated.

class TnxSqlFac : public TnxSqlExprNode {
 public:
  enum class Operator { kMultiply, kDivide, kLast = kDivide };

  Operator operation = Operator::kMultiply;  // joins it to the factor before it
  bool negated = false;

 protected:
  // What the minus, if there is one, makes of the operand's type, value and text.
  [[nodiscard]] TnxFieldType WithSign(TnxFieldType type) const;
  [[nodiscard]] Variant WithSign(Variant value) const;
  void WithSign(Values& values, RowSet rows) const;
  void PrintSign(SqlText& sql) const { sql << (negated ? " - " : ""); }
};

class TnxSqlTerm final : public TnxSqlExprNode {
 public:
  enum class Operator { kPlus, kMinus, kConcatenate, kLast = kConcatenate };

  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlTerm"; }
  NodeMembers Members() override { return {operation, factors}; }
  void Print(SqlText& sql) const override;

  [[nodiscard]] TnxSqlExprNode* OnlyOperand() const override {
    return factors.Count() == 1 ? &factors[0] : nullptr;
  }
  int32_t GetSize(TnxSqlContext& context) override;
  int32_t GetDecimals(TnxSqlContext& context) override;
  void CheckResultType(TnxSqlContext& context, TnxFieldType expected) override;

  Operator operation = Operator::kPlus;  // joins it to the term before it
  SomeChildren<TnxSqlFac> factors{this};

 private:
  TnxFieldType DetermineType(TnxSqlContext& context) override;
  Variant ComputeValue(TnxSqlContext& context) override;
  void ComputeValues(TnxSqlContext& context, const RowBatch& batch, RowSet rows,
                     Values& values) override;
  // Drops the brackets around a single factor.
  bool SimplifyStep(TnxSqlContext& context) override;
};

class TnxSqlSimpleExpression final : public TnxSqlExprNode {
 public:
  // An expression that is this factor and nothing else.
  static std::unique_ptr<TnxSqlSimpleExpression> Of(std::unique_ptr<TnxSqlFac> factor);

  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlSimpleExpression"; }
  NodeMembers Members() override { return {terms}; }
  void Print(SqlText& sql) const override;

  [[nodiscard]] TnxSqlExprNode* OnlyOperand() const override {
    return terms.Count() == 1 ? &terms[0] : nullptr;
  }
  int32_t GetSize(TnxSqlContext& context) override;
  int32_t GetDecimals(TnxSqlContext& context) override;
  const TnxLocaleDescriptor* GetLocale(TnxSqlContext& context) override;
  // Checks the type of every factor, unless the expression is a number of days between two dates.
  void CheckResultType(TnxSqlContext& context, TnxFieldType expected) override;
  [[nodiscard]] bool IsAggregate(bool strict) const override;

  // True for a parameter, also with a minus before it.
  bool IsParameter();
  bool IsNullLiteral();
  bool HasBlobTerm(TnxSqlContext& context);

  SomeChildren<TnxSqlTerm> terms{this};

 private:
  TnxFieldType DetermineType(TnxSqlContext& context) override;
  // The type of what stands before the term, together with it.
  TnxFieldType TypeWith(TnxSqlContext& context, TnxFieldType so_far, TnxSqlTerm& term);
  Variant ComputeValue(TnxSqlContext& context) override;
  void ComputeValues(TnxSqlContext& context, const RowBatch& batch, RowSet rows,
                     Values& values) override;
};

// True for text of a fixed length, which is padded with blanks. Comparisons ignore these blanks.
bool IsPadded(TnxSqlContext& context, TnxSqlExprNode& expression);
// A literal or a parameter, which stands for a value of whatever it is compared with.
bool IsGivenValue(TnxSqlExprNode& expression);

// Which of two texts lose the blanks at their end when they are compared: one that is padded, and a
// given value beside such a one.
struct Trims {
  bool left = false;
  bool right = false;
};
Trims TrimsOf(TnxSqlContext& context, TnxSqlExprNode& left, TnxSqlExprNode& right);

class TnxSqlSimpleExpressionList final : public NodeList<TnxSqlSimpleExpression> {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlSimpleExpressionList"; }
};

}  // namespace nx
