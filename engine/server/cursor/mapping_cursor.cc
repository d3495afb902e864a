#include "engine/server/cursor/mapping_cursor.h"

#include <algorithm>

#include "engine/server/cursor/table_cursor.h"

namespace nx {
namespace {

// Lets a filter on the records as they are shown work inside the source cursor.
class TnxMappingFilterEngine final : public TnxBaseFilterEngine {
 public:
  // The filter is looked up for each record, and may be missing.
  TnxMappingFilterEngine(TnxServerMappingCursor& cursor, TnxBaseMappingHandler& handler,
                         std::function<const TnxBaseFilterEngine*()> filter)
      : TnxBaseFilterEngine(cursor.TableCursor()),
        handler_(handler),
        filter_(std::move(filter)),
        record_(cursor.RecordLength()) {}

  [[nodiscard]] bool GetActive() const override { return IsActive(filter_()); }
  [[nodiscard]] bool IsEvalLocal() const override { return filter_() && filter_()->IsEvalLocal(); }
  [[nodiscard]] bool IsEvalRemote() const override {
    return filter_() && filter_()->IsEvalRemote();
  }

  [[nodiscard]] bool MatchesBuffer(const std::byte* source_record) const override {
    if (!GetActive()) return true;
    (void)handler_.MapRecordFromSource(source_record, record_.data());
    return filter_()->MatchesBuffer(record_.data());
  }

  [[nodiscard]] std::unique_ptr<TnxBaseFilterDescriptor> CreateDescriptor() const override {
    throw EnxBaseException(ErrorCode::kNotSupported,
                           "CreateDescriptor is not supported by TnxMappingFilterEngine");
  }

 private:
  TnxBaseMappingHandler& handler_;
  const std::function<const TnxBaseFilterEngine*()> filter_;
  mutable std::vector<std::byte> record_;
};

bool LeavesRowsOut(const TnxIndexDescriptor& index) {
  using enum TnxNullBehaviour;
  if (index.KeyDescriptor().Filter != nullptr) return true;
  const auto* key = dynamic_cast<const TnxCompKeyDescriptor*>(&index.KeyDescriptor());
  for (int32_t i = 0; key != nullptr && i < key->KeyFieldCount(); ++i) {
    const TnxNullBehaviour nulls = key->KeyFields(i).kfdNullBehaviour;
    if (nulls == nbFilterNull || nulls == nbFilterNonNull) return true;
  }
  return false;
}

// Converts a bookmark into one for the same place under another index number.
ErrorCode Convert(const TnxBookmarkHandler& from, Bytes bookmark, const TnxBookmarkHandler& to,
                  MutableBytes converted) {
  BookmarkPlace place;
  const ErrorCode error = from.ReadBookmark(bookmark, place);
  return IsError(error) ? error : to.WriteBookmark(place, converted);
}

}  // namespace

TnxServerMappingCursor::TnxServerMappingCursor(std::shared_ptr<TnxServerTableCursor> source,
                                               std::unique_ptr<TnxBaseMappingHandler> handler)
    : TnxServerBaseCursor(source->ServerDatabase(), source->Timeout(), source->OpenMode()),
      source_(std::move(source)),
      handler_(std::move(handler)) {}

void TnxServerMappingCursor::Open() {
  TnxDataDictionary& shown = *handler_->mhDictionary;
  if (shown.RecordDescriptor() != nullptr) shown.RecordDescriptor()->SetFileNumber(0);
  if (shown.AutoIncDescriptor() != nullptr) shown.AutoIncDescriptor()->SetFileNumber(0);
  if (shown.BlobDescriptor() != nullptr) shown.BlobDescriptor()->SetFileNumber(0);
  shown.RemoveIndicesDescriptor();
  if (const auto* indices = source_->TableDescriptor().IndicesDescriptor()) {
    if (source_->sbcGetIndexID() < 0) ChooseIndex(*indices);
    if (const int32_t index = source_->sbcGetIndexID(); index >= 0)
      ShowIndex(indices->IndexDescriptor(index));
  }
  TnxServerBaseCursor::Open();
  source_record_.resize(source_->RecordLength());
  old_record_.resize(RecordLength());
  source_->sbcFilterAddCustom(
      std::make_unique<TnxMappingFilterEngine>(*this, *handler_, [this] { return filter_.get(); }));
  source_->sbcSetToBegin();
  handler_->SetMappingCursor(*this);
}

void TnxServerMappingCursor::DoEnd() noexcept {
  TnxServerBaseCursor::DoEnd();
  handler_.reset();
  source_->End();
}

bool TnxServerMappingCursor::ShowsFieldsOf(const TnxIndexDescriptor& index) const {
  const auto* key = dynamic_cast<const TnxCompKeyDescriptor*>(&index.KeyDescriptor());
  for (int32_t i = 0; key != nullptr && i < key->KeyFieldCount(); ++i)
    if (handler_->MapFieldFromSource(key->KeyFields(i).FieldNumber()) < 0) return false;
  return true;
}

// Chooses an index that holds all records: the index on reference numbers, else the default index,
// else any other.
void TnxServerMappingCursor::ChooseIndex(const TnxMainIndicesDescriptor& indices) {
  const auto takes = [&]<typename Key>(int32_t number, const Key*) {
    const TnxIndexDescriptor& index = indices.IndexDescriptor(number);
    return dynamic_cast<const Key*>(&index.KeyDescriptor()) != nullptr && !LeavesRowsOut(index) &&
           ShowsFieldsOf(index) &&
           !IsError(source_->sbcSwitchToIndex({}, number, /*stay_on_record=*/false));
  };
  constexpr const TnxRefKeyDescriptor* kByNumber = nullptr;
  constexpr const TnxCompKeyDescriptor* kByFields = nullptr;
  for (int32_t number = 0; number < indices.IndexCount(); ++number)
    if (takes(number, kByNumber)) return;
  if (indices.DefaultIndex() >= 0 && takes(indices.DefaultIndex(), kByFields)) return;
  for (int32_t number = 0; number < indices.IndexCount(); ++number)
    if (takes(number, kByFields)) return;
}

void TnxServerMappingCursor::ShowIndex(const TnxIndexDescriptor& index) {
  if (!ShowsFieldsOf(index)) throw EnxServerException(ErrorCode::kInvalidIndexDescriptor);
  TnxIndexDescriptor& shown = handler_->mhDictionary->AddIndicesDescriptor().AddIndex(
      index.Name(), 0, index.idDups, index.idDesc, index.KeyDescriptor().GetClass());
  shown.Assign(index);
  auto* key = dynamic_cast<TnxCompKeyDescriptor*>(&shown.KeyDescriptor());
  for (int32_t i = 0; key != nullptr && i < key->KeyFieldCount(); ++i)
    key->KeyFields(i).SetFieldNumber(handler_->MapFieldFromSource(key->KeyFields(i).FieldNumber()));
  bookmarks_.emplace(0, source_->IndexPath().IndexEngine()->KeyEngine());
  source_bookmark_.resize(bookmarks_->BookmarkSize());
}

const TnxDataDictionary& TnxServerMappingCursor::Dictionary() const {
  if (handler_ == nullptr) throw EnxServerException(ErrorCode::kInvalidHandle);
  return *handler_->mhDictionary;
}

std::shared_ptr<const TnxDataDictionary> TnxServerMappingCursor::SharedDictionary() const {
  return handler_->mhDictionary;
}

const TnxBaseTableDescriptor& TnxServerMappingCursor::TableDescriptor() const {
  return Dictionary();
}

std::string TnxServerMappingCursor::FullName() const { return source_->FullName(); }

std::string TnxServerMappingCursor::RootName() const { return source_->RootName(); }

ErrorCode TnxServerMappingCursor::sbcRenameField(int32_t field, std::string_view name) {
  const ErrorCode error = CheckNewFieldName(field, name);
  if (!IsError(error))
    handler_->mhDictionary->FieldsDescriptor().FieldDescriptor(field).ChangeName(name);
  return error;
}

// Positions

ErrorCode TnxServerMappingCursor::sbcSetToFilter(const TnxBaseFilterEngine* filter,
                                                 const TnxBaseFilterEngine* key_filter,
                                                 bool forward) {
  const TnxMappingFilterEngine mapping(*this, *handler_, [filter] { return filter; });
  return source_->sbcSetToFilter(&mapping, key_filter, forward);
}

ErrorCode TnxServerMappingCursor::sbcGetBookmark(MutableBytes bookmark) {
  if (!bookmarks_) return source_->sbcGetBookmark(bookmark);
  const ErrorCode error = source_->sbcGetBookmark(source_bookmark_);
  if (IsError(error)) return error;
  return Convert(source_->IndexPath().BookmarkHandler(), source_bookmark_, *bookmarks_, bookmark);
}

ErrorCode TnxServerMappingCursor::sbcSetToBookmark(Bytes bookmark) {
  if (bookmarks_ && !IsError(Convert(*bookmarks_, bookmark, source_->IndexPath().BookmarkHandler(),
                                     source_bookmark_)))
    bookmark = source_bookmark_;
  return source_->sbcSetToBookmark(bookmark);
}

ErrorCode TnxServerMappingCursor::sbcCompareBookmarks(Bytes a, Bytes b, int& order) {
  return bookmarks_ ? bookmarks_->CompareBookmarks(a, b, order)
                    : source_->sbcCompareBookmarks(a, b, order);
}

ErrorCode TnxServerMappingCursor::sbcBookmarkAsVariant(Bytes bookmark, Variant& value) {
  return bookmarks_ ? bookmarks_->BookmarkAsVariant(bookmark, value)
                    : source_->sbcBookmarkAsVariant(bookmark, value);
}

ErrorCode TnxServerMappingCursor::sbcSwitchToIndex(std::string_view name, int32_t number,
                                                   bool /*stay_on_record*/) {
  return name.empty() || number == -1 ? ErrorCode::kSuccess : NotSupported("sbcSwitchToIndex");
}

// Records

ErrorCode TnxServerMappingCursor::Read(std::byte* record,
                                       FunctionRef<ErrorCode(std::byte* source_record)> read) {
  if (record == nullptr) return read(nullptr);
  const ErrorCode error = read(source_record_.data());
  return IsError(error) ? error : handler_->MapRecordFromSource(source_record_.data(), record);
}

ErrorCode TnxServerMappingCursor::sbcRecordGet(TnxLockType lock, std::byte* record) {
  return Read(record, [&](std::byte* to) { return source_->sbcRecordGet(lock, to); });
}

ErrorCode TnxServerMappingCursor::sbcRecordGetNext(TnxLockType lock, std::byte* record) {
  return Read(record, [&](std::byte* to) { return source_->sbcRecordGetNext(lock, to); });
}

ErrorCode TnxServerMappingCursor::sbcRecordGetPrior(TnxLockType lock, std::byte* record) {
  return Read(record, [&](std::byte* to) { return source_->sbcRecordGetPrior(lock, to); });
}

ErrorCode TnxServerMappingCursor::sbcRecordDelete(std::byte* record) try {
  if (const ErrorCode error = CheckWritable(); IsError(error)) return error;
  return Read(record, [&](std::byte* to) { return source_->sbcRecordDelete(to); });
} catch (...) {
  return asoConvertException();
}

ErrorCode TnxServerMappingCursor::sbcRecordInsert(TnxLockType lock, TnxInsertOptions options,
                                                  std::byte* record) try {
  if (const ErrorCode error = CheckWritable(); IsError(error)) return error;
  if (options.ioSetDefault && DefaultValueHandler() != nullptr)
    DefaultValueHandler()->SetDefaultValuesInsert(record);
  if (options.ioValidate && ValidationsHandler() != nullptr)
    ValidationsHandler()->ValidateRecord(nullptr, record);
  source_->Fields().InitRecord(source_record_.data());
  ErrorCode error = handler_->MapRecordToSource(record, source_record_.data());
  if (!IsError(error)) error = source_->sbcRecordInsert(lock, options, source_record_.data());
  if (!IsError(error)) HandBack(record);
  return error;
} catch (...) {
  return asoConvertException();
}

// Gives the caller the record as it was stored, with what the engine has added. The change has
// already happened, so a column that can't be calculated from the record becomes null.
void TnxServerMappingCursor::HandBack(std::byte* record) noexcept {
  Fields().InitRecord(old_record_.data());
  IgnoreFailure(
      [&] { (void)handler_->MapRecordFromSource(source_record_.data(), old_record_.data()); });
  std::ranges::copy(old_record_, record);
}

ErrorCode TnxServerMappingCursor::Validate(const std::byte* record) {
  if (ValidationsHandler() == nullptr) return ErrorCode::kSuccess;
  {
    const CursorBlobs::ReadingOriginals originals(source_->Blobs());
    const ErrorCode error = sbcRecordGet(TnxLockType::nxltNoLock, old_record_.data());
    if (IsError(error)) return error;
  }
  ValidationsHandler()->ValidateRecord(old_record_.data(), record);
  return ErrorCode::kSuccess;
}

// The fields that aren't shown are read under the record's lock, so that nobody's change of them is
// lost before they are written back.
ErrorCode TnxServerMappingCursor::sbcRecordModify(std::byte* record, bool release_lock) try {
  ErrorCode error = CheckWritable();
  if (IsError(error)) return error;
  if (DefaultValueHandler() != nullptr) DefaultValueHandler()->SetDefaultValuesModify(record);
  const TnxServerTableCursor::Peeking peeking(*source_);
  error = Validate(record);
  TnxLockPresent had_lock{};
  if (!IsError(error)) error = source_->sbcRecordIsLocked(had_lock);
  if (!IsError(error))
    error = source_->sbcRecordGet(TnxLockType::nxltWriteLock, source_record_.data());
  if (error == ErrorCode::kRecordLocked)
    return nxSetMessage(ErrorCode::kRecordLockFailed, GetLastConvertedException().message);
  if (IsError(error)) return error;
  const RefNr ref = source_->IndexPath().RefNr();
  try {
    error = handler_->MapRecordToSource(record, source_record_.data());
  } catch (...) {
    error = asoConvertException();
  }
  if (!IsError(error)) error = source_->sbcRecordModify(source_record_.data(), release_lock);
  if (!IsError(error)) HandBack(record);
  if (had_lock != TnxLockPresent::lpYesByUs)
    source_->Table().Locks().ReleaseRecordLock(source_->Use(), ref);
  return error;
} catch (...) {
  return asoConvertException();
}

ErrorCode TnxServerMappingCursor::sbcSetToKey(TnxSearchKeyAction, const KeyValue&) {
  return NotSupported("sbcSetToKey");
}

ErrorCode TnxServerMappingCursor::sbcRecordGetForKey(const KeyValue&, std::byte*, bool, bool) {
  return NotSupported("sbcRecordGetForKey");
}

ErrorCode TnxServerMappingCursor::sbcRangeSet(const RangeEnd&, const RangeEnd&) {
  return NotSupported("sbcRangeSet");
}

ErrorCode TnxServerMappingCursor::sbcCompareKeys(const KeyValue&, const KeyValue&, int&) {
  return NotSupported("sbcCompareKeys");
}

ErrorCode TnxServerMappingCursor::sbcRecordInsertBatch(MutableBytes) {
  return NotSupported("sbcRecordInsertBatch");
}

ErrorCode TnxServerMappingCursor::sbcCopyRecords(TnxAbstractCursor&, TnxBlobCopyMode, int32_t,
                                                 bool) {
  return NotSupported("sbcCopyRecords");
}

ErrorCode TnxServerMappingCursor::sbcDuplicate(TnxOpenMode, std::shared_ptr<TnxServerTableCursor>&,
                                               bool) {
  return NotSupported("sbcDuplicate");
}

ErrorCode TnxServerMappingCursor::GetRecordCountExAsync(TnxRecordCountOption,
                                                        std::shared_ptr<TnxAbstractTaskInfo>&) {
  return NotSupported("GetRecordCountExAsync");
}

}  // namespace nx
