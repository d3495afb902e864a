#pragma once

#include <memory>
#include <string_view>

#include "engine/interface/abstract_database.h"

namespace nx {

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
  // Executes with these values, one for each parameter: a single trip where the engine is remote.
  // They are for this run alone, so Exec and GetParams need others first.
  virtual ErrorCode ExecWith(const TnxSqlParamList& params,
                             std::shared_ptr<TnxAbstractCursor>& cursor, TnxOpenMode open_mode,
                             TnxStream* stream) {
    const ErrorCode code = SetParams(params, nullptr);
    return code == ErrorCode::kSuccess ? Exec(cursor, open_mode, stream) : code;
  }
  virtual ErrorCode GetParams(TnxSqlParamList& params, TnxStream* stream) = 0;

  void FillExceptionData(InxExceptionDataContainer& data) const final {
    TnxAbstractTimeoutObject::FillExceptionData(data);
    data.AddObject("Database", Database());
    DescribeIfInside(data);
  }

 protected:
  TnxAbstractStatement(TnxAbstractDatabase& database, uint32_t timeout)
      : TnxAbstractTimeoutObject(ObjectKind::kStatement, database, timeout) {}
};

}  // namespace nx
