#pragma once

#include <cstdint>
#include <limits>
#include <string_view>
#include <utility>

#include "engine/base/service/component.h"

namespace nx {

// What the settings of transports name for their threads. It is kept for who asks, and changes
// nothing.
enum class ThreadPriority : uint8_t {
  tpIdle,
  tpLowest,
  tpLower,
  tpNormal,
  tpHigher,
  tpHighest,
  tpTimeCritical,
};

// A configuration holds its number, and a stream its name: "tpNormal".
ThreadPriority LoadPriority(TnxBaseComponentConfiguration& config, std::string_view name,
                            ThreadPriority otherwise);
void SavePriority(TnxBaseComponentConfiguration& config, std::string_view name,
                  ThreadPriority priority);
// Throws EnxReadError for a name that isn't one.
ThreadPriority ReadPriority(TnxReader& reader);
void WritePriority(TnxWriter& writer, ThreadPriority priority);

// A number from the least to the most. Any other one is reported to who loads the configuration,
// and `otherwise` stays.
int64_t LoadNumber(TnxBaseComponentConfiguration& config, std::string_view name, int64_t otherwise,
                   int64_t least, int64_t most);
template <typename T>
T LoadNumber(TnxBaseComponentConfiguration& config, std::string_view name, T otherwise) {
  using Limits = std::numeric_limits<T>;
  return static_cast<T>(LoadNumber(config, name, otherwise, Limits::min(), Limits::max()));
}
// Throws EnxReadError for a number that T can't hold.
template <typename T>
T ReadNumber(TnxReader& reader) {
  const int64_t number = reader.ReadInt64();
  if (!std::in_range<T>(number)) throw EnxReadError("A setting is out of range");
  return static_cast<T>(number);
}

}  // namespace nx
