// How a remote cursor reads and changes records, also with a filter that works in this process.

#include <fmt/format.h>

#include <algorithm>
#include <optional>

#include "engine/base/scope_exit.h"
#include "engine/base/thread/thread_context.h"
#include "engine/interface/abstract_session.h"
#include "engine/protocol/client/remote_cursor.h"
#include "engine/protocol/client/remote_task_info.h"

namespace nx {
namespace {

using enum ErrorCode;
using enum TnxEngineAction;
using enum TnxLockType;
using enum TnxRecordCountOption;

// The oldest server that can estimate counts.
constexpr int32_t kFirstWithEstimates = 30200;

// The client doesn't learn the numbers of records.
constexpr int64_t kUnknownRecord = 0;
constexpr const std::byte* kNoRecord = nullptr;

void CopyTo(MutableBytes record, const message::RecordRead& read) {
  if (!record.empty()) std::ranges::copy(read.record.Memory(), record.begin());
}

// Runs the work a second time if a cancel has kept it from running the first time.
ErrorCode DespiteCancel(FunctionRef<ErrorCode()> work) {
  const ErrorCode code = work();
  return code == kTimeout ? work() : code;
}

}  // namespace

ErrorCode TnxRemoteCursor::NotWithLocalFilter(std::string_view operation) const {
  return nxSetMessage(kNotSupported,
                      fmt::format("{} is not supported by {} when a local filter is active",
                                  operation, ClassName()));
}

// A request has 16 bits for the length of a record. The longer records of a result travel in
// batches.
ErrorCode TnxRemoteCursor::CheckRecord(Bytes record) const {
  if (record_length_ > UINT16_MAX) return kRecordTooLong;
  return record.size() < record_length_ ? kInvalidParameter : kSuccess;
}

// Reading

ErrorCode TnxRemoteCursor::Fetch(const message::MessageRef& message, message::RecordRead& read,
                                 Bytes buffer) {
  if (!buffer.empty())
    if (const ErrorCode refusal = CheckRecord(buffer); refusal != kSuccess) return refusal;
  const bool wanted = !buffer.empty() || HasLocalFilter();
  if (wanted && record_length_ > UINT16_MAX) return kRecordTooLong;
  read.record_size = wanted ? static_cast<uint16_t>(record_length_) : 0;
  read.bookmark_size = bookmark_size_;
  const ErrorCode code = Send(message);
  const bool fits = read.record.Memory().size() == read.record_size;
  return code != kSuccess || fits ? code : kIncompatibleStream;
}

void TnxRemoteCursor::NoteRead(TnxLockType lock, const std::byte* record) {
  NotifyAfter(eaRecordGet, lock, record, kUnknownRecord);
}

ErrorCode TnxRemoteCursor::RecordGet(TnxLockType lock, MutableBytes record) {
  return InSessionUntimed([&] {
    message::RecordGet read{{lock}};
    const ErrorCode code = Fetch(read, read, record);
    if (code != kSuccess) return code;
    CopyTo(record, read);
    if (!Passes(read.record.Memory())) {
      if (lock != nxltNoLock) (void)SendDespiteCancel(message::RecordLockRelease{});
      return kNoCurrentRecord;
    }
    NoteRead(lock, record.data());
    return kSuccess;
  });
}

template <typename Message>
ErrorCode TnxRemoteCursor::Move(Message read, MutableBytes record, bool patient) {
  std::optional<Ticks> deadline;
  if (filter_timeout_ != 0 && !patient) deadline = NowTicks() + filter_timeout_;
  for (;; CheckThreadTimeout()) {
    const ErrorCode code = Fetch(read, read, record);
    // The server's filters have found nothing in their time. The next request goes on from there.
    if (code == kFilterTimeout && patient) continue;
    if (code != kSuccess) return code;
    if (Passes(read.record.Memory())) break;
    if (read.lock != nxltNoLock) (void)SendDespiteCancel(message::RecordLockRelease{});
    if (deadline && NowTicks() > *deadline) {
      CopyTo(record, read);
      return kFilterTimeout;
    }
    if constexpr (requires { read.first_call; }) read.first_call = false;
  }
  CopyTo(record, read);
  NoteRead(read.lock, record.data());
  return kSuccess;
}

ErrorCode TnxRemoteCursor::RecordGetNext(TnxLockType lock, MutableBytes record) {
  return InSession([&] { return Move(message::RecordGetNext{{lock}}, record); });
}

ErrorCode TnxRemoteCursor::RecordGetPrior(TnxLockType lock, MutableBytes record) {
  return InSession([&] { return Move(message::RecordGetPrior{{lock}}, record); });
}

ErrorCode TnxRemoteCursor::RecordGetForKey(const KeyValue& key, MutableBytes record,
                                           bool match_first, bool first_call) {
  return InSession([&] {
    return Move(message::RecordGetForKey{{}, Sent(key), match_first, first_call}, record);
  });
}

// Changing

template <typename Message>
ErrorCode TnxRemoteCursor::Write(Message message, MutableBytes record) {
  message.record = record;
  message.bookmark_size = bookmark_size_;
  const ErrorCode code = Send(message);
  if (code == kSuccess) TakeStored(record);
  return code;
}

// Copies the record as it is stored now, with default values and the counter's number, into the
// caller's buffer. No later RecordGet is answered with it, since others may have changed the record
// by then. A server that hasn't sent it along leaves the buffer as it is.
void TnxRemoteCursor::TakeStored(MutableBytes record) {
  message::RecordGet stored{{nxltNoLock, static_cast<uint16_t>(record.size()), bookmark_size_}};
  if (link_->Take(Target(), stored) && stored.record.Memory().size() == record.size())
    std::ranges::copy(stored.record.Memory(), record.begin());
}

ErrorCode TnxRemoteCursor::RecordInsert(TnxLockType lock, MutableBytes record) {
  return InSessionUntimed([&] {
    if (const ErrorCode refusal = CheckRecord(record); refusal != kSuccess) return refusal;
    record = record.first(record_length_);
    if (lock != nxltNoLock && !Passes(record)) return nxSetMessage(kRecordLockFailed, {});
    const auto insert = [&] { return Write(message::RecordInsert{{}, lock}, record); };
    return Announced(insert, eaRecordInsert, lock, record.data(), kUnknownRecord);
  });
}

ErrorCode TnxRemoteCursor::RecordModify(MutableBytes record, bool release_lock) {
  return InSessionUntimed([&] {
    if (const ErrorCode refusal = CheckRecord(record); refusal != kSuccess) return refusal;
    record = record.first(record_length_);
    if (!release_lock && !Passes(record)) return nxSetMessage(kRecordLockFailed, {});
    const auto modify = [&] { return Write(message::RecordModify{{}, release_lock}, record); };
    return Announced(modify, eaRecordModify, record.data(), kNoRecord, release_lock,
                     kUnknownRecord);
  });
}

ErrorCode TnxRemoteCursor::RecordDelete(MutableBytes record) {
  return InSessionUntimed([&] {
    if (!record.empty())
      if (const ErrorCode refusal = CheckRecord(record); refusal != kSuccess) return refusal;
    if (!HasLocalFilter()) return Remove(record.first(record.empty() ? 0 : record_length_));
    // The server doesn't know the local filter. So the record is read and checked before it is
    // deleted.
    message::RecordIsLocked before{{nxltWriteLock}};
    (void)Send(before);
    std::vector<std::byte> own(record.empty() ? record_length_ : 0);
    const ErrorCode code = RecordGet(nxltWriteLock, record.empty() ? own : record);
    if (code != kSuccess) return code;
    return before.present == TnxLockPresent::lpYesByUs ? Remove({}) : RemoveLocked();
  });
}

// Deletes the record that was locked only for this. If it stays, others may change it again.
ErrorCode TnxRemoteCursor::RemoveLocked() {
  bool deleted = false;
  const ScopeExit unlock([&] {
    if (!deleted) TellServer(message::RecordLockRelease{});
  });
  const ErrorCode code = Remove({});
  deleted = code == kSuccess;
  return code;
}

ErrorCode TnxRemoteCursor::Remove(MutableBytes record) {
  NotifyBefore(eaRecordDelete, kNoRecord, kUnknownRecord);
  message::RecordDelete reply{static_cast<uint16_t>(record.size())};
  const ErrorCode code = Send(reply);
  if (code != kSuccess) return code;
  const bool came = !record.empty() && reply.record.Memory().size() == record.size();
  if (came) std::ranges::copy(reply.record.Memory(), record.begin());
  NotifyAfter(eaRecordDelete, came ? record.data() : kNoRecord, kUnknownRecord);
  return kSuccess;
}

// Many records

ErrorCode TnxRemoteCursor::RecordGetBatch(int32_t cutoff_size, TnxRecordGetBatchExOptions options,
                                          TnxMemoryStream& batch, int32_t max_records,
                                          bool forward) {
  if (HasLocalFilter()) return NotWithLocalFilter("RecordGetBatch");
  options.gboBackwards = !forward;
  const auto cutoff = static_cast<uint32_t>(std::max(cutoff_size, 0));
  const auto most = static_cast<uint32_t>(std::max(max_records, 0));
  return InSessionUntimed([&] {
    const auto read = [&](auto reply) {
      const ErrorCode code = Send(reply);
      batch = std::move(reply.batch);
      if (unread_result_) NoteBatch(batch.Memory());
      return code;
    };
    return most > 0 ? read(message::RecordGetBatch2{{cutoff, most, options}})
                    : read(message::RecordGetBatch{{cutoff, most, options}});
  });
}

void TnxRemoteCursor::NoteBatch(Bytes batch) {
  constexpr size_t kSmall = 64 * 1024;
  unread_result_ = false;
  small_result_ = batch.size() >= record_batch::kEntries && batch.size() <= kSmall &&
                  Load<ErrorCode>(batch, record_batch::kResult) == kEndOfTable &&
                  Fields().HasBlobFields().empty();
}

// The server's ID of the cursor takes the place of the batch's first word.
ErrorCode TnxRemoteCursor::RecordInsertBatch(TnxMemoryStream& batch) {
  const Bytes bytes = batch.Memory();
  if (bytes.size() < record_batch::kEntries) return kInvalidParameter;
  return Ask(message::RecordInsertBatch{bytes.subspan(record_batch::kCount)});
}

ErrorCode TnxRemoteCursor::CopyRecordsEx(TnxAbstractCursor& target, TnxBlobCopyMode blobs,
                                         int32_t max_trans_size, bool validate) {
  if (blobs == TnxBlobCopyMode::nxbcmCreateLink)
    return nxSetMessage(kInvalidParameter,
                        "nxbcmCreateLink is not a valid BlobCopyMode for TnxRemoteCursor");
  if (HasLocalFilter()) return NotWithLocalFilter(validate ? "CopyRecords" : "CopyRecordsEx");
  const TnxRemoteCursor* const other = OfThisSession(target);
  if (other == nullptr) return kDifferentSessions;
  message::CopyRecords copy{other->RemoteID(), blobs, max_trans_size};
  return validate ? Ask(copy) : Ask(message::CopyRecordsEx{copy, false});
}

ErrorCode TnxRemoteCursor::GetRecordCountEx(TnxRecordCountOption option, uint32_t& count,
                                            bool estimate) {
  return InSession([&] {
    if (option == rcoClientFilteredKeyCount && !estimate) {
      if (HasLocalFilter()) return CountHere(count);
      return Get(message::GetRecordCount{}, &message::GetRecordCount::count, count);
    }
    const message::GetRecordCountEx request{
        std::min(option, rcoServerFilteredKeyCount),
        estimate && link_->ServerVersion() >= kFirstWithEstimates};
    return Get(request, &message::GetRecordCountEx::count, count);
  });
}

ErrorCode TnxRemoteCursor::GetRecordCountExAsync(TnxRecordCountOption option,
                                                 std::shared_ptr<TnxAbstractTaskInfo>& task) {
  task = nullptr;
  const bool all_filters = option == rcoClientFilteredKeyCount;
  if (all_filters && HasLocalFilter()) return NotWithLocalFilter("GetRecordCountAsync");
  return InSessionUntimed([&] {
    const auto start = [&](auto reply) {
      const ErrorCode code = Send(reply);
      if (code == kSuccess) task = Make<TnxRemoteTaskInfo>(Made(reply.task), *asoSession());
      return code;
    };
    return all_filters ? start(message::GetRecordCountAsync{})
                       : start(message::GetRecordCountExAsync{option});
  });
}

// Counts by reading all records that the filters accept. Restores the position afterwards.
ErrorCode TnxRemoteCursor::CountHere(uint32_t& count) {
  std::vector<std::byte> place(bookmark_size_);
  if (const ErrorCode code = GetBookmark(place); code != kSuccess) return code;
  uint32_t passed = 0;
  const ErrorCode counted = InSessionUntimed([&] {
    ErrorCode code = Send(message::SetToBegin{});
    for (; code == kSuccess; ++passed) {
      code = Move(message::RecordGetNext{}, {}, true);
      if (code == kEndOfTable) return kSuccess;
    }
    return code;
  });
  const ErrorCode back = SendDespiteCancel(message::SetToBookmark{place});
  if (counted != kSuccess) return counted;
  count = passed;
  return back;
}

ErrorCode TnxRemoteCursor::DeleteRecords() {
  return InSession(
      [&] { return HasLocalFilter() ? DeleteHere() : Send(message::DeleteRecords{}); });
}

// In one transaction, as the server does it. A cancel can make the server start or end a level and
// answer with an error, so the levels tell what there is to roll back.
ErrorCode TnxRemoteCursor::DeleteHere() {
  const KeepThreadTimeout keep;
  TnxAbstractDatabase& database = Database();
  const auto level = [&] {
    int32_t number = 0;
    const auto ask = [&] { return database.TransactionGetLevel(number); };
    return DespiteCancel(ask) == kSuccess ? number : -1;
  };
  const int32_t outer_level = level();
  ErrorCode code = database.TransactionStart(false, false);
  if (code == kSuccess) code = InSessionUntimed([&] { return DeleteAllThatPass(); });
  if (code == kSuccess) code = database.TransactionCommit();
  if (code == kSuccess) return code;
  const ConvertedException reason = GetLastConvertedException();
  if (level() > outer_level) (void)DespiteCancel([&] { return database.TransactionRollback(); });
  return reason.code == code ? nxSetMessage(code, reason.message) : code;
}

ErrorCode TnxRemoteCursor::DeleteAllThatPass() {
  std::vector<std::byte> record(record_length_);
  ErrorCode code = Send(message::SetToBegin{});
  while (code == kSuccess) {
    code = Move(message::RecordGetNext{{nxltWriteLock}}, record, true);
    if (code == kEndOfTable) return kSuccess;
    if (code == kSuccess) code = RemoveLocked();
    // Somebody else has deleted the record in the meantime.
    if (code == kRecordDeleted || code == kNoCurrentRecord || code == kRecordNotFound)
      code = kSuccess;
  }
  return code;
}

// Filters

// Tries the server first, then this process. If neither can use the filter, returns the server's
// error.
ErrorCode TnxRemoteCursor::FilterAddCustom(const TnxBaseFilterDescriptor& filter, TnxFilterID& id) {
  id = 0;
  return InSessionUntimed([&] {
    message::FilterAddCustom reply{{&filter}};
    const ErrorCode refusal = InSessionUntimed([&] { return Send(reply); });
    if (refusal == kSuccess) {
      id = reply.id;
      ++filters_at_server_;
    }
    if (refusal == kSuccess || refusal == kTimeout) return refusal;
    const ConvertedException reason = GetLastConvertedException();
    const ErrorCode code = InSessionUntimed([&] {
      FilterSlot made = TnxBaseFilterEngine::CreateFor(filter, *this);
      id = made->ID();
      AddFilter(filter_, std::move(made));
    });
    if (code != kSuccess && reason.code == refusal) (void)nxSetMessage(refusal, reason.message);
    return code == kSuccess ? code : refusal;
  });
}

ErrorCode TnxRemoteCursor::FilterSetTimeout(uint32_t timeout) {
  return InSessionUntimed([&] {
    if (timeout == filter_timeout_) return kSuccess;
    const ErrorCode code = Send(message::FilterSetTimeout{timeout});
    if (code == kSuccess) filter_timeout_ = timeout;
    return code;
  });
}

// Looks for the ID among the filters of this process. Any other ID belongs to a filter of the
// server. 0 means all filters, of both sides.
template <typename Message>
ErrorCode TnxRemoteCursor::ChangeFilter(TnxFilterID id,
                                        ErrorCode (TnxBaseFilterEngine::*change)(TnxFilterID)) {
  return InSessionUntimed([&] {
    const ErrorCode here = filter_ == nullptr ? kInvalidFilterHandle : (*filter_.*change)(id);
    const bool concerns_server = filters_at_server_ > 0 && (id == 0 || here != kSuccess);
    return concerns_server ? Send(Message{{id}}) : here;
  });
}

ErrorCode TnxRemoteCursor::FilterActivate(TnxFilterID id) {
  return ChangeFilter<message::FilterActivate>(id, &TnxBaseFilterEngine::ActivateFilter);
}

ErrorCode TnxRemoteCursor::FilterDeactivate(TnxFilterID id) {
  return ChangeFilter<message::FilterDeactivate>(id, &TnxBaseFilterEngine::DeactivateFilter);
}

ErrorCode TnxRemoteCursor::FilterRemove(TnxFilterID id) {
  return InSessionUntimed([&] {
    ErrorCode code = id == 0 ? kSuccess : kInvalidFilterHandle;
    if (id == 0) {
      filter_.reset();
    } else if (filter_ != nullptr) {
      code = filter_->RemoveFilter(id, filter_);
    }
    if (filters_at_server_ == 0 || (id != 0 && code == kSuccess)) return code;
    code = SendDespiteCancel(message::FilterRemove{{id}});
    if (code == kSuccess) filters_at_server_ = id == 0 ? 0 : filters_at_server_ - 1;
    return code;
  });
}

// Filters on keys work only in the server. So all their IDs are the server's.
ErrorCode TnxRemoteCursor::KeyFilterAddCustom(const TnxBaseFilterDescriptor& filter,
                                              TnxKeyFilterID& id) {
  id = 0;
  const ErrorCode refusal =
      AskFor(message::KeyFilterAddCustom{{&filter}}, &message::KeyFilterAddCustom::id, id);
  if (refusal == kSuccess || refusal == kTimeout) return refusal;
  return nxSetMessage(
      kNotSupported,
      fmt::format("{} was not supported as a KeyFilter by the server", filter.ClassName()));
}

ErrorCode TnxRemoteCursor::KeyFilterActivate(TnxKeyFilterID id) {
  return Ask(message::KeyFilterActivate{{id}});
}

ErrorCode TnxRemoteCursor::KeyFilterDeactivate(TnxKeyFilterID id) {
  return Ask(message::KeyFilterDeactivate{{id}});
}

ErrorCode TnxRemoteCursor::KeyFilterRemove(TnxKeyFilterID id) {
  return Ask(message::KeyFilterRemove{{id}});
}

ErrorCode TnxRemoteCursor::SetToFilter(const TnxBaseFilterDescriptor* filter,
                                       const TnxBaseFilterDescriptor* key_filter, bool forward) {
  if (filter == nullptr || key_filter != nullptr)
    return nxSetMessage(kNotSupported,
                        fmt::format("{}.SetToFilterLocal requires aFilter and does not support "
                                    "aKeyFilter",
                                    ClassName()));
  return InSession([&] {
    if (!HasLocalFilter()) {
      message::SetToFilter search{{filter}, forward};
      const ErrorCode code = InSessionUntimed([&] { return Send(search); });
      if (code != kNotSupported && code != kIncompatibleStream) return code;
    }
    return SearchHere(*filter, forward);
  });
}

ErrorCode TnxRemoteCursor::SearchHere(const TnxBaseFilterDescriptor& filter, bool forward) {
  TnxFilterID id = 0;
  if (const ErrorCode code = FilterAddCustom(filter, id); code != kSuccess) return code;
  const ErrorCode found = InSessionUntimed([&] {
    ErrorCode code = FilterActivate(id);
    if (code == kSuccess) code = forward ? Send(message::SetToBegin{}) : Send(message::SetToEnd{});
    if (code != kSuccess) return code;
    code = forward ? Move(message::RecordGetNext{}, {}) : Move(message::RecordGetPrior{}, {});
    return code == kEndOfTable || code == kBeginningOfTable ? kNoCurrentRecord : code;
  });
  (void)FilterRemove(id);
  return found;
}

}  // namespace nx
