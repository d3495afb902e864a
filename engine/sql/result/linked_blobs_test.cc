#include <gtest/gtest.h>

#include "engine/sql/host/sql_testing.h"

namespace nx {
namespace {

// A result links to the memos of its table, and shows them as they were when it was made.
class LinkedBlobsTest : public SqlTest {
 protected:
  LinkedBlobsTest() {
    Sql("CREATE TABLE t (id INT PRIMARY KEY, memo NCLOB);"
        "INSERT INTO t VALUES (1, 'first'), (2, 'second')");
  }
};

TEST_F(LinkedBlobsTest, MemosStayWhateverBecomesOfTheirRows) {
  const struct {
    const char* before;     // by the reader
    const char* after;      // by the reader, too
    const char* meanwhile;  // by somebody else
    const char* shown;
  } cases[] = {
      {"", "", "DELETE FROM t WHERE id = 1; INSERT INTO t VALUES (3, 'third')", "first; second"},
      {"", "", "UPDATE t SET memo = 'new'; UPDATE t SET memo = 'newer'", "first; second"},
      {"", "UPDATE t SET memo = 'mine'", "", "first; second"},
      {"START TRANSACTION; UPDATE t SET memo = 'mine' WHERE id = 1", "ROLLBACK",
       "INSERT INTO t VALUES (3, 'third')", "mine; second"},
      {"START TRANSACTION SNAPSHOT; SELECT * FROM t", "COMMIT", "DELETE FROM t", "first; second"},
  };
  for (const auto& [before, after, meanwhile, shown] : cases) {
    SCOPED_TRACE(std::string(before) + '|' + after + '|' + meanwhile);
    Sql("DELETE FROM t; INSERT INTO t VALUES (1, 'first'), (2, 'second')");
    if (*before != 0) Sql(before);
    Query query(*database, "SELECT memo FROM t ORDER BY id");
    query.Execute();
    if (*after != 0) Sql(after);
    if (*meanwhile != 0) RunSql(*Connect(), meanwhile);
    EXPECT_EQ(RowsText(query), shown);
  }
}

// The snapshot began before the change, and a result is made from it after that.
TEST_F(LinkedBlobsTest, AResultOfAnOldSnapshotHasItsMemosToo) {
  Sql("START TRANSACTION SNAPSHOT; SELECT id FROM t");
  RunSql(*Connect(), "UPDATE t SET memo = 'new' WHERE id = 1");
  Query query(*database, "SELECT memo FROM t ORDER BY id");
  query.Execute();
  Sql("COMMIT");
  EXPECT_EQ(RowsText(query), "first; second");
}

TEST_F(LinkedBlobsTest, AMemoThatIsLostGivesAnError) {
  Sql("UPDATE t SET memo = ? WHERE id = 1", {Variant(std::u16string(600'000, u'x'))});
  Query query(*database, "SELECT memo FROM t ORDER BY id");
  for (const char* meanwhile :
       {"UPDATE t SET memo = 'new'", "DROP TABLE t; CREATE TABLE t (a INT)"}) {
    query.Execute();
    RunSql(*Connect(), meanwhile);
    EXPECT_EQ(CodeOf([&] { RowsText(query); }), ErrorCode::kBlobModified) << meanwhile;
  }
}

}  // namespace
}  // namespace nx
