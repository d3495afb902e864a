#pragma once

#include <cstdint>
#include <vector>

#include "engine/interface/cursor_types.h"
#include "engine/server/cursor/scattered_keys.h"

namespace nx {

// The code that a move in this direction gets at the end.
constexpr ErrorCode EndOfTable(bool forward) {
  return forward ? ErrorCode::kEndOfTable : ErrorCode::kBeginningOfTable;
}
inline void MoveToEnd(TnxBaseIndexPath& path, bool forward) {
  forward ? path.SetToEof() : path.SetToBof();
}

// Moves the path to the crack from which a move in this direction meets the record again.
inline void StandBefore(TnxBaseIndexPath& path, bool forward) {
  forward ? path.SetToCrackBefore() : path.SetToCrackAfter();
}

// Where a cursor stands: its place, the order in which it goes through the table, and its range.
// The order is that of an index or, without one, the order in which the records are stored.
//
// A copy is a position of its own. Searches need an index, a transaction or none to read with, and
// the filter on keys, which may be null. Each search opens its scopes itself.
class CursorPosition {
 public:
  using Engine = TnxStaticKeyBstarTreeIndexEngine;

  // Before the first record, without a range.
  explicit CursorPosition(const Engine* engine = nullptr);

  [[nodiscard]] const Engine* Index() const { return path.IndexEngine(); }
  [[nodiscard]] int32_t Number() const {
    return Index() == nullptr ? -1 : static_cast<int32_t>(Index()->IndexNumber());
  }
  // Keeps place and range with another engine of the same index.
  void ChangeEngine(const Engine& engine);

  // Writes a key into the buffer, and gives the buffer the length of a key. Returns
  // kNoAssociatedIndex without an index, and kInvalidParameter for data that are too short. The
  // index's own filter isn't asked.
  ErrorCode MakeKey(const KeyValue& value, uint32_t record_length,
                    std::vector<std::byte>& key) const;
  ErrorCode CompareKeys(const KeyValue& a, const KeyValue& b, uint32_t record_length, int& order);

  // Makes the key that the next two functions look for.
  ErrorCode SetWanted(const KeyValue& key, uint32_t record_length);
  // Goes to the key that the action asks for, and stops on the crack from which a move in the
  // direction of the search meets it. kRecordNotFound when only an equal key would do.
  ErrorCode GoToWanted(const TnxBaseTransaction* transaction, TnxSearchKeyAction action,
                       const TnxBaseFilterEngine* key_filter);
  // Goes to the first or the next entry of the range that has this key.
  [[nodiscard]] bool NextWanted(const TnxBaseTransaction* transaction,
                                const TnxBaseFilterEngine* key_filter, bool forward, bool first);

  // kRecordLockFailed when the record's key is outside the range, or the index or the filter
  // refuses it.
  ErrorCode CheckSees(const std::byte* record, RefNr ref, const TnxBaseFilterEngine* key_filter);
  [[nodiscard]] bool SeesKey(const std::byte* key, const TnxBaseFilterEngine* key_filter) const {
    return SideOf(key) == 0 && Passes(key_filter, key);
  }

  [[nodiscard]] bool HasRange() const { return start.riValid || end.riValid; }
  ErrorCode SetRange(const RangeEnd& from, const RangeEnd& to, uint32_t record_length);
  // The same with keys of the index.
  void SetRange(const TnxRangeInfo& from, const TnxRangeInfo& to) {
    at_start_ = at_end_ = nullptr;
    start = from;
    end = to;
    path.SetToBof();
  }
  void ResetRange() {
    at_start_ = at_end_ = nullptr;
    start.riValid = end.riValid = false;
  }
  // Between the ends that RangeForIndex gives, there may be keys that don't belong to the range.
  [[nodiscard]] bool RangeHasGaps() const { return at_start_ != nullptr || at_end_ != nullptr; }
  [[nodiscard]] IndexSelection RangeForIndex() const;
  // -1 for a key before the range, 1 for one behind it, else 0.
  [[nodiscard]] int SideOf(const std::byte* key) const;
  // Moves a path that is outside the range to the end of the table on that side.
  void Clamp();

  void FillExceptionData(InxExceptionDataContainer& container) const;

  TnxBaseIndexPath path;
  TnxRangeInfo start;
  TnxRangeInfo end;

 private:
  [[nodiscard]] bool FindWanted(const TnxBaseTransaction* transaction, TnxSearchKeyAction action,
                                const TnxBaseFilterEngine* key_filter);
  [[nodiscard]] bool StepToWanted(const TnxBaseTransaction* transaction,
                                  const TnxBaseFilterEngine* key_filter, bool forward);

  // Null where keys that equal the end of the range stand together.
  ScatteredKeys::Pointer at_start_;
  ScatteredKeys::Pointer at_end_;

  // The key that was made last, and how much of it counts. The second buffer is for comparisons.
  TnxRangeInfo wanted_;
  std::vector<std::byte> other_key_;
  ScatteredKeys::Pointer scattered_wanted_;  // of the key that was wanted last
};

}  // namespace nx
