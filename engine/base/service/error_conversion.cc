#include "engine/base/service/error_conversion.h"

#include <cxxabi.h>
#include <fmt/format.h>

#include <cstdlib>
#include <new>
#include <utility>

#include "engine/base/service/exception_log.h"
#include "engine/base/stream/exception_data.h"
#include "engine/base/thread/thread_context.h"

namespace nx {
namespace {

thread_local LoggedWork* work_of_thread = nullptr;

struct Converted {
  ErrorCode code;
  std::string message;                        // empty for the standard one of the code
  std::string what;                           // for the log
  const std::exception* exception = nullptr;  // null when it is none of the standard ones
};

std::string OriginOf(std::string_view class_name, std::string_view what) {
  return nxMakeCustomInfo("Exception.Class", class_name) +
         nxMakeCustomInfo("Exception.Message", what);
}

Converted Unexpected(const std::exception* exception) {
  const std::string what = exception == nullptr ? "" : BreakMarks(exception->what());
  const std::string class_name = nxExceptionClassName();
  return {ErrorCode::kUnexpectedException,
          fmt::format("Unexpected exception object raised: [{}] {}{}", class_name, what,
                      OriginOf(class_name, what)),
          what, exception};
}

Converted Convert() {
  try {
    throw;
  } catch (const PlatformError& e) {
    return Unexpected(&e);
  } catch (const EnxBaseException& e) {
    if (e.Code() == ErrorCode::kSuccess) return {ErrorCode::kNoErrorCode, e.what(), e.what(), &e};
    std::string message = e.ErrorString();
    for (const auto& [name, value] : e.Infos()) message += nxMakeCustomInfo(name, value);
    return {e.Code(), std::move(message), e.what(), &e};
  } catch (const std::system_error& e) {
    return {ErrorCode::kOsError,
            e.what() + nxMakeCustomInfo("OSError", std::to_string(e.code().value())) +
                OriginOf(nxExceptionClassName(), e.what()),
            e.what(), &e};
  } catch (const std::bad_alloc& e) {
    return {ErrorCode::kOutOfMemory, {}, e.what(), &e};
  } catch (const std::exception& e) {
    return Unexpected(&e);
  } catch (...) {
    return Unexpected(nullptr);
  }
}

void AddData(const InxExceptionDataContainer& data, int32_t version, std::string& message) {
  if (data.Values().empty()) return;
  const std::string encoded = data.SaveToString(version == 0 ? GetThreadPeerVersion() : version);
  if (message.empty()) message = kStandardMessageMark;
  message += nxMakeCustomInfo("$ExceptionData$", encoded);
}

void Log(TnxBaseLog& log, const Converted& converted, const InxExceptionData* source,
         InxExceptionDataContainer& data) {
  if (!log.Enabled()) return;
  if (work_of_thread != nullptr && !work_of_thread->Describe(converted.what, source, data)) return;
  auto* const exceptions = dynamic_cast<TnxExceptionLog*>(&log);
  if (exceptions != nullptr && converted.exception != nullptr)
    return exceptions->WriteException(*converted.exception, data);
  const std::string dump = data.Values().empty() ? std::string() : "\r\n" + data.ToString();
  log.WriteString("Exception Cvt: " + converted.what + dump,
                  {TnxLogPriority::lpError, static_cast<uint32_t>(converted.code)});
}

}  // namespace

LoggedWork::LoggedWork(const InxExceptionData& work)
    : work_(work), outer_(std::exchange(work_of_thread, this)) {}

LoggedWork::~LoggedWork() { work_of_thread = outer_; }

bool LoggedWork::Describe(std::string_view failure, const InxExceptionData* source,
                          InxExceptionDataContainer& data) {
  if (failure == last_failure_) return false;
  last_failure_ = failure;
  if (source != &work_) IgnoreFailure([&] { data.AddObject("Work", work_); });
  return true;
}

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
  InxExceptionDataContainer data("ExceptionData");
  // A failure while the data are described must not hide the error itself.
  IgnoreFailure([&] { converted = Convert(); });
  if (source != nullptr) {
    IgnoreFailure([&] {
      source->FillExceptionData(data);
      AddData(data, version, converted.message);
    });
  }
  if (log != nullptr) IgnoreFailure([&] { Log(*log, converted, source, data); });
  // Sets the message last, since an exception inside the log would clear it.
  return nxSetMessage(converted.code, std::move(converted.message));
}

}  // namespace nx
