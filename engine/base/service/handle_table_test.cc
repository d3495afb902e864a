#include "engine/base/service/handle_table.h"

#include <gtest/gtest.h>

#include <set>
#include <thread>
#include <vector>

namespace nx {
namespace {

TEST(HandleTableTest, AnswersOnlyTypeAndOwner) {
  HandleTable table;
  const int owner = 0;
  const int other = 0;
  const Handle handle = table.Add(std::make_shared<int>(5), &owner);
  ASSERT_NE(table.Find<int>(handle, &owner), nullptr);
  EXPECT_EQ(*table.Find<int>(handle, &owner), 5);
  EXPECT_EQ(table.Find<int>(handle, &other), nullptr);
  EXPECT_EQ(table.Find<unsigned>(handle, &owner), nullptr);
  EXPECT_EQ(table.Find<int>(0, &owner), nullptr);

  EXPECT_FALSE(table.Remove(handle, &other));
  EXPECT_TRUE(table.Remove(handle, &owner));
  EXPECT_FALSE(table.Remove(handle, &owner));
}

TEST(HandleTableTest, ObjectsOutliveTheirHandleWhileHeld) {
  HandleTable table;
  const int owner = 0;
  const Handle handle = table.Add(std::make_shared<int>(5), &owner);
  const std::shared_ptr<int> hold = table.Find<int>(handle, &owner);
  const Handle foreign = table.Add(std::make_shared<int>(6), &owner + 1);
  for (int i = 0; i < 200; ++i) table.Add(hold, &owner);
  table.RemoveAll(&owner);
  EXPECT_NE(table.Find<int>(foreign, &owner + 1), nullptr);
  EXPECT_EQ(table.Find<int>(handle, &owner), nullptr);
  EXPECT_EQ(hold.use_count(), 1);
}

// An object may own handles itself: a statement that ends takes its cursors along.
TEST(HandleTableTest, EndingObjectsMayUseTheTable) {
  struct Statement {
    ~Statement() { table.RemoveAll(this); }
    HandleTable& table;
  };
  HandleTable table;
  const int owner = 0;
  const auto add = [&] {
    auto statement = std::shared_ptr<Statement>(new Statement{table});
    table.Add(std::make_shared<int>(1), statement.get());
    return table.Add(std::move(statement), &owner);
  };
  EXPECT_TRUE(table.Remove(add(), &owner));
  add();
  table.RemoveAll(&owner);
}

TEST(HandleTableThreadsTest, HandlesStayApart) {
  HandleTable table;
  std::vector<std::vector<Handle>> handles(4);
  std::vector<std::jthread> threads;
  for (auto& mine : handles) {
    threads.emplace_back([&] {
      for (int i = 0; i < 500; ++i) {
        mine.push_back(table.Add(std::make_shared<int>(i), &mine));
        EXPECT_EQ(*table.Find<int>(mine.back(), &mine), i);
        EXPECT_TRUE(i % 2 == 0 || table.Remove(mine.back(), &mine));
      }
    });
  }
  threads.clear();
  std::set<Handle> all;
  for (const auto& mine : handles) all.insert(mine.begin(), mine.end());
  EXPECT_EQ(all.size(), 2000u);
  EXPECT_LT(*all.rbegin(), Handle{1} << 31);
}

}  // namespace
}  // namespace nx
