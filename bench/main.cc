/*
 * Hands the last argument other than --large to nx::Bench as its prefix, and puts the process
 * settings in place before RunAll starts.
 */
#include <fmt/format.h>

#include <cstdio>
#include <string_view>

#include "bench/bench.h"
#include "engine/base/process_settings.h"

void RunAll(nx::Bench& bench);

void nx::Bench::Report(std::string_view name, double ours, double theirs) {
  // A last column above 1 means that ours took less time: 100 against 200 gives 2.00.
  fmt::print("{:<32} {:>12.1f} {:>12.1f} {:>8.2f}\n", name, ours, theirs, theirs / ours);
  std::fflush(stdout);
}

int main(int argc, char** argv) {
  std::string_view prefix;
  bool large = false;
  for (int i = 1; i < argc; ++i) {
    const std::string_view argument = argv[i];
    if (argument == "--large") {
      large = true;
    } else {
      prefix = argument;
    }
  }
  nx::ProcessSettings settings;
  settings.login_key.assign(64, 'k');  // transports want one
  nx::SetProcessSettings(settings);
  nx::Bench bench(prefix, large);
  RunAll(bench);
}
