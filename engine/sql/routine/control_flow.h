#pragma once

#include "engine/sql/condition/condition.h"
#include "engine/sql/routine/statement_block.h"

namespace nx {

class TnxSqlElseIfBlock final : public TnxSqlNode {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlElseIfBlock"; }
  NodeMembers Members() override { return {condition, block}; }
  void Print(SqlText& sql) const override { sql << " ELSEIF " << condition << " THEN " << block; }

  Child<TnxSqlCondExp> condition{this};
  Child<TnxSqlStatementBlock> block{this};
};

class TnxSqlIfStatement final : public TnxSqlRootNode {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlIfStatement"; }
  NodeMembers Members() override { return {condition, then_block, else_block, else_ifs}; }
  void Print(SqlText& sql) const override;
  void Prepare(TnxSqlContext& context) override;
  void Execute(TnxSqlContext& context, StatementResult& result) override;

  Child<TnxSqlCondExp> condition{this};
  OptionalChild<TnxSqlStatementBlock> then_block{this};
  OptionalChild<TnxSqlStatementBlock> else_block{this};
  Children<TnxSqlElseIfBlock> else_ifs{this};
};

class LoopStatement : public TnxSqlRootNode {
 public:
  NodeMembers Members() override { return {condition, body}; }
  void Prepare(TnxSqlContext& context) override { body->Prepare(context); }

  Child<TnxSqlCondExp> condition{this};
  Child<TnxSqlStatementBlock> body{this};

 protected:
  bool ConditionHolds(TnxSqlContext& context);
  // False when the loop ends here.
  bool RunBody(TnxSqlContext& context, StatementResult& result);
};

class TnxSqlWHILE final : public LoopStatement {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlWHILE"; }
  void Print(SqlText& sql) const override {
    sql << "WHILE " << condition << " DO " << body << " END WHILE";
  }
  void Execute(TnxSqlContext& context, StatementResult& result) override;
};

class TnxSqlREPEAT final : public LoopStatement {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlREPEAT"; }
  void Print(SqlText& sql) const override {
    sql << " REPEAT" << body << " UNTIL " << condition << " END REPEAT";
  }
  void Execute(TnxSqlContext& context, StatementResult& result) override;
};

// Ends the round of the innermost loop.
class JumpStatement : public TnxSqlRootNode {
 public:
  NodeMembers Members() override { return {}; }

 protected:
  void Jump(TnxSqlContext& context, TnxSqlContext::Flow flow);

 private:
  bool inside_loop_ = false;  // known since the first jump
};

// LEAVE
class TnxSqlBreakStatement final : public JumpStatement {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlBreakStatement"; }
  void Print(SqlText& sql) const override { sql << "BREAK"; }
  void Execute(TnxSqlContext& context, StatementResult& /*result*/) override {
    Jump(context, TnxSqlContext::Flow::kBreak);
  }
};

// ITERATE
class TnxSqlContinueStatement final : public JumpStatement {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlContinueStatement"; }
  void Print(SqlText& sql) const override { sql << "CONTINUE"; }
  void Execute(TnxSqlContext& context, StatementResult& /*result*/) override {
    Jump(context, TnxSqlContext::Flow::kContinue);
  }
};

class TnxSqlCatchBlock final : public TnxSqlNode {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlCatchBlock"; }
  NodeMembers Members() override { return {condition, statements}; }
  void Print(SqlText& sql) const override { sql << "CATCH " << condition << " " << statements; }

  Child<TnxSqlCondExp> condition{this};
  OptionalChild<TnxSqlStatementBlock> statements{this};
};

// The first CATCH whose condition is true takes the error of the block, and its text is the
// context's error message from then on.
class TnxSqlTRY final : public TnxSqlRootNode {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlTRY"; }
  NodeMembers Members() override { return {block, catches}; }
  void Print(SqlText& sql) const override { (sql << "TRY " << block).List(catches, "") << "END"; }
  void Prepare(TnxSqlContext& context) override;
  void Execute(TnxSqlContext& context, StatementResult& result) override;

  Child<TnxSqlStatementBlock> block{this};
  Children<TnxSqlCatchBlock> catches{this};

 private:
  TnxSqlCatchBlock* FindCatch(TnxSqlContext& context, const std::exception& error);
};

// SIGNAL
class TnxSqlTHROW final : public TnxSqlRootNode {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlTHROW"; }
  NodeMembers Members() override { return {message}; }
  void Print(SqlText& sql) const override { sql << "SIGNAL " << message; }
  void Execute(TnxSqlContext& context, StatementResult& result) override;

  Child<TnxSqlSimpleExpression> message{this};
};

}  // namespace nx
