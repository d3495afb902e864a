#include "engine/base/thread/engine_thread.h"

#include <gtest/gtest.h>

#include <atomic>
#include <stdexcept>

#include "engine/base/thread/lock.h"

namespace nx {
namespace {

using namespace std::chrono_literals;

TEST(EngineThreadsTest, IsReadyWhenItIsMade) {
  bool prepared = false;
  std::thread::id prepared_on;
  std::thread::id worked_on;
  {
    const TnxInitThread thread(
        "a name that is too long",
        [&] {
          prepared = true;
          prepared_on = std::this_thread::get_id();
        },
        [&](const std::stop_token& stop) {
          worked_on = std::this_thread::get_id();
          while (!stop.stop_requested()) std::this_thread::yield();
          throw std::runtime_error("nobody learns of it");
        });
    EXPECT_TRUE(prepared);
  }
  EXPECT_EQ(prepared_on, worked_on);
  EXPECT_NE(worked_on, std::this_thread::get_id());
}

TEST(EngineThreadsTest, FailedStartsReachTheMaker) {
  std::atomic<bool> worked = false;
  const auto make = [&] {
    const TnxInitThread thread(
        "t", [] { throw std::out_of_range("port"); },
        [&](const std::stop_token&) { worked = true; });
  };
  EXPECT_THROW(make(), std::out_of_range);
  EXPECT_FALSE(worked);
}

TEST(EngineThreadsTest, TimersGoOnAfterFailuresAndEndAtOnce) {
  TnxEvent called;
  std::atomic<int> calls = 0;
  {
    const TnxSimpleTimerThread timer("timer", 1ms, [&] {
      if (++calls == 3) called.SignalEvent();
      throw std::runtime_error("again");
    });
    called.WaitFor();
  }
  const int last = calls;
  for (const std::chrono::milliseconds interval : {std::chrono::milliseconds(1h), 0ms}) {
    const TnxSimpleTimerThread slow("slow", interval, [&] { ++calls; });
  }
  EXPECT_EQ(calls, last);
}

}  // namespace
}  // namespace nx
