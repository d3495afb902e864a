#include "engine/protocol/client/remote_cursor.h"

#include <fmt/format.h>

#include <utility>

#include "engine/base/identifiers.h"
#include "engine/interface/abstract_session.h"
#include "engine/interface/names.h"
#include "engine/protocol/client/remote_task_info.h"
#include "engine/protocol/message/blob_messages.h"

namespace nx {

using enum ErrorCode;

TnxRemoteCursor::TnxRemoteCursor(Counterpart counterpart, TnxAbstractDatabase& database,
                                 uint32_t timeout, std::string_view name, TnxStream& dictionary,
                                 int32_t index)
    : RemoteTimed(std::move(counterpart), database, timeout),
      name_(name),
      source_{.table = &dictionary},
      index_(index) {}

TnxRemoteCursor::TnxRemoteCursor(Counterpart counterpart, TnxAbstractDatabase& database,
                                 uint32_t timeout, ResultDictionary& last, TnxMemoryStream& output)
    : RemoteTimed(std::move(counterpart), database, timeout),
      source_{.output = &output, .last = &last} {}

TnxRemoteCursor::TnxRemoteCursor(Counterpart counterpart, const TnxRemoteCursor& source,
                                 int32_t index)
    : RemoteTimed(std::move(counterpart), source.Database(), source.Timeout()),
      name_(source.name_),
      source_{.original = &source},
      index_(index) {}

// If this throws, the base class ends the object, which also closes the cursor in the server.
void TnxRemoteCursor::Open() {
  const Source source = std::exchange(source_, {});
  if (source.original != nullptr) {
    CopyFrom(*source.original);
  } else if (source.output != nullptr) {
    ReadResult(*source.last, *source.output);
  } else {
    ReadTable(*source.table);
  }
  record_length_ = Fields().RecordLength();
  UseIndex(index_);
}

// The rows of a result belong to this session alone. So a small result can wait in the server for
// the next request. A large one would take memory there until then.
void TnxRemoteCursor::DoEnd() noexcept {
  bool waits = false;
  if (small_result_) IgnoreFailure([&] { waits = link_->CloseWithNext(Target()); });
  waits ? TnxAbstractCursor::DoEnd() : RemoteTimed::DoEnd();
}

void TnxRemoteCursor::CopyFrom(const TnxRemoteCursor& original) {
  dictionary_ = original.dictionary_;
  table_ = original.table_;
  filters_at_server_ = original.filters_at_server_;
  if (original.filter_ != nullptr) filter_ = original.filter_->Duplicate(*this);
}

void TnxRemoteCursor::ReadTable(TnxStream& stream) {
  const auto dictionary = std::make_shared<TnxDataDictionary>();
  dictionary->ReadFromStream(stream, name_);
  table_ = &dictionary->GetChild(SplitAtFirst(name_, ':').second);
  dictionary->MakeReadOnly();
  dictionary_ = dictionary;
}

// Behind the dictionary there is a byte that tells whether the result is live, and then the index.
// It may be missing where the table has none. The caller reads both again.
void TnxRemoteCursor::ReadResult(ResultDictionary& last, TnxMemoryStream& output) {
  dictionary_ = last.Read(output);
  table_ = dictionary_.get();
  const Bytes behind =
      std::as_const(output).Memory().subspan(static_cast<size_t>(output.Position()));
  unread_result_ = !behind.empty() && behind[0] == std::byte{0};
  if (table_->IndicesDescriptor() == nullptr) return;
  if (MinVersion() < kFirstWithIndexOfRows)
    return nxCheckErrorCode(Get(message::GetIndexID{}, &message::GetIndexID::number, index_));
  if (behind.size() < 1 + sizeof(int32_t)) throw EnxBaseException(kIncompatibleStream);
  index_ = Load<int32_t>(behind, 1);
}

void TnxRemoteCursor::ClearRecord(MutableBytes buffer) {
  RemoteTimed::ClearRecord(buffer);
  if (!defaults_)
    defaults_ = TnxDefaultValueHandler::CreateFor(Fields(), aaClient, asoSession()->UserName());
  if (*defaults_ != nullptr && !buffer.empty()) (*defaults_)->SetDefaultValuesInsert(buffer.data());
}

void TnxRemoteCursor::UseIndex(int32_t index) {
  const auto* const indices = table_->IndicesDescriptor();
  if (index < -1 || index >= (indices == nullptr ? 0 : indices->IndexCount()))
    throw EnxBaseException(kIncompatibleStream);
  index_ = index;
  bookmark_size_ = static_cast<uint16_t>(index < 0 ? kBookmarkHeader : table_->BookmarkSize(index));
}

const TnxBookmarkHandler* TnxRemoteCursor::BookmarkHandler() {
  static const TnxBookmarkHandler without_index;
  if (index_ < 0) return &without_index;
  const auto number = static_cast<size_t>(index_);
  if (keys_.size() <= number) keys_.resize(number + 1);
  IndexKeys& keys = keys_[number];
  if (!std::exchange(keys.looked_for, true)) {
    IgnoreFailure([&] {
      auto engine = TnxBaseKeyEngine::CreateFor(
          table_->IndicesDescriptor()->IndexDescriptor(index_).KeyDescriptor());
      if (engine->NLSVersionChanged()) return;
      keys.bookmarks = TnxBookmarkHandler(index_, *engine);
      keys.engine = std::move(engine);
    });
  }
  return keys.engine == nullptr ? nullptr : &keys.bookmarks;
}

KeyValue TnxRemoteCursor::Sent(KeyValue key) const {
  const size_t needed = key.direct ? bookmark_size_ - kBookmarkHeader : record_length_;
  if (key.data.size() > needed) key.data = key.data.first(needed);
  return key;
}

TnxRemoteCursor* TnxRemoteCursor::OfThisSession(TnxAbstractCursor& cursor) const {
  return cursor.asoSession() == asoSession() ? dynamic_cast<TnxRemoteCursor*>(&cursor) : nullptr;
}

ErrorCode TnxRemoteCursor::SendDespiteCancel(const message::MessageRef& message) {
  ErrorCode code = Send(message);
  if (code != kTimeout) return code;
  code = Send(message);
  asoSession()->Failed(/*permanent=*/false);
  return code;
}

// Positions

ErrorCode TnxRemoteCursor::SetToBegin() { return Ask(message::SetToBegin{}); }

ErrorCode TnxRemoteCursor::SetToEnd() { return Ask(message::SetToEnd{}); }

ErrorCode TnxRemoteCursor::SetToCursor(TnxAbstractCursor& cursor) {
  if (&cursor == this) return kSuccess;
  const TnxRemoteCursor* const other = OfThisSession(cursor);
  return other == nullptr ? kCursorOfOtherTable : Ask(message::SetToCursor{other->RemoteID()});
}

ErrorCode TnxRemoteCursor::GetBookmark(MutableBytes bookmark) {
  if (bookmark.size() < bookmark_size_) return kInvalidParameter;
  return InSessionUntimed([&] {
    message::GetBookmark reply{bookmark_size_};
    const ErrorCode code = Send(reply);
    if (code != kSuccess) return code;
    if (reply.bookmark.Memory().size() != bookmark_size_) return kIncompatibleStream;
    std::ranges::copy(reply.bookmark.Memory(), bookmark.begin());
    return kSuccess;
  });
}

ErrorCode TnxRemoteCursor::SetToBookmark(Bytes bookmark) {
  if (bookmark.size() < bookmark_size_) return kBookmarkMismatch;
  bookmark = bookmark.first(bookmark_size_);
  return InSessionUntimed([&] {
    const TnxBookmarkHandler* const handler = BookmarkHandler();
    const ErrorCode check = handler == nullptr ? kSuccess : handler->CheckBookmark(bookmark);
    return check == kSuccess ? Send(message::SetToBookmark{bookmark}) : check;
  });
}

ErrorCode TnxRemoteCursor::CompareBookmarks(Bytes a, Bytes b, int& order) {
  if (std::min(a.size(), b.size()) < bookmark_size_) return kBookmarkMismatch;
  return InSessionUntimed([&] {
    if (const TnxBookmarkHandler* const handler = BookmarkHandler())
      return handler->CompareBookmarks(a, b, order);
    message::CompareBookmarks reply{a.first(bookmark_size_), b.first(bookmark_size_)};
    const ErrorCode code = Send(reply);
    if (code == kSuccess) order = reply.order;
    return code;
  });
}

ErrorCode TnxRemoteCursor::BookmarkAsVariant(Bytes bookmark, Variant& value) {
  value = Variant();
  return InSessionUntimed([&] {
    if (const TnxBookmarkHandler* const handler = BookmarkHandler())
      return handler->BookmarkAsVariant(bookmark, value);
    return nxSetMessage(kNotSupported, "BookmarkAsVariant requires a BookmarkHandler");
  });
}

ErrorCode TnxRemoteCursor::RecNoSupported() {
  return HasLocalFilter() ? NotWithLocalFilter("RecNo") : kSuccess;
}

ErrorCode TnxRemoteCursor::RecNoGet(uint32_t& number, bool flip_order) {
  if (HasLocalFilter()) return NotWithLocalFilter("RecNoGet");
  return AskFor(message::RecNoGet{flip_order}, &message::RecNoGet::number, number);
}

ErrorCode TnxRemoteCursor::RecNoSet(uint32_t number, bool flip_order) {
  if (HasLocalFilter()) return NotWithLocalFilter("RecNoSet");
  return Ask(message::RecNoSet{number, flip_order});
}

// The index

ErrorCode TnxRemoteCursor::SwitchToIndex(std::string_view name, int32_t number,
                                         bool stay_on_record) {
  if (const ErrorCode check =
          nxCheckIdentifier(name, kInvalidIndexName, EmptyNames::kAllow, SystemNames::kAllow);
      check != kSuccess)
    return check;
  return InSessionUntimed([&] {
    message::SwitchToIndex reply{name, number, stay_on_record};
    const ErrorCode code = Send(reply);
    if (code != kSuccess) return code;
    UseIndex(reply.index);
    return kSuccess;
  });
}

ErrorCode TnxRemoteCursor::GetIndexID(int32_t& number) {
  return InSessionUntimed([&] { number = index_; });
}

ErrorCode TnxRemoteCursor::SetToKey(TnxSearchKeyAction action, const KeyValue& key) {
  return Ask(message::SetToKey{action, Sent(key)});
}

ErrorCode TnxRemoteCursor::RangeReset() { return Ask(message::RangeReset{}); }

ErrorCode TnxRemoteCursor::RangeSet(const RangeEnd& start, const RangeEnd& end) {
  return Ask(message::RangeSet{{Sent(start.key), start.inclusive}, {Sent(end.key), end.inclusive}});
}

ErrorCode TnxRemoteCursor::CompareKeys(const KeyValue& a, const KeyValue& b, int& order) {
  return InSessionUntimed([&] {
    message::CompareKeys reply{Sent(a), Sent(b)};
    const ErrorCode code = Send(reply);
    if (code == kSuccess) order = reply.order;
    return code;
  });
}

// Locks and the counter

ErrorCode TnxRemoteCursor::RecordIsLocked(TnxLockType lock, TnxLockPresent& present) {
  present = TnxLockPresent::lpNotAtAll;
  return AskFor(message::RecordIsLocked{{lock}}, &message::RecordIsLocked::present, present);
}

ErrorCode TnxRemoteCursor::RecordLockRelease(bool all_locks) {
  return Ask(message::RecordLockRelease{all_locks});
}

ErrorCode TnxRemoteCursor::TableIsLocked(TnxLockType lock, TnxLockPresent& present) {
  present = TnxLockPresent::lpNotAtAll;
  return AskFor(message::TableIsLocked{{lock}}, &message::TableIsLocked::present, present);
}

ErrorCode TnxRemoteCursor::TableLockAcquire(TnxLockType lock) {
  return Ask(message::TableLockAcquire{lock});
}

ErrorCode TnxRemoteCursor::TableLockRelease(TnxLockType lock, bool all_locks) {
  return Ask(message::TableLockRelease{lock, all_locks});
}

ErrorCode TnxRemoteCursor::AutoIncGet(uint32_t& value) {
  return AskFor(message::AutoIncGet{}, &message::AutoIncGet::value, value);
}

ErrorCode TnxRemoteCursor::AutoIncSet(uint32_t value) { return Ask(message::AutoIncSet{value}); }

// The table

ErrorCode TnxRemoteCursor::Duplicate(TnxOpenMode mode, std::shared_ptr<TnxAbstractCursor>& cursor) {
  cursor = nullptr;
  return InSessionUntimed([&] {
    message::Duplicate reply{mode};
    const ErrorCode code = Send(reply);
    if (code == kSuccess) cursor = Make<TnxRemoteCursor>(Made(reply.cursor), *this, reply.index);
    return code;
  });
}

ErrorCode TnxRemoteCursor::ChangePassword(std::string_view password) {
  return Ask(message::ChangePassword{password});
}

ErrorCode TnxRemoteCursor::TableStreamGetList(TnxStrings& names) {
  names.clear();
  return AskFor(message::TableStreamGetList{}, &message::TableStreamGetList::names, names);
}

ErrorCode TnxRemoteCursor::TableStreamWrite(std::string_view name, Bytes content) {
  return Ask(message::TableStreamWrite{name, content});
}

ErrorCode TnxRemoteCursor::TableStreamRead(std::string_view name, TnxMemoryStream& content) {
  content.Clear();
  return AskFor(message::TableStreamRead{name}, &message::TableStreamRead::content, content);
}

ErrorCode TnxRemoteCursor::TableStreamDelete(std::string_view name) {
  return Ask(message::TableStreamDelete{name});
}

// BLOBs

ErrorCode TnxRemoteCursor::BlobCreate(int32_t field, int64_t& blob) {
  blob = 0;
  return AskFor(message::BlobCreate{field}, &message::BlobCreate::blob, blob);
}

ErrorCode TnxRemoteCursor::BlobCreateFile(int32_t field, std::string_view file_name,
                                          int64_t& blob) {
  blob = 0;
  return AskFor(message::BlobCreateFile{field, file_name}, &message::BlobCreateFile::blob, blob);
}

ErrorCode TnxRemoteCursor::BlobDelete(int32_t field, int64_t blob) {
  return Ask(message::BlobDelete{{field, blob}});
}

ErrorCode TnxRemoteCursor::BlobFree(int32_t field, int64_t blob) {
  return Ask(message::BlobFree{{field, blob}});
}

ErrorCode TnxRemoteCursor::BlobRead(int32_t field, int64_t blob, uint32_t offset, uint32_t length,
                                    TnxStream& stream, bool read_org) {
  return InSessionUntimed([&] {
    message::BlobRead reply{{field, blob}, offset, length, read_org};
    const ErrorCode code = Send(reply);
    if (code == kSuccess) stream.Write(reply.content.Memory());
    return code;
  });
}

// Reads the whole BLOB with one request, without asking for its length first.
ErrorCode TnxRemoteCursor::ReadWholeBlob(int32_t field, int64_t blob, TnxStream& content) {
  return BlobRead(field, blob, 0, INT32_MAX, content, false);
}

ErrorCode TnxRemoteCursor::BlobWrite(int32_t field, int64_t blob, uint32_t offset, Bytes bytes) {
  return Ask(message::BlobWrite{{field, blob}, offset, bytes});
}

ErrorCode TnxRemoteCursor::BlobTruncate(int32_t field, int64_t blob, uint32_t length) {
  return Ask(message::BlobTruncate{{field, blob}, length});
}

ErrorCode TnxRemoteCursor::BlobGetLength(int32_t field, int64_t blob, uint32_t& length,
                                         bool read_org) {
  return AskFor(message::BlobGetLength{{field, blob}, read_org}, &message::BlobGetLength::length,
                length);
}

ErrorCode TnxRemoteCursor::BlobModified(int32_t /*field*/, int64_t /*blob*/, bool& /*modified*/) {
  return NotSupported("BlobModified");
}

}  // namespace nx
