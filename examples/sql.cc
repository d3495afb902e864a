// nx_sql runs SQL on the tables of a folder, and shows how a program embeds the engine: an
// EmbeddedEngine, a Connection for each thread, and a Query for each statement.

#include <fmt/format.h>
#include <semaphore.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <string>
#include <thread>
#include <vector>

#include "engine/host/connection.h"
#include "engine/host/query.h"
#include "engine/host/result_printer.h"
#include "engine/sql/host/embedded_engine.h"
#include "engine/sql/host/script_splitter.h"

namespace {

constexpr std::string_view kUsage =
    "Usage: nx_sql [--tsv] [--keep-going] FOLDER [FILE...]\n"
    "Runs the SQL of the files, or of standard input, on the tables in FOLDER.\n"
    "  --tsv         prints nothing but rows, with tabs between their values\n"
    "  --keep-going  goes on after an error\n";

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

  void RunAll(nx::TnxAbstractDatabase& database, std::istream& input, std::string_view name) {
    nx::ScriptSplitter splitter;
    for (std::string line; GoesOn() && input;) {
      const auto statements =
          std::getline(input, line) ? splitter.AddLine(line) : splitter.Finish();
      for (auto statement = statements.begin(); statement != statements.end() && GoesOn();
           ++statement) {
        try {
          Run(database, statement->text);
          std::fflush(stdout);
        } catch (const std::exception& error) {
          Fail(fmt::format("{}, statement in line {}: {}", name, statement->line,
                           nx::PlainMessage(error)));
        }
      }
    }
  }

  void Fail(std::string_view message) {
    std::fflush(stdout);
    fmt::print(stderr, "{}\n", message);
    failed = true;
  }
  [[nodiscard]] bool GoesOn() const { return !Interruption::Happened() && (keep_going || !failed); }

  bool tsv = false;
  bool keep_going = false;
  bool failed = false;
};

}  // namespace

int main(int argc, char** argv) {
  Shell shell;
  std::vector<std::string> paths;
  for (const std::string_view argument : std::span(argv + 1, argv + argc)) {
    if (argument == "--tsv") {
      shell.tsv = true;
    } else if (argument == "--keep-going") {
      shell.keep_going = true;
    } else {
      paths.emplace_back(argument);
    }
  }
  if (paths.empty() ||
      std::ranges::any_of(paths, [](auto& path) { return path.starts_with('-'); })) {
    fmt::print(stderr, "{}", kUsage);
    return 2;
  }

  try {
    std::filesystem::create_directories(paths[0]);
    nx::EmbeddedEngine engine;
    const nx::Connection connection(engine.Server(), std::filesystem::absolute(paths[0]).string());
    const Interruption interruption(connection);
    if (paths.size() == 1) shell.RunAll(connection.Database(), std::cin, "standard input");
    for (size_t i = 1; i < paths.size() && shell.GoesOn(); ++i) {
      std::ifstream file(paths[i]);
      if (!file) shell.Fail(fmt::format("{} can't be read", paths[i]));
      shell.RunAll(connection.Database(), file, paths[i]);
    }
  } catch (const std::exception& error) {
    shell.Fail(nx::PlainMessage(error));
  }
  return Interruption::Happened() ? 128 + SIGINT : shell.failed ? 1 : 0;
}
