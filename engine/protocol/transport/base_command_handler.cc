#include "engine/protocol/transport/base_command_handler.h"

#include "engine/base/error.h"

namespace nx {

ErrorCode TnxBaseCommandHandler::bchAddSession(TnxBaseTransport& /*transport*/,
                                               const Login& /*login*/, TnxSessionID& /*session*/,
                                               int32_t& /*server_version*/) {
  return nxSetMessage(ErrorCode::kNotSupported,
                      "bchAddSession not supported by TnxBaseCommandHandler");
}

ErrorCode TnxBaseCommandHandler::RemoveSession(TnxBaseTransport& /*transport*/,
                                               TnxSessionID /*session*/) {
  return ErrorCode::kSuccess;
}

void TnxBaseCommandHandler::SessionFailed(TnxBaseTransport& /*transport*/,
                                          TnxSessionID /*session*/) {}

void TnxBaseCommandHandler::ProcessMessage(const TnxDataMessage& /*message*/) {}

}  // namespace nx
