/*
 * Takes 200 slots at once, checks that no two share an address, gives them back and counts what is
 * still taken after each step.
 */
#include "engine/base/thread/thread_slots.h"

#include <gtest/gtest.h>

#include <set>
#include <vector>

namespace nx {
namespace {

TEST(ThreadSlots, VisitsOnlyWhatIsTaken) {
  static ThreadSlots<int> slots;
  const auto count = [&] {
    int taken = 0;
    slots.ForEachTaken([&](const int&) { ++taken; });
    return taken;
  };
  std::vector<int*> all;
  for (int i = 0; i < 200; ++i) all.push_back(&slots.Take());
  EXPECT_EQ(std::set<int*>(all.begin(), all.end()).size(), 200U);
  EXPECT_EQ(count(), 200);

  *all[70] = 5;
  for (int* const slot : all) slots.GiveBack(*slot);
  EXPECT_EQ(count(), 0);
  int sum = 0;
  // ForEach also visits slots that were given back, and their values stay: the 5 written above is
  // the whole sum.
  slots.ForEach([&](int value) { sum += value; });
  EXPECT_EQ(sum, 5);

  slots.Take();
  EXPECT_EQ(count(), 1);
}

}  // namespace
}  // namespace nx
