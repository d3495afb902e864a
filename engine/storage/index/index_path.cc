/*
 * Moves a cursor's position between its states and turns it into error codes, bookmarks and
 * exception data. SetToEnd, SetToRecord and SetToBookmark begin with Clear and then fill in what
 * they know, so that nothing stays from the former place. The key buffer keeps its size and its
 * old bytes through Clear, and key_valid_ alone tells whether they count.
 */
#include "engine/storage/index/index_path.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "engine/storage/index/index_engine.h"

namespace nx {

using enum TnxIndexPathPosition;

TnxBaseIndexPath::TnxBaseIndexPath(const TnxStaticKeyBstarTreeIndexEngine& index)
    : index_(&index), key_(index.KeyEngine().KeyLength()) {}

ErrorCode TnxBaseIndexPath::CheckCurrentState() const {
  // Comes first because SetToDeleted leaves the position on a crack, which the switch would report
  // as kNoCurrentRecord.
  if (deleted_) return ErrorCode::kRecordDeleted;
  switch (position_) {
    case ippBof:
      return ErrorCode::kBeginningOfTable;
    case ippOnKey:
      return ErrorCode::kSuccess;
    case ippEof:
      return ErrorCode::kEndOfTable;
    default:
      return ErrorCode::kNoCurrentRecord;
  }
}

void TnxBaseIndexPath::Clear() {
  position_ = ippUnknown;
  deleted_ = false;
  key_valid_ = false;
  ref_ = 0;
  place_ = {};
}

void TnxBaseIndexPath::SetToEnd(TnxIndexPathPosition end) {
  Clear();
  position_ = end;
}

// Keeps number and key, so the path still tells beside which entry it stands. For a deleted
// record, dropping the mark turns the state from kRecordDeleted into kNoCurrentRecord.
void TnxBaseIndexPath::SetToCrack(TnxIndexPathPosition crack) {
  if (!IsInside()) return;
  position_ = crack;
  deleted_ = false;
}

void TnxBaseIndexPath::SetToDeleted() {
  if (!IsOnKey()) return;
  position_ = ippOnCrackBefore;
  deleted_ = true;
}

ErrorCode TnxBaseIndexPath::SetToRecord(const std::byte* record, nx::RefNr ref) {
  Clear();
  // Must precede BuildKey, which hands ref_ to the key engine.
  ref_ = ref;
  const ErrorCode built = BuildKey(record);
  // After kInvalidParameter the path still stands on the number, with key_valid_ false. Any other
  // error leaves the position at ippUnknown.
  if (built != ErrorCode::kSuccess && built != ErrorCode::kInvalidParameter) return built;
  position_ = ippOnKey;
  return ErrorCode::kSuccess;
}

ErrorCode TnxBaseIndexPath::BuildKey(const std::byte* record) {
  if (index_ == nullptr) return ErrorCode::kSuccess;
  const ErrorCode built =
      index_->KeyEngine().BuildKey(record, ref_, key_.data(), /*ignore_filters=*/true);
  key_valid_ = built == ErrorCode::kSuccess;
  return built;
}

const TnxBookmarkHandler& TnxBaseIndexPath::BookmarkHandler() const {
  static const TnxBookmarkHandler standalone;
  return index_ == nullptr ? standalone : index_->BookmarkHandler();
}

ErrorCode TnxBaseIndexPath::GetBookmark(MutableBytes bookmark) const {
  return BookmarkHandler().WriteBookmark(
      {position_, deleted_, ref_, key_valid_ ? key_.data() : nullptr}, bookmark);
}

ErrorCode TnxBaseIndexPath::SetToBookmark(Bytes bookmark) {
  BookmarkPlace place;
  const ErrorCode read = BookmarkHandler().ReadBookmark(bookmark, place);
  if (read != ErrorCode::kSuccess) return read;
  Clear();
  position_ = place.position;
  deleted_ = place.deleted;
  ref_ = place.ref;
  key_valid_ = place.key != nullptr;
  if (key_valid_) std::copy_n(place.key, key_.size(), key_.begin());
  return ErrorCode::kSuccess;
}

void TnxBaseIndexPath::FillExceptionData(InxExceptionDataContainer& container) const {
  // Indexed by the enumerator's value, so the names must stand in the enum's order.
  static constexpr std::array kPositions = {"ippUnknown",      "ippBof",   "ippOnCrackBefore",
                                            "ippOnCrackAfter", "ippOnKey", "ippEof"};
  if (index_ != nullptr) container.AddObject("IndexEngine", *index_);
  container.AddInteger("RefNr", ref_);
  container.AddBoolean("KeyValid", key_valid_);
  if (index_ != nullptr && key_valid_)
    index_->KeyEngine().KeyAsExceptionData(key_.data(), container.AddContainer("Key"));
  container.AddString("Position", kPositions[static_cast<size_t>(position_)]);
  container.AddBoolean("Deleted", deleted_);
}

// Needs no Clear, since it overwrites every field that Clear resets. The key must have key_.size()
// bytes.
void TnxBaseIndexPath::SetTo(TnxIndexPathPosition position, const std::byte* key, nx::RefNr ref,
                             const Place& place, bool deleted) {
  position_ = position;
  deleted_ = deleted;
  key_valid_ = true;
  ref_ = ref;
  std::memmove(key_.data(), key, key_.size());  // may be the path's own
  place_ = place;
}

}  // namespace nx
