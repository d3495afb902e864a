#pragma once

#include <cstdint>

#include "engine/base/bytes.h"
#include "engine/base/error_code.h"
#include "engine/base/value/field_types.h"
#include "engine/base/value/variant.h"
#include "engine/dictionary/descriptor/table_descriptor.h"

namespace nx {

class TnxBaseKeyEngine;

// A position in an index, as it is kept in a bookmark.
struct BookmarkPlace {
  TnxIndexPathPosition position = TnxIndexPathPosition::ippUnknown;
  bool deleted = false;  // the record that the path stood on is gone
  int64_t ref = 0;
  const std::byte* key = nullptr;  // of the key engine's length; missing when it isn't known
};

// Writes, reads and orders the bookmarks of one index.
//
// Bookmarks come back from clients, so nothing in one is used before its size, index, key length
// and checksum were found right; whatever is wrong is kBookmarkMismatch. Any number of threads may
// use a handler. Its layout:
//
//    0  4  checksum of all that follows
//    4  4  number of the index, -1 without one
//    8  1  TnxIndexPathPosition
//    9  1  1: the key is valid
//   10  1  1: the record was deleted
//   11  1  0
//   12  8  reference number of the record
//   20  4  length of the key
//   24     the key, cleared when it isn't valid
class TnxBookmarkHandler {
 public:
  // Without an index for cursors that follow none.
  TnxBookmarkHandler() = default;
  TnxBookmarkHandler(int32_t index, const TnxBaseKeyEngine& key_engine)
      : index_(index), key_engine_(&key_engine) {}

  [[nodiscard]] uint32_t BookmarkSize() const;

  // kInvalidParameter when the buffer is too small.
  ErrorCode WriteBookmark(const BookmarkPlace& place, MutableBytes bookmark) const;
  // The place's key stays in the bookmark.
  ErrorCode ReadBookmark(Bytes bookmark, BookmarkPlace& place) const;

  ErrorCode CheckBookmark(Bytes bookmark) const;
  // `order` becomes -1, 0 or 1.
  ErrorCode CompareBookmarks(Bytes a, Bytes b, int& order) const;
  // The key, or the reference number without an index; null at both ends of the table.
  ErrorCode BookmarkAsVariant(Bytes bookmark, Variant& value) const;

 private:
  int32_t index_ = -1;
  const TnxBaseKeyEngine* key_engine_ = nullptr;
};

}  // namespace nx
