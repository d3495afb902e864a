#include <gmock/gmock.h>

#include "engine/base/error_testing.h"
#include "engine/sql/table/explicit_transaction.h"
#include "engine/sql/table/proxy_testing.h"
#include "engine/sql/table/routine_dictionary.h"
#include "engine/sql/table/schema_changes.h"
#include "engine/sql/tree/column_names.h"

namespace nx {
namespace {

using enum RoutineKind;
using ::testing::ElementsAre;
using ::testing::HasSubstr;

class DatabaseProxyTest : public ProxyTest {
 protected:
  // Any tree will do.
  static void AddView(TnxSqlDatabaseProxy& database, const std::string& name,
                      const char* mark = "x") {
    TnxSqlColumn tree;
    tree.name = WrittenText(mark);
    database.Routines().Add(kView, {name, {}, "About " + name, "Source"}, tree);
  }
  std::string MarkOf(std::string_view view) {
    return std::string(Trim(database_.Routines().Load(kView, view)->GetSqlText()));
  }
};

TEST_F(DatabaseProxyTest, TemporaryTablesBelongToOneProxyAndFollowItsTransactions) {
  TableDef table = Pupils();
  table.name = "#t";
  Create(table, {"1,Petr"});
  EXPECT_FALSE(Connect().TableExists("#t"));
  EXPECT_THAT(MessageOf([&] { CreateTable(database_, table); }),
              HasSubstr("Temporary table \"#t\" already exists"));
  database_.Explicit().Start(ExplicitTransaction::Owner::kText);
  database_.StartTransaction({.force_nested = true});
  InsertRows(*Open("#T"), {"2,Jan"});
  database_.ResetStatementState();
  EXPECT_TRUE(database_.Explicit().IsOpen());
  database_.Explicit().RollBack(ExplicitTransaction::Owner::kText);
  EXPECT_EQ(database_.TransactionDepth(), 0);
  EXPECT_THAT(RowsOf(*Open("#T")), ElementsAre("1,Petr,-,-"));
  database_.DropTable("#t");
  EXPECT_EQ(Open("#t"), nullptr);
}

TEST_F(DatabaseProxyTest, ASnapshotChangesNoStoredTable) {
  auto pupils = Create(Pupils());
  database_.StartTransaction({.snapshot = true});
  EXPECT_EQ(CodeOf([&] { database_.StartTransactionWith(std::vector{pupils.get()}); }),
            ErrorCode::kTableReadOnly);
}

TEST_F(DatabaseProxyTest, AnotherDatabaseSharesTheTransactionAndStaysWhileItIsUsed) {
  const std::string path = "/other/";
  TnxSqlDatabaseProxy& other = database_.GetDatabase(path);
  CreateTable(other, Pupils());
  auto pupils = other.OpenTable("Pupils", {OpenKind::kWrite});
  database_.ResetStatementState();
  EXPECT_EQ(&database_.GetDatabase(path), &other);
  database_.StartTransaction();
  InsertRows(*pupils, {"1,Petr"});
  database_.RollbackTransaction();
  EXPECT_EQ(pupils->GetRecordCount(), 0U);
  EXPECT_FALSE(database_.TableExists("Pupils"));
}

TEST_F(DatabaseProxyTest, ARestingStatementIsInNobodysWayAndLearnsWhatHasChanged) {
  Create(Pupils(), {"1,Petr"});
  AddView(database_, "v");
  TnxSqlDatabaseProxy& other = Connect();
  StatementTables tables;
  std::unique_ptr<TnxSqlTableProxy> pupils;
  const auto binds_anew = [&] {
    const StatementTables::Run run(tables, database_);
    if (run.Outdated() || pupils == nullptr) {
      pupils = Open("Pupils", OpenKind::kRead);
      (void)MarkOf("v");
    }
    EXPECT_EQ(RowsOf(*pupils).size(), 1U);
    EXPECT_EQ(CodeOf([&] { other.OpenTable("Pupils", {OpenKind::kExclusive}); }),
              ErrorCode::kExclusiveUseRefused);
    return run.Outdated();
  };
  binds_anew();
  EXPECT_FALSE(binds_anew());
  EXPECT_FALSE(binds_anew());
  DropColumn(*other.OpenTable("Pupils", {OpenKind::kExclusive}), "grade");
  EXPECT_TRUE(binds_anew());
  AddView(other, "w");
  EXPECT_TRUE(binds_anew());
  EXPECT_FALSE(binds_anew());
}

TEST_F(DatabaseProxyTest, RoutinesAreRememberedOnlyAsLongAsTheyAreStoredSo) {
  TnxSqlPSMDictionary& routines = database_.Routines();
  AddView(database_, "beta", "one");
  AddView(database_, "Alpha");
  EXPECT_THAT(routines.GetNames(kView), ElementsAre("Alpha", "beta"));
  EXPECT_EQ(routines.GetInfo(kView, "BETA")->description, "About beta");
  EXPECT_FALSE(routines.Exists(kFunction, "beta"));
  EXPECT_THAT(MessageOf([&] { AddView(database_, "Beta"); }),
              HasSubstr("Error in ViewAddBegin: View already exists: Beta"));
  EXPECT_EQ(MarkOf("Beta"), "one");

  TnxSqlDatabaseProxy& other = Connect();
  other.Routines().Delete(kView, "beta");
  AddView(other, "beta", "two");
  EXPECT_EQ(MarkOf("beta"), "two");

  database_.StartTransaction();
  routines.Delete(kView, "beta");
  EXPECT_THAT(MessageOf([&] { MarkOf("beta"); }), HasSubstr("Error loading view beta"));
  database_.RollbackTransaction();
  EXPECT_EQ(MarkOf("beta"), "two");
}

TEST_F(DatabaseProxyTest, ARunningQueryHidesNewRoutinesOnlyFromItself) {
  AddView(database_, "alpha");
  TnxSqlDatabaseProxy& other = Connect();
  TnxSqlPSMDictionary& routines = database_.Routines();
  uint64_t known = 0;
  {
    const ReadView query(database_.Database().Context());
    known = routines.Generation();
    AddView(other, "beta");
    EXPECT_EQ(routines.Generation(), known);
  }
  routines.Rest();
  EXPECT_NE(routines.Generation(), known);
}

TEST_F(DatabaseProxyTest, RoutineTablesOpenOnlyWithTheirPassword) {
  AddView(database_, "v");
  database_.Routines().ChangePassword("secret");
  EXPECT_EQ(CodeOf([&] { Connect(); }), ErrorCode::kEncryptionNotSupported);
  EXPECT_TRUE(Connect({.routine_password = "secret"}).Routines().Exists(kView, "v"));

  TnxSqlDatabaseProxy& disabled = Connect({.dictionary_mode = TnxSqlPSMDictionaryMode::dmDisabled});
  EXPECT_FALSE(disabled.Routines().Exists(kView, "v"));
  EXPECT_EQ(CodeOf([&] { AddView(disabled, "w"); }), ErrorCode::kNotSupported);
}

TEST_F(DatabaseProxyTest, AnOldRoutineTableIsBroughtUpToDateWithItsRows) {
  using enum TnxFieldType;
  const std::string path = "/other/";
  TableDef old;
  old.name = "$SQL$VIEWS";
  old.columns = ColumnsOf({{"Name", nxtWideString, 128},
                           {"Description", nxtWideString, 128},
                           {"Code", nxtBlob},
                           {"Source", nxtBlobWideMemo}});
  TnxSqlDatabaseProxy& plain =
      Connect({.dictionary_mode = TnxSqlPSMDictionaryMode::dmDisabled}).GetDatabase(path);
  CreateTable(plain, old);
  InsertRows(*plain.OpenTable(old.name, {OpenKind::kWrite}), {"v,old,-,source"});

  EXPECT_EQ(database_.GetDatabase(path).Routines().GetInfo(kView, "V")->source, "source");
  EXPECT_EQ(plain.OpenTable(old.name)->GetField(0).GetType(), nxtNullString);
}

}  // namespace
}  // namespace nx
