#include "engine/protocol/remoting/error_info.h"

#include <utility>

namespace nx {
namespace {

thread_local std::optional<ErrorInfo> error_info;

std::string TextOfException() {
  try {
    throw;
  } catch (const EnxBaseException& error) {
    return error.ProcessedErrorString();
  } catch (const std::exception& error) {
    return error.what();
  } catch (...) {
    return {};
  }
}

}  // namespace

const ErrorInfo* GetErrorInfo() { return error_info ? &*error_info : nullptr; }
void SetErrorInfo(std::optional<ErrorInfo> info) { error_info = std::move(info); }

void WriteErrorInfo(TnxWriter& writer, const ErrorInfo* info) {
  if (info == nullptr) return writer.WriteValue(ValueTag::vaNil);
  writer.WriteGuid(info->interface_id);
  writer.WriteWideString(info->source);
  writer.WriteWideString(info->description);
  writer.WriteWideString(info->help_file);
  writer.WriteInteger(info->help_context);
}

std::optional<ErrorInfo> ReadErrorInfo(TnxReader& reader) {
  if (reader.NextValue() == ValueTag::vaNil) {
    reader.ReadValue();
    return std::nullopt;
  }
  ErrorInfo info;
  info.interface_id = reader.ReadGuid();
  info.source = reader.ReadWideString();
  info.description = reader.ReadWideString();
  info.help_file = reader.ReadWideString();
  info.help_context = reader.ReadInteger();
  return info;
}

HResult LeaveErrorInfo() noexcept {
  IgnoreFailure([] {
    if (!error_info) error_info = ErrorInfo{.description = ToUtf16(TextOfException())};
  });
  return nxStatusOfException();
}

void RaiseErrorInfo(HResult status) {
  const std::string text = error_info ? ToUtf8(error_info->description) : std::string();
  const ErrorCode code = nxErrorCodeOf(status);
  if (static_cast<HResult>(code) != status) throw EnxBaseException(code, text);
  if (text.empty()) throw EnxStatusError(status);
  throw EnxStatusError(status, text);
}

}  // namespace nx
