/*
 * Runs CONTAINS queries through SQL on a small table of Czech texts and checks which rows come
 * back. A test first calls Build with the index layout it needs, which creates and fills table t,
 * and then compares the ids that Find returns. Some tests change rows in between to see whether
 * the index keeps up.
 */
#include <gmock/gmock.h>

#include "engine/server/cursor/table_change.h"
#include "engine/server/fulltext_testing.h"
#include "engine/sql/host/sql_testing.h"

namespace nx {
namespace {

class FullTextQueryTest : public SqlTest {
 protected:
  void Build(const SearchableLayout& layout) {
    nxCheckErrorCode(
        database->TableBuild(true, "t", "", layout, TnxTableScope::tsPersistent, false));
    Sql("INSERT INTO t VALUES (1, 'Zlomky a rovnice', 'Test pro šestou třídu.'),"
        " (2, 'Rovnice', 'Úvod; bez zlomků.'), (3, 'ZLOMKY', NULL), (4, NULL, NULL),"
        " (5, 'Nejneobhospodařovávatelnější', 'Rovnoběžky')");
  }

  // `words` goes into the statement as it stands, so the cases bring their own quotes and
  // operators. The ids are joined without a separator: "13" means rows 1 and 3, which is clear
  // only while the ids found have one digit.
  std::string Find(std::string_view words) {
    std::string ids;
    for (const std::string& id :
         Rows(fmt::format("SELECT id FROM t WHERE CONTAINS(words, {}) ORDER BY id", words)))
      ids += id;
    return ids;
  }
};

TEST_F(FullTextQueryTest, WordsAreJoinedByAndOrAndNot) {
  Build(SearchableLayout(0x0405));
  // AND binds more tightly than OR. In the fifth case row 1 has both "zlomky" and "test" and drops
  // out, row 3 passes the AND, and row 2 comes in by "úvod", which gives "23".
  const std::pair<std::string_view, std::string_view> kCases[] = {
      {"'zlomky'", "13"},
      {"'zlom'", ""},
      {"'ú' || 'vod'", "2"},
      {"'zlomky' AND 'rovnice'", "1"},
      {"'zlomky' AND NOT 'test' OR 'úvod'", "23"},
      {"NOT 'rovnice'", "35"},  // a row without words isn't in the index
      {"STARTS WITH 'Rovn'", "125"},
      {"STARTS WITH 'zlomk' AND NOT STARTS WITH 'šest'", "23"},
      {"'nejneobhospodařovávatelnější'", "5"},
      {"NULL", ""},
  };
  for (const auto& [words, ids] : kCases) EXPECT_EQ(Find(words), ids) << words;
  EXPECT_THAT(
      [&] { Sql("SELECT id FROM t WHERE CONTAINS(id, 'a')"); },
      testing::ThrowsMessage<EnxBaseException>(testing::HasSubstr("is not a full-text index")));
}

TEST_F(FullTextQueryTest, AWordMayEndInTheMiddleOfALetter) {
  Build(SearchableLayout(0x0405));
  Sql("INSERT INTO t VALUES (6, 'Duch', NULL), (7, 'ducat', 'Chemie'), (8, 'duha', 'čaj')");
  // Czech sorts "ch" as one letter behind "h", yet this prefix must find "Duch" as well as
  // "ducat".
  EXPECT_EQ(Find("STARTS WITH 'duc'"), "67");
  EXPECT_EQ(Find("STARTS WITH 'C'"), "7");
  EXPECT_EQ(Find("'duc'"), "");
}

TEST_F(FullTextQueryTest, WordsOfEightBitFieldsAreFoundWithoutALocale) {
  Build(SearchableLayout(0, 0, {TnxFieldType::nxtNullString, 40}));
  Sql("INSERT INTO t VALUES (6, 'šestou třídu', NULL)");
  EXPECT_EQ(Find("'šestou'"), "16");
  EXPECT_EQ(Find("STARTS WITH 'tř'"), "16");
}

TEST_F(FullTextQueryTest, ASearchNoticesWordsWithoutARecordAndAPackOnOtherThreadsMendsIt) {
  Build(SearchableLayout(0x0405));
  {
    std::shared_ptr<TnxAbstractCursor> opened;
    nxCheckErrorCode(database->CursorOpen(opened, "t", "", TnxOpenMode::omReadWrite,
                                          TnxShareMode::smShared, 1000, false));
    const Owned<TnxAbstractCursor> owned(opened);
    auto& cursor = dynamic_cast<TnxServerTableCursor&>(*opened);
    std::vector<std::byte> record = cursor.RecordBufferAlloc();
    nxCheckErrorCode(cursor.RecordGetNext({}, record));
    nxCheckErrorCode(TableChange::Run(cursor, [&](TnxServerTransaction& transaction) {
      const BlockScope scope;
      // Goes past the index, so the words of the first row stay there and lead to a record that is
      // gone.
      cursor.Table().RecordEngine().DeleteRecord(transaction, cursor.IndexPath().RefNr());
      return ErrorCode::kSuccess;
    }));
  }
  EXPECT_THAT([&] { Find("'zlomky'"); },
              testing::ThrowsMessage<EnxBaseException>(testing::HasSubstr("Corrupt index")));
  // Row 1 has no such word, so this search doesn't meet the missing record.
  EXPECT_EQ(Find("'úvod'"), "2");
  TestTables::Task task;
  nxCheckErrorCode(TestTables::Await(database->TablePack("t", "", task), task).tsErrorCode);
  EXPECT_EQ(Find("'zlomky'"), "3");
}

TEST_F(FullTextQueryTest, StatementsKeepTheWordsOfTheRowsThatTheIndexWants) {
  SearchableLayout layout(0x0405);
  layout.WordKey().Filter = std::make_unique<TnxSqlFilterDescriptor>("Id < 10");
  Build(layout);
  Sql("UPDATE t SET \"text\" = 'Zlomky' WHERE id = 2; DELETE FROM t WHERE id = 3");
  EXPECT_EQ(Find("'zlomky' OR 'úvod'"), "12");
  EXPECT_EQ(Find("'úvod'"), "");
  // The new id fails the filter, so the row must leave the index. The next update brings it back
  // as row 7.
  Sql("UPDATE t SET id = 11 WHERE id = 1");
  EXPECT_EQ(Find("'zlomky'"), "2");
  Sql("UPDATE t SET id = 7 WHERE id = 11; ALTER TABLE t ADD COLUMN pages INT");
  EXPECT_EQ(Find("'zlomky'"), "27");
  Sql("DELETE FROM t");
  EXPECT_EQ(Find("STARTS WITH ''"), "");
}

}  // namespace
}  // namespace nx
