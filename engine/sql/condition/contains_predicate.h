#pragma once

#include "engine/sql/condition/predicate.h"

namespace nx {

// One word of a full-text search, as in "NOT STARTS WITH 'abc'". With STARTS WITH it is stored as
// version 2.
class TnxSqlFullTextSearchFactor final : public TnxSqlNode {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlFullTextSearchFactor"; }
  NodeMembers Members() override { return {word, negated, starts_with}; }
  [[nodiscard]] int32_t GetStreamVersion() const override { return starts_with ? 2 : 1; }
  void Stream(RoutineStream& stream) override {
    stream(word, negated);
    if (stream.Version() >= 2) stream(starts_with);
  }
  void Print(SqlText& sql) const override {
    sql << (negated ? " NOT " : " ") << (starts_with ? "STARTS WITH " : "") << word;
  }

  Child<TnxSqlSimpleExpression> word{this};
  bool negated = false;
  bool starts_with = false;
};

class TnxSqlFullTextSearchTerm final : public TnxSqlNode {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlFullTextSearchTerm"; }
  NodeMembers Members() override { return {factors}; }
  void Print(SqlText& sql) const override { sql.List(factors, "AND "); }

  Children<TnxSqlFullTextSearchFactor> factors{this};
};

// CONTAINS(index, terms joined by OR). It is never tested on a row: the row builder finds the rows
// through the full-text index.
class TnxSqlCPContains final : public TnxSqlCP {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlCPContains"; }
  NodeMembers Members() override { return {index_name, terms}; }
  void Print(SqlText& sql) const override {
    (sql << "CONTAINS(" << index_name << ",").List(terms, "OR ") << ")";
  }
  [[nodiscard]] std::string GetDefaultColumnName(bool /*with_table*/) const override {
    return "CONTAINS";
  }
  bool IsValidCondition(TnxSqlContext& /*context*/) override { return false; }

  WrittenText index_name;
  Children<TnxSqlFullTextSearchTerm> terms{this};

 private:
  TnxSqlTriState Decide(TnxSqlContext& /*context*/) override {
    throw EnxInternalSQLException("CONTAINS cannot be called in this context");
  }
  Steadiness DetermineSteadiness(TnxSqlContext& /*context*/) override { return Steadiness::kRow; }
};

}  // namespace nx
