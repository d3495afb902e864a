#include <fmt/format.h>
#include <gmock/gmock.h>

#include "engine/dictionary/rules/ref_integrity_descriptor.h"
#include "engine/server/tables_testing.h"

namespace nx {
namespace {

using enum ErrorCode;
using enum TnxFieldType;
using Action = TnxBaseActionDescriptor;
using Rows = TestTables::Rows;
using Target = TnxBaseTargetCursorDescriptor;
using testing::ElementsAre;

TnxReferenceDescriptor& Refer(TnxBaseTableDescriptor& from, int32_t field,
                              const Target::Class& kind, std::string_view table,
                              std::string_view index, const Action::Class& action) {
  TnxReferenceDescriptor& reference = nxEnsureRefIntegrityDescriptor(from).AddReference(kind);
  if (!table.empty()) reference.TargetCursor().SetTableName(table);
  reference.TargetIndex = index;
  reference.AddSource(field).SetSkipOnNull(true);
  reference.AddAction(action);
  return reference;
}

// Pupils belong to classes, whose key is of another type.
class RefIntegrityTest : public testing::Test {
 protected:
  void Build(const Action::Class& action) {
    TestLayout classes({{"ID", {nxtInt64}}, {"Room", {nxtByte}}});
    classes.Index({"ID"}, TnxIndexDups::idNone);
    Refer(classes, 0, Target::kTable, "Pupils", "Class", action);
    tables_.Build("Classes", classes, {"1|0", "2|0", "3|0"});

    TestLayout pupils({{"Name", {nxtChar}}, {"Class", {nxtInt16}}});
    pupils.Index({"Class", "Name"}, TnxIndexDups::idAll);
    pupils.Field("Class").AddDefaultValue<TnxConstDefaultValueDescriptor>().SetAsVariant(
        Variant(3));
    pupils.Field("Class").DefaultValue()->SetRules({.ApplyOnInsert = false});
    Refer(pupils, 1, Target::kTable, "Classes", "ID", Action::kTargetRequired);
    tables_.Build("Pupils", pupils, {"a|2", "b|1", "c|2", "d|NULL"});
  }

  std::string Pupils() { return fmt::to_string(fmt::join(tables_.Read("Pupils"), " ")); }

  TestTables tables_{"#school"};
};

TEST_F(RefIntegrityTest, EachActionKeepsTheDetailsInStep) {
  constexpr std::string_view kUnchanged = "a|2 b|1 c|2 d|NULL";
  const struct {
    const Action::Class& action;
    ErrorCode result;
    std::string_view pupils;
  } cases[] = {
      {Action::kCascadeDelete, kSuccess, "b|1 d|NULL"},
      {Action::kClearDelete, kSuccess, "a|NULL b|1 c|NULL d|NULL"},
      {Action::kSetDefaultDelete, kSuccess, "a|3 b|1 c|3 d|NULL"},
      {Action::kBlockDelete, kMasterHasDetails, kUnchanged},
      {Action::kCascadeModify, kSuccess, "a|9 b|1 c|9 d|NULL"},
      {Action::kClearModify, kSuccess, "a|NULL b|1 c|NULL d|NULL"},
      {Action::kSetDefaultModify, kSuccess, "a|3 b|1 c|3 d|NULL"},
      {Action::kBlockModify, kMasterHasDetails, kUnchanged},
  };
  for (const auto& row : cases) {
    SCOPED_TRACE(row.action.name);
    Build(row.action);
    EXPECT_EQ(tables_.Modify("Classes", "2", "2|7"), kSuccess);  // the key stays
    EXPECT_EQ(Pupils(), kUnchanged);
    const bool deletes = row.action.event == Action::Event::kDelete;
    EXPECT_EQ(deletes ? tables_.Delete("Classes", "2") : tables_.Modify("Classes", "2", "9|7"),
              row.result);
    EXPECT_EQ(Pupils(), row.pupils);
    if (row.result != kSuccess) {
      EXPECT_THAT(tables_.Read("Classes"), ElementsAre("1|0", "2|7", "3|0"));
    }
  }
}

// The index of the details tells values apart that are one key to their master.
TEST_F(RefIntegrityTest, ADetailThatFindsItsMasterIsFoundByIt) {
  constexpr FieldSetup kText{nxtNullString, 5};
  constexpr FieldSetup kPadded{nxtShortString, 5, 5};
  const struct {
    FieldSetup master;
    FieldSetup detail;
    bool ignores_case;
    std::string_view key;
    Rows details;
    std::string other;
  } cases[] = {
      {kPadded, kText, false, "1.A", {"1.A", "1.A "}, "1.B"},
      {kText, kText, true, "1.a", {"1.A", "1.a"}, "1.b"},
      {kPadded, {nxtWideString, 5}, true, "a", {"A ", "a"}, "B "},
      {{nxtSingle}, {nxtDouble}, false, "0.1", {"0.1", "0.10000000001"}, "0.2"},
      {{nxtDouble}, {nxtSingle}, false, "0.5", {"0.5"}, "0.75"},
  };
  for (const auto& row : cases) {
    SCOPED_TRACE(row.details.back());
    TestLayout masters({{"Key", row.master}});
    auto& key = static_cast<TnxCompKeyDescriptor&>(masters.EnsureIndicesDescriptor()
                                                       .AddIndex("Key", 0, TnxIndexDups::idNone, "")
                                                       .KeyDescriptor());
    const auto& type =
        row.ignores_case ? TnxTextKeyFieldDescriptor::kClass : TnxKeyFieldDescriptor::kClass;
    TnxKeyFieldDescriptor& field = key.Add(0, type);
    if (row.ignores_case) static_cast<TnxTextKeyFieldDescriptor&>(field).tkfIgnoreCase = true;
    Refer(masters, 0, Target::kTable, "Details", "Master", Action::kCascadeDelete);
    tables_.Build("Masters", masters, {std::string(row.key), row.other});

    TestLayout details({{"Master", row.detail}});
    details.Index({"Master"}, TnxIndexDups::idAll);
    Refer(details, 0, Target::kTable, "Masters", "Key", Action::kTargetRequired);
    tables_.Build("Details", details, row.details);
    ASSERT_EQ(tables_.Insert("Details", row.other), kSuccess);

    ASSERT_EQ(tables_.Delete("Masters", tables_.Read("Masters").front()), kSuccess);
    EXPECT_THAT(tables_.Read("Details"), ElementsAre(row.other));
  }
}

TEST_F(RefIntegrityTest, OnlyARefusalAfterTheChangeSpoilsTheTransaction) {
  Build(Action::kBlockDelete);
  TnxAbstractDatabase& database = tables_.Database();
  ASSERT_EQ(database.TransactionStart(false, false), kSuccess);
  EXPECT_EQ(tables_.Delete("Classes", "1"), kMasterHasDetails);
  EXPECT_EQ(tables_.Delete("Classes", "3"), kSuccess);
  EXPECT_EQ(database.TransactionCommit(), kSuccess);

  ASSERT_EQ(database.TransactionStart(false, false), kSuccess);
  EXPECT_EQ(tables_.Insert("Pupils", "e|3"), kMasterMissing);
  EXPECT_EQ(
      EnxBaseException(kMasterMissing).ProcessedErrorString(),
      "Referential Integrity Violation. Pupils(Class) -> Classes(ID): Master record missing.");
  EXPECT_EQ(database.TransactionCommit(), kTransactionCorrupted);
  EXPECT_EQ(database.TransactionRollback(), kSuccess);
  EXPECT_EQ(tables_.Modify("Pupils", "d", "d|3"), kMasterMissing);
}

TEST_F(RefIntegrityTest, TheKeptCursorGivesWayAndComesBack) {
  Build(Action::kBlockDelete);
  const Owned<TnxAbstractCursor> pupils = tables_.Open("Pupils");
  std::vector<std::byte> record = pupils->RecordBufferAlloc();
  pupils->acSetFieldValue(record.data(), 1, Variant(1));
  EXPECT_EQ(pupils->RecordInsert(TnxLockType::nxltNoLock, record), kSuccess);
  EXPECT_EQ(tables_.Database().TableEmpty("Classes", ""), kSuccess);
  EXPECT_EQ(pupils->RecordInsert(TnxLockType::nxltNoLock, record), kMasterMissing);
  EXPECT_EQ(tables_.Database().TableDropIndex("Classes", "", "ID", 0), kSuccess);
  EXPECT_EQ(pupils->RecordInsert(TnxLockType::nxltNoLock, record), kIndexDoesNotExist);
}

TEST_F(RefIntegrityTest, CascadesThroughTheTableItselfAndThoseInsideIt) {
  TestLayout tree({{"ID", {nxtInt32}}, {"Parent", {nxtInt32}}});
  tree.Index({"Parent"}, TnxIndexDups::idAll);
  TnxNestedTableDescriptor& leaves = tree.TablesDescriptor().AddTable("Leaves");
  TestLayout::Add(leaves, {{"Node", {nxtInt32}}});
  static_cast<TnxCompKeyDescriptor&>(
      leaves.EnsureIndicesDescriptor().AddIndex("Node", 0, TnxIndexDups::idAll, "").KeyDescriptor())
      .Add(0);
  Refer(tree, 0, Target::kClone, "", "Parent", Action::kCascadeDelete);
  Refer(tree, 0, Target::kRelative, ".:Leaves", "Node", Action::kCascadeDelete);
  tables_.Build("Tree", tree, {"1|NULL", "2|1", "3|2", "4|1", "5|NULL"});
  for (const char* node : {"3", "5"}) ASSERT_EQ(tables_.Insert("Tree:Leaves", node), kSuccess);
  EXPECT_EQ(tables_.Delete("Tree", "1"), kSuccess);
  EXPECT_THAT(tables_.Read("Tree"), ElementsAre("5|NULL"));
  EXPECT_THAT(tables_.Read("Tree:Leaves"), ElementsAre("5"));

  Rows chain;
  for (int id = 1; id < 2000; ++id) chain.push_back(fmt::format("{}|{}", id, id - 1));
  tables_.Build("Tree", tree, chain);
  EXPECT_EQ(tables_.Delete("Tree", "1"), kNotSupported);
  EXPECT_EQ(tables_.Read("Tree"), chain);
}

// Its reference follows its key, and a refused change leaves the caller's record alone.
TEST_F(RefIntegrityTest, ARecordMayReferToItself) {
  TestLayout tree({{"ID", {nxtInt32}}, {"Parent", {nxtInt32}}});
  tree.Index({"ID"}, TnxIndexDups::idNone);
  tree.Index({"Parent"}, TnxIndexDups::idAll);
  Refer(tree, 0, Target::kClone, "", "Parent", Action::kCascadeModify);
  tables_.Build("Tree", tree, {"1|1", "2|1"});
  const Owned<TnxAbstractCursor> cursor = tables_.Open("Tree");
  std::vector<std::byte> record = cursor->RecordBufferAlloc();
  ASSERT_EQ(cursor->RecordGetNext(TnxLockType::nxltNoLock, record), kSuccess);
  cursor->acSetFieldValue(record.data(), 0, Variant(2));
  EXPECT_EQ(cursor->RecordModify(record, true), kKeyViolation);
  cursor->acSetFieldValue(record.data(), 0, Variant(3));
  EXPECT_EQ(cursor->RecordModify(record, true), kSuccess);
  EXPECT_THAT(tables_.Read("Tree"), testing::UnorderedElementsAre("3|3", "2|3"));
}

}  // namespace
}  // namespace nx
