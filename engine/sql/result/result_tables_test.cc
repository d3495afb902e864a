#include "engine/sql/result/result_tables.h"

#include <gmock/gmock.h>

#include "engine/base/error_testing.h"
#include "engine/server/cursor/table_cursor.h"
#include "engine/sql/result/result_operations.h"
#include "engine/sql/table/proxy_testing.h"
#include "engine/sql/table/table_indices.h"

namespace nx {
namespace {

using enum TnxFieldType;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ResultTablesTest = ProxyTest;

TEST_F(ResultTablesTest, CopiesColumnsOfSeveralTablesInAnyOrderAndType) {
  auto pupils = Create(Pupils(), {"1,Petr,2,quiet", "2,-,300,-", "3,Jan,-,late"});
  auto outer = Result({{"year", nxtInt16}}, {"1995"});
  ASSERT_TRUE(outer->First());
  auto result = Result({{"grade", nxtInt32},
                        {"year", nxtInt64},
                        {"notes", nxtBlobMemo},
                        {"id", nxtInt32},
                        {"name", nxtNullString, 10},
                        {"wide", nxtBlobWideMemo}});
  TnxSqlRecordCopier copier;
  for (const char* name : {"grade", "notes", "id", "name"})
    copier.AddField(*pupils->FieldByName(name), *result->FieldByName(name));
  copier.AddField(outer->GetField(0), result->GetField(1));
  copier.AddField(pupils->GetField(3), result->GetField(5));
  pupils->Scan([&](const RowBatch& batch) {
    copier.InsertRows(batch, batch.Rows());
    return true;
  });
  EXPECT_THAT(RowsOf(*result), ElementsAre("2,1995,quiet,1,Petr,quiet", "300,1995,-,2,-,-",
                                           "-,1995,late,3,Jan,late"));
  ASSERT_TRUE(result->First());
  EXPECT_TRUE(
      result->Cursor().Blobs().sbcBlobIsLink(result->GetField(2).GetBlobNr(result->record)));

  auto narrow = Result({{"grade", nxtByte}});
  EXPECT_EQ(CodeOf([&] {
              AppendRows(*Result({{"grade", nxtInt32}}, {"300"}), *narrow, BlobCopy::kLink);
            }),
            ErrorCode::kInvalidFieldTransformation);
}

TEST_F(ResultTablesTest, CopiesValuesOfEveryLength) {
  for (int32_t units = 1; units < 70; ++units) {
    const std::string row = std::string(static_cast<size_t>(units - 1), 'a') + "z";
    auto copy = Result({{"a", nxtShortString, units}});
    AppendRows(*Result({{"a", nxtShortString, units}}, {row}), *copy, BlobCopy::kLink);
    EXPECT_THAT(RowsOf(*copy), ElementsAre(row));
  }
}

TEST_F(ResultTablesTest, ARangeOfRowsMayBeginAndEndInAnyBatch) {
  TextRows rows;
  for (int i = 0; i < 3000; ++i) rows.push_back(std::to_string(i));
  for (const auto& [skip, count] : {std::pair{0, 0}, {0, 1}, {3, 2000}, {2990, 50}, {4000, 1}}) {
    const TextRows wanted(rows.begin() + std::min(skip, 3000),
                          rows.begin() + std::min(skip + count, 3000));
    auto result = Result({{"n", nxtInt32}}, rows);
    KeepRowRange(*result, skip, count);
    EXPECT_EQ(RowsOf(*result), wanted);
  }
}

TEST_F(ResultTablesTest, DistinctRowsComeInOrderWithNullsEqualAndCaseApart) {
  auto result = Result({{"name", nxtWideString, 5}, {"x", nxtDouble}},
                       {"b,0", "a,-", "A,-", "a,-", "b,-0", "b,1"});
  MakeDistinct(*result);
  EXPECT_THAT(RowsOf(*result), ElementsAre("A,-", "a,-", "b,0", "b,1"));
  EXPECT_THAT(MessageOf([&] {
                MakeDistinct(*Result({{"notes", nxtBlobMemo}}));
              }),
              HasSubstr("ordering is required: notes."));

  EXPECT_FALSE(
      HasDuplicateRows(*Result({{"a", nxtInt32}, {"b", nxtInt32}}, {"1,-", "1,2", "1,-"})));
  EXPECT_TRUE(HasDuplicateRows(*Result({{"a", nxtInt32}, {"b", nxtInt32}}, {"1,2", "1,-", "1,2"})));
}

TEST_F(ResultTablesTest, AResultStartsAnewAfterItWasIndexedOrHandedOver) {
  auto result = Result({{"a", nxtWideString, 1000}, {"b", nxtInt32}}, {"y,1", "x,2", "y,0"});
  result = CreateSortIndexCopy(*result);
  result->SetRangeToValue(Variant(u"y"));
  EXPECT_THAT(RowsOf(*result), ElementsAre("y,0", "y,1"));
  result->DeleteAllRecords();
  EXPECT_TRUE(result->Indices().empty());
  InsertRows(*result, {"z,1"});

  const Owned handed = result->HandOverCursor();
  result->DeleteAllRecords();
  InsertRows(*result, {"b,1", "a,1"});
  EXPECT_THAT(RowsOf(*result), ElementsAre("b,1", "a,1"));
  uint32_t count = 0;
  EXPECT_EQ(handed->GetRecordCount(count, false), ErrorCode::kSuccess);
  EXPECT_EQ(count, 1U);
}

TEST_F(ResultTablesTest, ATableIsSavedOverTheOneThatItsBlobsComeFrom) {
  const std::vector<std::string> names = {"name", "id"};
  for (const char* name : {"Pupils", "#Pupils"}) {
    TableDef table = Pupils();
    table.name = name;
    auto result = CreateSortIndexCopy(*Create(table, {"1,Petr,2,quiet"}));
    SaveAsTable(*result, database_, name, {.drop_indices = true, .names = names});
    auto saved = Open(name);
    EXPECT_THAT(RowsOf(*saved), ElementsAre("1,Petr,2,quiet"));
    EXPECT_EQ(saved->GetField(1).GetName(), "id");
    EXPECT_EQ(GetDefaultIndexName(*saved), name[0] == '#' ? "" : kSequentialAccessIndex);
  }
  const auto fail = [](TnxSqlTableProxy&) { throw EnxBaseException(ErrorCode::kTableFull); };
  EXPECT_EQ(CodeOf([&] {
              database_.ReplaceTable("Pupils", Open("#Pupils")->Cursor().Dictionary(), fail);
            }),
            ErrorCode::kTableFull);
  EXPECT_EQ(Open("Pupils")->GetRecordCount(), 1U);
}

TEST(FieldDefListTest, AUnionTakesTheValuesOfBothSides) {
  const struct {
    TnxSqlColumnDef left, right, both;
  } cases[] = {
      {{"a", nxtInt8}, {"b", nxtByte}, {"a", nxtInt32}},
      {{"a", nxtByte}, {"b", nxtInt8}, {"a", nxtInt16}},
      {{"a", nxtBCD, 8, 2}, {"b", nxtFmtBCD, 30, 1}, {"a", nxtFmtBCD, 31, 2}},
      {{"a", nxtWideString, 10, 10}, {"b", nxtShortString}, {"a", nxtWideString, 255, 0}},
      {{"a", nxtNullString, 3, 3}, {"b", nxtNullString, 5, 5}, {"a", nxtNullString, 5, 5}},
      {{"a", nxtBlobMemo}, {"b", nxtWideString, 9}, {"a", nxtBlobWideMemo}},
      {{"a", nxtNullString, 3}, {"b", nxtWideChar}, {"a", nxtWideString, 3}},
      {{"a", nxtBlob}, {"b", nxtBlobGraphic}, {"a", nxtBlobGraphic}},
  };
  for (const auto& c : cases) {
    TnxSqlFieldDefList list = ColumnsOf({c.left});
    list.CheckUnionCompatible(ColumnsOf({c.right}));
    EXPECT_EQ(list.GetField(0), c.both);
  }
  EXPECT_THAT(MessageOf([] {
                ColumnsOf({{"a", nxtWideChar}}).CheckUnionCompatible(ColumnsOf({{"b", nxtChar}}));
              }),
              HasSubstr("Types NSINGLECHAR and SINGLECHAR are not compatible. Fields a / b"));
}

}  // namespace
}  // namespace nx
