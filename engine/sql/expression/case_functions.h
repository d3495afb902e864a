#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/sql/expression/factors.h"
#include "engine/sql/tree/node_list.h"

namespace nx {

// The functions that choose one of their operands. What isn't chosen isn't evaluated.

// WHEN condition THEN result, or WHEN value THEN result. THEN NULL has no result.
class WhenClause : public TnxSqlNode {
 public:
  NodeMembers Members() override { return {when, result}; }
  void Print(SqlText& sql) const override {
    sql << " WHEN " << when << " THEN " << result << (result ? "" : " NULL");
  }

  Child<TnxSqlExprNode> when{this};
  OptionalChild<TnxSqlSimpleExpression> result{this};
};

class TnxSqlWhenClause final : public WhenClause {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlWhenClause"; }
};

class TnxSqlSimpleWhenClause final : public WhenClause {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlSimpleWhenClause"; }
};

class WhenClauses : public NodeList<WhenClause> {
 public:
  void Print(SqlText& sql) const override { sql.List(items, ""); }
};

class TnxSqlWhenClauseList final : public WhenClauses {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlWhenClauseList"; }
};

class TnxSqlSimpleWhenClauseList final : public WhenClauses {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlSimpleWhenClauseList"; }
};

// CASE WHEN condition THEN ... END, or CASE operand WHEN value THEN ... END, which compares without
// a locale.
class TnxSqlsfCase final : public TnxSqlSimpleFunc {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlsfCase"; }
  NodeMembers Members() override { return {operand, conditions, values, otherwise}; }
  void Print(SqlText& sql) const override;
  void Stream(RoutineStream& stream) override;

  int32_t GetSize(TnxSqlContext& context) override;
  int32_t GetDecimals(TnxSqlContext& context) override;
  const TnxLocaleDescriptor* GetLocale(TnxSqlContext& context) override;
  bool HasOnlyLettersOf(TnxSqlContext& context, const CodePage& page) override;
  [[nodiscard]] std::string GetDefaultColumnName(bool) const override { return "CASE"; }
  [[nodiscard]] bool IsAggregate(bool strict) const override;

  OptionalChild<TnxSqlSimpleExpression> operand{this};
  OptionalChild<TnxSqlWhenClauseList> conditions{this};    // without an operand
  OptionalChild<TnxSqlSimpleWhenClauseList> values{this};  // with one
  OptionalChild<TnxSqlSimpleExpression> otherwise{this};

 private:
  TnxFieldType DetermineType(TnxSqlContext& context) override;
  Variant ComputeValue(TnxSqlContext& context) override;
  void ComputeValues(TnxSqlContext& context, const RowBatch& batch, RowSet rows,
                     Values& values) override;
  [[nodiscard]] const Children<WhenClause>& Clauses() const {
    return operand ? values->items : conditions->items;
  }
  // The expressions after THEN and ELSE, without those that are NULL.
  [[nodiscard]] std::vector<TnxSqlSimpleExpression*> Results() const;
};

// The first argument that isn't NULL.
class TnxSqlsfCoalesce final : public TnxSqlSimpleFunc {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlsfCoalesce"; }
  NodeMembers Members() override { return {arguments}; }
  void Print(SqlText& sql) const override { (sql << " COALESCE(").List(arguments, ", ") << ")"; }

  int32_t GetSize(TnxSqlContext& context) override;
  int32_t GetDecimals(TnxSqlContext& context) override;
  const TnxLocaleDescriptor* GetLocale(TnxSqlContext& context) override;
  [[nodiscard]] std::string GetDefaultColumnName(bool) const override { return "COALESCE"; }
  [[nodiscard]] bool IsAggregate(bool strict) const override;
  // True if the arguments had types of different kinds when the type was last determined, as in
  // COALESCE(?, 'none') with a date. Then the type is another one when the parameter is NULL.
  [[nodiscard]] bool MixesKinds() const { return mixes_kinds_; }

  SomeChildren<TnxSqlSimpleExpression> arguments{this};

 private:
  TnxFieldType DetermineType(TnxSqlContext& context) override;
  Variant ComputeValue(TnxSqlContext& context) override;
  void ComputeValues(TnxSqlContext& context, const RowBatch& batch, RowSet rows,
                     Values& values) override;
  Steadiness DetermineSteadiness(TnxSqlContext& context) override;

  bool mixes_kinds_ = false;
};

// The value, or NULL when it equals the other one without a locale.
class TnxSqlsfNullIf final : public TnxSqlSimpleFunc {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlsfNullIf"; }
  NodeMembers Members() override { return {value, other}; }
  void Print(SqlText& sql) const override { sql << " NULLIF(" << value << " , " << other << ")"; }

  int32_t GetSize(TnxSqlContext& context) override { return value->GetSize(context); }
  int32_t GetDecimals(TnxSqlContext& context) override;
  const TnxLocaleDescriptor* GetLocale(TnxSqlContext& context) override {
    return value->GetLocale(context);
  }
  bool HasOnlyLettersOf(TnxSqlContext& context, const CodePage& page) override {
    return value->HasOnlyLettersOf(context, page);
  }
  [[nodiscard]] std::string GetDefaultColumnName(bool) const override { return "NULLIF"; }

  Child<TnxSqlSimpleExpression> value{this};
  Child<TnxSqlSimpleExpression> other{this};

 private:
  TnxFieldType DetermineType(TnxSqlContext& context) override { return value->GetType(context); }
  Variant ComputeValue(TnxSqlContext& context) override;
  void ComputeValues(TnxSqlContext& context, const RowBatch& batch, RowSet rows,
                     Values& values) override;
};

}  // namespace nx
