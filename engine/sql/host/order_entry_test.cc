/*
 * Lets several clients work on the same small shop at once and expects no errors, no time-outs and
 * consistent tables afterwards.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/sql/host/order_entry_testing.h"
#include "engine/sql/host/sql_testing.h"

namespace nx {
namespace {

class OrderEntryTest : public SqlTest {};

TEST_F(OrderEntryTest, ThreadsThatShareAllTablesTakeTurnsAndLoseNothing) {
  constexpr uint32_t kTimeout = 60'000;
  order_entry::Shop shop(
      [&](uint32_t timeout) { return order_entry::ConnectTo(engine, "/db/", timeout); },
      {.warehouses = 2, .items = 100, .customers = 20});
  // With two clients each has a home warehouse to itself; with twelve, six share one and meet on
  // its rows.
  for (const int clients : {2, 12}) {
    const order_entry::Shop::Result result = shop.Work(clients, std::chrono::seconds(1), kTimeout);
    EXPECT_THAT(result.failures, testing::IsEmpty());
    EXPECT_EQ(result.timed_out, 0);
    EXPECT_GT(result.committed, 0);
    // Where those that lost all began again together, most of them would lose again.
    EXPECT_LT(result.refused, 3 * result.committed + clients);
    EXPECT_THAT(shop.FindContradictions(), testing::IsEmpty());
  }
}

}  // namespace
}  // namespace nx
