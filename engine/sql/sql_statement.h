#pragma once

#include <exception>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "engine/server/session/server_statement.h"
#include "engine/sql/prepared_text.h"

namespace nx {

class TnxSqlEngine;

// A text or a stored procedure that a client prepares and runs. Tells extenders and the log of each
// step, and what the steps have written into their streams (see statement_reply.h). The work itself
// is up to PreparedText.
class TnxSqlStatement final : public TnxServerStatement {
 public:
  TnxSqlStatement(TnxSqlEngine& engine, TnxServerDatabase& database, uint32_t timeout)
      : TnxServerStatement(database, timeout), engine_(engine) {}

  void DescribeState(const Inside& inside, InxExceptionDataContainer& data) const override;

 private:
  ErrorCode DoPrepare(TnxStatementType type, std::string_view text, TnxStream* stream) override;
  ErrorCode DoSetParams(const TnxSqlParamList& params, TnxStream* stream) override;
  ErrorCode DoExec(std::shared_ptr<TnxAbstractCursor>& cursor, TnxOpenMode open_mode,
                   TnxStream* stream) override;
  ErrorCode DoGetParams(TnxSqlParamList& params, TnxStream* stream) override;
  ErrorCode DoRun(std::span<const ParameterValue> values, TnxOpenMode open_mode,
                  StatementAnswer& answer) override;
  void DoEnd() noexcept override;

  void Unprepare() noexcept;
  void PrepareText();
  // Each parameter is one that ValueOfParameter takes.
  template <typename Parameters>
  void SetParameters(const Parameters& params);
  struct Failure {
    std::exception_ptr exception;  // null for a refusal
    std::string message;
  };
  // Runs the statement, tells extenders and the log of it, and reports a failure. The stream gets
  // the reply, and may be null.
  [[nodiscard]] ErrorCode Execute(StatementAnswer& answer, TnxOpenMode open_mode, TnxStream* stream,
                                  Failure& failure);
  void RunPrepared(StatementAnswer& answer, TnxOpenMode open_mode, TnxStream* stream);
  // For the exception that is being handled.
  [[nodiscard]] ErrorCode ReportFailure(std::string& message);

  [[nodiscard]] bool RunsProcedure() const { return prepared_ && prepared_->IsProcedure(); }

  TnxSqlEngine& engine_;
  TnxSqlDatabaseProxy* database_ = nullptr;  // null if it has prepared nothing itself
  std::string text_;                         // or the name of the procedure
  std::shared_ptr<PreparedText> prepared_;   // null before Prepare
  std::vector<TypedValue> values_;           // of the parameters
};

}  // namespace nx
