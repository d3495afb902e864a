#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/base/function_ref.h"
#include "engine/storage/index/index_path.h"
#include "engine/storage/index/index_walk.h"
#include "engine/storage/table/record_engine.h"
#include "engine/storage/table/sub_engine.h"

namespace nx {

class TnxIndexDescriptor;

// What was being done when an index refused a key.
enum class TnxKeyErrorType { etInsert, etDelete, etModifyDelete, etModifyInsert, etBulkCreate };

// One end of a range of keys: the first fields of a key, as CompareKey takes them.
struct TnxRangeInfo {
  std::vector<std::byte> riKey;
  uint32_t riFieldCount = 0;
  uint32_t riPartitial = 0;
  bool riExclusive = false;  // equal keys lie outside
  bool riValid = false;      // otherwise the range is open at this end

  [[nodiscard]] IndexBound Key() const { return {riKey.data(), riFieldCount, riPartitial}; }
};

// The entries of an index between two ends whose key and record pass the filters. An end or filter
// that is missing, or a filter that is inactive, excludes nothing.
struct IndexSelection {
  const TnxRangeInfo* range_start = nullptr;
  const TnxRangeInfo* range_end = nullptr;
  const TnxBaseFilterEngine* filter = nullptr;
  const TnxBaseFilterEngine* key_filter = nullptr;
  // For batches, and not beside a filter of records: none is read, and each has only the fields
  // that its key holds.
  bool keys_only = false;

  // Where a walk begins, and where it ends.
  [[nodiscard]] const TnxRangeInfo* NearEnd(bool forward) const {
    return forward ? range_start : range_end;
  }
  [[nodiscard]] const TnxRangeInfo* FarEnd(bool forward) const { return NearEnd(!forward); }
};

enum class TnxKeyIteratorResult { kirContinue, kirSkipKey, kirStop };
using TnxKeyIterator = FunctionRef<TnxKeyIteratorResult(RefNr, const std::byte* key)>;
using KeyGroupVisitor = FunctionRef<bool(const std::byte* key, uint64_t entries)>;

// One index of a table: keys with the numbers of their records, ordered by key and, where keys may
// repeat, by number.
//
// Owned by the table's indices engine. Works in the caller's transaction and BlockScope. Reading
// leaves the engine as it is, so any number of threads may do it; the server engine keeps them
// apart from the one that writes. Keys are buffers of the key engine's length.
class TnxStaticKeyBstarTreeIndexEngine final : public TnxBaseSubEngine, public InxExceptionData {
 public:
  // Raises the block size of the index's file until a page holds enough keys. Throws kKeyTooLong
  // when no size is enough.
  static void CheckValidDescriptor(TnxIndexDescriptor& descriptor);

  // `record_engine` may be missing; then nothing can be asked that takes a look at records. Throws
  // kKeyTooLong when the file's real blocks are too small.
  TnxStaticKeyBstarTreeIndexEngine(const TnxIndexDescriptor& descriptor,
                                   const IndexTree::Home& home,
                                   const TnxBaseRecordEngine* record_engine);

  [[nodiscard]] const std::string& IndexName() const { return name_; }
  [[nodiscard]] uint32_t IndexNumber() const { return tree_.IndexNumber(); }
  // Called when an index before this one was removed.
  void LowerIndexNumber();
  [[nodiscard]] const TnxBaseKeyEngine& KeyEngine() const { return *key_engine_; }
  [[nodiscard]] const TnxBookmarkHandler& BookmarkHandler() const { return bookmark_handler_; }
  // For insertions of many entries at once.
  [[nodiscard]] IndexTree& Tree() { return tree_; }
  [[nodiscard]] const IndexTree& Tree() const { return tree_; }

  // InsertKey sets a path of this index on the new entry, DeleteKey on the place where the old
  // entry was. A path of another index stays as it is.

  // False when the index refuses the key, since it holds an equal one.
  [[nodiscard]] bool InsertKey(TnxBaseTransaction& transaction, const std::byte* key, RefNr ref,
                               TnxBaseIndexPath* path = nullptr);
  // False when the index doesn't hold the key for this record.
  [[nodiscard]] bool DeleteKey(TnxBaseTransaction& transaction, const std::byte* key, RefNr ref,
                               TnxBaseIndexPath* path = nullptr);
  void DeleteAllKeys(TnxBaseTransaction& transaction) { tree_.RemoveAll(transaction); }

  // True: the path stands on the key that the action asks for, among those that pass the filter.
  // False: it stands beside the place of an equal key, or at the end of the table towards which the
  // action looks. The action chooses the side of the equal keys, so that of the bound doesn't
  // matter. The key is not the path's own.
  bool FindKey(const TnxBaseTransaction* transaction, const IndexBound& key,
               TnxSearchKeyAction action, const TnxBaseFilterEngine* key_filter,
               TnxBaseIndexPath& path) const;
  // False, and the path at that end of the table, when no key is left before the far end of the
  // range. A path that was never set starts at the other end of the table.
  bool NextKey(const TnxBaseTransaction* transaction, const TnxBaseFilterEngine* key_filter,
               TnxBaseIndexPath& path, const TnxRangeInfo* range_end = nullptr) const {
    return Step(transaction, {.range_end = range_end, .key_filter = key_filter}, kToEnd, path);
  }
  bool PrevKey(const TnxBaseTransaction* transaction, const TnxBaseFilterEngine* key_filter,
               TnxBaseIndexPath& path, const TnxRangeInfo* range_start = nullptr) const {
    return Step(transaction, {.range_start = range_start, .key_filter = key_filter}, kToStart,
                path);
  }
  // Like NextKey, but in either direction and within a whole range. A path from outside the table
  // enters at the near end of the range. The filter of the records isn't asked.
  bool Step(const TnxBaseTransaction* transaction, const IndexSelection& selection, bool forward,
            TnxBaseIndexPath& path) const;
  // Finds the path's place again after the index changed. When its record has lost the key, the
  // path counts as deleted from then on and stands in the gap, or before whatever has that place by
  // now.
  void ValidateIndexPath(const TnxBaseTransaction* transaction, TnxBaseIndexPath& path) const {
    if (path.IsInside()) Validate(transaction, path);
  }

  [[nodiscard]] uint32_t GetKeyCount(const TnxBaseTransaction* transaction) const {
    return tree_.Counter(transaction, index_counters::kKeyCounts);
  }

  // Steps and walks open their scopes themselves. Within one of the caller's, all that they pass
  // stays in memory.

  // The quick way through the selected records. Begins as Step does, behind the path or at the near
  // end. Returns true when the taker stopped the walk: the path then stands on the last entry that
  // was read, else at the end of the table. The taker leaves the path alone.
  bool IterateBatches(const TnxBaseTransaction* transaction, const IndexSelection& selection,
                      bool forward, TnxBaseIndexPath& path, RecordBatchTaker take) const;
  // Hands out the first of the selected records, if there is any, for a selection without filters.
  // Unless only that one is wanted, the batch tells by IsLast whether no other record follows. The
  // taker returns false.
  void TakeFirst(const TnxBaseTransaction* transaction, const IndexSelection& selection,
                 bool forward, bool only_first, RecordBatchTaker take) const;
  // Visits the groups of entries that are equal in their first fields, until the visitor returns
  // false. The visitor gets the key of the first entry that the walk has met, and how many there
  // are. Unless they are counted, the walk passes over those in further leaves, and the number is
  // too low. Entries mustn't change meanwhile.
  void VisitGroups(const TnxBaseTransaction* transaction, bool forward, uint32_t field_count,
                   bool counted, KeyGroupVisitor visit) const;
  // Entry by entry, each as it is when its turn comes: puts the path on it, calls the key iterator
  // and, unless that skips it, the record iterator. Both get copies and run outside the walk's
  // scope, so they may read and change what they like, and move the path. A stop leaves the path as
  // it is, a full walk at the end of the table.
  void Iterate(const TnxBaseTransaction* transaction, const IndexSelection& selection,
               std::optional<TnxKeyIterator> key_iterator,
               std::optional<TnxRecordIterator> record_iterator, TnxBaseIndexPath& path) const {
    Walk(transaction, selection, kToEnd, key_iterator, record_iterator, path);
  }
  void IterateBackward(const TnxBaseTransaction* transaction, const IndexSelection& selection,
                       std::optional<TnxKeyIterator> key_iterator,
                       std::optional<TnxRecordIterator> record_iterator,
                       TnxBaseIndexPath& path) const {
    Walk(transaction, selection, kToStart, key_iterator, record_iterator, path);
  }

  // Converts between a path on a key and the 1-based position of that key among the selected
  // entries, counted from the end with `flip_order`. Returns the code that tells why the path has
  // no record, or kBeginningOfTable or kEndOfTable for a place outside the range.
  ErrorCode RecNoGet(const TnxBaseTransaction* transaction, const IndexSelection& selection,
                     bool flip_order, TnxBaseIndexPath& path, uint32_t& position) const;
  ErrorCode RecNoSet(const TnxBaseTransaction* transaction, const IndexSelection& selection,
                     bool flip_order, uint32_t position, TnxBaseIndexPath& path) const;

  // About how many entries the range holds, judged from its ends alone. Filters aren't asked.
  [[nodiscard]] uint32_t EstimateRecordCount(const TnxBaseTransaction* transaction,
                                             const IndexSelection& selection) const;

  // Leaves a text about the key for the next exception and returns kKeyViolation.
  ErrorCode GetKeyError(TnxKeyErrorType operation, const std::byte* key, RefNr ref) const;
  void FillExceptionData(InxExceptionDataContainer& container) const override;

 private:
  [[nodiscard]] IndexBound BesideEqual(IndexBound key, bool behind) const;
  [[nodiscard]] bool Outside(const std::byte* key, const TnxRangeInfo* end, bool is_start) const;
  [[nodiscard]] IndexWalk WalkAt(const TnxBaseTransaction* transaction, const TnxRangeInfo* end,
                                 bool is_start, IndexTree::Way* way = nullptr) const;

  // Paths.
  void SetPath(const IndexWalk& walk, TnxBaseIndexPath& path) const;
  void BuildPathKey(const TnxBaseTransaction* transaction, TnxBaseIndexPath& path) const;
  IndexWalk Validate(const TnxBaseTransaction* transaction, TnxBaseIndexPath& path) const;
  IndexWalk WalkFrom(const TnxBaseTransaction* transaction, const TnxRangeInfo* near_end,
                     bool forward, TnxBaseIndexPath& path) const;
  bool StepOnce(const TnxBaseTransaction* transaction, const TnxRangeInfo* near_end, bool forward,
                TnxBaseIndexPath& path) const;

  // Walks.
  void AddEntry(const std::byte* entry, const IndexSelection& selection, RecordBatch& batch) const;
  bool AddToBatch(IndexWalk& walk, const IndexSelection& selection, bool forward,
                  RecordBatch& batch, TnxBaseIndexPath& path) const;
  void Walk(const TnxBaseTransaction* transaction, const IndexSelection& selection, bool forward,
            std::optional<TnxKeyIterator> key_iterator,
            std::optional<TnxRecordIterator> record_iterator, TnxBaseIndexPath& path) const;

  // Record numbers.
  struct Range;
  class RecordFilter;
  [[nodiscard]] std::optional<Range> Select(const TnxBaseTransaction* transaction,
                                            const IndexSelection& selection, bool forward,
                                            IndexTree::Way* to_first = nullptr,
                                            IndexTree::Way* to_last = nullptr) const;
  void SetToPosition(const TnxBaseTransaction* transaction, const IndexSelection& selection,
                     bool forward, uint32_t position, TnxBaseIndexPath& path) const;

  [[nodiscard]] const TnxBaseRecordEngine& RecordEngine(std::string_view operation) const;

  const std::unique_ptr<const TnxBaseKeyEngine> key_engine_;
  const TnxBaseRecordEngine* const record_engine_;
  const std::string file_name_;
  const std::string name_;
  IndexTree tree_;
  TnxBookmarkHandler bookmark_handler_;
};

}  // namespace nx
