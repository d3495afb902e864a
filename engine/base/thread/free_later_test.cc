#include "engine/base/thread/free_later.h"

#include <gtest/gtest.h>

#include <cstdlib>

namespace nx {
namespace {

// A host may keep its engine in a global, which ends after the statics that came into use later.
TEST(FreeLaterDeathTest, FreesAtOnceWhileTheProcessEnds) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto end_process = [] {
    std::atexit([] {
      auto garbage = std::make_shared<int>();
      const std::weak_ptr<int> watched = garbage;
      FreeLater(std::move(garbage));
      std::_Exit(watched.expired() ? 0 : 1);
    });
    FreeLater(std::make_shared<int>());
    std::exit(2);
  };
  EXPECT_EXIT(end_process(), testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace nx
