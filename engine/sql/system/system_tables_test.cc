#include <gmock/gmock.h>

#include "engine/sql/table/proxy_testing.h"

namespace nx {
namespace {

using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::StartsWith;
using SystemTablesTest = ProxyTest;

TEST_F(SystemTablesTest, EveryTableThatMetaListsCanBeRead) {
  Create(Pupils());
  auto meta = Open("#meta");
  EXPECT_EQ(RowsOf(*meta).at(4), "4,#INDEXES,Indexes");
  size_t filled = 0;
  meta->Iterate([&] {
    filled += !RowsOf(*Open(ToUtf8(meta->GetField(1).GetValue().ToText()))).empty();
    return true;
  });
  EXPECT_EQ(filled, 13U);  // all but those about routines, constraints and aliases
  EXPECT_THAT(RowsOf(*Open("#DUMMY")), ElementsAre("-"));
  EXPECT_THAT(RowsOf(*Open("#COLLATIONS")), Contains("1029,Czech"));
  EXPECT_EQ(Open("#TABLE"), nullptr);
}

TEST_F(SystemTablesTest, ATableNameNarrowsTheRowsUnlessItIsAPattern) {
  TableDef table = Pupils();
  Create(table);
  table.name = "Teachers";
  Create(table);
  auto files = Open("#FILES");
  files->PrepareForCondition("TEACHERS");
  EXPECT_THAT(RowsOf(*files), ElementsAre("1,Teachers,0,nx1,4096"));
  files->PrepareForCondition("Nobody");
  EXPECT_EQ(files->GetRecordCount(), 0U);
  files->PrepareForCondition("T%");
  EXPECT_EQ(files->GetRecordCount(), 2U);
}

TEST_F(SystemTablesTest, ATableThatCannotBeReadShowsOnlyItsName) {
  TableDef table = Pupils();
  table.encryption_engine = "nx1xDefault";
  table.password = "secret";
  CreateTable(database_, table);
  EXPECT_THAT(RowsOf(*Open("#TABLES")), ElementsAre(StartsWith("0,Pupils,-,-,")));
  EXPECT_EQ(Open("#FIELDS")->GetRecordCount(), 0U);
}

}  // namespace
}  // namespace nx
