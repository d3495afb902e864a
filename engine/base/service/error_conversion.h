#pragma once

#include <string>
#include <string_view>

#include "engine/base/error.h"

namespace nx {

class InxExceptionData;
class InxExceptionDataContainer;
class TnxBaseLog;

// Turns the exception that is being handled into its engine error code, for operations that let
// none escape:
//
//   } catch (...) {
//     return nxConvertException(this);
//   }
//
// The text and the data of `source`, the object that failed, are left for the thread, as by
// nxSetMessage: sent along with the code, they make the same exception on the other side. The data
// are written for a peer of the given version, 0 for the thread's own. Never throws.
ErrorCode nxConvertException(const InxExceptionData* source = nullptr, TnxBaseLog* log = nullptr,
                             int32_t version = 0) noexcept;

// While one lives, the log gets the description of `work` with every failure in this thread: a
// table that refuses a row doesn't know for which SQL statement. A failure is logged once, even if
// several objects pass it on, or if the work tries the same again in another way.
class LoggedWork {
 public:
  explicit LoggedWork(const InxExceptionData& work);
  ~LoggedWork();
  LoggedWork(const LoggedWork&) = delete;
  LoggedWork& operator=(const LoggedWork&) = delete;

  // For the conversion: adds the description to that of `source`. False if the failure was the last
  // that was logged.
  bool Describe(std::string_view failure, const InxExceptionData* source,
                InxExceptionDataContainer& data);

 private:
  const InxExceptionData& work_;
  LoggedWork* const outer_;
  std::string last_failure_;
};

// Of the exception that is being handled, as logs and clients know it: "EnxBaseException".
std::string nxExceptionClassName();

}  // namespace nx
