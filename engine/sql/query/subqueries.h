#pragma once

#include <optional>

#include "engine/sql/condition/comparison.h"
#include "engine/sql/condition/in_predicate.h"
#include "engine/sql/query/query_values.h"
#include "engine/sql/query/select.h"

namespace nx {

// Operands and predicates that contain a query. Their IsCorrelated binds the query if it isn't
// bound yet.

// (SELECT ...) as a value.
class TnxSqlFacSub final : public TnxSqlFac {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlFacSub"; }
  NodeMembers Members() override { return {operation, negated, select}; }
  void Print(SqlText& sql) const override {
    PrintSign(sql);
    sql << " (" << select << ")";
  }

  int32_t GetSize(TnxSqlContext& context) override;
  int32_t GetDecimals(TnxSqlContext& context) override;
  const TnxLocaleDescriptor* GetLocale(TnxSqlContext& context) override;
  bool HasOnlyLettersOf(TnxSqlContext& context, const CodePage& page) override {
    return IsStoredIn(context, page);
  }
  void CheckResultType(TnxSqlContext& context, TnxFieldType /*expected*/) override {
    select->Describe(context);
  }
  [[nodiscard]] std::string GetDefaultColumnName(bool) const override { return "SUB"; }
  bool IsCorrelated(TnxSqlContext& context) override { return select->IsCorrelated(context); }

  Child<TnxSqlSELECT> select{this};

 private:
  TnxFieldType DetermineType(TnxSqlContext& context) override;
  Variant ComputeValue(TnxSqlContext& context) override {
    return WithSign(select->GetScalarValue(context));
  }
  void ComputeValues(TnxSqlContext& context, const RowBatch& batch, RowSet rows,
                     Values& values) override;
  Steadiness DetermineSteadiness(TnxSqlContext& context) override {
    return IsCorrelated(context) ? Steadiness::kRow : Steadiness::kRun;
  }
};

// ALL (SELECT ...) or ANY (SELECT ...) behind a comparison. ALL is unknown if a NULL comes before
// the first value that fails.
class TnxSqlAllOrAnyClause final : public Quantifier {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlAllOrAnyClause"; }
  NodeMembers Members() override { return {all, select}; }
  void Print(SqlText& sql) const override { sql << (all ? " ALL (" : " ANY (") << select << ")"; }

  void Prepare(TnxSqlContext& context, TnxSqlSimpleExpression& tested) override;
  TnxSqlTriState Evaluate(TnxSqlContext& context, SqlOperator operation,
                          const Variant& value) override;
  bool IsCorrelated(TnxSqlContext& context) override { return select->IsCorrelated(context); }
  std::optional<Variant> FindDecidingValue(TnxSqlContext& context, SqlOperator operation) override;
  TnxSqlNode* GetKeySource(TnxSqlContext& context, SqlOperator operation) override {
    return !all && operation == SqlOperator::kEqual && !IsCorrelated(context) ? &*select : nullptr;
  }
  [[nodiscard]] const Comparer& GetComparer() const override { return values_->GetComparer(); }

  void ClearBinding() override;

  bool all = false;
  Child<TnxSqlSELECT> select{this};

 private:
  void ReadExtremes(TnxSqlContext& context);
  TnxSqlTriState CompareEach(TnxSqlContext& context, SqlOperator operation, const Variant& value);

  std::optional<QueryValues> values_;
  // For a query that isn't correlated: the least and the greatest value are enough for most
  // comparisons. With ALL, only the values before the first NULL count.
  uint64_t extremes_run_ = 0;
  Variant least_;  // empty when there is none
  Variant greatest_;
  bool has_null_ = false;
};

// [NOT] IN (SELECT ...)
class TnxSqlInSub final : public TnxSqlIn {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlInSub"; }
  NodeMembers Members() override { return {negated, select}; }
  void Print(SqlText& sql) const override {
    sql << (negated ? " NOT" : "") << " IN (" << select << ")";
  }

  TnxFieldType GetValueType(TnxSqlContext& context) override;
  void Prepare(TnxSqlContext& context, TnxSqlSimpleExpression& tested) override;
  bool Contains(TnxSqlContext& context, const Variant& value) override;
  RowSet Select(TnxSqlContext& context, const RowBatch& batch, const Values& values, RowSet rows,
                bool wanted, RowList& room) override;
  TnxSqlNode* GetKeySource(TnxSqlContext& /*context*/) override { return &*select; }
  [[nodiscard]] const Comparer* GetComparer() const override { return &values_->GetComparer(); }
  bool IsExpensive() override { return true; }
  bool IsCorrelated(TnxSqlContext& context) override { return select->IsCorrelated(context); }
  bool IsValidCondition(TnxSqlContext& context) override;
  void ClearBinding() override;

  Child<TnxSqlSELECT> select{this};

 private:
  SemiJoin* AsSemiJoin(TnxSqlContext& context);

  TnxSqlSimpleExpression* tested_ = nullptr;
  std::optional<QueryValues> values_;
};

// EXISTS (SELECT ...)
class TnxSqlCPExists final : public TnxSqlCP {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlCPExists"; }
  NodeMembers Members() override { return {select}; }
  void Print(SqlText& sql) const override { sql << " EXISTS (" << select << ")"; }

  [[nodiscard]] std::string GetDefaultColumnName(bool) const override { return "EXISTS"; }
  bool IsCorrelated(TnxSqlContext& context) override { return select->IsCorrelated(context); }
  bool IsValidCondition(TnxSqlContext& context) override;

  Child<TnxSqlSELECT> select{this};

 private:
  TnxSqlTriState Decide(TnxSqlContext& context) override { return Truth(select->HasRows(context)); }
  RowSet SelectRows(TnxSqlContext& context, const RowBatch& batch, RowSet rows, bool wanted,
                    RowList& room) override;
  Steadiness DetermineSteadiness(TnxSqlContext& context) override {
    return IsCorrelated(context) ? Steadiness::kRow : Steadiness::kRun;
  }
};

// UNIQUE (query): true if no two rows are equal. A row with a NULL equals no other row.
class TnxSqlCPUnique final : public TnxSqlCP {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlCPUnique"; }
  NodeMembers Members() override { return {query}; }
  void Print(SqlText& sql) const override { sql << " UNIQUE (" << query << ")"; }

  [[nodiscard]] std::string GetDefaultColumnName(bool) const override { return "UNIQUE"; }
  bool IsCorrelated(TnxSqlContext& context) override { return query->IsCorrelated(context); }
  bool IsExpensive(TnxSqlContext& /*context*/) override { return true; }

  Child<TnxSqlTableExp> query{this};

 private:
  void Prepare(TnxSqlContext& /*context*/) override { unique_run_ = 0; }
  TnxSqlTriState Decide(TnxSqlContext& context) override;

  uint64_t unique_run_ = 0;  // the run in which `unique_` was determined
  bool unique_ = false;
};

// tested MATCH [UNIQUE] [SIMPLE | PARTIAL | FULL] (SELECT ...): true if the value is NULL or some
// row has it; with UNIQUE, exactly one row. With a single column, the three kinds mean the same.
class TnxSqlCPMatch final : public TnxSqlCP {
 public:
  enum class Kind { kSimple, kPartial, kFull, kLast = kFull };

  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlCPMatch"; }
  NodeMembers Members() override { return {kind, unique, tested, select}; }
  void Stream(RoutineStream& stream) override;
  void Print(SqlText& sql) const override;

  [[nodiscard]] std::string GetDefaultColumnName(bool) const override { return "MATCH"; }
  bool IsCorrelated(TnxSqlContext& context) override { return select->IsCorrelated(context); }
  bool IsExpensive(TnxSqlContext& /*context*/) override { return true; }

  Kind kind = Kind::kSimple;
  bool unique = false;
  // Both are always there.
  OptionalChild<TnxSqlSimpleExpression> tested{this};
  OptionalChild<TnxSqlSELECT> select{this};

 private:
  void Prepare(TnxSqlContext& context) override;
  TnxSqlTriState Decide(TnxSqlContext& context) override;

  std::optional<QueryValues> values_;
};

}  // namespace nx
