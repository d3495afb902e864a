#include "engine/interface/abstract_cursor.h"
#include "engine/interface/abstract_statement.h"
#include "engine/protocol/message/statement_messages.h"
#include "engine/protocol/server/handlers.h"

namespace nx::message {
namespace {

using Database = TnxAbstractDatabase;
using Statement = TnxAbstractStatement;

ErrorCode RunDirect(Database& database, StatementExecDirect& m) {
  // The client gets its ID from the output of the execution.
  std::shared_ptr<TnxAbstractCursor> rows;
  m.begun = true;
  return database.StatementExecDirect(
      {.timeout = m.timeout,
       .type = m.type,
       .text = m.text,
       .params = &m.parameters.list,
       .open_mode = m.open_mode,
       .prepare_stream = &m.prepared,
       .set_params_stream = &m.set,
       .exec_stream = &m.executed,
       .get_params_stream = m.parameters.ReadBack() ? &m.got : nullptr},
      rows, m.phase);
}

}  // namespace

void AddStatementHandlers(Dispatcher& d) {
  d.Add(+[](Database& database, StatementAlloc& m) {
    std::shared_ptr<Statement> statement;
    const ErrorCode code = database.StatementAlloc(statement, m.timeout);
    m.statement = IdOf(statement);
    return code;
  });
  d.Add(&RunDirect);
  d.Add(+[](Statement& s, Prepare& m) { return s.Prepare(m.type, m.text, &m.output); });
  d.Add(+[](Statement& s, SetParams& m) { return s.SetParams(m.parameters.list, &m.output); });
  d.Add(+[](Statement& s, Exec& m) {
    std::shared_ptr<TnxAbstractCursor> rows;  // as in RunDirect
    return s.Exec(rows, m.open_mode, &m.output);
  });
  d.Add(+[](Statement& s, GetParams& m) { return s.GetParams(m.params, &m.output); });
}

}  // namespace nx::message
