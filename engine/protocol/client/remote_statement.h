#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "engine/interface/abstract_statement.h"
#include "engine/protocol/client/remote_object.h"

namespace nx {

// A statement of another process's engine. The streams get what the server's SQL engine writes.
//
// To execute it with values takes one trip, since its text goes along with them: the server knows
// the text, and has it ready.
class TnxRemoteStatement final : public RemoteTimed<TnxAbstractStatement> {
 public:
  using RemoteTimed::RemoteTimed;

  ErrorCode Prepare(TnxStatementType type, std::string_view text, TnxStream* stream) override;
  ErrorCode SetParams(const TnxSqlParamList& params, TnxStream* stream) override;
  ErrorCode Exec(std::shared_ptr<TnxAbstractCursor>& cursor, TnxOpenMode open_mode,
                 TnxStream* stream) override;
  ErrorCode Run(std::span<const ParameterValue> values, TnxOpenMode open_mode,
                StatementAnswer& answer) override;
  // Sends no request if there are no parameters.
  ErrorCode GetParams(TnxSqlParamList& params, TnxStream* stream) override;

  // What these two change belongs to the server's statement, so that has to run from then on.
  ErrorCode esoOptionSet(std::string_view name, std::string_view value) override;
  HResult CreateInstanceFor(std::string_view path, const InstanceRequest& request,
                            std::shared_ptr<InxInterface>& instance) override;

 private:
  // Takes the rows out of what an execution has answered, and hands that to the caller.
  ErrorCode Finish(ErrorCode code, TnxMemoryStream& output,
                   std::shared_ptr<TnxAbstractCursor>& cursor, TnxStream* stream);

  std::string known_text_;     // what was prepared, unless the server wouldn't know it again
  bool has_settings_ = false;  // of its own in the server
  ResultDictionary last_dictionary_;
};

}  // namespace nx
