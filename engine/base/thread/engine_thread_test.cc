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

TEST(EngineThreadsTest, SelfFreeingOnesLetGoOfWhatTheyHold) {
  const auto held = std::make_shared<int>();
  {
    SelfFreeingThreads threads;
    for (int i = 0; i < 20; ++i) threads.Start("short", nullptr, [held](const std::stop_token&) {});
    EXPECT_THROW(threads.Start(
                     "failing", [held] { throw std::out_of_range("port"); }, nullptr),
                 std::out_of_range);
    threads.WaitUntilNone();
    EXPECT_EQ(held.use_count(), 1);
    threads.Start("long", nullptr, [held](const std::stop_token& stop) {
      while (!stop.stop_requested()) std::this_thread::yield();
    });
    EXPECT_EQ(threads.Count(), 1u);
  }
  EXPECT_EQ(held.use_count(), 1);
}

TEST(EngineThreadsTest, TimersGoOnAfterFailuresAndEndAtOnce) {
  const TnxSimpleTimerThread slow("slow", 1h, [] { ADD_FAILURE(); });
  const TnxSimpleTimerThread never("never", 0ms, [] { ADD_FAILURE(); });
  TnxEvent called;
  const TnxSimpleTimerThread timer("timer", 1ms, [&called, calls = 0]() mutable {
    if (++calls == 5) called.SignalEvent();
    throw std::runtime_error("again");
  });
  EXPECT_TRUE(called.WaitForQuietly(10'000));
}

}  // namespace
}  // namespace nx
