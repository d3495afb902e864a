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
// Test gives three truths. AND ends with the first answer that isn't true, OR without a true term
// with the last one's. As a value, whatever has AND, OR or NOT is false where it is unknown.

// What the three have in common.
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

  [[nodiscard]] TnxSqlExprNode* OnlyOperand() const override {
    return negated ? nullptr : &*predicate;
  }
  [[nodiscard]] std::string GetDefaultColumnName(bool with_table) const override {
    return predicate->GetDefaultColumnName(with_table);
  }
  TnxSqlTriState Test(TnxSqlContext& context) override;
  RowSet Select(TnxSqlContext& context, const RowBatch& batch, RowSet rows,
                RowList& room) override {
    return predicate->SelectAs(context, batch, rows, !negated, room);
  }

  // The predicate, if it is a comparison of two expressions with no NOT before it; else null.
  [[nodiscard]] TnxSqlCPSimple* Comparison() const;
  // As that of the predicate, with the NOT taken into it. Nothing when the argument depends on the
  // same table.
  std::optional<KeyCondition> GetKeyRelation(TnxSqlContext& context, const TnxSqlTableProxy& table,
                                             bool follow_functions);

  bool negated = false;
  Child<TnxSqlCP> predicate{this};
  bool implied = false;  // it wasn't written, but follows from the term's other factors
  // The query whose columns its names mean, where another one has taken it over; else null.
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

// Simplifying brings it into the form that the planner can use: without brackets, as terms of
// plain factors, with what follows from equal columns added. It stops at more than 30 terms, and
// what may fail stays behind what was written before it.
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

  // Of its own predicates, not of those in brackets.
  void BindTypes(TnxSqlContext& context);
  bool AllTermsValid(TnxSqlContext& context);
  bool HasExpensiveFactor(TnxSqlContext& context);
  // Null when it has none. Throws when it has anything beside one.
  TnxSqlCPContains* GetContainsPredicate();
  // Becomes true only where the other one is true, too. The factors that come from there keep their
  // scope, or else get this one; may be null.
  void RestrictBy(const TnxSqlCondExp& other, TnxSqlNode* other_scope);

  SomeChildren<TnxSqlCondTerm> terms{this};
  // How often it is there since conditions around it were multiplied out. The copies share the
  // terms that it may grow to.
  int32_t copies = 1;

 private:
  bool AnyPredicate(FunctionRef<bool(TnxSqlCP&)> question);
  TnxFieldType DetermineType(TnxSqlContext& context) override;
  bool SimplifyStep(TnxSqlContext& context) override;
};

// The classes of this folder.
void RegisterConditionNodes();

}  // namespace nx
