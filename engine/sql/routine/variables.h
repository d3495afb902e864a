#pragma once

#include <memory>
#include <optional>

#include "engine/sql/condition/condition.h"
#include "engine/sql/expression/data_type.h"
#include "engine/sql/tree/root_node.h"

namespace nx {

// A variable, a cursor or a parameter of a routine. The statement that defines it stores it.
class TnxSqlParmDef final : public TnxSqlNode {
 public:
  enum class Mode { kIn, kOut, kInOut, kLast = kInOut };

  TnxSqlParmDef();
  ~TnxSqlParmDef() override;

  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlParmDef"; }
  NodeMembers Members() override;
  void Print(SqlText& sql) const override { sql << name.Text(); }
  // Streams character set and collation. Every statement that stores definitions uses this form.
  void StreamLocale(RoutineStream& stream);

  // Returns the type without a value.
  TypedValue Describe();
  // Gives the context a variable of this name, unless it has one. Returns its number.
  size_t AddTo(TnxSqlContext& context);

  WrittenText name;
  Mode mode = Mode::kInOut;
  SqlDataType type{this};
  SqlDefaultValue default_value{this};
  OptionalChild<TnxSqlRootNode> cursor_query{this};  // a SELECT

  // What OPEN runs: `cursor_query`, until another DECLARE of the same name has given it its own.
  TnxSqlRootNode* declared_query = nullptr;
  // The rows of a cursor while it is open.
  std::unique_ptr<TnxSqlTableProxy> open_result;

 private:
  std::unique_ptr<TnxLocaleDescriptor> locale_;
};

// A variable is there from the start of its text or routine. All that DECLARE does when it runs is
// to give a cursor its query.
class TnxSqlDECLAREStatement final : public TnxSqlRootNode {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlDECLAREStatement"; }
  NodeMembers Members() override { return {locals}; }
  void Stream(RoutineStream& stream) override;
  void Print(SqlText& sql) const override { (sql << "DECLARE ").List(locals, ", "); }
  void Execute(TnxSqlContext& context, StatementResult& result) override;

  Children<TnxSqlParmDef> locals{this};
};

// SET [qualifier.]target = NULL, DEFAULT or a value. A name that no variable has is passed over.
class TnxSqlSETStatement final : public TnxSqlRootNode {
 public:
  enum class Kind { kNull, kDefault, kValue, kLast = kValue };

  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlSETStatement"; }
  NodeMembers Members() override { return {target, kind, value, is_column, qualifier}; }
  void Print(SqlText& sql) const override;
  void Execute(TnxSqlContext& context, StatementResult& result) override;
  void ClearBinding() override;

  WrittenText target;
  Kind kind = Kind::kNull;
  OptionalChild<TnxSqlCondExp> value{this};
  bool is_column = false;
  WrittenText qualifier;

 private:
  void Bind(TnxSqlContext& context);
  void SetColumn(TnxSqlContext& context);

  bool bound_ = false;
  std::optional<size_t> variable_;
  bool checks_length_ = false;
};

// Gives the context a variable for each name that the tree declares, but for those of routines that
// it only defines. The first definition of a name holds.
void DeclareVariables(TnxSqlContext& context, TnxSqlNode& tree);

// Lives during one execution of a text or a routine. At its beginning the variables get their
// defaults, and at its end the cursors are closed.
class VariableScope {
 public:
  explicit VariableScope(TnxSqlContext& context);
  ~VariableScope();
  VariableScope(const VariableScope&) = delete;
  VariableScope& operator=(const VariableScope&) = delete;

 private:
  TnxSqlContext& context_;
};

// Null for the engine's own variables.
inline TnxSqlParmDef* DefinitionOf(const SqlVariable& variable) {
  return static_cast<TnxSqlParmDef*>(variable.definition);
}

// Throws for a name that no variable has.
SqlVariable& VariableNamed(TnxSqlContext& context, std::string_view name);

}  // namespace nx
