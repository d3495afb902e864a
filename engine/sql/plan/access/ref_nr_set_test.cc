#include "engine/sql/plan/access/ref_nr_set.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "engine/storage/file/buffer_manager.h"

namespace nx {
namespace {

TEST(RefNrSet, HasOneOrderInMemoryAndBeyondIt) {
  std::vector<RefNr> wanted;
  for (RefNr i = 5999; i >= 0; --i) {
    if (i % 3 != 0) wanted.push_back(i * 16381 / 4);
  }
  std::ranges::stable_sort(wanted, {}, [](RefNr ref) { return ref % 16381; });

  TnxBufferManager manager(testing::TempDir());
  manager.SetTempStoreSize(1);
  for (const uint64_t budget : {10U << 20, 64U << 10}) {
    manager.Cache().SetBudget(budget);
    TnxSqlRefNrSet all(manager.Cache());
    TnxSqlRefNrSet thirds(manager.Cache());
    for (RefNr i = 0; i < 7000; ++i) all.Add(i % 6000 * 16381 / 4);
    for (RefNr i = 0; i < 7000; i += 3) thirds.Add(i * 16381 / 4);
    all.Filter(thirds, /*remove_contained=*/true);
    EXPECT_EQ(manager.TempStorage().InUse() > 0, budget < 1 << 20);
    std::vector<RefNr> found;
    all.ForEach([&](RefNr ref) { return found.push_back(ref), true; });
    EXPECT_EQ(found, wanted);
  }
}

}  // namespace
}  // namespace nx
