#include <algorithm>
#include <vector>

#include "engine/base/bisect.h"
#include "engine/storage/file/transaction.h"
#include "engine/storage/index/index_walk.h"

namespace nx {

using namespace index_page;

namespace {

// A page with fewer keys takes some from a neighbour, or is merged with it.
constexpr uint32_t LeastKeys(uint32_t max_keys) { return (max_keys + 1) / 2; }

}  // namespace

std::byte* IndexTree::DirtyPage(TnxBaseTransaction& transaction, TnxBlockNumber number) {
  const MutableBytes page = home_.file.DirtyBlock(transaction, number, home_.owner);
  if (!HasSignature(page, kIndexSignature, number) || !layout_.Valid(page.data())) [[unlikely]]
    RaiseInvalidPage(number);
  ++pages_taken_;
  Store<uint64_t>(page, kChangeCounter, ChangeCounter(page.data()) + 1);
  return page.data();
}

IndexTree::Page IndexTree::AddPage(TnxBaseTransaction& transaction, IndexPageType type) {
  ++pages_taken_;
  const auto [number, page] = home_.file.GetNewBlock(transaction, home_.owner, kIndexSignature);
  // The upper half of the change counter is the page's mark.
  Store<uint16_t>(page, kChangeCounter + 4, static_cast<uint16_t>(transaction.LSN()));
  Store<uint16_t>(page, kChangeCounter + 6, stamp_);
  Store<TnxBlockNumber>(page, kPrevPage, kNoBlock);
  Store<TnxBlockNumber>(page, kNextPage, kNoBlock);
  Store<IndexPageType>(page, kType, type);
  Store<uint8_t>(page, kIndexNumber, static_cast<uint8_t>(home_.index));
  AddToCounter(transaction, index_counters::kPageCounts, 1);
  return {number, page.data()};
}

void IndexTree::DeletePage(TnxBaseTransaction& transaction, TnxBlockNumber number) {
  home_.file.DeleteBlock(transaction, number);
  AddToCounter(transaction, index_counters::kPageCounts, -1);
}

void IndexTree::SetCounter(TnxBaseTransaction& transaction, size_t array, uint32_t value) {
  const MutableBytes block = home_.file.DirtyBlock(transaction, home_.counters, home_.owner);
  index_counters::Set(block.data(), array, home_.index, value);
}

void IndexTree::AddToCounter(TnxBaseTransaction& transaction, size_t array, int32_t change) {
  const MutableBytes block = home_.file.DirtyBlock(transaction, home_.counters, home_.owner);
  const uint32_t value = index_counters::Get(block.data(), array, home_.index);
  index_counters::Set(block.data(), array, home_.index, value + change);
}

void IndexTree::CompleteEntry(std::byte* entry, RefNr ref) const {
  const uint32_t length = key_engine_.KeyLength();
  std::memset(entry + length, 0, layout_.key_size - length);
  Store<RefNr>(entry + layout_.ref_offset, ref);
}

void IndexTree::WriteEntry(std::byte* leaf, uint32_t slot, const IndexBound& bound) const {
  std::byte* entry = layout_.Entry(leaf, slot);
  std::memcpy(entry, bound.key, key_engine_.KeyLength());
  CompleteEntry(entry, bound.ref);
}

// Inserting.

std::optional<IndexPlace> IndexTree::Insert(TnxBaseTransaction& transaction, const std::byte* key,
                                            RefNr ref) {
  const IndexBound bound{.key = key, .ref = ref};
  Way way;
  IndexWalk at = BehindLast(transaction, bound);
  if (at.Leaf() == nullptr) at = At(&transaction, bound, &way);
  if (at.Leaf() == nullptr) return InsertFirst(transaction, bound);
  if (IsDuplicate(at, bound)) return std::nullopt;

  IndexPlace place{at.LeafNumber(), at.Slot()};
  const bool last = place.slot == EndItem(at.Leaf()) && NextPage(at.Leaf()) == kNoBlock;
  std::byte* leaf = DirtyPage(transaction, place.page);
  if (KeyCount(leaf) < layout_.max_leaf_keys) {
    place.slot = OpenLeafSlot(layout_, leaf, place.slot);
    WriteEntry(leaf, place.slot, bound);
  } else {
    place = SplitAndInsert(transaction, {place.page, leaf}, place.slot, bound, way);
  }
  AddToCounter(transaction, index_counters::kKeyCounts, 1);
  last_leaf_ = last ? at.LeafNumber() : kNoBlock;
  last_leaf_mark_ = Mark(leaf);
  return place;
}

IndexPlace IndexTree::InsertFirst(TnxBaseTransaction& transaction, const IndexBound& bound) {
  const Page leaf = AddPage(transaction, IndexPageType::kLeaf);
  const IndexPlace place{leaf.number, layout_.max_leaf_keys / 2};
  SetWindow(leaf.bytes, place.slot, 1);
  WriteEntry(leaf.bytes, place.slot, bound);
  SetCounter(transaction, index_counters::kRoots, leaf.number);
  SetCounter(transaction, index_counters::kKeyCounts, 1);
  return place;
}

// The place behind all entries, found without reading the upper pages. Works if the last insertion
// was made at the end and this one belongs there too. The remembered leaf's mark tells whether it
// is still the same leaf, and its content whether it is still the last one.
IndexWalk IndexTree::BehindLast(const TnxBaseTransaction& transaction,
                                const IndexBound& bound) const {
  const IndexWalk nowhere(*this, &transaction);
  const std::byte* leaf = FindLeaf(&transaction, last_leaf_, last_leaf_mark_);
  if (leaf == nullptr || NextPage(leaf) != kNoBlock || KeyCount(leaf) == 0 ||
      KeyCount(leaf) == layout_.max_leaf_keys)
    return nowhere;
  const uint32_t end = EndItem(leaf);
  const std::byte* last = layout_.Entry(leaf, end - 1);
  const int compared = key_engine_.CompareKey(last, bound.key);
  if (compared > 0 || (compared == 0 && (!OrderedByRef() || layout_.Ref(last) >= bound.ref)))
    return nowhere;
  return IndexWalk(*this, &transaction, last_leaf_, leaf, end);
}

bool IndexTree::Excludes(const std::byte* entry, const std::byte* key, RefNr ref) const {
  if (key_engine_.CompareKey(entry, key) != 0) return false;
  return !OrderedByRef() || layout_.Ref(entry) == ref ||
         (duplicates_ == Duplicates::kWithNulls && !key_engine_.KeyContainsNulls(key));
}

// An entry that excludes the new one stands right behind the place of the new one. When only keys
// with nulls may repeat, it may also stand before it.
bool IndexTree::IsDuplicate(const IndexWalk& at, const IndexBound& bound) const {
  const auto excludes = [&](const std::byte* entry) {
    return entry != nullptr && Excludes(entry, bound.key, bound.ref);
  };
  if (duplicates_ == Duplicates::kWithNulls)
    return excludes(IndexWalk(at).Next()) || excludes(IndexWalk(at).Prev());
  return at.Slot() < EndItem(at.Leaf()) && excludes(layout_.Entry(at.Leaf(), at.Slot()));
}

IndexPlace IndexTree::SplitAndInsert(TnxBaseTransaction& transaction, const Page& left,
                                     uint32_t slot, const IndexBound& bound, Way& way) {
  const Page right = AddLeafBehind(transaction, left);
  const LeafPlace half = SplitLeaf(layout_, left.bytes, right.bytes, slot);
  const Page& taking = half.in_right ? right : left;
  const IndexPlace place{taking.number, OpenLeafSlot(layout_, taking.bytes, half.slot)};
  WriteEntry(taking.bytes, place.slot, bound);
  InsertAboveLeaves(transaction, way, left, right);
  return place;
}

IndexTree::Page IndexTree::AddLeafBehind(TnxBaseTransaction& transaction, const Page& left) {
  const Page right = AddPage(transaction, IndexPageType::kLeaf);
  Link(transaction, right, NextPage(left.bytes));
  Store<TnxBlockNumber>(left.bytes + kNextPage, right.number);
  Store<TnxBlockNumber>(right.bytes + kPrevPage, left.number);
  return right;
}

// Adds the new right page to the pages above. `way` leads to the left page.
void IndexTree::InsertAboveLeaves(TnxBaseTransaction& transaction, Way& way, const Page& left,
                                  const Page& right) {
  const std::byte* last = layout_.Entry(left.bytes, EndItem(left.bytes) - 1);
  std::vector<std::byte> separator(last, last + layout_.separator_size);
  InsertAbove(transaction, way, separator.data(), left.number, right.number);
}

// Makes `next`, if there is such a page, the neighbour behind the leaf.
void IndexTree::Link(TnxBaseTransaction& transaction, const Page& leaf, TnxBlockNumber next) {
  Store<TnxBlockNumber>(leaf.bytes + kNextPage, next);
  if (next != kNoBlock)
    Store<TnxBlockNumber>(DirtyPage(transaction, next) + kPrevPage, leaf.number);
}

void IndexTree::InsertAbove(TnxBaseTransaction& transaction, Way& way, std::byte* separator,
                            TnxBlockNumber left, TnxBlockNumber right) {
  while (way.depth > 0) {
    const Way::Step& above = way.steps[--way.depth];
    std::byte* page = DirtyPage(transaction, above.page);
    if (KeyCount(page) < layout_.max_node_keys) {
      InsertIntoNode(layout_, page, above.child, separator, right);
      return;
    }
    const Page upper_half = AddPage(transaction, IndexPageType::kInternal);
    SplitNode(layout_, page, upper_half.bytes, above.child, separator, right);
    left = above.page;
    right = upper_half.number;
  }
  const Page root = AddPage(transaction, IndexPageType::kInternal);
  Store<TnxBlockNumber>(layout_.Child(root.bytes, 0), left);
  InsertIntoNode(layout_, root.bytes, 0, separator, right);
  SetCounter(transaction, index_counters::kRoots, root.number);
}

// Inserting many.

const std::byte* IndexTree::InsertSorted(TnxBaseTransaction& transaction, Bytes entries) {
  for (BlockScope scope; !entries.empty(); scope.Renew()) {
    const uint32_t inserted = InsertRun(transaction, entries);
    if (inserted == 0) return entries.data();
    entries = entries.subspan(size_t{inserted} * layout_.entry_size);
  }
  return nullptr;
}

// Inserts the first entry, and all following ones that belong between the same two entries of the
// tree. Returns how many they were. A long run leaves well filled leaves behind.
uint32_t IndexTree::InsertRun(TnxBaseTransaction& transaction, Bytes entries) {
  const IndexBound bound{.key = entries.data(), .ref = layout_.Ref(entries.data())};
  Way way;
  const IndexWalk at = At(&transaction, bound, &way);
  if (at.Leaf() == nullptr) {
    InsertFirst(transaction, bound);
    return 1;
  }
  if (IsDuplicate(at, bound)) return 0;

  const uint32_t count = RunLength(at, entries);
  const Bytes run = entries.first(size_t{count} * layout_.entry_size);
  const Page leaf{at.LeafNumber(), DirtyPage(transaction, at.LeafNumber())};
  if (KeyCount(leaf.bytes) + count <= layout_.max_leaf_keys) {
    const uint32_t slot = OpenLeafSlot(layout_, leaf.bytes, at.Slot(), count);
    std::ranges::copy(run, layout_.Entry(leaf.bytes, slot));
  } else {
    const Page right = AddLeafBehind(transaction, leaf);
    SplitLeafWith(layout_, leaf.bytes, right.bytes, at.Slot(), run);
    InsertAboveLeaves(transaction, way, leaf, right);
  }
  AddToCounter(transaction, index_counters::kKeyCounts, static_cast<int32_t>(count));
  return count;
}

// How many of the entries belong to the same place as the first one and fit into two leaves. Leaves
// are not filled completely, unless they hold only one key: further entries of that key mostly come
// behind them.
uint32_t IndexTree::RunLength(const IndexWalk& at, Bytes entries) const {
  const size_t given = entries.size() / layout_.entry_size;
  const uint32_t held = KeyCount(at.Leaf());
  const auto entry = [&](uint32_t i) { return &entries[size_t{i} * layout_.entry_size]; };
  uint32_t most = 2 * layout_.max_leaf_keys - held;
  if (most > given || held == 0 ||
      key_engine_.CompareKey(layout_.Entry(at.Leaf(), FirstItem(at.Leaf())), entry(most - 1)) != 0)
    most = std::min(2 * WellFilled(layout_.max_leaf_keys) - held,
                    static_cast<uint32_t>(std::min<size_t>(given, most)));

  if (at.LeftInLeaf(kToEnd) == 0) return NextPage(at.Leaf()) == kNoBlock ? most : 1;
  const std::byte* const next = at.Ahead(0, kToEnd);
  return Bisect(1U, most, [&](uint32_t i) {
    const int order = key_engine_.CompareKey(entry(i), next);
    return order != 0 ? order < 0 : layout_.Ref(entry(i)) < layout_.Ref(next);
  });
}

// Removing.

std::optional<IndexTree::Crack> IndexTree::Remove(TnxBaseTransaction& transaction,
                                                  const std::byte* key, RefNr ref) {
  const IndexBound bound{.key = key, .ref = ref};
  Way way;
  const IndexWalk at = At(&transaction, bound, &way);
  if (at.Leaf() == nullptr || at.Slot() == EndItem(at.Leaf())) return std::nullopt;
  const std::byte* entry = layout_.Entry(at.Leaf(), at.Slot());
  if (layout_.Ref(entry) != ref || key_engine_.CompareKey(entry, key) != 0) return std::nullopt;

  std::byte* leaf = DirtyPage(transaction, at.LeafNumber());
  Gap gap{at.LeafNumber(), at.Slot() - FirstItem(leaf)};
  RemoveFromLeaf(layout_, leaf, at.Slot());
  const bool was_last = gap.position > 0 && gap.position == KeyCount(leaf);
  if (was_last) SetSeparatorBehind(transaction, way, layout_.Entry(leaf, EndItem(leaf) - 1));
  AddToCounter(transaction, index_counters::kKeyCounts, -1);
  const std::byte* holder = leaf;
  if (KeyCount(leaf) < LeastKeys(layout_.max_leaf_keys)) {
    BalanceLeaf(transaction, way, gap);
    if (gap.page == kNoBlock) return Crack{};
    holder = ReadPage(&transaction, gap.page);
  }
  const bool after = was_last || (gap.position > 0 && gap.position == KeyCount(holder));
  return Crack{{gap.page, FirstItem(holder) + gap.position - (after ? 1 : 0)}, after};
}

// Updates the key that separates a leaf from its neighbour, after the leaf got a new last entry.
// The separator stands in the lowest page above both.
void IndexTree::SetSeparatorBehind(TnxBaseTransaction& transaction, const Way& way,
                                   const std::byte* last) {
  for (uint32_t depth = way.depth; depth > 0; --depth) {
    const Way::Step& above = way.steps[depth - 1];
    if (above.child == KeyCount(ReadPage(&transaction, above.page))) continue;
    std::memcpy(layout_.Separator(DirtyPage(transaction, above.page), above.child), last,
                layout_.separator_size);
    return;
  }
}

// The child on the way and a neighbour of it, with the key between them. Nothing when the page has
// just one child.
std::optional<IndexTree::Siblings> IndexTree::SiblingsBelow(TnxBaseTransaction& transaction,
                                                            const Way::Step& above) const {
  const std::byte* page = ReadPage(&transaction, above.page);
  if (KeyCount(page) == 0) return std::nullopt;
  const uint32_t separator = above.child == 0 ? 0 : above.child - 1;
  Siblings siblings{above.page, separator, layout_.ChildNumber(page, separator),
                    layout_.ChildNumber(page, separator + 1)};
  if (Type(ReadPage(&transaction, siblings.left)) != Type(ReadPage(&transaction, siblings.right)))
    RaiseInvalidPage(siblings.right);
  return siblings;
}

// Fills up a leaf that has lost an entry and is less than half full, or removes the last leaf of
// all. `gap`, the place of the lost entry, moves along.
void IndexTree::BalanceLeaf(TnxBaseTransaction& transaction, Way& way, Gap& gap) {
  const uint32_t own = KeyCount(ReadPage(&transaction, gap.page));
  if (way.depth == 0) {
    if (own > 0) return;
    DeletePage(transaction, gap.page);
    SetCounter(transaction, index_counters::kRoots, kNoBlock);
    gap.page = kNoBlock;
    return;
  }
  const auto siblings = SiblingsBelow(transaction, way.steps[way.depth - 1]);
  if (!siblings) return;
  const bool is_left = siblings->left == gap.page;
  const TnxBlockNumber neighbour = is_left ? siblings->right : siblings->left;
  const uint32_t others = KeyCount(ReadPage(&transaction, neighbour));

  if (others > LeastKeys(layout_.max_leaf_keys)) {
    std::byte* left = DirtyPage(transaction, siblings->left);
    std::byte* right = DirtyPage(transaction, siblings->right);
    const uint32_t moving = (own + others) / 2 - own;
    if (is_left) {
      MoveToLeftLeaf(layout_, left, right, moving);
    } else {
      MoveToRightLeaf(layout_, left, right, moving);
      gap.position += moving;
    }
    std::memcpy(layout_.Separator(DirtyPage(transaction, siblings->parent), siblings->separator),
                layout_.Entry(left, EndItem(left) - 1), layout_.separator_size);
  } else if (own + others <= layout_.max_leaf_keys) {
    const std::byte* right = ReadPage(&transaction, siblings->right);
    const Page left{siblings->left, DirtyPage(transaction, siblings->left)};
    if (!is_left) gap = {left.number, gap.position + others};
    MergeLeaves(layout_, left.bytes, right);
    Link(transaction, left, NextPage(right));
    RemoveSibling(transaction, *siblings);
    BalanceAbove(transaction, way);
  }
}

void IndexTree::RemoveSibling(TnxBaseTransaction& transaction, const Siblings& siblings) {
  RemoveFromNode(layout_, DirtyPage(transaction, siblings.parent), siblings.separator);
  DeletePage(transaction, siblings.right);
}

// Does the same for the pages above, when the lowest one has lost a key.
void IndexTree::BalanceAbove(TnxBaseTransaction& transaction, Way& way) {
  for (; way.depth > 1; --way.depth) {
    const TnxBlockNumber number = way.steps[way.depth - 1].page;
    const uint32_t own = KeyCount(ReadPage(&transaction, number));
    if (own >= LeastKeys(layout_.max_node_keys)) return;
    const auto siblings = SiblingsBelow(transaction, way.steps[way.depth - 2]);
    if (!siblings) return;
    const bool is_left = siblings->left == number;
    const std::byte* neighbour = ReadPage(&transaction, is_left ? siblings->right : siblings->left);
    const bool rotates = KeyCount(neighbour) > LeastKeys(layout_.max_node_keys);
    if (!rotates && own + KeyCount(neighbour) + 1 > layout_.max_node_keys) return;

    std::byte* left = DirtyPage(transaction, siblings->left);
    std::byte* separator =
        layout_.Separator(DirtyPage(transaction, siblings->parent), siblings->separator);
    if (rotates) {
      std::byte* right = DirtyPage(transaction, siblings->right);
      (is_left ? RotateToLeftNode : RotateToRightNode)(layout_, left, right, separator);
      return;
    }
    MergeNodes(layout_, left, ReadPage(&transaction, siblings->right), separator);
    RemoveSibling(transaction, *siblings);
  }
  // The root needs two children.
  const TnxBlockNumber root = way.steps[0].page;
  const std::byte* page = ReadPage(&transaction, root);
  if (KeyCount(page) > 0) return;
  SetCounter(transaction, index_counters::kRoots, layout_.ChildNumber(page, 0));
  DeletePage(transaction, root);
}

void IndexTree::RemoveAll(TnxBaseTransaction& transaction) {
  BlockScope scope;
  const TnxBlockNumber root = Counter(&transaction, index_counters::kRoots);
  SetCounter(transaction, index_counters::kRoots, kNoBlock);
  SetCounter(transaction, index_counters::kPageCounts, 0);
  SetCounter(transaction, index_counters::kKeyCounts, 0);
  if (root != kNoBlock) DeleteBelow(transaction, root, 0, scope);
}

void IndexTree::DeleteBelow(TnxBaseTransaction& transaction, TnxBlockNumber number, uint32_t depth,
                            BlockScope& scope) {
  scope.Renew();
  const std::byte* page = ReadPage(&transaction, number);
  if (Type(page) == IndexPageType::kInternal) {
    if (depth == Way::kMaxDepth) RaiseInvalidPage(number);
    std::vector<TnxBlockNumber> children(KeyCount(page) + 1);
    for (uint32_t i = 0; i < children.size(); ++i) children[i] = layout_.ChildNumber(page, i);
    for (const TnxBlockNumber child : children) DeleteBelow(transaction, child, depth + 1, scope);
  }
  home_.file.DeleteBlock(transaction, number);
}

}  // namespace nx
