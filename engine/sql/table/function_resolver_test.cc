#include "engine/sql/table/function_resolver.h"

#include <gmock/gmock.h>

#include <atomic>
#include <thread>

#include "engine/base/service/component_classes.h"
#include "engine/sql/host/sql_testing.h"

namespace nx {
namespace {

using enum TnxFieldType;
using testing::ElementsAre;
using testing::HasSubstr;

std::atomic<int> resolvers = 0;
std::function<void()> between = [] {};  // called by PAUSE

// Its location is a factor by which its functions multiply.
class Multiplier final : public TnxMultiFunctionResolver {
 public:
  Multiplier() { ++resolvers; }
  ~Multiplier() override { --resolvers; }
  [[nodiscard]] std::string_view ClassName() const override { return "TnxAssemblyResolver_SCRIPT"; }

  void LoadFunctions() override {
    const int64_t factor = Variant(ToUtf16(Storage().location)).ToInt64();
    const auto times = [factor](const HostCall& call) {
      return Variant(call[0].value.ToInt64() * factor);
    };
    EXPECT_TRUE(AddFunction({.name = "Times", .parameters = {nxtInt64}, .body = times}));
    EXPECT_FALSE(AddFunction({.name = "TIMES"}));
    EXPECT_TRUE(AddFunction({.name = "Abs", .parameters = {nxtInt64}, .body = times}));
    EnableAllFunctions();
  }
};

class HostFunctionTest : public SqlTest {
 protected:
  static void SetUpTestSuite() {
    static constexpr auto kClass = ComponentClassOf<Multiplier>("TnxAssemblyResolver_SCRIPT");
    if (ComponentClasses().Find(kClass.name) != nullptr) return;
    RegisterComponentClass(kClass);
    const auto pause = [](const HostCall&) {
      between();
      return Variant(resolvers.load());
    };
    EXPECT_TRUE(RegisterInternalFunction({.name = "Pause", .body = pause}));
    EXPECT_FALSE(RegisterInternalFunction({.name = "PAUSE"}));
  }
  ~HostFunctionTest() override {
    between = [] {};
    Sql("DROP ASSEMBLY IF EXISTS Math");
  }
};

TEST_F(HostFunctionTest, AnAssemblysFunctionsComeBetweenTheBuiltInAndTheStoredOnes) {
  Sql("CREATE FUNCTION times(x INT) RETURNS INT RETURN -x;"
      "CREATE TABLE t (times INT); INSERT INTO t VALUES (1), (2), (NULL)");
  Query prepared(*database, "SELECT times(times) FROM t WHERE times(times) IS NULL OR times > 0");
  const auto values = [&] {
    prepared.Execute();
    return RowsText(prepared);
  };
  EXPECT_EQ(values(), "-1; -2; -");
  EXPECT_THAT(ErrorOf("CREATE SCRIPT ASSEMBLY math FROM 'much'"), HasSubstr("not an integer"));
  EXPECT_EQ(resolvers, 0);
  Sql("CREATE SCRIPT ASSEMBLY math FROM '10'");
  EXPECT_EQ(values(), "10; 20; -");
  EXPECT_EQ(Sql("SELECT ABS(-3) FROM #DUMMY"), "3");
  EXPECT_THAT(ErrorOf("CREATE NET ASSEMBLY MATH FROM '2'"), HasSubstr("[MATH] is already loaded"));
  EXPECT_THAT(ErrorOf("SELECT times(1, 2) FROM #DUMMY"), HasSubstr("Incorrect number of argum"));
  EXPECT_THAT(ErrorOf("times(1)"), HasSubstr("Only functions returning cursors"));
  Sql("DROP ASSEMBLY Math");
  EXPECT_EQ(values(), "-1; -2; -");
  EXPECT_EQ(resolvers, 0);
}

TEST_F(HostFunctionTest, AStatementThatRunsKeepsTheFunctionsOfADroppedAssembly) {
  Sql("CREATE SCRIPT ASSEMBLY math FROM '10'");
  const auto other = Connect();
  between = [&] { RunSql(*other, "DROP ASSEMBLY math"); };
  EXPECT_EQ(Sql("SELECT times(1) + pause() + times(2) FROM #DUMMY"), "31");
  EXPECT_THAT(ErrorOf("SELECT times(1) FROM #DUMMY"), HasSubstr("times"));
  EXPECT_EQ(resolvers, 0);
}

TEST_F(HostFunctionTest, AFunctionThatDropsItselfEndsAfterItsCall) {
  const auto other = Connect();
  const auto farewell = [text = std::u16string(u"farewell")](const HostCall&) {
    between();
    return Variant(text);
  };
  EXPECT_TRUE(RegisterInternalFunction(
      {.name = "Farewell", .type = nxtWideString, .size = 9, .body = farewell}));
  Query prepared(*other, "SELECT farewell FROM #DUMMY");
  prepared.Execute();
  between = [] { DropInternalFunction("farewell"); };
  EXPECT_EQ(Sql("SELECT farewell FROM #DUMMY"), "farewell");
  EXPECT_THROW(prepared.Execute(), EnxBaseException);
  EXPECT_THROW(DropInternalFunction("farewell"), EnxBaseException);
}

TEST_F(HostFunctionTest, AFunctionMayRunSqlOfItsCallerAndWhatItThrowsUndoesTheStatement) {
  Sql("CREATE TABLE t (pause INT); INSERT INTO t VALUES (7), (8)");
  between = [&] { Sql("INSERT INTO t VALUES (9)"); };
  EXPECT_EQ(Sql("SELECT pause, \"pause\" FROM t"), "0,7; 0,8");
  EXPECT_EQ(Sql("SELECT \"pause\" FROM t"), "7; 8; 9; 9");
  between = [] { throw 42; };
  EXPECT_THAT(ErrorOf("INSERT INTO t VALUES (1), (pause)"), HasSubstr("int"));
  between = [] { throw EnxBaseException("No luck today"); };
  EXPECT_THAT(ErrorOf("UPDATE t SET \"pause\" = pause"), HasSubstr("No luck today"));
  between = [&] { Sql("SELECT pause FROM #DUMMY"); };
  EXPECT_THAT(ErrorOf("INSERT INTO t VALUES (pause)"), HasSubstr("nested too deeply"));
  EXPECT_EQ(Sql("SELECT \"pause\" FROM t"), "7; 8; 9; 9");
}

TEST_F(HostFunctionTest, AFunctionGetsTheDatabaseOfWhoeverCallsIt) {
  const auto sum = [](const HostCall& call) {
    return Variant(ToUtf16(RunSql(call.Database(), "SELECT SUM(n) FROM t")));
  };
  ASSERT_TRUE(
      RegisterInternalFunction({.name = "Total", .type = nxtWideString, .size = 9, .body = sum}));
  Sql("CREATE TABLE t (n INT, CHECK (total <> '8')); CREATE ALIAS annex FROM MEMORY;"
      "CREATE TABLE annex.t (n INT); INSERT INTO annex.t VALUES (7);"
      "CREATE VIEW annex.v AS SELECT total FROM #DUMMY");
  const auto other = Connect();
  RunSql(*other, "START TRANSACTION; INSERT INTO t VALUES (8)");
  EXPECT_EQ(RunSql(*other, "SELECT total FROM #DUMMY"), "8");
  EXPECT_THAT(ErrorOfSql(*other, "INSERT INTO t VALUES (9)"), HasSubstr("CHECK"));
  EXPECT_EQ(Sql("SELECT total, v.* FROM annex.v v"), "-,7");
  DropInternalFunction("Total");
}

TEST_F(HostFunctionTest, WhatAFunctionChangesInTheCallersSessionBelongsToTheQuery) {
  Sql("CREATE TABLE t (n INT); INSERT INTO t VALUES (1), (2); CREATE TABLE seen (n INT);"
      "CREATE FUNCTION note(n INT) RETURNS INT MODIFIES SQL DATA"
      " BEGIN INSERT INTO seen VALUES (-n); RETURN n; END");
  between = [this] { Sql("INSERT INTO seen SELECT COUNT(*) FROM seen"); };
  EXPECT_THAT(ErrorOf("SELECT n FROM t WHERE PAUSE() >= 0 AND 1 / (2 - n) > 0"),
              HasSubstr("Division by 0"));
  EXPECT_EQ(Sql("SELECT n FROM seen"), "");
  EXPECT_EQ(Sql("SELECT n FROM t WHERE note(n) > 0 AND PAUSE() >= 0"), "1; 2");
  EXPECT_EQ(Sql("SELECT n FROM seen ORDER BY n"), "-2; -1; 1; 3");
}

// Also inside a transaction, which stays open.
TEST_F(HostFunctionTest, NothingStaysOfAQueryWhoseErrorTheFunctionCatches) {
  Sql("CREATE TABLE t (n INT); INSERT INTO t VALUES (1), (2); CREATE TABLE seen (n INT);"
      "CREATE FUNCTION note(n INT) RETURNS INT MODIFIES SQL DATA"
      " BEGIN INSERT INTO seen VALUES (n); RETURN n; END;"
      "CREATE FUNCTION by_note(n INT) RETURNS INT READS SQL DATA RETURN note(n)");
  between = [this] {
    EXPECT_THAT(ErrorOf("SELECT n FROM t WHERE by_note(n) > 0 AND 1 / (2 - n) > 0"),
                HasSubstr("Division by 0"));
  };
  for (const std::string_view text :
       {"SELECT n FROM t WHERE PAUSE() >= 0", "UPDATE t SET n = n + PAUSE()"}) {
    Sql(text);
    EXPECT_EQ(Sql("SELECT n FROM seen"), "");
    Sql("START TRANSACTION; INSERT INTO seen VALUES (7)");
    Sql(text);
    Sql("COMMIT");
    EXPECT_EQ(Sql("SELECT n FROM seen"), "7");
    Sql("DELETE FROM seen");
  }
}

TEST_F(HostFunctionTest, AChangeIsCommittedAsAWholeWhateverItsFunctionCatchesOrLeavesOpen) {
  struct Case {
    std::string_view by_function;
    std::string_view error;      // of that, caught by the function
    std::string_view of_change;  // the error of the UPDATE
  };
  constexpr Case kCases[] = {
      {"INSERT INTO seen VALUES (1)", "Key violation", ""},
      {"UPDATE seen SET n = 1", "Key violation", ""},
      {"INSERT INTO seen SELECT n FROM seen", "Key violation", ""},
      {"START TRANSACTION; INSERT INTO seen VALUES (8); SELECT 1 / 0 FROM #DUMMY", "Division", ""},
      {"START TRANSACTION; INSERT INTO seen VALUES (8)", "", "must be explicitly committed"},
  };
  Sql("CREATE TABLE t (n INT); CREATE TABLE seen (n INT PRIMARY KEY)");
  const auto other = Connect();
  for (const Case& one : kCases) {
    SCOPED_TRACE(one.by_function);
    Sql("DELETE FROM t; DELETE FROM seen; INSERT INTO t VALUES (1); INSERT INTO seen VALUES (1), "
        "(2)");
    between = [&] {
      EXPECT_THAT(ErrorOf(one.by_function), HasSubstr(one.error));
      if (!one.error.empty()) Sql("INSERT INTO seen VALUES (7)");
    };
    EXPECT_THAT(ErrorOf("UPDATE t SET n = 5 + PAUSE()"), HasSubstr(one.of_change));
    const bool changed = one.of_change.empty();
    EXPECT_EQ(RunSql(*other, "SELECT n FROM t"), changed ? "5" : "1");
    EXPECT_EQ(RunSql(*other, "SELECT n FROM seen ORDER BY n"), changed ? "1; 2; 7" : "1; 2");
  }
}

TEST_F(HostFunctionTest, AFunctionThatCatchesARefusalStaysInItsCallersTransaction) {
  Sql("CREATE TABLE t (n INT PRIMARY KEY); INSERT INTO t VALUES (1), (2)");
  between = [this] {
    EXPECT_THAT(ErrorOf("INSERT INTO t VALUES (3); UPDATE t SET n = 1"),
                HasSubstr("Key violation"));
    EXPECT_THAT(ErrorOf("INSERT INTO t VALUES (4)"), HasSubstr("need to rollback"));
  };
  EXPECT_THAT(ErrorOf("DECLARE n INT; START TRANSACTION; SET n = pause; COMMIT"),
              HasSubstr("The transaction is undone"));
  EXPECT_EQ(Sql("SELECT n FROM t"), "1; 2");
}

TEST_F(HostFunctionTest, AChangeMeetsNoRowsThatItsFunctionAdds) {
  constexpr int kEndless = 50;
  int calls = 0;
  const auto add = [&](const HostCall& call) {
    if (++calls > kEndless) throw EnxBaseException("Endless");
    Sql("INSERT INTO log VALUES (7)");
    return call[0].value;
  };
  ASSERT_TRUE(RegisterInternalFunction(
      {.name = "Add", .parameters = {nxtInt64}, .body = add, .deterministic = false}));
  Sql("CREATE TABLE log (n INT); INSERT INTO log VALUES (1), (2), (3)");
  EXPECT_EQ(ErrorOf("DELETE FROM log WHERE ADD(n) = 2"), "");
  EXPECT_EQ(Sql("SELECT n FROM log ORDER BY n"), "1; 3; 7; 7; 7");
  DropInternalFunction("Add");
}

TEST_F(HostFunctionTest, AssembliesComeAndGoWhileSessionsCallThem) {
  constexpr int kEnough = 10;
  std::atomic<int> answers = 0;
  const auto call = [&] {
    const auto own = Connect();
    while (answers < kEnough) {
      const std::string error = ErrorOfSql(*own, "SELECT times(1) FROM #DUMMY");
      if (error.empty()) ++answers;
      EXPECT_TRUE(error.empty() || error.find("times") != error.npos) << error;
    }
  };
  {
    const std::jthread one(call);
    const std::jthread two(call);
    while (answers < kEnough) {
      Sql("CREATE SCRIPT ASSEMBLY math FROM '10'");
      for (const int before = answers; answers == before;) std::this_thread::yield();
      Sql("DROP ASSEMBLY math");
    }
  }
  EXPECT_EQ(resolvers, 0);
}

TEST_F(HostFunctionTest, SystemTablesListModulesAndWhichFunctionsAreSwitchedOn) {
  Sql("CREATE SCRIPT ASSEMBLY Math FROM '10'");
  EXPECT_EQ(Sql("SELECT * FROM #ASSEMBLIES"),
            "0,InternalStorage,Internal,VuzovIZ Core,FALSE; 1,Math,SCRIPT Assembly,10,TRUE; "
            "2,StoredProcs,Internal,Stored Procedure Storage,FALSE");
  const auto math = FindFunctionResolver("MATH");
  EXPECT_THAT(math->SaveEnabledState(), ElementsAre("Abs=1", "Times=1"));
  math->LoadEnabledState(std::vector<std::string>{"abs=1", "times=0", "other=1"});
  EXPECT_EQ(Sql("SELECT ASSEMBLY_FUNCTION_NAME, ASSEMBLY_FUNCTION_ENABLED FROM #ASSEMBLYFUNCTIONS "
                "WHERE ASSEMBLY_NAME = 'Math'"),
            "Abs,TRUE; Times,FALSE");
  EXPECT_NE(ErrorOf("SELECT times(1) FROM #DUMMY"), "");
  math->EnableAllFunctions();
  EXPECT_EQ(Sql("SELECT times(1) FROM #DUMMY"), "10");
}

}  // namespace
}  // namespace nx
