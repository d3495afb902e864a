#pragma once

#include <memory>
#include <span>
#include <string_view>

#include "engine/base/service/state_component.h"
#include "engine/interface/abstract_statement.h"

namespace nx {

class TnxServerDatabase;

// A statement in this process: the frame around the four steps that the SQL engine implements.
// They run in the session, tell the extenders and convert their exceptions themselves.
class TnxServerStatement : public TnxAbstractStatement {
 public:
  [[nodiscard]] TnxServerDatabase& ServerDatabase() const;

  ErrorCode Prepare(TnxStatementType type, std::string_view text, TnxStream* stream) final;
  ErrorCode SetParams(const TnxSqlParamList& params, TnxStream* stream) final;
  ErrorCode Exec(std::shared_ptr<TnxAbstractCursor>& cursor, TnxOpenMode open_mode,
                 TnxStream* stream) final;
  ErrorCode GetParams(TnxSqlParamList& params, TnxStream* stream) final;
  ErrorCode Run(std::span<const ParameterValue> values, TnxOpenMode open_mode,
                StatementAnswer& answer) final;

 protected:
  TnxServerStatement(TnxServerDatabase& database, uint32_t timeout);

  virtual ErrorCode DoPrepare(TnxStatementType type, std::string_view text, TnxStream* stream) = 0;
  virtual ErrorCode DoSetParams(const TnxSqlParamList& params, TnxStream* stream) = 0;
  virtual ErrorCode DoExec(std::shared_ptr<TnxAbstractCursor>& cursor, TnxOpenMode open_mode,
                           TnxStream* stream) = 0;
  virtual ErrorCode DoGetParams(TnxSqlParamList& params, TnxStream* stream) = 0;
  // Called while no extender hears of the steps.
  virtual ErrorCode DoRun(std::span<const ParameterValue> values, TnxOpenMode open_mode,
                          StatementAnswer& answer) = 0;
  // True if the engine has made the statement for one run of a text, and ends it then.
  [[nodiscard]] bool RunsOnce() const { return runs_once_; }

 private:
  friend class TnxServerDatabase;

  ErrorCode RunDirect(const DirectStatement& statement, std::shared_ptr<TnxAbstractCursor>& cursor,
                      TnxStatementExecDirectPhase& phase);

  bool runs_once_ = false;
};

// Where a server engine gets its statements from. The server engine depends on it.
class TnxBaseSqlEngine : public TnxStateComponent {
 public:
  // The server engine is about to stop; its sessions and tables are still there.
  virtual void PrepareShutdown() = 0;
  // Called in the database's session. Throws when it fails.
  virtual std::shared_ptr<TnxServerStatement> StatementAlloc(TnxServerDatabase& database,
                                                             uint32_t timeout) = 0;
};

}  // namespace nx
