#pragma once

#include "engine/sql/expression/abstract_func.h"
#include "engine/sql/routine/routine.h"

namespace nx {

// CREATE FUNCTION, and the stored function. It has a body, or one expression, or one query; an
// EXTERNAL one has none, and can't be called.
class TnxSqlCREATEFUNC final : public TnxSqlAbstractFunc, public Routine {
 public:
  TnxSqlCREATEFUNC();

  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlCREATEFUNC"; }
  NodeMembers Members() override;
  void Stream(RoutineStream& stream) override;
  void Print(SqlText& sql) const override { sql << "TnxSqlCREATEFUNC.ToString - not impl"; }

  [[nodiscard]] bool IsDDL() const override { return true; }
  void Execute(TnxSqlContext& context, StatementResult& result) override;

  [[nodiscard]] size_t GetParameterCount() const override { return parameters.Count(); }
  [[nodiscard]] TnxFieldType GetParameterType(size_t parameter) const override {
    return parameters[parameter].type.type;
  }
  TypedValue DescribeResult() override { return returned->Describe(); }
  [[nodiscard]] bool IsDeterministic() const override { return deterministic; }
  [[nodiscard]] bool ModifiesData() const override { return data_access == DataAccess::kModifies; }
  // Goes by the statements of the body, not by the declaration.
  bool ReturnsTable() override;
  bool MayChangeTables(TnxSqlContext& caller) override {
    return Routine::MayChangeTables(home != nullptr ? *home : caller.Database());
  }

  Variant Evaluate(TnxSqlContext& caller, std::span<const TypedValue> arguments) override;
  TnxSqlTableProxy* DescribeTable(TnxSqlContext& caller, bool by_row) override;
  void ExecuteForTable(TnxSqlContext& caller, std::span<const TypedValue> arguments,
                       StatementResult& result) override;
  // Runs the function as a statement, by CALL. If it consists of one expression, its value becomes
  // the statement's code.
  void ExecuteFunction(TnxSqlContext& caller, TnxSqlDatabaseProxy& target,
                       std::span<const TypedValue> arguments, StatementResult& result);

  using DataAccess = Routine::DataAccess;

  Child<TnxSqlParmDef> returned{this};  // the variable that RETURN sets
  bool declared_table = false;
  OptionalChild<TnxSqlCondExp> return_expression{this};
  OptionalChild<TnxSqlRootNode> return_query{this};  // a SELECT

 private:
  void AddOwnVariables(TnxSqlContext& context) override { result_ = returned->AddTo(context); }
  void CheckResults();
  // True if the function isn't called for these arguments: one is NULL, and the function was
  // declared with RETURNS NULL ON NULL INPUT.
  [[nodiscard]] bool IsNullFor(std::span<const TypedValue> arguments) const;
  // The body, or the query of RETURN without one.
  [[nodiscard]] TnxSqlRootNode& Statements();

  size_t result_ = 0;
};

// RETURN, with a value, a query or neither. It gives the result of a function. Outside routines, it
// ends the BEGIN ... END of the text in which it stands, and takes no value. It can't stand in a
// procedure or a TRY.
class TnxSqlRETURN final : public TnxSqlRootNode {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlRETURN"; }
  NodeMembers Members() override { return {value, query}; }
  void Stream(RoutineStream& stream) override;
  void Print(SqlText& sql) const override { sql << " RETURN " << value << query; }

  void Prepare(TnxSqlContext& context) override;
  void Execute(TnxSqlContext& context, StatementResult& result) override;

  OptionalChild<TnxSqlCondExp> value{this};
  OptionalChild<TnxSqlRootNode> query{this};  // a SELECT

 private:
  void Bind(TnxSqlContext& context);

  bool bound_ = false;
  size_t result_ = 0;  // the number of the variable
};

}  // namespace nx
