// nx_sqltest runs files of SQL tests, several at a time. docs/guide/sql_tests.md has their format.

#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <mutex>
#include <span>
#include <thread>
#include <vector>

#include "engine/base/process_settings.h"
#include "sqltest/test_run.h"

namespace {

namespace fs = std::filesystem;

// The path itself, or the *.test files in it and below.
void AddFiles(const fs::path& path, std::vector<fs::path>& files) {
  // A path that is no folder is added whatever its extension, even if nothing exists there.
  // RunTestFile then reports it as a failure of that file.
  if (!fs::is_directory(path)) return files.push_back(path);
  for (const fs::directory_entry& entry : fs::recursive_directory_iterator(path)) {
    if (entry.path().extension() == ".test") files.push_back(entry.path());
  }
}

}  // namespace

int main(int argc, char** argv) {
  std::vector<fs::path> files;
  int64_t shown_failures = 5;
  bool remote = false;
  for (const std::string_view argument : std::span(argv + 1, argv + argc)) {
    if (argument == "--all") {
      shown_failures = INT64_MAX;
    } else if (argument == "--remote") {
      remote = true;
    } else {
      AddFiles(argument, files);
    }
  }
  if (files.empty()) {
    fmt::print(stderr,
               "Usage: nx_sqltest [--all] [--remote] PATH...\n"
               "  --all     shows every failure\n"
               "  --remote  runs them over the network, on a server in this process\n");
    return 2;
  }
  // These settings hold for the whole process, so they are made before a worker thread starts.
  nx::SetProcessSettings({.login_key = std::string(64, 'k')});
  // A folder is walked in no specified order. Sorting makes the order in which files are started
  // the same on each run.
  std::ranges::sort(files);

  std::atomic<size_t> next = 0;
  std::mutex mutex;  // guards the counts and the output
  int64_t passed = 0;
  int64_t failed = 0;
  const auto work = [&] {
    // Each atomic increment claims one index, so no file is run twice. A thread ends when its
    // index is past the last file.
    for (size_t i = next++; i < files.size(); i = next++) {
      const nx::TestReport report = nx::RunTestFile(files[i], shown_failures, remote);
      // The lock is taken only after the file has run, so tests overlap while the report of one
      // file stays in one piece.
      const std::lock_guard lock(mutex);
      for (const std::string& failure : report.failures) fmt::print("{}\n\n", failure);
      if (report.failed > 0)
        fmt::print("{}: {} of {} failed\n\n", files[i].string(), report.failed,
                   report.failed + report.passed);
      std::fflush(stdout);
      passed += report.passed;
      failed += report.failed;
    }
  };
  {
    // hardware_concurrency may return 0, which becomes 1 thread; 8 cores and 3 files make 3. The
    // list isn't empty here, as clamp needs. Leaving this block joins the threads, so the counts
    // are read below without the lock.
    std::vector<std::jthread> threads(
        std::clamp<size_t>(std::thread::hardware_concurrency(), 1, files.size()));
    for (std::jthread& thread : threads) thread = std::jthread(work);
  }
  fmt::print("{} passed, {} failed\n", passed, failed);
  return failed == 0 ? 0 : 1;
}
