/*
 * Packs a position in an index into a flat run of bytes with a checksum, and turns such bytes back
 * into a position, an order or a value. Comparing and converting both go through ReadBookmark,
 * which relies on CheckBookmark, so no field is interpreted before the whole has matched this
 * handler's index and key length. Keys are opaque here: the key engine gives their length, clears,
 * compares and converts them. Without an engine the key part is empty and the reference number
 * alone tells records apart.
 */
#include "engine/dictionary/key/bookmark.h"

#include <algorithm>

#include "engine/base/hash.h"
#include "engine/dictionary/key/key_engine.h"

namespace nx {
namespace {

constexpr size_t kIndex = 4;
constexpr size_t kPosition = 8;
constexpr size_t kKeyValid = 9;
constexpr size_t kDeleted = 10;
constexpr size_t kRef = 12;
constexpr size_t kKeyLength = 20;
constexpr size_t kKey = kBookmarkHeader;

// Leaves out its own four bytes. The span must end exactly where the bookmark does, since any byte
// behind it would change the result.
uint32_t Checksum(Bytes bookmark) { return nxHashBytes(bookmark.subspan(kIndex)); }

// Orders the positions just before a record, on it and just behind it.
int CrackOrder(TnxIndexPathPosition position) {
  if (position == TnxIndexPathPosition::ippOnCrackBefore) return -1;
  return position == TnxIndexPathPosition::ippOnCrackAfter ? 1 : 0;
}

// Orders the beginning and the end of the table around every other position.
int EndOrder(TnxIndexPathPosition position) {
  if (position == TnxIndexPathPosition::ippBof) return -1;
  return position == TnxIndexPathPosition::ippEof ? 1 : 0;
}

}  // namespace

uint32_t TnxBookmarkHandler::BookmarkSize() const {
  return kKey + (key_engine_ == nullptr ? 0 : key_engine_->KeyLength());
}

ErrorCode TnxBookmarkHandler::WriteBookmark(const BookmarkPlace& place,
                                            MutableBytes bookmark) const {
  const uint32_t size = BookmarkSize();
  if (bookmark.size() < size) return ErrorCode::kInvalidParameter;
  bookmark = bookmark.first(size);
  // Also sets the unused byte 11, which no later line writes; leftovers there would give equal
  // places different checksums. The key needs no filling, as it is overwritten in full below.
  std::ranges::fill(bookmark.first(kKey), std::byte{0});
  Store<int32_t>(bookmark, kIndex, index_);
  Store<TnxIndexPathPosition>(bookmark, kPosition, place.position);
  Store<uint8_t>(bookmark, kKeyValid, place.key != nullptr ? 1 : 0);
  Store<uint8_t>(bookmark, kDeleted, place.deleted ? 1 : 0);
  Store<int64_t>(bookmark, kRef, place.ref);
  Store<uint32_t>(bookmark, kKeyLength, size - kKey);
  if (key_engine_ != nullptr) {
    std::byte* key = bookmark.data() + kKey;
    if (place.key != nullptr) {
      std::memcpy(key, place.key, size - kKey);
    } else {
      // A cleared key keeps the bytes independent of what the buffer held before.
      key_engine_->ClearKey(key);
    }
  }
  // Has to come last, because it covers everything stored above.
  Store<uint32_t>(bookmark, 0, Checksum(bookmark));
  return ErrorCode::kSuccess;
}

ErrorCode TnxBookmarkHandler::CheckBookmark(Bytes bookmark) const {
  const uint32_t size = BookmarkSize();
  // The size is tested first so that the loads stay within the buffer. A longer buffer is
  // accepted, and what lies behind the first `size` bytes is ignored.
  const bool matches = bookmark.size() >= size && Load<int32_t>(bookmark, kIndex) == index_ &&
                       Load<uint32_t>(bookmark, kKeyLength) == size - kKey &&
                       Load<uint32_t>(bookmark) == Checksum(bookmark.first(size));
  return matches ? ErrorCode::kSuccess : ErrorCode::kBookmarkMismatch;
}

ErrorCode TnxBookmarkHandler::ReadBookmark(Bytes bookmark, BookmarkPlace& place) const {
  const ErrorCode error = CheckBookmark(bookmark);
  if (error != ErrorCode::kSuccess) return error;
  const auto position = Load<uint8_t>(bookmark, kPosition);
  // Checked as a plain number before the cast. Up to here `place` is untouched, so a refused
  // bookmark leaves it as it was.
  if (position > static_cast<uint8_t>(TnxIndexPathPosition::ippEof))
    return ErrorCode::kBookmarkMismatch;
  place.position = static_cast<TnxIndexPathPosition>(position);
  place.deleted = Load<uint8_t>(bookmark, kDeleted) != 0;
  place.ref = Load<int64_t>(bookmark, kRef);
  // Without a key engine there are no key bytes to point at, whatever the flag says.
  const bool has_key = key_engine_ != nullptr && Load<uint8_t>(bookmark, kKeyValid) != 0;
  place.key = has_key ? bookmark.data() + kKey : nullptr;
  return ErrorCode::kSuccess;
}

// Sorts by end of table, key, reference number and crack, in that order. `order` may already be
// written when an error is returned, so it counts only with kSuccess.
ErrorCode TnxBookmarkHandler::CompareBookmarks(Bytes a, Bytes b, int& order) const {
  BookmarkPlace x;
  BookmarkPlace y;
  for (const auto& [bookmark, place] : {std::pair(a, &x), std::pair(b, &y)}) {
    const ErrorCode error = ReadBookmark(bookmark, *place);
    if (error != ErrorCode::kSuccess) return error;
  }
  using enum TnxIndexPathPosition;
  if (x.position == ippUnknown) return ErrorCode::kBookmarkMismatch;
  order = CompareNumbers(EndOrder(x.position), EndOrder(y.position));
  // An end needs neither a key nor a known position on the other side: ippBof against ippUnknown
  // gives -1.
  if (EndOrder(x.position) != 0) return ErrorCode::kSuccess;
  if (y.position == ippUnknown) return ErrorCode::kBookmarkMismatch;
  if (order != 0) return ErrorCode::kSuccess;

  if (key_engine_ != nullptr) {
    if (x.key == nullptr || y.key == nullptr) return ErrorCode::kBookmarkMismatch;
    order = key_engine_->CompareKey(x.key, y.key);
  }
  if (order == 0) order = CompareNumbers(x.ref, y.ref);
  // Reached only for the same record, so a position just behind reference 1 still precedes
  // reference 2 under an equal key.
  if (order == 0) order = CompareNumbers(CrackOrder(x.position), CrackOrder(y.position));
  return ErrorCode::kSuccess;
}

ErrorCode TnxBookmarkHandler::BookmarkAsVariant(Bytes bookmark, Variant& value) const {
  // Stays empty on failure, which callers can tell from the Null of both ends.
  value = Variant();
  BookmarkPlace place;
  const ErrorCode error = ReadBookmark(bookmark, place);
  if (error != ErrorCode::kSuccess) return error;
  if (EndOrder(place.position) != 0) {
    value = Variant::Null();
  } else if (place.position == TnxIndexPathPosition::ippUnknown) {
    return ErrorCode::kBookmarkMismatch;
  } else if (key_engine_ == nullptr) {
    value = Variant(place.ref);
  } else if (place.key == nullptr) {
    return ErrorCode::kBookmarkMismatch;
  } else {
    // Field -1 asks for the key as a whole.
    value = key_engine_->KeyAsVariant(place.key, -1);
  }
  return ErrorCode::kSuccess;
}

}  // namespace nx
