#pragma once

#include <exception>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "engine/server/session/server_statement.h"
#include "engine/sql/known_texts.h"
#include "engine/sql/routine/procedure.h"

namespace nx {

class TnxSqlEngine;

// A text or a stored procedure that a client prepares and runs. It keeps its tables and its plan
// from one run to the next, without being in anybody's way meanwhile.
//
// The answer of Exec, in numbers of 4 bytes; a text is its length and its bytes in the ANSI code
// page. The stream is left at the mark, from where ReadAnswer goes on.
//
//   with rows:     cursor ID, dictionary | live (1 byte), index (from version 20000 on), tail
//   without rows:  0 | rows affected, tail
//   tail:          records read, count of log lines, each as a text
//   a failure:     its message as a text, and nothing else; likewise behind Prepare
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
  void PrepareStoredProc();
  void LoadStoredProc();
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
  StatementAnswer RunPrepared(TnxOpenMode open_mode, TnxStream* stream);
  void RunWithTables(StatementResult& result);
  // The answer's rows are still apart, and may be null.
  void WriteReply(const StatementAnswer& answer, TnxServerBaseCursor* rows, TnxStream& stream);
  void WriteDescription(const TnxServerBaseCursor& rows, int32_t version, TnxStream& stream);
  // For the exception that is being handled.
  [[nodiscard]] ErrorCode ReportFailure(std::string& message);

  TnxSqlEngine& engine_;
  TnxSqlDatabaseProxy* database_ = nullptr;
  std::string text_;  // or the name of the procedure
  // Null before Prepare. One that runs a stored procedure has no block. The procedure is loaded
  // again after a routine has changed.
  std::shared_ptr<PreparedText> prepared_;
  [[nodiscard]] bool RunsProcedure() const { return prepared_ && !prepared_->block; }
  std::unique_ptr<TnxSqlCREATEPROC> procedure_;
};

}  // namespace nx
