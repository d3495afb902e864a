#include "engine/sql/tree/statement_log.h"

namespace nx {

void StatementLog::SetLogging(bool on) {
  if (on == std::exchange(logging_, on)) return;
  lines_.clear();
  last_line_ = 0;
  Log("Engine version: {:5.4f} {}", nxEngineVersion / 10000.0, "Release");
}

void StatementLog::SetVerbose(bool on) {
  verbose_ = on;
  if (!on) return;
  SetLogging(true);
  Log("Verbose=ON");
}

void StatementLog::Add(std::string_view text) {
  const Ticks now = NowTicks();
  const Ticks before = std::exchange(last_line_, now);
  const size_t blanks = text.empty() ? 1 : 2 * level_;
  lines_.push_back(
      fmt::format("[{:06}] {:{}}{}", before == 0 ? 0 : now - before, "", blanks, text));
}

}  // namespace nx
