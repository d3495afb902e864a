#include <mutex>
#include <shared_mutex>
#include <thread>
#include <vector>

#include "bench/bench.h"
#include "engine/base/lock.h"

namespace {

constexpr int kReads = 200'000;

template <typename Read>
void OnThreads(int count, Read read) {
  std::vector<std::jthread> threads;
  for (int i = 0; i < count; ++i) {
    threads.emplace_back([&] {
      for (int n = 0; n < kReads; ++n) read();
    });
  }
}

void ComparePortal(nx::Bench& bench, std::string_view name, int threads) {
  nx::TnxInternalReadWritePortal portal;
  std::shared_mutex mutex;
  bench.Compare(
      name, kReads, [&] { OnThreads(threads, [&] { const nx::ReadAccess read(portal); }); },
      [&] { OnThreads(threads, [&] { const std::shared_lock read(mutex); }); });
}

}  // namespace

void base_bench(nx::Bench& bench) {
  ComparePortal(bench, "base.portal.1", 1);
  ComparePortal(bench, "base.portal.8", 8);
}
