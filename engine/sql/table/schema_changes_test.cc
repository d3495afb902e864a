#include "engine/sql/table/schema_changes.h"

#include <gmock/gmock.h>

#include "engine/base/error_testing.h"
#include "engine/dictionary/rules/ref_integrity_descriptor.h"
#include "engine/sql/table/proxy_testing.h"
#include "engine/sql/table/table_dependents.h"
#include "engine/sql/table/table_indices.h"

namespace nx {
namespace {

using enum TnxFieldType;
using ::testing::ElementsAre;
using ::testing::HasSubstr;

class TableChangesTest : public ProxyTest {
 protected:
  TableChangesTest() { Create(Pupils(), {"1,Petr,2,quiet", "2,Jan,2"}); }

  static void AddColumn(TnxSqlTableProxy& table, const TnxSqlColumnDef& column) {
    Restructure(table,
                [&](TnxDataDictionary& copy) { AddColumnTo(copy.FieldsDescriptor(), column); });
  }
  // Marks(pupil INT, mark INT), whose first column refers to these of Pupils.
  static TableDef Marks(std::vector<std::string> columns, TnxFieldType type = nxtInt32) {
    TableDef table;
    table.name = "Marks";
    table.columns = ColumnsOf({{"pupil", type}, {"mark", nxtInt32}});
    table.foreign_keys = {{"", {"pupil"}, "Pupils", std::move(columns)}};
    table.foreign_keys[0].on_delete = ReferentialAction::kCascade;
    return table;
  }
};

TEST_F(TableChangesTest, ColumnsKeepTheirValuesThroughEveryChange) {
  AddColumn(*Open("Pupils"), {.name = "class",
                              .type = nxtNullString,
                              .units = 2,
                              .default_kind = DefaultKind::kConstant,
                              .default_value = Variant(u"1a")});
  RenameColumn(*Open("Pupils"), "NAME", "first_name");
  DropColumn(*Open("Pupils"), "grade");
  const TnxSqlColumnDef shorter{"first_name", nxtWideString, 3};
  EXPECT_EQ(CodeOf([&] { AlterColumnType(*Open("Pupils"), shorter, false); }),
            ErrorCode::kInvalidFieldTransformation);
  EXPECT_THAT(RowsOf(*Open("Pupils")), ElementsAre("1,Petr,quiet,1a", "2,Jan,-,1a"));
  AlterColumnType(*Open("Pupils"), shorter, true);
  SetColumnDefault(*Open("Pupils"), "class", DefaultKind::kNone);
  SetColumnFlags(*Open("Pupils"), "first_name", true);
  InsertRows(*Open("Pupils"), {"3,Eva"});
  EXPECT_EQ(CodeOf([&] { InsertRows(*Open("Pupils"), {"4"}); }), ErrorCode::kFieldRequired);
  EXPECT_THAT(RowsOf(*Open("Pupils")), ElementsAre("1,Pet,quiet,1a", "2,Jan,-,1a", "3,Eva,-,-"));
  EXPECT_THAT(MessageOf([&] { DropColumn(*Open("Pupils"), "x"); }),
              HasSubstr("Column x not found in table"));
}

TEST_F(TableChangesTest, ARefusedIndexLeavesNothing) {
  AddColumn(*Open("Pupils"), {"essay", nxtWideString, 600});
  auto pupils = Open("Pupils");
  const auto add = [&](int32_t field, bool primary) {
    return MessageOf([&] {
      AddIndex(*pupils, "new", TnxIndexDups::idNull, primary,
               std::vector<TnxIndexFieldDef>{{field}});
    });
  };
  EXPECT_THAT(add(2, false), HasSubstr("Key violation"));
  EXPECT_THAT(add(1, true), HasSubstr("Table Pupils already has a primary key"));
  EXPECT_THAT(add(4, false), HasSubstr("too wide to fit"));
  EXPECT_FALSE(IndexNameExists(*pupils, "new"));
  EXPECT_EQ(add(1, false), "");
  EXPECT_TRUE(HasIndexWithinFields(*pupils, std::vector{2, 1}, true));
  EXPECT_FALSE(HasIndexWithinFields(*pupils, std::vector{2, 1}, false));
  DropIndex(*pupils, "NEW");
  EXPECT_EQ(FindIndexStartingWithColumn(*pupils, "name"), "");
}

TEST_F(TableChangesTest, AForeignKeyWorksFromBothSidesUntilItIsDropped) {
  Create(Marks({}), {"1,5", "2,3"});
  EXPECT_EQ(CodeOf([&] { InsertRows(*Open("Marks", OpenKind::kWrite), {"9,1"}); }),
            ErrorCode::kMasterMissing);
  {
    auto pupils = Open("Pupils", OpenKind::kWrite);
    ASSERT_TRUE(pupils->First());
    pupils->DeleteRecord();
    EXPECT_EQ(CheckIndexNotReferenced(*pupils, "$SQL$PRIMARYKEY$INDEX#0"), "Marks");
  }
  EXPECT_THAT(RowsOf(*Open("Marks")), ElementsAre("2,3"));
  EXPECT_EQ(FindReferencingTable(database_, "pupils"), "Marks");
  EXPECT_EQ(FindReferencingTable(database_, "Marks"), "");

  DropForeignKey(*Open("Marks"), "$SQL$FOREIGNKEY$DETAIL$INDEX#0$Pupils");
  InsertRows(*Open("Marks"), {"9,1"});
  EXPECT_EQ(FindReferencingTable(database_, "Pupils"), "");
}

TEST_F(TableChangesTest, TheMasterIsChangedBackWhenTheDetailFails) {
  TableDef marks = Marks({"ID"});
  marks.encryption_engine = "unknown";
  EXPECT_THROW(CreateTable(database_, marks), EnxBaseException);
  EXPECT_EQ(nxFindRefIntegrityDescriptor(Open("Pupils")->Descriptor()), nullptr);

  const auto refusal = [&](const TableDef& table) { return MessageOf([&] { Create(table); }); };
  EXPECT_THAT(refusal(Marks({"grade"})), HasSubstr("does not have a unique key"));
  EXPECT_THAT(refusal(Marks({"x"})), HasSubstr("does not contain a column named \"x\""));
  EXPECT_THAT(refusal(Marks({}, nxtDate)),
              HasSubstr("Column:\"id\" (Column type: INTEGER - referring type: DATE)"));
}

}  // namespace
}  // namespace nx
