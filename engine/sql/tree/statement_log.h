#pragma once

#include <fmt/format.h>

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/base/thread/thread_context.h"

namespace nx {

// The log of a run, for the client. A text that begins with #L+ or #V+ asks for it.
//
// A line is formatted only when it is wanted. Call Logging or Verbose first where the arguments
// themselves take time, such as the text of a node.
class StatementLog {
 public:
  // Indents the lines by two more blanks as long as it lives.
  class Indent {
   public:
    explicit Indent(StatementLog& log) : log_(log) { ++log_.level_; }
    ~Indent() { --log_.level_; }
    Indent(const Indent&) = delete;
    Indent& operator=(const Indent&) = delete;

   private:
    StatementLog& log_;
  };

  void SetLogging(bool on);
  // Switches logging on as well.
  void SetVerbose(bool on);
  [[nodiscard]] bool Logging() const { return logging_; }
  [[nodiscard]] bool Verbose() const { return logging_ && verbose_; }

  template <typename... Arguments>
  void Log(fmt::format_string<Arguments...> format, Arguments&&... arguments) {
    if (Logging()) Add(fmt::format(format, std::forward<Arguments>(arguments)...));
  }
  template <typename... Arguments>
  void LogVerbose(fmt::format_string<Arguments...> format, Arguments&&... arguments) {
    if (Verbose()) Add(fmt::format(format, std::forward<Arguments>(arguments)...));
  }

  // Each line begins with the milliseconds since the previous one: "[000012] ".
  [[nodiscard]] const std::vector<std::string>& Lines() const { return lines_; }
  void Clear() { lines_.clear(); }

 private:
  void Add(std::string_view text);

  bool logging_ = false;
  bool verbose_ = false;
  size_t level_ = 0;
  Ticks last_line_ = 0;
  std::vector<std::string> lines_;
};

}  // namespace nx
