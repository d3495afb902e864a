#include "engine/server/cursor/cursor_position.h"

#include <cstring>

#include "engine/server/cursor/cursor_operations.h"

namespace nx {

CursorPosition::CursorPosition(const Engine* engine) {
  if (engine != nullptr) path = TnxBaseIndexPath(*engine);
  path.SetToBof();
}

void CursorPosition::ChangeEngine(const Engine& engine) {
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
  if (value.data.size() < (value.direct ? keys.KeyLength() : record_length))
    return ErrorCode::kInvalidParameter;
  key.resize(keys.KeyLength());
  if (!value.direct)
    return keys.BuildKey(value.data.data(), 0, key.data(), /*ignore_filters=*/true);
  std::memcpy(key.data(), value.data.data(), key.size());
  return ErrorCode::kSuccess;
}

ErrorCode CursorPosition::CompareKeys(const KeyValue& a, const KeyValue& b, uint32_t record_length,
                                      int& order) {
  order = 0;
  ErrorCode error = MakeKey(a, record_length, key_);
  if (!IsError(error)) error = MakeKey(b, record_length, other_key_);
  if (!IsError(error))
    order = Index()->KeyEngine().CompareKey(key_.data(), other_key_.data(), a.field_count,
                                            a.partial_length);
  return error;
}

ErrorCode CursorPosition::SetWanted(const KeyValue& key, uint32_t record_length) {
  field_count_ = key.field_count;
  partial_length_ = key.partial_length;
  return MakeKey(key, record_length, key_);
}

ErrorCode CursorPosition::GoToWanted(const TnxBaseTransaction* transaction,
                                     TnxSearchKeyAction action,
                                     const TnxBaseFilterEngine* key_filter) {
  using enum TnxSearchKeyAction;
  const bool forward = action < skaEqualLast || action >= skaAnyEqual;
  if (Index()->FindKey(transaction, {key_.data(), field_count_, partial_length_}, action,
                       key_filter, path)) {
    Clamp();
  } else {
    MoveToEnd(path, forward);
  }
  if (!path.IsOnKey() && (action == skaEqualFirst || action == skaEqualLast))
    return ErrorCode::kRecordNotFound;
  StandBefore(path, forward);
  return ErrorCode::kSuccess;
}

bool CursorPosition::NextWanted(const TnxBaseTransaction* transaction,
                                const TnxBaseFilterEngine* key_filter, bool forward, bool first) {
  using enum TnxSearchKeyAction;
  const bool found =
      first ? Index()->FindKey(transaction, {key_.data(), field_count_, partial_length_},
                               forward ? skaEqualFirst : skaEqualLast, key_filter, path)
            : Index()->Step(transaction, {.key_filter = key_filter}, forward, path) &&
                  Index()->KeyEngine().CompareKey(path.Key(), key_.data(), field_count_,
                                                  partial_length_) == 0;
  return found && (!HasRange() || SideOf(path.Key()) == 0);
}

ErrorCode CursorPosition::CheckSees(const std::byte* record, RefNr ref,
                                    const TnxBaseFilterEngine* key_filter) {
  if (Index() == nullptr) return ErrorCode::kSuccess;
  key_.resize(Index()->KeyEngine().KeyLength());
  const ErrorCode built = Index()->KeyEngine().BuildKey(record, ref, key_.data());
  if (IsError(built) && built != kNotIndexed) return built;
  return built != kNotIndexed && SeesKey(key_.data(), key_filter) ? ErrorCode::kSuccess
                                                                  : ErrorCode::kRecordLockFailed;
}

ErrorCode CursorPosition::SetRange(const RangeEnd& from, const RangeEnd& to,
                                   uint32_t record_length) {
  ResetRange();
  if (Index() == nullptr) return ErrorCode::kNoAssociatedIndex;
  const auto make = [&](const KeyValue& given, TnxRangeInfo& range) {
    return given.data.empty() ? ErrorCode::kSuccess : MakeKey(given, record_length, range.riKey);
  };
  if (const ErrorCode error = make(from.key, start); error != ErrorCode::kSuccess) return error;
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
  path.SetToBof();
  return ErrorCode::kSuccess;
}

int CursorPosition::SideOf(const std::byte* key) const {
  const auto is_beyond = [&](const TnxRangeInfo& range, int side) {
    if (!range.riValid) return false;
    const int order = Index()->KeyEngine().CompareKey(key, range.riKey.data(), range.riFieldCount,
                                                      range.riPartitial);
    return order == 0 ? range.riExclusive : order * side > 0;
  };
  return is_beyond(start, -1) ? -1 : is_beyond(end, 1) ? 1 : 0;
}

void CursorPosition::Clamp() {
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
    if (info->riValid)
      Index()->KeyEngine().KeyAsExceptionData(info->riKey.data(), data.AddContainer("Key"));
  }
}

}  // namespace nx
