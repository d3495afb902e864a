#include "engine/sql/expression/aggregate_counters.h"

#include <gtest/gtest.h>

#include "engine/sql/expression/values.h"

namespace nx {
namespace {

TEST(AggregateCountersTest, KeptValuesHaveALimitThatBeginsAnewWithTheGroups) {
  const auto list = WithMemoryLimit(
      MakeAggCounter(TnxSqlAggregate::Kind::kList, false, TnxFieldType::nxtWideString, {}), 10, 30);
  Values values;
  values.Fill(FirstRows(2), Variant(u"ab"));
  for (int run = 0; run < 2; ++run) {
    list->SetGroupCount(0);
    list->SetGroupCount(1);
    list->Add(values, FirstRows(2), nullptr);
    EXPECT_EQ(list->Result(0), Variant(u"ab, ab"));
    EXPECT_THROW(list->Add(values, FirstRows(1), nullptr), EnxInternalSQLException);
  }
}

}  // namespace
}  // namespace nx
