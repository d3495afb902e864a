#pragma once

#include <memory>
#include <vector>

#include "engine/sql/expression/simple_expression.h"
#include "engine/sql/routine/function.h"
#include "engine/sql/routine/procedure.h"

namespace nx {

// CALL procedure(...), or function(...) as a statement, whose table is then the result. What a
// procedure leaves in its OUT and INOUT parameters goes into the variables that were passed, or
// into the parameters of the text, from where the client gets it.
class TnxSqlExecStatement final : public TnxSqlRootNode {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlExecStatement"; }
  NodeMembers Members() override { return {database, name, arguments, is_function_call}; }
  void Print(SqlText& sql) const override {
    ((sql << "CALL ").Qualified(database, name) << "(").List(arguments, ", ") << ")";
  }

  bool ReferencesTable(std::string_view table) override {
    return name.Is(table) || TnxSqlRootNode::ReferencesTable(table);
  }
  void Execute(TnxSqlContext& context, StatementResult& result) override;
  void ClearBinding() override;

  DatabaseName database;
  WrittenText name;
  Children<TnxSqlSimpleExpression> arguments{this};
  bool is_function_call = false;

 private:
  void Bind(TnxSqlDatabaseProxy& target);
  [[nodiscard]] Routine& Called() const;
  void EvaluateArguments(TnxSqlContext& context);
  void TakeResults(TnxSqlContext& context);
  // The column that an argument names; throws when no node above the call knows one.
  TnxSqlFieldProxy& ColumnOf(TnxSqlContext& context, const TnxSqlSimpleExpression& argument);

  // Only one of these two is set, once the call is bound.
  std::unique_ptr<TnxSqlCREATEPROC> procedure_;
  std::unique_ptr<TnxSqlCREATEFUNC> function_;
  bool calling_ = false;  // keeps the routine while it runs, even if the run clears the bindings
  std::vector<TypedValue> values_;
};

}  // namespace nx
