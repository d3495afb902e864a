/*
 * Translates between an entry and its 1-based position within a selected range, in either
 * direction, and estimates how many entries a range has. Without filters, a Range pairs a walk
 * before the first entry with the place of the last one, and whole leaves are added up or skipped
 * until the walk reaches the right leaf. With a filter, entries are visited singly through Step,
 * and RecordFilter reads the records where needed. PathSearch sees to it that a failed search for
 * a position leaves the path at an end of the table.
 */
#include <vector>

#include "engine/storage/index/index_engine.h"
#include "engine/storage/index/index_estimate.h"

namespace nx {

// The entries of a range in one direction.
struct TnxStaticKeyBstarTreeIndexEngine::Range {
  IndexWalk walk;  // stands before the first one
  IndexPlace last;

  [[nodiscard]] bool InLastLeaf() const { return walk.LeafNumber() == last.page; }
  // How many entries of the range are in the walk's leaf.
  [[nodiscard]] uint32_t CountInLeaf(bool forward) const {
    // The walk's slot is a gap: forward the next entry is at Slot(), backward at Slot() - 1.
    // Forward from slot 3 to a last slot of 7 gives 8 - 3 = 5 entries; backward from slot 8 to a
    // last slot of 3 also gives 5. A walk already past the last entry gives 0 instead of wrapping
    // around.
    if (!InLastLeaf()) return walk.LeftInLeaf(forward);
    const uint32_t behind = forward ? last.slot + 1 : walk.Slot();
    const uint32_t first = forward ? walk.Slot() : last.slot;
    return behind > first ? behind - first : 0;
  }
  // False when the range has no further leaf.
  bool ToNextLeaf(bool forward, BlockScope& scope) {
    CheckThreadTimeout();
    return !InLastLeaf() && walk.ToLeaf(forward, &scope);
  }
};

// Tells whether the record of an entry passes a selection's filter.
class TnxStaticKeyBstarTreeIndexEngine::RecordFilter {
 public:
  RecordFilter(const TnxStaticKeyBstarTreeIndexEngine& index, const IndexSelection& selection,
               std::string_view operation) {
    // Without an active filter filter_ stays null, so Takes accepts every entry and no record is
    // read.
    if (!IsActive(selection.filter)) return;
    filter_ = selection.filter;
    records_ = &index.RecordEngine(operation);
    record_.resize(records_->RecordLength());
  }

  bool Takes(const TnxBaseTransaction* transaction, RefNr ref) {
    if (filter_ == nullptr) return true;
    records_->CopyRecord(transaction, ref, record_.data());
    return Passes(filter_, record_.data());
  }

 private:
  const TnxBaseFilterEngine* filter_ = nullptr;
  const TnxBaseRecordEngine* records_ = nullptr;
  std::vector<std::byte> record_;
};

// Finds the entries of the selected range, and the ways to its ends. Returns nothing if there are
// none.
std::optional<TnxStaticKeyBstarTreeIndexEngine::Range> TnxStaticKeyBstarTreeIndexEngine::Select(
    const TnxBaseTransaction* transaction, const IndexSelection& selection, bool forward,
    IndexTree::Way* to_first, IndexTree::Way* to_last) const {
  // Steps inward from the far end to find the last entry, then checks that it isn't before the
  // near end. With keys 5 and 30 and a range from 10 to 20, the forward case steps back to 5,
  // which lies before 10, so the range is empty.
  IndexWalk walk = WalkAt(transaction, selection.FarEnd(forward), !forward, to_last);
  const std::byte* last = walk.Step(!forward);
  if (last == nullptr || Outside(last, selection.NearEnd(forward), forward)) return std::nullopt;
  return Range{WalkAt(transaction, selection.NearEnd(forward), forward, to_first),
               walk.EntryPlace()};
}

// With a filter the entries are checked one by one. Without one whole leaves are counted at once.
ErrorCode TnxStaticKeyBstarTreeIndexEngine::RecNoGet(const TnxBaseTransaction* transaction,
                                                     const IndexSelection& selection,
                                                     bool flip_order, TnxBaseIndexPath& path,
                                                     uint32_t& position) const {
  position = 0;
  RecordFilter filter(*this, selection, "RecNoGet");
  const bool forward = !flip_order;
  const ErrorCode not_met = forward ? ErrorCode::kEndOfTable : ErrorCode::kBeginningOfTable;
  std::optional<BlockScope> scope(std::in_place);
  // Must come before the checks below, which use the path's state and key, and before the leaf
  // count, which relies on FoundAt.
  ValidateIndexPath(transaction, path);
  if (const ErrorCode state = path.CheckCurrentState(); state != ErrorCode::kSuccess) return state;
  if (Outside(path.Key(), selection.range_start, true)) return ErrorCode::kBeginningOfTable;
  if (Outside(path.Key(), selection.range_end, false)) return ErrorCode::kEndOfTable;

  if (IsActive(selection.filter) || IsActive(selection.key_filter)) {
    scope.reset();
    // Leaves the filters out so that the loop also meets the path's own entry when that fails
    // them. For records 4, 9 and 2 with the path on 2, a filter that refuses 9 gives position 2;
    // one that refuses only 2 gives position 2 as well, the count of 4 and 9.
    const IndexSelection all{selection.range_start, selection.range_end};
    TnxBaseIndexPath at(*this);
    for (TimeoutPace pace; Step(transaction, all, forward, at); pace.Step()) {
      if (Passes(selection.key_filter, at.Key()) && filter.Takes(transaction, at.RefNr()))
        ++position;
      if (at.RefNr() == path.RefNr()) return ErrorCode::kSuccess;
    }
    return not_met;
  }
  // Takes the path's entry as the last of the range, so it is counted too. With 100 entries in
  // each of two leaves and the path at slot 4 of the third, a forward count gives 100 + 100 + 5 =
  // 205.
  Range range{WalkAt(transaction, selection.NearEnd(forward), forward),
              {path.FoundAt().page, path.FoundAt().slot}};
  do {
    position += range.CountInLeaf(forward);
  } while (range.ToNextLeaf(forward, *scope));
  return range.InLastLeaf() ? ErrorCode::kSuccess : not_met;
}

ErrorCode TnxStaticKeyBstarTreeIndexEngine::RecNoSet(const TnxBaseTransaction* transaction,
                                                     const IndexSelection& selection,
                                                     bool flip_order, uint32_t position,
                                                     TnxBaseIndexPath& path) const {
  RecordFilter filter(*this, selection, "RecNoSet");
  const bool forward = !flip_order;
  // Step starts from this end. Position 0 leaves the path here, and its state is returned as
  // kBeginningOfTable or kEndOfTable.
  forward ? path.SetToBof() : path.SetToEof();
  if (position == 0) return path.CheckCurrentState();
  if (IsActive(selection.filter) || IsActive(selection.key_filter)) {
    // Lives only in this block, so that its destructor has moved an unsuccessful path to the
    // opposite end before CheckCurrentState reads it.
    PathSearch search(path, forward);
    for (TimeoutPace pace; position != 0 && Step(transaction, selection, forward, path);
         pace.Step())
      if (filter.Takes(transaction, path.RefNr())) --position;
    if (position == 0) search.Found();
  } else {
    SetToPosition(transaction, selection, forward, position, path);
  }
  return path.CheckCurrentState();
}

// Sets the path on the entry at a 1-based position of the range, or at the end of the table.
void TnxStaticKeyBstarTreeIndexEngine::SetToPosition(const TnxBaseTransaction* transaction,
                                                     const IndexSelection& selection, bool forward,
                                                     uint32_t position,
                                                     TnxBaseIndexPath& path) const {
  BlockScope scope;
  PathSearch search(path, forward);
  std::optional<Range> range = Select(transaction, selection, forward);
  if (!range) return;
  // Position must be at least 1, as position - 1 below would wrap around. With 100 entries in each
  // leaf, position 250 becomes 150, then 50; Skip passes 49 entries and Step lands on the 50th. A
  // position equal to the leaf's count stays in this leaf.
  while (position > range->CountInLeaf(forward)) {
    position -= range->CountInLeaf(forward);
    if (!range->ToNextLeaf(forward, scope)) return;
  }
  range->walk.Skip(position - 1, forward);
  if (range->walk.Step(forward) == nullptr) return;
  SetPath(range->walk, path);
  search.Found();
}

uint32_t TnxStaticKeyBstarTreeIndexEngine::EstimateRecordCount(
    const TnxBaseTransaction* transaction, const IndexSelection& selection) const {
  const BlockScope scope;
  FoundEntry first;
  FoundEntry last;
  // Collects the ways to both ends during the selection, since EstimateEntries needs them if the
  // range spans several leaves. Filters aren't applied to the count.
  std::optional<Range> range = Select(transaction, selection, kToEnd, &first.way, &last.way);
  if (!range || !range->walk.ToEntries(kToEnd)) return 0;
  // Within one leaf the slots give the exact count of the range, so nothing has to be estimated.
  if (range->InLastLeaf()) return range->CountInLeaf(kToEnd);
  first.place = {range->walk.LeafNumber(), range->walk.Slot()};
  last.place = range->last;
  return EstimateEntries(tree_, transaction, first, last);
}

}  // namespace nx
