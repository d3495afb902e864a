#include "engine/sql/table/explicit_transaction.h"

#include "engine/base/error.h"
#include "engine/server/session/server_database.h"
#include "engine/sql/text/syntax_error.h"

namespace nx {

int32_t ExplicitTransaction::Depth() const {
  const TnxServerTransaction* transaction = database_.Transaction();
  return transaction == nullptr ? 0 : transaction->TransLevel().Level() + 1;
}

// Forgets a transaction that has ended. Otherwise a later level of the same depth would be taken
// for it.
bool ExplicitTransaction::IsOpen() {
  if (depth_ > 0 && (Depth() < depth_ || database_.Transaction()->LSN() != transaction_))
    depth_ = 0;
  return depth_ > 0;
}

void ExplicitTransaction::Start(Owner owner, bool snapshot) {
  database_.Context().stcTransactionStart({.snapshot = snapshot, .force_nested = true});
  owner_ = owner;
  transaction_ = database_.Transaction()->LSN();
  depth_ = Depth();
  caught_from_ = kNowhere;
}

void ExplicitTransaction::Commit() {
  if (!IsOpen()) throw EnxBaseException(ErrorCode::kNoTransaction);
  while (IsOpen()) database_.Context().stcTransactionCommit();
}

void ExplicitTransaction::RollBack(Owner owner) {
  while (IsOpenFor(owner)) database_.Context().stcTransactionRollback();
}

void ExplicitTransaction::GiveUp() try {
  if (!IsOpenFor(Owner::kText)) return;
  // An error that a routine has caught before has ended the levels of all TRYs.
  const bool caught_before = database_.Transaction()->TransLevel().Has(tlsCorrupted);
  if (Depth() < caught_from_ && (caught_from_ == kNowhere || !caught_before))
    return RollBack(Owner::kText);
  while (Depth() > depth_) database_.Context().stcTransactionRollback();
  database_.Context().stcTransactionMarkCorrupted();
} catch (const EnxBaseException& error) {
  if (error.Code() != ErrorCode::kSystemReentered) throw;
  database_.Context().stcTransactionMarkCorrupted();
}

void RaiseOpenTransaction() {
  throw EnxInternalSQLException(
      "A transaction started with BEGIN TRANSACTION must be explicitly committed or rolled back");
}

}  // namespace nx
