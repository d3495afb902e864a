#include "engine/sql/condition/condition.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <string>
#include <utility>

#include "engine/base/scope_exit.h"
#include "engine/base/thread/thread_context.h"
#include "engine/sql/condition/like_pattern.h"
#include "engine/sql/host/sql_testing.h"
#include "engine/sql/register_classes.h"
#include "engine/sql/tree/parse.h"

namespace nx {
namespace {

using namespace std::string_literals;

std::string Number(char number) {
  return StoredNode("TnxSqlSimpleExpression") + StoredInt(1) + StoredNode("TnxSqlTerm") +
         StoredInt(0) + StoredInt(1) + StoredNode("TnxSqlFacLit") + StoredInt(0) + '\0' +
         StoredNode("TnxSqlIntegerLiteral") + StoredInt(number) + StoredInt(0);
}

std::string Factor(const std::string& predicate, char negated = 0) {
  return StoredNode("TnxSqlCondFactor") + StoredInt(negated) + predicate;
}
std::string Term(char factors) { return StoredNode("TnxSqlCondTerm") + StoredInt(factors); }
std::string Condition(char terms) { return StoredNode("TnxSqlCondExp") + StoredInt(terms); }
std::string Only(const std::string& predicate) {
  return Condition(1) + Term(1) + Factor(predicate);
}

std::string Bare(char number) {
  return StoredNode("TnxSqlCPSimple") + Number(number) + StoredInt(0) + StoredInt(0) + StoredInt(0);
}

std::string Comparison(char operation) {
  return StoredNode("TnxSqlCPSimple") + Number(1) + StoredInt(operation) + StoredInt(1) +
         Number(2) + StoredInt(0);
}

class StoredConditionsTest : public testing::Test {
 protected:
  StoredConditionsTest() { RegisterSqlClasses(); }
};

TEST_F(StoredConditionsTest, AreTheseBytes) {
  const std::string word = StoredNode("TnxSqlFullTextSearchFactor");
  const std::string words = StoredNode("TnxSqlFullTextSearchTerm");
  for (const auto& [text, code] : {
           std::pair{"1 AND NOT 2 OR 3", Condition(2) + Term(2) + Factor(Bare(1)) +
                                             Factor(Bare(2), 1) + Term(1) + Factor(Bare(3))},
           {"1 = 2", Only(Comparison(1))},
           {"1 <= 2", Only(Comparison(2))},
           {"1 < 2", Only(Comparison(3))},
           {"1 > 2", Only(Comparison(4))},
           {"1 >= 2", Only(Comparison(5))},
           {"1 <> 2", Only(Comparison(6))},
           {"1 %% 2", Only(Comparison(8))},
           {"1 NOT BETWEEN 2 AND 3",
            Only(StoredNode("TnxSqlCPBetween") + '\1' + Number(1) + Number(2) + Number(3))},
           {"1 NOT IN (2, 3)", Only(StoredNode("TnxSqlCPIn") + StoredNode("TnxSqlInSimple") + '\1' +
                                    StoredNode("TnxSqlSimpleExpressionList") + StoredInt(2) +
                                    Number(2) + Number(3) + Number(1))},
           {"1 IS NOT FALSE", Only(StoredNode("TnxSqlCPIs") + StoredInt(2) + Number(1) + '\1')},
           {"1 NOT LIKE 2", Only(StoredNode("TnxSqlCPLike") + "\0\0\1"s + Number(2) + Number(1))},
           {"1 LIKE 2 ESCAPE 3 IGNORE CASE",
            Only(StoredNode("TnxSqlCPLike") + '\1' + Number(3) + "\1\0"s + Number(2) + Number(1))},
           {"CONTAINS(ix, 1 AND NOT 2 OR STARTS WITH 3)",
            Only(StoredNode("TnxSqlCPContains") + StoredInt(2) + "ix" + StoredInt(2) + words +
                 StoredInt(2) + word + Number(1) + '\0' + word + Number(2) + '\1' + words +
                 StoredInt(1) + StoredNode("TnxSqlFullTextSearchFactor", 2) + Number(3) + "\0\1"s)},
       }) {
    const auto tree = ParseSqlCondition(text);
    EXPECT_EQ(Stored(*tree), code) << text;
    EXPECT_TRUE(Loaded(code)->Equals(*tree)) << text;
    EXPECT_TRUE(ParseSqlCondition(tree->GetSqlText())->Equals(*tree)) << tree->GetSqlText();
    EXPECT_THROW(Loaded(code.substr(0, code.size() - 1)), EnxInternalSQLException) << text;
  }
}

TEST_F(StoredConditionsTest, WhatNoParserMakesIsNotLoaded) {
  for (const std::string& code :
       {Condition(0), Term(0), Condition(1) + Factor(Bare(1)), Factor(Number(1)), Comparison(0),
        Comparison(11), StoredNode("TnxSqlCPIs") + StoredInt(4) + Number(1) + '\0',
        StoredNode("TnxSqlCPSimple") + Number(1) + StoredInt(1) + StoredInt(0) + StoredInt(0),
        StoredNode("TnxSqlInSimple") + '\0' + StoredNode("TnxSqlSimpleExpressionList") +
            StoredInt(0)})
    EXPECT_ANY_THROW(Loaded(code));
}

TEST_F(StoredConditionsTest, AQuotedNameDoesNotBecomeAFunction) {
  const auto tree = ParseSqlCondition(R"("user" = user OR "later" = t."pi")");
  std::string quoted;
  Loaded(Stored(*tree))->ForEach<TnxSqlFieldRef>([&](TnxSqlFieldRef& name) {
    quoted += name.name.Quoted() ? 'y' : 'n';
  });
  EXPECT_EQ(quoted, "ynyn");
}

TEST(SimplificationTest, GivesTheseConditions) {
  RegisterSqlClasses();
  TnxSqlContext context(nullptr, nullptr);
  for (const auto& [text, simple] : {
           std::pair{"NOT (NOT (NOT a = 1))", "a <> 1"},
           {"NOT (a NOT BETWEEN 1 AND 5) AND NOT b", "a >= 1 AND a <= 5 AND b = FALSE"},
           {"a AND (b OR c)", "b AND a OR c AND a"},
           {"a AND (b = 1 OR 2 = b OR b = 1)", "b IN (1, 2) AND a"},
           {"a AND (b = 1 OR b = 'x')", "b = 1 AND a OR b = 'x' AND a"},
           {"a AND (b OR c LIKE '%x')", "a AND (b OR c LIKE '%x')"},
           {"(a) AND (b) OR (c) AND d OR e", "e OR c AND d OR b AND a"},
           {"(a OR b) AND (c OR d)", "c AND a OR d AND a OR c AND b OR d AND b"},
           {"a AND (b LIKE c AND d) AND e", "a AND b LIKE c AND e AND d"},
           {"a AND (b / c > 1 OR d)", "a AND (b / c > 1 OR d)"},
           {"a AND (b OR c) OR 1 / d > 1", "b AND a OR c AND a OR 1 / d > 1"},
           {"a AND b OR f(c) OR a", "a AND b OR f(c) OR a"},
           {"a OR (b AND a) OR a", "a"},
           {"NOT (a = 1 OR a = 1) AND NOT (b OR c)", "a <> 1 AND (b OR c) = FALSE"},
           {"UPPER(a) LIKE 'X%'", "a LIKE 'X%' IGNORE CASE"},
           {"s.x = t.y AND 5 > t.y", "s.x = t.y AND 5 > t.y AND s.x < 5"},
           {"s.x <> t.y AND t.y = 5", "s.x <> t.y AND t.y = 5"},
           {"s.x = t.y AND t.y < RAND", "s.x = t.y AND t.y < RAND"},
           {"s.x = t.y AND t.y = CHAR_LENGTH(a)", "s.x = t.y AND t.y = CHAR_LENGTH(a)"},
       }) {
    const auto tree = ParseSqlCondition(text);
    while (tree->Simplify(context)) {
    }
    EXPECT_EQ(tree->GetSqlText(), ParseSqlCondition(simple)->GetSqlText());
  }
}

// The pattern so many times, each with its number in place of {0}.
std::string Repeated(std::string_view pattern, std::string_view between, int count) {
  std::string text;
  for (int i = 0; i < count; ++i)
    text += fmt::format("{}{}", i == 0 ? "" : between, fmt::format(fmt::runtime(pattern), i));
  return text;
}

size_t CountNodes(TnxSqlNode& tree) {
  size_t count = 0;
  tree.ForEachNode([&](TnxSqlNode&) { ++count; }, /*enter_queries=*/true);
  return count;
}

TEST(SimplificationTest, TakesFewSweepsAndLetsNothingGrowWithoutBounds) {
  RegisterSqlClasses();
  TnxSqlContext context(nullptr, nullptr);
  for (const std::string& text : {
           Repeated("(a = {0}) AND NOT b = {0} AND c BETWEEN {0} AND (1)", " AND ", 50),
           "a IN (" + Repeated("({0})", ", ", 500) + ")",
           Repeated("t.c{0} = t.c0", " AND ", 100),
           Repeated("(a = {0} OR b = {0})", " AND ", 12),
           Repeated("a <> {0}", " AND ", 200) + " AND (" + Repeated("b = {0}", " OR ", 200) + ")",
           Repeated("(a = {0} OR b = {0}) AND NOT (", "", 12) + "c" + std::string(12, ')'),
       }) {
    const auto tree = ParseSqlCondition(text);
    int sweeps = 0;
    while (tree->Simplify(context)) ASSERT_LT(++sweeps, 8) << text.substr(0, 60);
    EXPECT_LT(CountNodes(*tree), 60'000) << text.substr(0, 60);
  }
}

TEST(LongConditionsTest, LookAtTheDeadline) {
  RegisterSqlClasses();
  TnxSqlContext context(nullptr, nullptr);
  const auto chain = ParseSqlCondition(Repeated("a <> {0}", " AND ", 1000));
  const TnxSqlLikePattern pattern(ToUtf16(fmt::format("%_{:a>1000}%", 'b')), false, std::nullopt);
  const ScopeExit no_deadline([] { ForceThreadTimeout(0); });
  ForceThreadTimeout(1);
  EXPECT_THROW(chain->Simplify(context), EnxBaseException);
  EXPECT_THROW(static_cast<void>(pattern.Matches(std::u16string(5000, u'a'))), EnxBaseException);
}

}  // namespace
}  // namespace nx
