#pragma once

#include <cstdint>
#include <vector>

#include "engine/base/stream/exception_data.h"
#include "engine/base/value/field_types.h"
#include "engine/dictionary/key/bookmark.h"
#include "engine/storage/disk/block_types.h"

namespace nx {

class TnxStaticKeyBstarTreeIndexEngine;

// A cursor's position: on a record's key, on a crack beside one, or at an end of the table.
//
// Belongs to one cursor. A copy is an independent position in the same index. The index engine
// moves it; ValidateIndexPath brings it up to date after others changed the index. Without an index
// it knows only the record's number, in the record engine's order.
class TnxBaseIndexPath final : public InxExceptionData {
 public:
  TnxBaseIndexPath() = default;
  // The index engine outlives the path.
  explicit TnxBaseIndexPath(const TnxStaticKeyBstarTreeIndexEngine& index);

  [[nodiscard]] const TnxStaticKeyBstarTreeIndexEngine* IndexEngine() const { return index_; }
  [[nodiscard]] TnxIndexPathPosition Position() const { return position_; }
  // The record that the path stands on or beside.
  [[nodiscard]] nx::RefNr RefNr() const { return ref_; }
  [[nodiscard]] bool KeyValid() const { return key_valid_; }
  // The key of that record, if KeyValid.
  [[nodiscard]] const std::byte* Key() const { return key_.data(); }
  [[nodiscard]] size_t KeyLength() const { return key_.size(); }

  [[nodiscard]] bool IsBof() const { return position_ == TnxIndexPathPosition::ippBof; }
  [[nodiscard]] bool IsEof() const { return position_ == TnxIndexPathPosition::ippEof; }
  [[nodiscard]] bool IsOnKey() const { return position_ == TnxIndexPathPosition::ippOnKey; }
  [[nodiscard]] bool IsOnCrack() const {
    return position_ == TnxIndexPathPosition::ippOnCrackBefore ||
           position_ == TnxIndexPathPosition::ippOnCrackAfter;
  }
  // On a key or beside one: at no end of the table, and not unknown.
  [[nodiscard]] bool IsInside() const { return IsOnKey() || IsOnCrack(); }
  // The record that the path stood on was deleted.
  [[nodiscard]] bool IsDeleted() const { return deleted_; }
  // kSuccess on a key, else what keeps the path from having a record.
  [[nodiscard]] ErrorCode CheckCurrentState() const;

  void Clear();
  void SetToBof() { SetToEnd(TnxIndexPathPosition::ippBof); }
  void SetToEof() { SetToEnd(TnxIndexPathPosition::ippEof); }
  // These three do nothing at the ends of the table, the last one nothing off a key.
  void SetToCrackBefore() { SetToCrack(TnxIndexPathPosition::ippOnCrackBefore); }
  void SetToCrackAfter() { SetToCrack(TnxIndexPathPosition::ippOnCrackAfter); }
  void SetToDeleted();
  // Sets the path on a record, whether or not the index holds it. Without `record` the path knows
  // only the number, and builds the key when it is needed.
  ErrorCode SetToRecord(const std::byte* record, nx::RefNr ref);
  // Like SetToRecord, for a path without an index.
  void SetToNumber(nx::RefNr ref) {
    position_ = TnxIndexPathPosition::ippOnKey;
    deleted_ = false;
    ref_ = ref;
  }

  [[nodiscard]] const TnxBookmarkHandler& BookmarkHandler() const;
  ErrorCode GetBookmark(MutableBytes bookmark) const;
  // Leaves the path as it is when the bookmark is refused.
  ErrorCode SetToBookmark(Bytes bookmark);

  void FillExceptionData(InxExceptionDataContainer& container) const override;

  // For index engines.

  // Where the engine last saw the entry or its gap. This is only a hint that spares the search from
  // the root: key and number alone tell the position.
  struct Place {
    TnxBlockNumber page = kNoBlock;
    uint32_t slot = 0;
    uint32_t mark = 0;  // of that page
  };
  [[nodiscard]] const Place& FoundAt() const { return place_; }
  // On an entry, or before or behind it. A deleted one keeps its key and number.
  void SetTo(TnxIndexPathPosition position, const std::byte* key, nx::RefNr ref, const Place& place,
             bool deleted = false);
  // The key of the path's record, wherever the path stands.
  ErrorCode BuildKey(const std::byte* record);

 private:
  void SetToEnd(TnxIndexPathPosition end);
  void SetToCrack(TnxIndexPathPosition crack);

  const TnxStaticKeyBstarTreeIndexEngine* index_ = nullptr;
  TnxIndexPathPosition position_ = TnxIndexPathPosition::ippUnknown;
  bool deleted_ = false;
  bool key_valid_ = false;
  nx::RefNr ref_ = 0;
  std::vector<std::byte> key_;  // of the key engine's length
  Place place_;
};

// A path that looks for an entry. As long as it hasn't found one, whatever happens leaves it at an
// end of the table.
class PathSearch {
 public:
  PathSearch(TnxBaseIndexPath& path, bool forward) : path_(path), forward_(forward) {}
  ~PathSearch() {
    if (!found_) forward_ ? path_.SetToEof() : path_.SetToBof();
  }
  PathSearch(const PathSearch&) = delete;
  PathSearch& operator=(const PathSearch&) = delete;

  void Found() { found_ = true; }

 private:
  TnxBaseIndexPath& path_;
  bool forward_;
  bool found_ = false;
};

}  // namespace nx
