#pragma once

#include <fmt/format.h>

#include <chrono>
#include <cstdio>
#include <stdexcept>
#include <string>
#include <string_view>

#include "engine/sql/host/order_entry_testing.h"

namespace nx {

// Nanoseconds for a transaction when so many clients work for five seconds, each of which waits a
// second for a lock at most. Says on standard error how many waits took longer, and throws for
// whatever went wrong.
inline double MeasureOrders(std::string_view name, order_entry::Shop& shop, int clients) {
  constexpr std::chrono::seconds kTime(5);
  const order_entry::Shop::Result result = shop.Work(clients, kTime, 1000);
  for (const std::string& failure : result.failures) throw std::runtime_error(failure);
  for (const std::string& broken : shop.FindContradictions()) throw std::runtime_error(broken);
  if (result.timed_out != 0)
    fmt::print(stderr, "{}: {} timed out, and {} were committed\n", name, result.timed_out,
               result.committed);
  return std::chrono::duration<double, std::nano>(kTime).count() /
         static_cast<double>(result.committed);
}

}  // namespace nx
