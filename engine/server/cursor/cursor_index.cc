/*
 * Keeps a cursor's place in an index together with a range, whose two ends are stored as keys.
 * SetRange builds these keys with MakeKey and puts the path at the beginning; SideOf compares a
 * key with them, and Clamp uses that to move a path out of the range to an end of the table.
 * Resetting the range only clears the valid flags, so the key buffers mean nothing unless their
 * flag is set.
 */
#include "engine/server/cursor/cursor_index.h"

#include <cstring>

namespace nx {

CursorIndex::CursorIndex(const Engine* engine) {
  // Without an engine the path stays without an index, which stands for the order in which the
  // records are stored.
  if (engine != nullptr) path = TnxBaseIndexPath(*engine);
  path.SetToBof();
}

void CursorIndex::ChangeEngine(const Engine& engine) {
  std::vector<std::byte> bookmark(path.BookmarkHandler().BookmarkSize());
  // The old path's place is written in the new engine's form, with a key only if the path has a
  // valid one. This has to come before the path is replaced, since place and key are read from it.
  // The range isn't touched, as its keys fit any engine of the same index.
  nxCheckErrorCode(engine.BookmarkHandler().WriteBookmark(
      {path.Position(), path.IsDeleted(), path.RefNr(), path.KeyValid() ? path.Key() : nullptr},
      bookmark));
  path = TnxBaseIndexPath(engine);
  nxCheckErrorCode(path.SetToBookmark(bookmark));
}

ErrorCode CursorIndex::MakeKey(const KeyValue& value, uint32_t record_length,
                               std::vector<std::byte>& key) const {
  if (Index() == nullptr) return ErrorCode::kNoAssociatedIndex;
  const TnxBaseKeyEngine& keys = Index()->KeyEngine();
  // Direct data are a finished key and need only a key's length; otherwise they are a record from
  // which the key is built.
  if (value.data.size() < (value.direct ? keys.KeyLength() : record_length))
    return ErrorCode::kInvalidParameter;
  key.resize(keys.KeyLength());
  if (!value.direct) return keys.BuildKey(value.data.data(), 0, key.data(), true);
  std::memcpy(key.data(), value.data.data(), key.size());
  return ErrorCode::kSuccess;
}

ErrorCode CursorIndex::SetRange(const RangeEnd& from, const RangeEnd& to, uint32_t record_length) {
  // Comes first, so that a refused range leaves the cursor without one. The ends become valid only
  // after both keys are made.
  ResetRange();
  if (Index() == nullptr) return ErrorCode::kNoAssociatedIndex;
  const auto make = [&](const KeyValue& given, TnxRangeInfo& range) {
    return given.data.empty() ? ErrorCode::kSuccess : MakeKey(given, record_length, range.riKey);
  };
  if (const ErrorCode error = make(from.key, start); error != ErrorCode::kSuccess) return error;
  // Both ends were given the same data, so the key is copied instead of built twice. Field count,
  // partial length and inclusiveness may still differ.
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
    // An end without data is open and excludes nothing.
    range.riValid = !given.key.data.empty();
  };
  describe(from, start);
  describe(to, end);
  path.SetToBof();
  return ErrorCode::kSuccess;
}

int CursorIndex::SideOf(const std::byte* key) const {
  const auto is_beyond = [&](const TnxRangeInfo& range, int side) {
    if (!range.riValid) return false;
    const int order = Index()->KeyEngine().CompareKey(key, range.riKey.data(), range.riFieldCount,
                                                      range.riPartitial);
    // The side turns the comparison round for the start. With a start of 10, key 7 compares as -1,
    // times -1 gives 1, and so lies beyond it. A key equal to an end is beyond it only if that end
    // is exclusive.
    return order == 0 ? range.riExclusive : order * side > 0;
  };
  return is_beyond(start, -1) ? -1 : is_beyond(end, 1) ? 1 : 0;
}

void CursorIndex::Clamp() {
  // Only a path that is inside the table and knows its key can be compared.
  if (!HasRange() || !path.IsInside() || !path.KeyValid()) return;
  const int side = SideOf(path.Key());
  if (side != 0) MoveToEnd(path, side > 0);
}

void CursorIndex::FillExceptionData(InxExceptionDataContainer& container) const {
  container.AddObject("IndexPath", path);
  InxExceptionDataContainer& range = container.AddContainer("Range");
  for (const auto& [name, info] : {std::pair("Start", &start), std::pair("End", &end)}) {
    InxExceptionDataContainer& data = range.AddContainer(name);
    data.AddBoolean("Valid", info->riValid);
    data.AddInteger("FieldCount", info->riFieldCount);
    data.AddInteger("Partitial", info->riPartitial);
    data.AddBoolean("Exclusive", info->riExclusive);
    if (info->riValid)
      Index()->KeyEngine().KeyAsExceptionData(info->riKey.data(), data.AddContainer("Key"));
  }
}

}  // namespace nx
