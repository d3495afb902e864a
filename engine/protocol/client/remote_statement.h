#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "engine/interface/abstract_statement.h"
#include "engine/protocol/client/remote_object.h"

namespace nx {

// A statement of another process's engine. The streams get what the server's SQL engine writes.
class TnxRemoteStatement final : public RemoteTimed<TnxAbstractStatement> {
 public:
  using RemoteTimed::RemoteTimed;

  ErrorCode Prepare(TnxStatementType type, std::string_view text, TnxStream* stream) override;
  ErrorCode SetParams(const TnxSqlParamList& params, TnxStream* stream) override;
  ErrorCode Exec(std::shared_ptr<TnxAbstractCursor>& cursor, TnxOpenMode open_mode,
                 TnxStream* stream) override;
  // Sends no request if there are no parameters.
  ErrorCode GetParams(TnxSqlParamList& params, TnxStream* stream) override;
};

}  // namespace nx
