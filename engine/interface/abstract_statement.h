#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "engine/interface/abstract_database.h"
#include "engine/interface/statement_reply.h"

namespace nx {

struct ParameterValue;

// True for a single query or change without switches and "#" tables. From the moment when a client
// has prepared such a text, its database knows it, and has it ready for who sends it again.
[[nodiscard]] bool StaysKnown(std::string_view text);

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
  // see either as bytes. In this process there are no bytes then, unless extenders want them, and a
  // remote engine is asked in a single trip.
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
