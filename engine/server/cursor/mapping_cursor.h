#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/dictionary/key/bookmark.h"
#include "engine/server/cursor/base_cursor.h"

namespace nx {

class TnxServerMappingCursor;

// Converts records between a table's layout, the source, and the one in which they are shown.
class TnxBaseMappingHandler {
 public:
  virtual ~TnxBaseMappingHandler() = default;

  // Called when the cursor, which owns the handler, is ready.
  virtual void SetMappingCursor(TnxServerMappingCursor& /*cursor*/) {}
  // Negative for a field that isn't shown.
  [[nodiscard]] virtual int32_t MapFieldFromSource(int32_t source_field) const = 0;
  // Writes the shown fields into a whole record of the source; its other fields stay. BLOBs belong
  // to the source, and have the same numbers on both sides.
  virtual ErrorCode MapRecordToSource(const std::byte* record, std::byte* source_record) = 0;
  virtual ErrorCode MapRecordFromSource(const std::byte* source_record, std::byte* record) = 0;

  // What is shown. The descendant fills in the fields; the cursor adds the index.
  const std::shared_ptr<TnxDataDictionary> mhDictionary = std::make_shared<TnxDataDictionary>();
};

// Shows the records of a table cursor in another layout, for reading and for changing: the live
// result of a query. It has at most one index, the source's, and knows neither keys nor ranges.
class TnxServerMappingCursor final : public TnxServerBaseCursor {
 public:
  // For Make. The source ends with this cursor. One without an index gets one that can be shown;
  // one whose index has a field that isn't shown is refused with kInvalidIndexDescriptor.
  TnxServerMappingCursor(std::shared_ptr<TnxServerTableCursor> source,
                         std::unique_ptr<TnxBaseMappingHandler> handler);

  [[nodiscard]] const TnxDataDictionary& Dictionary() const override;
  [[nodiscard]] const TnxBaseTableDescriptor& TableDescriptor() const override;
  [[nodiscard]] std::shared_ptr<const TnxDataDictionary> SharedDictionary() const override;
  [[nodiscard]] std::string FullName() const override;
  [[nodiscard]] std::string RootName() const override;
  [[nodiscard]] std::string_view ClassName() const override { return "TnxServerMappingCursor"; }
  [[nodiscard]] TnxServerTableCursor& TableCursor() override { return *source_; }
  ErrorCode sbcRenameField(int32_t field, std::string_view name) override;

  ErrorCode sbcSetToFilter(const TnxBaseFilterEngine* filter, const TnxBaseFilterEngine* key_filter,
                           bool forward) override;
  ErrorCode sbcGetBookmark(MutableBytes bookmark) override;
  ErrorCode sbcSetToBookmark(Bytes bookmark) override;
  ErrorCode sbcCompareBookmarks(Bytes a, Bytes b, int& order) override;
  ErrorCode sbcBookmarkAsVariant(Bytes bookmark, Variant& value) override;

  ErrorCode sbcRecordGet(TnxLockType lock, std::byte* record) override;
  ErrorCode sbcRecordGetNext(TnxLockType lock, std::byte* record) override;
  ErrorCode sbcRecordGetPrior(TnxLockType lock, std::byte* record) override;
  ErrorCode sbcRecordInsert(TnxLockType lock, TnxInsertOptions options, std::byte* record) override;
  ErrorCode sbcRecordModify(std::byte* record, bool release_lock) override;
  ErrorCode sbcRecordDelete(std::byte* record) override;

  ErrorCode sbcSwitchToIndex(std::string_view name, int32_t number, bool stay_on_record) override;
  [[nodiscard]] int32_t sbcGetIndexID() override { return bookmarks_ ? 0 : -1; }
  void sbcRangeReset() override {}

  // None of these is supported.
  ErrorCode sbcSetToKey(TnxSearchKeyAction, const KeyValue&) override;
  ErrorCode sbcRecordGetForKey(const KeyValue&, std::byte*, bool, bool) override;
  ErrorCode sbcRangeSet(const RangeEnd&, const RangeEnd&) override;
  ErrorCode sbcCompareKeys(const KeyValue&, const KeyValue&, int&) override;
  ErrorCode sbcRecordInsertBatch(MutableBytes) override;
  ErrorCode sbcCopyRecords(TnxAbstractCursor&, TnxBlobCopyMode, int32_t, bool) override;
  ErrorCode sbcDuplicate(TnxOpenMode, std::shared_ptr<TnxServerTableCursor>&, bool) override;
  ErrorCode GetRecordCountExAsync(TnxRecordCountOption,
                                  std::shared_ptr<TnxAbstractTaskInfo>&) override;

 private:
  void Open() override;
  void DoEnd() noexcept override;

  [[nodiscard]] bool ShowsFieldsOf(const TnxIndexDescriptor& index) const;
  void ChooseIndex(const TnxMainIndicesDescriptor& indices);
  void ShowIndex(const TnxIndexDescriptor& index);
  // Reads into the source's record, and maps that.
  ErrorCode Read(std::byte* record, FunctionRef<ErrorCode(std::byte* source_record)> read);
  ErrorCode Validate(const std::byte* record);
  void HandBack(std::byte* record) noexcept;

  const std::shared_ptr<TnxServerTableCursor> source_;
  std::unique_ptr<TnxBaseMappingHandler> handler_;
  std::vector<std::byte> source_record_;
  std::vector<std::byte> old_record_;
  // With an index: its bookmarks, which differ from the source's in the index's number.
  std::optional<TnxBookmarkHandler> bookmarks_;
  std::vector<std::byte> source_bookmark_;
};

}  // namespace nx
