#include <fmt/format.h>
#include <gmock/gmock.h>

#include "engine/server/pairs_testing.h"
#include "engine/server/tables_testing.h"
#include "engine/storage/disk/file_system_testing.h"

namespace nx {
namespace {

using enum ErrorCode;
using enum TnxDataLossAction;
using enum TnxFieldType;
using enum TnxIndexDups;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;
using Rows = TestTables::Rows;

class TableCopyThreadsTest : public testing::Test {
 protected:
  TableCopyThreadsTest() {
    pupils_.Index({"ID"}, idNone);
    pupils_.Index({"Name"}, idAll);
  }

  TnxTaskStatus Change(const TnxDataDictionary& layout, TnxDataLossAction action = dlaFail) {
    return tables_.Restructure("T", layout, tables_.ByName("T", layout, action));
  }

  RecordingFileSystem system_{Disk{{"/db/", {}}, {"/backup/", {}}, {"/tmp/", {}}}};
  TestTables tables_{"/db"};
  TestLayout pupils_{{"ID", {nxtAutoInc}}, {"Name", {nxtNullString, 10}}, {"Note", {nxtBlobMemo}}};
  const Rows rows_ = {"1|Zuzana|long", "2|Adam|NULL", "3|NULL|short"};
};

TEST_F(TableCopyThreadsTest, PackKeepsAllThatATableHolds) {
  TestLayout::Add(pupils_.TablesDescriptor().AddTable("Marks"), {{"Mark", {nxtByte}}});
  pupils_.TablesDescriptor().TableDescriptor(0).AddAutoIncDescriptor();
  for (const std::string name : {"T", "##Own", "<Shared>"}) {
    SCOPED_TRACE(name);
    tables_.Build(name, pupils_, rows_);
    ASSERT_EQ(tables_.Insert(name + ":Marks", "5"), kSuccess);
    ASSERT_EQ(tables_.Open(name + ":Marks")->AutoIncSet(9), kSuccess);
    ASSERT_EQ(tables_.Open(name)->AutoIncSet(4), kSuccess);
    ASSERT_EQ(tables_.Open(name)->TableStreamWrite("Own", std::as_bytes(std::span("ab"))),
              kSuccess);

    const TnxTaskStatus status = tables_.Pack(name);
    EXPECT_EQ(status.tsErrorCode, kSuccess) << status.tsErrorMessage;
    EXPECT_THAT((std::vector<uint32_t>{status.tsTotalRecs, status.tsRecsRead, status.tsRecsWritten,
                                       status.tsPercentDone}),
                ElementsAre(4, 4, 4, 100));
    EXPECT_EQ(tables_.Read(name), rows_);
    EXPECT_THAT(tables_.Read(name + ":Marks"), ElementsAre("5"));
    uint32_t without_field = 0;
    EXPECT_EQ(tables_.Open(name + ":Marks")->AutoIncGet(without_field), kSuccess);
    EXPECT_EQ(without_field, 9u);
    ASSERT_EQ(tables_.Insert(name, "NULL|Eva|NULL"), kSuccess);
    EXPECT_THAT(tables_.Read(name, "Name"),
                ElementsAre(rows_[2], rows_[1], "5|Eva|NULL", rows_[0]));
    TnxMemoryStream stream;
    EXPECT_EQ(tables_.Open(name)->TableStreamRead("Own", stream), kSuccess);
    EXPECT_EQ(stream.Memory().size(), 3u);
  }
  EXPECT_THAT(tables_.Names(), ElementsAre("##Own", "<Shared>", "T"));
}

// A condition that needs an SQL engine is met as it was, and an interval converts into nothing.
TEST_F(TableCopyThreadsTest, PackAsksNothingOfRecordsThatStayAsTheyAre) {
  TestLayout layout({{"ID", {nxtInt32}}, {"Span", {nxtInterval}}});
  layout.FieldsDescriptor()
      .AddValidations()
      .AddValidation<TnxSqlCheckValidationDescriptor>("check")
      .SetConstraint("ID > 0");
  tables_.Build("T", layout);
  {
    const Owned<TnxAbstractCursor> cursor = tables_.Open("T");
    ASSERT_EQ(cursor->OptionSet("INSERT_OPTIONS_VALIDATE", "False"), kSuccess);
    std::vector<std::byte> record = cursor->RecordBufferAlloc();
    cursor->acSetFieldValue(record.data(), 0, Variant(1));
    ASSERT_EQ(cursor->RecordInsert(TnxLockType::nxltNoLock, record), kSuccess);
  }
  EXPECT_EQ(tables_.Pack("T").tsErrorCode, kSuccess);
  EXPECT_THAT(tables_.Read("T"), ElementsAre("1|NULL"));
  TestTables::Task task;
  ASSERT_EQ(TestTables::Await(tables_.Database().TableRecover("T", "", task), task).tsErrorCode,
            kSuccess);
  EXPECT_THAT(tables_.Read("T_Recovered"), ElementsAre("1|NULL"));
  EXPECT_EQ(tables_.Insert("T", "2|NULL"), kNotSupported);
}

// Ten fields, so that null flags change their bytes and their places in them.
TEST_F(TableCopyThreadsTest, RestructureMovesDropsConvertsAndFillsFields) {
  TestLayout before({}), after({{"New", {nxtAutoInc}}, {"Seven", {nxtByte}}, {"I", {nxtInt32}}});
  for (const char* name : {"A", "B", "C", "D", "E", "F", "G", "H", "I", "J"})
    TestLayout::Add(before, {{name, {nxtInt32}}});
  for (const char* name : {"B", "C", "D", "F", "G", "H"})
    TestLayout::Add(after, {{name, {nxtInt32}}});
  TestLayout::Add(after,
                  {{"J", {nxtWideString, 5}}, {"Renamed", {nxtInt32}}, {"Empty", {nxtDate}}});
  for (const char* name : {"Seven", "Renamed", "B"})
    after.Field(name).AddDefaultValue<TnxConstDefaultValueDescriptor>().SetAsVariant(Variant(7));
  tables_.Build("T", before,
                {"0|1|NULL|3|4|NULL|6|NULL|8|9", "NULL|NULL|2|NULL|4|5|NULL|7|NULL|NULL"});

  TnxTableMapperDescriptor mapper = tables_.ByName("T", after);
  mapper.RecordMapper->AddMapping("A", "Renamed", dlaFail).bfcdApplyDefault = true;
  EXPECT_EQ(tables_.Restructure("T", after, mapper).tsErrorCode, kSuccess);
  EXPECT_THAT(tables_.Read("T"), ElementsAre("1|7|8|1|NULL|3|NULL|6|NULL|9|0|NULL",
                                             "2|7|NULL|NULL|2|NULL|5|NULL|7|NULL|7|NULL"));
  uint32_t counter = 0;
  EXPECT_EQ(tables_.Database().TableAutoIncGet("T", "", counter), kSuccess);
  EXPECT_EQ(counter, 2u);
}

TEST_F(TableCopyThreadsTest, ValuesThatDontFitFailBecomeNullOrAreCut) {
  const TestLayout narrow({{"Name", {nxtNullString, 4}}});
  tables_.Build("T", pupils_, rows_);
  const TnxTaskStatus status = Change(narrow);
  EXPECT_EQ(status.tsErrorCode, kInvalidFieldTransformation);
  EXPECT_THAT(
      status.tsErrorMessage,
      HasSubstr("Source Value: 'Zuzana'\r\n\r\nSource Table: T\r\nSource Key (Index: ID): "));
  EXPECT_EQ(Change(narrow, dlaNull).tsErrorCode, kSuccess);
  EXPECT_THAT(tables_.Read("T"), ElementsAre("NULL", "Adam", "NULL"));
  tables_.Build("T", pupils_, rows_);
  EXPECT_EQ(Change(narrow, dlaBestFit).tsErrorCode, kSuccess);
  EXPECT_THAT(tables_.Read("T"), ElementsAre("Zuza", "Adam", "NULL"));
}

TEST_F(TableCopyThreadsTest, AFailureLeavesTheOldTableAndNothingElse) {
  tables_.Build("T", pupils_, rows_);
  TestLayout unique({{"Same", {nxtByte}}});
  unique.Index({"Same"}, idNone);
  const TnxTaskStatus violation = Change(unique);
  EXPECT_EQ(violation.tsErrorCode, kKeyViolation);
  EXPECT_THAT(violation.tsErrorMessage,
              AllOf(StartsWith("Key violation."), HasSubstr("File: \"/db/T.nx1\"")));
  EXPECT_EQ(Change(TestLayout({{"Name", {nxtNullString, 10, 0, true}}})).tsErrorCode,
            kFieldRequired);
  EXPECT_THAT(Change(TestLayout({{"ID", {nxtDate}}})).tsErrorMessage,
              HasSubstr("No valid Field Mapper available."));
  TnxTableMapperDescriptor mapper = tables_.ByName("T", unique);
  mapper.RecordMapper->AddMapping("Missing", "Same", dlaFail);
  EXPECT_EQ(tables_.Restructure("T", unique, mapper).tsErrorCode, kInvalidFieldName);
  mapper.AddTable("Missing");
  EXPECT_EQ(tables_.Restructure("T", unique, mapper).tsErrorCode, kTableDoesNotExist);
  {
    const Owned<TnxAbstractCursor> reader = tables_.Open("T");
    EXPECT_EQ(tables_.Pack("T").tsErrorCode, kExclusiveUseRefused);
  }
  ASSERT_EQ(tables_.Database().TransactionStart(false, false), kSuccess);
  ASSERT_EQ(tables_.Delete("T", "1"), kSuccess);
  EXPECT_EQ(tables_.Pack("T").tsErrorCode, kLockConflictInSession);
  ASSERT_EQ(tables_.Database().TransactionRollback(), kSuccess);
  EXPECT_THAT(tables_.Names(), ElementsAre("T"));
  EXPECT_EQ(tables_.Read("T"), rows_);
}

// Before a row is copied, and without waiting.
TEST(TablePackTest, IsRefusedWhileATransactionHoldsTheTable) {
  TestServer server;
  const auto database = server.Connect();
  const auto other = server.Connect();
  BuildPairs(*database, "T");
  Pairs(*database, "T").Put(1, 1);
  for (const bool writes : {false, true}) {
    ASSERT_EQ(other->TransactionStart(false, false), kSuccess);
    if (writes) Pairs(*other, "T").Put(2, 2);
    EXPECT_EQ(Pairs(*other, "T").Get(1), 1);
    TestTables::Task task;
    EXPECT_EQ(database->TablePack("T", "", task), kTableOpen) << writes;
    ASSERT_EQ(other->TransactionRollback(), kSuccess);
  }
}

TEST_F(TableCopyThreadsTest, TextKeepsItsMeaningThroughEveryKindOfMemo) {
  tables_.Build("T", TestLayout({{"ID", {nxtByte}}, {"V", {nxtWideString, 9}}}),
                {"1|žluť", "2|", "3|NULL"});
  const Rows rows = {"1|žluť", "2|NULL", "3|NULL"};  // a memo has no empty text
  const std::pair<FieldSetup, uint16_t> steps[] = {
      {{nxtBlobMemo}, 1250},  {{nxtBlobMemo}, 852},       {{nxtBlobMemo}, 852},
      {{nxtBlobWideMemo}, 0}, {{nxtNullString, 4}, 1250}, {{nxtBlobWideMemo}, 0},
      {{nxtBlobMemo}, 65001}, {{nxtShortString, 4}, 852}, {{nxtBlobMemo}, 1250},
      {{nxtWideString, 4}, 0}};
  for (const auto& [setup, code_page] : steps) {
    TestLayout next({{"ID", {nxtByte}}, {"V", setup}});
    next.Field("V").AddLocaleDescriptor().ldOverrideStorageCodepage = code_page;
    SCOPED_TRACE(next.Field("V").ToString());
    ASSERT_EQ(Change(next).tsErrorCode, kSuccess);
    ASSERT_EQ(tables_.Read("T"), rows);
  }
  tables_.Build("T", TestLayout({{"V", {nxtBlobMemo}}}), {std::string(300, 'x')});
  EXPECT_EQ(Change(TestLayout({{"V", {nxtShortString, 255}}})).tsErrorCode,
            kInvalidFieldTransformation);
}

// Each of the forty pairs in which a BLOB takes part, as a column of its own. BLOBs that aren't
// memos take and give bytes as they are, also those of UTF-16.
TEST_F(TableCopyThreadsTest, EveryPairWithABlobCarriesItsContent) {
  const TnxFieldType types[] = {nxtBlob,        nxtBlobGraphic, nxtBlobMemo,  nxtBlobWideMemo,
                                nxtShortString, nxtNullString,  nxtWideString};
  const auto is_raw = [](TnxFieldType type) { return type == nxtBlob || type == nxtBlobGraphic; };
  const auto is_wide = [](TnxFieldType type) {
    return type == nxtBlobWideMemo || type == nxtWideString;
  };
  TestLayout before({}), after({});
  std::vector<std::pair<Variant, Variant>> values;
  for (const TnxFieldType from : types) {
    for (const TnxFieldType to : types) {
      if (!IsBlobType(from) && !IsBlobType(to)) continue;
      const std::string name = fmt::format("F{}", values.size());
      TestLayout::Add(before, {{name, {from, IsBlobType(from) ? 0 : 4}}});
      TestLayout::Add(after, {{name, {to, IsBlobType(to) ? 0 : 4}}});
      const auto value_in = [&](TnxFieldType type, TnxFieldType other) {
        using std::string_view_literals::operator""sv;
        const bool utf16 = is_wide(other) && !(is_raw(from) && to == nxtWideString);
        const std::string_view bytes = utf16 ? "\xE9\0b\0"sv : "\xE9\x62"sv;
        return is_raw(type) ? Variant(std::as_bytes(std::span(bytes))) : Variant(ToUtf16("éb"));
      };
      values.emplace_back(value_in(from, to), value_in(to, from));
    }
  }
  ASSERT_EQ(values.size(), 40u);
  tables_.Build("T", before);
  {
    const Owned<TnxAbstractCursor> cursor = tables_.Open("T");
    std::vector<std::byte> record = cursor->RecordBufferAlloc();
    for (int32_t field = 0; const auto& value : values)
      cursor->acSetFieldValue(record.data(), field++, value.first);
    ASSERT_EQ(cursor->RecordInsert(TnxLockType::nxltNoLock, record), kSuccess);
  }
  ASSERT_EQ(Change(after).tsErrorCode, kSuccess);
  const Owned<TnxAbstractCursor> cursor = tables_.Open("T");
  std::vector<std::byte> record = cursor->RecordBufferAlloc();
  ASSERT_EQ(cursor->RecordGetNext(TnxLockType::nxltNoLock, record), kSuccess);
  for (int32_t field = 0; const auto& value : values) {
    EXPECT_EQ(cursor->acGetFieldValue(record.data(), field).ToText(), value.second.ToText())
        << "field " << field;
    ++field;
  }
}

// A client may store a field that isn't null and yet names no BLOB.
TEST_F(TableCopyThreadsTest, ABlobFieldWithoutABlobBecomesNull) {
  tables_.Build("T", TestLayout({{"V", {nxtBlobMemo}}}));
  {
    const Owned<TnxAbstractCursor> cursor = tables_.Open("T");
    std::vector<std::byte> record = cursor->RecordBufferAlloc();
    cursor->Description()->FieldsDescriptor().SlotAt(0).SetNull(record.data(), false);
    ASSERT_EQ(cursor->RecordInsert(TnxLockType::nxltNoLock, record), kSuccess);
  }
  EXPECT_EQ(tables_.Pack("T").tsErrorCode, kSuccess);
  EXPECT_THAT(tables_.Read("T"), ElementsAre("NULL"));
}

TEST_F(TableCopyThreadsTest, BackupCopiesWhatIsCommittedAndWaitsForNobody) {
  tables_.Build("T", pupils_, rows_);
  ASSERT_EQ(tables_.Database().TransactionStart(false, false), kSuccess);
  ASSERT_EQ(tables_.Insert("T", "4|Open|NULL"), kSuccess);
  const auto backup = [&](const std::string& folder) {
    TestTables::Task task;
    return TestTables::Await(
               tables_.Database().TableBackup("T", "", *tables_.OpenDatabase(folder), task), task)
        .tsErrorCode;
  };
  EXPECT_EQ(backup("/db"), kSameTable);
  EXPECT_EQ(backup("/backup"), kSuccess);
  const Disk disk = system_.CutPower(system_.Steps(), RecordingFileSystem::Unsynced::kLost);
  EXPECT_EQ(backup("/backup"), kTableExists);
  EXPECT_EQ(tables_.Database().TransactionCommit(), kSuccess);

  const RecordingFileSystem restarted(disk);
  EXPECT_EQ(TestTables("/backup").Read("T"), rows_);
}

TEST_F(TableCopyThreadsTest, CopiesOfAnEncryptedTableKeepItsPassword) {
  pupils_.EncryptionEngine = "nx1xDefault";
  TnxAbstractDatabase& database = tables_.Database();
  ASSERT_EQ(database.TableBuild(false, "T", "secret", pupils_, TnxTableScope::tsPersistent, false),
            kSuccess);
  ASSERT_EQ(tables_.Session().PasswordAdd("secret"), kSuccess);
  ASSERT_EQ(tables_.Insert("T", rows_[0]), kSuccess);
  ASSERT_EQ(tables_.Session().PasswordRemoveAll(), kSuccess);

  TestTables::Task task;
  EXPECT_EQ(tables_.Pack("T").tsErrorCode, kInvalidPassword);
  EXPECT_EQ(TestTables::Await(database.TablePack("T", "secret", task), task).tsErrorCode, kSuccess);
  const auto other = tables_.OpenDatabase("/backup");
  EXPECT_EQ(TestTables::Await(database.TableBackup("T", "secret", *other, task), task).tsErrorCode,
            kSuccess);
  for (TnxAbstractDatabase* holder : {&database, other.get()}) {
    uint32_t counter = 0;
    EXPECT_EQ(holder->TableAutoIncGet("T", "", counter), kInvalidPassword);
    EXPECT_EQ(holder->TableAutoIncGet("T", "secret", counter), kSuccess);
    EXPECT_EQ(counter, 1u);
  }
}

// A table in one file is packed. One in two files, of which neither may ever meet the other one's
// successor, is restructured.
class ReplacementThreadsTest : public testing::TestWithParam<bool> {
 protected:
  ReplacementThreadsTest() {
    for (TestLayout* layout : {&before_, &after_}) {
      if (!GetParam()) layout->FilesDescriptor().AddFile("idx", TnxBlockSize::nxbs4k, "");
      layout->Index({"ID"}, idNone).SetFileNumber(GetParam() ? 0 : 1);
    }
    for (int id = 0; id < 200; ++id) {
      old_rows_.push_back(fmt::format("{}|note {}", id, id));
      new_rows_.push_back(old_rows_.back() + (GetParam() ? "" : "|NULL"));
    }
    RecordingFileSystem system(Disk{{"/db/", {}}, {"/tmp/", {}}});
    TestTables("/db").Build("T", before_, Rows(old_rows_.rbegin(), old_rows_.rend()));
    disk_ = system.Now();
  }

  TnxTaskStatus Replace(const TestTables& tables) {
    return GetParam() ? tables.Pack("T") : tables.Restructure("T", after_, mapper_);
  }

  TestLayout before_{{"ID", {nxtInt32}}, {"Note", {nxtBlobMemo}}};
  TestLayout after_{{"ID", {nxtInt64}}, {"Note", {nxtBlobWideMemo}}, {"New", {nxtByte}}};
  TnxTableMapperDescriptor mapper_ = [&] {
    TnxTableMapperDescriptor mapper;
    mapper.MapAllTablesAndFieldsByName(before_, after_, dlaFail);
    return mapper;
  }();
  Rows old_rows_, new_rows_;
  Disk disk_;
};
INSTANTIATE_TEST_SUITE_P(PackOrRestructure, ReplacementThreadsTest, testing::Bool());

TEST_P(ReplacementThreadsTest, APowerCutAtAnyStepLeavesOneWholeTable) {
  using enum RecordingFileSystem::Unsynced;
  RecordingFileSystem system(disk_);
  size_t reported = 0;
  {
    const TestTables tables("/db");
    ASSERT_EQ(Replace(tables).tsErrorCode, kSuccess);
    reported = system.Steps();
  }
  for (size_t cut = 0; cut <= reported; ++cut) {
    for (const auto unsynced : {kKept, kLost, kTorn}) {
      SCOPED_TRACE(fmt::format("step {} of {}, {}", cut, reported, static_cast<int>(unsynced)));
      const RecordingFileSystem restarted(system.CutPower(cut, unsynced, cut));
      const TestTables tables("/db");
      const Rows rows = tables.Read("T", "ID");
      ASSERT_TRUE(rows == new_rows_ || (cut < reported && rows == old_rows_));
      ASSERT_THAT(tables.Names(), ElementsAre("T"));
    }
  }
}

// A disk that fails once, or until the task has ended. A new table that was opened must last.
TEST_P(ReplacementThreadsTest, AFailingDiskAtAnyStepLeavesTheTableThatTheResultTells) {
  for (const bool keeps_failing : {false, true}) {
    for (size_t step = 0, steps = 1; step < steps; ++step) {
      SCOPED_TRACE(fmt::format("step {}, {}", step, keeps_failing));
      RecordingFileSystem system(disk_);
      const TestTables tables("/db");
      const size_t first = system.Steps();
      system.FailStep(first + step, keeps_failing);
      const TnxTaskStatus status = Replace(tables);
      steps = system.Steps() - first + (status.tsErrorCode != kSuccess ? 1 : 0);
      system.FailStep(SIZE_MAX);
      const bool admits = status.tsErrorMessage.find("has been replaced") != std::string::npos;
      ASSERT_TRUE(keeps_failing || !admits);
      const bool replaced = status.tsErrorCode == kSuccess || admits;
      ASSERT_EQ(tables.Read("T", "ID"), replaced ? new_rows_ : old_rows_);
      ASSERT_THAT(tables.Names(), ElementsAre("T"));
      if (!replaced) continue;
      const Disk after_cut = system.CutPower(system.Steps(), RecordingFileSystem::Unsynced::kLost);
      ASSERT_TRUE(after_cut.at("/db/T.nx1") == system.Now().at("/db/T.nx1"));
    }
  }
}

}  // namespace
}  // namespace nx
