#include "engine/server/pairs_testing.h"

namespace nx {

using enum TnxLockType;

Pairs::~Pairs() {
  // A cancel refuses one attempt.
  while (CodeOf([this] { (void)cursor_->Close(); }) == ErrorCode::kTimeout) {
  }
}

std::vector<std::byte> Pairs::Record(int32_t id, int32_t value) const {
  std::vector<std::byte> record(record_.size());  // no field is null
  Store<int32_t>(record.data(), id);
  Store<int32_t>(record.data() + 4, value);
  return record;
}

std::optional<int32_t> Pairs::Get(int32_t id) {
  const ErrorCode result = cursor_->RecordGetForKey({Record(id)}, record_, true, true);
  if (result == ErrorCode::kRecordNotFound) return std::nullopt;
  nxCheckErrorCode(result);
  return ValueOf(record_.data());
}

void Pairs::Put(int32_t id, int32_t value) {
  std::vector<std::byte> record = Record(id, value);
  if (!Get(id)) return nxCheckErrorCode(cursor_->RecordInsert(nxltNoLock, record));
  nxCheckErrorCode(cursor_->RecordGet(nxltWriteLock, record_));
  nxCheckErrorCode(cursor_->RecordModify(record, true));
}

void Pairs::Erase(int32_t id) {
  if (Get(id)) nxCheckErrorCode(cursor_->RecordDelete(record_));
}

Pairs::Map Pairs::Walk(int32_t first, int32_t last, bool forward) {
  nxCheckErrorCode(cursor_->RangeSet({{Record(first)}}, {{Record(last)}}));
  if (!forward) nxCheckErrorCode(cursor_->SetToEnd());
  Map pairs;
  for (;;) {
    const ErrorCode result = forward ? cursor_->RecordGetNext(nxltNoLock, record_)
                                     : cursor_->RecordGetPrior(nxltNoLock, record_);
    if (result == ErrorCode::kEndOfTable || result == ErrorCode::kBeginningOfTable) break;
    nxCheckErrorCode(result);
    pairs[Load<int32_t>(record_.data())] = ValueOf(record_.data());
  }
  nxCheckErrorCode(cursor_->RangeReset());
  return pairs;
}

Pairs::Map Pairs::Batch() {
  TnxMemoryStream batch;
  nxCheckErrorCode(cursor_->SetToBegin());
  nxCheckErrorCode(cursor_->RecordGetBatch(INT32_MAX, {}, batch, 0, true));
  const Bytes bytes = batch.Memory();
  if (const ErrorCode end{Load<uint32_t>(bytes.data())}; end != ErrorCode::kEndOfTable)
    nxCheckErrorCode(end);
  Map pairs;
  const std::byte* entry = bytes.data() + 8;
  for (auto count = Load<uint32_t>(bytes.data() + 4); count > 0; --count) {
    pairs[Load<int32_t>(entry + 4)] = ValueOf(entry + 4);
    entry += 4 + record_.size();
  }
  return pairs;
}

}  // namespace nx
