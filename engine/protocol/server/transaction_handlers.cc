#include "engine/interface/abstract_cursor.h"
#include "engine/interface/abstract_session.h"
#include "engine/protocol/message/transaction_messages.h"
#include "engine/protocol/server/handlers.h"

namespace nx::message {
namespace {

using enum ErrorCode;
using Context = TnxBaseTransContext;

ErrorCode StartWith(Context& context, TransactionStartWith& m) {
  std::vector<std::shared_ptr<TnxAbstractCursor>> cursors(m.cursors.size());
  std::vector<TnxAbstractCursor*> pointers;
  for (size_t i = 0; i < cursors.size(); ++i) {
    const TnxSessionID session = context.asoSession()->ID();
    const ErrorCode code = TnxAbstractServerObject::LookupByID(session, m.cursors[i], cursors[i]);
    if (code != kSuccess) return code;
    pointers.push_back(cursors[i].get());
  }
  return context.TransactionStartWith(m.fail_safe, m.snapshot, pointers);
}

}  // namespace

void AddTransactionHandlers(Dispatcher& d) {
  d.Add(
      +[](Context& c, TransactionStart& m) { return c.TransactionStart(m.fail_safe, m.snapshot); });
  d.Add(&StartWith);
  d.Add(+[](Context& c, TransactionCommit&) { return c.TransactionCommit(); });
  d.Add(+[](Context& c, TransactionRollback&) { return c.TransactionRollback(); });
  d.Add(+[](Context& c, TransactionCorrupted&) { return c.TransactionCorrupted(); });
  d.Add(+[](Context& c, TransactionGetLevel& m) { return c.TransactionGetLevel(m.level); });
}

}  // namespace nx::message
