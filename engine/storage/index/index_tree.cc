#include "engine/storage/index/index_tree.h"

#include <algorithm>
#include <atomic>

#include "engine/base/bisect.h"
#include "engine/base/random.h"
#include "engine/storage/file/transaction.h"
#include "engine/storage/index/index_walk.h"

namespace nx {

using namespace index_page;

namespace {

// How far a guess usually is from its entry, in bytes, when keys were inserted in random order.
constexpr size_t kUsualMiss = 256;

// Prefetches a range of entries. Otherwise each step of the search would wait for memory by itself.
void ExpectEntries(const std::byte* first, const std::byte* last) {
  constexpr size_t kCacheLine = 64;
  for (; first <= last; first += kCacheLine) __builtin_prefetch(first);
}

// The number with which a tree marks its pages. A path finds its leaf again by block number and
// mark. Within a transaction, a block may go from one index to another, so trees that are open
// together need different marks.
uint16_t NextStamp() {
  static std::atomic<uint32_t> last = SecureRandom32();
  return static_cast<uint16_t>(++last % 0xFFFF);
}

}  // namespace

// The lowest and the highest key that a page can hold, as its parents tell. Known only for keys
// that begin with an integer. The place of a key is then guessed by interpolation.
struct IndexTree::Between {
  uint64_t first = 0;
  uint64_t last = 0;  // below the first one: nothing is known

  // The place where an integer would stand if all were spread evenly.
  [[nodiscard]] uint32_t Place(uint64_t wanted, uint32_t count) const {
    if (wanted <= first) return 0;
    if (wanted >= last) return count - 1;
    const double part = static_cast<double>(wanted - first) / static_cast<double>(last - first);
    return static_cast<uint32_t>(part * (count - 1));
  }
  // How wrong the guess may be when many entries begin with the same integer.
  [[nodiscard]] uint32_t Spread(uint32_t count) const {
    constexpr uint32_t kMost = 64;
    if (last <= first || last - first >= count) return 1;
    return std::min(count / static_cast<uint32_t>(last - first), kMost);
  }
};

IndexTree::IndexTree(const TnxBaseKeyEngine& key_engine, bool keys_are_refs, Duplicates duplicates,
                     const Home& home)
    : key_engine_(key_engine),
      duplicates_(duplicates),
      layout_(key_engine.KeyLength(), keys_are_refs, duplicates != Duplicates::kNone,
              home.file.UsableBlockSize()),
      home_(home),
      stamp_(NextStamp()) {}

void IndexTree::RaiseInvalidPage(TnxBlockNumber number) const {
  RaiseInvalidBlock(home_.file, kIndexBlock, number);
}

const std::byte* IndexTree::ReadPage(const TnxBaseTransaction* transaction,
                                     TnxBlockNumber number) const {
  const Bytes page = home_.file.GetBlock(transaction, number, home_.owner);
  if (!HasSignature(page, kIndexSignature, number) || !layout_.Valid(page.data())) [[unlikely]]
    RaiseInvalidPage(number);
  return page.data();
}

const std::byte* IndexTree::FindLeaf(const TnxBaseTransaction* transaction, TnxBlockNumber number,
                                     uint32_t mark) const {
  if (transaction != nullptr) transaction->CatchUpOn(this);
  const Bytes page = home_.file.FindBlock(transaction, number, home_.owner);
  const bool is_leaf = !page.empty() && HasSignature(page, kIndexSignature, number) &&
                       Type(page.data()) == IndexPageType::kLeaf && Mark(page.data()) == mark &&
                       layout_.Valid(page.data());
  return is_leaf ? page.data() : nullptr;
}

uint32_t IndexTree::Counter(const TnxBaseTransaction* transaction, size_t array) const {
  if (transaction != nullptr) transaction->CatchUpOn(this);
  const Bytes block = home_.file.GetBlock(transaction, home_.counters, home_.owner);
  return index_counters::Get(block.data(), array, home_.index);
}

uint32_t IndexTree::CountBefore(const std::byte* entries, uint32_t count, size_t stride,
                                const IndexBound& bound, Between& between) const {
  const auto search = [&](const auto& order) {
    const auto is_before = [&](uint32_t i) {
      const std::byte* entry = entries + i * stride;
      const int compared = order(entry, bound.key);
      if (compared != 0) return compared < 0;
      return OrderedByRef() ? layout_.Ref(entry) < bound.ref
                            : bound.ref == IndexBound::kBehindEqual;
    };
    if constexpr (requires { order.Number(entries); }) {
      const auto number = [&](uint32_t i) { return order.Number(entries + i * stride); };
      if (count == 0) return 0U;
      if (between.last <= between.first) between = {number(0), number(count - 1)};
      const uint32_t guess = between.Place(order.Number(bound.key), count);
      const uint32_t spread = between.Spread(count);
      const uint32_t near = std::max(spread, static_cast<uint32_t>(kUsualMiss / stride));
      ExpectEntries(entries + (guess - std::min(guess, near)) * stride,
                    entries + std::min(guess + near, count - 1) * stride);
      const uint32_t place = SearchFrom(guess, spread, count, is_before);
      between = place > 0 && place < count ? Between{number(place - 1), number(place)} : Between{};
      return place;
    } else {
      return Bisect(0U, count, is_before);
    }
  };
  return key_engine_.VisitOrder(bound.field_count, bound.partial_length, search);
}

uint32_t IndexTree::ItemAt(const std::byte* page, const IndexBound& bound, Between& between) const {
  const uint32_t first = FirstItem(page);
  if (Type(page) == IndexPageType::kLeaf)
    return first + CountBefore(layout_.Entry(page, first), KeyCount(page), layout_.entry_size,
                               bound, between);
  return first + CountBefore(layout_.Separator(page, first), KeyCount(page),
                             layout_.separator_size + sizeof(TnxBlockNumber), bound, between);
}

uint32_t IndexTree::SlotAt(const std::byte* leaf, const IndexBound& bound) const {
  Between between;
  return ItemAt(leaf, bound, between);
}

template <typename ChooseItem>
IndexWalk IndexTree::Descend(const TnxBaseTransaction* transaction, ChooseItem choose_item,
                             Way* way) const {
  TnxBlockNumber number = Counter(transaction, index_counters::kRoots);
  if (number == kNoBlock) {
    // An index that counts keys and has no root is damaged, not empty.
    if (Counter(transaction, index_counters::kKeyCounts) != 0) RaiseInvalidPage(home_.counters);
    return IndexWalk(*this, transaction);
  }
  for (uint32_t depth = 0; depth < Way::kMaxDepth; ++depth) {
    const std::byte* page = ReadPage(transaction, number);
    const uint32_t item = choose_item(page);
    if (Type(page) == IndexPageType::kLeaf)
      return IndexWalk(*this, transaction, number, page, item);
    if (way != nullptr) way->steps[way->depth++] = {number, item};
    number = layout_.ChildNumber(page, item);
  }
  RaiseInvalidPage(number);
}

IndexWalk IndexTree::Begin(const TnxBaseTransaction* transaction, Way* way) const {
  return Descend(transaction, FirstItem, way);
}

IndexWalk IndexTree::End(const TnxBaseTransaction* transaction, Way* way) const {
  return Descend(transaction, EndItem, way);
}

IndexWalk IndexTree::At(const TnxBaseTransaction* transaction, const IndexBound& bound,
                        Way* way) const {
  Between between;
  return Descend(
      transaction, [&](const std::byte* page) { return ItemAt(page, bound, between); }, way);
}

bool IndexWalk::ToLeaf(bool forward, BlockScope* renewed) {
  const TnxBlockNumber next = forward ? NextPage(leaf_) : PrevPage(leaf_);
  if (next == kNoBlock) return false;
  if (renewed != nullptr) renewed->Renew();
  const std::byte* leaf = tree_->ReadPage(transaction_, next);
  const TnxBlockNumber back = forward ? PrevPage(leaf) : NextPage(leaf);
  if (Type(leaf) != IndexPageType::kLeaf || back != number_ || next == start_)
    tree_->RaiseInvalidPage(next);
  number_ = next;
  leaf_ = leaf;
  slot_ = forward ? FirstItem(leaf) : EndItem(leaf);
  return true;
}

}  // namespace nx
