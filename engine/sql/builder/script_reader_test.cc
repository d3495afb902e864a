#include "engine/sql/builder/script_reader.h"

#include <gtest/gtest.h>

namespace nx {
namespace {

TEST(GrammarWalkTest, SaysWhenSomebodyTakesAnotherWay) {
  using Kind = Construct::Kind;
  // COMMIT [ WORK ], as the only statement.
  const auto commit = [] {
    GrammarWalk walk;
    EXPECT_TRUE(walk.Choose(Kind::kRepetition, 0));     // switches of the script
    EXPECT_TRUE(walk.Choose(Kind::kOption, 1));         // a statement
    EXPECT_TRUE(walk.Choose(Kind::kRepetition, 0));     // its switches
    EXPECT_TRUE(walk.Choose(Kind::kAlternatives, 20));  // its kind
    return walk;
  };
  EXPECT_FALSE(commit().Pass(Token("ROLLBACK"), 1));
  EXPECT_FALSE(commit().Pass(Token("COMMIT"), 2));
  EXPECT_FALSE(commit().Choose(Kind::kOption, 1));
  GrammarWalk walk = commit();
  EXPECT_TRUE(walk.Pass(Token("COMMIT"), 1));
  EXPECT_TRUE(walk.Choose(Kind::kOption, 1));
  EXPECT_TRUE(walk.Pass(Token("WORK"), 1));
  EXPECT_TRUE(walk.Choose(Kind::kRepetition, 0));
}

}  // namespace
}  // namespace nx
