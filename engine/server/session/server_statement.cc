#include "engine/server/session/server_statement.h"

#include "engine/interface/abstract_cursor.h"
#include "engine/server/session/server_database.h"

namespace nx {

TnxServerStatement::TnxServerStatement(TnxServerDatabase& database, uint32_t timeout)
    : TnxAbstractStatement(database, timeout) {}

TnxServerDatabase& TnxServerStatement::ServerDatabase() const {
  return static_cast<TnxServerDatabase&>(Database());
}

ErrorCode TnxServerStatement::Prepare(TnxStatementType type, std::string_view text,
                                      TnxStream* stream) {
  return InSessionThrowing(Timeout(), [&] { return DoPrepare(type, text, stream); });
}

ErrorCode TnxServerStatement::SetParams(const TnxSqlParamList& params, TnxStream* stream) {
  return InSessionThrowing(Timeout(), [&] { return DoSetParams(params, stream); });
}

ErrorCode TnxServerStatement::Exec(std::shared_ptr<TnxAbstractCursor>& cursor,
                                   TnxOpenMode open_mode, TnxStream* stream) {
  cursor = nullptr;
  return InSessionThrowing(Timeout(), [&] {
    HandOut(cursor);
    return DoExec(cursor, open_mode, stream);
  });
}

ErrorCode TnxServerStatement::GetParams(TnxSqlParamList& params, TnxStream* stream) {
  return InSessionThrowing(Timeout(), [&] { return DoGetParams(params, stream); });
}

// Extenders are told of both steps, and may read the parameters and the reply as clients see them.
ErrorCode TnxServerStatement::Run(std::span<const ParameterValue> values, TnxOpenMode open_mode,
                                  StatementAnswer& answer) {
  if (ExtendersWant(TnxEngineAction::eaStatementSetParams) ||
      ExtendersWant(TnxEngineAction::eaStatementExec))
    return TnxAbstractStatement::Run(values, open_mode, answer);
  answer = {};
  return InSessionThrowing(Timeout(), [&] {
    HandOut(answer.rows);
    return DoRun(values, open_mode, answer);
  });
}

ErrorCode TnxServerStatement::RunDirect(const DirectStatement& statement,
                                        std::shared_ptr<TnxAbstractCursor>& cursor,
                                        TnxStatementExecDirectPhase& phase) {
  using enum TnxStatementExecDirectPhase;
  runs_once_ = true;
  TnxSqlParamList none;
  TnxSqlParamList& params = statement.params == nullptr ? none : *statement.params;
  ErrorCode result = ErrorCode::kSuccess;
  const auto step = [&](TnxStatementExecDirectPhase next, FunctionRef<ErrorCode()> work) {
    if (result != ErrorCode::kSuccess) return;
    phase = next;
    result = work();
  };
  step(sedPrepare,
       [&] { return DoPrepare(statement.type, statement.text, statement.prepare_stream); });
  step(sedSetParams, [&] { return DoSetParams(params, statement.set_params_stream); });
  step(sedExec, [&] { return DoExec(cursor, statement.open_mode, statement.exec_stream); });
  Owned rows = std::move(cursor);
  if (statement.get_params_stream != nullptr)
    step(sedGetParams, [&] { return DoGetParams(params, statement.get_params_stream); });
  if (result != ErrorCode::kSuccess) return result;
  phase = sedFree;
  cursor = rows.Release();
  return result;
}

}  // namespace nx
