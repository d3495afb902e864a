#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/base/function_ref.h"
#include "engine/storage/index/index_path.h"
#include "engine/storage/index/index_tree.h"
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
};

// The entries of an index between two ends whose key and record pass the filters. What is missing
// or inactive leaves nothing out.
struct IndexSelection {
  const TnxRangeInfo* range_start = nullptr;
  const TnxRangeInfo* range_end = nullptr;
  const TnxBaseFilterEngine* filter = nullptr;
  const TnxBaseFilterEngine* key_filter = nullptr;
};

enum class TnxKeyIteratorResult { kirContinue, kirSkipKey, kirStop };
using TnxKeyIterator = FunctionRef<TnxKeyIteratorResult(RefNr, const std::byte* key)>;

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

  // `record_engine` may be missing; then nothing can be asked that takes a look at records.
  TnxStaticKeyBstarTreeIndexEngine(const TnxIndexDescriptor& descriptor,
                                   const IndexTree::Home& home,
                                   const TnxBaseRecordEngine* record_engine);

  [[nodiscard]] const std::string& IndexName() const { return name_; }
  [[nodiscard]] uint32_t IndexNumber() const { return tree_.IndexNumber(); }
  // An index before this one is gone.
  void LowerIndexNumber();
  [[nodiscard]] const TnxBaseKeyEngine& KeyEngine() const { return *key_engine_; }
  [[nodiscard]] const TnxBookmarkHandler& BookmarkHandler() const { return bookmark_handler_; }
  // For the bulk builder.
  [[nodiscard]] IndexTree& Tree() { return tree_; }

  // These two ignore a path of another index. One of this index then stands on the new entry, or
  // where the old one was.

  // False when the index refuses the key, since it holds an equal one.
  [[nodiscard]] bool InsertKey(TnxBaseTransaction& transaction, const std::byte* key, RefNr ref,
                               TnxBaseIndexPath* path = nullptr);
  // False when the index doesn't hold the key for this record.
  [[nodiscard]] bool DeleteKey(TnxBaseTransaction& transaction, const std::byte* key, RefNr ref,
                               TnxBaseIndexPath* path = nullptr);
  void DeleteAllKeys(TnxBaseTransaction& transaction) { tree_.RemoveAll(transaction); }

  // The first fields of a key, as CompareKey takes them. A whole key may come with the record's
  // number, which counts where keys may repeat.
  struct SearchKey {
    const std::byte* key;
    uint32_t field_count = 0;
    uint32_t partial_length = 0;
    RefNr ref = 0;
  };
  // True: the path stands on the key that the action asks for, among those that pass the filter.
  // False: it stands beside the place of an equal key, or at the end of the table towards which the
  // action looks.
  bool FindKey(const TnxBaseTransaction* transaction, const SearchKey& key,
               TnxSearchKeyAction action, const TnxBaseFilterEngine* key_filter,
               TnxBaseIndexPath& path) const;
  // False at the end of the table. A path that was never set starts at the other end.
  bool NextKey(const TnxBaseTransaction* transaction, const TnxBaseFilterEngine* key_filter,
               TnxBaseIndexPath& path) const {
    return Step(transaction, key_filter, true, path);
  }
  bool PrevKey(const TnxBaseTransaction* transaction, const TnxBaseFilterEngine* key_filter,
               TnxBaseIndexPath& path) const {
    return Step(transaction, key_filter, false, path);
  }
  // Finds the path's place again after the index changed. When the entry is gone, the path stands
  // on the crack that it left and counts as deleted.
  void ValidateIndexPath(const TnxBaseTransaction* transaction, TnxBaseIndexPath& path) const {
    Validate(transaction, path);
  }

  [[nodiscard]] uint32_t GetKeyCount(const TnxBaseTransaction* transaction) const {
    return tree_.Counter(transaction, index_counters::kKeyCounts);
  }

  // Calls the key iterator for every selected key, and unless that skips it, the record iterator
  // for its record. A stop leaves the path on that entry, a full walk at the end of the table.
  // Without a scope of the caller's the blocks that were passed can be replaced meanwhile.
  void Iterate(const TnxBaseTransaction* transaction, const IndexSelection& selection,
               std::optional<TnxKeyIterator> key_iterator,
               std::optional<TnxRecordIterator> record_iterator, TnxBaseIndexPath& path) const {
    Walk(transaction, selection, true, key_iterator, record_iterator, path);
  }
  void IterateBackward(const TnxBaseTransaction* transaction, const IndexSelection& selection,
                       std::optional<TnxKeyIterator> key_iterator,
                       std::optional<TnxRecordIterator> record_iterator,
                       TnxBaseIndexPath& path) const {
    Walk(transaction, selection, false, key_iterator, record_iterator, path);
  }

  // Between a path on a key and its 1-based position among the selected entries, counted from the
  // end with `flip_order`. Returns what keeps the path from having a record, or kBeginningOfTable
  // or kEndOfTable for a place outside the range.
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
  [[nodiscard]] IndexBound BoundAt(const SearchKey& key, bool behind_equal) const;
  bool Step(const TnxBaseTransaction* transaction, const TnxBaseFilterEngine* key_filter,
            bool forward, TnxBaseIndexPath& path) const;
  IndexWalk WalkFrom(const TnxBaseTransaction* transaction, bool forward,
                     TnxBaseIndexPath& path) const;
  // Returns the path's leaf, or null when it stands at no entry.
  const std::byte* Validate(const TnxBaseTransaction* transaction, TnxBaseIndexPath& path) const;
  void BuildPathKey(const TnxBaseTransaction* transaction, TnxBaseIndexPath& path) const;
  void SetPath(TnxIndexPathPosition position, const IndexWalk& walk, TnxBaseIndexPath& path) const;

  // Without a filter everything passes.
  static bool Passes(const TnxBaseFilterEngine* filter, const std::byte* buffer);

  struct Range;
  class Filters;
  [[nodiscard]] bool Outside(const std::byte* key, const TnxRangeInfo* end, bool is_start) const;
  [[nodiscard]] IndexWalk WalkAt(const TnxBaseTransaction* transaction, const TnxRangeInfo* end,
                                 bool is_start) const;
  [[nodiscard]] std::optional<Range> Select(const TnxBaseTransaction* transaction,
                                            const IndexSelection& selection, bool forward) const;
  static bool FindEntry(Range& range, bool forward, uint32_t position, Filters& filters);
  void Walk(const TnxBaseTransaction* transaction, const IndexSelection& selection, bool forward,
            std::optional<TnxKeyIterator> key_iterator,
            std::optional<TnxRecordIterator> record_iterator, TnxBaseIndexPath& path) const;

  [[nodiscard]] const TnxBaseRecordEngine& RecordEngine(std::string_view operation) const;

  const std::unique_ptr<const TnxBaseKeyEngine> key_engine_;
  const TnxBaseRecordEngine* const record_engine_;
  const std::string file_name_;
  const std::string name_;
  IndexTree tree_;
  TnxBookmarkHandler bookmark_handler_;
};

}  // namespace nx
