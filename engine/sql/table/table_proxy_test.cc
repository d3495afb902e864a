#include <gmock/gmock.h>

#include "engine/base/error_testing.h"
#include "engine/sql/table/key_interval.h"
#include "engine/sql/table/proxy_testing.h"
#include "engine/sql/table/record_hash.h"
#include "engine/sql/table/schema_changes.h"
#include "engine/sql/table/table_indices.h"

namespace nx {
namespace {

using enum TnxFieldType;
using ::testing::ElementsAre;
using ::testing::HasSubstr;

class TableProxyTest : public ProxyTest {
 protected:
  // The ids of the rows in the range, read in each of the ways there are.
  std::string Ids() {
    std::string scanned, stepped, backwards;
    for (const std::string& row : RowsOf(*pupils_)) scanned += row[0];
    for (bool on_row = pupils_->First(); on_row; on_row = pupils_->Next())
      stepped += RowText(*pupils_)[0];
    for (const std::string& row : RowsOf(*pupils_, Direction::kBackward))
      backwards.insert(0, 1, row[0]);
    size_t refs = 0;
    pupils_->IterateRefNrs([&](std::span<const RefNr> some) { refs += some.size(); });
    EXPECT_EQ(stepped, scanned);
    EXPECT_EQ(backwards, scanned);
    EXPECT_EQ(refs, scanned.size());
    EXPECT_EQ(pupils_->GetRecordCount(), scanned.size());
    return scanned;
  }

  std::unique_ptr<TnxSqlTableProxy> pupils_ =
      Create(Pupils(), {"3,Anna,2", "1,Petr,2,quiet", "4,Pavel,1", "2,Jan,-", "5,Anna,3"});
};

TEST_F(TableProxyTest, RangesAreTheSameOnAnIndexOfTheTableAndOnATemporaryOne) {
  const std::vector<int32_t> fields = {2, 1};
  ASSERT_TRUE(AddTemporaryIndex(*pupils_, "temporary", fields));
  AddIndex(*pupils_, "own", TnxIndexDups::idAll, false, std::vector<TnxIndexFieldDef>{{2}, {1}});
  EXPECT_FALSE(IsWorthTemporaryIndex(*pupils_, fields));
  const auto usable = GetIndexNamesForColumn(pupils_->GetField(2), {});
  ASSERT_EQ(usable.size(), 2U);
  EXPECT_EQ(usable[0]->name, "temporary");

  const Variant one(1), two(2), null = Variant::Null(), p(u"P"), petr(u"Petr");
  const struct {
    std::vector<Variant> first;
    KeyInterval next;
    std::string_view ids;
  } cases[] = {
      {{two}, {}, "31"},
      {{}, {.low = one, .low_inclusive = false}, "315"},
      {{}, {.high = one}, "24"},
      {{null}, {}, "2"},
      {{two}, {.low = petr}, "1"},
      {{two}, {.high = petr}, "31"},
      {{two}, {.high = petr, .high_inclusive = false}, "3"},
      {{two}, {.low = p, .high = p, .prefix_length = 1}, "1"},
  };
  for (const std::string_view index : {"own", "temporary"}) {
    pupils_->SetIndex(index);
    EXPECT_EQ(Ids(), "24315");
    for (const auto& c : cases) {
      pupils_->SetRange(c.first, c.next);
      pupils_->SetIndex(index);  // keeps the range
      EXPECT_EQ(Ids(), c.ids) << index;
    }
  }
  pupils_->SetIndex({});
  EXPECT_EQ(Ids(), "31425");
  EXPECT_THAT(
      MessageOf([&] { pupils_->SetIndex("x"); }),
      HasSubstr("Unable to set active index to \"x\" on table \"Pupils\". Reason: Index does not"));
}

TEST_F(TableProxyTest, ChangesARowByItsReferenceNumberAndKnowsWhenItIsGone) {
  ASSERT_TRUE(pupils_->First());
  const RefNr petr = pupils_->ref;
  ASSERT_TRUE(pupils_->Last());
  EXPECT_FALSE(pupils_->Next());
  EXPECT_EQ(RowText(*pupils_), "-,-,-,-");

  for (const std::u16string notes : {u"very, very loud", u"loud", u""}) {
    ASSERT_TRUE(pupils_->SetToRefNr(petr));
    pupils_->FieldByName("NOTES")->SetValue(Variant(notes));
    pupils_->ModifyRecord();
    EXPECT_EQ(RowsOf(*pupils_).front(), "1,Petr,2," + (notes.empty() ? "-" : ToUtf8(notes)));
  }
  pupils_->ChangeRows([&] {
    EXPECT_TRUE(pupils_->DeleteRow(petr));
    EXPECT_FALSE(pupils_->DeleteRow(petr));
    EXPECT_FALSE(pupils_->SetToRefNr(petr));
  });
  EXPECT_EQ(Ids(), "2345");
  EXPECT_EQ(CodeOf([&] { InsertRows(*pupils_, {"2,Again"}); }), ErrorCode::kKeyViolation);
}

TEST_F(TableProxyTest, ARowThatCannotBeReadIsNotTheEndOfTheTable) {
  auto other = Connect().OpenTable("pupils", {OpenKind::kWrite});
  EXPECT_EQ(other->Name(), "Pupils");
  other->Database().StartTransaction();
  InsertRows(*other, {"6,Eva"});
  database_.StartTransaction();
  EXPECT_NE(CodeOf([&] { pupils_->First(); }), ErrorCode::kSuccess);
}

TEST_F(TableProxyTest, TextIsPaddedTrimmedCutOrRefused) {
  auto result = Result({{"code", nxtWideString, 4, 1}});
  const TnxSqlFieldProxy& code = result->GetField(0);
  code.SetValue(Variant(u"ab     "));
  EXPECT_EQ(code.GetValue(), Variant(u"ab  "));
  EXPECT_EQ(code.GetValue(false), Variant(u"ab"));
  code.SetValue(Variant(u"abcdef"), {.non_strict = true});
  EXPECT_EQ(code.GetValue(), Variant(u"abcd"));
  EXPECT_THAT(MessageOf([&] { code.SetValue(Variant(u"abcdef")); }),
              HasSubstr("for the target field (8) [Field: code]"));
}

TEST_F(TableProxyTest, AnInsertThatDrawsFromACounterSetsTheIdentity) {
  TableDef table;
  table.name = "Counted";
  table.columns =
      ColumnsOf({{.name = "id", .type = nxtAutoInc, .auto_inc_start = 10, .auto_inc_step = 5},
                 {.name = "n",
                  .type = nxtInt32,
                  .default_kind = DefaultKind::kConstant,
                  .default_value = Variant(7)}});
  EXPECT_TRUE(database_.GetIdentity().IsNull());
  auto counted = Create(table, {"-", "-", "3,1"});
  EXPECT_EQ(database_.GetIdentity().ToInt64(), 15);
  counted->InitRecord();
  counted->InsertRecordDirect();
  EXPECT_THAT(RowsOf(*counted), ElementsAre("10,7", "15,7", "3,1", "20,-"));
  EXPECT_EQ(counted->GetField(0).GetType(), nxtWord32);
}

TEST_F(TableProxyTest, RecordHashKnowsEachCombinationInItsOrder) {
  const auto first = database_.CreateResultTable(pupils_->GetFieldDefList());
  const std::array tables = {first.get(), pupils_.get()};
  CurrentRow& a = *tables[0];
  CurrentRow& b = *tables[1];
  TnxNRecordHash hash(database_.Cache(), tables);
  EXPECT_FALSE(hash.ContainsCurrent());
  for (const bool first_time : {true, false}) {
    for (a.ref = 0; a.ref < 150; ++a.ref)
      for (b.ref = 0; b.ref < a.ref; ++b.ref) ASSERT_EQ(hash.AddCurrent(), first_time);
  }
  for (a.ref = 0; a.ref < 150; ++a.ref)
    for (b.ref = 0; b.ref < 150; ++b.ref) ASSERT_EQ(hash.ContainsCurrent(), b.ref < a.ref);
}

}  // namespace
}  // namespace nx
