#pragma once

#include <cstdint>
#include <vector>

#include "engine/interface/cursor_types.h"
#include "engine/storage/index/index_engine.h"

namespace nx {

// What a move in this direction ends with, and where.
constexpr ErrorCode EndOfTable(bool forward) {
  return forward ? ErrorCode::kEndOfTable : ErrorCode::kBeginningOfTable;
}
inline void MoveToEnd(TnxBaseIndexPath& path, bool forward) {
  forward ? path.SetToEof() : path.SetToBof();
}

// On the crack from which a move in this direction meets the path's record.
inline void StandBefore(TnxBaseIndexPath& path, bool forward) {
  forward ? path.SetToCrackBefore() : path.SetToCrackAfter();
}

// The order in which a cursor goes through its table, with its place in it and its range: an index,
// or none for the order in which the records are stored.
class CursorIndex {
 public:
  using Engine = TnxStaticKeyBstarTreeIndexEngine;

  // Before the first record, without a range.
  explicit CursorIndex(const Engine* engine = nullptr);

  [[nodiscard]] const Engine* Index() const { return path.IndexEngine(); }
  [[nodiscard]] int32_t Number() const {
    return Index() == nullptr ? -1 : static_cast<int32_t>(Index()->IndexNumber());
  }
  // Keeps place and range with another engine of the same index.
  void ChangeEngine(const Engine& engine);

  // Into the buffer, which has a key's length afterwards. Refuses with kNoAssociatedIndex, or
  // kInvalidParameter for data that are too short. The index's own filter isn't asked.
  ErrorCode MakeKey(const KeyValue& value, uint32_t record_length,
                    std::vector<std::byte>& key) const;

  [[nodiscard]] bool HasRange() const { return start.riValid || end.riValid; }
  ErrorCode SetRange(const RangeEnd& from, const RangeEnd& to, uint32_t record_length);
  void ResetRange() { start.riValid = end.riValid = false; }
  // -1 for a key before the range, 1 for one behind it, else 0.
  [[nodiscard]] int SideOf(const std::byte* key) const;
  // A path outside the range goes to the end of the table on that side.
  void Clamp();

  void FillExceptionData(InxExceptionDataContainer& container) const;

  TnxBaseIndexPath path;
  TnxRangeInfo start;
  TnxRangeInfo end;
};

}  // namespace nx
