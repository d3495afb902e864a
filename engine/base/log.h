#pragma once

#include <cstdint>
#include <string_view>

namespace nx {

enum class TnxLogPriority : uint8_t { lpDebug, lpInfo, lpWarn, lpError, lpFatal };

// Where the engine's components tell what happens to them. Outlives whoever writes; any thread may
// call.
class TnxBaseLog {
 public:
  virtual ~TnxBaseLog() = default;

  // The lines of one text stay together. The number is that of an error, or 0.
  virtual void WriteString(TnxLogPriority priority, std::string_view text, uint32_t number = 0) = 0;
};

}  // namespace nx
