#include "engine/base/value/extended.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

namespace nx {
namespace {

using Stored = std::array<std::byte, kExtendedSize>;

Stored Store80(double value) {
  Stored stored;
  StoreExtended(stored.data(), value);
  return stored;
}

TEST(ExtendedTest, OrdersByAllDigits) {
  const double infinity = std::numeric_limits<double>::infinity();
  std::vector<Stored> ascending = {Store80(std::nan(""))};
  for (const double value : {-infinity, -1e300, -1.5, -1.0, 0.0, 5e-324, 1.0, 1e300, infinity})
    ascending.push_back(Store80(value));
  // One bit above 1, which the nearest double loses.
  Stored next = Store80(1.0);
  next[0] = std::byte{1};
  EXPECT_EQ(LoadExtended(next.data()), 1.0);
  ascending.insert(ascending.begin() + 8, next);

  for (size_t a = 0; a < ascending.size(); ++a) {
    for (size_t b = 0; b < ascending.size(); ++b) {
      const int expected = a == b ? 0 : a < b ? -1 : 1;
      EXPECT_EQ(CompareExtended(ascending[a].data(), ascending[b].data()), expected)
          << a << " " << b;
    }
  }
  EXPECT_EQ(CompareExtended(Store80(-0.0).data(), Store80(0.0).data()), 0);
}

}  // namespace
}  // namespace nx
