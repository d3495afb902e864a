#include "engine/sql/condition/condition.h"

#include <gtest/gtest.h>

#include <string>
#include <utility>

#include "engine/sql/register_classes.h"
#include "engine/sql/sql_testing.h"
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
  for (const char* text : {R"("user" = user)", R"("pi" = t."pi")"}) {
    const auto tree = ParseSqlCondition(text);
    EXPECT_EQ(Loaded(Stored(*tree))->GetSqlText(), tree->GetSqlText());
  }
}

TEST(SimplificationTest, GivesTheseConditions) {
  RegisterSqlClasses();
  TnxSqlContext context(nullptr, nullptr);
  for (const auto& [text, simple] : {
           std::pair{"NOT (NOT (NOT a = 1))", "a <> 1"},
           {"NOT (a NOT BETWEEN 1 AND 5) AND NOT b", "a >= 1 AND a <= 5 AND b = FALSE"},
           {"a AND (b OR c)", "b AND a OR c AND a"},
           {"a AND (b OR c LIKE '%x')", "a AND (b OR c LIKE '%x')"},
           {"a OR (b AND a) OR a", "a"},
           {"UPPER(a) LIKE 'X%'", "a LIKE 'X%' IGNORE CASE"},
           {"s.x = t.y AND 5 > t.y", "s.x = t.y AND 5 > t.y AND s.x < 5"},
           {"s.x <> t.y AND t.y = 5", "s.x <> t.y AND t.y = 5"},
           {"s.x = t.y AND t.y = 'a '", "s.x = t.y AND t.y = 'a '"},
           {"s.x = t.y AND t.y < RAND", "s.x = t.y AND t.y < RAND"},
           {"s.x = t.y AND t.y = CHAR_LENGTH(a)", "s.x = t.y AND t.y = CHAR_LENGTH(a)"},
       }) {
    const auto tree = ParseSqlCondition(text);
    while (tree->Simplify(context)) {
    }
    EXPECT_EQ(tree->GetSqlText(), ParseSqlCondition(simple)->GetSqlText());
  }
}

}  // namespace
}  // namespace nx
