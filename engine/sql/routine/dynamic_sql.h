#pragma once

#include "engine/sql/expression/simple_expression.h"
#include "engine/sql/tree/root_node.h"

namespace nx {

// Ends the message of an error in a text that EXECUTE IMMEDIATE runs, since the places in it are
// those in that text.
inline constexpr std::string_view kInImmediateText = " (in the text of EXECUTE IMMEDIATE)";

// EXECUTE IMMEDIATE: runs a text as a script of its own, which sees none of the caller's variables.
class TnxSqlExecuteStatement final : public TnxSqlRootNode {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlExecuteStatement"; }
  NodeMembers Members() override { return {text}; }
  // The text may hold a password.
  void Print(SqlText& sql) const override;
  void Execute(TnxSqlContext& context, StatementResult& result) override;

  Child<TnxSqlSimpleExpression> text{this};
};

// LOGMESSAGE: one line of the statement log, if that is on.
class TnxSqlLogStatement final : public TnxSqlRootNode {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlLogStatement"; }
  NodeMembers Members() override { return {arguments}; }
  void Print(SqlText& sql) const override { (sql << "LOG(").List(arguments, ", ") << ")"; }
  bool AnyNode(FunctionRef<bool(TnxSqlNode&)> question, bool /*enter_queries*/) override {
    return question(*this);
  }
  void Execute(TnxSqlContext& context, StatementResult& result) override;

  Children<TnxSqlSimpleExpression> arguments{this};
};

}  // namespace nx
