#include "engine/base/thread/lock.h"

#include <gtest/gtest.h>

#include <thread>

namespace nx {
namespace {

// Like an engine in a global variable, it ends after the main thread's own variables. The address
// sanitizer sees what is used too late.
struct EndsLast {
  ~EndsLast() { const WriteAccess access(portal); }
  TnxInternalReadWritePortal portal;
} ends_last;

TEST(PortalThreadsTest, WritersAreAloneAndReadersSeeWholeChanges) {
  TnxInternalReadWritePortal portal;
  int first = 0;
  int second = 0;
  const auto work = [&](int seed) {
    for (int i = 0; i < 3000; ++i) {
      if ((i + seed) % 8 == 0) {
        const WriteAccess write(portal);
        const ReadAccess read(portal);  // a writer may read
        ++first;
        const WriteAccess again(portal);
        ++second;
      } else {
        const ReadAccess read(portal);
        const ReadAccess nested(portal);
        ASSERT_EQ(first, second);
      }
    }
  };
  std::vector<std::jthread> threads;
  for (int seed = 0; seed < 6; ++seed) threads.emplace_back(work, seed);
  threads.clear();
  EXPECT_EQ(first, 6 * 375);
}

TEST(PortalTest, AGlobalOneServesToTheEnd) {
  const ReadAccess access(ends_last.portal);
  EXPECT_FALSE(ends_last.portal.HasWriter());
}

TEST(PortalThreadsTest, UpgradeWaitsForOtherReadersAndTellsOfOtherWriters) {
  TnxInternalReadWritePortal portal;
  TnxEvent reading;
  TnxEvent leave;
  std::atomic<bool> left = false;
  std::jthread other([&] {
    {
      const ReadAccess read(portal);
      reading.SignalEvent();
      leave.WaitFor();
      left = true;
    }
  });
  reading.WaitFor();
  {
    const ReadAccess read(portal);
    leave.SignalEvent();
    const WriteAccess write(portal);
    EXPECT_TRUE(left);
    EXPECT_TRUE(write.Undisturbed());
  }
  other.join();

  // Of two that upgrade at once the second one learns of the first.
  std::jthread writer;
  {
    const ReadAccess read(portal);
    writer = std::jthread([&] {
      const ReadAccess also_reads(portal);
      reading.SignalEvent();
      const WriteAccess write(portal);
    });
    reading.WaitFor();
    while (!portal.HasWriter()) std::this_thread::yield();
    const WriteAccess write(portal);
    EXPECT_FALSE(write.Undisturbed());
  }
}

// For the sanitizers.
TEST(PortalThreadsTest, EndsRightAfterTheWriterThatWaitedForTheLastReader) {
  for (int i = 0; i < 200; ++i) {
    auto portal = std::make_unique<TnxInternalReadWritePortal>();
    TnxEvent reading;
    const std::jthread reader([&reading, &shared = *portal] {
      const ReadAccess read(shared);
      reading.SignalEvent();
    });
    reading.WaitFor();
    { const WriteAccess write(*portal); }
    portal.reset();
  }
}

TEST(EventTest, KeepsOneSignalAndTimesOut) {
  TnxEvent event;
  event.SignalEvent();
  event.SignalEvent();
  EXPECT_TRUE(event.WaitForQuietly(0));
  EXPECT_FALSE(event.WaitForQuietly(1));
  EXPECT_THROW(event.WaitFor(1), EnxBaseException);
}

}  // namespace
}  // namespace nx
