#include "engine/base/process_settings.h"

#include <atomic>

#include "engine/base/error.h"
#include "engine/base/text.h"

namespace nx {
namespace {

ProcessSettings current;
std::atomic<bool> fixed = false;

}  // namespace

void SetProcessSettings(const ProcessSettings& settings) {
  if (fixed.exchange(true)) throw EnxBaseException("The process settings are in use already");
  current = settings;
}

const ProcessSettings& GetProcessSettings() {
  if (!fixed.load(std::memory_order_relaxed)) fixed = true;
  return current;
}

bool nxIsCmdLineSwitch(std::string_view argument, std::string_view name) {
  return (argument.starts_with('-') || argument.starts_with('/')) &&
         EqualIgnoringAsciiCase(argument.substr(1), name);
}

}  // namespace nx
