#include "engine/base/thread/thread_context.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <thread>

#include "engine/base/error_testing.h"

namespace nx {
namespace {

class ThreadContextTest : public testing::Test {
 protected:
  ~ThreadContextTest() override {
    SetThreadTimeout(0);
    ExchangeThreadCancelFlag(nullptr);
  }
};

TEST_F(ThreadContextTest, DeadlineHoldsWhileItIsKept) {
  EXPECT_EQ(GetThreadDeadline(), std::nullopt);
  EXPECT_EQ(GetThreadTimeoutRemaining(), std::nullopt);
  SetThreadTimeout(60'000);
  const std::optional<Ticks> deadline = GetThreadDeadline();
  {
    const KeepThreadTimeout outer;
    const KeepThreadTimeout inner;
    SetThreadTimeout(1);
    SetThreadTimeout(0);
    EXPECT_EQ(GetThreadDeadline(), deadline);
    ForceThreadTimeout(1);
    EXPECT_NE(GetThreadDeadline(), deadline);
  }
  // Less than 10 ms are left.
  EXPECT_EQ(CodeOf([] { CheckThreadTimeout(); }), ErrorCode::kTimeout);
  EXPECT_GE(GetThreadTimeoutRemaining(), 1u);
  SetThreadTimeout(60'000);
  EXPECT_EQ(CodeOf([] { CheckThreadTimeout(); }), ErrorCode::kSuccess);
}

TEST_F(ThreadContextTest, CleanUpsRunWithoutCancelAndDeadline) {
  SetThreadTimeout(60'000);
  const std::atomic<bool> cancel = true;
  ExchangeThreadCancelFlag(&cancel);
  {
    const UninterruptedWork clean_up;
    SetThreadTimeout(1);
    EXPECT_EQ(GetThreadTimeoutRemaining(), std::nullopt);
    EXPECT_NO_THROW(CheckThreadTimeout());
  }
  EXPECT_TRUE(IsThreadCancelled());
  EXPECT_NE(GetThreadDeadline(), std::nullopt);
  EXPECT_EQ(ExchangeThreadCancelFlag(nullptr), &cancel);
  EXPECT_FALSE(IsThreadCancelled());
}

TEST_F(ThreadContextTest, ProgressIsReportedAtMostOnceASecond) {
  int outer = 0;
  int inner = 0;
  std::jthread([&] {  // a thread of its own has reported nothing yet
    const ThreadProgress first([&] { ++outer; });
    {
      const ThreadProgress second([&] { ++inner; });
      for (int i = 0; i < 10; ++i) CheckThreadTimeout();
    }
    CheckThreadTimeout();
  })
      .join();
  EXPECT_EQ(inner, 1);
  EXPECT_EQ(outer, 0);
}

TEST(ThreadContextThreadsTest, OtherThreadsCallWorkOff) {
  std::atomic<bool> cancel = false;
  std::jthread worker([&] {
    ExchangeThreadCancelFlag(&cancel);
    ErrorCode code;
    while ((code = CodeOf([] { CheckThreadTimeout(); })) == ErrorCode::kSuccess)
      std::this_thread::yield();
    EXPECT_EQ(code, ErrorCode::kTimeout);
    EXPECT_EQ(GetThreadTimeoutRemaining(), 1u);
    EXPECT_FALSE(IsMainThread());
  });
  cancel = true;
  worker.join();
  EXPECT_TRUE(IsMainThread());
}

// On a thread of its own: the right to raise a priority may be missing afterwards.
TEST(ThreadContextThreadsTest, ARaisedPriorityFallsBackForTheRestOfALongStatement) {
  std::jthread([] {
    const auto thread = static_cast<id_t>(gettid());
    const auto priority_after_3_ms = [&] {
      const Ticks start = NowTicks();
      while (NowTicks() < start + 3) std::this_thread::yield();
      CheckThreadTimeout();
      return getpriority(PRIO_PROCESS, thread);
    };
    if (setpriority(PRIO_PROCESS, thread, -5) != 0) GTEST_SKIP() << "may not raise its priority";
    {
      const ThreadPriorityReduction never(0);
      const ThreadPriorityReduction nested(1);
      EXPECT_EQ(priority_after_3_ms(), -5);
    }
    {
      const ThreadPriorityReduction soon(1);
      EXPECT_EQ(priority_after_3_ms(), 0);
    }
    EXPECT_EQ(getpriority(PRIO_PROCESS, thread), -5);
  }).join();
}

}  // namespace
}  // namespace nx
