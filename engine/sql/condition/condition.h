#pragma once

#include <memory>
#include <optional>
#include <span>

#include "engine/sql/condition/predicate.h"

namespace nx {

class TnxSqlCPContains;
class TnxSqlCPSimple;

// A condition is terms joined by OR, a term is factors joined by AND, and a factor is a predicate,
// maybe behind NOT. One term of one factor without NOT has the value of its predicate, which may be
// of any type: the columns of a SELECT and whatever stands in brackets are conditions, too.
//
// The result of a test is true, false or unknown. AND returns the first answer that isn't true; OR
// without a true term returns the answer of its last term. Used as a value, a condition with AND,
// OR or NOT is false where it is unknown. So it is behind NOT, too: NOT (a AND b) is true where
// a AND b is unknown.

// The base class of conditions, terms and factors.
class ConditionNode : public TnxSqlExprNode {
 public:
  int32_t GetSize(TnxSqlContext& context) override;
  [[nodiscard]] std::string GetDefaultColumnName(bool with_table) const override;

 protected:
  Variant ComputeValue(TnxSqlContext& context) override;
};

class TnxSqlCondFactor final : public ConditionNode {
 public:
  static std::unique_ptr<TnxSqlCondFactor> Of(std::unique_ptr<TnxSqlCP> predicate);

  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlCondFactor"; }
  NodeMembers Members() override {
    return {negated, predicate, NotStored(implied), OnlyCopied(scope)};
  }
  void Stream(RoutineStream& stream) override;
  void Print(SqlText& sql) const override { sql << (negated ? " NOT" : "") << predicate; }
  [[nodiscard]] bool Equals(const TnxSqlNode& other) const override;
  TnxSqlFieldProxy* ResolveColumn(TnxSqlContext& context, ColumnQuestion& question) override {
    return scope != nullptr ? scope->ResolveColumn(context, question)
                            : ConditionNode::ResolveColumn(context, question);
  }
  [[nodiscard]] TnxSqlDatabaseProxy* HomeOfView() const override {
    return scope != nullptr ? scope->HomeOfView() : ConditionNode::HomeOfView();
  }

  [[nodiscard]] TnxSqlExprNode* OnlyOperand() const override {
    return negated ? nullptr : &*predicate;
  }
  [[nodiscard]] std::string GetDefaultColumnName(bool with_table) const override {
    return predicate->GetDefaultColumnName(with_table);
  }
  TnxSqlTriState Test(TnxSqlContext& context) override;
  RowSet Select(TnxSqlContext& context, const RowBatch& batch, RowSet rows, RowList& room) override;

  // The predicate, if it is a comparison of two expressions with no NOT before it; else null.
  [[nodiscard]] TnxSqlCPSimple* Comparison() const;
  // What the predicate says of one column of the table, with the NOT taken into it. Nothing when
  // the argument depends on the same table.
  std::optional<KeyCondition> GetKeyRelation(TnxSqlContext& context, const TnxSqlTableProxy& table,
                                             bool follow_functions);

  bool negated = false;
  Child<TnxSqlCP> predicate{this};
  bool implied = false;  // added by the planner: it follows from the term's other factors
  // The query to which the names belong, if the condition was moved to another query; else null.
  TnxSqlNode* scope = nullptr;

 private:
  TnxFieldType DetermineType(TnxSqlContext& context) override;
  bool SimplifyStep(TnxSqlContext& context) override;
};

class TnxSqlCondTerm final : public ConditionNode {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlCondTerm"; }
  NodeMembers Members() override { return {factors}; }
  void Print(SqlText& sql) const override { sql.List(factors, " AND"); }

  [[nodiscard]] TnxSqlExprNode* OnlyOperand() const override {
    return factors.Count() == 1 ? &factors[0] : nullptr;
  }
  void CheckResultType(TnxSqlContext& context, TnxFieldType expected) override;
  TnxSqlTriState Test(TnxSqlContext& context) override;
  RowSet Select(TnxSqlContext& context, const RowBatch& batch, RowSet rows, RowList& room) override;

  SomeChildren<TnxSqlCondFactor> factors{this};

 private:
  TnxFieldType DetermineType(TnxSqlContext& context) override;
  bool SimplifyStep(TnxSqlContext& context) override;
};

// Simplify gives a condition the form that the planner can use: no brackets, each term a list of
// plain factors, and the comparisons added that follow from equal columns. It stops at more than 30
// terms. A factor that may fail stays behind the factors that were written before it.
class TnxSqlCondExp final : public ConditionNode {
 public:
  static std::unique_ptr<TnxSqlCondExp> Of(std::unique_ptr<TnxSqlCP> predicate);

  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlCondExp"; }
  NodeMembers Members() override { return {terms, NotStored(NotCompared(copies))}; }
  void Print(SqlText& sql) const override { sql.List(terms, " OR"); }

  [[nodiscard]] TnxSqlExprNode* OnlyOperand() const override {
    return terms.Count() == 1 ? &terms[0] : nullptr;
  }
  TnxSqlTriState Test(TnxSqlContext& context) override;
  RowSet Select(TnxSqlContext& context, const RowBatch& batch, RowSet rows, RowList& room) override;

  // Binds the types of its own predicates, but not of those in brackets.
  void BindTypes(TnxSqlContext& context);
  bool AllTermsValid(TnxSqlContext& context);
  bool HasExpensiveFactor(TnxSqlContext& context);
  // The CONTAINS of the condition; null when it has none. Throws when the condition has anything
  // else beside it.
  TnxSqlCPContains* GetContainsPredicate();
  // Adds the other condition with AND, as one that is tested earlier: it may keep away rows for
  // which this one would fail. Its factors keep their scope; those without one get `other_scope`,
  // which may be null.
  void RestrictBy(const TnxSqlCondExp& other, TnxSqlNode* other_scope);

  SomeChildren<TnxSqlCondTerm> terms{this};
  // How many copies of this condition exist since conditions around it were multiplied out. They
  // share the limit of terms.
  int32_t copies = 1;

 private:
  bool AnyPredicate(FunctionRef<bool(TnxSqlCP&)> question);
  TnxFieldType DetermineType(TnxSqlContext& context) override;
  bool SimplifyStep(TnxSqlContext& context) override;
};

}  // namespace nx
