#pragma once

#include <vector>

#include "engine/sql/tree/context.h"
#include "engine/sql/tree/root_node.h"

namespace nx {

// BEGIN ... END, the body of a routine, or what IF, TRY and the loops run.
//
// Runs its statements until one answers a code or changes the context's flow. The result is that of
// the last one. An ATOMIC block is one transaction. Anywhere inside a TRY, a statement that fails
// has changed nothing.
class TnxSqlStatementBlock : public TnxSqlRootNode {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlStatementBlock"; }
  NodeMembers Members() override { return {statements, atomic}; }
  void Print(SqlText& sql) const override;

  void Prepare(TnxSqlContext& context) override;
  ErrorCode Execute(TnxSqlContext& context, StatementResult& result) override;

  // Lets all that may hold a table go of it; for the block at the top of a tree.
  virtual void ReleaseTables() { ClearBinding(); }

  Children<TnxSqlRootNode> statements{this};
  bool atomic = false;
  // For the body of a routine and a text that is run: the statement of another tree that does
  // nothing else meanwhile. Null for one that an expression or a query has called.
  TnxSqlRootNode* caller = nullptr;

 protected:
  // As a run of its own, with the result of the one before it gone. For one that invalidates
  // bindings, its tree and those of the callers let go of their tables.
  static ErrorCode RunStatement(TnxSqlRootNode& statement, TnxSqlContext& context,
                                StatementResult& result);

 private:
  void Survey();
  ErrorCode RunAtomically(TnxSqlContext& context, StatementResult& result);
  ErrorCode RunStatements(TnxSqlContext& context, StatementResult& result);

  // Found out at the first execution.
  bool surveyed_ = false;
  bool must_end_transactions_ = false;
  std::vector<bool> needs_level_;  // by statement
};

// Makes steps until there is none left to make.
void SimplifyFully(TnxSqlContext& context, TnxSqlNode& tree);

}  // namespace nx
