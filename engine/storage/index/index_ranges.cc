#include <algorithm>
#include <cmath>
#include <vector>

#include "engine/dictionary/filter_engine.h"
#include "engine/storage/file/transaction.h"
#include "engine/storage/index/index_engine.h"

namespace nx {

using enum TnxIndexPathPosition;
using namespace index_page;

namespace {

// The transaction's level can't end while callbacks run in it.
class LevelLock {
 public:
  explicit LevelLock(const TnxBaseTransaction* transaction)
      : level_(transaction == nullptr ? nullptr : &transaction->TransLevel()) {
    if (level_ != nullptr) level_->Lock();
  }
  ~LevelLock() {
    if (level_ != nullptr) level_->Unlock();
  }
  LevelLock(const LevelLock&) = delete;
  LevelLock& operator=(const LevelLock&) = delete;

 private:
  TnxBaseTransactionLevel* level_;
};

bool IsActive(const TnxBaseFilterEngine* filter) {
  return filter != nullptr && filter->GetActive();
}

bool IsSet(const TnxRangeInfo* end) { return end != nullptr && end->riValid; }

}  // namespace

// The entries of a range in one direction.
struct TnxStaticKeyBstarTreeIndexEngine::Range {
  IndexWalk walk;  // stands before the first one
  IndexPlace last;

  // How many of them are in the walk's leaf.
  [[nodiscard]] uint32_t CountInLeaf(bool forward) const {
    const std::byte* leaf = walk.Leaf();
    const bool is_last = walk.LeafNumber() == last.page;
    if (forward) return (is_last ? last.slot + 1 : EndItem(leaf)) - walk.Slot();
    return walk.Slot() - (is_last ? last.slot : FirstItem(leaf));
  }
};

// Tells which entries a selection takes, where that depends on filters.
class TnxStaticKeyBstarTreeIndexEngine::Filters {
 public:
  Filters(const TnxStaticKeyBstarTreeIndexEngine& index, const TnxBaseTransaction* transaction,
          const IndexSelection& selection, std::string_view operation)
      : index_(index), transaction_(transaction) {
    if (IsActive(selection.key_filter)) key_filter_ = selection.key_filter;
    if (!IsActive(selection.filter)) return;
    filter_ = selection.filter;
    records_ = &index.RecordEngine(operation);
    buffer_.resize(records_->RecordLength());
  }

  [[nodiscard]] bool TakeAll() const { return key_filter_ == nullptr && filter_ == nullptr; }

  bool Take(const std::byte* entry) {
    if (key_filter_ != nullptr && !key_filter_->MatchesBuffer(entry)) return false;
    if (filter_ == nullptr) return true;
    const RefNr ref = index_.tree_.Layout().Ref(entry);
    return filter_->MatchesBuffer(records_->ReadRecord(transaction_, ref, buffer_.data()));
  }

 private:
  const TnxStaticKeyBstarTreeIndexEngine& index_;
  const TnxBaseTransaction* transaction_;
  const TnxBaseFilterEngine* key_filter_ = nullptr;
  const TnxBaseFilterEngine* filter_ = nullptr;
  const TnxBaseRecordEngine* records_ = nullptr;
  std::vector<std::byte> buffer_;
};

bool TnxStaticKeyBstarTreeIndexEngine::Outside(const std::byte* key, const TnxRangeInfo* end,
                                               bool is_start) const {
  if (!IsSet(end)) return false;
  const int order =
      key_engine_->CompareKey(key, end->riKey.data(), end->riFieldCount, end->riPartitial);
  return order == 0 ? end->riExclusive : (order < 0) == is_start;
}

IndexWalk TnxStaticKeyBstarTreeIndexEngine::WalkAt(const TnxBaseTransaction* transaction,
                                                   const TnxRangeInfo* end, bool is_start) const {
  if (!IsSet(end)) return is_start ? tree_.Begin(transaction) : tree_.End(transaction);
  const bool behind_equal = end->riExclusive == is_start;
  return tree_.At(transaction,
                  {.key = end->riKey.data(),
                   .ref = behind_equal ? IndexBound::kBehindEqual : IndexBound::kBeforeEqual,
                   .field_count = end->riFieldCount,
                   .partial_length = end->riPartitial});
}

std::optional<TnxStaticKeyBstarTreeIndexEngine::Range> TnxStaticKeyBstarTreeIndexEngine::Select(
    const TnxBaseTransaction* transaction, const IndexSelection& selection, bool forward) const {
  const TnxRangeInfo* near = forward ? selection.range_start : selection.range_end;
  const TnxRangeInfo* far = forward ? selection.range_end : selection.range_start;
  IndexWalk walk = WalkAt(transaction, far, !forward);
  const std::byte* last = walk.Step(!forward);
  if (last == nullptr || Outside(last, near, forward)) return std::nullopt;
  return Range{WalkAt(transaction, near, forward), walk.EntryPlace()};
}

void TnxStaticKeyBstarTreeIndexEngine::Walk(const TnxBaseTransaction* transaction,
                                            const IndexSelection& selection, bool forward,
                                            std::optional<TnxKeyIterator> key_iterator,
                                            std::optional<TnxRecordIterator> record_iterator,
                                            TnxBaseIndexPath& path) const {
  const TnxBaseRecordEngine* records = record_iterator ? &RecordEngine("Iterate") : nullptr;
  std::vector<std::byte> buffer(records == nullptr ? 0 : records->RecordLength());
  const LevelLock lock(transaction);
  BlockScope scope;
  PathSearch search(path, forward);
  std::optional<Range> range = Select(transaction, selection, forward);
  if (!range) return;
  IndexWalk& walk = range->walk;
  walk.RenewBetweenLeaves(scope);
  const auto stops = [&](const std::byte* entry) {
    const RefNr ref = tree_.Layout().Ref(entry);
    if (key_iterator) {
      const TnxKeyIteratorResult result = (*key_iterator)(ref, entry);
      if (result != TnxKeyIteratorResult::kirContinue)
        return result == TnxKeyIteratorResult::kirStop;
    }
    if (records == nullptr) return false;
    const std::byte* record = records->ReadRecord(transaction, ref, buffer.data());
    return Passes(selection.filter, record) &&
           (*record_iterator)(ref, record) == TnxRecordIteratorResult::rirStop;
  };
  while (const std::byte* entry = walk.Step(forward)) {
    if (Passes(selection.key_filter, entry) && stops(entry)) {
      SetPath(ippOnKey, walk, path);
      return search.Found();
    }
    if (walk.EntryPlace() == range->last) return;
  }
}

ErrorCode TnxStaticKeyBstarTreeIndexEngine::RecNoGet(const TnxBaseTransaction* transaction,
                                                     const IndexSelection& selection,
                                                     bool flip_order, TnxBaseIndexPath& path,
                                                     uint32_t& position) const {
  position = 0;
  Filters filters(*this, transaction, selection, "RecNoGet");
  const bool forward = !flip_order;
  BlockScope scope;
  Validate(transaction, path);
  const ErrorCode state = path.CheckCurrentState();
  if (state != ErrorCode::kSuccess) return state;
  if (!path.KeyValid()) return ErrorCode::kNoCurrentRecord;
  if (Outside(path.Key(), selection.range_start, true)) return ErrorCode::kBeginningOfTable;
  if (Outside(path.Key(), selection.range_end, false)) return ErrorCode::kEndOfTable;

  Range range{WalkAt(transaction, forward ? selection.range_start : selection.range_end, forward),
              {path.FoundAt().page, path.FoundAt().slot}};
  range.walk.RenewBetweenLeaves(scope);
  if (filters.TakeAll()) {
    for (;;) {
      position += range.CountInLeaf(forward);
      if (range.walk.LeafNumber() == range.last.page) return ErrorCode::kSuccess;
      if (!range.walk.ToLeaf(forward)) break;
    }
  } else {
    while (const std::byte* entry = range.walk.Step(forward)) {
      if (filters.Take(entry)) ++position;
      if (range.walk.EntryPlace() == range.last) return ErrorCode::kSuccess;
    }
  }
  return forward ? ErrorCode::kEndOfTable : ErrorCode::kBeginningOfTable;
}

ErrorCode TnxStaticKeyBstarTreeIndexEngine::RecNoSet(const TnxBaseTransaction* transaction,
                                                     const IndexSelection& selection,
                                                     bool flip_order, uint32_t position,
                                                     TnxBaseIndexPath& path) const {
  Filters filters(*this, transaction, selection, "RecNoSet");
  const bool forward = !flip_order;
  if (position == 0) {
    forward ? path.SetToBof() : path.SetToEof();
    return path.CheckCurrentState();
  }
  {
    BlockScope scope;
    PathSearch search(path, forward);
    std::optional<Range> range = Select(transaction, selection, forward);
    if (range) {
      range->walk.RenewBetweenLeaves(scope);
      if (FindEntry(*range, forward, position, filters)) {
        SetPath(ippOnKey, range->walk, path);
        search.Found();
      }
    }
  }
  return path.CheckCurrentState();
}

// Steps over the entry at the 1-based position of a range.
bool TnxStaticKeyBstarTreeIndexEngine::FindEntry(Range& range, bool forward, uint32_t position,
                                                 Filters& filters) {
  IndexWalk& walk = range.walk;
  if (!filters.TakeAll()) {
    while (const std::byte* entry = walk.Step(forward)) {
      if (filters.Take(entry) && --position == 0) return true;
      if (walk.EntryPlace() == range.last) break;
    }
    return false;
  }
  for (;;) {
    const uint32_t count = range.CountInLeaf(forward);
    if (position <= count) {
      walk.Skip(position - 1, forward);
      return walk.Step(forward) != nullptr;
    }
    position -= count;
    if (walk.LeafNumber() == range.last.page || !walk.ToLeaf(forward)) return false;
  }
}

namespace {

// How full the leaves are on average, as far as the number of pages tells. Between the root's
// children and the leaves there may be levels of unknown size; their pages are as full as makes the
// sum of all levels right.
double AverageFill(const IndexPageLayout& layout, uint32_t depth, double keys, double pages,
                   double root_children) {
  const double max_children = layout.max_node_keys + 1.0;
  double leaves = 0;
  double fill = 0.5;
  for (int round = 0; round < 100; ++round) {
    double level_pages = root_children;
    double above = depth == 1 ? 1 : 1 + root_children;
    for (uint32_t level = 2; level < depth; ++level) {
      level_pages *= fill * max_children;
      above += level_pages;
    }
    leaves = std::max(pages - above, 1.0);
    if (depth <= 2) break;
    const double better = std::pow(leaves / root_children, 1.0 / (depth - 1)) / max_children;
    const bool settled = std::abs(better - fill) < 0.0001;
    fill = better;
    if (settled) break;
  }
  return keys / (leaves * layout.max_leaf_keys);
}

}  // namespace

// The ways from the root to both ends part the tree into what lies between them and what doesn't.
// Each entry beside a way counts as many keys as lie below it on average.
uint32_t TnxStaticKeyBstarTreeIndexEngine::EstimateRecordCount(
    const TnxBaseTransaction* transaction, const IndexSelection& selection) const {
  std::optional<Range> range = Select(transaction, selection, true);
  if (!range || range->walk.Next() == nullptr) return 0;
  const IndexPlace start = range->walk.EntryPlace();
  const IndexPlace end = range->last;
  if (start.page == end.page) return end.slot < start.slot ? 0 : end.slot - start.slot + 1;

  const IndexPageLayout& layout = tree_.Layout();
  const auto way_to = [&](const IndexPlace& place) {
    const std::byte* entry = layout.Entry(tree_.ReadPage(transaction, place.page), place.slot);
    IndexTree::Way way;
    const IndexWalk leaf =
        tree_.Descend(transaction, {.key = entry, .ref = layout.Ref(entry)}, &way);
    way.steps[way.depth] = {leaf.LeafNumber(), leaf.Slot()};
    return way;
  };
  const IndexTree::Way from = way_to(start);
  const IndexTree::Way to = way_to(end);
  if (from.depth != to.depth || from.depth == 0) return 0;

  const double keys = GetKeyCount(transaction);
  const double fill =
      AverageFill(layout, from.depth, keys, tree_.Counter(transaction, index_counters::kPageCounts),
                  KeyCount(tree_.ReadPage(transaction, from.steps[0].page)) + 1.0);
  double inside = 0;
  double outside = 0;
  double weight = 1;
  for (uint32_t level = from.depth + 1; level-- > 0;) {
    const IndexTree::Way::Step& left = from.steps[level];
    const IndexTree::Way::Step& right = to.steps[level];
    const std::byte* left_page = tree_.ReadPage(transaction, left.page);
    const std::byte* right_page = tree_.ReadPage(transaction, right.page);
    const double child = level == from.depth ? 0 : 1;  // the way itself is counted below
    if (left.page == right.page) {
      inside += (1.0 * right.child - left.child) * weight;
    } else {
      inside += (EndItem(left_page) - left.child) * weight;
      inside += (right.child + child - FirstItem(right_page)) * weight;
    }
    outside += (left.child + child - FirstItem(left_page)) * weight;
    outside += (1.0 * EndItem(right_page) - right.child) * weight;
    weight *= fill * (level == from.depth ? layout.max_leaf_keys : layout.max_node_keys);
  }
  const double estimate = inside * keys / (inside + outside);
  return estimate > 0 ? static_cast<uint32_t>(std::min(estimate, keys)) : 0;
}

}  // namespace nx
