// nx_sql runs SQL on the tables of a folder or of a server, and shows how a program uses either: an
// EmbeddedEngine or a NetworkEngine, a Connection for each thread, and a Query for each statement.

#include <fmt/format.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <string>
#include <system_error>
#include <utility>
#include <vector>

#include "engine/base/process_settings.h"
#include "engine/base/text.h"
#include "engine/host/connection.h"
#include "engine/host/query.h"
#include "engine/host/result_printer.h"
#include "engine/protocol/client/network_engine.h"
#include "engine/sql/host/embedded_engine.h"
#include "engine/sql/host/script_splitter.h"
#include "examples/command_line.h"
#include "examples/interruption.h"
#include "examples/key_file.h"

namespace {

constexpr std::string_view kUsage =
    "Usage: nx_sql [--tsv] [--keep-going] FOLDER [FILE...]\n"
    "       nx_sql [--tsv] [--keep-going] --server SERVER --key-file KEY ALIAS [FILE...]\n"
    "Runs the SQL of the files, or of standard input, on the tables in FOLDER, or on those that\n"
    "a server offers under ALIAS. All that uses the variables of a DECLARE runs as one text, when\n"
    "the input has ended; it prints the rows of its last statement.\n"
    "At a terminal Ctrl-C ends the statement, and long values are cut.\n"
    "  --tsv            prints nothing but rows, with tabs between their values\n"
    "  --keep-going     goes on after an error, or behind the transaction that it has undone\n"
    "  --server SERVER  such as 192.168.1.5, or 192.168.1.5:22000\n"
    "  --key-file KEY   the server's login.key\n"
    "  -Disable30900LocaleFixes  makes tables in the form of older servers\n";

constexpr std::string_view kWelcome =
    "Type SQL. A \";\" ends a statement, Ctrl-C gives one up, and Ctrl-D ends the program.\n"
    "What follows a DECLARE runs at the end. SELECT TABLE_NAME FROM #TABLES; lists the tables.\n";

constexpr std::string_view kCutLine =
    "A terminal cuts long lines, and this one may have lost its end. So nothing runs until you\n"
    "press Ctrl-C. Then type it in shorter lines, or write it to a file: nx_sql ... FILE\n";

constexpr std::string_view kMistyped =
    "This has a mistake, so nothing of its block will run. The END or an empty line ends it.\n";

constexpr std::string_view kOpenText =
    "This still belongs to a text that has no closing quote yet. Ctrl-C gives it up.\n";

constexpr std::string_view kNotUtf8 =
    "This line isn't in UTF-8, so the statement was left out. Type it again.\n";

using Statement = nx::ScriptSplitter::Statement;
using Statements = std::vector<Statement>;

// The statements of a file or of standard input.
class Script {
 public:
  // `typed` at a terminal.
  Script(std::istream& input, std::string_view name, bool typed)
      : input_(input), name_(name), typed_(typed) {}

  [[nodiscard]] const std::string& Name() const { return name_; }
  [[nodiscard]] bool AtEnd() const { return at_end_; }

  // The statements that the next line completes, or those that are left at the end. None after an
  // interruption. Throws if the rest can't run.
  Statements Next() {
    if (typed_ && !Interruption::WaitForLine()) return {};
    std::string line;
    if (!std::getline(input_, line)) return Interruption::Signal() == 0 ? Finish() : Statements();
    ++lines_;
    if (typed_ && (is_cut_ || line.size() >= kTerminalLine)) {
      if (!std::exchange(is_cut_, true)) fmt::print(stderr, "{}", kCutLine);
      return {};
    }
    if (nx::AsciiPrefix(line) == line.size() || nx::ToUtf8(nx::ToUtf16(line)) == line)
      return typed_ ? AddTyped(line) : splitter_.AddLine(line);
    if (!typed_)
      throw std::runtime_error(
          fmt::format("{}, line {}: the text isn't in UTF-8, so the rest of the script didn't run",
                      name_, lines_));
    // Some terminals take only the last byte of a letter away.
    fmt::print(stderr, "{}", kNotUtf8);
    BeginAnew();
    return {};
  }
  // At a terminal: forgets what was typed and hasn't run.
  void BeginAnew() {
    splitter_ = {};
    is_cut_ = false;
  }

 private:
  // The bytes of the longest line that a terminal hands over. It drops the rest without a word.
  static constexpr size_t kTerminalLine = 4095;

  Statements Finish() {
    at_end_ = true;
    if (!input_.eof() || (&input_ == &std::cin && std::ferror(stdin) != 0))
      throw std::runtime_error(fmt::format("{} can't be read", name_));
    // It may lack its WHERE. What is kept since a DECLARE may belong to it.
    if (typed_ && (is_cut_ || splitter_.IsInStatement()))
      throw std::runtime_error("The last statement has no \";\", so it didn't run");
    return splitter_.Finish();
  }
  Statements AddTyped(std::string_view line) {
    const bool was_mistyped = splitter_.IsInMistyped();
    Statements statements = splitter_.AddLine(line);
    // Who ends a line so expects a result.
    if (splitter_.IsInQuotes() && nx::Trim(line).ends_with(';'))
      fmt::print(stderr, "{}", kOpenText);
    if (!splitter_.IsInMistyped()) return statements;
    if (!was_mistyped) fmt::print(stderr, "{}", kMistyped);
    // In a pasted block more follows soon, even if a slow network hands it over in parts.
    constexpr int kPause = 300;
    pollfd input = {STDIN_FILENO, POLLIN, 0};
    return line.empty() && poll(&input, 1, kPause) == 0 ? splitter_.Finish() : statements;
  }

  std::istream& input_;
  std::string name_;
  bool typed_;
  nx::ScriptSplitter splitter_;
  int lines_ = 0;
  bool is_cut_ = false;  // a typed line, whose statement may go on in any of the next ones
  bool at_end_ = false;
};

// The columns of the terminal on which the file appears, or 0.
size_t TerminalWidth(std::FILE* file) {
  constexpr size_t kUsual = 80;
  if (isatty(fileno(file)) == 0) return 0;
  winsize size = {};
  ioctl(fileno(file), TIOCGWINSZ, &size);
  return size.ws_col == 0 ? kUsual : size.ws_col;
}

// A message for a terminal. Its lines may end with a carriage return.
void PrintLines(std::string_view message) {
  constexpr std::string_view kEnds = "\r\n";
  while (!message.empty()) {
    const std::string_view line = message.substr(0, message.find_first_of(kEnds));
    if (!line.empty()) fmt::print(stderr, "{}\n", nx::VisibleText(line));
    message.remove_prefix(std::min(line.size() + 1, message.size()));
  }
}

bool IsInTransaction(const nx::Connection& connection) {
  int32_t level = 0;
  const auto ask = [&] {
    try {
      return connection.Database().TransactionGetLevel(level);
    } catch (const nx::EnxBaseException& refusal) {
      return refusal.Code();
    }
  };
  nx::ErrorCode code = ask();
  // A cancel that came too late for its statement refuses the next call.
  if (code == nx::ErrorCode::kTimeout) code = ask();
  return code == nx::ErrorCode::kSuccess;
}

class Shell {
 public:
  bool tsv = false;
  bool keep_going = false;

  // The files, or standard input where there are none.
  void RunFiles(const nx::Connection& connection, std::span<const std::string> files) {
    Interruption interruption(connection);
    typed_ = files.empty() && isatty(STDIN_FILENO) != 0;
    if (typed_) fmt::print(stderr, "{}", kWelcome);
    if (files.empty()) RunAll(connection, {std::cin, "standard input", typed_}, interruption);
    for (auto path = files.begin(); path != files.end() && GoesOn(); ++path) {
      std::ifstream file(*path);
      RunAll(connection, {file, *path, false}, interruption);
    }
    if (Interruption::Signal() == 0 && !lost_ && IsInTransaction(connection))
      Fail("The last transaction has no COMMIT, so its changes are undone");
  }

  void Fail(std::string_view message) {
    failed_ = true;
    if (Interruption::Signal() == SIGPIPE) return;
    std::fflush(stdout);
    if (TerminalWidth(stderr) > 0) return PrintLines(message);
    fmt::print(stderr, "{}\n", message);
  }
  [[nodiscard]] bool Failed() const { return failed_; }

 private:
  void RunAll(const nx::Connection& connection, Script script, Interruption& interruption) try {
    while (GoesOn() && !script.AtEnd()) {
      for (const Statement& statement : script.Next()) {
        if (GoesOn() && Interruption::Signal() == 0) RunOne(connection, script, statement);
      }
      if (!typed_ || Interruption::Signal() != SIGINT) continue;
      interruption.Forget();
      script.BeginAnew();
      (void)IsInTransaction(connection);
      fmt::print(stderr, "\n");  // the terminal has shown "^C" in the line that was begun
    }
  } catch (const std::runtime_error& problem) {
    Fail(problem.what());
  }

  void RunOne(const nx::Connection& connection, const Script& script, const Statement& statement) {
    if (PassesOver(script, statement)) return;
    try {
      Run(connection.Database(), statement.text);
      // Whoever reads a pipe may have seen enough.
      if (std::fflush(stdout) != 0 && errno != EPIPE)
        throw std::system_error(errno, std::generic_category(), "The output can't be written");
      // An INSERT leaves a transaction open, and to ask would take as long as the INSERT.
      if (statement.word != nx::Token("INSERT")) in_transaction_ = IsInTransaction(connection);
    } catch (const std::exception& error) {
      const std::string message = nx::PlainMessage(error);
      std::string shown = message;
      if (!typed_) {
        std::string lines = fmt::format("line {}", statement.line);
        if (statement.last_line > statement.line)
          lines += fmt::format(" up to line {}", statement.last_line);
        shown = fmt::format("{}, statement in {}: {}", script.Name(), lines,
                            nx::MessageInScript(message, statement));
      }
      if (const size_t width = TerminalWidth(stderr); width > 0)
        shown += '\n' + nx::ShowPlace(message, statement.text, width);
      Fail(shown);
      const auto* const ours = dynamic_cast<const nx::EnxBaseException*>(&error);
      lost_ = std::ferror(stdout) != 0 ||
              (ours != nullptr && ours->Code() == nx::ErrorCode::kCommunicationLost);
      if (!GoesOn()) return;
      FollowFailure(connection, statement, message);
    }
  }

  void Run(nx::TnxAbstractDatabase& database, std::string_view text) const {
    const auto start = std::chrono::steady_clock::now();
    nx::Query query = nx::Query::RunOnce(database, text);
    if (tsv) {
      if (query.HasRows()) nx::PrintTabSeparated(query, stdout);
      return;
    }
    const size_t width = TerminalWidth(stdout);
    for (const std::string& line : query.Log())
      fmt::print("{}\n", width > 0 ? nx::VisibleText(line) : line);
    const int64_t rows =
        query.HasRows() ? nx::PrintAligned(query, stdout, width) : query.RowsAffected();
    const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
    fmt::print("({} row{}{}, {:.1f} ms)\n", rows, rows == 1 ? "" : "s",
               query.HasRows() ? "" : " changed", time.count());
  }

  // Most errors undo the transaction, and one that wasn't begun can't be undone. What is written up
  // to its COMMIT would then be committed statement by statement, so it is passed over.
  void FollowFailure(const nx::Connection& connection, const Statement& statement,
                     std::string_view message) {
    constexpr std::string_view kUndone = "The transaction is undone";
    const bool was_open = std::exchange(in_transaction_, IsInTransaction(connection));
    if (in_transaction_) return;
    if (was_open && message.find(kUndone) == message.npos) Fail(kUndone);
    passes_over_ =
        statement.word == nx::Token("START") || (was_open && !EndsTransaction(statement));
    if (passes_over_) Fail("Nothing runs up to the next START TRANSACTION, COMMIT or ROLLBACK");
  }

  static bool EndsTransaction(const Statement& statement) {
    constexpr std::array kWords = {nx::Token("COMMIT"), nx::Token("ROLLBACK"), nx::Token("END")};
    return std::ranges::count(kWords, statement.word) > 0;
  }

  // Whether the statement belongs to a transaction that has failed, or to a mistyped routine.
  bool PassesOver(const Script& script, const Statement& statement) {
    if (!statement.is_body) {
      passes_over_ &= statement.word != nx::Token("START");
      if (!passes_over_) return false;
      passes_over_ = !EndsTransaction(statement);
    }
    const bool ends = statement.is_body || !passes_over_;
    if (!typed_ && ends)
      Fail(fmt::format("{}: nothing ran up to line {}", script.Name(), statement.last_line));
    else if (typed_)
      Fail(ends ? "Up to here nothing ran. What follows does"
                : "This didn't run, since the transaction has failed. ROLLBACK ends it");
    return true;
  }

  [[nodiscard]] bool GoesOn() const {
    const int signal = Interruption::Signal();
    if (lost_) return false;
    return typed_ ? signal == 0 || signal == SIGINT : signal == 0 && (keep_going || !failed_);
  }

  bool typed_ = false;  // the statements, at a terminal
  bool failed_ = false;
  bool lost_ = false;  // the server, or who reads the output
  bool in_transaction_ = false;
  bool passes_over_ = false;  // what belongs to a transaction that has failed
};

struct Options {
  std::string server;
  std::string key_file;
  std::vector<std::string> paths;
  nx::ProcessSettings settings;
};

Options Read(const CommandLine& arguments, Shell& shell) {
  Options options;
  options.paths =
      arguments.Read({{"--tsv", &shell.tsv},
                      {"--keep-going", &shell.keep_going},
                      {"--server", &options.server},
                      {"--key-file", &options.key_file},
                      {"-Disable30900LocaleFixes", &options.settings.disable_locale_fixes}});
  if (!options.server.empty() && options.key_file.empty())
    arguments.Refuse("With --server, --key-file must name the server's login.key");
  if (options.server.empty() && !options.key_file.empty())
    arguments.Refuse("With --key-file, --server must name a server");
  if (options.paths.empty() || options.paths[0].empty())
    arguments.Refuse(options.server.empty() ? "The folder with the tables is missing"
                                            : "The alias is missing: nx_server's is KTData");
  return options;
}

nx::Connection ConnectTo(nx::NetworkEngine& engine, const Options& options) {
  try {
    return {engine.Server(), options.paths[0], nx::Connection::kTimeout, nx::Connection::kAlias};
  } catch (const nx::EnxBaseException& error) {
    using enum nx::ErrorCode;
    if (error.Code() == kServerNotFound && error.OSError() != 0)
      throw std::runtime_error(
          fmt::format("Can't reach {}: {}", options.server,
                      std::generic_category().message(static_cast<int>(error.OSError()))));
    if (error.Code() == kUnknownUser)
      throw std::runtime_error(
          fmt::format("{} doesn't accept the key in {}", options.server, options.key_file));
    if (error.Code() == kUnknownDatabase || error.Code() == kInvalidAliasName)
      throw std::runtime_error(
          fmt::format("{} has no alias \"{}\"", options.server, options.paths[0]));
    throw;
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
  // A write beyond the limit of `ulimit -f` fails, in place of ending the program.
  std::signal(SIGXFSZ, SIG_IGN);
  Shell shell;
  Options options = Read({argc, argv, kUsage}, shell);
  try {
    Run(shell, options);
  } catch (const std::exception& error) {
    shell.Fail(nx::PlainMessage(error));
  }
  const int signal = Interruption::Signal();
  return signal != 0 ? 128 + signal : shell.Failed() ? 1 : 0;
}
