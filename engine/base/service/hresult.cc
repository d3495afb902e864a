#include "engine/base/service/hresult.h"

#include "engine/base/service/error_conversion.h"

namespace nx {
namespace {

// 0x8004 marks failures that mean something only to the object itself. Those below 0x200 belong to
// the system.
constexpr uint32_t kOwnFailures = 0x80040000;
constexpr uint32_t kFirstOwnFailure = 0x200;

std::string_view MessageOf(HResult status) {
  switch (status) {
    case HResult::E_NOINTERFACE:
      return "The object doesn't have this interface.";
    case HResult::E_NOTIMPL:
      return "No object can be sent here.";
    case HResult::E_INVALIDARG:
    case HResult::RPC_E_INVALID_PARAMETER:
      return "A value can't be sent.";
    case HResult::CO_E_OBJNOTREG:
      return "Nothing is registered under this identity.";
    case HResult::CO_E_OBJNOTCONNECTED:
      return "The remote object has ended.";
    case HResult::RPC_E_DISCONNECTED:
      return "The connection to the remote object has ended.";
    case HResult::RPC_E_INVALIDMETHOD:
    case HResult::RPC_E_INVALID_DATAPACKET:
      return "The other side knows another version of this interface.";
    default:
      return "A call of a remote object has failed.";
  }
}

}  // namespace

EnxStatusError::EnxStatusError(HResult status) : EnxStatusError(status, MessageOf(status)) {}

void nxCheckStatus(HResult status) {
  if (Failed(status)) throw EnxStatusError(status);
}

HResult nxStatusOfException() noexcept {
  const auto code = static_cast<uint32_t>(nxConvertException());
  if (Failed(HResult{code})) return HResult{code};
  return code >= kFirstOwnFailure && code <= UINT16_MAX ? HResult{kOwnFailures | code}
                                                        : HResult::E_UNEXPECTED;
}

ErrorCode nxErrorCodeOf(HResult status) {
  const auto code = static_cast<uint32_t>(status);
  return code >= (kOwnFailures | kFirstOwnFailure) && code <= (kOwnFailures | UINT16_MAX)
             ? ErrorCode{code & UINT16_MAX}
             : ErrorCode{code};
}

}  // namespace nx
