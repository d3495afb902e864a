/*
 * Holds a cursor's place in an index, or in the stored order without one, and finds keys and
 * checks ranges for it. SetWanted builds a key, then GoToWanted or NextWanted moves the path to
 * it, and SideOf tells whether the result lies between start and end. Keys that match a partial
 * key may stand apart in the index, so those cases go through ScatteredKeys instead of one plain
 * comparison. CompareKeys and CheckSees build into wanted_.riKey as well, so a search after them
 * needs SetWanted again.
 */
#include "engine/server/cursor/cursor_position.h"

#include <cstring>

#include "engine/dictionary/filter/filter_engine.h"
#include "engine/server/cursor/cursor_operations.h"

namespace nx {

CursorPosition::CursorPosition(const Engine* engine) {
  if (engine != nullptr) path = TnxBaseIndexPath(*engine);
  path.SetToBof();
}

void CursorPosition::ChangeEngine(const Engine& engine) {
  // The bookmark has to be written before the path is replaced, because the assignment drops the
  // old position. The range stays untouched, as its keys fit another engine of the same index.
  std::vector<std::byte> bookmark(path.BookmarkHandler().BookmarkSize());
  nxCheckErrorCode(engine.BookmarkHandler().WriteBookmark(
      {path.Position(), path.IsDeleted(), path.RefNr(), path.KeyValid() ? path.Key() : nullptr},
      bookmark));
  path = TnxBaseIndexPath(engine);
  nxCheckErrorCode(path.SetToBookmark(bookmark));
}

ErrorCode CursorPosition::MakeKey(const KeyValue& value, uint32_t record_length,
                                  std::vector<std::byte>& key) const {
  if (Index() == nullptr) return ErrorCode::kNoAssociatedIndex;
  const TnxBaseKeyEngine& keys = Index()->KeyEngine();
  // Direct data must hold a whole key, other data a whole record from which BuildKey takes the
  // fields. Longer data pass, and a direct key is cut to the key length.
  if (value.data.size() < (value.direct ? keys.KeyLength() : record_length))
    return ErrorCode::kInvalidParameter;
  key.resize(keys.KeyLength());
  if (!value.direct)
    return keys.BuildKey(value.data.data(), 0, key.data(), /*ignore_filters=*/true);
  std::memcpy(key.data(), value.data.data(), key.size());
  return ErrorCode::kSuccess;
}

// Both keys need buffers of their own, as they are compared after both are built. How much of them
// counts is taken from a alone; the field count and partial length of b aren't read. On failure
// order stays 0, which looks like equality, so the error must be checked first.
ErrorCode CursorPosition::CompareKeys(const KeyValue& a, const KeyValue& b, uint32_t record_length,
                                      int& order) {
  order = 0;
  ErrorCode error = MakeKey(a, record_length, wanted_.riKey);
  if (!IsError(error)) error = MakeKey(b, record_length, other_key_);
  if (!IsError(error))
    order = Index()->KeyEngine().CompareKey(wanted_.riKey.data(), other_key_.data(), a.field_count,
                                            a.partial_length);
  return error;
}

ErrorCode CursorPosition::SetWanted(const KeyValue& key, uint32_t record_length) {
  wanted_.riFieldCount = key.field_count;
  wanted_.riPartitial = key.partial_length;
  const ErrorCode error = MakeKey(key, record_length, wanted_.riKey);
  // MakeKey fails without an index, so this test also keeps the other branch from using a null
  // Index().
  if (key.partial_length == 0 || IsError(error)) {
    scattered_wanted_ = nullptr;
  } else {
    scattered_wanted_ = ScatteredKeys::Find(Index()->KeyEngine(), wanted_, scattered_wanted_);
  }
  return error;
}

// Without scattered keys the index does the whole search. Otherwise the path goes to one end of
// the table and steps to the nearest key that begins like the wanted one. For skaGreater that is a
// step back from the end to the last such key, then one step forward to the key behind it;
// skaSmaller mirrors this, and skaEqualFirst stops at the first match.
bool CursorPosition::FindWanted(const TnxBaseTransaction* transaction, TnxSearchKeyAction action,
                                const TnxBaseFilterEngine* key_filter) {
  using enum TnxSearchKeyAction;
  const auto find = [&](const TnxRangeInfo& key) {
    return Index()->FindKey(transaction, key.Key(), action, key_filter, path);
  };
  if (scattered_wanted_ == nullptr) return find(wanted_);

  // "Greater" means behind the last key that begins so, and "smaller" before the first one.
  const bool greater = action == skaGreater || action == skaAnyGreater;
  const bool smaller = action == skaSmaller || action == skaAnySmaller;
  const bool from_start = !greater && action != skaEqualLast && action != skaSmallerEqual &&
                          action != skaAnySmallerEqual;
  MoveToEnd(path, !from_start);
  // For greater and smaller the match is a mere landmark, so the filter isn't asked yet. If it
  // refused the last match, an earlier one would be taken, and the step after it could stop on a
  // key that stands between the two.
  if (!StepToWanted(transaction, greater || smaller ? nullptr : key_filter, from_start))
    return find(scattered_wanted_->text);
  return (!greater && !smaller) ||
         Index()->Step(transaction, {.key_filter = key_filter}, greater, path);
}

// Steps to the next key that begins like the wanted one.
bool CursorPosition::StepToWanted(const TnxBaseTransaction* transaction,
                                  const TnxBaseFilterEngine* key_filter, bool forward) {
  const TnxBaseKeyEngine& keys = Index()->KeyEngine();
  // The first and last scattered keys bound the step, but other keys may lie between them, so each
  // candidate is tested again. The callback refers to locals, so this filter mustn't outlive the
  // call.
  TnxCallbackFilterEngine wanted(
      [&](const std::byte* key) {
        return scattered_wanted_->SideOf(key, keys) == 0 && Passes(key_filter, key);
      },
      keys);
  nxCheckErrorCode(wanted.ActivateFilter(0));
  return Index()->Step(transaction,
                       {&scattered_wanted_->first, &scattered_wanted_->last, nullptr, &wanted},
                       forward, path);
}

ErrorCode CursorPosition::GoToWanted(const TnxBaseTransaction* transaction,
                                     TnxSearchKeyAction action,
                                     const TnxBaseFilterEngine* key_filter) {
  using enum TnxSearchKeyAction;
  // This relies on the order of the enumerators in TnxSearchKeyAction; moving or inserting one can
  // turn the direction of a search.
  const bool forward = action < skaEqualLast || action >= skaAnyEqual;
  if (FindWanted(transaction, action, key_filter)) {
    Clamp();
  } else {
    MoveToEnd(path, forward);
  }
  // This comes after Clamp, so an equal key outside the range counts as not found too. The path is
  // then left at an end of the table. The other actions succeed even when they end there.
  if (!path.IsOnKey() && (action == skaEqualFirst || action == skaEqualLast))
    return ErrorCode::kRecordNotFound;
  StandBefore(path, forward);
  return ErrorCode::kSuccess;
}

bool CursorPosition::NextWanted(const TnxBaseTransaction* transaction,
                                const TnxBaseFilterEngine* key_filter, bool forward, bool first) {
  using enum TnxSearchKeyAction;
  const auto step = [&] {
    if (scattered_wanted_ != nullptr) return StepToWanted(transaction, key_filter, forward);
    // Entries that equal the wanted key stand together here, so the first different one ends the
    // walk. The path has moved onto it by then.
    return Index()->Step(transaction, {.key_filter = key_filter}, forward, path) &&
           Index()->KeyEngine().CompareKey(path.Key(), wanted_.riKey.data(), wanted_.riFieldCount,
                                           wanted_.riPartitial) == 0;
  };
  const bool found =
      first ? FindWanted(transaction, forward ? skaEqualFirst : skaEqualLast, key_filter) : step();
  return found && (!HasRange() || SideOf(path.Key()) == 0);
}

ErrorCode CursorPosition::CheckSees(const std::byte* record, RefNr ref,
                                    const TnxBaseFilterEngine* key_filter) {
  if (Index() == nullptr) return ErrorCode::kSuccess;
  // This borrows the buffer of the wanted key and overwrites what SetWanted made.
  std::vector<std::byte>& key = wanted_.riKey;
  key.resize(Index()->KeyEngine().KeyLength());
  const ErrorCode built = Index()->KeyEngine().BuildKey(record, ref, key.data());
  // Here BuildKey does ask the index's own filter. A refusal means that the record isn't seen,
  // which is an answer and no failure; other errors go back to the caller as they are.
  if (IsError(built) && built != kNotIndexed) return built;
  const bool seen = built != kNotIndexed && SeesKey(key.data(), key_filter);
  return seen ? ErrorCode::kSuccess : nxSetMessage(ErrorCode::kRecordLockFailed, {});
}

ErrorCode CursorPosition::SetRange(const RangeEnd& from, const RangeEnd& to,
                                   uint32_t record_length) {
  // The old range goes first, so a failure further down leaves the cursor with no range and not
  // with half of a new one.
  ResetRange();
  if (Index() == nullptr) return ErrorCode::kNoAssociatedIndex;
  const auto make = [&](const KeyValue& given, TnxRangeInfo& range) {
    // Empty data mean an open end: no key is built, and describe marks the end as not valid.
    return given.data.empty() ? ErrorCode::kSuccess : MakeKey(given, record_length, range.riKey);
  };
  if (const ErrorCode error = make(from.key, start); error != ErrorCode::kSuccess) return error;
  // When both ends are given by the same bytes, the key is built once and copied. Field count,
  // partial length and inclusion may still differ, so describe runs for each end.
  if (to.key.data.data() == from.key.data.data() && to.key.data.size() == from.key.data.size() &&
      to.key.direct == from.key.direct) {
    end.riKey = start.riKey;
  } else if (const ErrorCode error = make(to.key, end); error != ErrorCode::kSuccess) {
    return error;
  }
  const auto describe = [](const RangeEnd& given, TnxRangeInfo& range) {
    range.riFieldCount = given.key.field_count;
    range.riPartitial = given.key.partial_length;
    range.riExclusive = !given.inclusive;
    range.riValid = !given.key.data.empty();
  };
  describe(from, start);
  describe(to, end);
  const auto is_partial = [](const TnxRangeInfo& range) {
    return range.riValid && range.riPartitial != 0;
  };
  const TnxBaseKeyEngine& keys = Index()->KeyEngine();
  if (is_partial(start)) at_start_ = ScatteredKeys::Find(keys, start, nullptr);
  if (is_partial(end)) at_end_ = ScatteredKeys::Find(keys, end, at_start_);
  path.SetToBof();
  return ErrorCode::kSuccess;
}

// The selection points into this object or its scattered keys, so it mustn't be used after the
// range changes or the position is gone.
IndexSelection CursorPosition::RangeForIndex() const {
  return {at_start_ != nullptr ? &at_start_->first : &start,
          at_end_ != nullptr ? &at_end_->last : &end};
}

int CursorPosition::SideOf(const std::byte* key) const {
  const TnxBaseKeyEngine& keys = Index()->KeyEngine();
  const auto is_beyond = [&](const TnxRangeInfo& range, const ScatteredKeys* at_end, int side) {
    if (!range.riValid) return false;
    const int order = at_end != nullptr ? at_end->SideOf(key, keys)
                                        : keys.CompareKey(key, range.riKey.data(),
                                                          range.riFieldCount, range.riPartitial);
    // Multiplying by side lets one test serve both ends. In a range from 2 up to but without 5,
    // key 1 gives order -1 at the start, and -1 * -1 > 0 puts it before the range. Key 5 gives
    // order 0 at the end, where riExclusive puts it behind.
    return order == 0 ? range.riExclusive : order * side > 0;
  };
  return is_beyond(start, at_start_.get(), -1) ? -1 : is_beyond(end, at_end_.get(), 1) ? 1 : 0;
}

void CursorPosition::Clamp() {
  // A path between keys or at an end has no key to compare and stays where it is.
  if (!HasRange() || !path.IsInside() || !path.KeyValid()) return;
  const int side = SideOf(path.Key());
  if (side != 0) MoveToEnd(path, side > 0);
}

void CursorPosition::FillExceptionData(InxExceptionDataContainer& container) const {
  container.AddObject("IndexPath", path);
  InxExceptionDataContainer& range = container.AddContainer("Range");
  for (const auto& [name, info] : {std::pair("Start", &start), std::pair("End", &end)}) {
    InxExceptionDataContainer& data = range.AddContainer(name);
    data.AddBoolean("Valid", info->riValid);
    data.AddInteger("FieldCount", info->riFieldCount);
    data.AddInteger("Partitial", info->riPartitial);
    data.AddBoolean("Exclusive", info->riExclusive);
    // ResetRange clears riValid but leaves the old key bytes, so these are shown for a valid end
    // alone. Without a range there may be no index to describe them either.
    if (info->riValid)
      Index()->KeyEngine().KeyAsExceptionData(info->riKey.data(), data.AddContainer("Key"));
  }
}

}  // namespace nx
