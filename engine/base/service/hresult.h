#pragma once

#include <cstdint>
#include <string_view>

#include "engine/base/error.h"

namespace nx {

// How operations on objects of other processes report their outcome. From 0x80000000 on it is a
// failure; S_FALSE is a success that says no. The values are sent to peers.
enum class [[nodiscard]] HResult : uint32_t;
enum class HResult : uint32_t {
  S_OK = 0,
  S_FALSE = 1,
  E_NOTIMPL = 0x80004001,
  E_NOINTERFACE = 0x80004002,
  E_UNEXPECTED = 0x8000FFFF,
  E_HANDLE = 0x80070006,
  E_INVALIDARG = 0x80070057,
  CO_E_OBJNOTREG = 0x800401FB,
  CO_E_OBJISREG = 0x800401FC,
  CO_E_OBJNOTCONNECTED = 0x800401FD,
  RPC_E_INVALID_DATAPACKET = 0x80010009,
  RPC_E_INVALID_PARAMETER = 0x80010010,
  RPC_E_INVALIDMETHOD = 0x80010107,
  RPC_E_DISCONNECTED = 0x80010108,
  RPC_E_VERSION_MISMATCH = 0x80010110,
  RPC_E_INVALID_HEADER = 0x80010111,
  RPC_E_INVALID_OBJREF = 0x8001011D,
};

constexpr bool Failed(HResult status) { return static_cast<uint32_t>(status) >= 0x80000000; }

// Reports a failed status by an exception, whose error code is the status.
class EnxStatusError : public EnxBaseException {
 public:
  explicit EnxStatusError(HResult status);
  EnxStatusError(HResult status, std::string_view message)
      : EnxBaseException(static_cast<ErrorCode>(status), message) {}
  [[nodiscard]] HResult Status() const { return static_cast<HResult>(Code()); }
};

// Throws EnxStatusError for every failure.
void nxCheckStatus(HResult status);

// The status that tells a peer of the exception being handled. An engine error keeps its code in
// the low 16 bits, where nxErrorCodeOf finds it again.
HResult nxStatusOfException() noexcept;
ErrorCode nxErrorCodeOf(HResult status);

}  // namespace nx
