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

// A loop may log for ever. So the log ends where it has several megabytes, which are counted now
// and then.
void StatementLog::Add(std::string_view text) {
  constexpr std::string_view kEnd = "[000000]  The log is full and ends here";
  constexpr size_t kMostBytes = 16 << 20;
  constexpr size_t kLinesBetweenCounts = 1024;
  constexpr size_t kLongLine = 1 << 16;
  if (!lines_.empty() && lines_.back() == kEnd) return;
  const Ticks now = NowTicks();
  const Ticks before = std::exchange(last_line_, now);
  const size_t blanks = text.empty() ? 1 : 2 * level_;
  lines_.push_back(
      fmt::format("[{:06}] {:{}}{}", before == 0 ? 0 : now - before, "", blanks, text));
  if (lines_.size() % kLinesBetweenCounts != 0 && text.size() < kLongLine) return;
  size_t bytes = 0;
  for (const std::string& line : lines_) bytes += sizeof(line) + line.size();
  if (bytes > kMostBytes) lines_.emplace_back(kEnd);
}

}  // namespace nx
