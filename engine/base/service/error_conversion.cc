#include "engine/base/service/error_conversion.h"

#include <cxxabi.h>
#include <fmt/format.h>

#include <cstdlib>
#include <new>

#include "engine/base/service/log.h"
#include "engine/base/stream/exception_data.h"
#include "engine/base/thread/thread_context.h"

namespace nx {
namespace {

struct Converted {
  ErrorCode code;
  std::string message;  // empty for the standard one of the code
  std::string what;     // for the log
};

std::string OriginOf(std::string_view class_name, std::string_view what) {
  return nxMakeCustomInfo("Exception.Class", class_name) +
         nxMakeCustomInfo("Exception.Message", what);
}

Converted Unexpected(std::string_view message) {
  const std::string what = BreakMarks(message);
  const std::string class_name = nxExceptionClassName();
  return {ErrorCode::kUnexpectedException,
          fmt::format("Unexpected exception object raised: [{}] {}{}", class_name, what,
                      OriginOf(class_name, what)),
          what};
}

Converted Convert() {
  try {
    throw;
  } catch (const PlatformError& e) {
    return Unexpected(e.what());
  } catch (const EnxBaseException& e) {
    if (e.Code() == ErrorCode::kSuccess) return {ErrorCode::kNoErrorCode, e.what(), e.what()};
    std::string message = e.ErrorString();
    for (const auto& [name, value] : e.Infos()) message += nxMakeCustomInfo(name, value);
    return {e.Code(), std::move(message), e.what()};
  } catch (const std::system_error& e) {
    return {ErrorCode::kOsError,
            e.what() + nxMakeCustomInfo("OSError", std::to_string(e.code().value())) +
                OriginOf(nxExceptionClassName(), e.what()),
            e.what()};
  } catch (const std::bad_alloc& e) {
    return {ErrorCode::kOutOfMemory, {}, e.what()};
  } catch (const std::exception& e) {
    return Unexpected(e.what());
  } catch (...) {
    return Unexpected("");
  }
}

// Adds the data to the message and returns them as lines for the log.
std::string AddData(const InxExceptionData& source, int32_t version, std::string& message) {
  InxExceptionDataContainer data("ExceptionData");
  source.FillExceptionData(data);
  if (data.Values().empty()) return {};
  const std::string encoded = data.SaveToString(version == 0 ? GetThreadPeerVersion() : version);
  if (message.empty()) message = kStandardMessageMark;
  message += nxMakeCustomInfo("$ExceptionData$", encoded);
  return "\r\n" + data.ToString();
}

}  // namespace

std::string nxExceptionClassName() {
  const std::type_info* type = abi::__cxa_current_exception_type();
  const std::unique_ptr<char, decltype(&std::free)> demangled(
      abi::__cxa_demangle(type->name(), nullptr, nullptr, nullptr), &std::free);
  const std::string_view name = demangled != nullptr ? demangled.get() : type->name();
  constexpr std::string_view kOwn = "nx::";
  return std::string(name.substr(name.starts_with(kOwn) ? kOwn.size() : 0));
}

ErrorCode nxConvertException(const InxExceptionData* source, TnxBaseLog* log,
                             int32_t version) noexcept {
  Converted converted{ErrorCode::kOutOfMemory, {}, {}};
  // A failure while the data are described must not hide the error itself.
  IgnoreFailure([&] { converted = Convert(); });
  if (source != nullptr)
    IgnoreFailure([&] { converted.what += AddData(*source, version, converted.message); });
  if (log != nullptr) {
    IgnoreFailure([&] {
      log->WriteString("Exception Cvt: " + converted.what,
                       {TnxLogPriority::lpError, static_cast<uint32_t>(converted.code)});
    });
  }
  // Sets the message last, since an exception inside the log would clear it.
  return nxSetMessage(converted.code, std::move(converted.message));
}

}  // namespace nx
