/*
 * Drives the lock through cancels, permanent failures and contention, and compares the error codes
 * and the number of clean-ups. Enter turns what Lock throws into a code, and Leave returns the
 * result as Unlock left it. The cases with two threads rely on the cancel flag or an atomic to
 * bring both to the wanted point first.
 */
#include "engine/interface/simple_lock.h"

#include <gtest/gtest.h>

#include <thread>

#include "engine/base/error_testing.h"
#include "engine/base/thread/thread_context.h"

namespace nx {
namespace {

using enum ErrorCode;

class SimpleLockTest : public testing::Test {
 protected:
  ErrorCode Enter() {
    return CodeOf([this] { lock_.Lock(); });
  }
  ErrorCode Leave(ErrorCode result = kSuccess) {
    lock_.Unlock(result);
    return result;
  }

  std::atomic<int> clean_ups_ = 0;
  TnxSimpleLock lock_{[this] { ++clean_ups_; }};
};

TEST_F(SimpleLockTest, ACancelCountsOnce) {
  lock_.Failed(false, false);
  EXPECT_EQ(Enter(), kTimeout);
  // The refusal above used up the cancel but left the lock's flag set. This entry resets it, so
  // the check below passes.
  ASSERT_EQ(Enter(), kSuccess);
  EXPECT_EQ(CodeOf(CheckThreadTimeout), kSuccess);

  SetThreadTimeout(60'000);
  lock_.Failed(false, false);
  EXPECT_EQ(CodeOf(CheckThreadTimeout), kTimeout);
  EXPECT_EQ(Leave(), kTimeout);
  EXPECT_EQ(CodeOf(CheckThreadTimeout), kSuccess);
  EXPECT_EQ(GetThreadDeadline(), std::nullopt);

  ASSERT_EQ(Enter(), kSuccess);
  lock_.Failed(false, false);
  // The result is already an error, so the cancel is used up without changing it, and the next
  // session ends in success.
  EXPECT_EQ(Leave(kKeyViolation), kKeyViolation);
  ASSERT_EQ(Enter(), kSuccess);
  EXPECT_EQ(Leave(), kSuccess);
  EXPECT_EQ(clean_ups_, 0);
}

TEST_F(SimpleLockTest, ASessionInsideAnotherLeavesTheThreadToTheOuterOne) {
  ASSERT_EQ(Enter(), kSuccess);
  lock_.Failed(false, false);
  TnxSimpleLock inner;
  // The inner lock finds the outer one's cancel flag on the thread and puts it back. Its Unlock
  // therefore leaves flag and deadline alone.
  inner.Lock();
  ErrorCode result = kSuccess;
  inner.Unlock(result);
  EXPECT_TRUE(IsThreadCancelled());
  EXPECT_EQ(Leave(), kTimeout);
}

TEST_F(SimpleLockTest, WhoLeavesLastCleansUp) {
  ASSERT_EQ(Enter(), kSuccess);
  ASSERT_EQ(Enter(), kSuccess);
  lock_.Failed(true, false);
  // Only lowers the depth from 2 to 1. The clean-up has to wait for the second Leave.
  EXPECT_EQ(Leave(), kSuccess);
  EXPECT_EQ(clean_ups_, 0);
  EXPECT_EQ(Leave(), kSuccess);
  // The clean-up is done already, so the wait ends at once and the count stays 1.
  lock_.Failed(true, true);
  EXPECT_EQ(clean_ups_, 1);
  EXPECT_EQ(Enter(), kInvalidHandle);
}

TEST_F(SimpleLockTest, AKickBehindACancelCleansUp) {
  lock_.Failed(false, false);
  lock_.Failed(true, false);
  EXPECT_EQ(clean_ups_, 1);
}

TEST_F(SimpleLockTest, OtherThreadsAreRefusedAndMayWaitForTheCleanUp) {
  ASSERT_EQ(Enter(), kSuccess);
  std::jthread other([this] {
    EXPECT_EQ(Enter(), kSystemReentered);
    // Blocks until the main thread leaves. That thread waits for its cancel flag first, so it
    // can't leave before the failure is published.
    lock_.Failed(true, true);
    EXPECT_EQ(clean_ups_, 1);
  });
  while (!IsThreadCancelled()) std::this_thread::yield();
  EXPECT_EQ(Leave(), kSuccess);
}

TEST_F(SimpleLockTest, OfTwoThreadsThatMeetInTheDoorOneCleansUp) {
  for (int round = 1; round <= 100; ++round) {
    TnxSimpleLock lock([this] { ++clean_ups_; });
    std::atomic<bool> busy = false;
    std::jthread client([&] {
      for (ErrorCode result = kSuccess; CodeOf([&] { lock.Lock(); }) == kSuccess; busy = true)
        lock.Unlock(result);
    });
    while (!busy) std::this_thread::yield();
    lock.Failed(true, false);
    // The client may be the one that cleans up, in its last Unlock, so the count is final only
    // after the join. It runs on over the rounds and so equals the round number.
    client.join();
    ASSERT_EQ(clean_ups_, round);
  }
}

}  // namespace
}  // namespace nx
