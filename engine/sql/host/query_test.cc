#include "engine/host/query.h"

#include <gmock/gmock.h>

#include "engine/interface/engine_extender.h"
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

TEST_F(HostQueryTest, TellsWhoKeepsATableToHimself) {
  const auto other = Connect();
  const auto cursor = OpenCursor(*other, "t", TnxShareMode::smExclusive);
  for (const char* const text : {"SELECT a FROM t", "INSERT INTO t VALUES (3, 30)"})
    EXPECT_THAT(ErrorOf(text), testing::ContainsRegex("\"t\" is used by this session.*/10253\\]"));
}

TEST_F(HostQueryTest, OnlyACurrentRowHasValuesAndOnlyInItsColumns) {
  Query select(*database, "SELECT a FROM t WHERE a = 1");
  EXPECT_THROW((void)select.Value(0), EnxBaseException);
  select.Execute();
  EXPECT_THROW((void)select.Value(0), EnxBaseException);
  ASSERT_TRUE(select.Next());
  EXPECT_EQ(select.Value(0), Variant(1));
  EXPECT_THROW((void)select.Value(1), EnxBaseException);
  EXPECT_FALSE(select.Next());
  EXPECT_THROW((void)select.Value(0), EnxBaseException);
}

TEST_F(HostQueryTest, ItsColumnsAreThoseOfTheLastResult) {
  const auto names = [](const Query& query) {
    std::string all;
    for (const Query::Column& column : query.Columns()) all += column.name + " ";
    return all;
  };
  Query select(*database, "SELECT * FROM t WHERE a / ? = 1");
  select.Execute({Variant(1)});
  EXPECT_EQ(names(select), "a b ");
  EXPECT_THROW(select.Execute({Variant(0)}), EnxBaseException);
  EXPECT_EQ(names(select), "");
  Sql("ALTER TABLE t DROP b; ALTER TABLE t ADD c VARCHAR(9) DEFAULT 'new'");
  select.Execute({Variant(1)});
  EXPECT_EQ(names(select), "a c ");
  ASSERT_TRUE(select.Next());
  EXPECT_EQ(select.Value(1), Variant(u"new"));
}

TEST(PlainMessageTest, TellsThatMemoryHasRunOut) {
  EXPECT_EQ(PlainMessage(std::bad_alloc()), "Insufficient memory for this operation. [$2501/9473]");
}

TEST(ConnectionTest, AnEmptyNameOpensNothing) {
  EmbeddedEngine engine;
  EXPECT_THROW(Connection(engine.Server(), ""), EnxBaseException);
}

// The functions of the query may have changed tables. Who took that for undone would repeat it.
TEST_F(HostQueryTest, ACancelThatIsTooLateForAQueryRefusesTheNextCall) {
  Query query(*database, "SELECT 7 FROM #DUMMY");
  query.Execute();
  session->Failed(false);
  EXPECT_EQ(RowsText(query), "7");
  EXPECT_EQ(CodeOf([&] { query.Execute(); }), ErrorCode::kTimeout);
}

// A program that cleans up ignores the answer, and would keep the tables locked.
TEST_F(HostQueryTest, ACancelRefusesNoTextThatRollsBack) {
  Sql("START TRANSACTION; DELETE FROM t");
  session->Failed(false);
  Sql("Rollback Work;");
  EXPECT_EQ(Sql("SELECT a FROM t"), "1; 2");
  session->Failed(false);
  EXPECT_EQ(CodeOf([&] { Sql("COMMIT"); }), ErrorCode::kTimeout);
}

// Who took it for not begun would work in it, and commit nothing.
TEST_F(HostQueryTest, ACancelIsTooLateForATransactionThatHasBegun) {
  struct Canceller final : TnxBaseEngineExtender {
    explicit Canceller(TnxAbstractTransContext& context)
        : TnxBaseEngineExtender(nullptr, context, ActionSet(TnxEngineAction::eaTransactionStart)),
          session(*context.asoSession()) {}
    ErrorCode Notify(TnxEngineAction, bool before, std::span<const std::any>) override {
      if (!before) session.Failed(false);
      return ErrorCode::kSuccess;
    }
    TnxAbstractSession& session;
  };
  TnxAbstractTransContext& context = *database->TransContext();
  context.AttachExtender(std::make_shared<Canceller>(context));
  EXPECT_EQ(database->TransactionStart(false, false), ErrorCode::kSuccess);
  EXPECT_EQ(database->TransactionRollback(), ErrorCode::kSuccess);
  Sql("START TRANSACTION");
  Sql("ROLLBACK");
}

}  // namespace
}  // namespace nx
