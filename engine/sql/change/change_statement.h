#pragma once

#include "engine/base/service/error_conversion.h"
#include "engine/sql/tree/context.h"
#include "engine/sql/tree/root_node.h"
#include "engine/storage/disk/block_types.h"

namespace nx {

// INSERT, UPDATE or DELETE: changes one table in the explicit transaction, or in one of its own.
//
// What the table refuses, such as a key that it has already, is answered as a code. What is wrong
// with the statement or its values is thrown. Either way a transaction of its own is rolled back.
class ChangeStatement : public TnxSqlRootNode {
 public:
  [[nodiscard]] DataAccess OwnDataAccess() const final { return DataAccess::kModifies; }
  ErrorCode Execute(TnxSqlContext& context, StatementResult& result) final;

 protected:
  // Opens the table if it isn't open, and checks all that can be checked without a row.
  virtual TnxSqlTableProxy& Bind(TnxSqlContext& context) = 0;
  [[nodiscard]] virtual ErrorCode Change(TnxSqlContext& context, StatementResult& result) = 0;
  // Executes the statement once, in the explicit transaction or in one of its own.
  ErrorCode ExecuteOnce(TnxSqlContext& context, StatementResult& result);
  // True if a failure of the statement also rolls back the explicit transaction. `thrown` tells
  // whether the failure was an exception or a returned code.
  [[nodiscard]] virtual bool RollsBackExplicit(bool /*thrown*/) const { return true; }
  // Must be called after expressions were evaluated. Throws if a function in them has ended the
  // transaction, since the current rows and their BLOBs may be gone then.
  void CheckTransactionRuns(const TnxSqlDatabaseProxy& database) const;

  // Runs an operation of the table. Turns an exception into its code, and leaves its message with
  // the thread.
  template <typename Operation>
  [[nodiscard]] static ErrorCode CodeOf(Operation operation) {
    try {
      operation();
      return ErrorCode::kSuccess;
    } catch (const EnxBaseException& error) {
      if (error.Code() == ErrorCode::kSuccess || StopsOperation(error)) throw;
      return nxConvertException();
    }
  }

 private:
  // Of the transaction in which the present run began.
  TnxLSN transaction_ = 0;
  int32_t depth_ = 0;
};

}  // namespace nx
