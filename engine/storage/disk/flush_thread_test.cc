#include "engine/storage/disk/flush_thread.h"

#include <gtest/gtest.h>

#include <array>
#include <atomic>

#include "engine/base/failing_memory_testing.h"
#include "engine/base/thread/lock.h"

namespace nx {
namespace {

using namespace std::chrono_literals;

struct Request final : TnxFlushRequest {
  void FlushFile() noexcept override {
    begun.SignalEvent();
    may_end.WaitFor();
    ended = true;
  }

  TnxEvent begun;
  TnxEvent may_end;
  std::atomic<bool> ended = false;
};

TEST(FlushThreadsTest, ADequeuedFileIsNotSyncedAnyMore) {
  TnxFlushThread thread(0ms, 1h);
  Request running;
  Request waiting;
  thread.EnqueueFlush(running);
  running.begun.WaitFor();
  thread.EnqueueFlush(waiting);
  thread.DequeueFlush(waiting);
  running.may_end.SignalEvent();
  thread.DequeueFlush(running);
  EXPECT_TRUE(running.ended);
  EXPECT_FALSE(waiting.begun.WaitForQuietly(20));
}

TEST(FlushThreadsTest, FilesAreSyncedInTheOrderOfTheirRequests) {
  TnxFlushThread thread(0ms, 1h);
  Request busy;
  Request quiet;
  thread.EnqueueFlush(busy);
  busy.begun.WaitFor();
  thread.EnqueueFlush(quiet);
  Request later;
  thread.EnqueueFlush(later);
  later.may_end.SignalEvent();
  busy.may_end.SignalEvent();
  quiet.begun.WaitFor();
  EXPECT_FALSE(later.ended);
  quiet.may_end.SignalEvent();
  for (Request* const request : {&later, &quiet}) thread.DequeueFlush(*request);
}

TEST(FlushThreadsTest, RequestsPutASyncOffButNotForEver) {
  TnxFlushThread patient(1h, 1h);
  TnxFlushThread thread(1h, 0ms);
  Request request;
  patient.EnqueueFlush(request);
  EXPECT_FALSE(request.begun.WaitForQuietly(20));
  patient.DequeueFlush(request);
  thread.EnqueueFlush(request);
  request.begun.WaitFor();
  request.may_end.SignalEvent();
  thread.DequeueFlush(request);
}

TEST(FlushThreadsTest, ManyRequestsAreTakenWithoutMemory) {
  TnxFlushThread thread(1h, 1h);
  std::array<Request, 100> requests;
  {
    const FailingMemory memory(0);
    for (Request& request : requests) thread.EnqueueFlush(request);
  }
  for (Request& request : requests) thread.DequeueFlush(request);
  EXPECT_FALSE(FailingMemory::HasFailed());
}

// Otherwise two busy files would keep the queue from running empty, and be synced without a pause.
TEST(FlushThreadsTest, ARequestThatComesDuringASyncWaitsItsOwnTime) {
  TnxFlushThread thread(1h, 20ms);
  Request first;
  Request second;
  thread.EnqueueFlush(first);
  thread.EnqueueFlush(second);
  first.begun.WaitFor();
  const auto again = std::chrono::steady_clock::now();
  thread.EnqueueFlush(first);
  second.may_end.SignalEvent();
  first.may_end.SignalEvent();
  first.begun.WaitFor();
  EXPECT_GE(std::chrono::steady_clock::now() - again, 20ms);
  first.may_end.SignalEvent();
  thread.DequeueFlush(first);
}

}  // namespace
}  // namespace nx
