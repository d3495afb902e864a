/*
 * Moves the settings of transports to and from storage: a configuration holds a priority as its
 * number, a stream as its name. A number out of range in a configuration is reported there and
 * replaced by the default, whereas an unknown name in a stream throws.
 */
#include "engine/protocol/transport/setting_values.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>

#include "engine/base/text.h"

namespace nx {
namespace {

// The index of a name is the value of its enumerator, so both lists must keep the same order:
// tpNormal is 3 in each.
constexpr std::string_view kNames[] = {"tpIdle",   "tpLowest",  "tpLower",       "tpNormal",
                                       "tpHigher", "tpHighest", "tpTimeCritical"};

}  // namespace

int64_t LoadNumber(TnxBaseComponentConfiguration& config, std::string_view name, int64_t otherwise,
                   int64_t least, int64_t most) {
  const int64_t number = config.GetValue(name, Variant(otherwise)).ToInt64();
  if (number >= least && number <= most) return number;
  config.AppendErrorText(fmt::format("{} can't be {}", name, number));
  return otherwise;
}

ThreadPriority LoadPriority(TnxBaseComponentConfiguration& config, std::string_view name,
                            ThreadPriority otherwise) {
  const auto number = static_cast<int64_t>(otherwise);
  // Seven names allow 0 to 6, so a stored 7 is reported and `otherwise` comes back.
  return static_cast<ThreadPriority>(LoadNumber(config, name, number, 0, std::size(kNames) - 1));
}

void SavePriority(TnxBaseComponentConfiguration& config, std::string_view name,
                  ThreadPriority priority) {
  config.SetValue(name, Variant(static_cast<int32_t>(priority)));
}

ThreadPriority ReadPriority(TnxReader& reader) {
  const std::string name = reader.ReadString();
  const auto* const found = std::ranges::find_if(
      kNames, [&](std::string_view known) { return EqualIgnoringAsciiCase(name, known); });
  if (found == std::end(kNames)) throw EnxReadError("A thread priority is unknown");
  return static_cast<ThreadPriority>(found - kNames);
}

void WritePriority(TnxWriter& writer, ThreadPriority priority) {
  writer.WriteString(kNames[static_cast<size_t>(priority)]);
}

}  // namespace nx
