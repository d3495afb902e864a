#pragma once

#include <exception>

#include "engine/base/service/log.h"
#include "engine/base/stream/exception_data.h"

namespace nx {

// A log that takes exceptions as they are. Other logs get a text with the message, and with all
// that is known of the object that failed.
class TnxExceptionLog : public TnxBaseLog {
 public:
  // `object` describes what failed, and is empty where nobody knows it. Both end with the call.
  virtual void WriteException(const std::exception& exception,
                              const InxExceptionDataContainer& object) = 0;
};

}  // namespace nx
