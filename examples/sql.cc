// nx_sql runs SQL on the tables of a folder or of a server, and shows how a program uses either: an
// EmbeddedEngine or a NetworkEngine, a Connection for each thread, and a Query for each statement.

#include <fmt/format.h>
#include <semaphore.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <deque>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <iterator>
#include <optional>
#include <string>
#include <system_error>
#include <thread>
#include <vector>

#include "engine/base/process_settings.h"
#include "engine/base/text.h"
#include "engine/host/connection.h"
#include "engine/host/query.h"
#include "engine/host/result_printer.h"
#include "engine/protocol/client/network_engine.h"
#include "engine/sql/host/embedded_engine.h"
#include "engine/sql/host/script_splitter.h"
#include "examples/key_file.h"

namespace {

constexpr std::string_view kUsage =
    "Usage: nx_sql [--tsv] [--keep-going] FOLDER [FILE...]\n"
    "       nx_sql [--tsv] [--keep-going] --server SERVER --key-file KEY ALIAS [FILE...]\n"
    "Runs the SQL of the files, or of standard input, on the tables in FOLDER, or on those that\n"
    "a server offers under ALIAS. All that uses the variables of a DECLARE runs as one text, when\n"
    "the input has ended; it prints the rows of its last statement.\n"
    "  --tsv            prints nothing but rows, with tabs between their values\n"
    "  --keep-going     goes on after an error\n"
    "  --server SERVER  such as 192.168.1.5, or school@192.168.1.5:22000\n"
    "  --key-file KEY   the server's login.key\n"
    "  -Disable30900LocaleFixes  makes tables in the form of older servers\n";

// While this lives, Ctrl-C ends the reading of input and calls off the statement that runs.
class Interruption {
 public:
  explicit Interruption(const nx::Connection& connection) {
    sem_init(&wake_, 0, 0);
    // A signal handler may do next to nothing, so a thread does the calling off.
    canceller_ = std::jthread([&connection] {
      while (sem_wait(&wake_) != 0) continue;
      if (happened_) connection.Cancel();
    });
    struct sigaction action = {};
    action.sa_handler = [](int) {
      happened_ = true;
      sem_post(&wake_);
    };
    for (const int signal : {SIGINT, SIGTERM, SIGPIPE}) sigaction(signal, &action, nullptr);
  }
  ~Interruption() { sem_post(&wake_); }

  static bool Happened() { return happened_; }

 private:
  static inline sem_t wake_;
  static inline std::atomic<bool> happened_ = false;
  std::jthread canceller_;
};

using Statement = nx::ScriptSplitter::Statement;

// The statements of a file or of standard input.
class Script {
 public:
  Script(std::istream& input, std::string_view name) : input_(input), name_(name) {}

  [[nodiscard]] const std::string& Name() const { return name_; }
  // None at the end, or when there is a problem.
  std::optional<Statement> Next() {
    while (statements_.empty() && !ended_) ReadLine();
    if (statements_.empty()) return std::nullopt;
    Statement next = std::move(statements_.front());
    statements_.pop_front();
    return next;
  }
  // After a mistyped statement, which may be the beginning of a block. Passes over the rest of that
  // and gives the line of its end, or 0. Who types at a terminal isn't kept waiting for the end.
  int LeaveOutBlock() {
    if (&input_ == &std::cin && isatty(STDIN_FILENO) != 0) return 0;
    while (!ended_) ReadLine();
    const auto end = std::ranges::find_if(statements_, &Statement::ends_unknown_block);
    if (end == statements_.end()) return 0;
    const int line = end->line;
    statements_.erase(statements_.begin(), end + 1);
    return line;
  }
  // Why not all could be read; empty when it could.
  [[nodiscard]] const std::string& Problem() const { return problem_; }

 private:
  void ReadLine() {
    std::string line;
    ++lines_;
    if (std::getline(input_, line)) {
      if (nx::AsciiPrefix(line) == line.size() || nx::ToUtf8(nx::ToUtf16(line)) == line)
        return Add(splitter_.AddLine(line));
      problem_ = fmt::format("{}, line {}: the text isn't in UTF-8", name_, lines_);
    } else if (!input_.eof() || (&input_ == &std::cin && std::ferror(stdin) != 0)) {
      problem_ = fmt::format("{} can't be read", name_);
    } else {
      Add(splitter_.Finish());
    }
    ended_ = true;
  }
  void Add(std::vector<Statement> statements) {
    std::ranges::move(statements, std::back_inserter(statements_));
  }

  std::istream& input_;
  std::string name_;
  nx::ScriptSplitter splitter_;
  std::deque<Statement> statements_;
  int lines_ = 0;
  bool ended_ = false;
  std::string problem_;
};

struct Shell {
  void Run(nx::TnxAbstractDatabase& database, std::string_view text) const {
    const auto start = std::chrono::steady_clock::now();
    nx::Query query = nx::Query::RunOnce(database, text);
    if (tsv) {
      if (query.HasRows()) nx::PrintTabSeparated(query, stdout);
      return;
    }
    for (const std::string& line : query.Log()) fmt::print("{}\n", line);
    const int64_t rows = query.HasRows() ? nx::PrintAligned(query, stdout) : query.RowsAffected();
    const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
    fmt::print("({} row{}{}, {:.1f} ms)\n", rows, rows == 1 ? "" : "s",
               query.HasRows() ? "" : " changed", time.count());
  }

  void RunAll(nx::TnxAbstractDatabase& database, Script script) {
    while (GoesOn()) {
      const std::optional<Statement> statement = script.Next();
      if (!statement) break;
      try {
        Run(database, statement->text);
        // Whoever reads a pipe may have seen enough.
        if (std::fflush(stdout) != 0 && errno != EPIPE)
          throw std::system_error(errno, std::generic_category(), "The output can't be written");
      } catch (const std::exception& error) {
        Fail(fmt::format("{}, statement in line {}: {}", script.Name(), statement->line,
                         nx::MessageInScript(nx::PlainMessage(error), *statement)));
        const auto* const ours = dynamic_cast<const nx::EnxBaseException*>(&error);
        lost = std::ferror(stdout) != 0 ||
               (ours != nullptr && ours->Code() == nx::ErrorCode::kCommunicationLost);
        if (!GoesOn() || !nx::IsMistyped(statement->text)) continue;
        if (const int last = script.LeaveOutBlock(); last > 0)
          Fail(fmt::format("{}: nothing ran up to line {}, where that block ends", script.Name(),
                           last));
      }
    }
    if (!script.Problem().empty()) Fail(script.Problem());
  }

  void Fail(std::string_view message) {
    std::fflush(stdout);
    fmt::print(stderr, "{}\n", message);
    failed = true;
  }
  [[nodiscard]] bool GoesOn() const {
    return !Interruption::Happened() && !lost && (keep_going || !failed);
  }

  // The files, or standard input where there are none.
  void RunFiles(const nx::Connection& connection, std::span<const std::string> files) {
    const Interruption interruption(connection);
    if (files.empty()) RunAll(connection.Database(), {std::cin, "standard input"});
    for (auto path = files.begin(); path != files.end() && GoesOn(); ++path) {
      std::ifstream file(*path);
      RunAll(connection.Database(), {file, *path});
    }
    int32_t level = 0;
    if (!Interruption::Happened() && !lost &&
        connection.Database().TransactionGetLevel(level) == nx::ErrorCode::kSuccess)
      Fail("The last transaction has no COMMIT, so its changes are undone");
  }

  bool tsv = false;
  bool keep_going = false;
  bool failed = false;
  bool lost = false;  // the server, or who reads the output
};

struct Options {
  std::string server;
  std::string key_file;
  std::vector<std::string> paths;
  nx::ProcessSettings settings;
};

// False for what isn't understood.
bool Read(std::span<char*> arguments, Shell& shell, Options& options) {
  for (size_t i = 0; i < arguments.size(); ++i) {
    const std::string_view argument = arguments[i];
    if (argument == "--tsv") {
      shell.tsv = true;
    } else if (argument == "--keep-going") {
      shell.keep_going = true;
    } else if (nx::nxIsCmdLineSwitch(argument, "Disable30900LocaleFixes")) {
      options.settings.disable_locale_fixes = true;
    } else if (!argument.starts_with('-')) {
      options.paths.emplace_back(argument);
    } else if (++i == arguments.size()) {
      return false;
    } else if (argument == "--server") {
      options.server = arguments[i];
    } else if (argument == "--key-file") {
      options.key_file = arguments[i];
    } else {
      return false;
    }
  }
  return !options.paths.empty() && options.server.empty() == options.key_file.empty();
}

nx::Connection ConnectTo(nx::NetworkEngine& engine, const Options& options) {
  try {
    return {engine.Server(), options.paths[0], nx::Connection::kTimeout, nx::Connection::kAlias};
  } catch (const nx::EnxBaseException& error) {
    if (error.Code() != nx::ErrorCode::kUnknownUser) throw;
    throw std::runtime_error(
        fmt::format("{} doesn't accept the key in {}", options.server, options.key_file));
  }
}

void Run(Shell& shell, Options& options) {
  const std::span files = std::span(options.paths).subspan(1);
  if (!options.server.empty()) options.settings.login_key = ReadKeyFile(options.key_file);
  nx::SetProcessSettings(options.settings);
  if (options.server.empty()) {
    std::filesystem::create_directories(options.paths[0]);
    nx::EmbeddedEngine engine;
    const nx::Connection connection(engine.Server(),
                                    std::filesystem::absolute(options.paths[0]).string());
    return shell.RunFiles(connection, files);
  }
  nx::NetworkEngine engine(options.server);
  shell.RunFiles(ConnectTo(engine, options), files);
}

}  // namespace

int main(int argc, char** argv) {
  Shell shell;
  Options options;
  if (!Read(std::span(argv + 1, argv + argc), shell, options)) {
    fmt::print(stderr, "{}", kUsage);
    return 2;
  }
  try {
    Run(shell, options);
  } catch (const std::exception& error) {
    shell.Fail(nx::PlainMessage(error));
  }
  return Interruption::Happened() ? 128 + SIGINT : shell.failed ? 1 : 0;
}
