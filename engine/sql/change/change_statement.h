#pragma once

#include <string_view>

#include "engine/sql/tree/context.h"
#include "engine/sql/tree/root_node.h"
#include "engine/storage/disk/block_types.h"

namespace nx {

// INSERT, UPDATE or DELETE: changes one table in the explicit transaction, or in one of its own.
//
// After any failure a transaction of its own is rolled back.
class ChangeStatement : public TnxSqlRootNode {
 public:
  [[nodiscard]] DataAccess OwnDataAccess() const final { return DataAccess::kModifies; }
  void Execute(TnxSqlContext& context, StatementResult& result) final;

  // The table that it changes, as it was written.
  struct Target {
    std::string_view database;
    std::string_view table;
  };
  [[nodiscard]] virtual Target ChangedTable() const = 0;

 protected:
  // Opens the table if it isn't open, and checks all that can be checked without a row.
  virtual TnxSqlTableProxy& Bind(TnxSqlContext& context) = 0;
  virtual void Change(TnxSqlContext& context, StatementResult& result) = 0;
  // Runs the statement once, in the explicit transaction or in one of its own.
  void ExecuteOnce(TnxSqlContext& context, StatementResult& result);
  // True if the statement itself rolls back the explicit transaction after it was refused
  // something, or after another error.
  [[nodiscard]] virtual bool RollsBackExplicit(bool /*refused*/) const { return true; }
  // True if the statement gets a transaction level of its own inside the explicit transaction. So a
  // failure leaves none of its changes there, but the explicit transaction goes on.
  [[nodiscard]] virtual bool NeedsLevel(TnxSqlContext& /*context*/) { return false; }
  // Called after a refusal, when that level was rolled back. If the statement stands for several of
  // a script, runs those before the refused one again.
  virtual void RunThoseBeforeRefused(TnxSqlContext& /*context*/, StatementResult& /*result*/) {}
  // Must be called after expressions were evaluated. Throws if a function in them has ended the
  // transaction or left it so that it can only be rolled back, since the current rows and their
  // BLOBs may be gone then.
  void CheckTransactionRuns(const TnxSqlDatabaseProxy& database) const;

  // Runs an operation of the table, whose errors are refusals.
  template <typename Operation>
  static void Ask(Operation operation) {
    try {
      operation();
    } catch (const EnxBaseException& error) {
      if (error.Code() == ErrorCode::kSuccess || StopsOperation(error)) throw;
      throw Refusal(error);
    }
  }

 private:
  // Of the transaction in which the present run began.
  TnxLSN transaction_ = 0;
  int32_t depth_ = 0;
};

// Takes the table's exclusive link, before anybody looks at its rows. Two transactions that both
// read first would each keep the other one from writing.
void LinkForChange(const TnxSqlTableProxy& table);

}  // namespace nx
