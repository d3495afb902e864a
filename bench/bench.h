#pragma once

#include <algorithm>
#include <chrono>
#include <limits>
#include <string_view>

#include "engine/base/function_ref.h"

namespace nx {

// Compares a piece of the engine with a peer that does the same work, and prints one line for each
// comparison: name, ours, theirs, ratio. Above 1 ours is better.
class Bench {
 public:
  // Only comparisons whose name begins with the prefix run.
  Bench(std::string_view prefix, bool large) : prefix_(prefix), large_(large) {}

  [[nodiscard]] bool Wants(std::string_view name) const { return name.starts_with(prefix_); }
  // For comparisons that share their preparations: one of those whose names begin so may run.
  [[nodiscard]] bool WantsSomeOf(std::string_view beginning) const {
    return beginning.starts_with(prefix_) || prefix_.starts_with(beginning);
  }
  // Was asked for the ten times larger data sets.
  [[nodiscard]] bool Large() const { return large_; }

  // Runs both in turns, so that a busy moment of the machine hits both, and takes the best round of
  // each. `work` is how much one call does; the figures are nanoseconds for one of it.
  void Compare(std::string_view name, double work, FunctionRef<void()> ours,
               FunctionRef<void()> theirs, int rounds = 7) {
    if (!Wants(name)) return;
    double best_ours = std::numeric_limits<double>::infinity();
    double best_theirs = best_ours;
    for (int i = 0; i < rounds; ++i) {
      best_ours = std::min(best_ours, Time(ours));
      best_theirs = std::min(best_theirs, Time(theirs));
    }
    Report(name, best_ours / work, best_theirs / work);
  }

  // For comparisons that measure themselves. Smaller figures are better.
  void Report(std::string_view name, double ours, double theirs);

  // Nanoseconds.
  static double Time(FunctionRef<void()> work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double, std::nano>(std::chrono::steady_clock::now() - start)
        .count();
  }

 private:
  std::string_view prefix_;
  bool large_;
};

// Keeps a result that nobody reads from being optimised away with the work behind it.
template <typename T>
void Keep(const T& value) {
  asm volatile("" : : "g"(&value) : "memory");
}

}  // namespace nx
