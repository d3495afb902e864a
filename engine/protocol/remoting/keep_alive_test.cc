#include "engine/protocol/remoting/keep_alive.h"

#include <gtest/gtest.h>

#include <future>

namespace nx {
namespace {

TEST(KeepAliveTest, CallsInOrderWhatIsntCancelled) {
  std::string called;
  std::promise<void> done;
  const Ticks begin = NowTicks();
  {
    TnxKeepAliveQueue queue(20);
    queue.Add([&] { called += 'a'; });
    const auto second = queue.Add([&] { called += 'b'; });
    queue.Add([&] { throw SilentAbort(); });
    queue.Add([&] {
      called += 'd';
      done.set_value();
    });
    queue.Cancel(second);
    done.get_future().wait();
  }
  EXPECT_EQ(called, "ad");
  EXPECT_GE(NowTicks() - begin, 10u);
}

TEST(KeepAliveTest, ItsEndWaitsForNothing) {
  const auto held = std::make_shared<int>();
  {
    TnxKeepAliveQueue queue(3600000);
    queue.Add([held] {});
    queue.Add([held] {});
  }
  EXPECT_EQ(held.use_count(), 1);
}

}  // namespace
}  // namespace nx
