#include "engine/host/query.h"

#include <gtest/gtest.h>

#include "engine/sql/host/sql_testing.h"

namespace nx {
namespace {

class HostQueryTest : public SqlTest {
 protected:
  HostQueryTest() { Sql("CREATE TABLE t (a INT, b INT); INSERT INTO t VALUES (1, 10), (2, 20)"); }
};

TEST_F(HostQueryTest, ARunNeedsAValueForEachMarker) {
  Query insert(*database, "INSERT INTO t VALUES (?, ?)");
  EXPECT_THROW(insert.Execute(), EnxBaseException);
  EXPECT_THROW(insert.Execute({Variant(3)}), EnxBaseException);
  insert.Execute({Variant(3), Variant(30)});
  EXPECT_THROW(insert.Execute({Variant(4)}), EnxBaseException);
  EXPECT_THROW(insert.Execute(), EnxBaseException);
  EXPECT_EQ(Sql("SELECT a, b FROM t WHERE a > 2"), "3,30");
}

TEST_F(HostQueryTest, WithoutAResultThereIsNoNextRow) {
  Query insert(*database, "INSERT INTO t VALUES (3, 30)");
  EXPECT_FALSE(insert.Next());
  insert.Execute();
  EXPECT_FALSE(insert.Next());

  Query select(*database, "SELECT a / ? FROM t");
  select.Execute({Variant(1)});
  ASSERT_TRUE(select.Next());
  EXPECT_THROW(select.Execute({Variant(0)}), EnxBaseException);
  EXPECT_FALSE(select.Next());
}

}  // namespace
}  // namespace nx
