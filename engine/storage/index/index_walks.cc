/*
 * Carries out the passes over an index in either direction: by batches, entry by entry, by taking
 * the first entry of a range repeatedly, and by groups with equal leading fields. For batches, a
 * fill function collects entries from an IndexWalk and, unless only keys are wanted, has the
 * records read for the whole batch. No IndexWalk outlives its fill: IterateBatches finds its place
 * again from the path, TakeFirst from the end of the range. All four passes hold a LevelLock while
 * they call back.
 */
#include <algorithm>
#include <cstring>
#include <vector>

#include "engine/base/bisect.h"
#include "engine/storage/file/transaction.h"
#include "engine/storage/index/index_engine.h"

namespace nx {
namespace {

// The transaction's level can't end while callbacks run in it.
class LevelLock {
 public:
  // The level is looked up once and kept, so that the destructor unlocks the one that was locked.
  // Without a transaction there is nothing to lock.
  explicit LevelLock(const TnxBaseTransaction* transaction)
      : level_(transaction == nullptr ? nullptr : &transaction->TransLevel()) {
    if (level_ != nullptr) level_->Lock();
  }
  ~LevelLock() {
    if (level_ != nullptr) level_->Unlock();
  }
  // A copy would unlock the level a second time.
  LevelLock(const LevelLock&) = delete;
  LevelLock& operator=(const LevelLock&) = delete;

 private:
  TnxBaseTransactionLevel* level_;
};

}  // namespace

bool TnxStaticKeyBstarTreeIndexEngine::IterateBatches(const TnxBaseTransaction* transaction,
                                                      const IndexSelection& selection, bool forward,
                                                      TnxBaseIndexPath& path,
                                                      RecordBatchTaker take) const {
  const TnxBaseRecordEngine& records = RecordEngine("Iterate");
  if (forward ? path.IsEof() : path.IsBof()) return false;
  const LevelLock lock(transaction);
  PathSearch search(path, forward);
  // Resumes from the path, which AddToBatch left on the last entry it looked at for the batch
  // before.
  const auto fill = [&](RecordBatch& batch) {
    IndexWalk walk = WalkFrom(transaction, selection.NearEnd(forward), forward, path);
    const bool more = AddToBatch(walk, selection, forward, batch, path);
    if (!selection.keys_only) records.ReadRecords(transaction, batch);
    return more;
  };
  const bool stopped = RecordBatch::Walk(records.RecordLength(), fill, selection.filter, take);
  // Only a stop by the taker leaves the path on an entry: the last one looked at for the batch,
  // whichever record made the taker stop.
  if (stopped) search.Found();
  return stopped;
}

// Each fill starts at the near end again and adds one entry, so a further batch gets a different
// entry only if the taker has removed the one before.
void TnxStaticKeyBstarTreeIndexEngine::TakeFirst(const TnxBaseTransaction* transaction,
                                                 const IndexSelection& selection, bool forward,
                                                 bool only_first, RecordBatchTaker take) const {
  const TnxBaseRecordEngine& records = RecordEngine("Iterate");
  const LevelLock lock(transaction);
  const auto fill = [&](RecordBatch& batch) {
    IndexWalk walk = WalkAt(transaction, selection.NearEnd(forward), forward);
    const auto has_next = [&] {
      return walk.ToEntries(forward) &&
             !Outside(walk.Ahead(0, forward), selection.FarEnd(forward), !forward);
    };
    // The taker may have emptied the range since the last fill promised more, so finding nothing
    // is a normal end.
    if (!has_next()) return false;
    AddEntry(walk.Step(forward), selection, batch);
    const bool more = !only_first && has_next();
    if (!selection.keys_only) records.ReadRecords(transaction, batch);
    return more;
  };
  RecordBatch::Walk(records.RecordLength(), fill, /*filter=*/nullptr, take);
}

void TnxStaticKeyBstarTreeIndexEngine::VisitGroups(const TnxBaseTransaction* transaction,
                                                   bool forward, uint32_t field_count, bool counted,
                                                   KeyGroupVisitor visit) const {
  const LevelLock lock(transaction);
  BlockScope scope;
  IndexWalk walk = WalkAt(transaction, nullptr, forward);
  std::vector<std::byte> key(key_engine_->KeyLength());
  // Made once over the key buffer, whose contents change with each group. The buffer must keep its
  // place and size during the walk.
  const IndexBound behind_group = BesideEqual({key.data(), field_count}, /*behind=*/forward);
  const auto in_group = [&](uint32_t ahead) {
    return key_engine_->VisitOrder(field_count, 0, [&](const auto& compare) {
      return compare(walk.Ahead(ahead, forward), key.data()) == 0;
    });
  };
  uint64_t entries = 0;
  for (TimeoutPace pace; walk.ToEntries(forward); pace.Step()) {
    // Above 0 the group goes on from the leaf before, and its key stays. It is a copy because
    // renewing the scope may let the leaf go.
    if (entries == 0) std::memcpy(key.data(), walk.Ahead(0, forward), key.size());
    const uint32_t left = walk.LeftInLeaf(forward);
    // Equal entries lie together, so the first that differs ends the group. This can be 0 when the
    // group ended exactly with the leaf before.
    const uint32_t found = SearchFrom(0, 1, left, in_group);
    walk.Skip(found, forward);
    entries += found;
    if (found == left) {
      // The group may go on in further leaves.
      CheckThreadTimeout();
      // Without counting, a new search lands behind the group, and the visitor gets just the
      // number found in its first leaf. With counting, 3 entries here and 2 in the next leaf add
      // up to 5 and one visit.
      if (!counted) {
        scope.Renew();
        walk = tree_.At(transaction, behind_group);
      } else if (walk.ToLeaf(forward, &scope) && walk.ToEntries(forward)) {
        continue;
      }
    }
    if (!visit(key.data(), std::exchange(entries, 0))) return;
  }
}

// With keys_only the fields are restored into the buffer at Count(), the place of the entry about
// to be added, so this comes before Add.
void TnxStaticKeyBstarTreeIndexEngine::AddEntry(const std::byte* entry,
                                                const IndexSelection& selection,
                                                RecordBatch& batch) const {
  std::byte* const record = selection.keys_only ? batch.Buffer(batch.Count()) : nullptr;
  if (record != nullptr) key_engine_->RestoreFields(entry, record);
  batch.Add(tree_.Layout().Ref(entry), record);
}

// Looks at as many entries as the batch has room for, adds the numbers of those that pass the key
// filter, and sets the path on the last one. Returns whether the range goes on. The end of the
// range is searched only once in each leaf.
bool TnxStaticKeyBstarTreeIndexEngine::AddToBatch(IndexWalk& walk, const IndexSelection& selection,
                                                  bool forward, RecordBatch& batch,
                                                  TnxBaseIndexPath& path) const {
  const auto inside = [&](uint32_t ahead) {
    return !Outside(walk.Ahead(ahead, forward), selection.FarEnd(forward), !forward);
  };
  const TnxBaseFilterEngine* key_filter =
      IsActive(selection.key_filter) ? selection.key_filter : nullptr;
  // Room is used up by entries looked at, not by those added, so a batch can come out short or
  // empty while the range goes on.
  for (uint32_t room = batch.Room(); walk.ToEntries(forward);) {
    if (room == 0) return inside(0);
    const uint32_t wanted = std::min(room, walk.LeftInLeaf(forward));
    // In an ordered range, if the last wanted entry is inside, all are. Otherwise, with 4 wanted
    // and three inside, the search gives 3. Here wanted is at least 1, so wanted - 1 can't wrap.
    const uint32_t count = inside(wanted - 1) ? wanted : Bisect(0U, wanted - 1, inside);
    for (uint32_t i = 0; i < count; ++i) {
      const std::byte* entry = walk.Ahead(i, forward);
      if (key_filter == nullptr || Passes(key_filter, entry)) AddEntry(entry, selection, batch);
    }
    if (count != 0) {
      // Skip doesn't set the slot that EntryPlace gives, but Step does, so the last entry is
      // stepped over. The path goes there even if the key filter dropped that entry, or it would
      // be looked at again.
      walk.Skip(count - 1, forward);
      walk.Step(forward);
      SetPath(walk, path);
    }
    if (count < wanted) break;
    room -= count;
  }
  return false;
}

void TnxStaticKeyBstarTreeIndexEngine::Walk(const TnxBaseTransaction* transaction,
                                            const IndexSelection& selection, bool forward,
                                            std::optional<TnxKeyIterator> key_iterator,
                                            std::optional<TnxRecordIterator> record_iterator,
                                            TnxBaseIndexPath& path) const {
  const TnxBaseRecordEngine* records = record_iterator ? &RecordEngine("Iterate") : nullptr;
  std::vector<std::byte> record(records == nullptr ? 0 : records->RecordLength());
  TnxBaseIndexPath at(*this);  // the walk's own, which no iterator moves
  // Any answer of the key iterator but kirContinue passes over the record, and only kirStop ends
  // the walk. The record filter counts only when there is a record iterator.
  const auto stops = [&] {
    const TnxKeyIteratorResult result =
        key_iterator ? (*key_iterator)(at.RefNr(), at.Key()) : TnxKeyIteratorResult::kirContinue;
    if (result != TnxKeyIteratorResult::kirContinue || records == nullptr)
      return result == TnxKeyIteratorResult::kirStop;
    // The iterator gets a copy, which it can still read after deleting the record.
    records->CopyRecord(transaction, at.RefNr(), record.data());
    return Passes(selection.filter, record.data()) &&
           (*record_iterator)(at.RefNr(), record.data()) == TnxRecordIteratorResult::rirStop;
  };
  const LevelLock lock(transaction);
  PathSearch search(path, forward);
  for (TimeoutPace pace; Step(transaction, selection, forward, at); pace.Step()) {
    // Set before the callbacks, so that they can act on the entry through the path.
    path = at;
    if (stops()) return search.Found();
  }
}

}  // namespace nx
