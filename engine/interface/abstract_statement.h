#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/interface/abstract_database.h"

namespace nx {

class TnxMemoryStream;
struct ParameterValue;

// What a run of a statement gives.
struct StatementAnswer {
  std::shared_ptr<TnxAbstractCursor> rows;  // the caller's to close; null where there are none
  bool live = false;                        // the rows are a view of the table itself
  int32_t rows_affected = 0;                // 0 where there are rows
  int32_t records_read = 0;
  std::vector<std::string> log;  // of a text that begins with #L+
};

// The answer with these rows whose other parts the reply of Exec says. Closes the rows if the reply
// is damaged.
StatementAnswer ReadAnswer(std::shared_ptr<TnxAbstractCursor> rows, TnxMemoryStream& reply);

// One SQL text or stored procedure of a database, prepared once and run any number of times.
//
// Each step writes its answer, or the text of its failure, into the stream, which may be null.
class TnxAbstractStatement : public TnxAbstractTimeoutObject {
 public:
  [[nodiscard]] TnxAbstractDatabase& Database() const {
    return static_cast<TnxAbstractDatabase&>(*Parent());
  }

  virtual ErrorCode Prepare(TnxStatementType type, std::string_view text, TnxStream* stream) = 0;
  virtual ErrorCode SetParams(const TnxSqlParamList& params, TnxStream* stream) = 0;
  // Rows come as a cursor, which is the caller's to close; otherwise it is null.
  virtual ErrorCode Exec(std::shared_ptr<TnxAbstractCursor>& cursor, TnxOpenMode open_mode,
                         TnxStream* stream) = 0;
  virtual ErrorCode GetParams(TnxSqlParamList& params, TnxStream* stream) = 0;

  // SetParams and Exec in one step, for programs that have values and want an answer, and needn't
  // see either as bytes. A single trip where the engine is remote.
  //
  // Needs a value for each parameter. They are for this run alone, so Exec and GetParams need
  // others first. The answer counts only after success.
  virtual ErrorCode Run(std::span<const ParameterValue> values, TnxOpenMode open_mode,
                        StatementAnswer& answer);

  void FillExceptionData(InxExceptionDataContainer& data) const final {
    TnxAbstractTimeoutObject::FillExceptionData(data);
    data.AddObject("Database", Database());
    DescribeIfInside(data);
  }

 protected:
  TnxAbstractStatement(TnxAbstractDatabase& database, uint32_t timeout)
      : TnxAbstractTimeoutObject(ObjectKind::kStatement, database, timeout) {}

 private:
  bool has_values_ = false;  // of an earlier Run
};

}  // namespace nx
