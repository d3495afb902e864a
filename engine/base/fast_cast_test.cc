/*
 * Compares FastCast with dynamic_cast for classes that match, don't match, or need the pointer
 * adjusted.
 */
#include "engine/base/fast_cast.h"

#include <gtest/gtest.h>

namespace nx {
namespace {

struct Node {
  virtual ~Node() = default;
};
struct Other {
  virtual ~Other() = default;
  int number = 7;
};
struct Leaf : Node {};
struct Mixed : Other, Node {};  // so that the address of its Node is another one
struct MoreMixed : Mixed {};

TEST(FastCastTest, AnswersLikeDynamicCastAlsoWhenItRemembers) {
  Leaf leaf;
  MoreMixed mixed;
  const Node* none = nullptr;
  // The first round fills the table of known classes, and the second is answered from it.
  for (int round = 0; round < 2; ++round) {
    for (Node* node : {static_cast<Node*>(&leaf), static_cast<Node*>(&mixed)}) {
      EXPECT_EQ(FastCast<Leaf>(node), dynamic_cast<Leaf*>(node));
      EXPECT_EQ(FastCast<Mixed>(node), dynamic_cast<Mixed*>(node));
      EXPECT_EQ(FastCast<const MoreMixed>(node), dynamic_cast<const MoreMixed*>(node));
      // Node is no base of Other, so this takes the plain dynamic_cast path.
      EXPECT_EQ(FastCast<Other>(node), dynamic_cast<Other*>(node));
    }
    EXPECT_EQ(FastCast<const Leaf>(none), nullptr);
  }
}

}  // namespace
}  // namespace nx
