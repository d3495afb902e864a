#pragma once

#include <optional>
#include <string>

#include "engine/base/service/hresult.h"
#include "engine/base/stream/value_stream.h"

namespace nx {

// An error as the methods of kSafecall interfaces hand it to their caller, in another process too.
struct ErrorInfo {
  Guid interface_id{};
  std::u16string source{};
  std::u16string description{};
  std::u16string help_file{};
  int32_t help_context = 0;
  friend bool operator==(const ErrorInfo&, const ErrorInfo&) = default;
};
// The error of the calling thread; null if there is none.
const ErrorInfo* GetErrorInfo();
void SetErrorInfo(std::optional<ErrorInfo> info);

//   vaNil, or the identity, source, description, help file, help context
void WriteErrorInfo(TnxWriter& writer, const ErrorInfo* info);
std::optional<ErrorInfo> ReadErrorInfo(TnxReader& reader);

// For the exception that is being handled by a method of such an interface: leaves its text as the
// thread's error, unless the method has left one itself, and returns its status.
HResult LeaveErrorInfo() noexcept;
// For the caller of such a method: throws what the status and the thread's error say.
[[noreturn]] void RaiseErrorInfo(HResult status);

}  // namespace nx
