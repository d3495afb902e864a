#pragma once

#include <vector>

#include "engine/sql/tree/context.h"
#include "engine/sql/tree/root_node.h"

namespace nx {

// Takes a step after some work, also when the work was refused something.
template <typename Work, typename Step>
void WorkThen(Work work, Step step) {
  try {
    work();
  } catch (const Refusal&) {
    step();
    throw;
  }
  step();
}

// BEGIN ... END, the body of a routine, or what IF, TRY and the loops run.
//
// Runs its statements until one fails or changes the context's flow. The result is that of the last
// one. An ATOMIC block is one transaction. Anywhere inside a TRY, a statement that fails has
// changed nothing.
class TnxSqlStatementBlock : public TnxSqlRootNode {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlStatementBlock"; }
  NodeMembers Members() override { return {statements, atomic}; }
  void Print(SqlText& sql) const override;

  void Prepare(TnxSqlContext& context) override;
  void Execute(TnxSqlContext& context, StatementResult& result) override;

  // Gives up the tables of all statements below. For the block at the top of a tree.
  virtual void ReleaseTables() { ClearBinding(); }

  Children<TnxSqlRootNode> statements{this};
  bool atomic = false;
  // For the body of a routine and for the text of EXECUTE IMMEDIATE: the statement that runs it,
  // such as a CALL. It can give up its tables while it waits. Null if an expression or a query has
  // called the routine, which can't.
  TnxSqlRootNode* caller = nullptr;

 protected:
  // Runs one statement and drops the result of the previous one. If the statement invalidates
  // bindings, such as DROP TABLE does, its tree and those of the callers give up their tables
  // first.
  static void RunStatement(TnxSqlRootNode& statement, TnxSqlContext& context,
                           StatementResult& result);

 private:
  void Survey();
  void RunAtomically(TnxSqlContext& context, StatementResult& result);
  void RunStatements(TnxSqlContext& context, StatementResult& result);

  // Found out at the first execution.
  bool surveyed_ = false;
  bool must_end_transactions_ = false;
  std::vector<bool> needs_level_;  // by statement
};

// Calls Simplify until it changes nothing more.
void SimplifyFully(TnxSqlContext& context, TnxSqlNode& tree);

}  // namespace nx
