/*
 * Checks the page functions on tiny pages that are written and read as strings. Page turns a
 * drawing into bytes through the layout, a test runs one or more functions on them, and Leaf or
 * Node draws the result for comparison. Because a leaf's drawing includes its free slots, the
 * tests pin down where a window lies and not just what it holds. The layouts at namespace scope
 * outlive the pages and cases that refer to them.
 */
#include "engine/storage/index/index_page.h"

#include <gtest/gtest.h>

#include <cctype>
#include <string>
#include <vector>

namespace nx {
namespace {

using namespace index_page;

// Keys of one letter. A leaf is drawn slot by slot ("..abc..."), an internal page as its children
// with the keys between them ("1a2b3").
class Page {
 public:
  // The bytes start as zeros, which gives an empty window at slot 0: the state in which a split
  // receives its right page. 200 bytes exceed the largest layout drawn here, 40 + 8 * 9 = 112.
  explicit Page(const IndexPageLayout& layout) : layout_(layout), bytes_(200) {}

  Page(const IndexPageLayout& layout, const std::string& drawn) : Page(layout) {
    // A leading digit means an internal page, anything else a leaf. A drawn leaf needs at least
    // one letter, from which its window is found.
    if (std::isdigit(drawn[0]) == 0) {
      const size_t first = drawn.find_first_not_of('.');
      const size_t end = drawn.find_last_not_of('.') + 1;
      for (size_t i = first; i < end; ++i) {
        Store<char>(layout_.Entry(data(), i), drawn[i]);
        // The record number is the letter's own code, so that Leaf can tell whether key and number
        // have moved together.
        Store<RefNr>(layout_.Entry(data(), i) + layout_.ref_offset, drawn[i]);
      }
      SetWindow(data(), first, end - first);
    } else {
      // Digits stand at even places and keys at odd ones, and each pair shares an index. The last
      // child has no key behind it, so "1a2b3" counts 5 / 2 = 2 keys.
      for (size_t i = 0; i < drawn.size(); i += 2) {
        Store<TnxBlockNumber>(layout_.Child(data(), i / 2), drawn[i] - '0');
        if (i + 1 < drawn.size()) Store<char>(layout_.Separator(data(), i / 2), drawn[i + 1]);
      }
      SetWindow(data(), 0, drawn.size() / 2);
    }
  }

  std::byte* data() { return bytes_.data(); }

  // Draws every slot of the leaf, with dots outside the window, and checks each entry's record
  // number on the way.
  std::string Leaf() {
    std::string drawn(layout_.max_leaf_keys, '.');
    for (uint32_t i = FirstItem(data()); i < EndItem(data()); ++i) {
      drawn[i] = Load<char>(layout_.Entry(data(), i));
      EXPECT_EQ(layout_.Ref(layout_.Entry(data(), i)), drawn[i]);
    }
    return drawn;
  }

  std::string Node() {
    std::string drawn;
    // Runs up to and including the key count, as there is one child more than keys. Child numbers
    // must stay below 10 to be drawn as one digit.
    for (uint32_t i = 0; i <= KeyCount(data()); ++i) {
      if (i > 0) drawn += Load<char>(layout_.Separator(data(), i - 1));
      drawn += static_cast<char>('0' + layout_.ChildNumber(data(), i));
    }
    return drawn;
  }

 private:
  const IndexPageLayout& layout_;
  std::vector<std::byte> bytes_;
};

// The usable sizes are exact: 40 bytes of header and 9 per entry (1 of key, 8 of record number).
// For internal pages, 44 includes the first child, and each further pair takes 1 + 4 bytes.
const IndexPageLayout kEightPerLeaf(1, false, false, 40 + 8 * 9);
const IndexPageLayout kSevenPerLeaf(1, false, false, 40 + 7 * 9);
const IndexPageLayout kFivePerNode(1, false, false, 44 + 5 * 5);
const IndexPageLayout kFourPerNode(1, false, false, 44 + 4 * 5);

TEST(IndexPageTest, SizesFollowFromTheKey) {
  // An entry has 10 + 8 = 18 bytes, and (4092 - 40) / 18 gives 225. A key with its child has 14,
  // and (4092 - 44) / 14 gives 289.
  const IndexPageLayout unique(10, false, false, 4092);
  EXPECT_EQ(unique.max_leaf_keys, 225);
  EXPECT_EQ(unique.max_node_keys, 289);
  // 33 bytes are stored as 36. As keys may repeat, the separator carries the record number too: 36
  // + 8 = 44.
  const IndexPageLayout repeating(33, false, true, 4092);
  EXPECT_EQ(repeating.ref_offset, 36);
  EXPECT_EQ(repeating.separator_size, 44);
  // The key is the record number, so it is stored once, and even with duplicates allowed the
  // separator doesn't grow.
  const IndexPageLayout refs(8, true, true, 4092);
  EXPECT_EQ(refs.entry_size, 8);
  EXPECT_EQ(refs.separator_size, 8);
  for (const uint32_t key_size : {1, 50, 1000}) {
    const auto needed =
        static_cast<uint32_t>(IndexPageLayout::SmallestBlock(key_size, false, true));
    const IndexPageLayout least(key_size, false, true, needed);
    EXPECT_TRUE(least.max_leaf_keys >= 3 && least.max_node_keys >= 4);
    // One byte less must miss a limit, which shows that SmallestBlock isn't merely sufficient.
    // With repeating keys it is the internal page that falls short: for a 1-byte key, 95 bytes
    // hold (95 - 44) / 13 = 3 keys.
    const IndexPageLayout less(key_size, false, true, needed - 1);
    EXPECT_FALSE(less.max_leaf_keys >= 3 && less.max_node_keys >= 4);
  }
}

TEST(IndexPageTest, LeavesGrowAndShrinkAtTheNearerEnd) {
  struct Case {
    std::string before;
    uint32_t slot;
    std::string after;
  };
  // Slots 3 and 4 move the front half, 5 and 6 the rear one; slot 4 is the middle and counts as
  // front. In the next two cases the half to be moved touches the end of the page, so the window
  // is centred. The last two fill the leaf, where the only possible start is slot 0.
  for (const Case& c : std::vector<Case>{{"..abcd..", 3, ".aXbcd.."},
                                         {"..abcd..", 4, ".abXcd.."},
                                         {"..abcd..", 5, "..abcXd."},
                                         {"..abcd..", 6, "..abcdX."},
                                         {"abcd....", 1, ".aXbcd.."},
                                         {"....abcd", 7, ".abcXd.."},
                                         {".abcdefg", 7, "abcdefXg"},
                                         {"abcdefg.", 0, "Xabcdefg"}}) {
    Page leaf(kEightPerLeaf, c.before);
    const uint32_t slot = OpenLeafSlot(kEightPerLeaf, leaf.data(), c.slot);
    Store<char>(kEightPerLeaf.Entry(leaf.data(), slot), 'X');
    // A one-byte key puts the record number at offset 1. It has to be written as well, since Leaf
    // checks it for X too.
    Store<RefNr>(kEightPerLeaf.Entry(leaf.data(), slot) + 1, 'X');
    EXPECT_EQ(leaf.Leaf(), c.after) << c.before << " at " << c.slot;
  }
  // Removing b moves a up, as it is the shorter side. For c, exactly in the middle, the rear moves
  // down.
  for (const Case& c :
       std::vector<Case>{{"..abcd..", 3, "...acd.."}, {"..abcd..", 4, "..abd..."}}) {
    Page leaf(kEightPerLeaf, c.before);
    RemoveFromLeaf(kEightPerLeaf, leaf.data(), c.slot);
    EXPECT_EQ(leaf.Leaf(), c.after);
  }
}

TEST(IndexPageTest, FullLeavesSplitInHalf) {
  struct Case {
    const IndexPageLayout& layout;
    uint32_t slot;
    std::string left, right;
    bool in_right;
    uint32_t new_slot;
  };
  // Slot 4 of 8 lies on the border of equal halves and goes right. Slot 8 is behind the last entry
  // and becomes 2 + 8 - 4 = 6. With 7 slots, the page that is to take the new entry gets 3 of the
  // entries and the other 4.
  for (const Case& c : std::vector<Case>{{kEightPerLeaf, 3, "abcd....", "..efgh..", false, 3},
                                         {kEightPerLeaf, 4, "abcd....", "..efgh..", true, 2},
                                         {kEightPerLeaf, 8, "abcd....", "..efgh..", true, 6},
                                         {kSevenPerLeaf, 3, "abc....", ".defg..", false, 3},
                                         {kSevenPerLeaf, 4, "abcd...", "..efg..", true, 2}}) {
    // Cut to the layout's maximum, so that the leaf is full and its window starts at slot 0, as
    // SplitLeaf requires.
    Page left(c.layout, std::string("abcdefgh").substr(0, c.layout.max_leaf_keys));
    Page right(c.layout);
    const LeafPlace place = SplitLeaf(c.layout, left.data(), right.data(), c.slot);
    EXPECT_EQ(left.Leaf() + right.Leaf(), c.left + c.right) << c.slot;
    EXPECT_EQ(place.in_right, c.in_right) << c.slot;
    EXPECT_EQ(place.slot, c.new_slot) << c.slot;
  }
}

TEST(IndexPageTest, NeighbouringLeavesShareTheirEntries) {
  struct Case {
    std::string left, right;
    uint32_t count;
    std::string new_left, new_right;
  };
  // Both cases end alike. In the second, the left window touches the end of the page and has to
  // move to slot 2 before it can take c and d.
  for (const Case& c : std::vector<Case>{{"..ab....", "cdefgh..", 2, "..abcd..", "..efgh.."},
                                         {"......ab", "cdefgh..", 2, "..abcd..", "..efgh.."}}) {
    Page left(kEightPerLeaf, c.left);
    Page right(kEightPerLeaf, c.right);
    MoveToLeftLeaf(kEightPerLeaf, left.data(), right.data(), c.count);
    EXPECT_EQ(left.Leaf() + right.Leaf(), c.new_left + c.new_right);
  }
  // In the second case just one slot is free before g, so the right window first moves up by one.
  for (const Case& c : std::vector<Case>{{".abcdef.", "...gh...", 2, ".abcd...", ".efgh..."},
                                         {".abcdef.", ".gh.....", 2, ".abcd...", "efgh...."}}) {
    Page left(kEightPerLeaf, c.left);
    Page right(kEightPerLeaf, c.right);
    MoveToRightLeaf(kEightPerLeaf, left.data(), right.data(), c.count);
    EXPECT_EQ(left.Leaf() + right.Leaf(), c.new_left + c.new_right);
  }
  Page left(kEightPerLeaf, ".....abc");
  // The temporary page lives until the end of the statement, long enough for the call. The left
  // window ends at slot 8, so it moves to (8 - 3 - 4) / 2 = 0 before the append.
  MergeLeaves(kEightPerLeaf, left.data(), Page(kEightPerLeaf, ".defg...").data());
  EXPECT_EQ(left.Leaf(), "abcdefg.");
}

TEST(IndexPageTest, InternalPagesSplitAroundTheMiddleKey) {
  struct Case {
    const IndexPageLayout& layout;
    uint32_t index;
    std::string left, separator, right;
  };
  // X with child 9 is the new pair. At index 2, the middle, X itself rises and 9 leads the right
  // page. Below it b rises, above it c. Five keys always end as 2 and 3, four as 2 and 2.
  for (const Case& c : std::vector<Case>{{kFivePerNode, 0, "1X9a2", "b", "3c4d5e6"},
                                         {kFivePerNode, 1, "1a2X9", "b", "3c4d5e6"},
                                         {kFivePerNode, 2, "1a2b3", "X", "9c4d5e6"},
                                         {kFivePerNode, 3, "1a2b3", "c", "4X9d5e6"},
                                         {kFivePerNode, 5, "1a2b3", "c", "4d5e6X9"},
                                         {kFourPerNode, 2, "1a2b3", "X", "9c4d5"},
                                         {kFourPerNode, 4, "1a2b3", "c", "4d5X9"}}) {
    // A page with n keys is drawn with 2n + 1 characters, so this fills it exactly.
    Page left(c.layout, std::string("1a2b3c4d5e6").substr(0, 2 * c.layout.max_node_keys + 1));
    Page right(c.layout);
    // One byte is enough because separators in these layouts are as long as the key. It carries X
    // in and the rising key out.
    std::byte separator{'X'};
    SplitNode(c.layout, left.data(), right.data(), c.index, &separator, 9);
    EXPECT_EQ(left.Node(), c.left) << c.index;
    EXPECT_EQ(static_cast<char>(separator), c.separator[0]) << c.index;
    EXPECT_EQ(right.Node(), c.right) << c.index;
  }
}

TEST(IndexPageTest, InternalPagesChangeThroughTheirParentsKey) {
  Page node(kFivePerNode, "1a2b3c4");
  RemoveFromNode(kFivePerNode, node.data(), 1);
  EXPECT_EQ(node.Node(), "1a2c4");

  Page left(kFivePerNode, "1a2");
  Page right(kFivePerNode, "3c4d5e6");
  std::byte separator{'b'};
  RotateToLeftNode(kFivePerNode, left.data(), right.data(), &separator);
  // Joined with the separator, the drawing must read as before, which shows that no key or child
  // was lost or swapped.
  EXPECT_EQ(left.Node() + static_cast<char>(separator) + right.Node(), "1a2b3c4d5e6");
  EXPECT_EQ(left.Node(), "1a2b3");
  // Undoes the rotation before, so the separator is b again, the key that MergeNodes later puts
  // between 2 and 3.
  RotateToRightNode(kFivePerNode, left.data(), right.data(), &separator);
  EXPECT_EQ(left.Node(), "1a2");
  EXPECT_EQ(right.Node(), "3c4d5e6");
  // Drops e and child 6, the last pair, where no bytes are left to move. The merged page then has
  // 1 + 1 + 2 = 4 keys.
  RemoveFromNode(kFivePerNode, right.data(), 2);
  MergeNodes(kFivePerNode, left.data(), right.data(), &separator);
  EXPECT_EQ(left.Node(), "1a2b3c4d5");
}

}  // namespace
}  // namespace nx
