#include <fmt/format.h>

#include <algorithm>
#include <map>
#include <random>

#include "engine/sql/host/sql_testing.h"
#include "engine/sql/table/key_numbers.h"

namespace nx {
namespace {

using enum TnxFieldType;

// Values that differ late and seldom, with random bytes wherever a record holds none.
class KeyNumbersTest : public ProxyTest {
 protected:
  void Fill(const TnxSqlTableProxy& table, std::byte* record) {
    std::generate_n(record, table.RecordLength(),
                    [&] { return static_cast<std::byte>(random_()); });
    for (const TnxSqlFieldProxy& field : table.Fields()) {
      const FieldSlot& slot = field.Slot();
      slot.SetNull(record, random_() % 8 == 0);
      if (slot.IsNull(record)) continue;
      const MutableBytes value = slot.Value(record);
      const size_t unit = field.GetType() == nxtWideString ? 2 : 1;
      const size_t units = static_cast<size_t>(field.GetUnits());
      const bool is_text = field.GetType() >= nxtShortString && field.GetType() <= nxtWideString;
      const size_t size = is_text ? random_() % (units + 1) * unit : value.size();
      const MutableBytes content = value.subspan(field.GetType() == nxtShortString, size);
      std::ranges::fill(content, std::byte{is_text});
      if (size != 0 && random_() % 2 == 0) content[random_() % size] = std::byte{0x80};
      if (field.GetType() == nxtShortString) {
        value[0] = static_cast<std::byte>(size);
      } else if (is_text) {
        std::ranges::fill(value.subspan(size, unit), std::byte{0});
      }
    }
  }

  static std::string IdentityOf(const TnxSqlTableProxy& table, const std::byte* record) {
    std::string identity;
    for (const TnxSqlFieldProxy& field : table.Fields()) {
      Bytes value = field.Slot().Value(record);
      if (field.GetType() >= nxtShortString && field.GetType() <= nxtWideString)
        value = FieldText(field.GetType(), value);
      identity += field.Slot().IsNull(record) ? "-," : fmt::format("{},", fmt::join(value, " "));
    }
    return identity;
  }

  std::mt19937 random_;
};

TEST_F(KeyNumbersTest, AreTheSameExactlyForTheSameValues) {
  std::vector<std::vector<TnxSqlColumnDef>> cases = {
      {{"a", nxtByte}, {"b", nxtInt16}, {"c", nxtInt32}, {"d", nxtInt64}},
      {{"a", nxtNullString, 30}, {"b", nxtWideString, 26}, {"c", nxtShortString, 9}}};
  for (const TnxFieldType type : {nxtShortString, nxtNullString, nxtWideString})
    for (const int32_t units : {1, 2, 3, 6, 7, 8, 23, 24, 60})
      cases.push_back({{"a", type, units}});

  for (const auto& definitions : cases) {
    const auto table = Result(definitions);
    std::vector<TnxSqlFieldProxy*> columns;
    for (TnxSqlFieldProxy& field : table->Fields()) columns.push_back(&field);
    KeyNumbers keys(columns);
    std::map<std::string, uint32_t> known;
    std::array<uint32_t, kMostRows> numbers;
    std::array<RowNumber, kMostRows> room;
    for (size_t row = 0; row < (columns.size() > 1 ? 3000 : 500); ++row) {
      table->InitRecord();
      Fill(*table, table->Buffer());
      const auto [entry, is_new] = known.emplace(IdentityOf(*table, table->record), known.size());
      ASSERT_EQ(keys.Assign({}, FirstRows(1), numbers, room).size(), is_new) << entry->first;
      ASSERT_EQ(numbers[0], entry->second) << entry->first;
    }
  }
}

using GroupingTest = SqlTest;

// A stored function in the WHERE makes a query sort its rows and take one group after the other.
TEST_F(GroupingTest, BatchesOfHashedGroupsAreThoseOfSortedRows) {
  Sql(NumbersSql("numbers", 3));
  Sql("CREATE FUNCTION one() RETURNS INT RETURN 1;"
      "CREATE TABLE sides (side INT, title NVARCHAR(200));"
      "INSERT INTO sides VALUES (1, 'left'), (2, 'right'), (3, NULL), (4, 'left')");
  for (const char* text : {
           "SELECT title, n, COUNT(*), SUM(side) * n FROM numbers, sides WHERE {} = 1"
           "  GROUP BY n, title",
           "SELECT n, MAX(title), COUNT(*) + (SELECT COUNT(*) FROM sides s WHERE s.side < n)"
           "  FROM numbers, sides WHERE {} = 1 GROUP BY n HAVING n < 3 OR SUM(side * n) > 4000",
           "SELECT n + one(), MIN(side) FROM numbers, sides WHERE {} = 1"
           "  GROUP BY n HAVING SUM(n) > 400 * one()",
       }) {
    const TextRows hashed = Rows(fmt::format(fmt::runtime(text), "1"));
    EXPECT_GT(hashed.size(), kMostRows) << text;
    EXPECT_EQ(hashed, Rows(fmt::format(fmt::runtime(text), "one()"))) << text;
  }
}

}  // namespace
}  // namespace nx
