// Films and long memos: what their changes cost, and who may read them meanwhile.

#include <gmock/gmock.h>

#include "engine/server/folder/open_folders.h"
#include "engine/sql/host/sql_testing.h"
#include "engine/storage/file/buffer_manager.h"

namespace nx {
namespace {

// Blocks leave memory when the budget is used up, also while one statement changes many of them.
TEST_F(SqlTest, AChangedFilmTakesNoMoreMemoryThanBlocksMay) {
  constexpr size_t kMega = 1 << 20;
  const std::vector<std::byte> film(4 * kMega, std::byte{7});
  const Query::Parameters parameter = {{Variant(Bytes(film)), TnxFieldType::nxtBlob}};
  const struct {
    const char* sql;
    Query::Parameters parameters;
  } changes[] = {{"DELETE FROM films", {}},
                 {"UPDATE films SET film = NULL", {}},
                 {"UPDATE films SET film = ?", parameter}};
  for (const auto& change : changes) {
    Sql("CREATE TABLE films (id INT PRIMARY KEY, film BLOB)");
    Sql("INSERT INTO films VALUES (1, ?)", parameter);
    Restart();
    BlockCache& cache = engine.BufferManager().Cache();
    cache.SetBudget(kMega);
    Sql(change.sql, change.parameters);
    EXPECT_LT(cache.Taken(), film.size()) << change.sql;
    Sql("DROP TABLE films");
  }
}

// Nobody has used the table for so long that it may be closed.
TEST_F(SqlTest, AResultKeepsItsMemosHoweverLongItIsRead) {
  const std::u16string memo(3000, u'x');
  Sql("CREATE TABLE t (id INT PRIMARY KEY, memo NCLOB); INSERT INTO t VALUES (1, ?)",
      {Variant(memo)});
  Query query = Query::RunOnce(*database, "SELECT memo FROM t");
  constexpr Ticks kDay = 24 * 3'600'000;
  engine.Folders().CloseOldest(NowTicks() + kDay);
  EXPECT_EQ(RowsText(query), ToUtf8(memo));
}

}  // namespace
}  // namespace nx
