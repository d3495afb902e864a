#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>
#include <string>
#include <vector>

#include "engine/sql/host/sql_testing.h"
#include "engine/sql/register_classes.h"
#include "engine/sql/routine/script.h"
#include "engine/sql/tree/parse.h"
#include "engine/sql/tree/statement_log.h"

namespace nx {
namespace {

using testing::HasSubstr;
using testing::ThrowsMessage;

class TreeTest : public testing::Test {
 protected:
  TreeTest() { RegisterSqlClasses(); }

  static std::unique_ptr<TnxSqlBlock> Parse(std::string_view text) {
    return ParseSqlText(text, SyntaxErrorForm::kShort);
  }

  // The trees of all that the grammar accepts in its own test, which has every production.
  // Those with parameters or unknown collations can't be stored.
  static std::vector<std::unique_ptr<TnxSqlBlock>> EveryProduction() {
    std::vector<std::unique_ptr<TnxSqlBlock>> trees;
    std::ifstream file("text/grammar_cases.txt");
    for (std::string line; std::getline(file, line);) {
      if (line.find("SYSTEMPASSWORD") != line.npos) continue;  // no routine may hold it
      try {
        auto tree = Parse(line);
        Stored(*tree);
        trees.push_back(std::move(tree));
      } catch (const EnxBaseException&) {
      }
    }
    EXPECT_GT(trees.size(), 100u);
    return trees;
  }
};

TEST_F(TreeTest, CopiesKeepEverythingAndHaveTheirOwnChildren) {
  for (const auto& tree : EveryProduction()) {
    const auto copy = Clone(*tree);
    EXPECT_EQ(Stored(*copy), Stored(*tree)) << tree->GetSqlText();
    for (size_t i = 0; i < tree->statements.Count(); ++i) {
      const TnxSqlNode& original = tree->statements[i];
      // A USE doesn't even equal itself.
      EXPECT_EQ(copy->statements[i].Equals(original), original.Equals(original));
      EXPECT_EQ(copy->statements[i].GetSqlText(), original.GetSqlText());
    }
    copy->ForEachNode(
        [&](TnxSqlNode& node) {
          EXPECT_TRUE(&node == copy.get() || copy->IsAncestorOf(node)) << node.ClassName();
        },
        true);
  }
}

TEST_F(TreeTest, WhatIsLoadedIsStoredAsItWas) {
  for (const auto& tree : EveryProduction()) {
    const std::string code = Stored(*tree);
    EXPECT_EQ(Stored(*Loaded(code)), code) << tree->GetSqlText();
  }
}

TEST_F(TreeTest, PrintedConditionsAreParsedToEqualOnes) {
  for (const std::string_view text :
       {"a = 1 OR 1.5 < b AND NOT (c <> d OR e >= f)", "a % 'x' OR a %% 'y'",
        "a NOT BETWEEN 1 AND 2 AND b BETWEEN c AND d", "a IN (1, 2) OR a NOT IN ('x')",
        "a IS NULL OR b IS NOT NULL OR c IS NOT TRUE OR d IS UNKNOWN OR e IS FALSE",
        "a LIKE 'x!%' ESCAPE '!' IGNORE CASE AND b NOT LIKE c", "CONTAINS(a, 'x')",
        R"(a = ANY (SELECT b FROM "t u") OR a > ALL (SELECT b FROM d.t AS v WHERE v.c = 1))",
        "EXISTS (SELECT * FROM t) AND NOT UNIQUE (SELECT a FROM t) OR a IN (SELECT b FROM t)",
        "a MATCH UNIQUE FULL (SELECT a FROM t)"}) {
    const auto tree = ParseSqlCondition(text);
    EXPECT_TRUE(ParseSqlCondition(tree->GetSqlText())->Equals(*tree)) << tree->GetSqlText();
  }
}

TEST_F(TreeTest, OlderFramesAreRead) {
  const std::string name = "\x0CTnxSqlINSERT";
  const std::string members = StoredInt(1) + "t\1";
  const std::string now = StoredNode("TnxSqlINSERT", 2) + StoredInt(0) + members;
  EXPECT_EQ(Stored(Parse("INSERT INTO t DEFAULT VALUES")->statements[0]), now);
  for (const std::string& code : {StoredNode("tnxsqlinsert") + members, name + members,
                                  "\xFF" + StoredInt(1) + '\0' + name + members})
    EXPECT_EQ(Stored(*Loaded(code)), now);
}

TEST_F(TreeTest, DamagedCodeIsRefused) {
  EXPECT_THAT([] { Loaded(StoredNode("TnxNothing")); },
              ThrowsMessage<EnxInternalSQLException>(
                  HasSubstr("Type TnxNothing is not registered with the PSM streaming system")));
  std::string endless;
  for (int i = 0; i < 100'000; ++i) endless += StoredNode("TnxSqlNodeList") + StoredInt(1);
  for (const std::string& code : {endless, StoredNode("TnxSqlNodeList") + "\xFF\xFF\xFF\x7F",
                                  StoredNode("TnxSqlInsertItem") + "\xFF\xFF\xFF\x7F",
                                  StoredNode("TnxSqlTHROW") + StoredNode("TnxSqlBreakStatement")})
    EXPECT_THROW(Loaded(code), EnxInternalSQLException);
}

// A loop in a routine may log for ever.
TEST(StatementLogTest, EndsWhenItIsFull) {
  StatementLog log;
  log.SetLogging(true);
  for (int i = 0; i < 1'000'000; ++i) log.Log("Rows read: {}", i);
  EXPECT_LT(log.Lines().size(), 500'000u);
  EXPECT_THAT(log.Lines().back(), HasSubstr("The log is full"));
  log.Clear();
  log.Log("The next run");
  EXPECT_EQ(log.Lines().size(), 1u);
}

}  // namespace
}  // namespace nx
